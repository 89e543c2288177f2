/*
 * Runs `startStandIns` against a folder with a game in it, once while its port is taken and once
 * while its data folder is in use. Both refusals have to come before the folder is cleared.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { becomeOnlyStudio, type OnlyStudio } from "../src/main/desktop/single.ts";
import { startAccountServer } from "./account/server.ts";
import { startStandIns } from "./stand-ins.ts";

test("whoever tries the studio twice at once loses nothing, also when the second is to begin anew", async () => {
  const folder = await mkdtemp(join(tmpdir(), "try-"));
  const game = join(folder, "games", "game");
  await mkdir(join(folder, "games"));
  await writeFile(game, "a game");
  await using server = await startAccountServer();
  const port = Number(new URL(server.url).port);
  const startAnew = () => startStandIns({ folder, anew: true, tests: import.meta.dirname, built: "", port });

  // Nobody holds the data folder yet, so this start gets as far as the port, which the test's own
  // account server has.
  expect(await startAnew()).toEqual({ answers: false, message: expect.stringContaining(`Port ${port} is taken`) });
  const open = (await becomeOnlyStudio(join(folder, "data"))) as OnlyStudio;
  // Now the data folder is held, and the answer comes before the port is tried.
  expect(await startAnew()).toEqual({ answers: true, message: expect.stringContaining("open already") });
  expect(await readFile(game, "utf8")).toBe("a game");
  await open.release();
  await rm(folder, { recursive: true });
});
