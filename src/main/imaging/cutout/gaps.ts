import type { Rgb } from "../../../shared/pictures/colours.ts";
import { copyOf, type Raster, SOLID, spread } from "../../../shared/pictures/raster.ts";
import { BACKDROP, CLEAR, FIGURE } from "./cells.ts";
import { unmixEdges } from "./edges.ts";
import { evenGround } from "./ground.ts";
import { type OwnColours, ownCell } from "./own-colours.ts";
import { distance } from "./pixels.ts";

/** The white that films are taken on. */
export const CLIP_WHITE: Rgb = [252, 252, 252];

/** Greys nearer than this to the backdrop are the backdrop, seen through a gap. */
const GAP_NEAR = 32;
/** Greys nearer than this are its shading, when they lie beside it. */
const GAP_SHADE = 64;
/** The most that a grey's channels differ. */
const GAP_GREY = 14;

/** A smaller patch, as a share of the figure, is an eye or a tooth. */
const LEAST_GAP = 0.002;

type GapOptions = {
  /** The figure's own colours, which are never a gap's shading. */
  own?: OwnColours | null;
  /** The largest patch of the backdrop's colour that the figure has itself, from `largestPatch` of its picture. */
  ownPatch?: number;
};

/** Whether a pixel looks like the backdrop seen through a gap. `at` is the index of its first byte. */
function gapColour(data: Uint8Array, at: number, colour: Rgb, stray: number): boolean {
  return isGrey(data, at, stray) && distance(data, at, colour) < GAP_NEAR + stray;
}

function isGrey(data: Uint8Array, at: number, stray = 0): boolean {
  const [red, green, blue] = [data[at]!, data[at + 1]!, data[at + 2]!];
  return Math.max(red, green, blue) - Math.min(red, green, blue) <= GAP_GREY + stray;
}

/**
 * Clears the backdrop that shows between a figure's legs or arms, where it can't be reached from outside. Only patches too
 * large for the figure's own white count, so that eyes and teeth stay. The picture itself when there are none.
 */
export function clearGaps(cutOut: Raster, colour: Rgb, { own, ownPatch = 0 }: GapOptions = {}): Raster {
  const { width, height, data } = cutOut;
  const isShade = (pixel: number) => {
    const at = pixel * 4;
    const isOwn = own?.[ownCell(data[at]!, data[at + 1]!, data[at + 2]!)] === 1;
    return data[at + 3]! >= SOLID && isGrey(data, at) && distance(data, at, colour) < GAP_SHADE && !isOwn;
  };
  const { patches, solid } = patchesOf(cutOut, colour);
  const least = Math.max(LEAST_GAP, 2 * ownPatch) * solid;
  const gaps = patches.filter((patch) => patch.length > least);
  if (gaps.length === 0) return cutOut;

  // What is clear already has its own edge: only the gaps count as backdrop.
  const owners = Uint8Array.from({ length: width * height }, (_, pixel) =>
    data[pixel * 4 + 3] === 0 ? CLEAR : FIGURE,
  );
  const queue = new Int32Array(width * height);
  for (const gap of gaps) {
    for (const pixel of gap) owners[pixel] = BACKDROP;
    queue.set(gap);
    spread(cutOut, queue, gap.length, (pixel) => {
      if (owners[pixel] !== FIGURE || !isShade(pixel)) return false;
      owners[pixel] = BACKDROP;
      return true;
    });
  }
  const out = copyOf(cutOut);
  unmixEdges(cutOut, { ground: evenGround(cutOut, colour), owners, out });
  for (let pixel = 0; pixel < owners.length; pixel++) {
    if (owners[pixel] === BACKDROP) out.data.fill(0, pixel * 4, pixel * 4 + 4);
  }
  return out;
}

/**
 * The largest patch of a colour in a figure, as a share of the figure. Those that reach below its upper part don't count.
 * `stray` is how much further than usual a colour may be off.
 */
export function largestPatch(cutOut: Raster, colour: Rgb, { upperPart = 1, stray = 0 } = {}): number {
  const { patches, solid } = patchesOf(cutOut, colour, stray);
  const end = upperPart * cutOut.height * cutOut.width;
  const own = patches.filter((patch) => upperPart === 1 || patch.every((pixel) => pixel < end));
  return own.reduce((most, { length }) => Math.max(most, length), 0) / Math.max(1, solid);
}

function patchesOf(picture: Raster, colour: Rgb, stray = 0): { patches: Int32Array[]; solid: number } {
  const { width, height, data } = picture;
  const seen = new Uint8Array(width * height);
  const queue = new Int32Array(width * height);
  const patches: Int32Array[] = [];
  let solid = 0;
  const accept = (pixel: number) => {
    if (seen[pixel] === 1 || data[pixel * 4 + 3]! < SOLID || !gapColour(data, pixel * 4, colour, stray)) return false;
    seen[pixel] = 1;
    return true;
  };
  for (let start = 0; start < seen.length; start++) {
    if (data[start * 4 + 3]! < SOLID) continue;
    solid++;
    if (!accept(start)) continue;
    queue[0] = start;
    patches.push(queue.slice(0, spread(picture, queue, 1, accept)));
  }
  return { patches, solid };
}
