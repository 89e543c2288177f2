/*
 * Runs drawn figures through the steps that make sprites and animation sheets, and measures the
 * pixels that come out. Most pictures are SVG drawings rendered at a chosen size, the rest are
 * made of plain rectangles. A test usually makes a base sprite or a strip first, processes it and
 * then compares places, sizes or colours between the cells or views. The limits leave room for
 * rounding and soft edges, so they are small distances rather than exact values.
 */
import { expect, test } from "vitest";
import { MOTION_LIBRARY } from "../../../shared/moves/library.ts";
import { hexRgb } from "../../../shared/pictures/colours.ts";
import { bounds, crop, type Raster } from "../../../shared/pictures/raster.ts";
import { CAP, drawn, FIGURES, HERO_HAND, hooded, MARKER, strip, walker } from "../testing/drawn-pictures.ts";
import { performed } from "../testing/performer.ts";
import { fromRects } from "../testing/small-pictures.ts";
import { feetLine } from "./align.ts";
import { sheetCells } from "./compose.ts";
import { stripOf } from "./frame-pictures.ts";
import { paletteDraws, paletteOf } from "./palette.ts";
import { processSpriteWithHand, processTurnaround } from "./sprites.ts";
import { processStrips } from "./strips.ts";

/** The box and the middle of the walker's cap. */
function capOf({ width, data }: Raster): { x: number; width: number } {
  // The three channels together may be off by less than 40, and the pixel must be nearly opaque,
  // which leaves out blended edges. Without a single match the mean is NaN, and the comparisons on
  // it fail, so a lost cap can't pass unnoticed.
  const [red, green, blue] = hexRgb(CAP);
  const xs: number[] = [];
  for (let at = 0; at < data.length; at += 4) {
    const off = Math.abs(data[at]! - red) + Math.abs(data[at + 1]! - green) + Math.abs(data[at + 2]! - blue);
    if (data[at + 3]! > 200 && off < 40) xs.push((at / 4) % width);
  }
  return { x: xs.reduce((sum, x) => sum + x, 0) / xs.length, width: Math.max(...xs) - Math.min(...xs) };
}

test("a drawn walk keeps its body in place, its size, and its feet on one line", async () => {
  const spec = { height: 192, anchor: "bottom" } as const;
  const base = processSpriteWithHand((await drawn(walker(0.02), 768)).picture, spec)!.sprite;
  // Eight phases of one step, evenly spread. The base is drawn at phase 0.02, close to the first
  // of them, which is why the first cell can be held against its height below.
  const { picture } = await drawn(strip(Array.from({ length: 8 }, (_, i) => walker(i / 8))), 1536);
  const sheet = processStrips([picture], [8], base, spec, { steady: true })!;
  const cells = sheetCells(sheet);
  const caps = cells.map(capOf);
  const range = (values: number[]) => Math.max(...values) - Math.min(...values);
  expect(cells).toHaveLength(8);
  expect(range(caps.map(({ x }) => x))).toBeLessThan(1.5);
  expect(range(caps.map(({ width }) => width))).toBeLessThan(4);
  // A set of one value means that the lowest row is the same in all eight cells, to the pixel.
  expect(new Set(cells.map((cell) => bounds(cell, 127)!.y + bounds(cell, 127)!.h)).size).toBe(1);
  expect(Math.abs(bounds(cells[0]!, 127)!.h - base.height)).toBeLessThan(3);
});

test("a walk that was drawn in one size keeps it, though the legs open and close", () => {
  const { frames } = MOTION_LIBRARY.moves.find(({ name }) => name === "walk")!;
  // Picks eight frames evenly from the move, whatever its length: of 24 frames it would take every
  // third.
  const eight = Array.from({ length: 8 }, (_, i) =>
    performed(frames[Math.floor((i * frames.length) / 8)]!, "right", 640, 360),
  );
  // Cropping makes each figure as high as its pose, so the heights in the strip differ by nature
  // and only the scale is to be kept.
  const figures = eight.map((picture) => crop(picture, bounds(picture)!));
  const spec = { height: 200, anchor: "bottom" } as const;
  const sheet = processStrips([stripOf(figures)], [8], figures[2]!, spec, { steady: true })!;
  const heights = sheetCells(sheet).map((cell) => bounds(cell)!.h);
  expect(Math.max(...heights) / Math.min(...heights)).toBeLessThan(1.05);
});

