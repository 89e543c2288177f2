import type { Rgb } from "../../../shared/pictures/colours.ts";
import { type Raster, spread } from "../../../shared/pictures/raster.ts";
import { distance, edgeWidth } from "./edges.ts";

/** Paint can be told from a plain backdrop when its colour is this far from it. Nearer is the backdrop's own unevenness. */
const LEAST_OFF = 10;

/** A smaller patch, as a share of the picture, isn't looked at. */
const LEAST_PATCH = 0.001;

/** The picture and its masks. In `isPale`, the pixels of the patch that is looked at are marked with 2. */
type Ground = { picture: Raster; colour: Rgb; isBackdrop: Uint8Array; isPale: Uint8Array };

/**
 * Takes paint that is nearly as pale as a plain backdrop out of the backdrop's mask: white hair, cream stripes, a ghost. It
 * begins sharply, while the backdrop's own light and soft shadows fade. What has the very colour can't be told from it.
 */
export function keepPalePaint(picture: Raster, colour: Rgb, isBackdrop: Uint8Array): void {
  const { width, height, data } = picture;
  const isPale = new Uint8Array(width * height);
  let count = 0;
  for (let pixel = 0; pixel < isPale.length; pixel++) {
    if (isBackdrop[pixel] === 0 || distance(data, pixel * 4, colour) < LEAST_OFF) continue;
    isPale[pixel] = 1;
    count++;
  }
  const least = LEAST_PATCH * isPale.length;
  if (count < least) return;
  const ground = { picture, colour, isBackdrop, isPale };
  const queue = new Int32Array(isPale.length);
  let patches: Patch[] = [];
  for (let start = 0; start < isPale.length; start++) {
    if (isPale[start] !== 1) continue;
    isPale[start] = 2;
    queue[0] = start;
    const size = spread(picture, queue, 1, (pixel) => {
      if (isPale[pixel] !== 1) return false;
      isPale[pixel] = 2;
      return true;
    });
    const pixels = queue.subarray(0, size);
    if (size >= least && isSharp(pixels, ground)) patches.push(patchOf(pixels.slice(), picture));
    for (const pixel of pixels) isPale[pixel] = 3;
  }
  const figure = {
    size: figureIn(isBackdrop, width, { left: 0, right: width - 1, top: 0, bottom: height - 1 }),
    top: Math.floor(isBackdrop.indexOf(0) / width),
    bottom: Math.floor(isBackdrop.lastIndexOf(0) / width),
  };
  const paint: Patch[] = [];
  while (patches.length > 0) {
    const { mean } = patches[0]!;
    const isAlike = (patch: Patch) => Math.hypot(...mean.map((channel, c) => channel - patch.mean[c]!)) < SAME_PAINT;
    paint.push(...inFront(patches.filter(isAlike), figure, (sides) => figureIn(isBackdrop, width, sides)));
    patches = patches.filter((patch) => !isAlike(patch));
  }
  for (const { pixels } of paint) for (const pixel of pixels) isBackdrop[pixel] = 0;
}

/** The outermost columns and rows of something. */
type Sides = { left: number; right: number; top: number; bottom: number };

type Patch = Sides & { pixels: Int32Array; mean: Rgb };

function patchOf(pixels: Int32Array, { width, data }: Raster): Patch {
  const mean: [number, number, number] = [0, 0, 0];
  let [left, right, top, bottom] = [width, 0, Number.POSITIVE_INFINITY, 0];
  for (const pixel of pixels) {
    for (let c = 0; c < 3; c++) mean[c]! += data[pixel * 4 + c]! / pixels.length;
    const x = pixel % width;
    const y = (pixel - x) / width;
    left = Math.min(left, x);
    right = Math.max(right, x);
    top = Math.min(top, y);
    bottom = Math.max(bottom, y);
  }
  return { pixels, mean, left, right, top, bottom };
}

/** Patches whose colours are nearer than this are one paint. */
const SAME_PAINT = 6;

/** A disc or a sheet of paper behind a figure reaches around this share of it, and is at least as large as this share. */
const MOST_OF_FIGURE = 0.5;

/** What is drawn on a ghost, its eyes and mouth, is a smaller share of it than a figure is of the paper behind it. */
const FACE = 0.15;

/** The patches of one paint that don't lie behind the figure, all around it or as a shadow at its feet. */
function inFront(
  patches: readonly Patch[],
  figure: { size: number; top: number; bottom: number },
  figureWithin: (sides: Sides) => number,
): readonly Patch[] {
  if (figure.size === 0) return patches;
  const area = patches.reduce((sum, { pixels }) => sum + pixels.length, 0);
  if (area > MOST_OF_FIGURE * figure.size) {
    const held = figureWithin({
      left: Math.min(...patches.map(({ left }) => left)),
      right: Math.max(...patches.map(({ right }) => right)),
      top: Math.min(...patches.map(({ top }) => top)),
      bottom: Math.max(...patches.map(({ bottom }) => bottom)),
    });
    if (held > MOST_OF_FIGURE * figure.size && held > FACE * area) return [];
  }
  const feet = figure.bottom - 0.2 * (figure.bottom - figure.top);
  return patches.filter(({ left, right, top, bottom }) => top < feet || right - left < 2.5 * (bottom - top));
}

/** How much of the figure lies within some sides, without the specks that noise makes. */
function figureIn(isBackdrop: Uint8Array, width: number, { left, right, top, bottom }: Sides): number {
  let count = 0;
  for (let y = top; y <= bottom; y++) {
    for (let pixel = y * width + left; pixel <= y * width + right; pixel++) {
      if (isBackdrop[pixel] === 0 && isBackdrop[pixel + 1] === 0 && isBackdrop[pixel + width] === 0) count++;
    }
  }
  return count;
}

const SIDES = [
  [-1, 0],
  [1, 0],
  [0, -1],
  [0, 1],
] as const;

/** Across a sharp edge the colour changes by this share of what the patch is off, in this share of the places. */
const SHARP_STEP = 0.6;
const SHARP_EDGE = 0.7;

/** Whether a patch begins sharply wherever it lies beside the backdrop. */
function isSharp(patch: Int32Array, { picture, colour, isBackdrop, isPale }: Ground): boolean {
  const { width, height, data } = picture;
  const reach = edgeWidth(picture);
  const off = (pixel: number) => distance(data, pixel * 4, colour);
  const offs = Float64Array.from(patch, off).sort();
  const step = SHARP_STEP * offs[offs.length >> 1]!;
  let [edges, sharp] = [0, 0];
  for (const pixel of patch) {
    const x = pixel % width;
    const y = (pixel - x) / width;
    for (const [dx, dy] of SIDES) {
      const [outX, outY, inX, inY] = [x + dx * reach, y + dy * reach, x - dx * reach, y - dy * reach];
      if (Math.min(outX, outY, inX, inY) < 0 || Math.max(outX, inX) >= width || Math.max(outY, inY) >= height) continue;
      const outside = outY * width + outX;
      if (isPale[pixel + dy * width + dx] === 2 || isPale[outside] === 2 || isBackdrop[outside] === 0) continue;
      edges++;
      const inside = inY * width + inX;
      if (isPale[inside] === 2 && off(inside) - off(outside) > step) sharp++;
    }
  }
  return sharp > SHARP_EDGE * edges;
}
