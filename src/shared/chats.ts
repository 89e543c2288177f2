import type { ChatContext } from "./entities/chat-context.ts";
import { recordOf } from "./record.ts";

/** Whom the user can talk to in a game. */
const AGENTS = ["partner", "level", "story", "data"] as const;
export type AgentId = (typeof AGENTS)[number];

export function isAgentId(value: unknown): value is AgentId {
  return AGENTS.some((id) => id === value);
}

/** One conversation of a game, as the list of them shows it. */
export type ThreadMeta = {
  id: string;
  agent: AgentId;
  title: string;
  createdAt: string;
  updatedAt: string;
  /** In US dollars. */
  costUsd: number;
  messageCount: number;
  archived: boolean;
};

/** Thread ids name files: nothing else may become one. */
export function isThreadId(value: unknown): value is string {
  return typeof value === "string" && /^(main|levels|story|data|t_[a-z0-9]{4,24})$/.test(value);
}

/** A message as the chat's message stream builds it. Only what the studio reads is named; the rest is kept as it is. */
export type ChatMessage = { id?: string; role: string; parts: ChatPart[]; metadata?: unknown };
export type ChatPart = { type: string; [field: string]: unknown };

export function isChatMessage(value: unknown): value is ChatMessage {
  const { role, parts } = recordOf(value);
  return (
    typeof role === "string" && Array.isArray(parts) && parts.every((part) => typeof recordOf(part).type === "string")
  );
}

/** What a message says in words, part by part. */
export function textsIn(parts: readonly ChatPart[]): string[] {
  return parts.flatMap(({ type, text }) => (type === "text" && typeof text === "string" ? [text] : []));
}

/** The id of the game's picture that a part shows, whatever address it had when it was sent. */
export function pictureIn({ type, url }: ChatPart): string | undefined {
  return type === "file" ? /images\/(img_[a-z0-9]+)/.exec(String(url))?.[1] : undefined;
}

/** Stands for a picture in the words that it was sent with. */
export const pictureMark = (id: string) => `[image ${id}]`;

export function withoutPictureMarks(text: string): string {
  return text.replace(/\[image img_[a-z0-9]+\]/g, "");
}

type ReplyMetadata = {
  agent: AgentId;
  threadId: string;
  /** When it began, in milliseconds since the epoch. */
  since: number;
  /** What the reply has changed in the game, as steps of its history. */
  changesetIds?: string[];
};

/** A piece of a reply, as the chat's message stream takes it. A text comes in pieces that share its id. */
export type ReplyChunk =
  | { type: "start" | "finish"; messageId?: string; messageMetadata: ReplyMetadata }
  | { type: "text-start" | "text-end"; id: string }
  | { type: "text-delta"; id: string; delta: string }
  | { type: "tool-input-available"; toolCallId: string; toolName: string; input: Record<string, unknown> }
  | { type: "tool-output-available"; toolCallId: string; output: { ok: true; text: string } }
  | { type: "tool-output-error"; toolCallId: string; errorText: string }
  /** What the user said meanwhile, where the reply had got to. It comes again, under the same id, once the AI has read it. */
  | { type: "data-steer"; id?: string; data: { text: string; unread?: true } }
  /** The AI was sent on, since it hasn't finished; or it wasn't, and the text says why. */
  | { type: "data-continue"; data: { kind: "continue" } | { kind: "stuck"; text: string } };

/** Begins a reply. */
export type ChatRequest = {
  /** Made by the page: what comes of the reply is told under it. */
  streamId: string;
  projectId: string;
  threadId: string;
  context: ChatContext;
  /** The user's new message last. Those before it can be left out where the thread has them already. */
  messages: ChatMessage[];
};

/** Exactly one "end" or "error" ends a reply; its message is a sentence for the user. */
export type ChatEvent = { streamId: string } & (
  | { type: "chunk"; chunk: ReplyChunk }
  | { type: "end" }
  | { type: "error"; message: string }
);

/** Paid art that waits for the user's yes or no. */
export type ApprovalRequest = {
  id: string;
  projectId: string;
  threadId: string;
  /** What would be made, in one line. */
  title: string;
  /** Each thing that would be made. */
  lines: string[];
  cents: number;
};
