/** In what the three agents differ, and how their failures become sentences for the user. */
import { ENGINES, type EngineId, type EngineStatus } from "../../shared/engines.ts";
import type { RunOptions } from "../chats/agent-runs.ts";
import type { Schema } from "./answer.ts";
import { type CliCommand, type CliEnd, lastLines, streamCli } from "./command.ts";
import type { EngineRun, Picture, ReplyReader } from "./run.ts";

/** A chat with the user, or keeping a game's settings in step with its document. */
export type Purpose = "chat" | "sync";

export type SignedIn = Pick<EngineStatus, "signedIn" | "who">;

/** A single question, of which nothing is kept. */
export type Question = {
  exe: string;
  /** A folder that is the user's alone, for an agent that keeps a record of every folder it has worked in. */
  folder: string;
  instructions: string;
  text: string;
  pictures: Picture[];
  schema: Schema;
  abortSignal?: AbortSignal;
};

export type Agent = Talker & {
  /** Its program, or null when the user hasn't installed it. */
  find(env: NodeJS.ProcessEnv, home: string): string | null;
  /** Its working folder in the game's data folder, and the file there that it reads its instructions from. */
  place(purpose: Purpose): { folder: string; file: string };
  /** The instructions as it needs to hear them. */
  guide?(guide: string): string;
  /** What else its folder needs before it works there. */
  prepare?(options: RunOptions): Promise<void>;
  start(options: RunOptions): EngineRun;
  /** For work that nobody waits for. */
  background: Pick<RunOptions, "model" | "effort">;
  /** Gives the JSON value that it answered. Fails with a sentence for the user. */
  ask(question: Question): Promise<unknown>;
  signedIn(exe: string): Promise<SignedIn>;
  /**
   * What signs the user in: its program with these arguments, which finishes in the browser. Where one has to talk to the
   * program, a function that opens it in a terminal, or gives what the user has to do by hand.
   */
  login: readonly string[] | ((exe: string, userData: string) => Promise<string | undefined>);
};

/** An agent as far as its words go. */
export type Talker = {
  engine: EngineId;
  /** The line for a terminal that brings its newest version, where the line that installs it doesn't. */
  update?: string;
  failures: readonly Failure[];
  /** Lines of its error output that say nothing about a failure. */
  noise?: RegExp;
};

/** Agents tell of their failures in English alone, and otherwise in every version. */
export type Failure = {
  /** "lost": it no longer has the conversation that it was to carry on. */
  problem: "signed out" | "too old" | "out of reach" | "overloaded" | "lost";
  says: RegExp;
  /** The versions that were seen to say so. */
  seen: string;
};

export function problemIn({ failures }: Talker, error: string): Failure["problem"] | undefined {
  return failures.find(({ says }) => says.test(error))?.problem;
}

/** An agent's own error, unless it is one that the user can put right. `reasons`: all that it said, where that is more. */
export function inOurWords(talker: Talker, error: string, reasons = error): string {
  const { app, account, install } = ENGINES[talker.engine];
  const problem = problemIn(talker, reasons);
  if (problem === "signed out") return `${app} isn't signed in. Sign in with ${account} in Settings (AI).`;
  if (problem === "out of reach")
    return `${app} can't reach its server. Check your internet connection, then try again.`;
  if (problem === "overloaded") return `${app}'s server is overloaded right now. Try again in a few minutes.`;
  if (problem !== "too old") return error;
  const line = talker.update ?? (process.platform === "win32" ? install.windows : install.mac);
  return `This ${app} is too old for the studio. Update it with this line in a terminal: ${line}`;
}

/** Why an agent ended without an answer. */
export function endedWhy(talker: Talker, { code, stderr, startError }: CliEnd): string {
  const { app } = ENGINES[talker.engine];
  if (startError !== undefined) return `Couldn't start ${app}: ${startError}`;
  const lines = stderr.split("\n").filter((line) => !talker.noise?.test(line));
  const text = lines.join("\n");
  return inOurWords(talker, lastLines(text), text) || `${app} exited (${code ?? "stopped"}) without an answer.`;
}

/** Some agents try to reach their server for ever. One that has only paused to think hasn't failed so often since. */
const MOST_TRIES = 4;
const MOST_MS = 30_000;

/** Notices when an agent only tries again what can't work. */
export class Tries {
  readonly #talker: Talker;
  #failed = 0;
  #since = 0;

  constructor(talker: Talker) {
    this.#talker = talker;
  }

  /** `trouble`: why it tries again, as it has just said; undefined when it has said something else. */
  areHopeless(trouble: string | undefined): boolean {
    const problem = trouble === undefined ? undefined : problemIn(this.#talker, trouble);
    if (problem === undefined || problem === "overloaded") {
      this.#failed = 0;
      return false;
    }
    if (this.#failed++ === 0) this.#since = Date.now();
    return this.#failed >= MOST_TRIES && Date.now() - this.#since > MOST_MS;
  }
}

type Hearing = { cwd: string; input: string; abortSignal?: AbortSignal };

/**
 * Runs an agent until it has answered, or can't. Never fails: `error` is a sentence for the user, and `reasons` all that the
 * agent gave as its own.
 */
export async function hearOut(
  talker: Talker,
  reply: ReplyReader,
  command: CliCommand,
  { cwd, input, abortSignal }: Hearing,
): Promise<{ error?: string; reasons: string }> {
  const tries = new Tries(talker);
  const hopeless = new AbortController();
  const end = await streamCli(command, {
    cwd,
    input,
    onLine(line) {
      reply.line(line);
      if (tries.areHopeless(reply.trouble)) hopeless.abort();
    },
    abortSignal: AbortSignal.any([hopeless.signal, ...(abortSignal ? [abortSignal] : [])]),
  });
  const own = reply.error ?? (hopeless.signal.aborted ? reply.trouble : undefined);
  const reasons = `${own ?? ""} ${end.stderr}`;
  if (end.aborted && abortSignal?.aborted) return { error: "Stopped.", reasons };
  if (own !== undefined) return { error: inOurWords(talker, own), reasons };
  return reply.done ? { reasons } : { error: endedWhy(talker, end), reasons };
}

/** What an agent says last is its answer: before that it may have told what it is about to do. Fails with why there is none. */
export async function lastWords(
  talker: Talker,
  reply: ReplyReader,
  command: CliCommand,
  hearing: Hearing,
): Promise<string> {
  const { error } = await hearOut(talker, reply, command, hearing);
  if (error !== undefined) throw new Error(error);
  if (!reply.last) throw new Error(`${ENGINES[talker.engine].app} ended without an answer.`);
  return reply.last;
}
