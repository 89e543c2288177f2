import { luma } from "../../../shared/pictures/colours.ts";
import type { Raster } from "../../../shared/pictures/raster.ts";
import { BACKDROP, FIGURE, LIGHT } from "./cells.ts";
import type { Ground } from "./ground.ts";

/** How many pixels an edge is wide at least and at most. */
const NARROWEST = 2;
const WIDEST = 24;

/** By how much an edge gets less like the backdrop from one pixel to the next, unless it has been softer than this so far. */
const RISE = 8;
const SOFT = 16;

/** From this cast on a pixel is the key in a gap too narrow to show it purely, and from this one on it tells no paint's colour. */
const GAP = 0.45 * 255;
const TINGE = 0.3 * 255;

/** Where the colours that a pixel may be a blend of are looked for. */
const REACH = 4;

/** What lies further from the line between the backdrop and a colour is no blend of them; a shadow must fit better than paint. */
const OFF_LINE = 60;
const SHADOW = 14;
/** Of several colours that fit alike, the purest counts, or else the one that the pixels further in are blends of. */
const IMPURE = 3;
const SAME_AS_INSIDE = 150;

/** Less of the figure than this is nothing. */
const LEAST_SHARE = 0.06;

/** The edges' light tells too little of how blurred their colours are, by so much. */
const BLUR = 1.6;
const MOST_BLUR = 1.35;

type Edges = {
  ground: Ground;
  owners: Uint8Array;
  /** Gets the clean edges. What lies in light must be there already. */
  out: Raster;
  /** How much of the key's cast each pixel has that no paint near it explains, of 255. */
  casts?: Uint8Array;
  isKept?: (pixel: number) => boolean;
};

/** Takes the backdrop out of the figure's edge: each pixel there is a blend of a colour further in and the backdrop beside it. */
export function unmixEdges(
  picture: Raster,
  { ground, owners, out, casts = new Uint8Array(owners.length), isKept = () => false }: Edges,
): void {
  const { width, data } = picture;
  const behind = ground.data;
  const around = [-width - 1, -width, -width + 1, -1, 1, width - 1, width, width + 1];
  const { band, beside, depths, places } = edgeBand(picture, ground, owners, casts);

  // The purest colour that each edge pixel leads to, from the inside out.
  const purest = new Int32Array(band.length).fill(-1);
  const colourAt = (pixel: number) => {
    if (owners[pixel] !== FIGURE) return -1;
    const place = places[pixel]!;
    return place !== 0 ? purest[place - 1]! : casts[pixel]! < TINGE ? pixel : -1;
  };
  for (let n = band.length - 1; n >= 0; n--) {
    const pixel = band[n]!;
    const from = beside[n]!;
    let [best, most] = casts[pixel]! < TINGE ? [pixel, apart(data, pixel, behind, from)] : [-1, 0];
    for (const step of around) {
      const colour = colourAt(pixel + step);
      if (colour < 0) continue;
      const far = apart(data, colour, behind, from);
      if (far <= most) continue;
      best = colour;
      most = far;
    }
    purest[n] = best;
  }

  // The colour that each one is a blend of, and how much of it there is. Alone, a pixel has a colour of its own.
  const colours = new Int32Array(band.length).fill(-1);
  const shares = new Float32Array(band.length);
  const candidates = new Int32Array((2 * REACH + 1) ** 2 + around.length);
  let [together, alone] = [0, 0];
  for (let n = band.length - 1; n >= 0; n--) {
    const pixel = band[n]!;
    if (isKept(pixel)) continue;
    const [i, k] = [pixel * 4, beside[n]! * 4];
    const [r, g, b] = [data[i]! - behind[k]!, data[i + 1]! - behind[k + 1]!, data[i + 2]! - behind[k + 2]!];
    const own = r * r + g * g + b * b;
    const cast = casts[pixel]!;
    let [best, share, least] = [-1, 1 - cast / 255, OFF_LINE * OFF_LINE];
    if (cast > TINGE) {
      // Without paint that explains it, this is the backdrop in a shadow.
      const [R, G, B] = [behind[k]!, behind[k + 1]!, behind[k + 2]!];
      const light = Math.min(1, 1 + (r * R + g * G + b * B) / Math.max(1, R * R + G * G + B * B));
      const off = (data[i]! - light * R) ** 2 + (data[i + 1]! - light * G) ** 2 + (data[i + 2]! - light * B) ** 2;
      if (off + SHADOW * SHADOW < least) [share, least] = [0, off + SHADOW * SHADOW];
    }

    const x = pixel % width;
    const [left, right] = [Math.max(-REACH, -x), Math.min(REACH, width - 1 - x)];
    let [count, last] = [0, -1];
    for (let row = -REACH; row <= REACH; row++) {
      const end = pixel + row * width + right;
      for (let other = pixel + row * width + left + (row & 1); other <= end; other += 2) {
        const colour = colourAt(other);
        if (colour >= 0 && colour !== last) candidates[count++] = colour;
        last = colour;
      }
    }
    const nearby = count;
    for (const step of around) {
      const inside = places[pixel + step]! - 1;
      if (inside >= 0 && depths[inside]! > depths[n]! && colours[inside]! >= 0) candidates[count++] = colours[inside]!;
    }
    for (let c = 0; c < count; c++) {
      const f = candidates[c]! * 4;
      const [R, G, B] = [data[f]! - behind[k]!, data[f + 1]! - behind[k + 1]!, data[f + 2]! - behind[k + 2]!];
      const length = R * R + G * G + B * B;
      if (length < own && cast < TINGE) continue;
      const along = Math.min(1, Math.max(0, (r * R + g * G + b * B) / Math.max(1, length)));
      const [offR, offG, offB, impure] = [r - along * R, g - along * G, b - along * B, IMPURE * along];
      const off = offR * offR + offG * offG + offB * offB + impure * impure - (c < nearby ? 0 : SAME_AS_INSIDE);
      if (off >= least) continue;
      best = candidates[c]!;
      share = along;
      least = off;
    }
    colours[n] = best;
    shares[n] = share;
    if (best < 0 || share < 0.1 || share > 0.9) continue;
    const f = best * 4;
    const contrast = luma(data[f]! - behind[k]!, data[f + 1]! - behind[k + 1]!, data[f + 2]! - behind[k + 2]!);
    if (Math.abs(contrast) < 50) continue;
    together += (share - 0.5) * (Math.min(1.5, Math.max(-0.5, luma(r, g, b) / contrast)) - 0.5);
    alone += (share - 0.5) ** 2;
  }
  // A JPEG blurs colours but not light, which tells how much sharper the edges are.
  const sharper = Math.min(MOST_BLUR, Math.max(1, 1 + BLUR * (together / Math.max(1, alone) - 1)));

  for (let n = 0; n < band.length; n++) {
    const pixel = band[n]!;
    if (isKept(pixel)) continue;
    const from = beside[n]!;
    const [i, k, f] = [pixel * 4, from * 4, colours[n]! * 4];
    const blurred = shares[n]!;
    const share = Math.min(1, 0.5 + sharper * (blurred - 0.5));
    const isAlone = f < 0;
    if (share < LEAST_SHARE || (isAlone && apart(data, pixel, behind, from) < 2.5 * ground.near)) {
      if (owners[from] === LIGHT) out.data.copyWithin(i, k, k + 4);
      else out.data.fill(0, i, i + 4);
      continue;
    }
    // What is left of the backdrop lies over the light that the pixel stands in.
    const light = owners[from] === LIGHT ? (out.data[k + 3]! / 255) * (1 - share) : 0;
    for (let c = 0; c < 3; c++) {
      const key = behind[k + c]!;
      const solid = isAlone ? key + (data[i + c]! - key) / blurred : data[f + c]!;
      const rest = data[i + c]! - blurred * solid - (1 - blurred) * key;
      const colour = Math.min(255, Math.max(0, solid + blurred ** 3 * rest));
      out.data[i + c] = Math.round((colour * share + out.data[k + c]! * light) / (share + light));
    }
    out.data[i + 3] = Math.round(data[i + 3]! * (share + light));
  }
}

