import { hsv, hue, hueGap, luma, type Rgb } from "../../../shared/pictures/colours.ts";
import { type Raster, spread } from "../../../shared/pictures/raster.ts";
import { distance, edgeBand, edgeWidth } from "./edges.ts";
import { FIGURE, MARKER, type Owners } from "./owners.ts";
import { softTeller } from "./soft-places.ts";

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

/** What a pixel is so far, when it isn't 0: found in the patch at hand, light that was taken, or looked at and left. */
const FOUND = 1;
const TAKEN = 2;
const LEFT = 255;

/** How far a glow keeps away from anything sharp until its colour is known, at most. */
const MARGIN = 5;

/** Fewer pixels are a crack or uneven paint. Counted in squares of the margin. */
const LEAST_GLOW = 12;

/**
 * What fades softly into the key, such as a lamp's halo, a fireball or a ghost's hem, becomes light that one can see through.
 * Gives a mask of it, or nothing when there is none. Paint ends sharply, whatever its colour.
 */
export function unmixGlows({ source, out, background, key, owners, queue }: Glows): Uint8Array | undefined {
  const { width, height, data } = source;
  const edge = edgeBand(width, height, background, background, 1);
  const isSoft = softTeller(source);
  const margin = Math.min(MARGIN, edgeWidth(source));
  const down = margin * width;
  const states = new Uint8Array(width * height);
  // With a margin: at some point of the line between a light and grey metal, the two look the same.
  const accept = (pixel: number) => {
    if (states[pixel] !== 0 || background[pixel] === 1 || owners[pixel] === MARKER || !isSoft(pixel)) return false;
    if (!isSoft(pixel - margin) || !isSoft(pixel + margin) || !isSoft(pixel - down) || !isSoft(pixel + down))
      return false;
    states[pixel] = FOUND;
    return true;
  };
  const paints = keyReader(data, key);
  const lights: Light[] = [];
  for (let start = 0; start < edge.length; start++) {
    if (edge[start] !== 1 || !accept(start)) continue;
    queue[0] = start;
    const patch = queue.subarray(0, spread(source, queue, 1, accept));
    const isGlow = patch.length >= LEAST_GLOW * margin * margin && isTinted(out, patch, paints.pure, owners);
    const middle = isGlow ? middleOf({ source, background, key, states, patch, margin }) : null;
    if (!middle) {
      for (const pixel of patch) states[pixel] = LEFT;
      continue;
    }
    const glow = { source, out, background, key, owners, queue, patch, paints, states, edge, margin };
    const colour = takeKeyOut(glow, middle.strength);
    lights.push({ colour, pixels: spreadInwards(glow).slice() });
  }
  const glows = new Uint8Array(width * height);
  for (const light of lights) {
    const all = spreadOutwards({ source, out, background, key, owners, queue, states, edge }, light);
    for (const pixel of all) glows[pixel] = 1;
  }
  const hasGlass = takeGlass({ source, out, background, key, owners, queue }, { paints, states, margin, glows });
  return hasGlass || lights.length > 0 ? glows : undefined;
}

/** How much glass covers at most, as it does where light falls on it, and in most of a patch. Pink paint covers more. */
const DENSEST_GLASS = 0.85;
const CLEAR = 0.35;

/** Takes the key out of what is clear but ends sharply, as bottles and bubbles do. It would turn black without its pink. */
function takeGlass(
  { source, out, background, owners, queue }: Glows,
  { paints, states, margin, glows }: Pick<Glow, "paints" | "states" | "margin"> & { glows: Uint8Array },
): boolean {
  const { width, height } = source;
  const seen = new Uint8Array(width * height);
  const accept = (pixel: number, from = pixel) => {
    if (seen[pixel] === 1 || background[pixel] === 1 || owners[pixel]! >= FIGURE || glows[pixel] === 1) return false;
    if (states[pixel] !== 0 && states[pixel] !== LEFT) return false;
    const opacity = paints.opacityOf(pixel);
    if (opacity < FAINTEST || opacity > DENSEST_GLASS) return false;
    if (Math.abs(opacity - paints.opacityOf(from)) > LARGEST_STEP) return false; // what is in a bottle is another thing
    const [red, green, blue] = [0, 1, 2].map((c) => paints.lightAt(pixel, c, opacity)) as [number, number, number];
    if (luma(red, green, blue) < 150) return false;
    seen[pixel] = 1;
    return true;
  };
  let found = false;
  const take = (start: number) => {
    if (paints.opacityOf(start) > CLEAR || !accept(start)) return;
    queue[0] = start;
    const patch = queue.subarray(0, spread(source, queue, 1, accept));
    if (patch.length < LEAST_GLOW * margin * margin || !isTinted(out, patch, paints.pure, owners)) return;
    // The soft edge of paint is as clear, but narrow.
    const around = [margin, -margin, margin * width, -margin * width];
    const isClear = (pixel: number) =>
      paints.opacityOf(pixel) <= CLEAR && around.every((step) => seen[pixel + step] === 1);
    if (2 * patch.filter(isClear).length < patch.length) return;
    for (const pixel of patch) {
      const opacity = paints.opacityOf(pixel);
      for (let c = 0; c < 3; c++) out.data[pixel * 4 + c] = paints.lightAt(pixel, c, opacity);
      out.data[pixel * 4 + 3] = Math.round(source.data[pixel * 4 + 3]! * opacity);
      glows[pixel] = 1;
    }
    found = true;
  };
  // Not from every pixel: glass is wider than the margin.
  for (let y = 0; y < height; y += margin) {
    for (let x = 0; x < width; x += margin) take(y * width + x);
  }
  return found;
}

