import { hsv, hue, hueGap, luma, type Rgb } from "../../../shared/pictures/colours.ts";
import { type Raster, spread } from "../../../shared/pictures/raster.ts";
import { edgeBand, edgeWidth } from "./edges.ts";
import { FIGURE, type Owners } from "./owners.ts";

/** The most that half of a patch may cover just inside its edge for it to be a glow that fades out. More is paint. */
const GLOW_RAMP = 0.45;

/** How far in it is measured, at least, and in widths of a painted edge. */
const GLOW_DEPTH = 6;
const GLOW_EDGES = 3;

/** Fewer pixels are a crack. */
const LEAST_GLOW = 20;

/**
 * Many lights look alike over the key: the fainter, the more colourful. The faintest would turn a lamp's amber to lemon, so a
 * colourful light counts as up to this much denser, and paler. White has no such choice.
 */
const PALER = 0.2;

/** Less colourful light is white. */
const WHITISH = 0.08;

/** A glow's colour is read from every so many of its pixels. */
const SAMPLE = 16;

type Glows = {
  /** The picture on its backdrop. */
  source: Raster;
  /** The cut-out, which is cleaned in place. */
  out: Raster;
  /** 1 for the backdrop. */
  background: Uint8Array;
  key: Rgb;
  owners: Owners;
  /** For `spread`, as long as the picture. */
  queue: Int32Array;
};

/**
 * Soft light painted over the key, such as a lamp's halo, becomes light that one can see through. Gives a mask of it, or
 * nothing when there is none.
 */
export function unmixGlows({ source, out, background, key, owners, queue }: Glows): Uint8Array | undefined {
  const { width, height, data } = source;
  const { pure, levels } = pureKey(key);
  const opposite = (hue(...key) + 180) % 360; // green, on magenta
  const deepest = Math.max(GLOW_DEPTH, GLOW_EDGES * edgeWidth(source));
  const edge = edgeBand(width, height, background, background, 1);
  let depth: Uint8Array | undefined; // the same further in, which few figures need
  const seen = new Uint8Array(width * height);
  let glows: Uint8Array | undefined;
  for (const isOpposite of [false, true]) {
    const opacityOf = glowReader(data, levels, pure, { opposite, isOpposite });
    const accept = (pixel: number) => {
      if (seen[pixel] === 1 || background[pixel] === 1 || owners[pixel]! >= FIGURE || opacityOf(pixel) === 0)
        return false;
      seen[pixel] = 1;
      return true;
    };
    for (let start = 0; start < edge.length; start++) {
      if (edge[start] !== 1 || !accept(start)) continue;
      queue[0] = start;
      const patch = queue.subarray(0, spread(source, queue, 1, accept));
      if (patch.length < LEAST_GLOW || !isTinted(out, patch, pure)) continue;
      depth ??= edgeBand(width, height, background, background, deepest);
      if (!fadesOut(patch, depth, opacityOf)) continue;
      const glow = { source, out, key, pure, levels, owners, seen, queue, patch, opacityOf, isOpposite };
      const all = unmixGlow(glow);
      if (!all) continue;
      glows ??= new Uint8Array(width * height);
      for (const pixel of all) glows[pixel] = 1;
    }
  }
  return glows;
}

/** Whether it is a glow that fades into the key, and not the soft edge of paint. */
function fadesOut(patch: Int32Array, depth: Uint8Array, opacityOf: (pixel: number) => number): boolean {
  let [inner, faint] = [0, 0];
  for (const pixel of patch) {
    if (depth[pixel]! < 2) continue;
    inner++;
    if (opacityOf(pixel) <= GLOW_RAMP) faint++;
  }
  return faint > inner / 2;
}

type Glow = Omit<Glows, "background"> & {
  pure: Rgb;
  levels: Levels;
  seen: Uint8Array;
  /** Where the glow reads well. These are the queue's first pixels. */
  patch: Int32Array;
  opacityOf: (pixel: number) => number;
  /** Whether its light has the key's complement. */
  isOpposite: boolean;
};

