/** What the three agents have in common while they answer. */
import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ReplyChunk } from "../../shared/chats.ts";
import { type Fields, isRecord, recordOf } from "../../shared/record.ts";
import type { AgentRun } from "../chats/agent-runs.ts";
import { makeDataFolder, readText, removeData, writeText } from "../games/files.ts";

/** Beside the text, pictures as PNG files in base64. */
export type TurnMessage = { text: string; pictures?: readonly string[] };

export type TurnResult = {
  /** The agent's own id of the conversation. None after a turn that failed before the agent said anything. */
  sessionId?: string;
  /** What the agent says that the turn would cost, in US dollars. The user's plan pays. */
  costUsd: number;
  /** Why the turn didn't end well, as a sentence for the user; "Stopped." when they stopped it. */
  error?: string;
  /** What the user said meanwhile that the agent has never read. */
  unread?: string[];
  /** The agent no longer has the conversation that it was to carry on. The next turn begins a new one. */
  lost?: true;
};

/** An agent that answers one message at a time. It never fails: what went wrong is in the result. */
export type EngineRun = AgentRun & {
  turn(message: TurnMessage, onChunk: (chunk: ReplyChunk) => void, abortSignal?: AbortSignal): Promise<TurnResult>;
  /** Hands a message to the turn under way; false for an agent that can't take one, or that has nothing to do. */
  steer(message: TurnMessage): boolean;
};

/** Reads an agent's output, line by line, until its answer is complete. */
export type ReplyReader = {
  line(raw: string): void;
  readonly sessionId?: string;
  readonly done: boolean;
  readonly error?: string;
  /** The text that it said last. */
  readonly last?: string;
  /** Why it is trying again, for as long as it has said nothing else since. */
  readonly trouble?: string;
};

/** Where an agent finds the token for the studio's tools: other users of the computer can read command lines. */
export const TOKEN_ENV = "PLUMORA_MCP_TOKEN";
/** A tool may wait for the user's answer, or for art. */
export const TOOL_TIMEOUT_MS = 900_000;
/** What the agents call the studio's own endpoint. */
export const SERVER = "plumora";

/** The event in a line of an agent's output, or null for a line that is none. */
export function eventOf(line: string): Fields | null {
  if (!line.trimStart().startsWith("{")) return null;
  try {
    const event = JSON.parse(line);
    return isRecord(event) ? event : null;
  } catch {
    return null;
  }
}

/** The text in a tool's result; pictures are only counted. */
export function toolText(content: unknown): string {
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return "";
  const parts = content.map(recordOf);
  const texts = parts.flatMap(({ type, text }) => (type === "text" && typeof text === "string" ? [text] : []));
  const pictures = parts.filter(({ type }) => type === "image").length;
  if (pictures > 0) texts.push(pictures === 1 ? "(1 picture)" : `(${pictures} pictures)`);
  return texts.filter((text) => !/^\[Image: source: .*\]$/s.test(text)).join("\n"); // a note of Claude Code to itself
}

export function textOf(value: unknown): string | undefined {
  return typeof value === "string" && value.trim() !== "" ? value.trim() : undefined;
}

export type Picture = { data: string; mediaType?: string };

const ENDINGS: Readonly<Record<string, string>> = { "image/jpeg": "jpg", "image/gif": "gif", "image/webp": "webp" };
/** Agents that take pictures as files work in the folder above this one: a path from there holds nothing of the user's. */
const PICTURES = "pictures";
/** The names that such a picture can have, as a pattern. */
export const PICTURE_PATHS = `${PICTURES}/picture-[0-9a-f]{8}-[0-9]+\\.(png|jpg|gif|webp)`;

/** Writes pictures where an agent can read them, and gives their paths from its working folder. */
export async function writePictures(folder: string, pictures: readonly Picture[]): Promise<string[]> {
  if (pictures.length === 0) return [];
  await makeDataFolder(join(folder, PICTURES));
  return Promise.all(
    pictures.map(async ({ data, mediaType = "image/png" }, index) => {
      const ending = ENDINGS[mediaType] ?? "png";
      const path = `${PICTURES}/picture-${randomUUID().slice(0, 8)}-${index + 1}.${ending}`;
      await writeFile(join(folder, path), data, "base64");
      return path;
    }),
  );
}

export async function removePictures(folder: string, paths: readonly string[]): Promise<void> {
  await Promise.allSettled(paths.map((path) => removeData(join(folder, path)))); // small, and nobody reads them
}

export async function writeChanged(path: string, text: string): Promise<void> {
  const before = await readText(path).catch(() => null); // what can't be read is written anew
  if (before !== text) await writeText(path, text);
}
