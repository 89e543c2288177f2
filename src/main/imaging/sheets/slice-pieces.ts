import { type Box, bounds, crop, type Raster, spread } from "../../../shared/pictures/raster.ts";
import { type Aspects, gridOrder, orderByShape } from "./piece-order.ts";
import { DRAWN, segments } from "./slice-frames.ts";

/** The pixels along each side of the cells that pieces are looked for in. */
const CELL = 4;

/** How many cells a loose bit may lie from the piece that it belongs to. */
const LOOSE = 6;

/** Smaller than this share of the smallest piece wanted, a part is a loose bit and no piece. */
const PART_OF_PIECE = 0.1;

/** Smaller than this share of the middle one, a piece is a speck, and the one that was asked for is missing. */
const LEAST_PIECE = 1 / 200;

/** A piece's box in cells, both ends included, and how many of them hold something. */
export type Part = { x0: number; y0: number; x1: number; y1: number; area: number };

/**
 * The boxes of separate pieces on a sheet, in the order in which they were asked for; null when there are fewer. An object
 * drawn in parts, such as three rocks, is one piece.
 */
export function slicePieces(cutOut: Raster, count: number, aspects: Aspects = []): Box[] | null {
  if (count === 0) return [];
  const parts = partsOn(cutOut, count);
  if (!parts) return null;
  const large = parts.filter(({ area }) => area >= PART_OF_PIECE * parts[count - 1]!.area);
  const pieces = joinNearest(large, count);
  const areas = pieces.map(({ area }) => area).sort((a, b) => a - b);
  if (areas[0]! < LEAST_PIECE * areas[count >> 1]!) return null;
  for (const part of parts.slice(large.length)) {
    const gaps = pieces.map((piece) => gapOf(piece, part));
    const least = Math.min(...gaps);
    if (least <= LOOSE) widen(pieces[gaps.indexOf(least)]!, part);
  }
  const boxes = readingOrder(pieces).flatMap(({ x0, y0, x1, y1 }) => {
    const [x, y] = [x0 * CELL, y0 * CELL];
    const [right, bottom] = [Math.min(cutOut.width, (x1 + 1) * CELL), Math.min(cutOut.height, (y1 + 1) * CELL)];
    return bounds(cutOut, undefined, { x, y, w: right - x, h: bottom - y }) ?? [];
  });
  if (boxes.length < count) return null;
  return gridOrder(boxes, aspects) ?? orderByShape(boxes, aspects);
}

/** Pieces drawn in rows of known counts, row after row; null when there are fewer. */
export function sliceRows(cutOut: Raster, counts: readonly number[], aspects: readonly Aspects[] = []): Box[] | null {
  if (counts.length <= 1) return slicePieces(cutOut, counts[0] ?? 0, aspects[0]);
  const { width, height, data } = cutOut;
  const isFilled = Array.from({ length: height }, (_, y) => {
    for (let at = y * width * 4 + 3; at < (y + 1) * width * 4; at += 4) if (data[at]! >= DRAWN) return 1;
    return 0;
  });
  const rows = segments(isFilled, 0, height, 1);
  if (rows.length < counts.length) return null;
  while (rows.length > counts.length) {
    const gaps = rows.slice(1).map(({ start }, i) => start - rows[i]!.end);
    const nearest = gaps.indexOf(Math.min(...gaps));
    rows[nearest]!.end = rows[nearest + 1]!.end;
    rows.splice(nearest + 1, 1);
  }
  const boxes: Box[] = [];
  for (const [i, { start, end }] of rows.entries()) {
    const band = crop(cutOut, { x: 0, y: start, w: width, h: end - start + 1 });
    const pieces = slicePieces(band, counts[i]!, aspects[i]);
    if (!pieces) return null;
    boxes.push(...pieces.map((box) => ({ ...box, y: box.y + start })));
  }
  return boxes;
}

