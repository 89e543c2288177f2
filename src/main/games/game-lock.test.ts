import { mkdir, mkdtemp, readdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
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

test("a mark that lies outside the game by now is neither written anew nor taken away", async () => {
  const folder = await mkdtemp(join(tmpdir(), "lock-"));
  const [game, elsewhere] = [join(folder, "game"), join(folder, "elsewhere")];
  await mkdir(dataPath(game), { recursive: true });
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "Date"] });
  const unlock = await lockGame(game);
  await rename(dataPath(game), elsewhere);
  await symlink(elsewhere, dataPath(game));
  const mark = await readFile(join(elsewhere, "open.json"), "utf8");
  vi.advanceTimersByTime(130_000);
  await unlock();
  await (await lockGame(game))();
  expect(await readdir(elsewhere)).toEqual(["open.json"]);
  expect(await readFile(join(elsewhere, "open.json"), "utf8")).toBe(mark);
  await rm(folder, { recursive: true });
});