/** How far a pixel's colour is from the backdrop's at another one. */
function apart(data: Uint8Array, pixel: number, behind: Uint8Array, from: number): number {
  const [i, k] = [pixel * 4, from * 4];
  const [r, g, b] = [data[i]! - behind[k]!, data[i + 1]! - behind[k + 1]!, data[i + 2]! - behind[k + 2]!];
  return Math.sqrt(r * r + g * g + b * b);
}

/**
 * The figure's edge, from the outside in: as far as its pixels get less like the backdrop. Gives for each pixel of it one of
 * the backdrop beside it and how deep it lies, and for each pixel of the picture its place in the edge, from 1 on.
 */
function edgeBand({ width, data }: Raster, { data: behind }: Ground, owners: Uint8Array, casts: Uint8Array) {
  const places = new Int32Array(owners.length);
  // As long as the picture, which costs nothing: only what is written to takes memory.
  const band = new Int32Array(owners.length);
  const beside = new Int32Array(owners.length);
  const depths = new Uint8Array(owners.length);
  const least = new Float32Array(owners.length); // how unlike the backdrop a pixel must be for the edge to reach it
  let count = 0;
  const take = (pixel: number, from: number, depth: number, far: number) => {
    band[count] = pixel;
    beside[count] = from;
    depths[count] = depth;
    least[count] = far;
    places[pixel] = ++count;
  };
  const isBehind = (pixel: number) => owners[pixel] === BACKDROP || owners[pixel] === LIGHT;
  // The key in a gap may lie in a shadow, whose colour is known a little further on.
  const backdropBy = (pixel: number) => {
    for (let step = 2; step <= REACH; step++) {
      for (const way of [-step, step, -step * width, step * width]) if (isBehind(pixel + way)) return pixel + way;
    }
    return pixel;
  };
  for (let pixel = 0, x = 0; pixel < owners.length; pixel++, x = x === width - 1 ? 0 : x + 1) {
    if (owners[pixel] !== FIGURE) continue;
    if (x > 0 && isBehind(pixel - 1)) take(pixel, pixel - 1, 1, 0);
    else if (x < width - 1 && isBehind(pixel + 1)) take(pixel, pixel + 1, 1, 0);
    else if (isBehind(pixel - width)) take(pixel, pixel - width, 1, 0);
    else if (isBehind(pixel + width)) take(pixel, pixel + width, 1, 0);
    else if (casts[pixel]! > GAP) take(pixel, backdropBy(pixel), 1, 0);
  }
  for (let n = 0; n < count; n++) {
    const [pixel, from, depth] = [band[n]!, beside[n]!, depths[n]!];
    if (depth >= WIDEST) continue;
    const far = apart(data, pixel, behind, from);
    const next = Math.max(least[n]!, far) + (far < SOFT * depth ? 0 : RISE);
    const x = pixel % width;
    for (const other of [x > 0 ? pixel - 1 : -1, x < width - 1 ? pixel + 1 : -1, pixel - width, pixel + width]) {
      if (owners[other] !== FIGURE || places[other] !== 0) continue;
      if (depth >= NARROWEST && apart(data, other, behind, from) < next) continue;
      take(other, from, depth + 1, next);
    }
  }
  return { band: band.subarray(0, count), beside, depths, places };
}
