import { expect, test } from "vitest";
import { Design } from "../../shared/design/design.ts";
import { playtestDesign } from "./measure.ts";

test("the design summary tells who stands on the ground, whose picture is whose, and how high one jumps", () => {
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
