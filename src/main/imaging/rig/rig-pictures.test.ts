/*
 * Follows a figure from separately drawn parts to finished sheets: parts are measured and fitted
 * to a rig, the posed rig is drawn, its parts are found again in that picture, and animations are
 * baked. The drawn hero is both input and truth, since the rig that drew him tells where his parts
 * are. Pictures, rig, rest pose and hero are made once and shared by the tests, so a test that
 * needs another version must copy first. Plain figures built from rectangles and ovals cover
 * proportions that the hero doesn't have.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { beforeAll, expect, test } from "vitest";
import type { Rig } from "../../../shared/design/records/rig.ts";
import type { Palette } from "../../../shared/pictures/colours.ts";
import { blank, bounds, crop, type Point, type Raster } from "../../../shared/pictures/raster.ts";
import { fitRig } from "../../../shared/rig/bodies/fit.ts";
import { channelsAt } from "../../../shared/rig/channels.ts";
import { apply, partCorners } from "../../../shared/rig/limbs.ts";
import { composeRig, type PartState, sampleRig } from "../../../shared/rig/pose.ts";
import { scaleRig } from "../../../shared/rig/views.ts";
import { encodePng } from "../files.ts";
import { spritePalette } from "../sheets/palette.ts";
import { drawnParts } from "../testing/drawn-parts.ts";
import { fromRects, fromRows } from "../testing/small-pictures.ts";
import { bakeRig, bakeTimes } from "./bake.ts";
import { drawPose, fittedPictures, type PartPictures } from "./draw-pose.ts";
import { findLimbs, type LimbToFind } from "./find-limbs.ts";
import { findParts } from "./find-parts.ts";
import { measurePart } from "./measure-part.ts";
import { placementsOf, placeParts } from "./place-parts.ts";
import { defaultPoseCells, renderPoseSheet } from "./pose-sheet.ts";
import { restPoseMatch } from "./rest-match.ts";

// A hero whose parts were drawn one by one, and his picture, five times as large as he is in the game.
const [ZOOM, FEET] = [5, { x: 190, y: 530 }];
let pictures: PartPictures;
let rig: Rig;
let rest: PartState[];
let hero: Raster;

beforeAll(async () => {
  pictures = await drawnParts();
  rig = fitRig("biped", 96, new Map([...pictures].map(([name, picture]) => [name, measurePart(picture)])));
  rest = composeRig(rig, channelsAt(rig, undefined, 0));
  // At 96 px times 5 the hero is about 480 high. With his feet at 530 that leaves some 50 rows
  // above him and 30 below.
  hero = blank(400, 560);
  drawPose(hero, rig, rest, fittedPictures(rig, pictures, ZOOM), { scale: ZOOM, originX: FEET.x, originY: FEET.y });
});

/** The box of a part that stands upright in the hero's picture. */
function boxIn(name: string) {
  const state = rest.find((one) => one.name === name)!;
  // The first and third corners lie opposite each other, so their difference is the box's size
  // only while the part isn't turned.
  const [corner, , opposite] = partCorners(rig, rig.parts[state.index]!).map(([x, y]) => apply(state.m, x, y));
  const [x, y] = [FEET.x + corner![0] * ZOOM, FEET.y + corner![1] * ZOOM];
  return { x, y, w: FEET.x + opposite![0] * ZOOM - x, h: FEET.y + opposite![1] * ZOOM - y };
}

