import type { Rgb } from "../../../shared/pictures/colours.ts";
import { type Raster, SOLID } from "../../../shared/pictures/raster.ts";

/** How wide a pixel of pixel art is at most, as a share of the dot's width. */
const WIDEST = 0.4;
/** Less of the dot in a colour can't be told from its unevenness. */
const LEAST_SHARE = 0.16;
/** How far a colour may lie from the line between two others, and still be a blend of them. */
const OFF_LINE = 16;
/** How many places have the other colour at least. Single ones may be the soft edge of something. */
const LEAST_PLACES = 3;

/**
 * The pixels around a marker's dot that hold some of its colour. In pixel art that is the whole of each art pixel that the
 * dot covers a part of: much more than a soft edge. `rings` are the pixels around the dot, from the inside out.
 */
export function mixedWithDot(figure: Raster, rings: readonly number[][], dot: Rgb, side: number): Set<number> {
  const { width, data } = figure;
  const lines = coloursOf(figure, rings.slice(0, side).flat()).map((at) => {
    const [red, green, blue] = [data[at]!, data[at + 1]!, data[at + 2]!];
    const [toRed, toGreen, toBlue] = [dot[0] - red, dot[1] - green, dot[2] - blue];
    return { red, green, blue, toRed, toGreen, toBlue, length: toRed ** 2 + toGreen ** 2 + toBlue ** 2 };
  });
  const isMixed = (pixel: number) => {
    const at = pixel * 4;
    let places = 0;
    for (const { red, green, blue, toRed, toGreen, toBlue, length } of lines) {
      const [r, g, b] = [data[at]! - red, data[at + 1]! - green, data[at + 2]! - blue];
      const along = r * toRed + g * toGreen + b * toBlue;
      if (along <= LEAST_SHARE * length || r * r + g * g + b * b - (along * along) / length >= OFF_LINE ** 2) continue;
      if (++places === LEAST_PLACES) return true;
    }
    return false;
  };
  const mixed = new Set<number>();
  for (const [i, ring] of rings.slice(0, Math.round(WIDEST * side)).entries()) {
    const isReached = (pixel: number) => i === 0 || [-1, 1, -width, width].some((step) => mixed.has(pixel + step));
    const found = ring.filter((pixel) => isReached(pixel) && isMixed(pixel));
    if (found.length === 0) break;
    for (const pixel of found) mixed.add(pixel);
  }
  return mixed;
}

/** Where to look for a figure's own colours: some places all over it, and more of those beside the dot. */
function coloursOf({ width, height, data }: Raster, beside: readonly number[]): number[] {
  const places = beside.filter((_, i) => i % Math.ceil(beside.length / 200) === 0);
  const step = Math.ceil(Math.sqrt((width * height) / 1500));
  for (let y = step >> 1; y < height; y += step) {
    for (let x = step >> 1; x < width; x += step)
      if (data[(y * width + x) * 4 + 3]! >= SOLID) places.push(y * width + x);
  }
  return places.map((pixel) => pixel * 4);
}
