import { execFile } from "node:child_process";
import { rm, stat } from "node:fs/promises";
import { devNull } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { exists } from "../../games/files.ts";

const run = promisify(execFile);

const GIT_LIMIT_MS = 60_000;
const DAY_MS = 24 * 3_600_000;

/**
 * Commits don't depend on the user's own settings: a signature would ask for a passphrase, a hook could refuse them. Nor does
 * a game from elsewhere name a program that is started with each of them.
 */
const SETTINGS = [
  "user.name=Plumora Engine",
  "user.email=studio@localhost",
  "commit.gpgsign=false",
  `core.hooksPath=${devNull}`,
  "core.fsmonitor=false",
  "core.bigFileThreshold=512k", // it looks for likenesses between smaller files: minutes of work, and pictures have none
].flatMap((setting) => ["-c", setting]);

async function git(folder: string, ...args: string[]): Promise<string> {
  // A Mac without developer tools has a `git` that does nothing but ask the user to install them.
  if (process.platform === "darwin") await run("xcode-select", ["-p"]);
  const { stdout } = await run("git", [...SETTINGS, ...args], {
    cwd: folder,
    timeout: GIT_LIMIT_MS,
    maxBuffer: 64 * 1024 * 1024,
    windowsHide: true,
    env: { ...process.env, GIT_TERMINAL_PROMPT: "0" },
  });
  return stdout;
}

/** A killed git leaves its lock. A younger one may be the user's own: a commit holds it while its editor is open. */
async function removeOldLock(gameFolder: string): Promise<void> {
  const lock = join(gameFolder, ".git", "index.lock");
  const found = await stat(lock).catch(() => null);
  if (found && Date.now() - found.mtimeMs > DAY_MS) await rm(lock, { force: true });
}

/** Commits a game's folder as it is. Gives the commit's short id, or null when nothing has changed. */
export async function commitAll(gameFolder: string, message: string): Promise<string | null> {
  if (!(await exists(join(gameFolder, ".git")))) await git(gameFolder, "init", "--quiet", "-b", "main");
  await removeOldLock(gameFolder);
  await git(gameFolder, "add", "-A");
  if ((await git(gameFolder, "status", "--porcelain")).trim() === "") return null;
  await git(gameFolder, "commit", "--quiet", "-m", message);
  return (await git(gameFolder, "rev-parse", "--short", "HEAD")).trim();
}
