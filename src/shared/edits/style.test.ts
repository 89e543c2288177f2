import { expect, test } from "vitest";
import type { Style } from "../design/records/style.ts";
import { proveOk, proveRefused } from "./testing/prove-edit.ts";
import { picture, smallGame } from "./testing/small-game.ts";

const set = (fields: Record<string, unknown>, start = smallGame) =>
  proveOk(start, { type: "style.set", ...fields }).design;

test("style.set changes what it gives and clears what can be unset", () => {
  const { preset, ...rest } = smallGame.style;
  const fields = { preset: null, reference: "cosy-town", direction: "Fog.", palette: [], fit: 0, quality: undefined };
  expect(set(fields).style).toEqual({ ...rest, reference: "cosy-town", direction: "Fog.", palette: [], fit: 0 });
  expect(set({ fit: null, reference: null }, set(fields)).style).not.toHaveProperty("fit");
});

test.each([
  [{ direction: "Fog.", fit: 1.5 }, "fit is from 0 to 1"],
  [{ fit: Number.NaN }, "fit is from 0 to 1"],
  [{ bible: { line: ` ${"x".repeat(240)}` } }, "bible line is at most 240 characters"],
  [{ palette: null }, /^style\.palette: /],
  [{ camera: "bird" }, /^style\.camera: /],
])("style.set refuses %j", (fields, error) => {
  proveRefused(smallGame, { type: "style.set", ...fields }, error);
});

test("art bible and UI look are merged, and gone when nothing is left of them", () => {
  const start = set({ bible: { line: " thin " }, ui: { panel: "wood", border: 2 } });
  expect(start.style.bible).toEqual({ line: "thin", shading: "", proportions: "" });

  const { bible, ui } = set({ bible: { shading: "flat" }, ui: { panel: null, roundness: 0 } }, start).style;
  expect(bible).toEqual({ line: "thin", shading: "flat", proportions: "" });
  expect(ui).toEqual({ border: 2, roundness: 0 });

  const gone = [
    set({ bible: { line: " " }, ui: { panel: null, border: null } }, start),
    set({ bible: null, ui: null }, start),
  ];
  for (const { style } of gone) expect(style).toEqual(smallGame.style);
});

test("objects keep their size when the art style or the camera changes the scale", () => {
  const sizes = (fields: Partial<Style>) =>
    set(fields)
      .board.slice(1)
      .map(({ size, cells }) => ({ size, cells }));
  // 43 px is one cell of the painted side view; 100 px of 720 become 37.5 of 270.
  expect(sizes({ preset: "pixel-16" })).toEqual([{ cells: 1 }, { size: 38 }]);
  expect(sizes({ camera: "top-down" })).toEqual([{ cells: 1 }, { size: 100 }]);
  expect(set({ preset: "ink", direction: "Fog." }).board).toBe(smallGame.board);
});

test("style references are added last and removed by picture", () => {
  const add = (id: string) => ({ type: "style.addReference", image: picture(id) });
  const { design } = proveOk(smallGame, { type: "batch", edits: [add("img_a"), add("img_b"), add("img_a")] });
  const left = proveOk(design, { type: "style.removeReference", id: "img_a" }).design.style.references;
  expect(left.map((image) => image.id)).toEqual(["img_b"]);
  proveRefused(smallGame, { type: "style.addReference" }, /^style\.references\.0: /);
});
