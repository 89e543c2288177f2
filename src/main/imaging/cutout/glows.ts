import { hsv, hue, hueGap, type Rgb } from "../../../shared/pictures/colours.ts";
import { type Raster, spread } from "../../../shared/pictures/raster.ts";
import { distance, edgeBand, edgeWidth } from "./edges.ts";
import { takeGlass } from "./glass.ts";
import { FAINTEST, isTinted, type KeyReader, keyReader, LARGEST_STEP, LEAST_GLOW, SAMPLE } from "./over-key.ts";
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
  const isLight = (pixel: number) => glows[pixel] === 1 || (states[pixel] !== 0 && states[pixel] !== LEFT);
  const hasGlass = takeGlass({ source, out, background, owners, queue, paints, margin, isLight, glows });
  return hasGlass || lights.length > 0 ? glows : undefined;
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

/** From here on a glow reads well. Below, it fades out to nothing at `FAINTEST`. */
const READABLE = 0.13;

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
