import { hsv, hue, hueGap, luma, type Rgb } from "../../../shared/pictures/colours.ts";
import type { Raster } from "../../../shared/pictures/raster.ts";
import { brightness, distance } from "./edges.ts";
import { type Shape, shapeOf } from "./shapes.ts";

// What a piece of one colour shows of itself: whether it is paint, light or the key.

/** A piece of one colour. */
export type Piece = {
  pixels: Int32Array;
  /** Has 2 for the piece's pixels. */
  marks: Uint8Array;
  /** How wide the drawing's soft edges are. */
  reach: number;
};

/** Neighbours of one colour differ by no more: shading and noise do, an edge doesn't. */
export const SAME_COLOUR = 14;

/** How far from the key's colour a small part must be. Nearer ones may be the key, a little tinted. */
const CLEARLY_OFF = 48;

/**
 * Whether a small piece is a part of the figure: no backdrop is near it, and where it is wider than a soft edge it is clearly
 * of another colour. The key's own hue must be flat there, since gaps between limbs and leaves may be shaded.
 */
export function isInside(picture: Raster, { pixels, marks, reach }: Piece, isBackdrop: Uint8Array, key: Rgb): boolean {
  const { width, height, data } = picture;
  if (pixels.length < 4 * reach * reach) return false;
  const down = reach * width;
  const keyHue = hue(...key);
  let [deep, other, shades] = [0, 0, 0];
  for (const pixel of pixels) {
    const x = pixel % width;
    const y = (pixel - x) / width;
    if (x < reach || y < reach || x >= width - reach || y >= height - reach) return false;
    const around = [pixel - reach, pixel + reach, pixel - down, pixel + down] as const;
    if (around.every((beyond) => marks[beyond] === 2)) {
      const [left, right, above, below] = around;
      const isShade = isShadeOf(data, pixel, keyHue);
      const isFlat = colourStep(data, left, right) + colourStep(data, above, below) <= 2 * GLOW_STEP;
      deep++;
      if (isShade) shades++;
      if (distance(data, pixel * 4, key) >= CLEARLY_OFF && (isFlat || !isShade)) other++;
      continue;
    }
    for (let step = 1; step <= reach; step++) {
      if (isBackdrop[pixel - step] === 1 || isBackdrop[pixel + step] === 1) return false;
      if (isBackdrop[pixel - step * width] === 1 || isBackdrop[pixel + step * width] === 1) return false;
    }
  }
  const least = 2 * shades > deep ? 8 * reach * reach : 0;
  return deep > least && other > 0.9 * deep;
}

export function colourStep(data: Uint8Array, a: number, b: number): number {
  return distance(data, a * 4, [data[b * 4]!, data[b * 4 + 1]!, data[b * 4 + 2]!]);
}

/** How saturated the key is at least: in a shadow, and in a gap, where it is often drawn a little off. */
const PURE = 0.85;
export const TINTED = 0.75;

/** Whether a pixel is the key's colour but for its brightness. */
export function isShadeOf(data: Uint8Array, pixel: number, keyHue: number, least = PURE): boolean {
  const { h, s } = hsv(data[pixel * 4]!, data[pixel * 4 + 1]!, data[pixel * 4 + 2]!);
  return s > least && hueGap(h, keyHue) < 12;
}

/** How many of a piece's pixels tell its colour. */
const SAMPLES = 2000;

/** Whether a piece is the key's colour but for its brightness. */
export function isShade({ data }: Raster, pixels: Int32Array, keyHue: number, least = PURE): boolean {
  const step = Math.ceil(pixels.length / SAMPLES);
  let [shades, others] = [0, 0];
  for (let n = 0; n < pixels.length; n += step) {
    if (isShadeOf(data, pixels[n]!, keyHue, least)) shades++;
    else others++;
  }
  return shades > 4 * others;
}

