import type { Raster } from "../../../shared/pictures/raster.ts";
import { edgeWidth } from "./edges.ts";

/** How far from a pixel to each side a sharp edge is nearly over, and how far light still goes on changing. */
const NEAR_BY = 3;
const FURTHER = 12;

/** Colours that are no further apart than this differ by noise. */
const NOISE = 12;

/**
 * Tells whether a picture's colour changes softly at a place, as light and smoke do: not much faster than all around. It
 * compares the two, since a small lamp's light fades as fast as a large figure's soft edge. Outside the picture all is soft.
 */
export function softTeller(picture: Raster): (pixel: number) => boolean {
  const { width, height, data } = picture;
  const near = Math.min(NEAR_BY, Math.max(1, edgeWidth(picture) >> 1));
  const far = Math.min(FURTHER, 6 * near);
  const apart = (a: number, b: number) => {
    const [red, green, blue] = [data[a]! - data[b]!, data[a + 1]! - data[b + 1]!, data[a + 2]! - data[b + 2]!];
    return red * red + green * green + blue * blue;
  };
  /** `before` and `after` are how far the picture goes on, and `step` leads from one pixel's data to the next. */
  const isSharp = (at: number, before: number, after: number, step: number) => {
    const narrow = apart(at - Math.min(near, before) * step, at + Math.min(near, after) * step);
    if (narrow <= NOISE * NOISE) return false;
    const sides = [apart(at - Math.min(far, before) * step, at), apart(at, at + Math.min(far, after) * step)] as const;
    return Math.sqrt(narrow) > NOISE + (Math.sqrt(sides[0]) + Math.sqrt(sides[1])) / 3;
  };
  const known = new Uint8Array(width * height); // 1 for soft, 2 for sharp
  return (pixel) => {
    const before = known[pixel];
    if (before !== 0) return before !== 2;
    const x = pixel % width;
    const y = (pixel - x) / width;
    const sharp = isSharp(pixel * 4, x, width - 1 - x, 4) || isSharp(pixel * 4, y, height - 1 - y, 4 * width);
    known[pixel] = sharp ? 2 : 1;
    return !sharp;
  };
}
