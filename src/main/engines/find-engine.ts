import { existsSync, readdirSync, realpathSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import type { EngineId } from "../../shared/engines.ts";

const onWindows = process.platform === "win32";

/** The agent's program, or null when the user hasn't installed it. Looks at the disk anew at every call. */
export function findEngine(engine: EngineId, env = process.env, home = homedir()): string | null {
  if (engine === "claude") return findClaude(env, home);
  const launcher = findIn(cliDirs(env, home), onWindows ? [`${engine}.exe`, `${engine}.cmd`] : [engine]);
  return launcher !== null && engine === "codex" ? (codexProgram(launcher) ?? launcher) : launcher;
}

/**
 * The folders where command-line agents live, in the order to search them. A program started from the system's
 * launcher often gets a short PATH that misses all the others.
 */
export function cliDirs(env = process.env, home = homedir()): string[] {
  const dirs = [...pathDirs(env), join(home, ".local", "bin")];
  if (onWindows) return unique(dirs);
  dirs.push(...[".npm-global", ".volta", ".bun"].map((tool) => join(home, tool, "bin")));
  if (process.platform === "darwin") dirs.push("/opt/homebrew/bin", "/usr/local/bin");
  dirs.push(...newestFirst(join(home, ".nvm", "versions", "node")).map((dir) => join(dir, "bin")));
  for (const fnm of [join(home, ".local", "share", "fnm"), join(home, "Library", "Application Support", "fnm")]) {
    dirs.push(...newestFirst(join(fnm, "node-versions")).map((dir) => join(dir, "installation", "bin")));
  }
  return unique(dirs);
}

export function findIn(dirs: readonly string[], names: readonly string[]): string | null {
  for (const dir of dirs) for (const name of names) if (existsSync(join(dir, name))) return join(dir, name);
  return null;
}

function findClaude(env: NodeJS.ProcessEnv, home: string): string | null {
  const dirs = unique([...pathDirs(env), join(home, ".local", "bin"), join(home, ".claude", "local")]);
  // npm's "claude.cmd" only starts the program that lies in the package beside it.
  const inPackage = join("node_modules", "@anthropic-ai", "claude-code", "bin", "claude.exe");
  return findIn([...dirs, ...cliDirs(env, home)], onWindows ? ["claude.exe", inPackage] : ["claude"]);
}

/** By system and processor: what Codex calls the folder of its program. */
const TRIPLES: Readonly<Record<string, string>> = {
  "darwin-arm64": "aarch64-apple-darwin",
  "darwin-x64": "x86_64-apple-darwin",
  "win32-x64": "x86_64-pc-windows-msvc",
  "win32-arm64": "aarch64-pc-windows-msvc",
  "linux-x64": "x86_64-unknown-linux-musl",
  "linux-arm64": "aarch64-unknown-linux-musl",
};

/** npm's launcher for Codex is a script that starts this program and stays between it and the studio. */
function codexProgram(launcher: string): string | null {
  const system = `${process.platform}-${process.arch}`;
  const triple = TRIPLES[system];
  const codex = codexPackage(launcher);
  if (!triple || !codex) return null;
  const platformPackage = `codex-${system}`;
  const vendors = [
    join(codex, "node_modules", "@openai", platformPackage, "vendor"),
    join(dirname(codex), platformPackage, "vendor"),
    join(codex, "vendor"),
  ];
  const program = onWindows ? "codex.exe" : "codex";
  return findIn(
    vendors.map((vendor) => join(vendor, triple, "bin")),
    [program],
  );
}

function codexPackage(launcher: string): string | null {
  if (/\.exe$/i.test(launcher)) return null;
  if (/\.cmd$/i.test(launcher)) return join(dirname(launcher), "node_modules", "@openai", "codex");
  try {
    return dirname(dirname(realpathSync(launcher))); // the script lies in its package's "bin"
  } catch {
    return null; // a link that leads nowhere
  }
}

function pathDirs(env: NodeJS.ProcessEnv): string[] {
  const dirs = (env.PATH ?? env.Path ?? "").split(onWindows ? ";" : ":").filter((dir) => dir !== "");
  return env.APPDATA ? [...dirs, join(env.APPDATA, "npm")] : dirs;
}

function newestFirst(folder: string): string[] {
  try {
    const byVersion = (a: string, b: string) => b.localeCompare(a, "en", { numeric: true });
    return readdirSync(folder)
      .sort(byVersion)
      .map((name) => join(folder, name));
  } catch {
    return []; // no such version manager
  }
}

function unique(dirs: string[]): string[] {
  return [...new Set(dirs)];
}
