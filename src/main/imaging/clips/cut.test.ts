/*
 * Checks which frames each kind of cut picks, on made-up films of a block whose lift and arm
 * length are given frame by frame, so that the expected places can be worked out by hand. A cut
 * names frames in `used` and plays them through `order`, whose entries are places in `used`. The
 * later tests pass such cuts on to thinning, to the sheet and to the hands on it.
 */
import { expect, test } from "vitest";
import { fromRects } from "../testing/small-pictures.ts";
import { type ClipCut, type CutKind, cutClip, cutMotion } from "./cut.ts";
import { type ClipFrame, cropPadded } from "./frames.ts";
import { sheetHands, thinned, videoSheet } from "./sheet.ts";

const size = { width: 80, height: 120 };

/** A block of 20 × 60 pixels that stands on row 110, with an arm, lifted from the ground. */
function film(lifts: readonly number[], arms: readonly number[] = []): ClipFrame[] {
  return lifts.map((lift, time) => ({
    picture: fromRects(20 + (arms[time] ?? 0), 60, [0, 0, 20, 60, "R"], [20, 20, arms[time] ?? 0, 10, "B"]),
    x: 30,
    y: 50 - lift,
    time,
  }));
}

const still = (count: number) => new Array<number>(count).fill(0);
const span = ({ used }: ClipCut) => [used[0], used.at(-1)];

// Stands, leaps up to frame 9, is back on the ground at 14, and moves on a little.
const LEAP = [0, 0, 0, 0, 0, 8, 18, 26, 31, 32, 30, 24, 14, 5, 0, 0, 0, 0, 0, 0, 0, 0];

test.each<[CutKind, number, number]>([
  ["rise", 4, 9],
  ["descent", 9, 13],
  ["landing", 14, 18],
])("the %s of a leap goes from frame %i to %i, and stands on the ground", (how, from, to) => {
  // Feet count as in the air when they are more than 3% of the height, 1.8 pixels, above row 110.
  // Frame 5 is the first such, and the rise takes one frame before it. Frame 14 is the first back
  // down, so the descent ends at 13. A landing lasts at least four frames more, up to 18.
  const frames = film(LEAP);
  const cut = cutClip(frames, size, how);
  expect(span(cut)).toEqual([from, to]);
  // Two pixels are free above and below.
  expect(videoSheet(frames, cut, 60)).toMatchObject({ frameHeight: 64, feet: 62 });
});

test("who never leaves the ground only moves, and a leap that doesn't end has no landing", () => {
  // The leap shrinks to 2 pixels, under the 5% of the height (3 pixels) that makes a jump.
  const step = film(LEAP.map((lift) => lift / 16));
  const plain = cutClip(step, size, "through");
  for (const how of ["rise", "descent", "landing"] as const) expect(cutClip(step, size, how)).toEqual(plain);
  // The film stops at frame 11, still 24 pixels up. A descent takes what there is, while a landing
  // falls back to a plain cut, which isn't grounded.
  const up = film(LEAP.slice(0, 12));
  expect(span(cutClip(up, size, "descent"))).toEqual([9, 11]);
  expect(cutClip(up, size, "landing").grounded).toBeUndefined();
});

test("someone idle breathes out and in again, from where the film comes to life", () => {
  const arms = [0, 0, 0, 0, 3, 6, 9, 12, 12, 12, 9, 6, 3, 0, 3, 6];
  const cut = cutClip(film(still(16), arms), size, "idle");
  // Frame 3 is the last before the arm shows, and 8 has no change on either side. The way back
  // leaves out both ends, so neither plays twice in a row when the clip loops.
  expect(cut).toEqual({ used: [3, 4, 5, 6, 7, 8], order: [0, 1, 2, 3, 4, 5, 4, 3, 2, 1] });
});

test("a film that stands still makes a clip that doesn't move, and a single frame makes one of any kind", () => {
  const frames = film(still(30));
  for (const how of ["idle", "cycle", "through", "strike", "flinch", "landing"] as const) {
    expect(cutMotion(frames, cutClip(frames, size, how)), how).toBe(0);
    expect(cutClip(frames.slice(0, 1), size, how)).toEqual({ used: [0], order: [0] });
  }
  // The arm adds 12 × 10 pixels to a block of 1200.
  expect(cutMotion(film(still(2), [0, 12]), { used: [0, 1], order: [0, 1] })).toBeCloseTo(120 / 1320);
});

test("a figure's frame may be its box alone or the whole picture", () => {
  const frames = film(LEAP, [0, 0, 3, 9, 17, 22, 14, 5, 0, 6, 13]);
  const whole = frames.map((frame) => ({
    ...frame,
    picture: cropPadded(frame, { x: 0, y: 0, w: 80, h: 120 }),
    x: 0,
    y: 0,
  }));
  for (const how of ["idle", "cycle", "rise", "through", "strike", "flinch"] as const) {
    expect(cutClip(whole, size, how), how).toEqual(cutClip(frames, size, how));
  }
});

test("a long clip keeps its first, its last and the picture in which the blow lands", () => {
  const used = Array.from({ length: 30 }, (_, i) => 2 * i);
  const order = Array.from({ length: 30 }, (_, i) => i);
  for (const impact of [0, 11, 13, 29]) {
    const short = thinned({ used, order, impact }, 24);
    expect(short.used.length).toBeLessThanOrEqual(24);
    expect([short.used[0], short.used.at(-1)]).toEqual([0, 58]);
    // Thinning saves pictures, not time: the play order keeps its length and repeats some.
    expect(short.order).toHaveLength(30);
    expect(short.used[short.order[impact]!]).toBe(2 * impact);
  }
});

test("a sheet has its hands when the marker was seen often enough", () => {
  const seen = (count: number) =>
    film(still(10)).map((frame, i) => ({ ...frame, hand: i < count ? { x: 50, y: 80 } : null }));
  const hands = (count: number) => {
    const frames = seen(count);
    const sheet = videoSheet(frames, { used: [...frames.keys()], order: [...frames.keys()] }, 30, { maxWidth: 40 })!;
    expect(sheet.sheet).toMatchObject({ width: 3 * 13, height: 4 * 32 });
    return sheetHands(sheet, frames, false);
  };
  expect(hands(2)).toBeNull();
  // Three sightings in ten are enough, and the frames without a marker get a hand too.
  expect(hands(3)).toHaveLength(10);
  // The block is drawn at half size, so the marker, 20 right of its corner and 30 below, comes to
  // 10 and 15. The cell of 13 × 32 leaves 1.5 free at the side and 1 above.
  expect(hands(3)![0]).toMatchObject({ x: 11.5, y: 16, source: "marker" });
});
