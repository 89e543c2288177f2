import type { Rgb } from "../../../shared/pictures/colours.ts";
import { type Raster, spread } from "../../../shared/pictures/raster.ts";
import { distance } from "./pixels.ts";

/** Paint can be told from a plain backdrop when its colour is this far from it. Nearer is the backdrop's own unevenness. */
const LEAST_OFF = 10;

/** Smaller patches of paint and pieces of the figure, as a share of the picture, don't count. */
const LEAST_PART = 0.001;

/**
 * Takes paint that is nearly as pale as a plain backdrop out of the backdrop's mask where it is surely the figure's: where
 * that would fall to pieces without it, as with a white shirt, cream stripes or a ghost. What lies behind a figure, a disc,
 * a cloud or a shadow, holds nothing together. Nor does white hair on top of a head, which goes: a disc behind the head
 * looks the same.
 */
export function keepPalePaint(picture: Raster, colour: Rgb, isBackdrop: Uint8Array): void {
  const { data } = picture;
  const [red, green, blue] = colour;
  const least = LEAST_PART * isBackdrop.length;
  const isPale = new Uint8Array(isBackdrop.length);
  let count = 0;
  for (let pixel = 0, at = 0; pixel < isPale.length; pixel++, at += 4) {
    if (isBackdrop[pixel] === 0) continue;
    const [r, g, b] = [data[at]! - red, data[at + 1]! - green, data[at + 2]! - blue];
    if (r * r + g * g + b * b < LEAST_OFF * LEAST_OFF) continue;
    isPale[pixel] = 1;
    count++;
  }
  if (count < least) return;
  const paint = partsOf(picture, isPale, 1, least);
  if (paint.parts.length === 0) return;
  const figure = partsOf(picture, isBackdrop, 0, least);
  if (figure.parts.length < 2) return;
  const edges = edgesOf(picture, colour, paint, figure);
  const isKept = paint.parts.map((patch, i) => holdsTogether(patch, edges[i]!, figure.parts));
  for (let pixel = 0; pixel < isPale.length; pixel++) if (isKept[paint.owners[pixel]! - 1]) isBackdrop[pixel] = 0;
}

type Part = { size: number; left: number; right: number; top: number; bottom: number };

/** The separate parts of something, and whose each pixel is: 0 for nobody's, 1 for the first one's. */
type Parts = { parts: Part[]; owners: Int32Array };

/** The parts of at least a size that have some mark in a mask. */
function partsOf(picture: Raster, mask: Uint8Array, mark: number, least: number): Parts {
  const { width } = picture;
  const owners = new Int32Array(mask.length);
  const queue = new Int32Array(mask.length);
  const parts: Part[] = [];
  const accept = (pixel: number) => {
    if (mask[pixel] !== mark || owners[pixel] !== 0) return false;
    owners[pixel] = parts.length + 1;
    return true;
  };
  for (let start = 0; start < mask.length; start++) {
    if (!accept(start)) continue;
    queue[0] = start;
    const pixels = queue.subarray(0, spread(picture, queue, 1, accept));
    if (pixels.length < least) {
      for (const pixel of pixels) owners[pixel] = NOBODY;
      continue;
    }
    const part = { size: pixels.length, left: width, right: 0, top: Math.floor(start / width), bottom: 0 };
    for (const pixel of pixels) {
      const x = pixel % width;
      part.left = Math.min(part.left, x);
      part.right = Math.max(part.right, x);
      part.bottom = Math.max(part.bottom, (pixel - x) / width);
    }
    parts.push(part);
  }
  return { parts, owners };
}

/** Whose a pixel is that belongs to a part too small to count. */
const NOBODY = -1;

/** A patch of paint's edge, in pixels. */
type Edge = {
  /** Where the backdrop lies beside it, and where it ends sharply there. */
  open: number;
  sharp: number;
  /** Which of the figure's pieces lie beside it. */
  pieces: Set<number>;
};

/** How many pixels a painted edge fades over: more in larger pictures. */
function edgeWidth({ width, height }: Raster): number {
  return Math.max(2, Math.round(Math.max(width, height) / 256));
}