test("a second strip without a neutral pose is sized by the frames before it", async () => {
  const ball = (size: number) => `<circle cx="500" cy="500" r="${size}" fill="#3a8a5a"/>`;
  // The ellipse has the area of a ball with the same size, since 2 × 1/2 = 1, and so has its box.
  // Only its shape is unlike the base, which makes its strip one without a neutral pose.
  const lying = (size: number) => `<ellipse cx="500" cy="500" rx="${2 * size}" ry="${size / 2}" fill="#3a8a5a"/>`;
  const base = (await drawn(ball(100), 100)).figure;
  const strips = [strip([ball(300), ball(300)]), strip([lying(220), lying(220)])];
  const pictures = await Promise.all(strips.map(async (svg) => (await drawn(svg, 512)).picture));
  const sheet = processStrips(pictures, [2, 2], base, { height: 20, anchor: "center" })!;
  expect(sheet).toMatchObject({ frames: 4, rows: 2 });
  const sizes = sheetCells(sheet).map((cell) => bounds(cell, 127)!);
  // The ball becomes about 20 × 20 = 400. By area the ellipse becomes about 40 × 10, also 400;
  // scaled to the ball's height it would be 80 × 20 = 1600. A precision of -2 allows a difference
  // of 50.
  expect(sizes[2]!.w * sizes[2]!.h).toBeCloseTo(sizes[0]!.w * sizes[0]!.h, -2); // not as high as the ball
  // One strip with nothing on it makes the whole result null, even though the first strip is good.
  expect(processStrips([pictures[0]!, fromRects(9, 9)], [2, 2], base, { height: 20, anchor: "center" })).toBeNull();
});

test("a hand's place follows its sprite, and a figure is never enlarged", async () => {
  const { picture } = await drawn(FIGURES["hero with a marker"], 768);
  const truth = { x: HERO_HAND.x - 500, y: 934.5 - HERO_HAND.y }; // from the middle and from the ground
  // The hero is 844 units high, and 768 pixels show 1000 units, so he is drawn about 648 pixels
  // high. A height of 160 shrinks him, but 2000 would enlarge him, so there he keeps the drawn
  // scale of 0.768.
  for (const [height, scale] of [
    [160, 160 / 844],
    [2000, 0.768],
  ] as const) {
    const { sprite, hand } = processSpriteWithHand(picture, { height, anchor: "bottom" }, { marker: MARKER })!;
    expect(Math.abs(sprite.height - 844 * scale)).toBeLessThan(4);
    expect(Math.abs(hand!.y - (sprite.height - truth.y * scale))).toBeLessThan(2);
    expect(Math.abs(hand!.x - sprite.width / 2 - truth.x * scale)).toBeLessThan(16 * scale + 2); // the body leans a little
  }
});

test("three views become sprites in one size with one set of colours; other counts none", async () => {
  const view = (colour: string) => `<rect x="350" y="200" width="300" height="600" fill="${colour}"/>`;
  const { picture } = await drawn(strip([view("#c04030"), view("#40a050"), view("#3050c0")]), 768);
  const spec = { height: 50, anchor: "bottom", pixel: { colours: 4 } } as const;
  const views = processTurnaround(picture, spec)!;
  expect([views.down, views.side, views.up].map(({ height }) => height)).toEqual([50, 50, 50]);
  // Colours are joined into strings because a set compares arrays by identity and would find none
  // of them.
  const colours = new Set(paletteOf(views.down, 4).map((colour) => colour.join()));
  // The back was drawn in blue and the front in red, so this holds only when the back is painted
  // with the front's palette.
  expect(paletteOf(views.up, 4).every((colour) => colours.has(colour.join()))).toBe(true);
  expect(processTurnaround((await drawn("", 64)).picture, spec)).toBeNull();
});

