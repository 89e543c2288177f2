/*
 * Draws small pictures in memory and checks the numbers that the measures get from them. The
 * pictures are plain rectangles or rows of letters, so each expected value can be worked out by
 * hand. No test leaves state behind for another, so their order doesn't matter.
 */
import { expect, test } from "vitest";
import { blank, type Raster } from "../../../shared/pictures/raster.ts";
import { fromRects, fromRows } from "../testing/small-pictures.ts";
import { exposure, keyFringe, labGap, pieceMask } from "./screenshot.ts";
import { findSeams } from "./seams.ts";

/** A grey screenshot with lighter or darker rectangles. */
function screenshot(
  width: number,
  height: number,
  ...bands: [x: number, y: number, w: number, h: number, level: number][]
): Raster {
  const picture = blank(width, height);
  picture.data.fill(100);
  for (const [x, y, w, h, level] of bands) {
    // Offsets count bytes, four to a pixel, so the level lands in alpha too; exposure and
    // findSeams read only the colours.
    for (let row = y; row < y + h; row++) picture.data.fill(level, (row * width + x) * 4, (row * width + x + w) * 4);
  }
  return picture;
}

test("seams are straight bands, in rows and columns, the most visible first", () => {
  expect(findSeams(screenshot(320, 180))).toEqual([]);
  const line = { axis: "row", from: 90, to: 90, step: 20, along: [0, 319] };
  expect(findSeams(screenshot(320, 180, [0, 90, 320, 1, 120]))).toEqual([line]);
  // A run must span a quarter of the line, here 80 of 320 pixels; this one has 60.
  expect(findSeams(screenshot(320, 180, [0, 90, 60, 1, 120]))).toEqual([]); // too short
  // A gap in a line doesn't end it, and its two rows are one seam.
  const broken = screenshot(320, 180, [0, 90, 150, 2, 70], [160, 90, 160, 2, 70], [200, 0, 3, 60, 115]);
  // The 10-pixel gap is under the 19 allowed at this width. The row's weight, about 29 × 319,
  // beats the column's 15 × 59, so it comes first.
  expect(findSeams(broken)).toMatchObject([
    { axis: "row", from: 90, to: 91, along: [0, 319] },
    { axis: "col", from: 200, to: 202, step: 15 },
  ]);
});

test("exposure tells the darkest, the brightest and the nearly black", () => {
  const picture = screenshot(10, 10, [0, 0, 10, 1, 10], [0, 9, 10, 1, 250]);
  expect(exposure(picture)).toEqual({ p5: 10, p95: 250, dark: 0.1 });
});

test("a piece covers the screen as its texture was drawn: in part, mirrored, enlarged", () => {
  const texture = fromRows("R...", ".RR.");
  const mask = (...args: Parameters<typeof pieceMask> extends [Raster, ...infer Rest] ? Rest : never) =>
    [...pieceMask(texture, ...args)].map((alpha) => (alpha ? "#" : ".")).join("");
  expect(mask(4, 2)).toBe("#....##.");
  expect(mask(4, 2, { flipH: true })).toBe("...#.##.");
  expect(mask(4, 2, { flipV: true })).toBe(".##.#...");
  // Two texels spread over four columns: floor((x + 0.5) × 2 / 4) gives 0, 0, 1, 1.
  expect(mask(4, 2, { region: [0, 0, 2, 1] })).toBe("##..##..");
  expect(mask(0, 5)).toBe("");
});

test("magenta left at an outline is counted", () => {
  const sprite = fromRects(20, 20, [5, 5, 10, 10, "G"], [5, 5, 10, 1, "K"]);
  // A 10 × 10 square has 36 outline pixels, 10 of them in its magenta top row.
  expect(keyFringe(sprite)).toEqual({ count: 10, edge: 36 });
  expect(keyFringe(fromRects(20, 20, [5, 5, 10, 10, "K"]))).toEqual({ count: 0, edge: 36 }); // its own colour
  expect(keyFringe(sprite, [0, 255, 0])).toEqual({ count: 0, edge: 0 });
});

test("a piece's gap to its surroundings has a part in lightness and one in colour", () => {
  const stats = { L: 50, a: 0, b: 0, sL: 1, sC: 1 };
  expect(labGap({ ...stats, L: 20, a: 30, b: 40 }, stats)).toEqual({ dL: -30, dC: 50, dE: 58.3 });
});
