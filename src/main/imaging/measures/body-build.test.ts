/*
 * Draws figures from thick strokes and checks the proportions that measureBuild reads from their
 * outlines. Each case aims at something that could be mistaken for a neck, a leg or a stout body,
 * such as held-out arms, a waist below long hair or a hood. The strokes are in pixels and the
 * measures are shares of the figure's height, so moving a figure's top or feet shifts all its
 * shares.
 */
import { describe, expect, test } from "vitest";
import { blank, type Raster } from "../../../shared/pictures/raster.ts";
import { ADULT_BUILD, buildMeasures, measureBuild } from "./body-build.ts";

type Stroke = [x0: number, y0: number, x1: number, y1: number, thickness: number];

/** A silhouette 200 px high, of strokes with round ends. */
function figure(strokes: readonly Stroke[]): Raster {
  // Only alpha is set further down, since measureBuild looks at nothing else.
  const picture = blank(260, 220);
  for (let y = 0; y < picture.height; y++) {
    for (let x = 0; x < picture.width; x++) {
      const inside = strokes.some(([x0, y0, x1, y1, thickness]) => {
        const [dx, dy] = [x1 - x0, y1 - y0];
        // The nearest point of the stroke, from 0 at its start to 1 at its end. A dot has no
        // length, and without the 1 it would divide 0 by 0 and never be drawn.
        const along = Math.min(1, Math.max(0, ((x - x0) * dx + (y - y0) * dy) / (dx * dx + dy * dy || 1)));
        return Math.hypot(x - x0 - along * dx, y - y0 - along * dy) <= thickness / 2;
      });
      if (inside) picture.data[(y * picture.width + x) * 4 + 3] = 255;
    }
  }
  return picture;
}

const BODY: Stroke[] = [
  [130, 23, 130, 23, 26],
  [130, 36, 130, 50, 8],
  [117, 52, 143, 52, 12],
  [130, 56, 130, 100, 30],
  [121, 104, 119, 204, 12],
  [139, 104, 141, 204, 12],
];

/** An adult with arms held so many degrees out from the body. */
function adult(...degrees: [number, number]): Raster {
  // At 0 degrees an arm hangs straight down, at 90 it points sideways: the left one then ends at x
  // = 114 - 74 = 40.
  const arms = degrees.map((out, i): Stroke => {
    const side = i === 0 ? -1 : 1;
    const [x, angle] = [130 + side * 16, (out * Math.PI) / 180];
    return [x, 54, x + side * 74 * Math.sin(angle), 54 + 74 * Math.cos(angle), 8];
  });
  return figure([...BODY, ...arms]);
}

describe("an adult is one however the arms are held", () => {
  test.each([
    [4, 4],
    [12, 12],
    [35, 35],
    [90, 90],
    [10, 80],
  ])("%i and %i degrees out", (left, right) => {
    const build = measureBuild(adult(left, right));
    for (const [name, value] of Object.entries(ADULT_BUILD)) {
      expect(Math.abs(build[name as keyof typeof build] - value), name).toBeLessThan(0.055);
    }
    // A leg is 12 or 13 pixels thick in a figure of 201 rows, which is 0.060 to 0.065.
    expect(build.limb).toBeCloseTo(0.063, 2);
  });
});

test("where the arms part from a straight tunic is no neck", () => {
  // Where the arms come free, the run through the middle drops from about 50 pixels to 33, but the
  // outline with the arms stays wide. That is why measureBuild asks for both to get narrower.
  const hooded = figure([
    [130, 29, 130, 30, 34],
    [112.5, 46, 147.5, 46, 14],
    [130, 46, 130, 118, 32],
    [109.5, 46, 104.5, 112, 11],
    [150.5, 46, 155.5, 112, 11],
    [122, 118, 122, 206, 11],
    [138, 118, 138, 206, 11],
  ]);
  expect(measureBuild(hooded).head).toBeLessThan(0.2);
});

