/**
 * Reduces a drawn picture to pixel art without losing its ink. The plain reduction takes each cell's median colour, in
 * which thin dark lines and small eyes drown.
 */
import { luma, medianOf, type Rgb } from "../../pictures/colours.ts";
import { cellSpan, downsampleInto } from "../../pictures/pixel-art.ts";
import { type Raster, SOLID } from "../../pictures/raster.ts";

/** A pixel is ink when it is darker than its cell by this much. */
const INK_DARKER = 64;
/** From this share of ink on, a cell on the crest of a line takes its colour, and from the next any cell. */
const INK_CREST = 0.12;
const INK_SURE = 0.34;
/** A neighbour no lighter than the ink by more shows the line already. */
const INK_DRAWN = 24;
const MARK_DARK = 80;
/** A mark is small: so many cells wide and tall at most, and it covers so much of one at least. */
const MARK_COLS = 2;
const MARK_ROWS = 3;
const MARK_LEAST = 0.2;

/** A small dark spot inside the figure: an eye, a button. */
type InkMark = {
  /** Its pixels in the source. */
  pixels: number[];
  /** The cells that it covers, as [from, to). */
  cols: [number, number];
  rows: [number, number];
  rgb: Rgb;
};

function lumaAt(data: Uint8Array, at: number): number {
  return luma(data[at]!, data[at + 1]!, data[at + 2]!);
}

/** The marks of a picture whose cells are `sx` by `sy` pixels. */
function marksOf({ width, height, data }: Raster, sx: number, sy: number): InkMark[] {
  const isSolid = (pixel: number) => data[pixel * 4 + 3]! >= SOLID;
  const isDark = (pixel: number) => isSolid(pixel) && lumaAt(data, pixel * 4) < MARK_DARK;
  const taken = new Uint8Array(width * height);
  const marks: InkMark[] = [];
  for (let start = 0; start < taken.length; start++) {
    if (taken[start] || !isDark(start)) continue;
    taken[start] = 1;
    const pixels = [start];
    let touchesEdge = false;
    let [x0, x1, y0, y1, sumX, sumY] = [width, 0, height, 0, 0, 0];
    for (const pixel of pixels) {
      const [x, y] = [pixel % width, Math.floor(pixel / width)];
      [x0, x1] = [Math.min(x0, x), Math.max(x1, x + 1)];
      [y0, y1] = [Math.min(y0, y), Math.max(y1, y + 1)];
      sumX += x + 0.5;
      sumY += y + 0.5;
      const around = [
        x > 0 && pixel - 1,
        x < width - 1 && pixel + 1,
        y > 0 && pixel - width,
        y < height - 1 && pixel + width,
      ];
      for (const next of around) {
        if (next === false || !isSolid(next)) touchesEdge = true;
        else if (!taken[next] && isDark(next)) {
          taken[next] = 1;
          pixels.push(next);
        }
      }
    }
    const isSmall = x1 - x0 <= MARK_COLS * sx && y1 - y0 <= MARK_ROWS * sy;
    if (touchesEdge || !isSmall || pixels.length < MARK_LEAST * sx * sy) continue;
    const cells = (from: number, to: number, middle: number, size: number): [number, number] => {
      const count = Math.max(1, Math.round((to - from) / size));
      const first = Math.round(middle / size - count / 2);
      return [first, first + count];
    };
    marks.push({
      pixels,
      cols: cells(x0, x1, sumX / pixels.length, sx),
      rows: cells(y0, y1, sumY / pixels.length, sy),
      rgb: medianOf(data, pixels)!,
    });
  }
  return marks;
}

export function inkDownsampleInto(source: Raster, out: Raster): void {
  downsampleInto(source, out);
  const { width, height, data } = out;
  const marks = marksOf(source, source.width / width, source.height / height);
  const marked = new Uint8Array(source.width * source.height);
  for (const { pixels } of marks) for (const pixel of pixels) marked[pixel] = 1;

  const isClear = (x: number, y: number) =>
    x < 0 || y < 0 || x >= width || y >= height || data[(y * width + x) * 4 + 3]! < SOLID;
  const shares = new Float32Array(width * height);
  const lumas = new Float32Array(width * height).fill(Number.POSITIVE_INFINITY); // a clear cell shows no line
  const inks: (Rgb | undefined)[] = new Array(width * height);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (isClear(x, y)) continue;
      const cell = y * width + x;
      lumas[cell] = lumaAt(data, cell * 4);
      const columns = reach(x, width, source.width, isClear(x - 1, y), isClear(x + 1, y));
      const rows = reach(y, height, source.height, isClear(x, y - 1), isClear(x, y + 1));
      const { ink, solid } = inkIn(source, marked, columns, rows, lumaAt(data, cell * 4) - INK_DARKER);
      if (ink.length === 0) continue;
      shares[cell] = ink.length / Math.max(1, solid);
      inks[cell] = medianOf(source.data, ink)!;
    }
  }

  const shareAt = (x: number, y: number) => (x < 0 || y < 0 || x >= width || y >= height ? 0 : shares[y * width + x]!);
  const lumaOf = (x: number, y: number) =>
    x < 0 || y < 0 || x >= width || y >= height ? Number.POSITIVE_INFINITY : lumas[y * width + x]!;
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const cell = y * width + x;
      const share = shares[cell]!;
      const ink = inks[cell];
      if (!ink || share < INK_CREST) continue;
      const isCrest =
        (share > shareAt(x - 1, y) && share >= shareAt(x + 1, y)) ||
        (share > shareAt(x, y - 1) && share >= shareAt(x, y + 1));
      if (share < INK_SURE && !isCrest) continue;
      const around = Math.min(lumaOf(x - 1, y), lumaOf(x + 1, y), lumaOf(x, y - 1), lumaOf(x, y + 1));
      if (around <= luma(...ink) + INK_DRAWN) continue;
      data.set(ink, cell * 4);
    }
  }

  for (const { cols, rows, rgb } of marks) {
    for (let y = Math.max(0, rows[0]); y < Math.min(height, rows[1]); y++) {
      for (let x = Math.max(0, cols[0]); x < Math.min(width, cols[1]); x++) {
        if (!isClear(x, y)) data.set(rgb, (y * width + x) * 4);
      }
    }
  }
}

/** A cell's part of the source, half a cell further where the figure ends: its outline is drawn just outside. */
function reach(cell: number, cells: number, pixels: number, before: boolean, after: boolean): [number, number] {
  const [inner] = cellSpan(cell, cells, pixels);
  const from = before ? Math.max(0, Math.floor(((cell - 0.5) * pixels) / cells)) : inner;
  const to = Math.floor(((cell + (after ? 1.5 : 1)) * pixels) / cells);
  return [from, Math.min(pixels, Math.max(from + 1, to))];
}

function inkIn(
  { width, data }: Raster,
  marked: Uint8Array,
  columns: [number, number],
  rows: [number, number],
  darkest: number,
): { ink: number[]; solid: number } {
  const ink: number[] = [];
  let solid = 0;
  for (let y = rows[0]; y < rows[1]; y++) {
    for (let pixel = y * width + columns[0]; pixel < y * width + columns[1]; pixel++) {
      if (data[pixel * 4 + 3]! < SOLID) continue;
      solid++;
      if (!marked[pixel] && lumaAt(data, pixel * 4) <= darkest) ink.push(pixel);
    }
  }
  return { ink, solid };
}
