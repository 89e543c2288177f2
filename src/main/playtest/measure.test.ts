/*
 * Tests the design summary and the measuring of a run, without a game or real pictures. The first
 * test feeds playtestDesign a small board and a hand-written ledger; the second runs
 * measurePlaytest in a temporary folder with a stubbed picture pool, first without a ledger and
 * then with a broken one.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { Design } from "../../shared/design/design.ts";
import { parseRunOutput } from "../godot/markers.ts";
import { measurePlaytest, playtestDesign } from "./measure.ts";

test("the design summary tells who stands on the ground, whose picture is whose, and how high one jumps", () => {
  // "Floater" isn't one of the airborne words, so the crate stands. The capitals in the lamp's
  // description show that case doesn't matter, and the spark is ruled out by its kind.
  const design = Design.parse({
    version: 3,
    title: "Tower",
    board: [
      { id: "n_aaaaaa", key: "crate", name: "Floater crate", kind: "prop" },
      { id: "n_bbbbbb", key: "lamp", name: "Lamp", kind: "prop", description: "A HANGING lamp" },
      { id: "n_cccccc", key: "spark", name: "Spark", kind: "effect" },
    ],
    style: { camera: "side" },
  });
  const ledger = [
    {
      nodeId: "n_aaaaaa",
      kind: "prop",
      format: "sprite",
      path: "res://assets/crate.png",
      files: ["assets/crate.png", "assets/crate.normal.png", "assets/crate.lit.tres", "assets/crate.frames.png"],
      lit: "res://assets/crate.lit.tres",
      cutout: true,
    },
    "damaged",
  ];
  const summary = playtestDesign(design, ledger);
  expect(Object.fromEntries([...summary.objects].map(([key, { stands, lit }]) => [key, [stands, lit]]))).toEqual({
    crate: [true, true],
    lamp: [false, true],
    spark: [false, false],
  });
  // Both pictures of the entry share these facts. The normal map and the .tres file must not
  // appear as keys.
  const crate = { kind: "prop", litPath: "res://assets/crate.lit.tres", fitted: false, cutout: true };
  expect(Object.fromEntries(summary.assets)).toEqual({
    "res://assets/crate.png": crate,
    "res://assets/crate.frames.png": crate,
  });
  expect(summary.jump).toBeGreaterThan(0);
  expect(playtestDesign({ ...design, style: { ...design.style, camera: "top-down" } }, [])).toMatchObject({
    jump: 0,
    platformer: false,
  });
});

test("a damaged art ledger, and a look without a picture, cost the report nothing but what needs them", async () => {
  const game = await mkdtemp(join(tmpdir(), "measure-"));
  const image = { id: "no/id", source: "uploaded", createdAt: "" };
  const pin = { id: "pin_a", image, x: 0, y: 0, w: 24, frame: true };
  const design = Design.parse({ version: 3, title: "Tower", style: { moodboard: [pin] } });
  // The stub sees nothing, so what comes back is only what measurePlaytest adds itself.
  const pool = { run: async () => ({}) } as unknown as Parameters<typeof measurePlaytest>[3];
  const measure = () => measurePlaytest(game, design, parseRunOutput('PLUMORA_FACTS {"jump":{"rise":3}}'), pool);
  // No ledger file exists yet, which counts as an empty ledger: the design summary is still there.
  expect((await measure()).design?.assets.size).toBe(0);
  await mkdir(join(game, ".plumora"));
  // Broken JSON, unlike an absent file, removes the design summary while the facts stay.
  await writeFile(join(game, ".plumora", "assets.json"), "[{");
  expect(await measure()).toEqual({ facts: { jump: { rise: 3 } }, screens: [] });
  await rm(game, { recursive: true });
});
