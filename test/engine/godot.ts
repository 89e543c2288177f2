/**
 * A stand-in for the editor's program `godot`, which can't be had everywhere. It takes the arguments that the studio gives
 * it and answers as the editor does, the bad included: `--import`, `--export-debug` and `--export-release` work on the
 * project's files, and games run for real, in the engine of `run.ts`. `install.ts` puts it where the studio looks for it.
 *
 * What no project can bring about is asked for through the environment: with GODOT_HANGS or GODOT_CRASHES set to
 * "--import", for instance, an import does that. With GODOT_HAS_NO_WINDOW no game starts that is only to be looked at.
 */

import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { readdir, readFile, stat } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { dirname, join, relative, sep } from "node:path";
import { createInterface } from "node:readline";
import { exportProject } from "./export.ts";
import { engineForWeb } from "./host.ts";
import { importFiles, type ProjectFiles, readProject } from "./project.ts";
import { DATA_FOLDER, startGame, userFolder } from "./run.ts";

export const VERSION = "4.7.2.stable.official";

/** Those that only a program with a window, or with other devices than a browser's, can follow. */
const NOT_FOR_THE_WEB = new Set(["--path", "--rendering-driver", "--position", "--resolution", "--display-driver"]);
const WITH_VALUE = new Set([...NOT_FOR_THE_WEB, "--audio-driver", "--fixed-fps", "--quit-after", "--rendering-method"]);

/** Builds of the studio's own can load a game first and hear later what to do with it. */
const WAITS = "--wait-for-args";
const OWN_FLAGS = new Set([WAITS, "--lockstep-audio"]);

async function main(args: string[]): Promise<number> {
  const gameFlags = args.indexOf("--");
  const own = gameFlags < 0 ? args : args.slice(0, gameFlags);
  const value = (flag: string) => (own.includes(flag) ? own[own.indexOf(flag) + 1] : undefined);
  if (own.includes("--version")) return say(VERSION);
  await failAsAsked(own);

  const folder = value("--path") ?? ".";
  const files = await readProject(folder).catch(() => null);
  if (!files?.has("project.godot")) {
    console.error(`Error: Couldn't load project data at path "${folder}". Is the .pck file missing?`);
    return 1;
  }
  if (own.includes("--import")) return importProject(folder, files);
  const kind = ["--export-release", "--export-debug"].find((flag) => own.includes(flag));
  if (kind) {
    const [preset = "", target = ""] = own.slice(own.indexOf(kind) + 1);
    say(`Godot Engine v${VERSION} - https://godotengine.org\n`);
    await importProject(folder, files, true);
    const templates = process.env.GODOT_TEMPLATES ?? "";
    return exportProject({
      folder,
      preset,
      target,
      isDebug: kind === "--export-debug",
      templates,
      engine: engineForWeb(),
    });
  }
  // A game for its player alone: in a window that can't be seen, nobody would ever end it.
  if (process.env.GODOT_HAS_NO_WINDOW && args.length === 2) return sayWithoutWindow(process.env.GODOT_BROWSER);
  if (own.includes(WAITS)) {
    const [line] = await once(createInterface({ input: process.stdin }), "line");
    return play(folder, files, own, ["--", ...JSON.parse(`${line}`)]);
  }
  return play(folder, files, own, gameFlags < 0 ? [] : args.slice(gameFlags));
}

function say(line: string): number {
  console.log(line);
  return 0;
}

/** Whoever tries the studio has pressed "Play in window", and would wait for one. */
function sayWithoutWindow(browser?: string): number {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  const hasScreen = process.platform === "darwin" || DISPLAY || WAYLAND_DISPLAY;
  if (!browser || !hasScreen) return 0;
  const words = "The engine's stand-in opens no window for games. Press Play in the studio.";
  const page = `<title>Play in window</title><body style="font:16px sans-serif;padding:24px">${words}`;
  const args = [`--app=data:text/html,${encodeURIComponent(page)}`, "--window-size=440,180", "--no-first-run"];
  const profile = `--user-data-dir=${mkdtempSync(join(tmpdir(), "no-window-"))}`;
  const asRoot = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
  spawn(browser, [...args, profile, ...asRoot], { detached: true, stdio: "ignore" }).unref();
  return 0;
}

async function failAsAsked(args: string[]): Promise<void> {
  const { GODOT_HANGS: hangs, GODOT_CRASHES: crashes } = process.env;
  if (crashes && args.includes(crashes)) crash([]);
  if (hangs && args.includes(hangs)) await new Promise(() => setInterval(() => {}, 1000));
}

/** What the program says before the system ends it. */
function crash(backtrace: string[]): never {
  const line = "=".repeat(64);
  const script = [
    "GDScript backtrace (most recent call first):",
    ...backtrace,
    "-- END OF GDSCRIPT BACKTRACE --",
    line,
  ];
  const lines = [
    "",
    line,
    "handle_crash: Program crashed with signal 4",
    `Engine version: Godot Engine v${VERSION}`,
    "Dumping the backtrace. Please include this when reporting the bug on: https://github.com/godotengine/godot/issues",
    "[1] error(-1): no debug info in PE/COFF executable",
    "-- END OF C++ BACKTRACE --",
    line,
    ...(backtrace.length > 0 ? script : []),
  ];
  console.error(lines.join("\n"));
  process.kill(process.pid, "SIGABRT");
  for (;;);
}

