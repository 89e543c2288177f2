import { isThreadId } from "../../shared/chats.ts";
import { isProjectId } from "../../shared/games.ts";

/** The header by which an AI agent that the studio started says which game and chat it works for. */
export const RUN_HEADER = "x-plumora-run";

/** What an agent was started for: a chat thread of a game, or a purpose of the studio's own, such as "sync". */
export type RunRef = { projectId: string; threadId: string };

export function runHeader(projectId: string, threadOrPurpose: string): string {
  return `${projectId}/${threadOrPurpose}`;
}

export function runOf(header: unknown): RunRef | null {
  if (typeof header !== "string") return null;
  const slash = header.lastIndexOf("/");
  const projectId = header.slice(0, Math.max(slash, 0));
  const threadId = header.slice(slash + 1);
  return isProjectId(projectId) && /^[a-z][a-z0-9_]{0,40}$/.test(threadId) ? { projectId, threadId } : null;
}

/** Nobody reads along with a run that isn't a chat, so it can't ask the user anything. */
export function isChat(run: RunRef): boolean {
  return isThreadId(run.threadId);
}