/** A patch of light, and the colour of its faint part. */
type Light = { colour: Rgb; pixels: Int32Array };

type Patch = {
  source: Raster;
  background: Uint8Array;
  key: Rgb;
  states: Uint8Array;
  /** These are the queue's first pixels. */
  patch: Int32Array;
  margin: number;
};

type Glow = Glows & Patch & { paints: KeyReader; edge: Uint8Array };

/** The strongest part of a patch, as a share of it, tells how strong it is. What is nearly as strong is its top. */
const STRONGEST = 0.005;
const TOP = 0.9;

/** How much of the top's edge, in sides of a square as large, may lie beside something that isn't backdrop: a ghost's eyes. */
const MOST_BESIDE = 2;

/** Between these distances from the key's hue, in degrees, something is pink or violet. Nearer is the key seen through smoke. */
const OWN_HUE = 10;
const KEY_HUES = 40;

/**
 * How strong a glow is where one sees its solid middle, as a fireball and a fading ghost show it: how far its colour is there
 * from the key's. 0 for light around something, which is nowhere solid. Null for what is pink or violet all the way in: it
 * could be light of nearly any colour, and stays as it was drawn.
 */
function middleOf({ source, background, key, states, patch, margin }: Patch): { strength: number } | null {
  const { width, data } = source;
  const counts = new Uint32Array(443); // the distance from black to white, and one more
  for (let n = 0; n < patch.length; n += SAMPLE) counts[Math.round(distance(data, patch[n]! * 4, key))]!++;
  const strongest = (STRONGEST * patch.length) / SAMPLE;
  let strength = counts.length - 1;
  for (let above = counts[strength]!; above < strongest; above += counts[strength]!) strength--;

  const speck = 2 * margin + 2; // one uneven pixel, with the margin around it
  const keyHue = hue(...key);
  let [top, beside, strong, alike] = [0, 0, 0, 0];
  for (let n = 0; n < patch.length; n++) {
    const pixel = patch[n]!;
    const own = distance(data, pixel * 4, key);
    if (own < strength / 2) continue;
    if (n % SAMPLE === 0) {
      const { h, s } = hsv(data[pixel * 4]!, data[pixel * 4 + 1]!, data[pixel * 4 + 2]!);
      const gap = hueGap(h, keyHue);
      strong++;
      if (s > WHITISH && gap > OWN_HUE && gap < KEY_HUES) alike++;
    }
    if (own < TOP * strength) continue;
    top++;
    for (const step of [1, -1, width, -width]) {
      let beyond = pixel + step;
      if (states[beyond] === FOUND || states[pixel + speck * step] === FOUND) continue;
      for (let steps = 8 * margin; steps > 0 && background[beyond] === 0; steps--) beyond += step;
      if (background[beyond] === 0) beside++;
      break;
    }
  }
  if (beside > MOST_BESIDE * Math.sqrt(top)) return { strength: 0 };
  return 2 * alike > strong ? null : { strength };
}

/**
 * Many lights look alike over the key: the fainter, the more colourful. The faintest would turn a lamp's amber to lemon, so a
 * colourful light counts as up to this much denser, and paler. White has no such choice.
 */
const PALER = 0.2;

/** Less colourful light is white. */
const WHITISH = 0.08;

/** What a glow is like as a whole is read from every so many of its pixels. */
const SAMPLE = 16;

/** The brightest channel of smoke is above this. */
const DARKEST = 64;