async function importProject(folder: string, files: ProjectFiles, isQuiet = false): Promise<number> {
  const { files: made, broken } = importFiles(files);
  const names = [...made.keys()].filter((path) => path.endsWith(".import"));
  const steps = (name: string, start: string, lines: string[]) => {
    if (isQuiet) return;
    say(`[   0% ] ${name} | Started ${start} (${lines.length + 1} steps)`);
    for (const [n, line] of lines.entries()) {
      say(`[${`${Math.round((100 * n) / (lines.length + 1))}`.padStart(4)}% ] ${name} | ${line}`);
    }
    say(`[ DONE ] ${name}\n`);
  };
  if (!isQuiet) say(`Godot Engine v${VERSION} - https://godotengine.org\n`);
  steps("first_scan_filesystem", "Project initialization", [
    "Scanning file structure...",
    "Loading global class names...",
  ]);
  for (const path of broken) {
    console.error(`ERROR: Error importing 'res://${path}'.`);
    console.error("   at: _reimport_file (editor/file_system/editor_file_system.cpp:2888)");
  }
  for (const [path, content] of made) put(join(folder, path), content);
  if (names.length > 0)
    steps(
      "reimport",
      "(Re)Importing Assets",
      names.map((path) => path.replace(/^.*\/|\.import$/g, "")),
    );
  return 0;
}

/** At once: a file must be there before the line that tells of it. */
function put(file: string, content: Uint8Array): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
}

/** The game in the engine, its files in user:// and in the folders that its flags name being those of this computer. */
async function play(folder: string, files: ProjectFiles, args: string[], gameFlags: string[]): Promise<number> {
  const shared: Record<string, Uint8Array> = {};
  const folders: string[] = [];
  for (const flag of gameFlags) {
    const path = flag.slice(flag.indexOf("=") + 1);
    const found = path.startsWith("/") ? await stat(path).catch(() => null) : null;
    if (found?.isDirectory()) folders.push(path);
    else if (found) shared[path] = await readFile(path);
  }
  const user = userFolder(dataFolder(), files);
  for (const entry of await readdir(user, { recursive: true, withFileTypes: true }).catch(() => [])) {
    const file = join(entry.parentPath, entry.name);
    const path = `${userFolder(DATA_FOLDER, files)}/${relative(user, file).split(sep).join("/")}`;
    if (entry.isFile()) shared[path] = await readFile(file);
  }

  const game = await startGame(folder, {
    args: [...forTheWeb(args), ...gameFlags],
    scene: args.find((arg, n) => !arg.startsWith("-") && !WITH_VALUE.has(args[n - 1] ?? "")),
    fast: args.includes("--fixed-fps"),
    isImported: true,
    limitMs: 2 ** 31 - 1, // whoever started this program ends it
    files: shared,
    folders,
    onLine: (line, isError) => (isError ? process.stderr : process.stdout).write(`${line}\n`),
    onFile(path, content) {
      const inUser = path.startsWith(`${DATA_FOLDER}/`);
      put(inUser ? join(user, relative(userFolder(DATA_FOLDER, files), path)) : path, content);
    },
  });
  const input = createInterface({ input: process.stdin });
  input.on("line", (line) => game.send(line));
  input.on("close", () => game.closeInput());
  const { ended, exitCode } = await game.ended;
  if (ended === "crashed") crash(backtrace(files));
  return exitCode ?? 1;
}

function forTheWeb(args: string[]): string[] {
  return args.filter((arg, n) => {
    if (OWN_FLAGS.has(arg)) return false;
    const before = args[n - 1] ?? "";
    return !NOT_FOR_THE_WEB.has(arg) && !NOT_FOR_THE_WEB.has(before) && (arg.startsWith("-") || WITH_VALUE.has(before));
  });
}

/** The engine for the web doesn't say where a script made it crash. Those of tests do it on purpose, in one place. */
function backtrace(files: ProjectFiles): string[] {
  for (const [path, content] of files) {
    const lines = path.endsWith(".gd") ? `${content}`.split("\n") : [];
    const at = lines.findIndex((line) => line.includes("OS.crash("));
    if (at < 0) continue;
    const caller = lines.slice(0, at).findLast((line) => line.startsWith("func "));
    return [`    [0] ${/^func (\w+)/.exec(caller ?? "")?.[1] ?? "<anonymous>"} (res://${path}:${at + 1})`];
  }
  return [];
}

/** Where the program for this system keeps what games save. */
function dataFolder(): string {
  const { APPDATA, HOME = homedir(), XDG_DATA_HOME } = process.env;
  if (process.platform === "win32") return APPDATA ?? HOME;
  return process.platform === "darwin"
    ? join(HOME, "Library", "Application Support")
    : XDG_DATA_HOME || join(HOME, ".local", "share");
}

const exitCode = await main(process.argv.slice(2));
await new Promise((written) => process.stdout.write("", written));
process.exit(exitCode);
