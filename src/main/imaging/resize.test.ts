/*
 * Checks resizing on tiny pictures whose pixels can be worked out by hand, and holds the
 * summed-table `resizer` to the output of plain `resize`, so a change to either must keep both in
 * step.
 */
import { expect, test } from "vitest";
import { numbers } from "../../shared/testing/random.ts";
import { boardSheet, resize, resizer, scaleImage } from "./resize.ts";
import { fromRects, fromRows, toRows } from "./testing/small-pictures.ts";

test("shrinking averages what shows: clear pixels add no colour, and the last column counts", () => {
  // Alpha is the mean over both pixels, 255 / 2 rounded to 128, while red is divided by the summed
  // alpha and stays 255.
  expect([...resize(fromRows("R."), 1, 1).data]).toEqual([255, 0, 0, 128]);
  expect([...resize(fromRows("RBB"), 2, 1).data]).toEqual([255, 0, 0, 255, 0, 0, 255, 255]);
  expect(resize(fromRects(15, 1, [14, 0, 1, 1, "R"]), 11, 1).data.at(-1)).toBeGreaterThan(0);
});

test("smooth art grows softly and keeps its edge's colour, pixel art grows in blocks", () => {
  const grown = resize(fromRows("R."), 4, 1).data;
  // The pixel centres fall at -0.25, 0.25, 0.75 and 1.25 in the source; the outer two are clamped
  // to 0 and 1, so alpha is 255, 191.25, 63.75 and 0 before rounding.
  expect(Array.from({ length: 4 }, (_, x) => grown[x * 4 + 3])).toEqual([255, 191, 64, 0]);
  expect([...grown.subarray(8, 11)]).toEqual([255, 0, 0]);
  expect(toRows(scaleImage(fromRows("R.", "BG"), 4, 4, true))).toEqual(["RR..", "RR..", "BBGG", "BBGG"]);
});

test("a picture that is needed in many sizes looks in each as it does alone", () => {
  const pick = numbers(7);
  const picture = { width: 23, height: 31, data: Uint8Array.from({ length: 23 * 31 * 4 }, () => pick(256)) };
  picture.data.fill(0, 0, 23 * 12 * 4); // clear at the top
  const inSize = resizer(picture);
  // The last two sizes grow along one side, which makes `resizer` fall back on `resize`.
  for (const [width, height] of [
    [1, 1],
    [7, 10],
    [22, 31],
    [23, 31],
    [30, 9],
    [12, 40],
  ] as const) {
    expect(inSize(width, height)).toEqual(resize(picture, width, height));
  }
});

test("a contact sheet shows every picture as large as its cell allows", () => {
  expect(boardSheet([])).toMatchObject({ width: 400, height: 400 });
  // Three pictures make two columns and two rows: 2 * 4 + 3 * 1 = 11 pixels each way.
  const sheet = boardSheet([fromRows("R"), fromRows("BB"), fromRows("G")], 4, 1);
  expect(toRows(sheet).map((row) => row.replaceAll("?", " "))).toEqual([
    "           ",
    " RRRR      ",
    " RRRR BBBB ",
    " RRRR BBBB ",
    " RRRR      ",
    "           ",
    " GGGG      ",
    " GGGG      ",
    " GGGG      ",
    " GGGG      ",
    "           ",
  ]);
});
