import { execFile } from "node:child_process";
import { devNull } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { exists } from "../../games/files.ts";

const run = promisify(execFile);

const GIT_LIMIT_MS = 60_000;

/** Commits don't depend on the user's own settings: a signature would ask for a passphrase, a hook could refuse them. */
const SETTINGS = [
  "user.name=Plumora Engine",
  "user.email=studio@localhost",
  "commit.gpgsign=false",
  `core.hooksPath=${devNull}`,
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

/** Commits a game's folder as it is. Gives the commit's short id, or null when nothing has changed. */
export async function commitAll(gameFolder: string, message: string): Promise<string | null> {
  if (!(await exists(join(gameFolder, ".git")))) await git(gameFolder, "init", "--quiet", "-b", "main");
  await git(gameFolder, "add", "-A");
  if ((await git(gameFolder, "status", "--porcelain")).trim() === "") return null;
  await git(gameFolder, "commit", "--quiet", "-m", message);
  return (await git(gameFolder, "rev-parse", "--short", "HEAD")).trim();
}
