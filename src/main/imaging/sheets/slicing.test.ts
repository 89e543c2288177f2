/*
 * Checks how a cut-out picture is split into boxes and how those boxes are then cut out. The
 * pictures are a few filled rectangles, so the expected edges, widths and pixel counts can be
 * worked out by hand from the numbers in each test. The slicing functions get a whole sheet and
 * are judged by the boxes they find, while the cutting functions are handed boxes and judged by
 * the pixels they return.
 */
import { expect, test } from "vitest";
import type { Box, Raster } from "../../../shared/pictures/raster.ts";
import { fromRects, toRows } from "../testing/small-pictures.ts";
import { cutPieces, cutTouching } from "./cut-pieces.ts";
import { sliceFrames } from "./slice-frames.ts";
import { slicePieces, sliceRows } from "./slice-pieces.ts";

type Rect = [x: number, y: number, w: number, h: number];
const sheet = (width: number, height: number, ...rects: Rect[]) =>
  fromRects(width, height, ...rects.map((rect): [...Rect, string] => [...rect, "G"]));
const rectOf = ({ x, y, w, h }: Box): Rect => [x, y, w, h];

test("figures in a row are told apart, joined and split towards the count asked for", () => {
  const hero = (x: number): Rect[] => [
    [x, 20, 30, 60],
    [x + 10, 10, 10, 10],
  ];
  // Only the bars at y 40 meet: the first ends at x 40, where the second begins. The bodies stay 8
  // pixels apart, but the bars leave no empty column between the four.
  const touching: Rect[] = [0, 40, 80, 120].flatMap((x): Rect[] => [
    [x + 4, 20, 32, 60],
    [x, 40, 40, 4],
  ]);
  // A case holds its name, what is drawn, the count asked for and the left edges expected. The
  // count is a target and no promise: three figures in bands of their own stay three though two
  // were asked for.
  const cases: [string, Rect[], number, number[]][] = [
    ["three apart", [hero(5), hero(60), hero(120)].flat(), 3, [5, 60, 120]],
    [
      "heads that float",
      [5, 60, 120].flatMap((x): Rect[] => [
        [x + 5, 10, 20, 20],
        [x, 32, 30, 50],
      ]),
      3,
      [5, 60, 120],
    ],
    [
      "heads that float high",
      [5, 60, 120].flatMap((x): Rect[] => [
        [x + 3, 2, 24, 20],
        [x, 32, 30, 53],
      ]),
      3,
      [5, 60, 120],
    ],
    ["four that touch", touching, 4, [0, 40, 80, 120]],
    ["a spark beside its figure", [...hero(5), ...hero(80), [115, 40, 3, 3]], 2, [5, 80]],
    ["a shadow line below", [...hero(5), ...hero(80), [0, 84, 160, 1]], 2, [0, 64]],
    [
      "three in bands of their own",
      [
        [5, 0, 30, 20],
        [5, 30, 30, 20],
        [5, 60, 30, 20],
      ],
      2,
      [5, 5, 5],
    ],
    ["nothing", [], 3, []],
  ];
  for (const [name, rects, count, lefts] of cases) {
    const boxes = sliceFrames(sheet(170, 90, ...rects), count);
    expect(
      boxes.map(({ x }) => x),
      name,
    ).toEqual(lefts);
  }
});

test("an animation keeps the frames that were drawn beyond those asked for, but no loose blade counts as one", () => {
  const nine = Array.from({ length: 9 }, (_, i): Rect => [5 + 40 * i, 10, 30, 60]);
  // The blade covers 16 × 30 = 480 pixels against the 1800 of a full frame, so it must not become
  // a ninth.
  const cases: [Rect[], number][] = [
    [nine, 9],
    [[...nine.slice(0, 8), [328, 30, 16, 30]], 8],
  ];
  for (const [rects, frames] of cases) {
    expect(sliceFrames(sheet(370, 80, ...rects), 8, { mayBeMore: true })).toHaveLength(frames);
    expect(sliceFrames(sheet(370, 80, ...rects), 8)).toHaveLength(8);
  }
});