test("a rig's parts and limbs are found in the object's picture", () => {
  const shares = { head: 0.3, torso: 0.36 };
  const wanted = Object.entries(shares).map(([name, share], z) => ({ name, share, z: -z, image: pictures.get(name)! }));
  const found = findParts(hero, wanted);
  for (const name of Object.keys(shares)) {
    const [part, truth] = [found.parts.get(name)!, boxIn(name)];
    // The distance between the two centres, in the hero's pixels: 12 of them are 2.4 px in the
    // game.
    expect(
      Math.hypot(part.x + part.w / 2 - truth.x - truth.w / 2, part.y + part.h / 2 - truth.y - truth.h / 2),
      name,
    ).toBeLessThan(12);
    expect(Math.abs(part.h / truth.h - 1), name).toBeLessThan(0.12); // an arm covers much of the body
  }
  const claimed = [...found.parts].map(([name, part]) => ({ ...part, image: pictures.get(name)! }));
  // The leg's upper end is a fraction of its picture, so it must be multiplied by the box's size
  // before it can be compared with a joint in the hero's picture.
  const { top } = measurePart(pictures.get("leg_front")!).ends!;
  const [hip, farHip] = ["leg_front", "leg_back"].map((name) => {
    const { x, y, w, h } = boxIn(name);
    return { x: x + top.x * w, y: y + top.y * h };
  }) as [Point, Point];
  const near = { x0: hip.x - 40, x1: hip.x + 30, y0: hip.y - 30, y1: hip.y + 40 };
  const leg: LimbToFind = { name: "leg_front", image: pictures.get("leg_front")!, height: boxIn("leg_front").h, near };
  const { joint, turn } = findLimbs(hero, claimed, [leg]).get("leg_front")!;
  const off = [hip, farHip].map(({ x, y }) => Math.hypot(joint.x - x, joint.y - y)); // both legs have one shape
  expect(Math.min(...off)).toBeLessThan(10);
  expect(Math.abs(turn)).toBeLessThanOrEqual(3);

  expect(restPoseMatch(rig, pictures, hero)).toBeGreaterThan(0.95);
  // The pixels are copied because later tests search the same hero.
  const armed = { ...hero, data: hero.data.slice() };
  // A bar of 210 by 10 opaque pixels from the feet's column to the right edge. It moves the middle
  // of the opaque box away from the feet, which the sideways search in restPoseMatch has to make
  // up for.
  for (let y = 300; y < 310; y++) armed.data.fill(255, (y * armed.width + FEET.x) * 4, (y + 1) * armed.width * 4);
  expect(restPoseMatch(rig, pictures, armed)).toBeGreaterThan(0.9);
  const other = fitRig("crawler", 96);
  // Here the whole hero serves as the picture of every crawler part. Even so the wrong body plan
  // must stay well below the scores above.
  expect(restPoseMatch(other, new Map(other.parts.map(({ name }) => [name, hero])), hero)).toBeLessThan(0.7);
});

type Size = readonly [w: number, h: number];
type Rect = Parameters<typeof fromRects>[2];

function oval(left: number, top: number, [w, h]: Size, colour: string): Rect[] {
  return Array.from({ length: h }, (_, y) => {
    // Half the oval's width at the middle of this row. For 120 by 120 the top row gives 60 *
    // sqrt(1 - 0.9917²), about 7.7, so 8: a strip of 16 px that starts at 52. Rows near the middle
    // get the full 120.
    const half = Math.round((w / 2) * Math.sqrt(1 - ((2 * y + 1) / h - 1) ** 2));
    return [left + w / 2 - half, top + y, 2 * half, 1, colour];
  });
}

/** A figure of plain blocks, 200 px high, and its parts. Its boots are longer than its legs are wide. */
function blocks({ head, torso, leg, boot }: Record<"head" | "torso" | "leg" | "boot", Size>) {
  const legAt = (x: number, bottom: number): Rect[] => [
    [x, bottom - leg[1], ...leg, "B"],
    [x, bottom - boot[1], ...boot, "G"],
  ];
  // In both figures below, head, torso and leg add up to 206 px, so the legs reach 6 px up into
  // the torso and no gap opens between them.
  const picture = fromRects(
    200,
    200,
    ...legAt(98 - leg[0], 200),
    ...legAt(102, 200),
    [100 - torso[0] / 2, head[1], ...torso, "R"],
    ...oval(100 - head[0] / 2, 0, head, "W"),
  );
  const parts = new Map([
    ["head", fromRects(...head, ...oval(0, 0, head, "W"))],
    ["torso", fromRects(...torso, [0, 0, ...torso, "R"])],
    ["leg_front", fromRects(boot[0], leg[1], ...legAt(0, leg[1]))],
  ]);
  return { picture, parts };
}

/** A spider of 200 px whose knees are high above its body. Stretched out, its legs are longer than it is high. */
function spider(body: Size, top: number) {
  // The bar across all four legs runs through the body's middle, which joins the legs to the body
  // in one figure.
  const picture = fromRects(
    200,
    200,
    ...[20, 50, 144, 174].map((x): Rect => [x, 0, 6, 200, "B"]),
    [20, top + body[1] / 2, 160, 6, "B"],
    ...oval(100 - body[0] / 2, top, body, "R"),
  );
  const parts = new Map([
    ["shell", fromRects(...body, ...oval(0, 0, body, "R"))],
    ["leg_f0", fromRects(6, 250, [0, 0, 6, 250, "B"])],
  ]);
  return { picture, parts };
}

const DWARF = blocks({ head: [120, 120], torso: [64, 52], leg: [16, 34], boot: [34, 12] });
const LONG_LEGS = blocks({ head: [20, 32], torso: [40, 50], leg: [12, 124], boot: [24, 10] });

