/*
 * Runs the window check with a fake runner in the engine's place, so neither Godot nor a screen is
 * needed, then reads back the scene file that the check wrote to a temporary folder.
 */
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { GodotInstall } from "../godot/engine/godot-install.ts";
import type { EngineResult } from "../godot/runs/process.ts";
import { checkGodotWindow } from "./setup-check.ts";

test("a game window counts as open once the game in it has said so", async () => {
  const folder = await mkdtemp(join(tmpdir(), "window-check-"));
  const check = (result: Partial<EngineResult> | Error) =>
    checkGodotWindow({ exe: "godot" } as GodotInstall, folder, async (_, args) => {
      // A mismatch here rejects the run, which the check takes for a driver that failed; it shows
      // in the first expectation below, the one that wants "opengl3".
      expect(args).toEqual(
        expect.arrayContaining(["--rendering-driver", "opengl3", "--path", folder, "--quit-after", "30"]),
      );
      if (result instanceof Error) throw result;
      return { output: "", timedOut: false, ...result } as EngineResult;
    });
  expect(await check({ output: "Godot\nPLUMORA_WINDOW_OK\n" })).toBe("opengl3");
  // The marker alone isn't enough: a run that hit its time limit is turned down.
  expect(await check({ output: "PLUMORA_WINDOW_OK", timedOut: true })).toBe("none");
  expect(await check({ output: "No display" })).toBe("none");
  expect(await check(new Error("ENOENT"))).toBe("none");
  const scene = await readFile(join(folder, "main.tscn"), "utf8");
  expect(scene).toContain(
    'script/source = "extends Node\\n\\nfunc _ready() -> void:\\n\\tprint(\\"PLUMORA_WINDOW_OK\\")\\n"',
  );
  await rm(folder, { recursive: true });
});
