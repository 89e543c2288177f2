import { clamp, round1, round3 } from "../../../shared/numbers.ts";
import { luma, type Rgb } from "../../../shared/pictures/colours.ts";
import type { Raster } from "../../../shared/pictures/raster.ts";
import { KEY_RGB } from "../cutout/background.ts";
import type { LabStats } from "../light/look.ts";

/** A rectangle as the game reports it, which may have fractions and reach out of the picture. */
type Rect = readonly [x: number, y: number, width: number, height: number];

export type Exposure = {
  /** The brightness that so many of a hundred pixels don't exceed. */
  p5: number;
  p95: number;
  /** The share of nearly black pixels. */
  dark: number;
};

const DARK_BELOW = 24;

export function exposure({ data }: Raster): Exposure {
  const levels = new Uint32Array(256);
  for (let at = 0; at < data.length; at += 4) levels[(luma(data[at]!, data[at + 1]!, data[at + 2]!) + 0.5) | 0]!++;
  const count = data.length / 4;
  const percentile = (share: number) => {
    let seen = 0;
    return levels.findIndex((own) => {
      seen += own;
      return seen >= share * count;
    });
  };
  const dark = levels.subarray(0, DARK_BELOW).reduce((total, own) => total + own, 0);
  return { p5: percentile(0.05), p95: percentile(0.95), dark: round3(dark / count) };
}

type PieceOptions = { region?: Rect; flipH?: boolean; flipV?: boolean };

/** The alpha of a drawn piece at each pixel of the w × h that it covers on the screen. */
export function pieceMask(texture: Raster, w: number, h: number, options: PieceOptions = {}): Uint8Array {
  const [left, top, width, height] = options.region ?? [0, 0, texture.width, texture.height];
  const texel = (start: number, place: number, size: number, cells: number, most: number) =>
    clamp(Math.floor(start + ((place + 0.5) * size) / cells), 0, most - 1);
  const mask = new Uint8Array(w * h);
  for (let y = 0; y < h; y++) {
    const row = texel(top, options.flipV ? h - 1 - y : y, height, h, texture.height) * texture.width;
    for (let x = 0; x < w; x++) {
      const column = texel(left, options.flipH ? w - 1 - x : x, width, w, texture.width);
      mask[y * w + x] = texture.data[(row + column) * 4 + 3]!;
    }
  }
  return mask;
}

/**
 * How many pixels of a texture's outline are tinted by the magenta key, and how many it has. A purple thing is tinted inside
 * as well: that is its own colour.
 */
export function keyFringe({ width, height, data }: Raster, key: Rgb = KEY_RGB): { count: number; edge: number } {
  let [count, edge] = [0, 0];
  let [own, inside] = [0, 0];
  if (key[0] <= 200 || key[1] >= 60 || key[2] <= 200) return { count, edge };
  const isClear = (x: number, y: number) =>
    x < 0 || y < 0 || x >= width || y >= height || data[(y * width + x) * 4 + 3]! < 16;
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const at = (y * width + x) * 4;
      if (data[at + 3]! < 16) continue;
      const isInside =
        data[at + 3]! >= 250 && !isClear(x - 1, y) && !isClear(x + 1, y) && !isClear(x, y - 1) && !isClear(x, y + 1);
      const [red, green, blue] = [data[at]!, data[at + 1]!, data[at + 2]!];
      const top = Math.max(red, green, blue);
      const isTinted =
        top >= 96 && Math.min(red, blue) - green >= 0.45 * top && Math.abs(red - blue) <= 0.45 * top ? 1 : 0;
      if (isInside) {
        inside++;
        own += isTinted;
      } else {
        edge++;
        count += isTinted;
      }
    }
  }
  return own * edge >= 0.5 * count * inside && own > 0 ? { count: 0, edge } : { count, edge };
}

type Mean = Pick<LabStats, "L" | "a" | "b">;

/** How far a piece stands out from its surroundings: in lightness, in colour, and in both. */
export function labGap(piece: Mean, around: Mean): { dL: number; dC: number; dE: number } {
  const dL = piece.L - around.L;
  const dC = Math.hypot(piece.a - around.a, piece.b - around.b);
  return { dL: round1(dL), dC: round1(dC), dE: round1(Math.hypot(dL, dC)) };
}
