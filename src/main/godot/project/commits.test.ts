import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { exists } from "../../games/files.ts";
import { commitAll } from "./commits.ts";

let dir: string;

beforeEach(async () => {
  dir = await mkdtemp(join(tmpdir(), "commits-"));
  await writeFile(join(dir, "a.txt"), "1");
  await commitAll(dir, "First");
  await writeFile(join(dir, "a.txt"), "2");
});

afterEach(() => rm(dir, { recursive: true, force: true }));

test("a lock that a killed git left ends no game's history, and one that may be in use is left alone", async () => {
  const lock = join(dir, ".git", "index.lock");
  await writeFile(lock, "");
  await expect(commitAll(dir, "Second")).rejects.toThrow("index.lock");
  const longAgo = Date.now() / 1000 - 25 * 3600;
  await utimes(lock, longAgo, longAgo);
  expect(await commitAll(dir, "Second")).toMatch(/^[0-9a-f]{7,}$/);
  expect(await commitAll(dir, "Nothing new")).toBeNull();
});

test.each([
  ["merge", ["merge", "other"]],
  ["rebase", ["rebase", "other"]],
  ["stash that doesn't fit", ["stash", "pop"]],
])("a %s that the user is in the middle of isn't finished for them", async (_, args) => {
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=Ann", "-c", "user.email=ann@localhost", ...args], {
      cwd: dir,
      stdio: "pipe",
    });
  git("branch", "other");
  git("stash");
  await writeFile(join(dir, "a.txt"), "3");
  await commitAll(dir, "Mine");
  git("checkout", "--quiet", "other");
  await writeFile(join(dir, "a.txt"), "4");
  await commitAll(dir, "Theirs");
  git("checkout", "--quiet", "main");
  expect(() => git(...args)).toThrow();
  const before = `${git("status", "--porcelain")}`;
  await expect(commitAll(dir, "Build")).rejects.toThrow("in the middle of a merge");
  expect(`${git("status", "--porcelain")}`).toBe(before);
});

test("a game that the user keeps in a repository with others gets none of its own", async () => {
  const [kept, other] = ["kept", "other"].map((name) => join(dir, name)) as [string, string];
  await mkdir(kept);
  await writeFile(join(kept, "b.txt"), "1");
  await commitAll(dir, "Mine");
  await mkdir(other);
  for (const game of [kept, other]) await writeFile(join(game, "b.txt"), "2");
  expect([await commitAll(kept, "Build"), await commitAll(other, "Build")]).toEqual([null, expect.any(String)]);
  expect(await readdir(kept)).toEqual(["b.txt"]);
});

test("a game from elsewhere has no program started by being committed", async () => {
  const trace = join(dir, "..", `ran-${Date.now()}`);
  const set = (folder: string, name: string, then: string) =>
    execFileSync("git", ["config", name, `touch '${trace}'; ${then}`], { cwd: folder });
  set(dir, "core.fsmonitor", "false");
  expect(await commitAll(dir, "Second")).not.toBeNull();

  const part = join(dir, "part");
  await mkdir(part);
  for (const folder of [part, dir]) {
    await writeFile(join(folder, "b.txt"), "1");
    await commitAll(folder, "Part");
    await writeFile(join(folder, ".gitattributes"), "* filter=theirs");
    await writeFile(join(folder, "b.txt"), "2");
    set(folder, "filter.theirs.clean", "cat");
    await expect(commitAll(dir, "Third")).rejects.toThrow("names programs");
    execFileSync("git", ["config", "--unset", "filter.theirs.clean"], { cwd: folder });
  }
  expect(await exists(trace)).toBe(false);
});

