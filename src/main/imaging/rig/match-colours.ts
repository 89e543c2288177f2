import { clamp, upperMedian } from "../../../shared/numbers.ts";
import { hsv, hueGap } from "../../../shared/pictures/colours.ts";
import { copyOf, type Raster, SOLID } from "../../../shared/pictures/raster.ts";

/** One of a picture's dominant hues, with the typical saturation and brightness of its colours. */
type HuePeak = { hue: number; s: number; v: number; weight: number };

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
    peaks.push({ hue, s: upperMedian(near.map(({ s }) => s)), v: upperMedian(near.map(({ v }) => v)), weight });
  });
  return peaks.sort((a, b) => b.weight - a.weight);
}

/** A part in a colour that the character's picture has at least this much of, and this near, is in the right colour. */
const OWN_SHARE = 0.01;
const OWN_REACH = 15;

/** A main hue that is this near to one of the character's is right. */
const SAME_HUE = 18;

/**
 * A part in the colours of the character's picture, when it was drawn in others: its main colour is turned to the nearest
 * one there, and what has another hue, such as its outline, stays. Gives by how many degrees it was turned.
 */
export function matchColours(
  part: Raster,
  reference: Raster,
  tolerance = SAME_HUE,
): { raster: Raster; shifted: number } {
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
  const factor = (to: number, from: number) => clamp(to / from, 0.55, 1.8);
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
