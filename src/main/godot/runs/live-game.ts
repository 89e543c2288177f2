import { setImmediate as turn } from "node:timers/promises";
import { errorsIn } from "../diagnostics.ts";
import { gameOutput, parseCrash, parseMarkers } from "../markers.ts";
import { type EngineProject, startHidden } from "./hidden-run.ts";
import type { EngineProcess } from "./process.ts";

export type Point = [x: number, y: number];
/** A thing by its name on the screen, or a point of the picture. */
export type Target = string | Point;

/** A move as it is asked for, or as the game did it: then with points, and `on` for the names that they had. */
export type LiveInput = {
  click?: Target;
  drag?: [from: Target, to: Target];
  move?: Target;
  key?: string;
  action?: string;
  /** Seconds that a click, key or action is held, and that a drag takes. */
  hold?: number;
  seconds?: number;
  on?: string | (string | null)[] | null;
};

export type LiveThing = {
  name: string;
  kind: string;
  key?: string;
  /** Where a click reaches it. */
  at?: Point;
  blocked?: boolean;
  shows?: number;
  /** What is written in a field. */
  text?: string;
  /** How often the picture is drawn: the ground is laid of many. */
  times?: number;
  rect: [x: number, y: number, width: number, height: number];
};

export type LiveLook = {
  picture: [width: number, height: number];
  shot?: string;
  moving: string[];
  things: LiveThing[];
  more?: number;
  behind?: string[];
  talk?: { who?: string; line: string; waiting?: boolean };
  player?: { at: Point; state?: string };
  probes?: Record<string, unknown>;
};

export type LiveAnswer = {
  n: number;
  problem?: string;
  input?: LiveInput;
  frames?: number;
  t?: number;
  frame?: number;
  hash?: number;
  held?: boolean;
  note?: string;
  sounds?: string[];
  hashes?: number[];
  look?: LiveLook;
  actions?: { name: string; keys: string[] }[];
};

/** An answer with what the game printed since the one before. */
export type LiveStep = {
  answer: LiveAnswer;
  events: Record<string, unknown>[];
  flow: Record<string, unknown>[];
  errors: string[];
  output: string[];
};

export type LiveMove = { input?: LiveInput; frames: number; hash: number; t: number };

/** How a game ended, with what it measured and all its errors. */
export type LiveEnd = { facts?: Record<string, unknown>; errors: string[]; output: string[]; crashed: boolean };

type StartOptions = { env?: Record<string, string>; timeoutMs?: number; signal?: AbortSignal };

export type StepOptions = { frames?: number; settle?: number; until?: string; look?: boolean };

const ANSWER_MS = 60_000;
const START_MS = 120_000;
/** A slow computer takes so long for a frame. */
const FRAME_MS = 20;
const QUIT_MS = 15_000;
const KEEP_LINES = 20_000;
const MARK = "PLUMORA_LIVE ";
const STUCK = "The game stopped answering (a script may be stuck in a loop), so it was stopped.";

export function liveFrames(seconds: number): number {
  return Math.max(1, Math.round(seconds * 60));
}

/** A game that is played one move at a time and stands still in between. */
export class LiveGame {
  readonly moves: LiveMove[] = [];
  readonly #engine: EngineProcess;
  #opening: LiveStep | null = null;
  /** The last lines of all, and those since the last answer. */
  #all: string[] = [];
  #lines: string[] = [];
  #n = 0;
  #awaited: { n: number; settle(answer: LiveAnswer): void; fail(why: Error): void } | null = null;
  /** The tail of the commands; it never fails. */
  #queue: Promise<unknown> = Promise.resolve();