/** Takes the key out of a glow and gives all its pixels, or null when it turns out to be paint. */
function unmixGlow(glow: Glow): Int32Array | null {
  const { source, out, key, pure, levels, owners, seen, queue, patch, opacityOf, isOpposite } = glow;
  const { data } = source;
  const lightAt = (pixel: number, c: number, opacity: number) =>
    lightOf(levels[c]![data[pixel * 4 + c]!]!, pure[c]!, opacity);
  const colour: [number, number, number] = [0, 0, 0];
  for (let n = 0; n < patch.length; n += SAMPLE) {
    for (let c = 0; c < 3; c++) colour[c]! += lightAt(patch[n]!, c, opacityOf(patch[n]!));
  }
  const { s } = hsv(...colour);
  const denser = s > WHITISH ? 1 + PALER * s : 1;
  const bytesOf = (pixel: number) => out.data.subarray(pixel * 4, pixel * 4 + 4);
  const before = isOpposite ? new Uint8Array(patch.length * 4) : null;
  if (before) patch.forEach((pixel, n) => void before.set(bytesOf(pixel), n * 4));
  const light = [0, 0, 0];
  for (const pixel of patch) {
    const opacity = Math.min(1, opacityOf(pixel) * denser);
    const at = pixel * 4;
    for (let c = 0; c < 3; c++) {
      const own = lightAt(pixel, c, opacity);
      out.data[at + c] = own;
      light[c]! += own / patch.length;
    }
    out.data[at + 3] = Math.round(data[at + 3]! * opacity);
  }

  // It goes on where it is so faint that it passed for the backdrop, and so strong that it passed for paint.
  const shareOf = lightReader(data, key, light);
  const end = spread(source, queue, patch.length, (pixel) => {
    if (seen[pixel] === 1 || owners[pixel]! >= FIGURE) return false;
    const share = shareOf(pixel);
    if (share < FAINTEST || share > SOLID_LIGHT) return false;
    seen[pixel] = 1;
    return true;
  });
  const all = queue.subarray(0, end);
  if (before && isEven(all, shareOf)) {
    patch.forEach((pixel, n) => void bytesOf(pixel).set(before.subarray(n * 4, n * 4 + 4)));
    return null;
  }
  for (const pixel of all.subarray(patch.length)) {
    const share = shareOf(pixel);
    const shown = share > READABLE ? share : (READABLE * (share - FAINTEST)) / (READABLE - FAINTEST);
    const at = pixel * 4;
    for (let c = 0; c < 3; c++) out.data[at + c] = Math.round(light[c]!);
    out.data[at + 3] = Math.round(data[at + 3]! * shown);
  }
  return all;
}

type Levels = readonly Uint8ClampedArray[];

/**
 * The key that was meant, and what each value of a channel would be on it. Drawn keys are a little off, and white light over
 * them would pass for green. The grounds of uploads may have any colour, and are taken as they are.
 */
function pureKey(key: Rgb): { pure: Rgb; levels: Levels } {
  const isNearPure = key.every((channel) => channel > 205 || channel < 50);
  const reach = isNearPure ? 50 : 25;
  const pure = key.map((channel) => (channel > 255 - reach ? 255 : channel < reach ? 0 : channel)) as unknown as Rgb;
  const levels = key.map((from, c) =>
    Uint8ClampedArray.from({ length: 256 }, (_, value) => {
      if (!isNearPure) return value;
      return pure[c] === 255 ? (value * 255) / from : ((value - from) * 255) / (255 - from);
    }),
  );
  return { pure, levels };
}

/** From how much of the key's colour on a pixel looks tinted, how opaque it must be for that, and in how much of a patch. */
const LEAST_CAST = 40;
const FAINT = 16;
const LEAST_TINTED = 0.05;

/**
 * Whether the key still shows in a patch whose edge was cleaned. The edge of anything warm, a face or a golden ring, reads as
 * a yellow glow too, and the whole figure would become one; but there the figure's own colour was found.
 */
