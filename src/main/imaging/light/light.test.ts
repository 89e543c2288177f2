/*
 * Checks the lighting code by giving it pictures whose right answer is known beforehand. Some are
 * drawn figures, others plain rectangles small enough to work out by hand. A known slope of
 * lightness is added in Lab, then measured and taken out again; fitted art is measured with the
 * same statistics that steer the fit; normal maps are read pixel by pixel. Where nothing should
 * change, the tests ask for the very same object back, not an equal copy.
 */
import { describe, expect, test } from "vitest";
import { filledRaster, type Raster } from "../../../shared/pictures/raster.ts";
import { drawn, FIGURES } from "../testing/drawn-pictures.ts";
import { fromRects } from "../testing/small-pictures.ts";
import { fromLab, toLab } from "./lab.ts";
import { fitTo, labStats, lookTarget } from "./look.ts";
import { bevelRadius, lightMap, lightMapCells } from "./normal-map.ts";
import { figureBoxes, neutralize, paintedLight, paintedSide } from "./painted-light.ts";

/** A picture lit from one side: so much lighter at its right edge and its bottom than in the middle. */
function lit(picture: Raster, toRight: number, toBottom: number): Raster {
  // The pixels are copied, since the tests go on comparing with the unlit picture.
  const out = { ...picture, data: picture.data.slice() };
  for (let y = 0, at = 0; y < picture.height; y++) {
    for (let x = 0; x < picture.width; x++, at += 4) {
      const [L, a, b] = toLab(out.data[at]!, out.data[at + 1]!, out.data[at + 2]!);
      // Runs from -1 to 1 across the picture: with `toRight` 12 the left edge loses 12 of
      // lightness and the right gains 12. A side of one pixel would divide by zero.
      const more = toRight * ((2 * x) / (picture.width - 1) - 1) + toBottom * ((2 * y) / (picture.height - 1) - 1);
      out.data.set(fromLab(L + more, a, b), at);
    }
  }
  return out;
}

describe("painted light", () => {
  test("dark boots below pale hair are no light, and real light is found and taken out", async () => {
    const { figure } = await drawn(FIGURES.hero, 384);
    // Drops the constant term, so index 0 here is the slope across, which is `L[1]` in the fit
    // itself.
    const slopes = (picture: Raster) => paintedLight(picture)!.L.slice(1);
    for (const slope of slopes(figure)) expect(Math.abs(slope)).toBeLessThan(2);

    const fromRight = lit(figure, 12, 0);
    const light = paintedLight(fromRight);
    expect(light!.L[1]).toBeGreaterThan(10);
    expect(light!.L[1]).toBeLessThan(13.5);
    expect(paintedSide(light)[0]).toBeGreaterThan(0.65);
    expect(Math.abs(slopes(neutralize(fromRight, light, 1))[0]!)).toBeLessThan(2);
    expect(neutralize(fromRight, light, 0)).toBe(fromRight);
  });

  test("a strong slope is capped, and a tint is only read from greys", () => {
    // This grey has a lightness near 54, so a slope of 40 stays between 0 and 100 and nothing is
    // clipped.
    const grey = filledRaster(80, 80, [128, 128, 128]);
    expect(paintedSide(paintedLight(lit(grey, 40, 0)))).toEqual([1, expect.closeTo(0, 1)]);
    // Lighter towards the bottom gives -1, because up is positive, as in the normal map's green.
    expect(paintedSide(paintedLight(lit(grey, 0, 40)))).toEqual([expect.closeTo(0, 1), -1]);
    expect(paintedLight(fromRects(80, 80, [0, 0, 80, 80, "R"]))).toMatchObject({ a: [0, 0, 0], b: [0, 0, 0] });
    expect(paintedLight(fromRects(80, 80, [0, 0, 5, 5, "R"]))).toBeNull();
  });

  test("every frame of a sheet loses the light across its own figure", () => {
    const sheet = fromRects(50, 20, [2, 2, 10, 16, "W"], [24, 4, 12, 16, "W"], [42, 0, 8, 20, "W"]);
    // The third figure starts at 42, where just 10 columns remain, too few for a cell of 20. It
    // gets no box and stays white.
    const boxes = figureBoxes(sheet, 20, 20);
    expect(boxes).toEqual([
      { x: 2, y: 2, w: 10, h: 16 },
      { x: 24, y: 4, w: 12, h: 16 },
    ]);
    const out = neutralize(sheet, { L: [50, 10, 0], a: [0, 0, 0], b: [0, 0, 0], high: 100 }, 1, boxes);
    const reds = (y: number, xs: number[]) => xs.map((x) => out.data[(y * 50 + x) * 4]!);
    // Columns 11 and 35 are the right edges of their boxes, where the full slope of 10 is taken
    // off: lightness 100 becomes 90, which is byte 226.
    expect(reds(10, [11, 35])).toEqual([226, 226]);
    expect(reds(10, [45])).toEqual([255]);
  });
});

