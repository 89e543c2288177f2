import { clamp } from "../../../shared/numbers.ts";
import { type Raster, SOLID } from "../../../shared/pictures/raster.ts";

/** A figure's outline, coarse enough to compare many times. */
type Mask = { w: number; h: number; bits: Uint8Array; count: number };

export function maskOf({ width, height, data }: Raster, scale: number): Mask {
  const w = Math.max(1, Math.round(width * scale));
  const h = Math.max(1, Math.round(height * scale));
  const bits = new Uint8Array(w * h);
  let count = 0;
  for (let y = 0; y < h; y++) {
    const row = Math.min(height - 1, Math.floor((y + 0.5) / scale)) * width;
    for (let x = 0; x < w; x++) {
      const column = Math.min(width - 1, Math.floor((x + 0.5) / scale));
      if (data[(row + column) * 4 + 3]! < SOLID) continue;
      bits[y * w + x] = 1;
      count++;
    }
  }
  return { w, h, bits, count };
}

/** How well two outlines cover each other, from 0 to 1. */
export type Shift = { dx: number; iou: number };

/**
 * How far to move the first outline to the side so that it covers the second best, both standing on one line. The moves up
 * to the range beside the centre are tried.
 */
export function bestShift(a: Mask, b: Mask, range: number, centre = Math.round((b.w - a.w) / 2)): Shift {
  const down = b.h - a.h;
  let best: Shift = { dx: centre, iou: -1 };
  for (let dx = centre - range; dx <= centre + range; dx++) {
    let shared = 0;
    const [from, to] = [Math.max(0, -dx), Math.min(a.w, b.w - dx)];
    for (let y = Math.max(0, -down); y < Math.min(a.h, b.h - down); y++) {
      const [own, other] = [y * a.w, (y + down) * b.w + dx];
      for (let x = from; x < to; x++) shared += a.bits[own + x]! & b.bits[other + x]!;
    }
    const either = a.count + b.count - shared;
    const iou = either === 0 ? 1 : shared / either;
    if (iou > best.iou) best = { dx, iou };
  }
  return best;
}

/** The height of the outlines that sizes and places are found with. */
const FINE = 96;

function fineScale({ height }: Raster): number {
  return Math.min(1, FINE / height);
}

/** How much larger or smaller a frame should be to match its reference; 1 when that gains little. */
export function matchScale(frame: Raster, reference: Raster): number {
  const scale = fineScale(reference);
  const target = maskOf(reference, scale);
  const range = Math.round(0.2 * target.w);
  const overlap = (factor: number) => bestShift(maskOf(frame, scale * factor), target, range).iou;
  const plain = overlap(1);
  let [best, bestFit] = [1, plain];
  const tryFactor = (factor: number) => {
    const own = overlap(factor);
    if (own > bestFit) [best, bestFit] = [factor, own];
  };
  for (let i = 0; i <= 11; i++) tryFactor(0.85 + 0.03 * i);
  const coarse = best;
  for (let j = -2; j <= 2; j++) tryFactor(coarse + 0.01 * j);
  return bestFit - plain > 0.02 ? best : 1;
}

/**
 * How far to move a frame to the side so that its body stands where the reference's does. Found on coarse outlines, then
 * once more pixel by pixel: a step of the coarse ones is several pixels of a large sprite, and the body would jump.
 */
export function bodyShift(frame: Raster, reference: Raster): number {
  const scale = fineScale(reference);
  const target = maskOf(reference, scale);
  const { dx } = bestShift(maskOf(frame, scale), target, Math.round(0.35 * target.w));
  if (scale === 1) return dx;
  const step = Math.ceil(1 / scale);
  return bestShift(maskOf(frame, 1), maskOf(reference, 1), step, Math.round(dx / scale)).dx;
}

/** How much larger a frame should be to hold as much as its reference, which is in another pose. */
export function areaScale(frame: Raster, reference: Raster): number {
  const own = maskOf(frame, 1).count;
  return own === 0 ? 1 : clamp(Math.sqrt(maskOf(reference, 1).count / own), 0.4, 2.5);
}

/** How many pixels a figure stands on. */
export function bottomWidth(picture: Raster): number {
  return solidInRow(picture, picture.height - 1);
}

function solidInRow({ width, data }: Raster, row: number): number {
  let count = 0;
  for (let at = row * width * 4 + 3; at < (row + 1) * width * 4; at += 4) if (data[at]! >= SOLID) count++;
  return count;
}

/**
 * How far below a frame's top its feet stand, given the width of the feet in the neutral pose. A sword's tip may hang
 * deeper, but a runner stands on his toes, which are narrow too.
 */
export function feetLine(frame: Raster, footWidth: number): number {
  for (let row = frame.height - 1; row >= 0; row--) {
    if (solidInRow(frame, row) >= Math.max(1, footWidth / 5)) return row + 1;
  }
  return frame.height;
}