/** Takes the key out of a patch, whose middle is so strong, and gives the colour of its faint part. */
function takeKeyOut(glow: Glow, strength: number): Rgb {
  const { source, out, key, queue, patch, paints, states, edge } = glow;
  const { data } = source;
  const colour: [number, number, number] = [0, 0, 0];
  for (let n = 0; n < patch.length; n += SAMPLE) {
    const opacity = paints.opacityOf(patch[n]!);
    for (let c = 0; c < 3; c++) colour[c]! += paints.lightAt(patch[n]!, c, opacity);
  }
  const { s } = hsv(...colour);
  const denser = s > WHITISH ? 1 + PALER * s : 1;

  const light: [number, number, number] = [0, 0, 0];
  let faint = 0;
  const take = (pixel: number, outside: number) => {
    const least = paints.opacityOf(pixel);
    // What lies behind something solid is solid too.
    const opacity = strength > 0 ? Math.max(least, outside, distance(data, pixel * 4, key) / strength) : least * denser;
    const at = pixel * 4;
    states[pixel] = TAKEN;
    if (opacity >= 1) {
      for (let c = 0; c < 4; c++) out.data[at + c] = data[at + c]!;
      return;
    }
    for (let c = 0; c < 3; c++) out.data[at + c] = paints.lightAt(pixel, c, opacity);
    out.data[at + 3] = Math.round(data[at + 3]! * opacity);
    faint += 1 - opacity;
    for (let c = 0; c < 3; c++) light[c]! += (1 - opacity) * out.data[at + c]!;
  };
  const first = strength > 0 ? patch.filter((pixel) => edge[pixel] === 1) : patch;
  for (const pixel of first) take(pixel, 0);
  if (first !== patch) {
    queue.set(first);
    spread(source, queue, first.length, (pixel, from) => {
      if (states[pixel] !== FOUND) return false;
      take(pixel, out.data[from * 4 + 3]! / 255);
      return true;
    });
  }
  // Without a faint part there is nothing to go on from. What is black or the key's own hue is a shadow on it, which goes.
  const { h, s: purity } = hsv(...light);
  const isShade = purity > 0.8 && hueGap(h, hue(...key)) <= OWN_HUE;
  if (isShade || Math.max(...light) <= DARKEST * faint) return key;
  return light.map((channel) => channel / faint) as unknown as Rgb;
}

/** Fainter than this a glow can't be told from the backdrop's unevenness. */
const FAINTEST = 0.05;

/** From here on a glow reads well. Below, it fades out to nothing at `FAINTEST`. */
const READABLE = 0.13;

/** By how much light differs at most from one pixel to the next. */
const LARGEST_STEP = 0.06;

/** Takes a glow on to what stands in it. */
function spreadInwards({ source, out, background, key, owners, queue, patch, states, margin }: Glow): Int32Array {
  const { data } = source;
  const end = spread(source, queue, patch.length, (pixel, from) => {
    if ((states[pixel] !== 0 && states[pixel] !== LEFT) || states[from]! > TAKEN + 3 * margin) return false;
    if (background[pixel] === 1 || owners[pixel]! >= FIGURE) return false;
    const colour = out.data.subarray(from * 4, from * 4 + 3);
    const share = shareOf(data, pixel * 4, key, colour);
    if (share < FAINTEST || Math.abs(share - out.data[from * 4 + 3]! / 255) > LARGEST_STEP) return false;
    states[pixel] = states[from]! + 1;
    out.data.set(colour, pixel * 4);
    out.data[pixel * 4 + 3] = Math.round(data[pixel * 4 + 3]! * Math.min(1, share));
    return true;
  });
  return queue.subarray(0, end);
}

/** Takes a light on to where it is so faint that it passed for the backdrop, all but a few pixels. */
function spreadOutwards(
  { source, out, background, key, owners, queue, states, edge }: Omit<Glow, "patch" | "paints" | "margin">,
  { colour, pixels }: Light,
): Int32Array {
  const { data } = source;
  queue.set(pixels);
  const end = spread(source, queue, pixels.length, (pixel) => {
    if ((states[pixel] !== 0 && states[pixel] !== LEFT) || owners[pixel]! >= FIGURE) return false;
    const share = shareOf(data, pixel * 4, key, colour);
    if (share < FAINTEST || (background[pixel] === 0 && (edge[pixel] === 0 || share > 2 * READABLE))) return false;
    states[pixel] = TAKEN;
    const shown = share > READABLE ? share : (READABLE * (share - FAINTEST)) / (READABLE - FAINTEST);
    for (let c = 0; c < 3; c++) out.data[pixel * 4 + c] = Math.round(colour[c]!);
    out.data[pixel * 4 + 3] = Math.round(data[pixel * 4 + 3]! * Math.min(1, shown));
    return true;
  });
  return queue.subarray(0, end);
}

/** How much of a light there is in a pixel; 0 when it is something else. */
function shareOf(data: Uint8Array, at: number, key: Rgb, light: ArrayLike<number>): number {
  const [red, green, blue] = [light[0]! - key[0], light[1]! - key[1], light[2]! - key[2]];
  const [r, g, b] = [data[at]! - key[0], data[at + 1]! - key[1], data[at + 2]! - key[2]];
  const share = (r * red + g * green + b * blue) / Math.max(1, red * red + green * green + blue * blue);
  const off = (r - share * red) ** 2 + (g - share * green) ** 2 + (b - share * blue) ** 2;
  return off > 400 ? 0 : share;
}

/** From how much of the key's colour on a pixel looks tinted, how opaque it must be for that, and in how much of a patch. */
const LEAST_CAST = 40;
const FAINT = 16;
const LEAST_TINTED = 0.05;

/** Whether the key still shows in a patch whose edge was cleaned. Where that found the figure's own colour, it is done. */
function isTinted({ data }: Raster, patch: Int32Array, key: Rgb, owners: Owners): boolean {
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

type KeyReader = {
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
function keyReader(data: Uint8Array, key: Rgb): KeyReader {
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