test("art moves towards the game's look by the strength, and never grows noisy", async () => {
  const { figure } = await drawn(FIGURES.tree, 256);
  const target = lookTarget((await drawn(FIGURES["pink flower"], 256, [40, 50, 90])).picture)!;
  const before = labStats(figure)!;
  const [half, full] = [0.5, 1].map((strength) => labStats(fitTo(figure, target, strength))!) as [
    typeof before,
    typeof before,
  ];
  for (const channel of ["L", "a", "b"] as const) {
    expect(Math.abs(full[channel] - target[channel])).toBeLessThan(5);
    expect(Math.abs(half[channel] - (before[channel] + target[channel]) / 2)).toBeLessThan(3);
  }
  const stone = filledRaster(40, 40, [120, 120, 120]);
  // One pixel of 1600 is slightly lighter, a spread of about 0.02. That is above the 0.01 at which
  // contrast is left alone, so the cap of 1.5 is what holds it down.
  stone.data.fill(122, 0, 3);
  expect(labStats(fitTo(stone, target, 1))!.sL).toBeLessThan(0.5);
  expect(fitTo(stone, null, 1)).toBe(stone);
  // Nine measured pixels are below the 16 that `labStats` needs, so there is nothing to fit from.
  expect(fitTo(stone, target, 1, fromRects(3, 3, [0, 0, 3, 3, "R"]))).toBe(stone);
});

test("colours keep their value through Lab", () => {
  expect(toLab(255, 0, 0).map(Math.round)).toEqual([53, 80, 67]);
  for (const rgb of [
    [255, 0, 0],
    [0, 0, 0],
    [255, 255, 255],
    [12, 130, 77],
  ] as const) {
    const [red, green, blue] = rgb;
    expect(fromLab(...toLab(red, green, blue))).toEqual([red, green, blue]);
  }
});

describe("normal maps", () => {
  const at = ({ width, data }: Raster, x: number, y: number) => [
    ...data.subarray((y * width + x) * 4, (y * width + x) * 4 + 4),
  ];

  test("edges turn outwards and the middle faces the viewer", () => {
    const map = lightMap(fromRects(60, 60, [10, 10, 40, 40, "W"]), 4);
    // A flat surface points straight at the viewer: 0 across and down is stored as 128, and 1 as
    // 255.
    expect(at(map, 30, 30)).toEqual([128, 128, 255, 255]);
    expect(at(map, 10, 30)[0]).toBeLessThan(90);
    expect(at(map, 49, 30)[0]).toBeGreaterThan(165);
    expect(at(map, 30, 10)[1]).toBeGreaterThan(165); // up is green
    // An empty picture still gives an opaque, flat map.
    expect(at(lightMap(fromRects(4, 4), 4), 2, 2)).toEqual([128, 128, 255, 255]);
  });

  test("a frame isn't shaded by its neighbour", () => {
    const sheet = fromRects(45, 20, [0, 0, 20, 20, "W"], [20, 5, 10, 10, "R"]);
    const map = lightMapCells(sheet, 20, 20, 3);
    const alone = lightMap(fromRects(20, 20, [0, 5, 10, 10, "R"]), 3);
    expect(at(map, 25, 8)).toEqual(at(alone, 5, 8));
    // Column 42 lies in the 5 columns left over after two whole cells, which stay blank.
    expect(at(map, 42, 8)).toEqual([0, 0, 0, 0]);
  });

  test("the bevel is as wide on the screen at any size", () => {
    // 6 / 0.1 would be 60 and is held at 32. `map` also passes an index, so a second parameter of
    // `bevelRadius` would receive it.
    expect([1, 0.25, 0.1, 3].map(bevelRadius)).toEqual([6, 24, 32, 2]);
  });
});