test("a hand has the front view's colour also where its own view doesn't tell it", async () => {
  const view = (showsBoth: boolean) => hooded("#2c4a34", "#e0b08c", MARKER, showsBoth);
  const { picture } = await drawn(strip([view(true), view(false), view(false)]), 1536);
  const { hands, ...views } = processTurnaround(picture, { height: 400, anchor: "bottom" }, { marker: MARKER })!;
  for (const name of ["down", "side", "up"] as const) {
    const [{ width, data }, hand] = [views[name], hands![name]!];
    // Hand places are fractions of a pixel; rounding down gives the pixel that holds the point,
    // and four bytes belong to each.
    const at = (Math.floor(hand.y) * width + Math.floor(hand.x)) * 4;
    const off = hexRgb("#e0b08c").map((channel, c) => Math.abs(channel - data[at + c]!));
    expect(Math.max(...off), name).toBeLessThan(12);
  }
});

test("a runner stands on his toes, and a sword hangs below the feet", () => {
  // Both pictures reach down to y 50. The runner's foot is 5 wide and counts as standing, while
  // the blade is 2 wide, lies apart from the body and leaves the feet at 40.
  const runner = fromRects(40, 50, [10, 0, 20, 40, "G"], [26, 40, 5, 10, "G"]);
  const swordsman = fromRects(40, 50, [10, 0, 20, 40, "G"], [34, 20, 2, 30, "G"]);
  expect([feetLine(runner, 20), feetLine(swordsman, 20)]).toEqual([50, 40]);
});

test("a picture always gets the same palette", async () => {
  const draw = paletteDraws();
  // Pins the first four draws, because another sequence could give the same picture other colours.
  expect(Array.from({ length: 4 }, () => Math.round(draw() * 1e5) / 1e5)).toEqual([0.65515, 0.30481, 0.63248, 0.99588]);
  // One red pixel among fourteen green ones still gets its own entry, unmixed, and the emptied
  // pixel adds no colour.
  const few = fromRects(4, 4, [0, 0, 4, 4, "G"], [0, 0, 1, 1, "R"], [1, 1, 1, 1, "."]);
  expect(paletteOf(few, 2)).toEqual([
    [255, 0, 0],
    [60, 160, 70],
  ]);
  const { figure } = await drawn(FIGURES.hero, 128);
  const palette = paletteOf(figure, 8);
  expect(palette).toHaveLength(8);
  expect(palette.some(([red, green, blue]) => red > 170 && green < 100 && blue < 100)).toBe(true); // his shirt
});

test("a figure in pixel art keeps both of its small eyes", async () => {
  // Takes the outline off the white shapes and shrinks the eyes to a radius of 9. At a height of
  // 32 an eye is then 18 × 32 / 844, about 0.7 of a pixel wide, and plain averaging would wash it
  // out.
  const small = FIGURES.hero
    .replaceAll('fill="#ffffff" stroke-width="6"', 'fill="#ffffff" stroke="none"')
    .replaceAll('r="12"', 'r="9"');
  const { picture } = await drawn(small, 1024);
  for (const height of [32, 48, 64]) {
    const { sprite } = processSpriteWithHand(picture, { height, anchor: "bottom", pixel: { colours: 16 } })!;
    // Both lie in the same rows, in the white that the hero has nowhere else.
    const darkAt = (x: number) => {
      // Maps drawn units to the sprite: x counts from the middle at 500, y from the top of the
      // figure at 90. At a height of 32 the eyes fall in row 7, nearly 4 columns apart.
      const column = Math.round(sprite.width / 2 + ((x - 500) * height) / 844);
      const row = Math.round(((265 - 90) * height) / 844);
      // One pixel of slack around the spot allows for rounding. The two 3 × 3 fields don't overlap
      // even at the smallest height, so one dark pixel can't stand for both eyes.
      const near = [-1, 0, 1].flatMap((dy) => [-1, 0, 1].map((dx) => (row + dy) * sprite.width + column + dx));
      return near.some((pixel) => Math.max(...sprite.data.subarray(pixel * 4, pixel * 4 + 3)) < 90);
    };
    expect([darkAt(480), darkAt(580)], `${height} px`).toEqual([true, true]);
  }
});
