import { spread } from "../../../shared/pictures/raster.ts";
import type { Cells } from "./cells.ts";
import { isShaded, meanColour } from "./pixels.ts";
import { boxOf, type Thing } from "./things.ts";

/** The row from which on something lies at a thing's feet. */
export const feetOf = ({ top, bottom }: Thing): number => Math.ceil(bottom - 0.2 * (bottom - top));

/** How much of the backdrop's light is left in the darkest shadow, and how much of the key's cast in a rim's faint end. */
const DARKEST = 0.12;
const FAINTEST = 0.93;

/** On the whole a shadow has the backdrop's own hue. Purple paint hardly ever comes so near. */
const SAME_HUE = 7;

/** So many cells beyond its ends a soft shadow is little lighter, as a shoe's surroundings are not. */
const BEYOND = 4;

/** A sharp shadow is at least so much of its thing's width: more than one shoe, or two that overlap. */
const LEAST_WIDTH = 0.66;

/** Thin legs cover no more of the place above a shadow. Under a body or between boots lies paint, unless its ends are soft. */
const MOST_COVERED = 0.22;
const MOST_ABOVE_SOFT = 0.5;

/** A shadow is as dark on the left as on the right, which paint, lit from one side, is not. */
const SAME_SIDES = 0.06;

/**
 * The shadow at a thing's feet that has so much of the key's cast, with its rim; null when that is paint. What is as dark in a
 * shadow fills a flat ellipse, also where thin legs, spokes or lace stand in front of it and cut it to pieces.
 */
export function shadowAt(cells: Cells, kinds: Uint8Array, thing: Thing, cast: number): Int32Array | null {
  const { picture, behind, castOf, queue } = cells;
  const { width, data } = picture;
  let [count, open, soft, sharp] = [0, 0, 0, 0];
  for (let y = feetOf(thing); y <= thing.bottom; y++) {
    const before = count;
    for (let cell = y * width + thing.left; cell <= y * width + thing.right; cell++) {
      if (kinds[cell] !== 0 && castOf(cell) < cast + 0.1 && isShaded(data, behind, cell, DARKEST))
        queue[count++] = cell;
    }
    if (count === before) continue;
    const [first, last] = [queue[before]!, queue[count - 1]!];
    // Between two shoes the backdrop shows.
    for (let cell = first; cell < last; cell++) if (castOf(cell) > (1 + cast) / 2) open++;
    for (const end of [first - BEYOND, last + BEYOND]) {
      const lighter = castOf(end) - cast;
      if (lighter > 0.2) sharp++;
      else if (lighter > 0.08) soft++;
    }
  }
  if (open > 0.02 * count) return null;
  const disc = queue.subarray(0, count);
  const { left, right, top, bottom } = boxOf(disc, width);
  const [w, h] = [right - left + 1, bottom - top + 1];
  // What reaches further up is the lower end of a gown, a hull or a cat.
  if (w < 3 * h || top === feetOf(thing)) return null;
  let covered = 0;
  for (let y = top - h; y < top; y++) {
    for (let cell = y * width + left; cell <= y * width + right; cell++) if (castOf(cell) < cast + 0.1) covered++;
  }
  const isSoft = soft > 3 * sharp && 2 * soft >= h;
  if (covered > (isSoft ? MOST_ABOVE_SOFT : MOST_COVERED) * w * h) return null;
  if (!isSoft && w < LEAST_WIDTH * (thing.right - thing.left)) return null;
  let outside = 0;
  const [sums, counts] = [new Float64Array(2), new Float64Array(2)]; // of the casts on the left and on the right
  for (const cell of disc) {
    const y = Math.floor(cell / width);
    const x = cell - y * width;
    if (((2 * x - left - right) / (w + 2)) ** 2 + ((2 * y - top - bottom) / (h + 2)) ** 2 > 1) outside++;
    const side = Number(2 * x > left + right);
    sums[side]! += castOf(cell);
    counts[side]!++;
  }
  if (outside > 0.05 * count) return null;
  if (!isSoft && Math.abs(sums[0]! / counts[0]! - sums[1]! / counts[1]!) > SAME_SIDES * cast) return null;
  const meanOf = (colours: Uint8Array) => Uint8Array.from(meanColour(colours, disc));
  if (!isShaded(meanOf(data), meanOf(behind), 0, DARKEST, SAME_HUE)) return null;

  const taken = new Uint8Array(kinds.length);
  for (const cell of disc) taken[cell] = 1;
  const end = spread(picture, queue, count, (cell, inner) => {
    const own = castOf(cell);
    if (taken[cell] === 1 || own > FAINTEST || own < castOf(inner) - 0.03) return false;
    if (!isShaded(data, behind, cell, DARKEST)) return false;
    taken[cell] = 1;
    return true;
  });
  return queue.slice(0, end);
}
