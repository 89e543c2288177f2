import { sep } from "node:path";
import { isThreadId } from "../../shared/chats.ts";
import type { EngineId } from "../../shared/engines.ts";
import { isProjectId } from "../../shared/games.ts";

const IDLE_MS = 20 * 60_000;
const SWEEP_MS = 60_000;

/** What an AI agent's process is started with. */
export type RunOptions = {
  engine: EngineId;
  exe: string;
  /** The agent's working folder, inside the game's. */
  cwd: string;
  /** The file with its instructions. */
  systemFile: string;
  /** Where it reaches the studio's tools, and the header that says what it works for. */
  mcp: { url: string; token: string; run?: string };
  /** The agent's own id of a conversation to carry on. */
  resume?: string;
  model?: string;
  effort?: string;
};

/** An AI agent at work, or ready for the next message. */
export type AgentRun = {
  readonly options: RunOptions;
  /** The conversation that it has reached; known also after its end. */
  readonly sessionId?: string;
  readonly dead: boolean;
  readonly busy: boolean;
  /** It was started ahead of a message that hasn't come. */
  readonly unused?: boolean;
  /** In milliseconds since the epoch. */
  readonly lastUsed: number;
  /** Hands a message to the turn under way; false when it can't take one. */
  steer(message: { text: string }): boolean;
  /** Settles once its process has ended; undefined when none is left between two messages. */
  readonly ended?: Promise<unknown>;
  close(): void;
};

/** The agents of all chats, at most one a chat: the next message finds it running, with all it knows. */
export class AgentRuns<Run extends AgentRun> {
  readonly #start: (options: RunOptions) => Run;
  readonly #runs = new Map<string, Run>();

  constructor(start: (options: RunOptions) => Run) {
    this.#start = start;
    setInterval(() => this.sweep(), SWEEP_MS).unref();
  }

  /** The chat's run, or a new one when its options changed; on the same engine that carries the conversation on. */
  get(key: string, options: RunOptions): Run {
    const before = this.#runs.get(key);
    if (before && !before.dead && sameRun(before.options, options)) return before;
    before?.close();
    const reached = before?.options.engine === options.engine ? before.sessionId : undefined;
    const run = this.#start({ ...options, resume: reached ?? options.resume });
    this.#runs.set(key, run);
    return run;
  }

  steer(key: string, message: { text: string }): boolean {
    return this.#runs.get(key)?.steer(message) ?? false;
  }

  sweep(): void {
    const idleSince = Date.now() - IDLE_MS;
    this.#close((run) => run.dead || (!run.busy && run.lastUsed < idleSince));
  }

  /** The user has gone on to this game, or home: what waits in others for a first message takes room for nothing. */
  closeUnused(gameFolder?: string): void {
    this.#close(({ unused, options }) => unused === true && !isIn(options, gameFolder));
  }

  /** Before a game's folder is moved or deleted: its agents work in it. */
  async closeIn(gameFolder: string): Promise<void> {
    const closed = this.#close(({ options }) => isIn(options, gameFolder));
    await Promise.all(closed.map(({ ended }) => ended));
  }

  closeAll(): void {
    this.#close(() => true);
  }

  #close(which: (run: Run) => boolean): Run[] {
    const closing = [...this.#runs].filter(([, run]) => which(run));
    for (const [key, run] of closing) {
      this.#runs.delete(key);
      run.close();
    }
    return closing.map(([, run]) => run);
  }
}

function isIn({ cwd }: RunOptions, gameFolder?: string): boolean {
  return gameFolder !== undefined && cwd.startsWith(gameFolder + sep);
}

/** Whether a run started with the one can serve for the other; which conversation it began with doesn't matter. */
function sameRun(a: RunOptions, b: RunOptions): boolean {
  return (
    a.engine === b.engine &&
    a.exe === b.exe &&
    a.cwd === b.cwd &&
    a.systemFile === b.systemFile &&
    a.mcp.url === b.mcp.url &&
    a.mcp.token === b.mcp.token &&
    a.model === b.model &&
    a.effort === b.effort
  );
}

/** The header by which an AI agent that the studio started says which game and chat it works for. */
export const RUN_HEADER = "x-plumora-run";

/** What an agent was started for: a chat thread of a game, or a purpose of the studio's own, such as "sync". */
export type RunRef = { projectId: string; threadId: string };

export function runHeader(projectId: string, threadOrPurpose: string): string {
  return `${projectId}/${threadOrPurpose}`;
}

/** Who calls a tool: an agent that the studio started, or another AI app, which has no run. */
export type Agent = { name: string; run?: RunRef };

/**
 * Tells agents apart, also once they have connected anew. The partner and the user's own app may have one name: an agent of the
 * studio's is known by what it was started for.
 */
export function agentKey({ name, run }: Partial<Agent>): string {
  return run ? runHeader(run.projectId, run.threadId) : `${name}`;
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
