import { round4 } from "../../../shared/numbers.ts";
import { hsv, hueGap } from "../../../shared/pictures/colours.ts";
import { type Box, bounds, copyOf, type Point, type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import type { PartMeasure } from "../../../shared/rig/bodies/fit-measures.ts";

/** How deep the end of a part is, as a share of what is drawn of it. */
const END = 0.12;

/** Where a leg is neither hip nor foot, as shares of what is drawn of it. */
const SHIN = [0.2, 0.5] as const;
/** A foot sticks out by more than this share of the leg's width, and begins where it sticks out by this share of that. */
const FOOT = 0.25;
/** How far above its foot a leg turns, as a share of it: what turns with the shin would be bent off the foot. */
const ABOVE_FOOT = 0.03;

/** What is drawn in a part's picture, and where it meets each side, so that a rig knows where the part's joints are. */
export function measurePart(picture: Raster, above = 24): PartMeasure {
  const { width, height, data } = picture;
  const aspect = width / Math.max(1, height);
  const box = bounds(picture, above);
  if (!box) return { aspect, box: { x0: 0, y0: 0, x1: 1, y1: 1 } };
  const { x, y, w, h } = box;
  const ankle = ankleOf(picture, box, above);
  const [deep, wide] = [Math.max(1, Math.round(END * h)), Math.max(1, Math.round(END * w))];
  const middleOf = (left: number, top: number, columns: number, rows: number): Point => {
    let [sumX, sumY, count] = [0, 0, 0];
    for (let row = top; row < top + rows; row++) {
      for (let column = left; column < left + columns; column++) {
        if (data[(row * width + column) * 4 + 3]! <= above) continue;
        sumX += column + 0.5;
        sumY += row + 0.5;
        count++;
      }
    }
    return { x: round4(sumX / count / width), y: round4(sumY / count / height) };
  };
  return {
    aspect,
    box: { x0: round4(x / width), y0: round4(y / height), x1: round4((x + w) / width), y1: round4((y + h) / height) },
    ends: {
      top: middleOf(x, y, w, deep),
      bottom: middleOf(x, y + h - deep, w, deep),
      left: middleOf(x, y, wide, h),
      right: middleOf(x + w - wide, y, wide, h),
    },
    ...(ankle !== undefined && { ankle: round4(ankle / height) }),
  };
}

/** Where a part turns that sticks out to a side at its end, as a leg's foot does. */
function ankleOf({ width, data }: Raster, { x, y, w, h }: Box, clear: number): number | undefined {
  const isDrawn = (column: number, row: number) => data[(row * width + column) * 4 + 3]! > clear;
  const edges = Array.from({ length: h }, (_, i) => {
    let [left, right] = [x, x + w - 1];
    while (left < right && !isDrawn(left, y + i)) left++;
    while (right > left && !isDrawn(right, y + i)) right--;
    return { left, right };
  });
  const lower = Math.ceil(SHIN[1] * h);
  const shin = edges.slice(Math.floor(SHIN[0] * h), lower);
  const [left, right] = [middle(shin.map((edge) => edge.left)), middle(shin.map((edge) => edge.right))];
  const out = edges.map((edge) => Math.max(left - edge.left, edge.right - right));
  const most = Math.max(...out.slice(lower));
  if (lower >= h || most <= FOOT * (right - left + 1)) return undefined;
  const toe = out.lastIndexOf(most);
  const above = out.findLastIndex((far, row) => row < toe && far <= FOOT * most);
  return y + Math.max(above + 1, lower) - ABOVE_FOOT * h;
}

/** One of a picture's dominant hues, with the typical saturation and brightness of its colours. */
export type HuePeak = { hue: number; s: number; v: number; weight: number };

type Hsv = { h: number; s: number; v: number };

const BIN = 10;
const BINS = 360 / BIN;

/** Fewer coloured pixels say nothing. */
const LEAST_COLOURED = 20;

/** A hue that covers less is no main one. */
const LEAST_WEIGHT = 0.08;

/** The dominant hues of a picture, the heaviest first. Greys and what is nearly black have none. */
export function mainHues(picture: Raster): HuePeak[] {
  return peaksOf(colouredPixels(picture));
}

function colouredPixels({ data }: Raster): Hsv[] {
  const pixels: Hsv[] = [];
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3]! < SOLID) continue;
    const pixel = hsv(data[at]!, data[at + 1]!, data[at + 2]!);
    if (pixel.s >= 0.22 && pixel.v >= 0.15) pixels.push(pixel);
  }
  return pixels;
}

