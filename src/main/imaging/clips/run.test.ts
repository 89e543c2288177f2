/*
 * Sends small synthetic films as PNG frames through the whole cutting of clips, and some single
 * frames through the keying alone. The films are drawn from known numbers, such as a stride, a
 * reach, a crouch or a lag, so the expected sheet, hand places and frame ranges follow from them.
 * Finished sheets are taken apart into cells again, and the cells are measured by colour: where
 * its middle is, how much of it there is, and how far two cells differ.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { beforeAll, describe, expect, test } from "vitest";
import { bounds, crop, type Raster } from "../../../shared/pictures/raster.ts";
import { decodePng, encodePng } from "../files.ts";
import { sheetFrame } from "../sheets/compose.ts";
import {
  CAP,
  drawn,
  FIGURES,
  ghost,
  KEY,
  laidOn,
  MARKER,
  WHITE,
  walker,
  walkingFilm,
  witch,
} from "../testing/drawn-pictures.ts";
import { fromRects } from "../testing/small-pictures.ts";
import { keyFrame, keyingOf } from "./keying.ts";
import { cutClipParts, type MadeClip, type WantedClip } from "./run.ts";

async function cells({ sheet }: MadeClip): Promise<Raster[]> {
  const whole = { ...sheet, sheet: await decodePng(sheet.png) };
  return Array.from({ length: sheet.frames }, (_, i) => sheetFrame(whole, i));
}

describe("someone who walks, and wanders 30 px meanwhile", () => {
  let made: MadeClip;
  let pictures: Raster[];

  // One film serves both tests below, since drawing and cutting it is the slow part. They only
  // read the results.
  beforeAll(async () => {
    const pngs = await walkingFilm({ height: 360, stride: 22, drift: 30 });
    const { figure } = await drawn(walker(0), 512);
    const concept = await encodePng(crop(figure, bounds(figure)!));
    const wanted: WantedClip = { part: 0, how: "cycle", cycleSeconds: 0.9, height: 200, loop: true };
    [made] = (await cutClipParts({ pngs, concept, wanted: [wanted] })).map((result) => result.made!) as [MadeClip];
    pictures = await cells(made);
    await mkdir("test/.artifacts", { recursive: true });
    const strip = await decodePng(made.sheet.png);
    await writeFile("test/.artifacts/walk.png", await encodePng(laidOn(strip, [60, 66, 80], 0))); // to look at
  });

  test("becomes one stride in which the body stays in the middle", () => {
    // Nobody asked for a record of the hand, so there are no hands, and the sheet holds one
    // picture for each frame of the 22-frame stride.
    expect(made).toMatchObject({ moves: true, hands: null, sheet: { frames: 22 } });
    expect(made.standingShare).toBeGreaterThan(0.95);
    const heads = pictures.map((picture) => middleOf(picture, CAP));
    const jumps = heads.map((x, i) => Math.abs(x - heads[(i + 1) % heads.length]!));
    expect(Math.max(...jumps)).toBeLessThan(1);
    // Steps below one pixel could still add up to a slow slide across the loop. The whole span is
    // limited for that reason.
    expect(Math.max(...heads) - Math.min(...heads)).toBeLessThan(1.5);
    expect(Math.abs(heads[0]! - made.sheet.frameWidth / 2)).toBeLessThan(10);
  });

  test("and no step is longer than the others, where the loop closes neither", () => {
    // The remainder makes the last picture's neighbour the first one, so the seam is judged as a
    // step like the others.
    const steps = pictures.map((picture, i) => apart(picture, pictures[(i + 1) % pictures.length]!));
    const mean = steps.reduce((sum, step) => sum + step, 0) / steps.length;
    expect(Math.max(...steps) / mean).toBeLessThan(1.8);
  });
});

/** How many pixels have a colour. */
function areaOf({ data }: Raster, hex: string): number {
  const colour = Buffer.from(hex.slice(1), "hex");
  let count = 0;
  for (let at = 0; at < data.length; at += 4) {
    // Nearly solid pixels count, with each channel at most 24 off, so that soft edges and small
    // changes from scaling don't decide the result.
    if (data[at + 3]! >= 200 && colour.every((channel, c) => Math.abs(data[at + c]! - channel) <= 24)) count++;
  }
  return count;
}