const SIDES = [
  [-1, 0],
  [1, 0],
  [0, -1],
  [0, 1],
] as const;

/** Beyond a sharp edge less than this is left of what the paint is off. The backdrop's own light and soft shadows fade. */
const LEFT_OFF = 0.4;

function edgesOf(picture: Raster, colour: Rgb, paint: Parts, figure: Parts): Edge[] {
  const { width, height, data } = picture;
  const reach = edgeWidth(picture);
  const off = (pixel: number) => distance(data, pixel * 4, colour);
  const edges = paint.parts.map((): Edge => ({ open: 0, sharp: 0, pieces: new Set() }));
  for (let y = reach; y < height - reach; y++) {
    for (let x = reach; x < width - reach; x++) {
      const pixel = y * width + x;
      const own = paint.owners[pixel]!;
      if (own <= 0) continue;
      for (const [dx, dy] of SIDES) {
        const step = dy * width + dx;
        if (paint.owners[pixel + step] === own) continue;
        const [inside, outside] = [pixel - reach * step, pixel + reach * step];
        // The soft edge of the figure has the paint's colour too, but is thin.
        if (paint.owners[inside] !== own || paint.owners[outside] === own) continue;
        const edge = edges[own - 1]!;
        const piece = figure.owners[outside]!;
        if (piece > 0) edge.pieces.add(piece - 1);
        if (piece !== 0) continue;
        edge.open++;
        if (off(outside) < LEFT_OFF * off(inside)) edge.sharp++;
      }
    }
  }
  return edges;
}

/** How much of a patch's edge is sharp. */
const SHARP_EDGE = 0.7;

/** What is drawn on a ghost, its eyes and mouth, is a smaller share of it. */
const FACE = 0.15;

/** A piece that is a larger share of the figure is all of it, and the others are sparks. */
const WHOLE = 0.9;

/** Pieces of more than this share of the largest one's size may be things of their own. */
const ALIKE = 0.3;

/** Whether the figure's pieces beside some paint would fall apart without it. */
function holdsTogether(patch: Part, { open, sharp, pieces }: Edge, figure: readonly Part[]): boolean {
  if (pieces.size < 2 || sharp < SHARP_EDGE * open) return false;
  const held = [...pieces].map((piece) => figure[piece]!);
  const sizeOf = (parts: readonly Part[]) => parts.reduce((sum, { size }) => sum + size, 0);
  if (held.every((piece) => isWithin(piece, patch)) && isCard(patch, sizeOf(held))) return false;
  if (sizeOf(figure) < FACE * patch.size) return true;
  const largest = Math.max(...figure.map(({ size }) => size));
  if (largest > WHOLE * sizeOf(figure)) return false;
  const large = figure.filter(({ size }) => size > ALIKE * largest);
  if (large.some((one) => large.some((other) => isBeside(one, other)))) return false;
  const outer = held.filter((piece) => !isWithin(piece, patch));
  return outer.some((one) => outer.some((other) => one !== other && !isBeside(one, other)));
}

function isWithin(piece: Part, { left, right, top, bottom }: Part): boolean {
  return piece.left > left && piece.right < right && piece.top > top && piece.bottom < bottom;
}

/** Whether a patch, with the things that lie on it, is a rectangle or a disc. */
function isCard({ size, left, right, top, bottom }: Part, things: number): boolean {
  const [width, height] = [right - left + 1, bottom - top + 1];
  const filled = (size + things) / (width * height);
  return filled > 0.95 || (Math.abs(filled - Math.PI / 4) < 0.02 && Math.abs(width / height - 1) < 0.04);
}

/** Whether two pieces stand beside each other, as things on a common ground do. A figure has its head above its legs. */
function isBeside(one: Part, other: Part): boolean {
  const isAbove = (upper: Part, lower: Part) =>
    2 * upper.bottom < lower.top + lower.bottom && upper.top + upper.bottom < 2 * lower.top;
  const isInLine = (a: Part, b: Part) => a.left + a.right > 2 * b.left && a.left + a.right < 2 * b.right;
  return !isAbove(one, other) && !isAbove(other, one) && !isInLine(one, other) && !isInLine(other, one);
}
