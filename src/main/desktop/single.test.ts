/*
 * Plays many studios within one process, against a fresh temporary data folder for each test. As
 * they all share one process number and host, only the secret and port in a mark's name tell them
 * apart. What a killed studio or another computer would leave is forged as files named
 * secret-port-process-host. Every studio that wins is released within its test, before the folder
 * is removed.
 */
import { once } from "node:events";
import { mkdtemp, readdir, rm, utimes, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { type AddressInfo, createServer as createSocketServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { becomeOnlyStudio, type OnlyStudio } from "./single.ts";

let userData: string;
const mark = (name = "") => join(userData, "running", name);

beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), "single-"));
});
afterEach(() => rm(userData, { recursive: true }));

const show = vi.fn(async () => true);
const start = () => becomeOnlyStudio(userData);

async function startAlone(): Promise<OnlyStudio> {
  const studio = await start();
  if ("message" in studio) throw new Error(studio.message);
  return studio;
}

test("of many starts at once one is the studio, and any later start shows its window", async () => {
  const starts = await Promise.all(Array.from({ length: 8 }, start));
  const [only, ...more] = starts.filter((studio) => "release" in studio);
  expect(more).toEqual([]);

  expect(await start()).toMatchObject({ answers: true, message: expect.stringContaining("in front") });
  // Until this call the studio reports its window as shown without calling anything, so `show` has
  // one call after the next start, not two.
  only?.onSecondStart(show);
  expect(await start()).toMatchObject({ answers: true, message: expect.stringContaining("in front") });
  expect(show).toHaveBeenCalledOnce();
  show.mockResolvedValueOnce(false);
  expect(await start()).toMatchObject({ answers: true, message: expect.stringContaining("no window") });
  await only?.release();
  expect(await readdir(mark())).toEqual([]);
});

test("a start while the studio is ending waits, and then takes its place", async () => {
  const first = await startAlone();
  first.ending();
  let second: unknown;
  const next = startAlone().then((studio) => {
    second = studio;
    return studio;
  });
  // Long enough for several rounds: the waiting start asks again 20 ms after each answer.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(second).toBeUndefined();
  await first.release();
  await (await next).release();
});

test("what a killed studio left doesn't count, whoever has its port now", async () => {
  const gone = await startAlone();
  const [name = ""] = await readdir(mark());
  const host = name.split("-").at(-1);
  await gone.release();
  // The process number in this mark still runs, since it is the test's own. Only the closed port
  // shows that the studio is gone.
  await writeFile(mark(name), "");

  // Takes connections but never answers. The dead process number in its mark has to settle the
  // matter before the port is asked.
  const silent = createSocketServer().listen(0, "127.0.0.1");
  const talkative = createServer((_, response) => response.end("welcome")).listen(0, "127.0.0.1");
  await Promise.all([silent, talkative].map((server) => once(server, "listening")));
  const [silentPort, talkativePort] = [silent, talkative].map((server) => (server.address() as AddressInfo).port);
  const noProcess = 2 ** 30;
  await writeFile(mark(`0-${silentPort}-${noProcess}-${host}`), "");
  await writeFile(mark(`0-${talkativePort}-${process.pid}-${host}`), ""); // its number, too, was given away again

  await (await startAlone()).release();
  silent.close();
  talkative.close();
});

test("a studio on another computer keeps the folder for as long as it runs", async () => {
  // Leaves an empty "running" folder behind, which the forged mark needs.
  await (await startAlone()).release();
  await writeFile(mark("0-1-1-attic"), "");
  expect(await start()).toMatchObject({ answers: false, message: expect.stringContaining('on "attic"') });
  // 90 seconds behind the new start's own mark, so beyond the limit of 60.
  const earlier = new Date(Date.now() - 90_000);
  await utimes(mark("0-1-1-attic"), earlier, earlier);
  await (await startAlone()).release();
});
