import { clamp } from "../../shared/numbers.ts";
import { cellSpan } from "../../shared/pictures/pixel-art.ts";
import { blank, filledRaster, type Raster } from "../../shared/pictures/raster.ts";

/** The source pixels that make up one target pixel along one side: from `first` on, each with its weight. */
type Taps = { first: number; weights: readonly number[]; total: number };

/**
 * Smooth art in another size: the mean of the pixels under each new one, or a blend of the nearest where it grows. What is
 * clear adds no colour, so that edges don't darken. Pixel art grows with `scaleImage`.
 */
export function resize(source: Raster, width: number, height: number): Raster {
  const out = blank(width, height);
  const columns = Array.from({ length: width }, (_, x) => taps(x, width, source.width));
  const sums = new Float64Array(source.width * 4); // one row's colours times their alphas, and the alphas
  for (let y = 0; y < height; y++) {
    const rows = taps(y, height, source.height);
    sumRows(source, rows, sums);
    for (let x = 0; x < width; x++) {
      const { first, weights, total } = columns[x]!;
      let [red, green, blue, alpha] = [0, 0, 0, 0];
      for (let k = 0, i = first * 4; k < weights.length; k++, i += 4) {
        const weight = weights[k]!;
        red += sums[i]! * weight;
        green += sums[i + 1]! * weight;
        blue += sums[i + 2]! * weight;
        alpha += sums[i + 3]! * weight;
      }
      if (alpha === 0) continue;
      const at = (y * width + x) * 4;
      out.data[at] = Math.round(red / alpha);
      out.data[at + 1] = Math.round(green / alpha);
      out.data[at + 2] = Math.round(blue / alpha);
      out.data[at + 3] = Math.round(alpha / (rows.total * total));
    }
  }
  return out;
}

function sumRows({ width, data }: Raster, { first, weights }: Taps, sums: Float64Array): void {
  sums.fill(0);
  weights.forEach((weight, k) => {
    for (let i = 0, from = (first + k) * width * 4; i < sums.length; i += 4, from += 4) {
      const alpha = data[from + 3]! * weight;
      if (alpha === 0) continue;
      sums[i]! += data[from]! * alpha;
      sums[i + 1]! += data[from + 1]! * alpha;
      sums[i + 2]! += data[from + 2]! * alpha;
      sums[i + 3]! += alpha;
    }
  });
}

function taps(cell: number, cells: number, pixels: number): Taps {
  if (cells <= pixels) {
    const [from, to] = cellSpan(cell, cells, pixels);
    return { first: from, weights: new Array(to - from).fill(1), total: to - from };
  }
  const centre = clamp(((cell + 0.5) * pixels) / cells - 0.5, 0, pixels - 1);
  const first = Math.floor(centre);
  const next = centre - first;
  return { first, weights: next === 0 ? [1] : [1 - next, next], total: 1 };
}

/**
 * The same as `resize`, for who needs one picture in many sizes: for each pixel is kept what all those above and left of it
 * add up to, so that a smaller picture costs no more than its own pixels.
 */
