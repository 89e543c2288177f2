import { luma, type Rgb } from "../../../shared/pictures/colours.ts";
import type { Raster } from "../../../shared/pictures/raster.ts";
import { KEY_RGB } from "../cutout/background.ts";
import type { LabStats } from "../light/lab.ts";
import { round1 } from "./seams.ts";

/** A rectangle as the game reports it, which may have fractions and reach out of the picture. */
export type Rect = readonly [x: number, y: number, width: number, height: number];

export type Exposure = {
  mean: number;
  /** The brightness that so many of a hundred pixels don't exceed. */
  p5: number;
  p50: number;
  p95: number;
  /** The shares of nearly black and nearly white pixels. */
  dark: number;
  bright: number;
};

const DARK_BELOW = 24;
const BRIGHT_FROM = 246;

export function exposure(picture: Raster, box: Rect = [0, 0, picture.width, picture.height]): Exposure {
  const [left, top, right, bottom] = clip(picture, box);
  const levels = new Uint32Array(256);
  const count = Math.max(0, right - left) * Math.max(0, bottom - top);
  let sum = 0;
  for (let y = top; y < bottom; y++) {
    for (let x = left; x < right; x++) {
      const at = (y * picture.width + x) * 4;
      const own = luma(picture.data[at]!, picture.data[at + 1]!, picture.data[at + 2]!);
      levels[(own + 0.5) | 0]!++;
      sum += own;
    }
  }
  const percentile = (share: number) => {
    let seen = 0;
    return levels.findIndex((own) => {
      seen += own;
      return seen >= share * count;
    });
  };
  const share = (from: number, to: number) => {
    const inside = levels.subarray(from, to).reduce((total, own) => total + own, 0);
    return Math.round((inside / Math.max(1, count)) * 1000) / 1000;
  };
  return {
    mean: round1(sum / Math.max(1, count)),
    p5: percentile(0.05),
    p50: percentile(0.5),
    p95: percentile(0.95),
    dark: share(0, DARK_BELOW),
    bright: share(BRIGHT_FROM, 256),
  };
}

/** The whole pixels of a picture that a rectangle touches, as [left, top, right, bottom], the last two excluded. */
export function clip({ width, height }: Raster, [x, y, w, h]: Rect): [number, number, number, number] {
  return [
    Math.max(0, Math.floor(x)),
    Math.max(0, Math.floor(y)),
    Math.min(width, Math.ceil(x + w)),
    Math.min(height, Math.ceil(y + h)),
  ];
}

type PieceOptions = { region?: Rect; flipH?: boolean; flipV?: boolean };

/** The alpha of a drawn piece at each pixel of the w × h that it covers on the screen. */
export function pieceMask(texture: Raster, w: number, h: number, options: PieceOptions = {}): Uint8Array {
  const [left, top, width, height] = options.region ?? [0, 0, texture.width, texture.height];
  const texel = (start: number, place: number, size: number, cells: number, most: number) =>
    Math.min(most - 1, Math.max(0, Math.floor(start + ((place + 0.5) * size) / cells)));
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

/** How many pixels of a texture's outline are tinted by the magenta key, and how many it has. */
export function keyFringe({ width, height, data }: Raster, key: Rgb = KEY_RGB): { count: number; edge: number } {
  let [count, edge] = [0, 0];
  if (key[0] <= 200 || key[1] >= 60 || key[2] <= 200) return { count, edge };
  const isClear = (x: number, y: number) =>
    x < 0 || y < 0 || x >= width || y >= height || data[(y * width + x) * 4 + 3]! < 16;
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const at = (y * width + x) * 4;
      if (data[at + 3]! < 16) continue;
      const isInside =
        data[at + 3]! >= 250 && !isClear(x - 1, y) && !isClear(x + 1, y) && !isClear(x, y - 1) && !isClear(x, y + 1);
      if (isInside) continue;
      edge++;
      const [red, green, blue] = [data[at]!, data[at + 1]!, data[at + 2]!];
      const top = Math.max(red, green, blue);
      if (top >= 96 && Math.min(red, blue) - green >= 0.45 * top && Math.abs(red - blue) <= 0.45 * top) count++;
    }
  }
  return { count, edge };
}

type Mean = Pick<LabStats, "L" | "a" | "b">;

/** How far a piece stands out from its surroundings: in lightness, in colour, and in both. */
export function labGap(piece: Mean, around: Mean): { dL: number; dC: number; dE: number } {
  const dL = piece.L - around.L;
  const dC = Math.hypot(piece.a - around.a, piece.b - around.b);
  return { dL: round1(dL), dC: round1(dC), dE: round1(Math.hypot(dL, dC)) };
}
