/*
 * Checks that exportProgram refuses a game whose saved file says its code has changed, and does so
 * before the export step is called. The mock stands in for that step, so no program is built.
 */
import { expect, test, vi } from "vitest";
import { smallGame } from "../../shared/edits/testing/small-game.ts";
import { smallStudio } from "../handlers/testing/small-studio.ts";
import { exportProgram } from "./games-in-godot.ts";

test("a game whose code is half written doesn't become a program", async () => {
  await using studio = await smallStudio({ fox: smallGame });
  const session = await studio.deps.sessions.session("fox");
  await session.saveFile({ codeChanged: true }); // what an AI left, also before the game was opened again
  const make = vi.fn();
  expect(await exportProgram(studio.deps, "fox", [], make)).toMatchObject({ ok: false });
  expect(make).not.toHaveBeenCalled();
});