function isTinted({ data }: Raster, patch: Int32Array, key: Rgb): boolean {
  let tinted = 0;
  for (const pixel of patch) {
    const at = pixel * 4;
    let [bright, dark] = [255, 0];
    for (let c = 0; c < 3; c++) {
      if (key[c] === 255) bright = Math.min(bright, data[at + c]!);
      else dark = Math.max(dark, data[at + c]!);
    }
    if (data[at + 3]! >= FAINT && bright - dark > LEAST_CAST) tinted++;
  }
  return tinted >= LEAST_TINTED * patch.length;
}

/** The channel of a light that was laid over the key. */
function lightOf(value: number, key: number, opacity: number): number {
  return Math.min(255, Math.max(0, Math.round(key + (value - key) / opacity)));
}

/**
 * Gives the least opacity at which some light laid over the key looks like a pixel, or 0 when none does. Light in the key's
 * complement, such as green on magenta, is read by itself: grey paint that blends into the key looks like it, too.
 */
function glowReader(
  data: Uint8Array,
  levels: Levels,
  key: Rgb,
  { opposite, isOpposite }: { opposite: number; isOpposite: boolean },
): (pixel: number) => number {
  const densest = isOpposite ? GLOW_RAMP : 0.85;
  const needed = (value: number, channel: number) =>
    value > channel ? (value - channel) / Math.max(1, 255 - channel) : (channel - value) / Math.max(1, channel);
  return (pixel) => {
    const at = pixel * 4;
    const [r, g, b] = [levels[0]![data[at]!]!, levels[1]![data[at + 1]!]!, levels[2]![data[at + 2]!]!];
    const hasKey = (key[0] === 255 && r >= 225) || (key[1] === 255 && g >= 225) || (key[2] === 255 && b >= 225);
    if (!hasKey && !isOpposite) return 0;
    const opacity = Math.max(needed(r, key[0]), needed(g, key[1]), needed(b, key[2]));
    if (opacity < 0.06 || opacity > densest) return 0;
    const [red, green, blue] = [lightOf(r, key[0], opacity), lightOf(g, key[1], opacity), lightOf(b, key[2], opacity)];
    const brightness = luma(red, green, blue);
    if (brightness < 150 || brightness < luma(r, g, b) + 30) return 0;
    const { h, s } = hsv(red, green, blue);
    return (s > WHITISH && hueGap(h, opposite) < 50) === isOpposite ? opacity : 0;
  };
}

/** Fainter than this a glow can't be told from the backdrop's unevenness. */
const FAINTEST = 0.05;

/** From here on a glow reads well. Below, it fades out to nothing at `FAINTEST`. */
const READABLE = 0.13;

/** What covers more is a light thing, with a colour of its own. */
const SOLID_LIGHT = 0.97;

/** Gives how much of a light there is in a pixel; 0 when it is something else. */
function lightReader(data: Uint8Array, key: Rgb, light: readonly number[]): (pixel: number) => number {
  const [red, green, blue] = [light[0]! - key[0], light[1]! - key[1], light[2]! - key[2]];
  const length = red * red + green * green + blue * blue;
  return (pixel) => {
    const at = pixel * 4;
    const [r, g, b] = [data[at]! - key[0], data[at + 1]! - key[1], data[at + 2]! - key[2]];
    const share = (r * red + g * green + b * blue) / length;
    const off = (r - share * red) ** 2 + (g - share * green) ** 2 + (b - share * blue) ** 2;
    return off > 400 ? 0 : Math.min(1, share);
  };
}

/** How much of a glow may be equally strong, but for its faint end. A grey staff is so all over. */
const MOST_EVEN = 0.35;
const FAINT_END = 0.2;
const STEPS = 20;

function isEven(pixels: Int32Array, shareOf: (pixel: number) => number): boolean {
  const counts = new Uint32Array(STEPS + 1);
  let total = 0;
  for (const pixel of pixels) {
    const share = shareOf(pixel);
    if (share < FAINT_END) continue;
    counts[Math.round(STEPS * share)]!++;
    total++;
  }
  return Math.max(...counts) > MOST_EVEN * total;
}
