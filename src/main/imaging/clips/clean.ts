import { copyOf, type Raster, SOLID, spread, VISIBLE } from "../../../shared/pictures/raster.ts";
import { coloursAt, type OwnColours, ownCell } from "../cutout/own-colours.ts";

/** A backdrop casts no more magenta than this on a figure. */
const STRONGEST_CAST = 40;

/** A colour with less magenta in it than this may lose it: nobody sees that. */
const LEAST_TINT = 8;

/** How much magenta there is in a colour. */
function castAt(data: Uint8Array, at: number): number {
  return Math.min(data[at]!, data[at + 2]!) - data[at + 1]!;
}

/** Those of a figure's colours that have magenta in them by themselves: lilac clothes, a pink nose. */
export function tintsOf(figure: Raster): OwnColours | null {
  const { data } = figure;
  return coloursAt(figure, (pixel) => data[pixel * 4 + 3]! >= 250 && castAt(data, pixel * 4) > LEAST_TINT);
}

/** In what steps the pink is taken out of a colour. */
const STEP = 4;

/** Takes the pink out that a magenta backdrop casts on a whole figure, down to its own tints. */
export function despill(picture: Raster, tints?: OwnColours | null): Raster {
  const out = copyOf(picture);
  const { data } = out;
  for (let at = 0; at < data.length; at += 4) {
    const cast = castAt(data, at);
    if (cast <= 0 || data[at + 3] === 0) continue;
    const [red, green, blue] = [data[at]!, data[at + 1]!, data[at + 2]!];
    let spill = tints ? 0 : cast;
    while (spill < cast && tints?.[ownCell(red - spill, green, blue - spill)] !== 1) spill += STEP;
    spill = Math.min(spill, cast);
    data[at] = red - spill;
    data[at + 2] = blue - spill;
  }
  return out;
}

/** How deep a green ring lies in a figure's edge, and where its inside begins. */
const RING_DEPTH = 2;
const INSIDE = 3;
/** How far around a pixel the inside is looked at. */
const REACH = 3;

/**
 * Takes out the green ring that a magenta backdrop leaves along a film's outlines: an edge is no greener than what lies
 * behind it. What has no inside nearby is thin and green by itself, such as a vine.
 */
export function dering(picture: Raster, own?: OwnColours | null): Raster {
  const { width, height, data } = picture;
  const depths = depthsOf(picture);
  const greenness = (at: number) => data[at + 1]! - Math.max(data[at]!, data[at + 2]!);
  const out = copyOf(picture);
  for (let pixel = 0, at = 0; pixel < depths.length; pixel++, at += 4) {
    if (data[at + 3] === 0 || depths[pixel]! > RING_DEPTH) continue;
    const green = greenness(at);
    if (green <= 0 || own?.[ownCell(data[at]!, data[at + 1]!, data[at + 2]!)] === 1) continue;
    const x = pixel % width;
    const y = (pixel - x) / width;
    let [sum, count] = [0, 0];
    for (let row = Math.max(0, y - REACH); row <= Math.min(height - 1, y + REACH); row++) {
      for (let column = Math.max(0, x - REACH); column <= Math.min(width - 1, x + REACH); column++) {
        if (depths[row * width + column]! < INSIDE) continue;
        sum += greenness((row * width + column) * 4);
        count++;
      }
    }
    if (count === 0) continue;
    const inner = Math.max(0, sum / count);
    if (green > inner) out.data[at + 1] = Math.round(data[at + 1]! - (green - inner));
  }
  return out;
}

/** How far each pixel lies inside the figure: 0 for what is clear, up to one more than `INSIDE`. */
function depthsOf(picture: Raster): Uint8Array {
  const { data } = picture;
  const depths = new Uint8Array(data.length / 4).fill(INSIDE + 1);
  const queue = new Int32Array(depths.length);
  let count = 0;
  for (let pixel = 0; pixel < depths.length; pixel++) {
    if (data[pixel * 4 + 3]! >= SOLID) continue;
    depths[pixel] = 0;
    queue[count++] = pixel;
  }
  spread(picture, queue, count, (pixel, from) => {
    const depth = depths[from]! + 1;
    if (depth > INSIDE || depths[pixel]! <= depth) return false;
    depths[pixel] = depth;
    return true;
  });
  return depths;
}

/** The pieces that hang together: which one each pixel belongs to, from 1 on, and their sizes, with 0 for no piece. */
function piecesOf(picture: Raster): { pieces: Int32Array; sizes: number[] } {
  const { data } = picture;
  const pieces = new Int32Array(data.length / 4);
  const queue = new Int32Array(pieces.length);
  const sizes = [0];
  const accept = (pixel: number) => {
    if (pieces[pixel] !== 0 || data[pixel * 4 + 3]! <= VISIBLE) return false;
    pieces[pixel] = sizes.length;
    return true;
  };
  for (let start = 0; start < pieces.length; start++) {
    if (!accept(start)) continue;
    queue[0] = start;
    sizes.push(spread(picture, queue, 1, accept));
  }
  return { pieces, sizes };
}

/** A piece smaller than this share of the main one is a speck, unless the figure itself has pieces as small. */
const SPECK = 0.1;

/** What is smaller in the figure's own picture isn't looked at. */
const LEAST_PIECE = 0.005;

/** The share of the main piece below which a film's piece is a speck, given the picture that the film began with. */
export function speckShare(still: Raster): number {
  const { sizes } = piecesOf(still);
  const main = Math.max(...sizes);
  const smallest = Math.min(...sizes.filter((size) => size > 0 && size >= LEAST_PIECE * main));
  return main === 0 ? SPECK : Math.min(SPECK, smallest / main / 2);
}

/** Clears the specks that keying leaves around a figure, and all that is faint. */
export function dropSpecks(picture: Raster, keep = SPECK): Raster {
  const { pieces, sizes } = piecesOf(picture);
  const least = keep * Math.max(...sizes);
  const out = copyOf(picture);
  for (let pixel = 0; pixel < pieces.length; pixel++) {
    if (pieces[pixel] === 0 || sizes[pieces[pixel]!]! < least) out.data[pixel * 4 + 3] = 0;
  }
  return out;
}

/** How much of a figure has the cast of magenta by itself, from 0 to 1. */
export function magentaShare({ data }: Raster): number {
  let [solid, cast] = [0, 0];
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3]! < SOLID) continue;
    solid++;
    if (castAt(data, at) > STRONGEST_CAST) cast++;
  }
  return solid === 0 ? 0 : cast / solid;
}