describe("legs and waists don't pass for a neck that is covered", () => {
  const head: Stroke = [130, 23, 130, 23, 26];
  const arms: Stroke[] = [
    [114, 54, 108, 112, 8],
    [146, 54, 152, 112, 8],
  ];
  const away: Stroke[] = [
    [118, 58, 75, 100, 8],
    [142, 58, 185, 100, 8],
  ];
  // The waist is 19 pixels wide, below 0.85 of the hair's 27, so by width alone it would be a
  // neck. Some 60 rows lie above it, more than 1.7 times the hair's width, so isHead refuses it.
  const side: Stroke[] = [
    [130, 56, 130, 66, 24],
    [130, 66, 130, 84, 18],
    [130, 99, 130, 99, 25],
    [130, 104, 130, 204, 15],
  ];
  // The strokes are 2 pixels apart and 3 thick, so the skirt has no gaps as it widens from 24 to
  // 82.
  const skirt = Array.from({ length: 30 }, (_, i): Stroke => [118 - i, 95 + 2 * i, 142 + i, 95 + 2 * i, 3]);
  test.each<[string, Stroke[]]>([
    ["long hair from the side", [[130, 23, 130, 50, 26], ...side]],
    ["a hood from the side", [[130, 25, 130, 46, 32], ...side]],
    ["long hair, and an arm held forward", [[130, 23, 130, 50, 26], [130, 56, 175, 70, 8], ...side]],
    ["long hair over a dress", [[130, 23, 130, 50, 26], ...side, ...skirt]],
    ["a helmet from the front, with short arms", [[130, 20, 130, 42, 28], ...BODY, ...arms]],
    ["long hair over a dress, with arms away from it", [[130, 23, 130, 50, 26], ...side, ...skirt, ...away]],
  ])("%s", (_, strokes) => {
    expect(measureBuild(figure([head, ...strokes])).head).toBeCloseTo(0.13, 2);
  });
});

test.each<[string, Stroke]>([
  ["on its neck", [130, 76, 130, 84, 12]],
  ["in a hood down to its shoulders", [130, 84, 130, 100, 36]],
])("a slender figure may have a big head, %s", (_, neck) => {
  const child = figure([
    [130, 40, 130, 50, 54],
    neck,
    [130, 100, 130, 130, 36],
    [121, 140, 121, 204, 12],
    [139, 140, 139, 204, 12],
  ]);
  // The big head ends about 64 rows down in a figure of 198, a share of 0.32.
  expect(Math.abs(measureBuild(child).head - 0.33)).toBeLessThan(0.04);
});

test("a squat figure with a big head is a stout one", () => {
  const squat = figure([
    [130, 66, 130, 66, 124],
    [130, 138, 130, 150, 70],
    [112, 160, 112, 196, 24],
    [148, 160, 148, 196, 24],
  ]);
  const build = measureBuild(squat);
  // Only a stout body gets this neck. The head is 125 pixels wide in 205 rows, about 0.61, above
  // the limit of 0.55.
  expect(build).toMatchObject({ neck: 0.01 });
  expect(build.head).toBeGreaterThan(0.4);
  expect(build.hipHeight).toBeLessThan(0.4);
});

test("a figure that shows little gets the usual, and an empty picture an adult", () => {
  const block = (width: number) => {
    const picture = blank(width, 100);
    for (let i = 3; i < picture.data.length; i += 4) picture.data[i] = 255;
    return measureBuild(picture);
  };
  // A width of exactly 0.55 isn't stout yet, 0.6 is. A block has no neck and no gap between legs,
  // so head and limb are the fallbacks, and the hip heights of 0.06 and 0.07 are raised to the
  // least allowed.
  expect(block(55)).toMatchObject({ head: 0.13, limb: 0.05, hipHeight: 0.4 });
  expect(block(60)).toMatchObject({ head: 0.36, limb: 0.05, hipHeight: 0.16 });
  expect(measureBuild(blank(10, 10))).toEqual(ADULT_BUILD);
  expect(Object.keys(buildMeasures(Object.assign({ extra: 1 }, ADULT_BUILD)))).toEqual(Object.keys(ADULT_BUILD));
});