export function resizer(source: Raster): (width: number, height: number) => Raster {
  const { width: sourceWidth, height: sourceHeight, data } = source;
  const stride = (sourceWidth + 1) * 4;
  const sums = new Float64Array(stride * (sourceHeight + 1)); // colours times their alphas, and the alphas
  for (let y = 0, from = 0, to = stride + 4; y < sourceHeight; y++, to += 4) {
    let [red, green, blue, alpha] = [0, 0, 0, 0];
    for (let x = 0; x < sourceWidth; x++, from += 4, to += 4) {
      const own = data[from + 3]!;
      red += data[from]! * own;
      green += data[from + 1]! * own;
      blue += data[from + 2]! * own;
      alpha += own;
      sums[to] = sums[to - stride]! + red;
      sums[to + 1] = sums[to + 1 - stride]! + green;
      sums[to + 2] = sums[to + 2 - stride]! + blue;
      sums[to + 3] = sums[to + 3 - stride]! + alpha;
    }
  }
  return (width, height) => {
    if (width > sourceWidth || height > sourceHeight) return resize(source, width, height);
    const out = blank(width, height);
    const columns = Array.from({ length: width }, (_, x) => cellSpan(x, width, sourceWidth));
    for (let y = 0, at = 0; y < height; y++) {
      const [top, bottom] = cellSpan(y, height, sourceHeight);
      for (const [left, right] of columns) {
        const [a, b, c, d] = [
          top * stride + left * 4,
          top * stride + right * 4,
          bottom * stride + left * 4,
          bottom * stride + right * 4,
        ];
        const sum = (i: number) => sums[d + i]! - sums[c + i]! - sums[b + i]! + sums[a + i]!;
        const alpha = sum(3);
        if (alpha > 0) {
          for (let i = 0; i < 3; i++) out.data[at + i] = Math.round(sum(i) / alpha);
          out.data[at + 3] = Math.round(alpha / ((bottom - top) * (right - left)));
        }
        at += 4;
      }
    }
    return out;
  };
}

/** A picture in another size: smooth, or by copying pixels, which is how pixel art grows. */
export function scaleImage(source: Raster, width: number, height: number, nearest = false): Raster {
  const [w, h] = [Math.max(1, width), Math.max(1, height)];
  if (!nearest) return resize(source, w, h);
  const out = blank(w, h);
  for (let y = 0; y < h; y++) {
    const row = Math.floor((y * source.height) / h) * source.width;
    for (let x = 0; x < w; x++) {
      const from = (row + Math.floor((x * source.width) / w)) * 4;
      const to = (y * w + x) * 4;
      out.data[to] = source.data[from]!;
      out.data[to + 1] = source.data[from + 1]!;
      out.data[to + 2] = source.data[from + 2]!;
      out.data[to + 3] = source.data[from + 3]!;
    }
  }
  return out;
}

const SHEET_GROUND = [32, 34, 38] as const;

/** Several pictures as one: each as large as its cell allows, on a dark ground. */
export function boardSheet(pictures: readonly Raster[], cell = 384, gap = 8): Raster {
  const columns = Math.ceil(Math.sqrt(Math.max(1, pictures.length)));
  const rows = Math.ceil(Math.max(1, pictures.length) / columns);
  const sheet = filledRaster(columns * cell + (columns + 1) * gap, rows * cell + (rows + 1) * gap, SHEET_GROUND);
  pictures.forEach((picture, k) => {
    const scale = Math.min(cell / picture.width, cell / picture.height);
    const w = Math.max(1, Math.round(picture.width * scale));
    const h = Math.max(1, Math.round(picture.height * scale));
    const left = gap + (k % columns) * (cell + gap) + Math.floor((cell - w) / 2);
    const top = gap + Math.floor(k / columns) * (cell + gap) + Math.floor((cell - h) / 2);
    layOver(sheet, resize(picture, w, h), left, top);
  });
  return sheet;
}

/** Blends a picture over an opaque one, in place. What lies outside is left out. */
export function layOver(ground: Raster, picture: Raster, left: number, top: number): void {
  const lastRow = Math.min(picture.height, ground.height - top);
  const lastColumn = Math.min(picture.width, ground.width - left);
  for (let y = Math.max(0, -top); y < lastRow; y++) {
    for (let x = Math.max(0, -left); x < lastColumn; x++) {
      const from = (y * picture.width + x) * 4;
      const alpha = picture.data[from + 3]! / 255;
      if (alpha === 0) continue;
      const to = ((top + y) * ground.width + left + x) * 4;
      for (let c = 0; c < 3; c++) {
        ground.data[to + c] = Math.round(picture.data[from + c]! * alpha + ground.data[to + c]! * (1 - alpha));
      }
      ground.data[to + 3] = 255;
    }
  }
}
