import { type Raster, SOLID } from "./raster.ts";

export type Rgb = readonly [red: number, green: number, blue: number];

/** The colours that a picture is reduced to. */
export type Palette = readonly Rgb[];

/** Reads "#rrggbb". What follows, such as an alpha, is ignored. */
export function hexRgb(text: string): Rgb {
  const digits = /^\s*#?([0-9a-f]{6})/i.exec(text)?.[1];
  if (digits === undefined) throw new Error(`invalid colour ${text}`);
  const value = Number.parseInt(digits, 16);
  return [value >> 16, (value >> 8) & 255, value & 255];
}

/** The hue in degrees, from 0 up to 360. Greys have 0. */
export function hue(red: number, green: number, blue: number): number {
  const max = Math.max(red, green, blue);
  const span = max - Math.min(red, green, blue);
  if (span === 0) return 0;
  let sector: number;
  if (max === red) sector = (green - blue) / span;
  else if (max === green) sector = (blue - red) / span + 2;
  else sector = (red - green) / span + 4;
  const turned = sector * 60 + 360;
  return turned >= 360 ? turned - 360 : turned; // a remainder is slow, and pictures have many pixels
}

/** The angle between two hues, from 0 to 180 degrees. */
export function hueGap(a: number, b: number): number {
  const gap = Math.abs(a - b);
  return Math.min(gap, 360 - gap);
}

export function hsv(red: number, green: number, blue: number): { h: number; s: number; v: number } {
  const max = Math.max(red, green, blue);
  const min = Math.min(red, green, blue);
  return { h: hue(red, green, blue), s: max === 0 ? 0 : (max - min) / max, v: max / 255 };
}

/** How bright a colour looks, from 0 to 255. */
export function luma(red: number, green: number, blue: number): number {
  return 0.299 * red + 0.587 * green + 0.114 * blue;
}

/** The median of each channel over some pixels, of an even number the upper one; null when there are none. */
export function medianOf(data: Uint8Array, pixels: ArrayLike<number>): Rgb | null {
  if (pixels.length === 0) return null;
  const middle = (channel: number) =>
    Uint8Array.from(pixels, (pixel) => data[pixel * 4 + channel]!).sort()[pixels.length >> 1]!;
  return [middle(0), middle(1), middle(2)];
}

/** The squared distance of two colours as the eye weighs it. */
export function colourDistance(a: Rgb, b: Rgb): number {
  return weighted(a[0], a[1], a[2], b);
}

function weighted(red: number, green: number, blue: number, to: Rgb): number {
  const mean = (red + to[0]) / 2;
  const dr = red - to[0];
  const dg = green - to[1];
  const db = blue - to[2];
  return (2 + mean / 256) * dr * dr + 4 * dg * dg + (2 + (255 - mean) / 256) * db * db;
}

/** The palette's place of the colour nearest to this one; the first of several as near. */
export function nearestIndex(palette: Palette, red: number, green: number, blue: number): number {
  let best = 0;
  let least = Number.POSITIVE_INFINITY;
  for (let i = 0; i < palette.length; i++) {
    const distance = weighted(red, green, blue, palette[i]!);
    if (distance < least) {
      least = distance;
      best = i;
    }
  }
  return best;
}

/** The palette must not be empty. */
export function nearestColour(palette: Palette, [red, green, blue]: Rgb): Rgb {
  return palette[nearestIndex(palette, red, green, blue)]!;
}

/** Snaps every pixel that shows at all to its nearest colour, in place. An empty palette changes nothing. */
export function applyPalette({ data }: Raster, palette: Palette): void {
  if (palette.length === 0) return;
  const known = new Map<number, Rgb>();
  for (let i = 0; i < data.length; i += 4) {
    if (data[i + 3] === 0) continue;
    const key = colourKey(data, i);
    let colour = known.get(key);
    if (!colour) {
      colour = palette[nearestIndex(palette, data[i]!, data[i + 1]!, data[i + 2]!)]!;
      known.set(key, colour);
    }
    data.set(colour, i);
  }
}

/** A pixel's colour as one number, red in its highest byte. `at` is the index of the pixel's first byte. */
export function colourKey(data: Uint8Array, at: number): number {
  return (data[at]! << 16) | (data[at + 1]! << 8) | data[at + 2]!;
}

/** The colours of a picture's solid pixels, the most frequent first; null when there are more than `max`. */
export function coloursOf({ data }: Raster, max = 256): Palette | null {
  const counts = new Map<number, number>();
  for (let i = 0; i < data.length; i += 4) {
    if (data[i + 3]! < SOLID) continue;
    const key = colourKey(data, i);
    counts.set(key, (counts.get(key) ?? 0) + 1);
    if (counts.size > max) return null;
  }
  return [...counts]
    .sort(([keyA, countA], [keyB, countB]) => countB - countA || keyA - keyB)
    .map(([key]) => [key >> 16, (key >> 8) & 255, key & 255]);
}
