/*
 * Checks which cells pixelDownsample fills and in what colour, on pictures built from rectangles
 * given as x, y, width, height and a colour letter.
 */
import { expect, test } from "vitest";
import { fromRects, toRows } from "../../main/imaging/testing/small-pictures.ts";
import { pixelDownsample } from "./pixel-art.ts";

test("a cell is solid from half cover on, in its own colour", () => {
  // Each cell is 4 by 4. Red covers 8 of 16 pixels, exactly half; the upper blue covers 3, or
  // 0.19, too little even for a thin line.
  const picture = fromRects(8, 8, [0, 0, 2, 4, "R"], [4, 0, 1, 3, "B"], [0, 4, 4, 4, "G"], [0, 4, 4, 1, "B"]);
  expect(toRows(pixelDownsample(picture, 2, 2))).toEqual(["R.", "G."]);
});

test("the last column counts, whatever the two sizes are", () => {
  // In the last pair the final cell spans columns 2044 to 2047, so one red pixel gives 0.25, just
  // enough for a thin line.
  for (const [from, to] of [
    [15, 11],
    [22, 15],
    [2048, 661],
  ] as const) {
    const picture = fromRects(from, 1, [from - 1, 0, 1, 1, "R"]);
    expect(toRows(pixelDownsample(picture, to, 1))[0]?.at(-1), `${from} to ${to}`).toBe("R");
  }
});

test("a spear thinner than a pixel keeps every row, and a round head gets no corners", () => {
  const lines = (height: number, left: (y: number) => number, right: (y: number) => number) =>
    Array.from({ length: height }, (_, y): [number, number, number, number, string] => {
      return [left(y), y, right(y) - left(y), 1, "G"];
    });
  const leaning = (y: number) => 9 + Math.floor(y / 12);
  // In rows 48 to 55 the six columns split 3 and 3 between two cells, 0.375 each; the tie goes to
  // the left one.
  const spear = fromRects(32, 128, ...lines(128, leaning, (y) => leaning(y) + 6));
  expect(toRows(pixelDownsample(spear, 4, 16)).filter((row) => !row.includes("G"))).toEqual([]);

  // Rows beyond the radius would give the root of a negative number, so they are held at 0 and get
  // no width.
  const half = (y: number) => Math.round(Math.sqrt(Math.max(0, 22 ** 2 - (y - 23.5) ** 2)));
  const head = fromRects(
    48,
    48,
    ...lines(
      48,
      (y) => 24 - half(y),
      (y) => 24 + half(y),
    ),
  );
  expect(toRows(pixelDownsample(head, 6, 6))).toEqual(["..GG..", ".GGGG.", "GGGGGG", "GGGGGG", ".GGGG.", "..GG.."]);
});
