import type { Rgb } from "../../../shared/pictures/colours.ts";
import type { Raster } from "../../../shared/pictures/raster.ts";

/** Colours nearer than this to the backdrop's are the backdrop. */
export const NEAR = 34;

/** Less of the figure than this in an edge pixel is nothing. */
const LEAST_COVER = 0.08;

/** How far a pixel may lie from the line between the backdrop's colour and the figure's, and still be a blend of them. */
const OFF_LINE = 24;

/** How many pixels a painted edge fades over: more in larger pictures. */
export function edgeWidth({ width, height }: Pick<Raster, "width" | "height">): number {
  return Math.max(2, Math.round(Math.max(width, height) / 256));
}

export function distance(data: Uint8Array, at: number, [red, green, blue]: Rgb): number {
  return Math.sqrt((data[at]! - red) ** 2 + (data[at + 1]! - green) ** 2 + (data[at + 2]! - blue) ** 2);
}

/**
 * The figure's pixels in rings from the outside in: 1 for those beside a seed, 2 for those beside ring 1, and so on. The
 * seeds are the backdrop, or the part of it whose edge is looked for.
 */
export function edgeBand(
  width: number,
  height: number,
  background: Uint8Array,
  seeds: Uint8Array = background,
  rings = 2,
): Uint8Array {
  const band = new Uint8Array(width * height);
  let ring: number[] = [];
  for (let y = 0, pixel = 0; y < height; y++) {
    for (let x = 0; x < width; x++, pixel++) {
      if (background[pixel] === 1) continue;
      const isOuter =
        (x > 0 && seeds[pixel - 1] === 1) ||
        (x < width - 1 && seeds[pixel + 1] === 1) ||
        (y > 0 && seeds[pixel - width] === 1) ||
        (y < height - 1 && seeds[pixel + width] === 1);
      if (isOuter) ring.push(pixel);
    }
  }
  for (const pixel of ring) band[pixel] = 1;
  for (let depth = 2; depth <= rings; depth++) {
    const inner: number[] = [];
    const take = (pixel: number) => {
      if (background[pixel] === 1 || band[pixel] !== 0) return;
      band[pixel] = depth;
      inner.push(pixel);
    };
    for (const pixel of ring) {
      const x = pixel % width;
      if (x > 0) take(pixel - 1);
      if (x < width - 1) take(pixel + 1);
      if (pixel >= width) take(pixel - width);
      if (pixel < width * (height - 1)) take(pixel + width);
    }
    ring = inner;
  }
  return band;
}

export type Edge = {
  source: Raster;
  out: Raster;
  background: Uint8Array;
  band: Uint8Array;
  rings: number;
  key: Rgb;
};

/** Blends with colours whose lines lie this close together can't be told apart. */
const SAME_LINE = 8;

/** How much further than the edge's rings the figure's own colour is looked for: soft edges are wider. */
const BEYOND = 2;
const MOST_REACH = 10;

/** The pixels that one edge pixel may have its colour from. Kept from one to the next, since there are many thousands. */
const MOST_CHOICES = (2 * MOST_REACH + 1) ** 2;
const choices = {
  places: new Int32Array(MOST_CHOICES),
  lengths: new Float64Array(MOST_CHOICES),
  covers: new Float64Array(MOST_CHOICES),
  offs: new Float64Array(MOST_CHOICES),
};

/**
 * An edge pixel is a blend of figure and backdrop. Takes the backdrop out again: the pixel gets the figure's own colour and
 * as much alpha as the figure had in it. The figure's colour is that of the deeper pixel nearby whose blends with the
 * backdrop come nearest to this one; beside a dark stripe, a light one would otherwise pass for thin haze. Of several it is
 * the one furthest from the backdrop, since the others are blends themselves. Leaves the pixel, and says so, when none
 * comes near.
 */
export function unmixEdge({ source, out, background, band, rings, key }: Edge, pixel: number): boolean {
  const { width, height, data } = source;
  const at = pixel * 4;
  const [red, green, blue] = [data[at]! - key[0], data[at + 1]! - key[1], data[at + 2]! - key[2]];
  const ownRing = band[pixel]!;
  const reach = Math.min(MOST_REACH, rings + BEYOND);
  const x = pixel % width;
  const y = (pixel - x) / width;
  const [left, right] = [Math.max(0, x - reach), Math.min(width - 1, x + reach)];
  const [top, bottom] = [Math.max(0, y - reach), Math.min(height - 1, y + reach)];

  let found = 0;
  let leastOff = OFF_LINE;
  const step = reach > 5 ? 2 : 1; // every second one of many is enough
  for (let row = top; row <= bottom; row += step) {
    for (let other = row * width + left; other <= row * width + right; other += step) {
      const ring = band[other]!;
      if (background[other] === 1 || ring === 1 || (ring !== 0 && ring < ownRing)) continue;
      const i = other * 4;
      const [r, g, b] = [data[i]! - key[0], data[i + 1]! - key[1], data[i + 2]! - key[2]];
      const length = r * r + g * g + b * b;
      if (length < NEAR * NEAR) continue;
      const share = Math.min(1, Math.max(0, (red * r + green * g + blue * b) / length));
      const off = Math.sqrt((red - share * r) ** 2 + (green - share * g) ** 2 + (blue - share * b) ** 2);
      if (off > leastOff + SAME_LINE || off > OFF_LINE) continue;
      if (off < leastOff) leastOff = off;
      choices.places[found] = i;
      choices.lengths[found] = length;
      choices.covers[found] = share;
      choices.offs[found++] = off;
    }
  }
  let best = -1;
  for (let n = 0; n < found; n++) {
    if (choices.offs[n]! > leastOff + SAME_LINE) continue;
    if (best < 0 || choices.lengths[n]! > choices.lengths[best]!) best = n;
  }
  if (best < 0) return false;
  const figure = choices.places[best]!; // the first byte of the pixel with the figure's colour
  const cover = choices.covers[best]!;
  if (cover < LEAST_COVER) {
    out.data.fill(0, at, at + 4);
    return true;
  }
  const own = key.map((channel, c) =>
    Math.min(255, Math.max(0, Math.round(channel + (data[at + c]! - channel) / cover))),
  );
  const isBetween = own.every((value, c) => {
    const [mixed, solid] = [data[at + c]!, data[figure + c]!];
    return value >= Math.min(mixed, solid) - 1 && value <= Math.max(mixed, solid) + 1;
  });
  for (let c = 0; c < 3; c++) out.data[at + c] = isBetween ? own[c]! : data[figure + c]!;
  out.data[at + 3] = Math.round(data[at + 3]! * cover);
  return true;
}