/** The connected parts of a picture, the largest first. Looks closer when parts that lie near each other are too few. */
function partsOn(cutOut: Raster, count: number): Part[] | null {
  const { width, height, data } = cutOut;
  const [columns, rows] = [Math.ceil(width / CELL), Math.ceil(height / CELL)];
  const isFilled = new Uint8Array(columns * rows);
  for (let y = 0, at = 3; y < height; y++) {
    const row = Math.floor(y / CELL) * columns;
    for (let x = 0; x < width; x++, at += 4) if (data[at]! >= DRAWN) isFilled[row + Math.floor(x / CELL)] = 1;
  }
  for (const reach of [2, 1, 0]) {
    const parts = partsAt(isFilled, columns, rows, reach);
    if (parts.length >= count) return parts.sort((a, b) => b.area - a.area);
  }
  return null;
}

/** The parts that hang together, also over gaps of up to twice `reach` cells. */
export function partsAt(isFilled: Uint8Array, columns: number, rows: number, reach: number): Part[] {
  const grown = new Uint8Array(columns * rows);
  isFilled.forEach((filled, cell) => {
    if (filled === 0) return;
    const x = cell % columns;
    const y = (cell - x) / columns;
    for (let row = Math.max(0, y - reach); row <= Math.min(rows - 1, y + reach); row++) {
      grown.fill(1, row * columns + Math.max(0, x - reach), row * columns + Math.min(columns - 1, x + reach) + 1);
    }
  });
  const queue = new Int32Array(columns * rows);
  const parts: Part[] = [];
  const accept = (cell: number) => {
    if (grown[cell] === 0) return false;
    grown[cell] = 0;
    return true;
  };
  for (let start = 0; start < grown.length; start++) {
    if (!accept(start)) continue;
    queue[0] = start;
    const count = spread({ width: columns, height: rows }, queue, 1, accept);
    const part: Part = { x0: columns, y0: rows, x1: 0, y1: 0, area: 0 };
    for (const cell of queue.subarray(0, count)) {
      const x = cell % columns;
      const y = (cell - x) / columns;
      widen(part, { x0: x, y0: y, x1: x, y1: y, area: isFilled[cell]! });
    }
    parts.push(part);
  }
  return parts;
}

/** Joins the two nearest parts until so many are left. */
function joinNearest(parts: readonly Part[], count: number): Part[] {
  const left = parts.map((part) => ({ ...part }));
  while (left.length > count) {
    let nearest: [Part, Part] | null = null;
    let least = Number.POSITIVE_INFINITY;
    for (const [i, a] of left.entries()) {
      for (const b of left.slice(i + 1)) {
        const gap = gapOf(a, b);
        if (gap >= least) continue;
        least = gap;
        nearest = [a, b];
      }
    }
    const [a, b] = nearest!;
    widen(a, b);
    left.splice(left.indexOf(b), 1);
  }
  return left;
}

function gapOf(a: Part, b: Part): number {
  const across = Math.max(0, Math.max(a.x0, b.x0) - Math.min(a.x1, b.x1));
  return across + Math.max(0, Math.max(a.y0, b.y0) - Math.min(a.y1, b.y1));
}

function widen(part: Part, by: Part): void {
  part.x0 = Math.min(part.x0, by.x0);
  part.y0 = Math.min(part.y0, by.y0);
  part.x1 = Math.max(part.x1, by.x1);
  part.y1 = Math.max(part.y1, by.y1);
  part.area += by.area;
}

/** Row by row, each from the left. Pieces that overlap well in height stand in one row. */
function readingOrder(pieces: readonly Part[]): Part[] {
  const rows: Part[][] = [];
  for (const piece of pieces.toSorted((a, b) => a.y0 - b.y0)) {
    const row = rows.find((others) =>
      others.some((other) => {
        const overlap = Math.min(piece.y1, other.y1) - Math.max(piece.y0, other.y0);
        return overlap > 0.4 * Math.min(piece.y1 - piece.y0, other.y1 - other.y0);
      }),
    );
    if (row) row.push(piece);
    else rows.push([piece]);
  }
  return rows.flatMap((row) => row.sort((a, b) => a.x0 - b.x0));
}
