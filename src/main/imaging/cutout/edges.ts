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

/** So many colours are looked at for a pixel at most. */
const MOST = (2 * REACH + 1) ** 2 + 9;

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
  const { data } = picture;
  const edge = edgeBand(picture, ground, owners, casts);
  const { band, beside } = edge;
  const purest = purestColours(picture, ground, owners, casts, edge);
  const colours = new Int32Array(band.length).fill(-1);
  const shares = new Float32Array(band.length);
  const blends = {
    picture,
    behind: ground.data,
    casts,
    edge,
    purest,
    colours,
    shares,
    candidates: new Int32Array(MOST),
  };
  let [together, alone] = [0, 0];
  for (let n = band.length - 1; n >= 0; n--) {
    if (isKept(band[n]!)) continue;
    findBlend(blends, n);
    const share = shares[n]! - 0.5;
    const shown = Math.abs(share) < 0.4 ? shownShare(blends, n) : null;
    if (shown === null) continue;
    together += share * (shown - 0.5);
    alone += share * share;
  }
  // A JPEG blurs colours but not light, which tells how much sharper the edges are.
  const sharper = Math.min(MOST_BLUR, Math.max(1, 1 + BLUR * (together / Math.max(1, alone) - 1)));

  for (let n = 0; n < band.length; n++) {
    const pixel = band[n]!;
    if (isKept(pixel)) continue;
    const from = beside[n]!;
    const share = Math.min(1, 0.5 + sharper * (shares[n]! - 0.5));
    const isAlone = colours[n]! < 0;
    if (share < LEAST_SHARE || (isAlone && farness(data, pixel, ground.data, from) < (2.5 * ground.near) ** 2)) {
      const [i, k] = [pixel * 4, from * 4];
      if (owners[from] === LIGHT) out.data.copyWithin(i, k, k + 4);
      else out.data.fill(0, i, i + 4);
    } else paint(blends, n, share, out.data, owners[from] === LIGHT);
  }
}

/** Where the purest colour is that each pixel leads to, from 1 on. Those of the edge get theirs from the inside out. */
function purestColours(
  { width, data }: Raster,
  { data: behind }: Ground,
  owners: Uint8Array,
  casts: Uint8Array,
  { band, beside, places }: Edge,
): Int32Array {
  const purest = new Int32Array(owners.length);
  for (let pixel = 0; pixel < owners.length; pixel++) {
    if (owners[pixel] === FIGURE && places[pixel] === 0 && casts[pixel]! < TINGE) purest[pixel] = pixel + 1;
  }
  for (let n = band.length - 1; n >= 0; n--) {
    const pixel = band[n]!;
    const from = beside[n]!;
    const isClean = casts[pixel]! < TINGE;
    let best = isClean ? pixel + 1 : 0;
    let most = isClean ? farness(data, pixel, behind, from) : 0;
    for (let row = -width; row <= width; row += width) {
      for (let other = pixel + row - 1; other <= pixel + row + 1; other++) {
        const colour = purest[other] ?? 0;
        if (colour === 0) continue;
        const far = farness(data, colour - 1, behind, from);
        if (far <= most) continue;
        best = colour;
        most = far;
      }
    }
    purest[pixel] = best;
  }
  return purest;
}

type Blends = {
  picture: Raster;
  behind: Uint8Array;
  casts: Uint8Array;
  edge: Edge;
  purest: Int32Array;
  /** The colour that each pixel of the edge is a blend of, and how much of it there is. Alone, it has a colour of its own. */
  colours: Int32Array;
  shares: Float32Array;
  candidates: Int32Array;
};

function findBlend({ picture, behind, casts, edge, purest, colours, shares, candidates }: Blends, n: number): void {
  const { data } = picture;
  const pixel = edge.band[n]!;
  const [i, k] = [pixel * 4, edge.beside[n]! * 4];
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
  const nearby = coloursNear(picture, purest, pixel, candidates);
  const count = coloursInside(picture, edge, n, colours, candidates, nearby);
  for (let c = 0; c < count; c++) {
    const f = candidates[c]! * 4;
    const R = data[f]! - behind[k]!; // one by one: a list would be made anew for each of millions
    const G = data[f + 1]! - behind[k + 1]!;
    const B = data[f + 2]! - behind[k + 2]!;
    const length = R * R + G * G + B * B;
    if (length < own && cast < TINGE) continue;
    const along = Math.min(1, Math.max(0, (r * R + g * G + b * B) / Math.max(1, length)));
    const unlike = (r - along * R) ** 2 + (g - along * G) ** 2 + (b - along * B) ** 2;
    const off = unlike + (IMPURE * along) ** 2 - (c < nearby ? 0 : SAME_AS_INSIDE);
    if (off >= least) continue;
    best = candidates[c]!;
    share = along;
    least = off;
  }
  colours[n] = best;
  shares[n] = share;
}