// The figures are 200 px high and get placed at a height of 100, so the expected heights are half
// the drawn ones: the dwarf's head of 120 becomes 60 and his torso of 52 becomes 26.
test.each([
  ["a dwarf", "biped", DWARF, { head: 60, torso: 26 }],
  ["a man on long legs", "biped", LONG_LEGS, { head: 16, torso: 25 }],
  ["a spider with a small body", "crawler", spider([62, 44], 78), { shell: 22 }],
  ["a spider high up on its legs", "crawler", spider([42, 30], 0), { shell: 15 }],
] as const)("%s whose parts are found in the picture is on the ground in all moves there", (_, plan, figure, sizes) => {
  const { picture, parts } = figure;
  const sheets = new Map([...parts.keys()].map((name) => [name, "sheet"]));
  const found = placeParts(picture, parts, { plan, facing: "side", height: 100, sheets });
  // The found names are sorted, so the sizes in the table must be listed alphabetically. The legs
  // have pictures too, but must not get a placement.
  expect([...found.placements.keys()].sort()).toEqual(Object.keys(sizes));
  for (const [name, size] of Object.entries(sizes)) {
    // A part without a placement counts as height 0, which is off by 1 and fails.
    expect(Math.abs((found.placements.get(name)?.h ?? 0) / size - 1), name).toBeLessThan(0.05);
  }
  const body = fitRig(plan, 100, found.measures, undefined, undefined, found.placements, found.sizes);
  for (const part of body.parts) {
    const { width, height } = parts.get(part.name) ?? {};
    if (width && height) part.image = { id: part.name, width, height, createdAt: "" };
  }
  // Gives the highest and lowest drawn edge in game px from the ground, with negative values above
  // it. A figure from row 60 to row 260 gives -100 and 0. Parts are filtered after the whole rig
  // is posed, so a part shown alone stays where its parents put it.
  const reach = (move: string, t: number, shown = /./) => {
    const canvas = blank(400, 300);
    const states = sampleRig(body, move, t).filter(({ name }) => shown.test(name));
    drawPose(canvas, body, states, parts, { scale: 2, originX: 200, originY: 260 });
    const { y, h } = bounds(canvas, 127)!;
    return { high: (y - 260) / 2, low: (y + h - 260) / 2 };
  };
  expect(reach("idle", 0).high).toBeGreaterThan(-102);
  // Moves that may leave the ground are skipped.
  for (const { name, length } of body.anims.filter((one) => !/run|jump|fall|dash|attack_down/.test(one.name))) {
    // Dividing by 12.001 keeps the last of the 13 samples just short of the animation's length, at
    // about 0.9999 of it.
    const lows = Array.from({ length: 13 }, (_, i) => reach(name, (i / 12.001) * length).low);
    const hop = plan === "crawler" && name === "death" ? 12 : 2; // half as high as its body
    // Over the whole move the lowest edge may neither sink more than 2 px into the ground nor rise
    // further above it than the hop. The name is compared along so that a failure tells which move
    // it was.
    expect([name, Math.max(...lows) <= 2, Math.min(...lows) >= -hop]).toEqual([name, true, true]);
    // Also the crawler's death, which may hop up to 12 px on the way, has to end on the ground.
    expect([name, lows.at(-1)! >= -2]).toEqual([name, true]);
  }
  const lying = plan === "biped" ? [/torso/, /head/, /leg_front/, /leg_back/] : [/shell/];
  // Each part is drawn alone here, because one part touching the ground would hide another that
  // floats.
  for (const part of lying) expect([part, reach("death", 1, part).low >= -2]).toEqual([part, true]);
});

test.each([undefined, "sheet"])("parts far smaller than usual are found, drawn on this sheet: %s", (sheet) => {
  const sizes: [string, Size, string][] = [
    ["body", [50, 36], "R"],
    ["tail", [30, 40], "G"],
  ];
  const picture = fromRects(
    120,
    200,
    [58, 0, 4, 200, "B"],
    ...sizes.flatMap(([, size, colour], i) => oval(10 + 60 * i, 80, size, colour)),
  );
  // The ovals are 36 and 40 px high in a picture of 200, so 0.18 and 0.2 of it, against the share
  // of 0.8 given here.
  const wanted = sizes.map(([name, size, colour], z) => {
    return { name, z, share: 0.8, image: fromRects(...size, ...oval(0, 0, size, colour)), ...(sheet && { sheet }) };
  });
  const { parts } = findParts(picture, wanted);
  for (const [name, [, height]] of sizes) expect(Math.abs((parts.get(name)?.h ?? 0) / height - 1)).toBeLessThan(0.05);
});