/** The middle, from side to side, of what has a colour. */
function middleOf({ width, data }: Raster, hex: string): number {
  const colour = Buffer.from(hex.slice(1), "hex");
  let [sum, count] = [0, 0];
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3]! < 200 || colour.some((channel, c) => Math.abs(data[at + c]! - channel) > 24)) continue;
    sum += (at / 4) % width;
    count++;
  }
  // Without a single matching pixel this is 0 / 0, which gives NaN. The test of the blow relies on
  // that to show that the marker is gone.
  return sum / count;
}

/**
 * Both pictures must have the same size, as bytes are compared place by place, alpha included.
 */
function apart(a: Raster, b: Raster): number {
  return a.data.reduce((sum, value, i) => sum + Math.abs(value - b.data[i]!), 0);
}

// A block that stands, and a fist with the marker on it that comes out of the block.
const [WIDTH, HEIGHT] = [160, 90];

async function frame(reach: number, { isBroken = false, crouch = 0 } = {}): Promise<Uint8Array> {
  const top = 30 + crouch;
  // The fist begins inside the block and ends at x = 50 + reach. With a reach of 0 it is flush
  // with the block's edge, with 40 it ends at 90. A crouch lowers the top of both, while the
  // block's foot stays at 80.
  const fist: [number, number, number, number, string] = [40, top + 15, 10 + reach, 12, "B"];
  const picture = fromRects(WIDTH, HEIGHT, [0, 0, WIDTH, HEIGHT, "W"], [30, top, 20, 80 - top, "R"], fist);
  const paint = (x: number, y: number, colour: number[]) => picture.data.set([...colour, 255], (y * WIDTH + x) * 4);
  for (let i = 0; i < 25; i++) paint(43 + reach + (i % 5), top + 18 + Math.floor(i / 5), [0, 255, 0]);
  // A broken frame gets a top row whose red climbs from 0 to 159, so its border is no longer one
  // plain backdrop.
  for (let x = 0; isBroken && x < WIDTH; x++) paint(x, 0, [x, 90, 40]);
  return encodePng(picture, 1);
}

test("a blow's picture, hand and hit belong together, also when a frame before it is lost", async () => {
  // The fist is furthest out at times 9 to 11. Losing frame 5 moves these to places 8 to 10 among
  // the frames that are left, so a mix-up of times and places would show.
  const reaches = [0, 0, 0, 1, 2, 4, 8, 16, 28, 40, 40, 40, 30, 20, 10, 0, 0];
  const pngs = await Promise.all(reaches.map((reach, i) => frame(reach, { isBroken: i === 5 })));
  const wanted: WantedClip = { part: 0, how: "strike", height: 50, loop: false };
  const [result] = await cutClipParts({ pngs, marker: MARKER, record: true, wanted: [wanted] });
  const { sheet, hands } = result!.made!;
  const cell = sheet.order[sheet.impact!]!;
  const pictures = await cells(result!.made!);
  const box = bounds(pictures[cell]!)!;
  // The marker covers five pixels that end two short of the fist's edge, which puts its middle 4.5
  // px inside the box.
  expect(hands![cell]!.x).toBeCloseTo(box.x + box.w - 4.5, 0);
  expect(hands![cell]!.x).toBe(Math.max(...hands!.map(({ x }) => x)));
  // From the block's left side at 30 to the fist's end at 90. The wanted height of 50 is the
  // block's own, so nothing is scaled.
  expect(box.w).toBe(60); // the fist is all the way out
  for (const picture of pictures) expect(middleOf(picture, MARKER)).toBeNaN();
});

test("a hand keeps one colour, whatever it swings past", async () => {
  // The fist is all marker but for its outline, and passes from the arm's colour to the trousers'.
  const picture = (x: number) =>
    fromRects(120, 120, [0, 0, 120, 120, "W"], [20, 20, 40, 80, "R"], [60, 20, 40, 80, "B"], [x, 50, 20, 20, "#"]);
  // At 30 the fist lies on the first colour, at 45 it straddles the border at 60, and at 70 it is
  // wholly on the second.
  const hands = [30, 45, 70].map((x) => {
    const frame = picture(x);
    for (let i = 0; i < 144; i++)
      frame.data.set([0, 255, 0, 255], ((54 + Math.floor(i / 12)) * 120 + x + 4 + (i % 12)) * 4);
    return { frame, x };
  });
  // The keying is made once, from the first frame, and then serves the later ones, as in the
  // cutting of a real film.
  const keying = keyingOf(hands[0]!.frame, null, MARKER);
  const colours = hands.map(({ frame, x }, time) => {
    const cut = keyFrame(frame, time, keying)!;
    // The cut picture is cropped, so the fist's middle at (x + 10, 60) in the film has to be moved
    // by the crop's corner before the byte is found.
    const at = ((60 - cut.y) * cut.picture.width + x + 10 - cut.x) * 4;
    return [...cut.picture.data.subarray(at, at + 3)];
  });
  expect(colours).toEqual(Array(3).fill([255, 0, 0]));
});