function peaksOf(pixels: readonly Hsv[]): HuePeak[] {
  if (pixels.length < LEAST_COLOURED) return [];
  const counts = new Float64Array(BINS);
  for (const { h } of pixels) counts[Math.floor(h / BIN)]!++;
  const peaks: HuePeak[] = [];
  counts.forEach((count, bin) => {
    const [before, after] = [counts[(bin + BINS - 1) % BINS]!, counts[(bin + 1) % BINS]!];
    const weight = (before + count + after) / pixels.length;
    if (count === 0 || count < before || count < after || weight < LEAST_WEIGHT) return;
    const hue = BIN * bin + BIN / 2;
    const near = pixels.filter(({ h }) => hueGap(h, hue) <= 20);
    peaks.push({ hue, s: middle(near.map(({ s }) => s)), v: middle(near.map(({ v }) => v)), weight });
  });
  return peaks.sort((a, b) => b.weight - a.weight);
}

function middle(values: number[]): number {
  return Float64Array.from(values).sort()[values.length >> 1]!;
}

/** A part in a colour that the character's picture has at least this much of, and this near, is in the right colour. */
const OWN_SHARE = 0.01;
const OWN_REACH = 15;

/**
 * A part in the colours of the character's picture, when it was drawn in others: its main colour is turned to the nearest
 * one there, and what has another hue, such as its outline, stays. Gives by how many degrees it was turned.
 */
export function matchColours(part: Raster, reference: Raster, tolerance = 18): { raster: Raster; shifted: number } {
  const pixels = colouredPixels(reference);
  const [own] = mainHues(part);
  const nearest =
    own &&
    peaksOf(pixels).reduce<HuePeak | null>(
      (best, peak) => (best && hueGap(best.hue, own.hue) <= hueGap(peak.hue, own.hue) ? best : peak),
      null,
    );
  if (!own || !nearest || hueGap(nearest.hue, own.hue) <= tolerance) return { raster: part, shifted: 0 };
  // A red bag is right on a hero in blue, though it is too small for a main colour of his.
  const alike = pixels.filter(({ h }) => hueGap(h, own.hue) <= OWN_REACH).length;
  if (alike >= OWN_SHARE * pixels.length) return { raster: part, shifted: 0 };

  let turn = nearest.hue - own.hue;
  if (turn > 180) turn -= 360;
  else if (turn < -180) turn += 360;
  const factor = (to: number, from: number) => Math.min(1.8, Math.max(0.55, to / from));
  const [richer, brighter] = [factor(nearest.s, own.s), factor(nearest.v, own.v)];
  const raster = copyOf(part);
  const { data } = raster;
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3] === 0) continue;
    const { h, s, v } = hsv(data[at]!, data[at + 1]!, data[at + 2]!);
    if (s < 0.12 || hueGap(h, own.hue) > 45) continue;
    data.set(hsvToRgb((h + turn + 360) % 360, Math.min(1, s * richer), Math.min(1, v * brighter)), at);
  }
  return { raster, shifted: Math.round(turn) };
}

function hsvToRgb(h: number, s: number, v: number): [number, number, number] {
  const channel = (n: number) => {
    const sector = (n + h / 60) % 6;
    return Math.round(255 * (v - v * s * Math.max(0, Math.min(sector, 4 - sector, 1))));
  };
  return [channel(5), channel(3), channel(1)];
}
