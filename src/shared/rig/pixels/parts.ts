/** A rig's parts as pixel art: each at its size in game px, in few colours, once for all its poses. */
import type { Rig } from "../../design/records/rig.ts";
import {
  applyPalette,
  colourDistance,
  colourKey,
  hexRgb,
  luma,
  nearestColour,
  type Palette,
  type Rgb,
} from "../../pictures/colours.ts";
import { blank, type Raster, SOLID } from "../../pictures/raster.ts";
import { partWidth } from "../limbs.ts";
import { inkDownsampleInto } from "./ink.ts";

export type PixelPart = {
  art: Raster;
  /** Eight times as large, its edges smoothed: turned parts take their pixels from it. */
  big: Raster;
};

/** A colour stays when it covers this much of the picture. */
const SHADE_SHARE = 0.04;
/** A rarer one becomes the nearest that stays, unless it is further off. */
const SHADE_NEAR = 9000;
/** A single pixel that differs by less from what surrounds it is a speck. */
const SPECKLE = 48;

/** By part. Pictures come by the name of the part that they were drawn for; a part without one is left out. */
export function pixelParts(
  rig: Pick<Rig, "parts" | "plan">,
  images: ReadonlyMap<string, Raster>,
  palette: Palette,
): Map<string, PixelPart> {
  const made = new Map<string, PixelPart>();
  const parts = new Map<string, PixelPart>();
  for (const part of rig.parts) {
    const source = part.of ?? part.name;
    const image = images.get(source);
    if (!image) continue;
    const w = Math.max(1, Math.round(partWidth(rig, part)));
    const h = Math.max(1, Math.round(part.height));
    const key = `${source}:${w}x${h}:${part.tint ?? ""}`;
    const pixelPart = made.get(key) ?? prepared(image, w, h, palette, part.tint);
    made.set(key, pixelPart);
    parts.set(part.name, pixelPart);
  }
  return parts;
}

function prepared(image: Raster, w: number, h: number, palette: Palette, colour: string | undefined): PixelPart {
  const art = blank(w, h);
  inkDownsampleInto(image, art);
  applyPalette(art, palette);
  fewerShades(art);
  despeckle(art);
  if (colour !== undefined) tint(art, hexRgb(colour), palette);
  return { art, big: scale2x(scale2x(scale2x(art))) };
}

/** Folds rare colours into near common ones, in place. */
export function fewerShades({ data }: Raster): void {
  const counts = new Map<number, number>();
  let solid = 0;
  for (let i = 0; i < data.length; i += 4) {
    if (data[i + 3]! < SOLID) continue;
    const key = colourKey(data, i);
    counts.set(key, (counts.get(key) ?? 0) + 1);
    solid++;
  }
  const least = Math.max(2, solid * SHADE_SHARE);
  const kept = [...counts].filter(([, count]) => count >= least).map(([key]) => rgbOf(key));
  if (kept.length === 0) return;
  const instead = new Map<number, Rgb>();
  for (const [key, count] of counts) {
    if (count >= least) continue;
    const colour = rgbOf(key);
    const nearest = nearestColour(kept, colour);
    if (colourDistance(colour, nearest) < SHADE_NEAR) instead.set(key, nearest);
  }
  for (let i = 0; i < data.length; i += 4) {
    const colour = data[i + 3]! >= SOLID && instead.get(colourKey(data, i));
    if (colour) data.set(colour, i);
  }
}

function rgbOf(key: number): Rgb {
  return [key >> 16, (key >> 8) & 255, key & 255];
}

/** Recolours single pixels that differ a little from all around them, in place. */
export function despeckle({ width, height, data }: Raster): void {
  const changes: [at: number, key: number][] = [];
  for (let y = 1; y < height - 1; y++) {
    for (let x = 1; x < width - 1; x++) {
      const at = (y * width + x) * 4;
      const around = [at - 4, at + 4, at - width * 4, at + width * 4];
      if ([at, ...around].some((one) => data[one + 3]! < SOLID)) continue;
      const own = colourKey(data, at);
      const keys = around.map((one) => colourKey(data, one));
      if (keys.includes(own)) continue;
      const common = keys.find((key) => keys.filter((one) => one === key).length >= 3);
      if (common === undefined) continue;
      if (Math.abs(luma(...rgbOf(own)) - luma(...rgbOf(common))) < SPECKLE) changes.push([at, common]);
    }
  }
  for (const [at, key] of changes) data.set(rgbOf(key), at);
}

/** Multiplies every colour, in place, and snaps it to the palette. */
function tint(raster: Raster, by: Rgb, palette: Palette): void {
  const { data } = raster;
  for (let i = 0; i < data.length; i += 4) {
    if (data[i + 3] === 0) continue;
    for (let c = 0; c < 3; c++) data[i + c] = Math.round((data[i + c]! * by[c]!) / 255);
  }
  applyPalette(raster, palette);
}

const CLEAR = -1;

/** Twice as large, corners cut where three sides agree. Clear counts as a colour, so outer corners are rounded too. */
export function scale2x(raster: Raster): Raster {
  const { width, height, data } = raster;
  const out = blank(width * 2, height * 2);
  const keyAt = (x: number, y: number) => {
    const at = (y * width + x) * 4;
    const inside = x >= 0 && y >= 0 && x < width && y < height;
    return inside && data[at + 3]! >= SOLID ? colourKey(data, at) : CLEAR;
  };
  const put = (x: number, y: number, key: number) => {
    if (key !== CLEAR) out.data.set([...rgbOf(key), 255], (y * out.width + x) * 4);
  };
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const p = keyAt(x, y);
      const [a, b, c, d] = [keyAt(x, y - 1), keyAt(x + 1, y), keyAt(x - 1, y), keyAt(x, y + 1)];
      put(2 * x, 2 * y, c === a && c !== d && a !== b ? a : p);
      put(2 * x + 1, 2 * y, a === b && a !== c && b !== d ? b : p);
      put(2 * x, 2 * y + 1, d === c && d !== b && c !== a ? c : p);
      put(2 * x + 1, 2 * y + 1, b === d && b !== a && d !== c ? d : p);
    }
  }
  return out;
}