  private constructor(engine: EngineProcess) {
    this.#engine = engine;
    void engine.closed.then(() => this.#awaited?.fail(new Error(this.endedWhy())));
  }

  /** Starts a game with these arguments, or says in a sentence why it can't be played. */
  static async start(
    project: EngineProject,
    args: readonly string[],
    { env = {}, timeoutMs = START_MS, signal }: StartOptions = {},
  ): Promise<LiveGame> {
    signal?.throwIfAborted();
    let game: LiveGame;
    // The game is there before its first line comes.
    const engine = await startHidden(project, args, { env, stdin: true, onLine: (line) => game.#read(line) });
    game = new LiveGame(engine);
    const stop = () => engine.kill();
    signal?.addEventListener("abort", stop);
    try {
      signal?.throwIfAborted();
      game.#opening = await game.#answer(0, timeoutMs);
      return game;
    } catch (error) {
      engine.kill();
      throw signal?.aborted ? signal.reason : error;
    } finally {
      signal?.removeEventListener("abort", stop);
    }
  }

  get running(): boolean {
    return this.#engine.running;
  }

  /** What it said when it was ready. */
  get opening(): LiveStep {
    return this.#opening as LiveStep;
  }

  /** Seconds of the game. */
  get t(): number {
    return this.moves.at(-1)?.t ?? this.#opening?.answer.t ?? 0;
  }

  look(): Promise<LiveStep> {
    return this.command({ do: "look" });
  }

  async step(input?: LiveInput, { frames = 1, settle = 0, until, look = true }: StepOptions = {}): Promise<LiveStep> {
    const body = {
      do: "step",
      ...(input && { input }),
      frames,
      ...(settle && { settle }),
      ...(until && { until }),
      look,
    };
    const { hold = 0, seconds = 0 } = input ?? {};
    const most = frames + settle + liveFrames(hold + seconds);
    const step = await this.command(body, ANSWER_MS + FRAME_MS * most);
    const { problem, input: done, frames: ran = 0, hash = 0, t = 0 } = step.answer;
    if (problem === undefined && ran > 0) this.moves.push({ ...(done && { input: done }), frames: ran, hash, t });
    return step;
  }

  /** Plays earlier moves again without drawing them. `differs` is the first that came out otherwise. */
  async fastForward(moves: readonly LiveMove[], look = true): Promise<LiveStep & { differs?: number }> {
    const told = moves.map(({ input, frames }) => ({ ...(input && { input: { ...input, on: undefined } }), frames }));
    const frames = moves.reduce((sum, move) => sum + move.frames, 0);
    const step = await this.command({ do: "steps", moves: told, look }, ANSWER_MS + FRAME_MS * frames);
    const hashes = step.answer.hashes ?? [];
    this.moves.push(...moves.map((move, n) => ({ ...move, hash: hashes[n] ?? 0 })));
    const differs = moves.findIndex(({ hash }, n) => hash !== (hashes[n] ?? 0));
    return { ...step, ...(differs >= 0 && { differs }) };
  }

  /** Has the game end as every run ends. */
  async stop(): Promise<LiveEnd> {
    if (this.running) {
      this.#engine.send(JSON.stringify({ n: ++this.#n, do: "quit" }));
      const late = setTimeout(() => this.#engine.kill(), QUIT_MS);
      await this.#engine.closed;
      clearTimeout(late);
    }
    const output = this.#all.join("\n");
    const facts = parseMarkers(output, "PLUMORA_FACTS").at(-1);
    const crashed = parseCrash(output) !== undefined;
    return { ...(facts && { facts }), errors: errorsIn(output), output: gameOutput(output), crashed };
  }

  kill(): Promise<void> {
    this.#engine.kill();
    return this.#engine.closed;
  }

  command(body: object, limitMs = ANSWER_MS): Promise<LiveStep> {
    const done = this.#queue.then(() => {
      const n = ++this.#n;
      if (this.running) this.#engine.send(JSON.stringify({ n, ...body }));
      return this.#answer(n, limitMs);
    });
    this.#queue = done.catch(() => {}); // its caller is told; the next command has its own answer
    return done;
  }

  /** Why it isn't running, as a sentence. */
  endedWhy(): string {
    const output = this.#all.join("\n");
    const crash = parseCrash(output);
    const [frame] = crash?.backtrace ?? [];
    if (crash) return `The game crashed${frame ? ` in ${frame.fn} (${frame.file}:${frame.line})` : ""}.`;
    if (this.#engine.flooded)
      return "The game printed without end (a script may be stuck in a loop), so it was stopped.";
    const errors = errorsIn(output);
    if (!this.#opening) return `The game didn't start${errors.length > 0 ? `: ${errors.slice(0, 3).join("; ")}` : ""}.`;
    const why = errors.length > 0 ? ` after errors: ${errors.slice(-3).join("; ")}` : " (it quit by itself)";
    return `The game closed${why}.`;
  }

  #read(line: string): void {
    this.#all = lastOf(this.#all, line);
    if (!line.startsWith(MARK)) {
      this.#lines = lastOf(this.#lines, line);
      return;
    }
    try {
      const answer: LiveAnswer = JSON.parse(line.slice(MARK.length));
      const awaited = this.#awaited;
      if (awaited && (answer.n === awaited.n || answer.n === -1)) awaited.settle(answer);
    } catch {
      // The game's own text: its code prints there too.
    }
  }

  async #answer(n: number, limitMs: number): Promise<LiveStep> {
    if (!this.running) throw new Error(this.endedWhy());
    let limit: NodeJS.Timeout | undefined;
    const answer = await new Promise<LiveAnswer>((settle, fail) => {
      this.#awaited = { n, settle, fail };
      limit = setTimeout(() => {
        fail(new Error(STUCK));
        this.#engine.kill();
      }, limitMs);
    }).finally(() => {
      clearTimeout(limit);
      this.#awaited = null;
    });
    await turn(); // errors come by another pipe: those from before the answer are there by then
    const printed = this.#lines.join("\n");
    this.#lines = [];
    return {
      answer,
      events: parseMarkers(printed, "PLUMORA_EVENT"),
      flow: parseMarkers(printed, "PLUMORA_FLOW"),
      errors: errorsIn(printed),
      output: gameOutput(printed, 30),
    };
  }
}

/** The last lines, at a cost that doesn't grow with their number. */
function lastOf(lines: string[], line: string): string[] {
  lines.push(line);
  return lines.length > 2 * KEEP_LINES ? lines.slice(-KEEP_LINES) : lines;
}
