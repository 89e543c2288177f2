/** How the agents' command-line programs are started, read and ended. */
import { type ChildProcess, spawn } from "node:child_process";
import { closeSync, openSync, readFileSync, readSync, realpathSync } from "node:fs";
import { devNull } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { StringDecoder } from "node:string_decoder";
import { stripVTControlCharacters } from "node:util";
import { endWithStudio, taskkillArgs } from "../end-with-studio.ts";
import { handleErrors } from "../handle-errors.ts";
import { cliDirs, findIn, onWindows } from "./cli-dirs.ts";

/** What is kept of a program's error output. */
const STDERR_CHARS = 8000;
const STDOUT_CHARS = 8 * 1024 * 1024;
/** Of a line that never ends: a text can't grow for ever, and the studio would end with it. */
const LINE_CHARS = 256 * 1024 * 1024;
/** For a program that is stopped to put its conversation in order. */
const LAST_STEPS_MS = 1500;
/** For the rest of its output, once a program has ended. */
const LAST_OUTPUT_MS = 2000;
/**
 * Some agents ask git about the folder they start in. A game's repository can come from anywhere, and git runs programs that its
 * settings name: so it finds none.
 */
const NO_REPOSITORY = { GIT_DIR: devNull };

export type CliCommand = {
  file: string;
  args: string[];
  env: NodeJS.ProcessEnv;
  /** It is stopped without a moment for its last steps. */
  endsAtOnce?: true;
  /** What it starts is the user's own, such as their browser, and stays when it is stopped. */
  endsAlone?: true;
};

/** The exit code is null for a program that was killed or stopped, or that never started. */
export type CliOutput = { code: number | null; stdout: string; stderr: string };
export type CliEnd = {
  code: number | null;
  /** The end of its error output. */
  stderr: string;
  /** The studio stopped it. */
  aborted: boolean;
  /** Why it never started. */
  startError?: string;
};

/**
 * How an agent that was found is started. Many are scripts for Node.js, which may be installed where a program started
 * from the desktop doesn't look, or not at all: then the studio's own takes its place.
 */
export function cliCommand(
  exe: string,
  args: readonly string[],
  extra: NodeJS.ProcessEnv = {},
  env: NodeJS.ProcessEnv = process.env,
): CliCommand {
  const real = realPath(exe);
  const dirs = [...new Set([dirname(exe), dirname(real), ...cliDirs(env)])];
  const { Path, ...variables } = env; // on Windows both name the same variable, and either could win
  const command = { env: { ...variables, PATH: dirs.join(delimiter), NO_COLOR: "1", ...NO_REPOSITORY, ...extra } };
  const script = onWindows && /\.cmd$/i.test(exe) ? cmdShimScript(exe) : isNodeScript(real) ? real : null;
  if (script === null) return { ...command, file: exe, args: [...args] };
  const node = findIn(dirs, [onWindows ? "node.exe" : "node"]);
  if (node !== null && !onWindows) return { ...command, file: exe, args: [...args] }; // its first line finds Node.js
  return { ...command, file: node ?? process.execPath, args: [script, ...args] };
}

function realPath(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path; // what it leads to can't be started either, and says so then
  }
}

function isNodeScript(path: string): boolean {
  if (/\.[cm]?js$/i.test(path)) return true;
  const start = Buffer.alloc(128);
  try {
    const file = openSync(path, "r");
    try {
      readSync(file, start, 0, start.length, 0);
    } finally {
      closeSync(file);
    }
  } catch {
    return false;
  }
  return /^#!.*\bnode\b/.test(start.toString("utf8"));
}

/** The script that npm's launcher for Windows starts. The launcher itself would need a shell, which reads arguments anew. */
export function cmdShimScript(shim: string, read = (path: string) => readFileSync(path, "utf8")): string | null {
  try {
    const path = /"%~?dp0%?\\?([^"%]*\.[cm]?js)"/i.exec(read(shim))?.[1];
    return path === undefined ? null : join(dirname(shim), path.replaceAll("\\", "/"));
  } catch {
    return null;
  }
}

/** A program at work. */
export type Program = {
  write(text: string): void;
  endInput(): void;
  /** Ends it, with all that it has started unless that is the user's. */
  stop(): void;
  /** Settles once its last line was read. Never fails. */
  ended: Promise<CliEnd>;
};