/** The shape of a piece that may be the key with a shadow on it: flat, and the key's colour but for its brightness. */
export function flatShape(picture: Raster, { pixels, reach }: Piece, keyHue: number): Shape | null {
  if (pixels.length < reach * reach || !isShade(picture, pixels, keyHue)) return null;
  const shape = shapeOf(picture, pixels);
  return shape.right - shape.left > 2.5 * (shape.bottom - shape.top) ? shape : null;
}

/** An edge is sharp when the colour is another one from just inside it to just outside. A shadow fades into the key instead. */
const SHARP_STEP = 48;

/** Whether most of a piece's edge is sharp. */
export function endsSharply({ width, height, data }: Raster, { pixels, marks, reach }: Piece): boolean {
  let [edges, sharp] = [0, 0];
  for (const pixel of pixels) {
    const x = pixel % width;
    const y = (pixel - x) / width;
    const look = (dx: number, dy: number) => {
      const [beyondX, beyondY] = [x + dx * reach, y + dy * reach];
      if (beyondX < 0 || beyondY < 0 || beyondX >= width || beyondY >= height) return;
      const beyond = beyondY * width + beyondX;
      const inside = pixel - (beyond - pixel);
      if (marks[pixel + dy * width + dx] === 2 || marks[beyond] === 2) return;
      edges++;
      const own = marks[inside] === 2 ? inside : pixel;
      // Where a thin dark outline blends into the key it can have the piece's own colour again.
      for (let at = beyond; at !== pixel; at -= dx + dy * width) {
        if (colourStep(data, own, at) < SHARP_STEP) continue;
        sharp++;
        break;
      }
    };
    look(-1, 0);
    look(1, 0);
    look(0, -1);
    look(0, 1);
  }
  return sharp > 0.7 * edges;
}

/** A colour that changes by more over the width of an edge is no plain one. */
const GLOW_STEP = 12;

/** Whether a piece is a small glow, which ends as sharply as paint: brighter than the key, and fading all over. */
export function isGlow({ width, data }: Raster, { pixels, marks, reach }: Piece, key: Rgb): boolean {
  let [plain, fading] = [0, 0];
  for (let n = 0; n < pixels.length; n += 16) {
    const pixel = pixels[n]!;
    for (const beyond of [pixel + reach, pixel + reach * width]) {
      if (marks[beyond] !== 2) continue;
      if (colourStep(data, pixel, beyond) < GLOW_STEP) plain++;
      else if (luma(data[pixel * 4]!, data[pixel * 4 + 1]!, data[pixel * 4 + 2]!) > luma(...key)) fading++;
    }
  }
  return fading > plain;
}

/** How much darker a line of ink is at least than what it surrounds. */
const INK_STEP = 16;

/** In how many widths of a soft edge a line of ink is looked for. */
export const INK_REACH = 5;

/** What is between a piece and the backdrop: a line of ink, nothing, or the rest of the figure all around. */
export type Border = "ink" | "none" | "figure";

/** `marks` has 2 for the piece's pixels. */
export function borderOf(
  { width, data }: Raster,
  { pixels, marks }: { pixels: Int32Array; marks: Uint8Array },
  isBackdrop: Uint8Array,
  reach: number,
): Border {
  let light = 0;
  for (const pixel of pixels) light += brightness(data, pixel) / pixels.length;
  let [bare, inked] = [0, 0];
  for (const pixel of pixels) {
    for (const step of [1, -1, width, -width]) {
      let darkest = 255;
      for (let n = 1, beyond = pixel + step; n <= reach && marks[beyond] !== 2; n++, beyond += step) {
        if (isBackdrop[beyond] === 1) {
          if (darkest < light - INK_STEP) inked++;
          else bare++;
          break;
        }
        darkest = Math.min(darkest, brightness(data, beyond));
      }
    }
  }
  if (bare + inked === 0) return "figure";
  return inked > 2 * bare ? "ink" : "none";
}