/** Puts the colours around a pixel into a list, and gives how many there are. */
function coloursNear({ width }: Raster, purest: Int32Array, pixel: number, found: Int32Array): number {
  const x = pixel % width;
  const [left, right] = [Math.max(-REACH, -x), Math.min(REACH, width - 1 - x)];
  let [count, last] = [0, 0];
  for (let row = -REACH; row <= REACH; row++) {
    const end = pixel + row * width + right;
    for (let other = pixel + row * width + left + (row & 1); other <= end; other += 2) {
      const colour = purest[other] ?? 0;
      if (colour !== 0 && colour !== last) found[count++] = colour - 1;
      last = colour;
    }
  }
  return count;
}

/** Adds those that the pixels further in are blends of. */
function coloursInside(
  { width }: Raster,
  { band, depths, places }: Edge,
  n: number,
  colours: Int32Array,
  found: Int32Array,
  begin: number,
): number {
  let count = begin;
  for (let row = -width; row <= width; row += width) {
    for (let other = band[n]! + row - 1; other <= band[n]! + row + 1; other++) {
      const inside = (places[other] ?? 0) - 1;
      if (inside >= 0 && depths[inside]! > depths[n]! && colours[inside]! >= 0) found[count++] = colours[inside]!;
    }
  }
  return count;
}

/** How much of its colour a pixel has by its light alone; null where that tells nothing. */
function shownShare({ picture: { data }, behind, edge, colours }: Blends, n: number): number | null {
  const [i, k, f] = [edge.band[n]! * 4, edge.beside[n]! * 4, colours[n]! * 4];
  if (f < 0) return null;
  const contrast = luma(data[f]! - behind[k]!, data[f + 1]! - behind[k + 1]!, data[f + 2]! - behind[k + 2]!);
  if (Math.abs(contrast) < 50) return null;
  const own = luma(data[i]! - behind[k]!, data[i + 1]! - behind[k + 1]!, data[i + 2]! - behind[k + 2]!);
  return Math.min(1.5, Math.max(-0.5, own / contrast));
}

/** Gives a pixel its clean colour. What is left of the backdrop lies over the light that it stands in. */
function paint(
  { picture: { data }, behind, edge, colours, shares }: Blends,
  n: number,
  share: number,
  out: Uint8Array,
  isLit: boolean,
): void {
  const [i, k, f] = [edge.band[n]! * 4, edge.beside[n]! * 4, colours[n]! * 4];
  const blurred = shares[n]!;
  const light = isLit ? (out[k + 3]! / 255) * (1 - share) : 0;
  const grain = blurred * blurred * blurred;
  for (let c = 0; c < 3; c++) {
    const key = behind[k + c]!;
    const solid = f < 0 ? key + (data[i + c]! - key) / blurred : data[f + c]!;
    const rest = data[i + c]! - blurred * solid - (1 - blurred) * key;
    const colour = Math.min(255, Math.max(0, solid + grain * rest));
    out[i + c] = Math.round((colour * share + out[k + c]! * light) / (share + light));
  }
  out[i + 3] = Math.round(data[i + 3]! * (share + light));
}

type Edge = ReturnType<typeof edgeBand>;

/** How far a pixel's colour is from the backdrop's at another one, squared: whole numbers are handed on for nothing. */
function farness(data: Uint8Array, pixel: number, behind: Uint8Array, from: number): number {
  const i = pixel * 4;
  const k = from * 4;
  const r = data[i]! - behind[k]!;
  const g = data[i + 1]! - behind[k + 1]!;
  const b = data[i + 2]! - behind[k + 2]!;
  return r * r + g * g + b * b;
}

/** Whether only the figure is around one of its pixels, as with nearly all of them. */
function isInside(owners: Uint8Array, pixel: number, width: number): boolean {
  if (pixel < width || pixel >= owners.length - width) return false;
  return (owners[pixel - 1]! | owners[pixel + 1]! | owners[pixel - width]! | owners[pixel + width]!) === FIGURE;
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
    if (owners[pixel] !== FIGURE || (isInside(owners, pixel, width) && casts[pixel]! <= GAP)) continue;
    if (x > 0 && isBehind(pixel - 1)) take(pixel, pixel - 1, 1, 0);
    else if (x < width - 1 && isBehind(pixel + 1)) take(pixel, pixel + 1, 1, 0);
    else if (isBehind(pixel - width)) take(pixel, pixel - width, 1, 0);
    else if (isBehind(pixel + width)) take(pixel, pixel + width, 1, 0);
    else if (casts[pixel]! > GAP) take(pixel, backdropBy(pixel), 1, 0);
  }
  for (let n = 0; n < count; n++) {
    const pixel = band[n]!;
    const from = beside[n]!;
    const depth = depths[n]!;
    if (depth >= WIDEST) continue;
    const far = Math.sqrt(farness(data, pixel, behind, from));
    const next = Math.max(least[n]!, far) + (far < SOFT * depth ? 0 : RISE);
    const x = pixel % width;
    const reach = (other: number) => {
      if (owners[other] !== FIGURE || places[other] !== 0) return;
      if (depth < NARROWEST || farness(data, other, behind, from) >= next * next) take(other, from, depth + 1, next);
    };
    if (x > 0) reach(pixel - 1);
    if (x < width - 1) reach(pixel + 1);
    reach(pixel - width);
    reach(pixel + width);
  }
  return { band: band.subarray(0, count), beside, depths, places };
}
