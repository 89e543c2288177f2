import { luma, type Palette } from "../../../shared/pictures/colours.ts";
import { type Point, type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import { resize } from "../resize.ts";

/** Darker pixels are outlines, and no colour. */
export const INK_LUMA = 40;

/** The squared distance within which two colours are the same. */
const SAME = 60 ** 2;

/** What outlines that lie on outlines add to a part's score. */
const INK_WEIGHT = 0.35;

/** One for each pixel of a canvas. */
export type Flags = Uint8Array;

/** A picture that parts are laid on, at some scale. */
export type Canvas = { w: number; h: number; scale: number; opaque: Flags; ink: Flags; rgb: Uint8Array };

export function canvasOf(picture: Raster, scale: number): Canvas {
  const w = Math.max(1, Math.round(picture.width * scale));
  const h = Math.max(1, Math.round(picture.height * scale));
  const { data } = resize(picture, w, h);
  const canvas = { w, h, scale, opaque: new Uint8Array(w * h), ink: new Uint8Array(w * h), rgb: rgbOf(data) };
  for (let y = 0; y < h; y++) {
    for (let x = 0; x < w; x++) {
      const at = (y * w + x) * 4;
      if (data[at + 3]! < SOLID) continue;
      canvas.opaque[y * w + x] = 1;
      if (!isInk(data, at)) continue;
      // Outlines that miss each other by one pixel are the same.
      for (let row = Math.max(0, y - 1); row <= Math.min(h - 1, y + 1); row++) {
        canvas.ink.fill(1, row * w + Math.max(0, x - 1), row * w + Math.min(w, x + 2));
      }
    }
  }
  return canvas;
}

function rgbOf(data: Uint8Array): Uint8Array {
  const rgb = new Uint8Array((data.length / 4) * 3);
  for (let at = 0, to = 0; at < data.length; at += 4, to += 3) rgb.set(data.subarray(at, at + 3), to);
  return rgb;
}

function isInk(data: Uint8Array, at: number): boolean {
  return luma(data[at]!, data[at + 1]!, data[at + 2]!) < INK_LUMA;
}

/** A part in one size, for canvases of one width. `rgb` has the colours of the pixels that are no outlines. */
export type Shape = { w: number; h: number; colour: Layer; ink: Layer; rgb: Uint8Array };

/** Pixels side by side: how far from a shape's top left on the canvas each run begins, and where it is over. */
type Layer = { size: number; runs: Int32Array };

export function shapeOf({ width: w, height: h, data }: Raster, canvasWidth: number): Shape {
  const [colour, ink, rgb]: [number[], number[], number[]] = [[], [], []];
  for (let pixel = 0, at = 0; at < data.length; pixel++, at += 4) {
    if (data[at + 3]! < SOLID) continue;
    const runs = isInk(data, at) ? ink : colour;
    const offset = Math.floor(pixel / w) * canvasWidth + (pixel % w);
    if (runs[runs.length - 1] === offset) runs[runs.length - 1] = offset + 1;
    else runs.push(offset, offset + 1);
    if (runs === colour) rgb.push(data[at]!, data[at + 1]!, data[at + 2]!);
  }
  return { w, h, colour: layerOf(colour), ink: layerOf(ink), rgb: new Uint8Array(rgb) };
}

function layerOf(runs: readonly number[]): Layer {
  return { size: runs.reduce((sum, at, i) => sum + (i % 2 === 0 ? -at : at), 0), runs: new Int32Array(runs) };
}

/** Marks what a shape covers at a place. */
export function cover(flags: Flags, canvasWidth: number, { colour, ink }: Shape, { x, y }: Point): void {
  const corner = y * canvasWidth + x;
  for (const { runs } of [colour, ink]) {
    for (let i = 0; i < runs.length; i += 2) flags.fill(1, corner + runs[i]!, corner + runs[i + 1]!);
  }
}

/** Marks what has a part's colours. */
export function ownOf({ opaque, rgb }: Canvas, palette: Palette): Flags {
  return opaque.map((isOpaque, pixel) => {
    const at = pixel * 3;
    const [red, green, blue] = [rgb[at]!, rgb[at + 1]!, rgb[at + 2]!];
    if (isOpaque === 0 || luma(red, green, blue) < INK_LUMA) return 0;
    const isOwn = palette.some(([r, g, b]) => (red - r) ** 2 + (green - g) ** 2 + (blue - b) ** 2 <= SAME);
    return isOwn ? 1 : 0;
  });
}

/** A canvas as one part sees it. Each list has, for every pixel, how many before it are of a kind: a run's are two look-ups. */
export type Scene = {
  canvas: Canvas;
  /** What has the part's colours, and may be the part. */
  target: Flags;
  targets: Int32Array;
  hidden: Int32Array;
  /** Outlines that nothing hides. */
  inks: Int32Array;
};

export function sceneOf(canvas: Canvas, own: Flags, taken: Flags): Scene {
  const free = (flags: Flags) => flags.map((flag, pixel) => (taken[pixel] === 1 ? 0 : flag));
  const target = free(own);
  return { canvas, target, targets: countsOf(target), hidden: countsOf(taken), inks: countsOf(free(canvas.ink)) };
}

function countsOf(flags: Flags): Int32Array {
  const counts = new Int32Array(flags.length + 1);
  for (let i = 0; i < flags.length; i++) counts[i + 1] = counts[i]! + flags[i]!;
  return counts;
}

function countIn(runs: Int32Array, corner: number, counts: Int32Array): number {
  let count = 0;
  for (let i = 0; i < runs.length; i += 2) count += counts[corner + runs[i + 1]!]! - counts[corner + runs[i]!]!;
  return count;
}

/** A place for a part, and how well it fits there: up to 1 for its colours, and a little for its outlines. */
export type Found = { x: number; y: number; w: number; h: number; score: number };

/** From one pixel to another, both included, as far as the canvas goes. */
type Range = { x: readonly [number, number]; y: readonly [number, number] };

/** So many of the best places for a part, the best first, and the score that others must be above. */
export type Best = { places: Found[]; keep: number; above: number };

/** The most that a place can score. */
export const FULL_SCORE = 1 + INK_WEIGHT;

/** What rounding may change in a number of pixels. */
const ROUNDING = 1e-6;

/** Lays a shape on every place of a range, and keeps the best. */
export function scan(scene: Scene, shape: Shape, range: Range, best: Best): void {
  const { canvas, targets, hidden, inks } = scene;
  const { colour, ink, w, h } = shape;
  const wanted = targets.at(-1)!;
  if (colour.size + ink.size === 0 || wanted === 0) return;
  const [firstX, lastX] = [Math.max(0, range.x[0]), Math.min(canvas.w - w, range.x[1])];
  const [firstY, lastY] = [Math.max(0, range.y[0]), Math.min(canvas.h - h, range.y[1])];
  for (let y = firstY; y <= lastY; y++) {
    for (let x = firstX; x <= lastX; x++) {
      const corner = y * canvas.w + x;
      const either = wanted + colour.size - countIn(colour.runs, corner, hidden);
      const fitting = countIn(colour.runs, corner, targets);
      // Most places are out even if their outlines are all there and each pixel has the very colour that it should have. A
      // step to the right changes one pixel a run, so those next to a place that is far off are out, too.
      const missing = leastShared(best.above - INK_WEIGHT, either) - fitting;
      if (missing > 0) {
        x += Math.floor(missing / colour.runs.length);
        continue;
      }
      const seen = ink.size - countIn(ink.runs, corner, hidden);
      const lines = seen === 0 ? 0 : (INK_WEIGHT * countIn(ink.runs, corner, inks)) / seen;
      const shared = sharedAt(corner, scene, shape, fitting, leastShared(best.above - lines, either));
      const score = (either === shared ? 0 : shared / (either - shared)) + lines;
      if (score > best.above) offer({ x, y, w, h, score }, best);
    }
  }
}

/** How many of the pixels that a part or its target has must be in both for more than a score. */
function leastShared(score: number, either: number): number {
  return score <= 0 ? 0 : (either * score) / (1 + score) - ROUNDING;
}

/** How many of a shape's pixels have the same colour on the canvas. Those that fit at all are known; too few needn't be counted. */
function sharedAt(
  corner: number,
  { canvas, target }: Scene,
  { colour: { runs }, rgb }: Shape,
  fitting: number,
  least: number,
): number {
  let shared = fitting;
  for (let i = 0, c = 0; i < runs.length && shared >= least; i += 2) {
    const end = corner + runs[i + 1]!;
    for (let pixel = corner + runs[i]!; pixel < end; pixel++, c += 3) {
      if (target[pixel] === 0) continue;
      const at = pixel * 3;
      const r = canvas.rgb[at]! - rgb[c]!;
      const g = canvas.rgb[at + 1]! - rgb[c + 1]!;
      const b = canvas.rgb[at + 2]! - rgb[c + 2]!;
      if (r * r + g * g + b * b > SAME) shared--;
    }
  }
  return shared;
}

/** Of places that are nearly the same only the better one stays. */
function offer(found: Found, best: Best): void {
  const { places, keep } = best;
  const twin = places.findIndex(
    ({ x, y, h }) =>
      Math.abs(x - found.x) <= 2 && Math.abs(y - found.y) <= 2 && Math.abs(h - found.h) <= Math.max(1, 0.08 * found.h),
  );
  if (twin >= 0) {
    if (places[twin]!.score >= found.score) return;
    places.splice(twin, 1);
  }
  const after = places.findIndex(({ score }) => score < found.score);
  places.splice(after < 0 ? places.length : after, 0, found);
  places.length = Math.min(places.length, keep);
  if (places.length === keep) best.above = places.at(-1)!.score;
}
