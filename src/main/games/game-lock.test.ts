import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { dataPath } from "./game-folder.ts";
import { lockGame } from "./game-lock.ts";

afterEach(() => {
  vi.useRealTimers();
});

test("a mark is written anew while the game is open, and another computer's is left alone", async () => {
  const folder = await mkdtemp(join(tmpdir(), "lock-"));
  await mkdir(dataPath(folder));
  const read = () => readFile(dataPath(folder, "open.json"), "utf8").catch(() => "");
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "Date"] });
  const unlock = await lockGame(folder);
  const first = await read();
  vi.advanceTimersByTime(130_000); // a cloud drive doesn't bring a file of which only the time is new
  await expect.poll(read).not.toBe(first);
  expect(JSON.parse(await read())).toEqual({ ...JSON.parse(first), at: expect.any(String) });

  const theirs = JSON.stringify({ pid: 1, host: "another", mark: "theirs", at: new Date().toISOString() });
  await writeFile(dataPath(folder, "open.json"), theirs);
  vi.advanceTimersByTime(130_000);
  await unlock();
  expect(await read()).toBe(theirs);
  await rm(folder, { recursive: true });
});