test("legs that overlap in a picture hang straight down", () => {
  const [leg, torso] = [fromRects(14, 100, [0, 0, 14, 100, "B"]), fromRects(44, 60, [0, 0, 44, 60, "R"])];
  // The legs share columns 28 and 29 and merge into one block 26 px wide. A leg of 14 px could
  // lean by nearly 7 degrees in it and still be covered, so the outline alone doesn't settle the
  // turn.
  const figure = fromRects(70, 160, [16, 50, 14, 100, "B"], [28, 50, 14, 100, "B"], [10, 0, 44, 60, "R"]);
  // The two windows meet at column 29, and each holds the middle of one leg, at 23 and 35.
  const legs = [14, 29].map((x0, i) => ({
    ...{ name: `leg_${i}`, image: leg, height: 100 },
    near: { x0, x1: x0 + 15, y0: 36, y1: 66 },
  }));
  const found = findLimbs(figure, [{ image: torso, x: 10, y: 0, w: 44, h: 60 }], legs);
  expect([...found.values()].map(({ turn }) => Math.abs(turn) < 2)).toEqual([true, true]);
});

test("what isn't in the picture isn't found, and a body on the legs is none", () => {
  const nothing = blank(60, 80);
  const torso = { name: "torso", image: pictures.get("torso")!, z: 0, share: 0.36 };
  // Without any opaque pixel the box is the whole picture, not null.
  expect(findParts(nothing, [torso])).toEqual({ box: { x: 0, y: 0, w: 60, h: 80 }, parts: new Map() });
  expect(findParts(hero, [{ ...torso, image: fromRects(40, 60, [0, 0, 40, 60, "G"]) }]).parts.size).toBe(0);
  expect(restPoseMatch(rig, pictures, nothing)).toBe(0);
  const stock = { rig: fitRig("biped", 96), main: "torso" };
  const at = (y: number) => ({
    box: { x: 0, y: 0, w: 100, h: 200 },
    parts: new Map([["torso", { x: 20, y, w: 60, h: 70, score: 0.6 }]]),
  });
  // 200 px shrink to 96, a factor of 0.48. x counts from the box's middle and y from its bottom:
  // (20 - 50) * 0.48 = -14.4 and (60 - 200) * 0.48 = -67.2.
  expect(placementsOf(at(60), 96, stock).get("torso")).toEqual({ x: -14.4, y: -67.2, w: 28.8, h: 33.6, score: 0.6 });
  // From 125 the torso would end at 195 of 200, which leaves 5 px for the legs, so it is dropped
  // in spite of the same score.
  expect(placementsOf(at(125), 96, stock).has("torso")).toBe(false);
});

test("a rig that faces left is the mirror image, and a turned part keeps its colour to the edge", () => {
  const draw = (facing: number) => {
    const canvas = blank(120, 120);
    drawPose(canvas, rig, rest, fittedPictures(rig, pictures, 1), { scale: 1, originX: 60, originY: 110, facing });
    return canvas;
  };
  const [right, left] = [draw(1), draw(-1)];
  // For each pixel, the byte offset of its mirror image in the same row: pixel 125 is column 5 of
  // row 1, so it pairs with column 114, pixel 234, at byte 936. This works because the origin at
  // 60 is the canvas's middle.
  const mirrored = Array.from({ length: 120 * 120 }, (_, i) => (i - (i % 120) + 119 - (i % 120)) * 4);
  // Only opacity is compared, and a difference of up to 2 passes as rounding.
  const differs = mirrored.filter((at, i) => Math.abs(right.data[at + 3]! - left.data[i * 4 + 3]!) > 2);
  expect(differs).toEqual([]);

  const plank = fitRig("solid", 40);
  const [body] = plank.parts;
  const turned = { ...plank, parts: [{ ...body!, turn: 30 }] };
  const canvas = blank(80, 80);
  const white = new Map([[body!.name, fromRects(40, 40, [0, 0, 40, 40, "W"])]]);
  drawPose(canvas, turned, composeRig(turned, channelsAt(turned, undefined, 0)), white, {
    scale: 1,
    originX: 40,
    originY: 60,
  });
  // Red stands in for the whole colour, as the plank is white. Clear pixels count as 255, so a
  // faint edge pixel that took on some black would add a second value.
  const colours = new Set(
    Array.from({ length: 6400 }, (_, i) => (canvas.data[i * 4 + 3]! > 0 ? canvas.data[i * 4] : 255)),
  );
  expect([...colours]).toEqual([255]);
});