test.each([
  ["purple robe on the key", witch("#901490"), KEY, "#901490"],
  ["purple eyes on the key", ghost("#9a40d0"), KEY, "#9a40d0"],
  ["white eyes on white", FIGURES.hero, WHITE, "#ffffff"],
])("a film shows a figure's %s, also when its picture is missing", async (_, svg, backdrop, colour) => {
  const { figure, picture } = await drawn(svg, 512, backdrop);
  const solid = crop(figure, bounds(figure)!);
  // With null the keying has nothing but the film's frame to tell the figure's colours from the
  // backdrop.
  for (const concept of [solid, null]) {
    const filmed = keyFrame(picture, 0, keyingOf(picture, concept))!.picture;
    // One decimal means that the two areas may differ by less than five per cent.
    expect(areaOf(filmed, colour) / areaOf(solid, colour)).toBeCloseTo(1, 1);
  }
});

test("a film keeps thin purple hair that the figure's picture shows", async () => {
  const hair = `<path d="M380 140Q240 180 250 420M620 140Q760 180 750 420" fill="none" stroke="#a040c0" stroke-width="8"/>`;
  const { figure, picture } = await drawn(FIGURES.hero + hair, 512);
  const filmed = keyFrame(picture, 0, keyingOf(picture, figure))!.picture;
  expect(areaOf(filmed, "#a040c0") / areaOf(figure, "#a040c0")).toBeCloseTo(1, 1);
});

test("a film behind its guide is cut as much later, and the same again from the frames that were cut", async () => {
  const height = (i: number) => Math.round(12 + 12 * Math.sin(i / 5) * Math.sin(i / 17));
  // The plan's figure is twice as tall as the film's: a crouch of 10 gives 80 here and a block of
  // 40 there. The lag must be found from how the heights change, not from their size.
  const plan = Array.from({ length: 120 }, (_, i) => 100 - 2 * height(i));
  // Film frame i shows what the plan has at i - 5, so the range from 50 to 80 lies at 55 to 85 in
  // the film.
  const pngs = await Promise.all(plan.map((_, i) => frame(0, { crouch: height(i - 5) })));
  const wanted: WantedClip = { part: 0, how: "through", height: 50, loop: false, range: { start: 50, end: 80 } };
  const [first] = await cutClipParts({ pngs, guide: { heights: { 0: plan } }, wanted: [wanted] });
  expect(first?.range).toEqual({ start: 55, end: 85 });
  // Without a guide the range counts in the film's own frames and isn't moved again.
  const [again] = await cutClipParts({ pngs, wanted: [{ ...wanted, range: first!.range }] });
  expect(again).toEqual(first);
});

test("figures side by side are cut one by one; where there is none, nothing is made", async () => {
  const pngs = await Promise.all([0, 8, 16, 8].map((reach) => frame(reach)));
  const clip = { how: "through", height: 50, loop: false } as const;
  const request = { pngs, parts: 2, wanted: [0, 1].map((part) => ({ ...clip, part })) };
  const [left, right] = await cutClipParts(request);
  // Each column is 80 px wide, and the fist reaches 66 at the most, so the right one stays empty.
  // The cell begins 2 px above the block's top, at 28, which puts the ground at 80 - 28 = 52.
  expect(left?.made?.sheet).toMatchObject({ frames: 4, feet: 52 });
  expect(await decodePng(left!.made!.first)).toMatchObject({ width: 80, height: 90 });
  expect(right?.made).toBeNull();
  // A part without a figure gives null, but a frame that can't be read makes the whole request
  // fail.
  const spoilt = cutClipParts({ ...request, pngs: [new Uint8Array(9)] });
  await expect(spoilt).rejects.toThrow("cutting the clip failed: this is not a PNG picture");
});
