import { blank, type Raster } from "../../../shared/pictures/raster.ts";
import type { Ground } from "./ground.ts";

// Whose each pixel is.
export const FIGURE = 0;
export const BACKDROP = 1;
/** The backdrop shows through, as through a glow, smoke or glass. */
export const LIGHT = 2;
/** Cut away before, so that its edge needs no more care. */
export const CLEAR = 3;

/** A small picture of a large one, and what is known of it. */
export type Cells = {
  side: number;
  picture: Raster;
  /** The backdrop's colours, as a ground has them. */
  behind: Uint8Array;
  /** `FIGURE`, `BACKDROP` or `LIGHT`. */
  marks: Uint8Array;
  castOf: (cell: number) => number;
  /** How far a cell's colour is from the backdrop's. */
  awayOf: (cell: number) => number;
  /** How much the colours on both sides of a cell differ. */
  slopeOf: (cell: number) => number;
  /** For `spread`. */
  queue: Int32Array;
};

export function cellsOf(whole: Raster, ground: Ground): Cells {
  const side = ground.cell;
  const picture = shrink(whole, side);
  const behind = shrink({ ...whole, data: ground.data }, side).data;
  const { width, height, data } = picture;
  const count = width * height;
  return {
    side,
    picture,
    behind,
    marks: new Uint8Array(count),
    castOf: castReader(picture, behind, ground.colour),
    awayOf: (cell) => {
      const at = cell * 4;
      const [r, g, b] = [data[at]! - behind[at]!, data[at + 1]! - behind[at + 1]!, data[at + 2]! - behind[at + 2]!];
      return Math.sqrt(r * r + g * g + b * b);
    },
    slopeOf: (cell) => {
      const x = cell % width;
      const across = stepOf(data, x > 0 ? cell - 1 : cell, x < width - 1 ? cell + 1 : cell);
      return Math.max(
        across,
        stepOf(data, cell >= width ? cell - width : cell, cell < count - width ? cell + width : cell),
      );
    },
    queue: new Int32Array(count),
  };
}

/** How much two pixels differ, all channels together. The second one may be another picture's. */
export function stepOf(data: Uint8Array, a: number, b: number, other = data): number {
  const i = a * 4;
  const j = b * 4;
  return (
    Math.abs(data[i]! - other[j]!) + Math.abs(data[i + 1]! - other[j + 1]!) + Math.abs(data[i + 2]! - other[j + 2]!)
  );
}

/** Gives how much of the key's cast a pixel has: 1 is the key, 0 grey, and less a colour that the key has none of. */
export function castReader({ data }: Raster, behind: Uint8Array, colour: readonly number[]): (pixel: number) => number {
  const middle = (Math.max(...colour) + Math.min(...colour)) / 2;
  const high = [0, 1, 2].filter((c) => colour[c]! >= middle);
  const low = [0, 1, 2].filter((c) => colour[c]! < middle);
  const [h0, h1, l0, l1] = [high[0]!, high.at(-1)!, low[0]!, low.at(-1)!];
  const castAt = (from: Uint8Array, at: number) =>
    Math.min(from[at + h0]!, from[at + h1]!) - Math.max(from[at + l0]!, from[at + l1]!);
  return (pixel) => Math.min(1, castAt(data, pixel * 4) / Math.max(1, castAt(behind, pixel * 4)));
}

/** The mean colour of every cell. */
function shrink({ width, height, data }: Raster, side: number): Raster {
  if (side === 1) return { width, height, data: data.slice() };
  const out = blank(Math.ceil(width / side), Math.ceil(height / side));
  for (let row = 0, at = 0; row < out.height; row++) {
    for (let column = 0; column < out.width; column++, at += 4) {
      const [right, bottom] = [Math.min(width, (column + 1) * side), Math.min(height, (row + 1) * side)];
      let [r, g, b, count] = [0, 0, 0, 0];
      for (let y = row * side; y < bottom; y++) {
        for (let i = (y * width + column * side) * 4; i < (y * width + right) * 4; i += 4) {
          r += data[i]!;
          g += data[i + 1]!;
          b += data[i + 2]!;
          count++;
        }
      }
      out.data[at] = r / count + 0.5;
      out.data[at + 1] = g / count + 0.5;
      out.data[at + 2] = b / count + 0.5;
    }
  }
  return out;
}
