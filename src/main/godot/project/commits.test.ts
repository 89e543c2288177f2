import { execFileSync } from "node:child_process";
import { mkdtemp, rm, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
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

test("a game from elsewhere has no program started by being committed", async () => {
  const trace = join(dir, "..", `ran-${Date.now()}`);
  execFileSync("git", ["config", "core.fsmonitor", `touch '${trace}'; false`], { cwd: dir });
  expect(await commitAll(dir, "Second")).not.toBeNull();
  expect(await exists(trace)).toBe(false);
});
