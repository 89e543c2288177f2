import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import type { Readable } from "node:stream";
import { endWithStudio } from "../../end-with-studio.ts";
import { handleErrors } from "../../handle-errors.ts";
import { type Diagnostic, parseDiagnostics } from "../diagnostics.ts";
import { isMarker, withoutColours } from "../markers.ts";

/** What one run of the engine's program left. */
export type EngineResult = {
  args: readonly string[];
  /** None when it was ended, or crashed. */
  exitCode: number | null;
  /** What it printed, in the order it came. Of very much, the middle is missing. */
  output: string;
  diagnostics: Diagnostic[];
  /** It was stopped, since it took too long, or printed without end: then it is `flooded` too. */
  timedOut: boolean;
  flooded: boolean;
  /** The time was up, and the game had told of itself a moment before: no script hung. */
  slow: boolean;
  durationMs: number;
};

/** A running engine. */
export type EngineProcess = {
  readonly running: boolean;
  /** It was stopped because it printed without end. */
  readonly flooded: boolean;
  /** Resolves once it has ended, also when it never started. */
  readonly closed: Promise<void>;
  send(line: string): void;
  /** Waits until it ends, for so long at most. */
  finish(limitMs?: number): Promise<EngineResult>;
  kill(): void;
};

export type EngineOptions = {
  cwd?: string;
  env?: Record<string, string>;
  /** It is going to be talked to. */
  stdin?: boolean;
  onLine?(line: string): void;
  /** Ends it, whatever it does. */
  signal?: AbortSignal | undefined;
};

/** A loop that prints fills the memory within a minute. */
const MOST_PRINTED = 100_000_000;
/** What runs out of time having printed so much does the same, on a slower computer. */
const MUCH_PRINTED = 10_000_000;
/** A game tells of itself every few seconds, and a picture may take as long. */
const SILENT_MS = 20_000;

/** On Windows what was ended or has crashed has an exit code as well, the latter a very high one. */
const MOST_CODE = 255;

/** Those that must not outlive the studio. */
const started = new Set<ChildProcess>();
process.on("exit", () => {
  for (const child of started) killTree(child);
});

/**
 * On Windows an engine is installed with a second program for consoles, which hands its arguments on without their quotes: a
 * blank in its own path is then taken for the start of another argument. Over pipes the first one tells as much.
 */
export function withoutConsole(exe: string): string {
  const program = exe.replace(/_console\.exe$/i, ".exe");
  return existsSync(program) ? program : exe;
}

export function startGodot(exe: string, args: readonly string[], options: EngineOptions = {}): EngineProcess {
  options.signal?.throwIfAborted();
  const child = spawn(withoutConsole(exe), args, {
    cwd: options.cwd,
    env: { ...process.env, ...options.env },
    stdio: [options.stdin ? "pipe" : "ignore", "pipe", "pipe"],
    windowsHide: true,
  });
  started.add(child);
  endWithStudio(child);
  const log = new OutputLog();
  let [since, running, timedOut, flooded, slow, toldAt] = [Date.now(), true, false, false, false, 0];
  let wasKilled = false;

  const closed = new Promise<number | null>((settle, fail) => {
    handleErrors(child, fail); // it couldn't be started
    child.on("close", settle);
  }).finally(() => {
    running = false;
    started.delete(child);
    options.signal?.removeEventListener("abort", kill);
  });
  options.signal?.addEventListener("abort", kill);

  function kill(): void {
    if (!running) return;
    wasKilled = true;
    killTree(child);
  }

  let printed = 0;
  for (const stream of [child.stdout, child.stderr]) {
    readLines(stream as Readable, (text) => {
      const line = withoutColours(text);
      log.add(line);
      if (isMarker(line)) toldAt = Date.now();
      options.onLine?.(line);
      printed += text.length + 1;
      if (printed < MOST_PRINTED || flooded) return;
      flooded = true;
      kill();
    });
  }

  // One that waits for work keeps no program from ending.
  const streams = [child.stdin, child.stdout, child.stderr] as unknown as { ref?(): void; unref?(): void }[];
  if (options.stdin) for (const part of [child, ...streams]) part?.unref?.();

  return {
    get running() {
      return running;
    },
    get flooded() {
      return flooded;
    },
    closed: closed.then(
      () => {},
      () => {}, // `finish` tells why it couldn't be started
    ),
    send(line) {
      for (const part of [child, ...streams]) part?.ref?.();
      child.stdin?.write(`${line}\n`);
    },
    async finish(limitMs) {
      since = Date.now();
      const limit = limitMs === undefined ? undefined : setTimeout(stop, limitMs);
      function stop() {
        timedOut = running;
        flooded ||= printed > MUCH_PRINTED;
        slow = timedOut && !flooded && Date.now() - toldAt < SILENT_MS;
        kill();
      }
      const code = await closed.finally(() => clearTimeout(limit));
      const exitCode = wasKilled || (code ?? 0) > MOST_CODE ? null : code;
      const output = log.text();
      const diagnostics = parseDiagnostics(output);
      const durationMs = Date.now() - since;
      return { args, exitCode, output, diagnostics, timedOut: timedOut || flooded, flooded, slow, durationMs };
    },
    kill,
  };
}

export function runGodot(
  exe: string,
  args: readonly string[],
  { timeoutMs, ...options }: EngineOptions & { timeoutMs: number },
): Promise<EngineResult> {
  return startGodot(exe, args, options).finish(timeoutMs);
}

/** On Windows the program that is started starts the engine in its turn. */
function killTree(child: ChildProcess): void {
  if (process.platform !== "win32") child.kill("SIGKILL");
  else if (child.pid) handleErrors(spawn("taskkill", ["/PID", `${child.pid}`, "/T", "/F"], { windowsHide: true }));
}

/** A line that never ends is handed on in pieces. */
const LONGEST_LINE = 1_000_000;

function readLines(stream: Readable, onLine: (line: string) => void): void {
  let begun = "";
  stream.setEncoding("utf8");
  stream.on("data", (text: string) => {
    const lines = (begun + text).split("\n");
    begun = lines.pop() ?? "";
    if (begun.length > LONGEST_LINE) {
      lines.push(begun);
      begun = "";
    }
    for (const line of lines) onLine(line.endsWith("\r") ? line.slice(0, -1) : line);
  });
  stream.on("end", () => begun && onLine(begun));
}

/** What a program printed: its first and last lines, and of the markers in between far more than of anything else. */
class OutputLog {
  readonly #markers = new Ends(20_000);
  readonly #others = new Ends(4000);
  #count = 0;

  add(line: string): void {
    (isMarker(line) ? this.#markers : this.#others).add([this.#count++, line]);
  }

  text(): string {
    const lines = [...this.#markers.all(), ...this.#others.all()].sort(([a], [b]) => a - b);
    return lines.map(([, line]) => line).join("\n");
  }
}

type Numbered = [number: number, line: string];

/** The first and the last of many. */
class Ends {
  readonly #most: number;
  readonly #first: Numbered[] = [];
  #last: Numbered[] = [];

  constructor(most: number) {
    this.#most = most;
  }

  add(line: Numbered): void {
    if (this.#first.length < this.#most) this.#first.push(line);
    else if (this.#last.push(line) > 2 * this.#most) this.#last = this.#last.slice(-this.#most);
  }

  all(): Numbered[] {
    return [...this.#first, ...this.#last.slice(-this.#most)];
  }
}