export function startProgram(command: CliCommand, options: { cwd?: string; onLine(line: string): void }): Program {
  let stderr = "";
  let aborted = false;
  let child: ChildProcess;
  try {
    child = spawn(command.file, command.args, {
      env: command.env,
      cwd: options.cwd,
      windowsHide: true,
      detached: !onWindows, // a process group of its own: stopping the agent also stops what it has started
    });
  } catch (error) {
    const startError = (error as Error).message; // such as arguments that are too long for the system
    const ended = Promise.resolve({ code: null, stderr, aborted, startError });
    return { write() {}, endInput() {}, stop() {}, ended };
  }
  const lastStepsMs = command.endsAtOnce ? 0 : LAST_STEPS_MS;
  const isAlone = command.endsAlone === true;
  endWithStudio(child, { lastStepsMs, isAlone });
  const signal = (name: NodeJS.Signals) => (isAlone && !onWindows ? child.kill(name) : signalAll(child, name, isAlone));
  const lines = new LineReader(options.onLine);
  child.stdout?.on("data", (bytes: Buffer) => lines.push(bytes));
  child.stderr?.setEncoding("utf8").on("data", (text: string) => {
    stderr = (stderr + text).slice(-STDERR_CHARS);
  });
  const ended = new Promise<CliEnd>((settle) => {
    const end = (code: number | null, startError?: string) => {
      lines.end();
      settle({ code, stderr, aborted, ...(startError !== undefined && { startError }) });
    };
    handleErrors(child, ({ message }) => {
      if (child.pid === undefined) end(null, message);
    });
    child.on("close", (code) => end(aborted ? null : code)); // some end well even when they are stopped
  });
  child.on("exit", () => {
    if (aborted && !onWindows && !isAlone) signal("SIGKILL"); // what it has started and left behind
    // A helper that goes on can hold the output open for as long as it lives.
    const late = setTimeout(() => closeOutput(child), LAST_OUTPUT_MS);
    child.on("close", () => clearTimeout(late));
  });
  return {
    write: (text) => child.stdin?.write(text),
    endInput: () => child.stdin?.end(),
    stop() {
      if (aborted || child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
      aborted = true;
      signal(lastStepsMs === 0 ? "SIGKILL" : "SIGTERM");
      const last = setTimeout(() => signal("SIGKILL"), LAST_STEPS_MS);
      child.on("exit", () => clearTimeout(last));
    },
    ended,
  };
}

function closeOutput({ stdout, stderr }: ChildProcess): void {
  stdout?.destroy();
  stderr?.destroy();
}

function signalAll({ pid }: ChildProcess, signal: NodeJS.Signals, isAlone: boolean): void {
  if (pid === undefined) return;
  if (onWindows) {
    handleErrors(spawn("taskkill", taskkillArgs(pid, isAlone), { windowsHide: true, stdio: "ignore" }));
    return;
  }
  try {
    process.kill(-pid, signal);
  } catch {
    // All of them have ended.
  }
}

type StreamOptions = { cwd?: string; input?: string; onLine(line: string): void; abortSignal?: AbortSignal };

/** Runs a program that gets all its input at once, and hands on each line of its output. Never fails. */
export async function streamCli(command: CliCommand, options: StreamOptions): Promise<CliEnd> {
  const { abortSignal, input = "" } = options;
  if (abortSignal?.aborted) return { code: null, stderr: "", aborted: true };
  const program = startProgram(command, options);
  abortSignal?.addEventListener("abort", program.stop);
  program.write(input);
  program.endInput();
  const end = await program.ended;
  abortSignal?.removeEventListener("abort", program.stop);
  return end;
}

/** Runs a program to its end, or for as long as it may take. Never fails. */
export async function runCli(
  command: CliCommand,
  { cwd, timeoutMs }: { cwd?: string; timeoutMs: number },
): Promise<CliOutput> {
  let stdout = "";
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), timeoutMs);
  const onLine = (line: string) => {
    if (stdout.length + line.length > STDOUT_CHARS) limit.abort();
    else stdout += `${line}\n`;
  };
  const { code, stderr } = await streamCli(command, { cwd, onLine, abortSignal: limit.signal });
  clearTimeout(timer);
  return { code, stdout, stderr };
}

/** Cuts a program's output into lines. One with a picture in it has many megabytes and comes in hundreds of pieces. */
export class LineReader {
  readonly #onLine: (line: string) => void;
  readonly #decoder = new StringDecoder("utf8"); // keeps a letter whole that two pieces share
  #rest = "";

  constructor(onLine: (line: string) => void) {
    this.#onLine = onLine;
  }

  push(bytes: Buffer): void {
    const text = this.#decoder.write(bytes);
    let from = 0;
    for (let end = text.indexOf("\n"); end !== -1; end = text.indexOf("\n", from)) {
      const line = this.#rest + text.slice(from, end);
      this.#rest = "";
      from = end + 1;
      this.#onLine(line.endsWith("\r") ? line.slice(0, -1) : line);
    }
    this.#rest += text.slice(from, from + LINE_CHARS - this.#rest.length);
  }

  /** Hands over a last line that wasn't ended. */
  end(): void {
    const rest = this.#rest + this.#decoder.end();
    this.#rest = "";
    if (rest !== "") this.#onLine(rest);
  }
}

/** What a program said last, for an error message. */
export function lastLines(text: string, count = 3): string {
  const lines = stripVTControlCharacters(text)
    .split("\n")
    .map((line) => line.trim());
  return lines
    .filter((line) => line !== "")
    .slice(-count)
    .join(" ");
}
