/*
 * Runs both ways of drawing an animation, in strips and frame by frame, with painted blocks in
 * place of a model's drawings. The draw callbacks record what they are asked for, so the tests can
 * check which strips or frames are requested, in what order and with which earlier picture. Block
 * heights identify frames, and are measured again in the results. Both tests end with an empty
 * drawing, which must stop the run.
 */
import { expect, test } from "vitest";
import { bounds, type Raster } from "../../../shared/pictures/raster.ts";
import { removeBackground } from "../cutout/background.ts";
import { decodePng, encodePng } from "../files.ts";
import { picturesHere } from "../testing/pictures-here.ts";
import { fromRects } from "../testing/small-pictures.ts";
import { drawAnimationFrames, drawAnimationStrips, type StripRequest } from "./draw-animation.ts";
import { sliceFrames } from "./slice-frames.ts";

/** Blocks of these heights side by side on the key, as a model draws the frames of a strip. */
function blocks(heights: readonly number[], width = 30): Promise<Uint8Array> {
  const side = width + 30;
  // Every block ends at row 150, so the feet share a line, with 30 empty columns between
  // neighbours.
  const rects = heights.map((h, i): [number, number, number, number, string] => [
    15 + i * side,
    150 - h,
    width,
    h,
    "G",
  ]);
  return encodePng(fromRects(side * heights.length, 160, [0, 0, side * heights.length, 160, "K"], ...rects));
}

const empty = () => encodePng(fromRects(40, 40, [0, 0, 40, 40, "K"]));

const heightsIn = (strip: Raster, count: number) => sliceFrames(removeBackground(strip)!, count).map(({ h }) => h);

test("a long animation is drawn in two strips, the second from where the first ends", async () => {
  const asked: StripRequest[] = [];
  const draw = async (strip: StripRequest) => {
    asked.push(strip);
    return blocks(Array.from({ length: strip.to - strip.from }, (_, i) => 60 + 5 * i));
  };
  const { raws, counts } = await drawAnimationStrips(picturesHere, 12, draw);
  expect([raws.length, counts]).toEqual([2, [8, 4]]);
  expect(asked.map(({ index, from, to }) => [index, from, to])).toEqual([
    [0, 0, 8],
    [1, 8, 12],
  ]);
  expect(asked[0]!.previous).toBeUndefined();
  const last = await decodePng(asked[1]!.previous!);
  // The eighth block is 30 by 95 (60 + 5 * 7), and lastFrame keeps 4 pixels on each side.
  expect([last.width, last.height, bounds(last)!.h]).toEqual([38, 103, 95]);
  // Nine frames need a second strip, and only then is the first searched for its last frame.
  const nothing = drawAnimationStrips(picturesHere, 9, empty);
  await expect(nothing).rejects.toThrow("couldn't find the frames of the first strip to continue from");
});

test("frames drawn one by one keep the heights of their poses, and become strips", async () => {
  const poses = [100, 60, 100, 100, 100];
  const drawnHeights = [50, 50, 50, 51, 140]; // the second forgot to crouch, the last is far too large
  const seen: [boolean, boolean][] = [];
  const { raws, counts } = await drawAnimationFrames(
    picturesHere,
    5,
    async () => ({ raws: [await blocks(poses)], counts: [5] }),
    async ({ index, pose, previous }) => {
      seen.push([pose !== undefined, previous !== undefined]);
      return blocks([drawnHeights[index]!]);
    },
  );
  expect(counts).toEqual([5]);
  // The first frame has no figure before it to go on from.
  expect(seen).toEqual([
    [true, false],
    [true, true],
    [true, true],
    [true, true],
    [true, true],
  ]);
  // Most were drawn at 0.51 of the poses' size. Nothing is shrunk by more than a quarter.
  expect(heightsIn(await decodePng(raws[0]!), 5)).toEqual([51, 38, 51, 51, 105].map((h) => expect.closeTo(h, -0.5)));
  const missing = drawAnimationFrames(
    picturesHere,
    2,
    async () => ({ raws: [], counts: [] }),
    async ({ index }) => (index === 0 ? blocks([40]) : empty()),
  );
  await expect(missing).rejects.toThrow("couldn't find frame 2 in its image");
});