test("a sword over the next figure's feet stays with its own, and figures that touch are cut apart", () => {
  // The sword ends at x 58, 8 pixels into the neighbour's columns but 4 below its feet at y 48, so
  // the two don't touch.
  const sword: Rect[] = [
    [10, 10, 20, 50],
    [30, 52, 28, 2],
    [50, 10, 20, 38],
  ];
  const [left, right] = [
    { x: 10, y: 10, w: 35, h: 50 },
    { x: 45, y: 10, w: 25, h: 50 },
  ];
  const solidIn = (picture: Raster) => picture.data.filter((value, at) => at % 4 === 3 && value > 0).length;
  const own = cutTouching(sheet(80, 70, ...sword), [left, right]);
  expect(own.map((frame) => [frame.width, solidIn(frame)])).toEqual([
    [48, 20 * 50 + 28 * 2],
    [25, 20 * 38],
  ]);
  // The added block runs from the neighbour's feet down across the sword and makes one connected
  // shape of both figures. A straight cut at x 45 gives widths of 35 and 25, with 1030 and 1010
  // solid pixels.
  const touching = cutTouching(sheet(80, 70, ...sword, [50, 48, 20, 12]), [left, right]);
  expect(touching.map(({ width }) => width)).toEqual([35, 25]);
  expect(Math.min(...touching.map(solidIn))).toBeGreaterThan(900);

  // The frame that grows for its sword takes nothing of a neighbour that touches the one after it.
  const three = sheet(90, 70, ...sword, [70, 20, 16, 4], [78, 10, 10, 50]);
  const after = { x: 76, y: 10, w: 12, h: 50 };
  expect(solidIn(cutTouching(three, [left, { ...right, w: 31 }, after])[0]!)).toBe(20 * 50 + 28 * 2);
});

test("pieces of a sheet come in the order they were asked for, each with its loose parts", () => {
  // Two rows of four. The second is three rocks, the sixth a coin, and the last a sword whose tip is loose.
  const pieces: Rect[] = [
    [10, 20, 60, 60],
    [110, 50, 22, 24],
    [136, 48, 24, 26],
    [122, 26, 22, 18],
    [210, 24, 56, 60],
    [300, 20, 60, 60],
    [12, 120, 60, 60],
    [128, 142, 16, 16],
    [212, 120, 60, 60],
    [320, 130, 12, 50],
    [322, 116, 8, 6],
  ];
  // The rocks and the loose tip are one empty cell away from the rest of their piece, so they hang
  // together at the widest reach. Trimming to the pixels then gives exact boxes: the sword runs
  // from y 116 to 180, 64 high.
  expect(slicePieces(sheet(400, 200, ...pieces), 8)?.map(rectOf)).toEqual([
    [10, 20, 60, 60],
    [110, 26, 50, 48],
    [210, 24, 56, 60],
    [300, 20, 60, 60],
    [12, 120, 60, 60],
    [128, 142, 16, 16],
    [212, 120, 60, 60],
    [320, 116, 12, 64],
  ]);
  expect(slicePieces(sheet(100, 100, [10, 10, 30, 30]), 2)).toBeNull();
  // A speck isn't the fourth piece: each object would get its neighbour's picture.
  const three: Rect[] = [10, 210, 410].map((x) => [x, 10, 150, 150]);
  // In cells of 4 pixels a square fills 38 × 38 = 1444, so a piece needs at least 1444 / 200 =
  // 7.22. The speck fills 4 and fails, the coin below fills 25 and passes.
  expect(slicePieces(sheet(700, 170, ...three, [650, 80, 6, 6]), 4)).toBeNull();
  expect(slicePieces(sheet(700, 170, ...three, [650, 80, 18, 18]), 4)).toHaveLength(4); // a coin
});

test("expected shapes decide where no grid does", () => {
  const wide: Rect = [20, 10, 80, 20];
  const square: Rect = [40, 60, 40, 40];
  expect(slicePieces(sheet(120, 120, wide, square), 2, [1, 4])?.map(rectOf)).toEqual([square, wide]);
  const beside: Rect[] = [
    [10, 10, 80, 20],
    [140, 0, 40, 40],
  ];
  // Side by side, the place wins over the shape: the wide piece stays first although the square
  // was asked for first.
  expect(slicePieces(sheet(200, 60, ...beside), 2, [1, 4])?.map(rectOf)).toEqual(beside);
});

test("rows of known counts are cut one by one", () => {
  const parts: Rect[] = [
    [10, 10, 40, 40],
    [80, 12, 40, 40],
    [10, 80, 30, 30],
    [60, 78, 30, 30],
    [110, 82, 30, 30],
  ];
  expect(sliceRows(sheet(160, 120, ...parts), [2, 3])?.map(rectOf)).toEqual(parts);
  // Five pieces are there, but they stand in two bands where three rows are wanted.
  expect(sliceRows(sheet(160, 120, ...parts), [2, 2, 1])).toBeNull();
});

test("a piece is cut without what reaches in from its neighbour", () => {
  const picture = fromRects(12, 6, [1, 1, 4, 3, "G"], [5, 0, 1, 1, "G"], [7, 1, 4, 4, "R"], [4, 5, 7, 1, "R"]);
  const boxes = [
    { x: 1, y: 0, w: 5, h: 6 },
    { x: 6, y: 1, w: 5, h: 5 },
  ];
  // The box grows by one pixel on each side but stops at the picture's top and bottom, hence 7 ×
  // 6. The red line in the lowest row is gone, while the green pixel that meets its body only at a
  // corner stays.
  expect(toRows(cutPieces(picture, boxes, 1)[0]!)).toEqual([
    ".....G.",
    ".GGGG..",
    ".GGGG..",
    ".GGGG..",
    ".......",
    ".......",
  ]);
});
