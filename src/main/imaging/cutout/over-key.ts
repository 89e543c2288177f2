import type { Rgb } from "../../../shared/pictures/colours.ts";
import type { Raster } from "../../../shared/pictures/raster.ts";
import { FIGURE, type Owners } from "./owners.ts";

/** Fainter than this a glow can't be told from the backdrop's unevenness. */
export const FAINTEST = 0.05;

/** By how much light differs at most from one pixel to the next. */
export const LARGEST_STEP = 0.06;

/** Fewer pixels are a crack or uneven paint. Counted in squares of the margin. */
export const LEAST_GLOW = 12;

/** What a glow is like as a whole is read from every so many of its pixels. */
export const SAMPLE = 16;

/** From how much of the key's colour on a pixel looks tinted, how opaque it must be for that, and in how much of a patch. */
const LEAST_CAST = 40;
const FAINT = 16;
const LEAST_TINTED = 0.05;

/** Whether the key still shows in a patch whose edge was cleaned. Where that found the figure's own colour, it is done. */
export function isTinted({ data }: Raster, patch: Int32Array, key: Rgb, owners: Owners): boolean {
  let tinted = 0;
  for (let n = 0; n < patch.length; n += SAMPLE) {
    if (owners[patch[n]!]! >= FIGURE) continue; // purple by itself
    const at = patch[n]! * 4;
    let [bright, dark] = [255, 0];
    for (let c = 0; c < 3; c++) {
      if (key[c] === 255) bright = Math.min(bright, data[at + c]!);
      else dark = Math.max(dark, data[at + c]!);
    }
    if (data[at + 3]! >= FAINT && bright - dark > LEAST_CAST) tinted++;
  }
  return tinted * SAMPLE >= LEAST_TINTED * patch.length;
}

export type KeyReader = {
  /** The key that was meant. */
  pure: Rgb;
  /** The least opacity at which some light laid over the key looks like a pixel. */
  opacityOf: (pixel: number) => number;
  /** A channel of that light, when it is so opaque. */
  lightAt: (pixel: number, c: number, opacity: number) => number;
};

/** The least that a light is taken to cover. */
const LEAST_COVER = 0.01;

/**
 * Reads what was laid over a key. Drawn keys are a little off, and white light over them would pass for green. The grounds of
 * uploads may have any colour, and are taken as they are.
 */
export function keyReader(data: Uint8Array, key: Rgb): KeyReader {
  const isNearPure = key.every((channel) => channel > 205 || channel < 50);
  const reach = isNearPure ? 50 : 25;
  const pure = key.map((channel) => (channel > 255 - reach ? 255 : channel < reach ? 0 : channel)) as unknown as Rgb;
  /** What each value of a channel would be on the pure key. */
  const levels = key.map((from, c) =>
    Uint8ClampedArray.from({ length: 256 }, (_, value) => {
      if (!isNearPure) return value;
      return pure[c] === 255 ? (value * 255) / from : ((value - from) * 255) / (255 - from);
    }),
  );
  const needed = levels.map((own, c) =>
    Float32Array.from(own, (value) => {
      const channel = pure[c]!;
      return value > channel ? (value - channel) / (255 - channel) : (channel - value) / Math.max(1, channel);
    }),
  );
  const [red, green, blue] = needed as [Float32Array, Float32Array, Float32Array];
  return {
    pure,
    opacityOf: (pixel) =>
      Math.max(LEAST_COVER, red[data[pixel * 4]!]!, green[data[pixel * 4 + 1]!]!, blue[data[pixel * 4 + 2]!]!),
    lightAt: (pixel, c, opacity) => {
      const value = pure[c]! + (levels[c]![data[pixel * 4 + c]!]! - pure[c]!) / opacity;
      return Math.min(255, Math.max(0, Math.round(value)));
    },
  };
}
