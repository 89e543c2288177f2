/** Where the agents' programs are looked for. */
import { existsSync, readdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

export const onWindows = process.platform === "win32";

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

export function pathDirs(env: NodeJS.ProcessEnv): string[] {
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

/** A program that npm installs, by its launcher. */
export function findLauncher(name: string, env: NodeJS.ProcessEnv, home: string): string | null {
  return findIn(cliDirs(env, home), onWindows ? [`${name}.exe`, `${name}.cmd`] : [name]);
}
