import { execFile } from "node:child_process";
import { readdir, rm, stat } from "node:fs/promises";
import { devNull } from "node:os";
import { join, relative, resolve } from "node:path";
import { promisify } from "node:util";
import { exists, isInside, readText, realPlace } from "../../games/files.ts";
import { refuseLinksOut } from "../../games/game-folder.ts";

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

function git(folder: string, ...args: string[]): Promise<string> {
  return runGit(["-C", folder, ...args]); // started in there, Windows would take a git.exe of the game's for git
}

async function runGit(args: readonly string[], env: Record<string, string> = {}): Promise<string> {
  // A Mac without developer tools has a `git` that does nothing but ask the user to install them.
  if (process.platform === "darwin") await run("xcode-select", ["-p"]);
  const { stdout } = await run("git", [...SETTINGS, ...args], {
    timeout: GIT_LIMIT_MS,
    maxBuffer: 64 * 1024 * 1024,
    windowsHide: true,
    env: { ...process.env, GIT_TERMINAL_PROMPT: "0", ...env },
  });
  return stdout;
}

/** A killed git leaves its lock. A younger one may be the user's own: a commit holds it while its editor is open. */
async function removeOldLock(gameFolder: string): Promise<void> {
  const lock = join(gameFolder, ".git", "index.lock");
  const found = await stat(lock).catch(() => null);
  if (found && Date.now() - found.mtimeMs > DAY_MS) await rm(lock, { force: true });
}

/**
 * Where a game comes from elsewhere, its repository can lead to another one, or to any file: git would write there. That of a
 * worktree or a submodule lies outside rightly, and names the folder in return.
 */
async function refuseForeignRepository(gameFolder: string): Promise<void> {
  const game = await realPlace(gameFolder);
  const told = await git(gameFolder, "rev-parse", "--absolute-git-dir", "--git-common-dir", "--show-toplevel");
  const [own = "", common = "", kept = ""] = await Promise.all(
    told
      .trim()
      .split("\n")
      .map((path) => realPlace(resolve(game, path))),
  );
  if ([own, common].every((path) => isInside(game, path))) {
    if (kept !== game) throw new Error(`${join(gameFolder, ".git")} would keep the files of another folder: ${kept}`);
    for (const path of new Set([own, common])) await refuseLinksOut(game, relative(game, path), true);
    return;
  }
  const worktree = await readText(join(own, "gitdir")).catch(() => null);
  const submodule = await git(gameFolder, "config", "--file", join(own, "config"), "core.worktree").catch(() => null);
  const named = worktree !== null ? resolve(own, worktree.trim(), "..") : submodule && resolve(own, submodule.trim());
  if (isInside(game, own) || !named || (await realPlace(named)) !== game) {
    // A game can come from anywhere; only the repository itself can say that it is this game's.
    const allow = `git -C "${game}" config core.worktree "${game}"`;
    throw new Error(
      `${join(gameFolder, ".git")} leads to a repository elsewhere that doesn't name this game. If it is the game's, allow it in a terminal: ${allow}`,
    );
  }
}

/** What git keeps while a merge or the like isn't finished. */
const UNDER_WAY = ["MERGE_HEAD", "CHERRY_PICK_HEAD", "REVERT_HEAD", "rebase-merge", "rebase-apply"];

/** The next commit would finish it for the user, with the marks of what they haven't settled yet in their files. */
async function refuseUnfinishedMerge(gameFolder: string): Promise<void> {
  const own = (await git(gameFolder, "rev-parse", "--absolute-git-dir")).trim();
  const found = await Promise.all(UNDER_WAY.map((name) => exists(join(own, name))));
  if (!found.includes(true) && (await git(gameFolder, "ls-files", "--unmerged")) === "") return;
  throw new Error("you are in the middle of a merge or a rebase there.");
}

/** The settings that name a program through which git has files pass when they are added. */
const FILTERS = ["--null", "--get-regexp", String.raw`^filter\..*\.(clean|process)$`];

/** Those of the user's own settings, also where they hold for some folders alone. What the game's say doesn't count. */
async function usersFilters(folder: string): Promise<Set<string>> {
  const everywhere = await runGit(["config", ...FILTERS], { GIT_DIR: devNull }).catch(none);
  const told = (await git(folder, "config", "--show-scope", ...FILTERS).catch(() => "")).split("\0"); // older gits can't tell
  const here = told.filter((_, n) => n % 2 === 1 && /^(global|system)$/.test(told[n - 1] ?? ""));
  return new Set([...everywhere.split("\0"), ...here]);
}

/** Git's answer when nothing is set. */
function none(error: { code?: unknown }): string {
  if (error.code === 1) return "";
  throw error;
}

/**
 * A repository can bring such programs along, and those inside a game's folder are asked for their state as well. Only what
 * the user's own settings name is started, as Git LFS is. Without the others git would store something else, so it stores nothing.
 */
async function refuseForeignFilters(gameFolder: string): Promise<void> {
  const entries = await readdir(gameFolder, { recursive: true, withFileTypes: true });
  for (const { parentPath } of entries.filter(({ name }) => name.toLowerCase() === ".git")) {
    const filters = await git(parentPath, "config", ...FILTERS).catch(none);
    if (filters === "") continue;
    const own = await usersFilters(parentPath);
    if (filters.split("\0").some((filter) => !own.has(filter))) {
      throw new Error(`${join(parentPath, ".git")} names programs that git would start`);
    }
  }
}

/**
 * Commits a game's folder as it is. Gives the commit's short id, or null when nothing has changed, or when the user keeps the
 * game in a repository around it: with one of its own in there, git would no longer mean theirs.
 */
export async function commitAll(gameFolder: string, message: string): Promise<string | null> {
  if (!(await exists(join(gameFolder, ".git")))) {
    const isKept = (await git(gameFolder, "ls-files").catch(() => "")) !== ""; // it fails where there is no repository
    if (isKept) return null;
    await git(gameFolder, "init", "--quiet", "-b", "main");
  }
  await refuseForeignRepository(gameFolder);
  await refuseForeignFilters(gameFolder);
  await removeOldLock(gameFolder);
  await refuseUnfinishedMerge(gameFolder);
  await git(gameFolder, "add", "-A");
  if ((await git(gameFolder, "status", "--porcelain")).trim() === "") return null;
  await git(gameFolder, "commit", "--quiet", "-m", message);
  return (await git(gameFolder, "rev-parse", "--short", "HEAD")).trim();
}
