import { once } from "node:events";
import { mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { type AddressInfo, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { becomeOnlyStudio } from "./single.ts";

let userData: string;

beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), "single-"));
});
afterEach(() => rm(userData, { recursive: true }));

test("of many starts at once one is the studio, and any later start shows its window", async () => {
  const shown = vi.fn();
  const starts = await Promise.all(Array.from({ length: 8 }, () => becomeOnlyStudio(userData, shown)));
  const [only, ...more] = starts.filter((start) => start !== null);
  expect(more).toEqual([]);

  shown.mockClear();
  expect(await becomeOnlyStudio(userData, () => {})).toBeNull();
  expect(shown).toHaveBeenCalledOnce();
  await only?.release();
  expect(await readdir(join(userData, "running"))).toEqual([]);
});

test("a start while the studio is ending waits, and then takes its place", async () => {
  const first = await becomeOnlyStudio(userData, () => expect.unreachable("its window is gone"));
  first?.ending();
  let second: unknown;
  const start = becomeOnlyStudio(userData, () => {}).then((studio) => {
    second = studio;
    return studio;
  });
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(second).toBeUndefined();
  await first?.release();
  expect(await start).not.toBeNull();
  await (await start)?.release();
});

test("what a killed studio left doesn't count", async () => {
  const gone = await becomeOnlyStudio(userData, () => {});
  const [name = ""] = await readdir(join(userData, "running"));
  await gone?.release();
  await writeFile(join(userData, "running", name), "");

  const stranger = createServer().listen(0, "127.0.0.1"); // has the port now, and never says a word
  await once(stranger, "listening");
  const noProcess = 2 ** 30;
  await writeFile(join(userData, "running", `0-${(stranger.address() as AddressInfo).port}-${noProcess}`), "");

  const next = await becomeOnlyStudio(userData, () => {});
  expect(next).not.toBeNull();
  await next?.release();
  stranger.close();
});
