import { blank, type Raster, SOLID } from "./raster.ts";

/** The rim of a cell that its colour isn't taken from: what is drawn there belongs as much to the next cell. */
const MARGIN = 0.2;

/** From this cover on a cell can be part of a line thinner than a pixel. */
const THIN_LINE = 0.25;

/**
 * The part of a source's side that a target cell covers, as [from, to). Multiplied first, since a rounded scale would
 * miss the last column of one size in fourteen.
 */
export function cellSpan(cell: number, cells: number, pixels: number): [from: number, to: number] {
  const from = Math.floor((cell * pixels) / cells);
  return [from, Math.max(from + 1, Math.floor(((cell + 1) * pixels) / cells))];
}

/** A smooth picture reduced to pixel art: every pixel solid or clear, and in a colour that its part of the picture has. */
export function pixelDownsample(source: Raster, width: number, height: number): Raster {
  const out = blank(width, height);
  downsampleInto(source, out);
  return out;
}

/** Reduces a picture into another, whose size says how far. */
export function downsampleInto(source: Raster, out: Raster): void {
  const { width, height } = out;
  const columns = Array.from({ length: width }, (_, x) => cellSpan(x, width, source.width));
  const rows = Array.from({ length: height }, (_, y) => cellSpan(y, height, source.height));
  const cover = coverOf(source, columns, rows);
  out.data.fill(0);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const cell = y * width + x;
      const isLine = cover[cell]! < 0.5 && isThinLine(cover, width, height, x, y);
      if (cover[cell]! < 0.5 && !isLine) continue;
      const colour = medianColour(source, inner(columns[x]!), inner(rows[y]!));
      if (colour) out.data.set(colour, cell * 4);
      else if (isLine) out.data.set(medianColour(source, columns[x]!, rows[y]!)!, cell * 4);
    }
  }
}

type Span = [from: number, to: number];

function inner([from, to]: Span): Span {
  const margin = Math.floor(MARGIN * (to - from));
  return [from + margin, to - margin];
}

/** The share of each cell that is solid. */
function coverOf({ width, data }: Raster, columns: Span[], rows: Span[]): Float64Array {
  const cover = new Float64Array(columns.length * rows.length);
  rows.forEach(([top, bottom], row) => {
    columns.forEach(([left, right], column) => {
      let solid = 0;
      for (let y = top; y < bottom; y++) {
        for (let i = (y * width + left) * 4 + 3, end = (y * width + right) * 4; i < end; i += 4) {
          if (data[i]! >= SOLID) solid++;
        }
      }
      cover[row * columns.length + column] = solid / ((right - left) * (bottom - top));
    });
  });
  return cover;
}

/**
 * A spear thinner than a pixel covers no cell by half, and would become a dashed line. So the cell that holds most of it
 * counts too. Beside a full cell it is the edge of something round, which would get corners.
 */
function isThinLine(cover: Float64Array, width: number, height: number, x: number, y: number): boolean {
  const at = y * width + x;
  const own = cover[at]!;
  if (own < THIN_LINE) return false;
  const left = x > 0 ? cover[at - 1]! : 0;
  const right = x < width - 1 ? cover[at + 1]! : 0;
  const above = y > 0 ? cover[at - width]! : 0;
  const below = y < height - 1 ? cover[at + width]! : 0;
  if (left === 1 || right === 1 || above === 1 || below === 1) return false;
  return (own > left && own >= right) || (own > above && own >= below);
}

const counts = [new Uint32Array(256), new Uint32Array(256), new Uint32Array(256)] as const;

/** The median of each channel over the solid pixels, fully opaque; null when there are none. */
function medianColour({ width, data }: Raster, [left, right]: Span, [top, bottom]: Span): number[] | null {
  const [reds, greens, blues] = counts;
  let solid = 0;
  for (let y = top; y < bottom; y++) {
    for (let i = (y * width + left) * 4, end = (y * width + right) * 4; i < end; i += 4) {
      if (data[i + 3]! < SOLID) continue;
      reds[data[i]!]!++;
      greens[data[i + 1]!]!++;
      blues[data[i + 2]!]!++;
      solid++;
    }
  }
  if (solid === 0) return null;
  return [takeMedian(reds, solid), takeMedian(greens, solid), takeMedian(blues, solid), 255];
}

/** The value at the middle of the sorted ones, the upper for an even number. Leaves the counts at 0 for the next. */
function takeMedian(valueCounts: Uint32Array, total: number): number {
  let value = 0;
  for (let seen = valueCounts[0]!; seen <= total >> 1; seen += valueCounts[value]!) value++;
  valueCounts.fill(0);
  return value;
}
