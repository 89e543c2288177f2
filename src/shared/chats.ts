/** Whom the user can talk to in a game. */
export const AGENTS = ["partner", "level", "story", "data"] as const;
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
export type ChatMessage = { role: string; parts: ChatPart[] };
export type ChatPart = { type: string; [field: string]: unknown };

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