test("files pass through the programs of the user's own settings, such as Git LFS", async () => {
  const settings = join(dir, "..", `settings-${Date.now()}`);
  await writeFile(settings, '[filter "own"]\n\tclean = tr 2 3\n');
  vi.stubEnv("GIT_CONFIG_GLOBAL", settings);
  await writeFile(join(dir, ".gitattributes"), "a.txt filter=own");
  await commitAll(dir, "Second");
  expect(execFileSync("git", ["show", "HEAD:a.txt"], { cwd: dir, encoding: "utf8" })).toBe("3");

  const forGames = `${settings}-games`;
  await writeFile(forGames, '[filter "own"]\n\tclean = tr 2 4\n');
  await writeFile(settings, `[includeIf "gitdir:${dir}/"]\n\tpath = ${forGames}\n`);
  await writeFile(join(dir, "b.txt"), "2");
  await writeFile(join(dir, ".gitattributes"), "*.txt filter=own");
  await commitAll(dir, "Third");
  expect(execFileSync("git", ["show", "HEAD:b.txt"], { cwd: dir, encoding: "utf8" })).toBe("4");
  vi.unstubAllEnvs();
  for (const file of [settings, forGames]) await rm(file);
});

/** What a game's repository can be made to write to or keep: another one, a file that is no part of any, the user's files. */
test.each<[string, (other: string) => Promise<unknown>]>([
  ["a link in its place", (other) => symlink(join(other, ".git"), join(dir, ".git"))],
  ["a file that names another", (other) => writeFile(join(dir, ".git"), `gitdir: ${join(other, ".git")}`)],
  [
    "a common folder elsewhere",
    async (other) => {
      execFileSync("git", ["init", "--quiet"], { cwd: dir });
      await writeFile(join(dir, ".git", "commondir"), join(other, ".git"));
    },
  ],
  [
    "a link in it",
    async (other) => {
      execFileSync("git", ["init", "--quiet"], { cwd: dir });
      await mkdir(join(dir, ".git", "logs"));
      await symlink(join(other, "made-by-a-game"), join(dir, ".git", "logs", "HEAD"));
    },
  ],
  [
    "the name of another folder to keep",
    async (other) => {
      execFileSync("git", ["init", "--quiet"], { cwd: dir });
      execFileSync("git", ["config", "core.worktree", other], { cwd: dir });
    },
  ],
])("a game from elsewhere has nothing outside it written or kept by its repository: %s", async (_, lead) => {
  const other = await mkdtemp(join(tmpdir(), "other-"));
  await writeFile(join(other, "a.txt"), "private");
  const before = await commitAll(other, "Mine");
  await rm(join(dir, ".git"), { recursive: true });
  await lead(other);
  await expect(commitAll(dir, "Theirs")).rejects.toThrow(/leads|another folder/);
  expect(execFileSync("git", ["log", "--format=%h"], { cwd: other, encoding: "utf8" }).trim()).toBe(before);
  expect(await readdir(other)).toEqual([".git", "a.txt"]);
  await rm(other, { recursive: true });
});

test("a repository outside the game's folder is taken once it names the game", async () => {
  const place = await mkdtemp(join(tmpdir(), "places-"));
  await rm(join(dir, ".git"), { recursive: true });
  execFileSync("git", ["init", "--quiet", `--separate-git-dir=${join(place, "fox.git")}`], { cwd: dir });
  const refusal = await commitAll(dir, "First").catch((error: Error) => error.message);
  execFileSync("sh", ["-c", /terminal: (.*)$/.exec(`${refusal}`)?.[1] ?? "false"]);
  expect(await commitAll(dir, "First")).not.toBeNull();
  await rm(place, { recursive: true });
});

test("a game that the user keeps as a worktree or a submodule is committed there", async () => {
  const git = (cwd: string, ...args: string[]) =>
    execFileSync("git", ["-c", "protocol.file.allow=always", ...args], { cwd, stdio: "pipe" });
  await commitAll(dir, "Second");
  const place = await mkdtemp(join(tmpdir(), "places-"));
  git(dir, "worktree", "add", "--quiet", join(place, "tree"));
  git(place, "init", "--quiet");
  git(place, "submodule", "--quiet", "add", dir, "part");
  for (const game of ["tree", "part"].map((name) => join(place, name))) {
    await writeFile(join(game, "a.txt"), "3");
    expect(await commitAll(game, "Third")).not.toBeNull();
    expect(await readFile(join(game, "a.txt"), "utf8")).toBe("3");
  }
  await rm(place, { recursive: true });
});