test("animations become sheets of one cell size, with the feet in its middle and the hand where it is", async () => {
  const wanted = ["idle", "run", "attack", "sneeze"];
  const baked = bakeRig(rig, pictures, wanted, { texel: 2 });
  expect(baked.anims.map(({ name, fps, loop, use }) => [name, fps, loop, use])).toEqual([
    ["idle", 8, true, false],
    ["run", 12, true, false],
    ["attack", 12, false, true],
    ["sneeze", 8, true, false],
  ]);
  // With an even width, the middle where the feet stand falls between two pixels.
  expect(baked.w % 2).toBe(0);
  for (const { sheet, frames, hands, events } of baked.anims) {
    expect([sheet.width, sheet.height]).toEqual([frames * baked.w, baked.h]);
    expect(events.every(({ frame }) => frame < frames)).toBe(true);
    for (const [i, hand] of hands!.entries()) {
      // Frames lie side by side in one row, so frame i starts i cell widths to the right. The
      // hand's own place counts from its cell's corner and must hit a drawn pixel.
      const at = (Math.round(hand.y) * sheet.width + i * baked.w + Math.round(hand.x)) * 4;
      expect(sheet.data[at + 3]).toBeGreaterThan(0);
    }
  }
  const standing = bounds(crop(baked.anims[0]!.sheet, { x: 0, y: 0, w: baked.w, h: baked.h }))!;
  expect(Math.abs(standing.y + standing.h - baked.feet)).toBeLessThanOrEqual(2);
  expect(baked.anims[1]!.pace).toBeGreaterThan(50);
  expect(bakeRig({ ...rig, anims: [] }, pictures, wanted, { texel: 2 }).anims).toEqual([]);
  // A loop leaves out its end, which would show the first frame twice, while a move that plays
  // once keeps it. A loop shorter than one frame still gets a frame at 0.
  expect([bakeTimes(1, true, 4), bakeTimes(1, false, 4), bakeTimes(0.05, true, 8)]).toEqual([
    [0, 0.25, 0.5, 0.75],
    [0, 0.25, 0.5, 0.75, 1],
    [0],
  ]);
});

test("a sheet shows each of a rig's usual animations once, smooth or in pixels", async () => {
  const palette: Palette = [
    [28, 20, 36],
    [200, 69, 60],
    [244, 200, 156],
    [60, 90, 140],
    [90, 56, 32],
  ];
  const cells = defaultPoseCells(rig);
  expect(new Set(cells.map(({ anim }) => anim)).size).toBe(8);
  const run = { ...rig, anims: rig.anims.filter(({ name }) => name === "walk") };
  // With one known animation left, it fills two cells instead of one.
  expect(defaultPoseCells(run).map(({ anim }) => anim)).toEqual(["walk", "walk"]);
  const smooth = renderPoseSheet(rig, pictures, cells, { cell: 200 });
  const small = scaleRig(rig, 0.5);
  const pixels = renderPoseSheet(small, pictures, cells, { cell: 200, palette });
  // Cells of 200 px make six columns and three rows.
  expect([smooth.width, smooth.height, pixels.width, pixels.height]).toEqual([1200, 600, 1200, 600]);
  // Two colours outside the palette may appear on the sheet as well. Both sides are written as
  // "r,g,b" text, since a Set would compare arrays by identity.
  const known = new Set([...palette.map(String), "78,86,104", "40,44,56"]);
  const used = new Set(Array.from({ length: 1200 * 600 }, (_, i) => pixels.data.subarray(i * 4, i * 4 + 3).join()));
  expect([...used].filter((colour) => !known.has(colour))).toEqual([]);
  await mkdir("test/.artifacts", { recursive: true });
  await writeFile("test/.artifacts/poses.png", await encodePng(smooth)); // to look at
  await writeFile("test/.artifacts/poses-in-pixels.png", await encodePng(pixels));
  // Without animations there is still a sheet of 160 by 160, not an error.
  expect(renderPoseSheet({ ...rig, anims: [] }, pictures)).toMatchObject({ width: 160, height: 160 });
  // The colours are gathered over both pictures together: red and green occur twice and blue once,
  // yet each is listed once.
  expect(spritePalette([fromRows("RRG"), fromRows("GB")])).toEqual([
    [255, 0, 0],
    [60, 160, 70],
    [0, 0, 255],
  ]);
});
