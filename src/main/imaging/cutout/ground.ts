import { hue, type Rgb } from "../../../shared/pictures/colours.ts";
import { type Box, crop, filledRaster, type Raster, SOLID } from "../../../shared/pictures/raster.ts";

/** What a figure stands on: a colour that may change slowly across the picture. */
export type Ground = {
  /** The backdrop's colour behind every pixel, four bytes each. Shadows and lights on it are added as they are found. */
  data: Uint8Array;
  /** In the middle of the border. */
  colour: Rgb;
  /** So colourful that it can be told from the figure wherever it shows. */
  isKey: boolean;
  /** How far a pixel's colour may lie from it and still be nothing but backdrop. */
  near: number;
  /** The side, in pixels, of the cells on which it is decided what the key's colour means: grain is gone there. */
  cell: number;
};

/** A picture has at most so many cells across. */
const MOST_CELLS = 512;

const cellSide = ({ width, height }: Raster) => Math.max(1, Math.ceil(Math.max(width, height) / MOST_CELLS));

/** Colours nearer than this to a backdrop's may be its own unevenness. */
export const NEAR = 34;

/** An upload that is trimmed to its edges may touch all four sides, but hardly fills all four corners. */
export function isCutOut({ width, height, data }: Raster): boolean {
  const corners = [0, width - 1, (height - 1) * width, height * width - 1];
  if (corners.some((pixel) => data[pixel * 4 + 3] === 0)) return true;
  let clear = 0;
  const isClear = (pixel: number) => data[pixel * 4 + 3]! < SOLID;
  for (let x = 0; x < width; x++) clear += Number(isClear(x)) + Number(isClear((height - 1) * width + x));
  for (let y = 0; y < height; y++) clear += Number(isClear(y * width)) + Number(isClear(y * width + width - 1));
  return clear > width + height;
}

/** A backdrop is followed on a coarser grid, of so many cells across. */
const CELLS = 96;

/** Cells of one colour vary by no more, and neighbours differ by no more. */
const FLAT = 9;
const STEP = 12;

/** How much of the border a key and a plain backdrop cover at least. */
const LEAST_KEY = 0.4;
const LEAST_PLAIN = 0.88;

/** How far the backdrop strays from a smooth surface by itself. What is further off is a shadow or a light. */
const STRAY = 5;

/** So many cells besides those at the border tell its surface. */
const SAMPLES = 600;

type Grid = { across: number; down: number; side: number; means: Float32Array; spreads: Float32Array };

/** Follows the backdrop from the border inwards, and lays a smooth surface through it. Null when the border isn't one colour. */
export function findGround(picture: Raster): Ground | null {
  const { width, height, data } = picture;
  const grid = gridOf(picture);
  const { across, down, side, means, spreads } = grid;
  const isBorder = (cell: number) =>
    cell < across || cell >= across * (down - 1) || cell % across === 0 || cell % across === across - 1;
  const piece = largestPiece(grid, isBorder);
  if (!piece) return null;
  const places = piece.cells.filter(isBorder).map((cell) => {
    const x = Math.min(width - 1, (cell % across) * side + (side >> 1));
    return (Math.min(height - 1, Math.floor(cell / across) * side + (side >> 1)) * width + x) * 4;
  });
  const middle = (c: number) => places.map((at) => data[at + c]!).sort((a, b) => a - b)[places.length >> 1]!;
  const colour: Rgb = [middle(0), middle(1), middle(2)];
  const span = Math.max(...colour) - Math.min(...colour);
  const keyHue = hue(...colour);
  const isKey = span > 100 || (span > 60 && keyHue >= 285 && keyHue <= 345);
  if (piece.share < (isKey ? LEAST_KEY : LEAST_PLAIN)) return null;

  const noise = Float32Array.from(piece.cells, (cell) => spreads[cell]!).sort()[piece.cells.length >> 1]!;
  const every = Math.ceil(piece.cells.length / SAMPLES);
  const samples = piece.cells.filter((cell, n) => n % every === 0 || isBorder(cell));
  const nodes = surfaceThrough(grid, samples, isBorder);
  // Where the backdrop shows, its own colours count.
  for (const cell of piece.cells) {
    const at = cell * 3;
    const [r, g, b] = [means[at]! - nodes[at]!, means[at + 1]! - nodes[at + 1]!, means[at + 2]! - nodes[at + 2]!];
    const weight = 1 / (1 + ((r * r + g * g + b * b) / (STRAY * STRAY)) ** 2);
    nodes[at]! += weight * r;
    nodes[at + 1]! += weight * g;
    nodes[at + 2]! += weight * b;
  }
  return {
    data: between(nodes, grid, picture),
    colour,
    isKey,
    near: Math.min(NEAR, 11 + 3 * noise),
    cell: cellSide(picture),
  };
}

/** The mean colour of every cell, and how much the colours in it vary. */
function gridOf({ width, height, data }: Raster): Grid {
  const side = Math.max(1, Math.ceil(Math.max(width, height) / CELLS));
  const [across, down] = [Math.ceil(width / side), Math.ceil(height / side)];
  const means = new Float32Array(across * down * 3);
  const spreads = new Float32Array(across * down);
  const every = Math.max(1, side >> 2);
  // Without lists, and in a function of its own, this takes a fifth of the time.
  const look = (cell: number) => {
    const left = (cell % across) * side;
    const top = Math.floor(cell / across) * side;
    const right = Math.min(width, left + side);
    const bottom = Math.min(height, top + side);
    let count = 0;
    let r = 0;
    let g = 0;
    let b = 0;
    let squares = 0;
    for (let y = top; y < bottom; y += every) {
      for (let x = left; x < right; x += every) {
        const at = (y * width + x) * 4;
        const red = data[at]!;
        const green = data[at + 1]!;
        const blue = data[at + 2]!;
        count++;
        r += red;
        g += green;
        b += blue;
        squares += red * red + green * green + blue * blue;
      }
    }
    means[cell * 3] = r / count;
    means[cell * 3 + 1] = g / count;
    means[cell * 3 + 2] = b / count;
    spreads[cell] = Math.sqrt(Math.max(0, squares / count - (r * r + g * g + b * b) / (count * count)));
  };
  for (let cell = 0; cell < spreads.length; cell++) look(cell);
  return { across, down, side, means, spreads };
}

/** Pieces that a thing parts, such as a rope across the picture, differ by no more. */
const PARTED = 36;

/** The slowly changing colour that covers most of the border, and how much of it. */
function largestPiece({ across, means, spreads }: Grid, isBorder: (cell: number) => boolean) {
  const apart = (a: number, b: number) => {
    let sum = 0;
    for (let c = 0; c < 3; c++) sum += (means[a * 3 + c]! - means[b * 3 + c]!) ** 2;
    return Math.sqrt(sum);
  };
  const seen = new Uint8Array(spreads.length);
  const pieces: { cells: number[]; covered: number }[] = [];
  let border = 0;
  for (let start = 0; start < seen.length; start++) {
    if (!isBorder(start)) continue;
    border++;
    if (seen[start] === 1 || spreads[start]! > FLAT) continue;
    seen[start] = 1;
    const cells = [start];
    let covered = 0;
    for (const cell of cells) {
      if (isBorder(cell)) covered++;
      const x = cell % across;
      for (const next of [x > 0 ? cell - 1 : -1, x < across - 1 ? cell + 1 : -1, cell - across, cell + across]) {
        if (next < 0 || next >= seen.length || seen[next] === 1) continue;
        if (spreads[next]! > FLAT || apart(cell, next) > STEP) continue;
        seen[next] = 1;
        cells.push(next);
      }
    }
    pieces.push({ cells, covered });
  }
  const [largest] = pieces.sort((a, b) => b.covered - a.covered);
  if (!largest) return null;
  const alike = pieces.filter(({ cells }) => apart(cells[0]!, largest.cells[0]!) < PARTED);
  const covered = alike.reduce((sum, piece) => sum + piece.covered, 0);
  return { cells: alike.flatMap(({ cells }) => cells), share: covered / border };
}

/** How far off a colour may lie before it counts for less. */
const OFF = 4;

/** A colour's place in the picture, as a surface of the second degree has it. */
const TERMS = 6;

/** The colours of a smooth surface in every cell. It fits the samples at the border first, and then all but the odd ones. */
function surfaceThrough(
  { across, down, means }: Grid,
  samples: readonly number[],
  isBorder: (cell: number) => boolean,
): Float32Array {
  const terms = new Float64Array(across * down * TERMS);
  for (let cell = 0; cell < across * down; cell++) {
    const x = (2 * (cell % across)) / across - 1;
    const y = (2 * Math.floor(cell / across)) / down - 1;
    terms.set([1, x, y, x * x, x * y, y * y], cell * TERMS);
  }
  const nodes = new Float32Array(means.length);
  const atBorder = samples.filter(isBorder);
  for (let c = 0; c < 3; c++) {
    const start = means[atBorder[0]! * 3 + c]!;
    const offsetOf = (cell: number) => means[cell * 3 + c]! - start;
    let fit = solve(equations(terms, atBorder, offsetOf));
    for (let round = 1; round < 6; round++) fit = solve(equations(terms, samples, offsetOf, fit));
    for (let cell = 0; cell < across * down; cell++) nodes[cell * 3 + c] = start + valueAt(terms, cell, fit);
  }
  return nodes;
}

function valueAt(terms: Float64Array, cell: number, fit: Float64Array): number {
  let value = 0;
  for (let i = 0; i < TERMS; i++) value += terms[cell * TERMS + i]! * fit[i]!;
  return value;
}

/** What the terms' shares must fulfil to come nearest to the samples. What is far off the last fit counts for little. */
function equations(
  terms: Float64Array,
  samples: readonly number[],
  offsetOf: (cell: number) => number,
  last?: Float64Array,
): Float64Array[] {
  const rows = Array.from({ length: TERMS }, (_, i) => {
    const row = new Float64Array(TERMS + 1);
    if (i > 0) row[i] = 1;
    return row;
  });
  for (const cell of samples) {
    const value = offsetOf(cell);
    const off = last ? (value - valueAt(terms, cell, last)) / OFF : 0;
    const weight = 1 / (1 + off * off) ** 2;
    for (let i = 0; i < TERMS; i++) {
      const row = rows[i]!;
      const own = weight * terms[cell * TERMS + i]!;
      for (let j = 0; j < TERMS; j++) row[j]! += own * terms[cell * TERMS + j]!;
      row[TERMS]! += own * value;
    }
  }
  return rows;
}

/** Solves a few equations, whose last column is what they come to. */
function solve(rows: Float64Array[]): Float64Array {
  const count = rows.length;
  for (let i = 0; i < count; i++) {
    const pivot = rows[i]!;
    for (let other = 0; other < count; other++) {
      if (other === i || pivot[i] === 0) continue;
      const times = rows[other]![i]! / pivot[i]!;
      for (let j = i; j <= count; j++) rows[other]![j]! -= times * pivot[j]!;
    }
  }
  return Float64Array.from(rows, (row, i) => (row[i] === 0 ? 0 : row[count]! / row[i]!));
}

/** A colour for every pixel, from those in the middles of the cells. */
function between(nodes: Float32Array, { across, down, side }: Grid, { width, height }: Raster): Uint8Array {
  const out = new Uint8Array(width * height * 4);
  const row = new Float32Array(across * 3 + 3);
  const places = Array.from({ length: width }, (_, x) => Math.min(across - 1, Math.max(0, (x + 0.5) / side - 0.5)));
  const lefts = Int32Array.from(places, (place) => Math.floor(place) * 3);
  const shares = Float32Array.from(places, (place) => place - Math.floor(place));
  const alike = Math.max(1, side >> 3); // so many rows differ by less than a level
  for (let y = 0, at = 0; y < height; y++) {
    if (y % alike !== 0) {
      out.copyWithin(at, at - width * 4, at);
      at += width * 4;
      continue;
    }
    const place = Math.min(down - 1, Math.max(0, (y + 0.5) / side - 0.5));
    const upper = Math.floor(place) * across * 3;
    const lower = Math.min(down - 1, Math.floor(place) + 1) * across * 3;
    const share = place - Math.floor(place);
    for (let i = 0; i < across * 3; i++) {
      const value = nodes[upper + i]! * (1 - share) + nodes[lower + i]! * share + 0.5;
      row[i] = Math.min(255, Math.max(0, value));
    }
    for (let x = 0; x < width; x++, at += 4) {
      const left = lefts[x]!;
      const far = shares[x]!;
      out[at] = row[left]! + far * (row[left + 3]! - row[left]!);
      out[at + 1] = row[left + 1]! + far * (row[left + 4]! - row[left + 1]!);
      out[at + 2] = row[left + 2]! + far * (row[left + 5]! - row[left + 2]!);
    }
  }
  return out;
}

/** A backdrop that is the same everywhere. */
export function evenGround(picture: Raster, colour: Rgb): Ground {
  const isKey = Math.max(...colour) - Math.min(...colour) > 100;
  return {
    data: filledRaster(picture.width, picture.height, colour).data,
    colour,
    isKey,
    near: NEAR,
    cell: cellSide(picture),
  };
}

/** One pixel of so many is looked at, in each row others, so that no thin line is missed. */
const SPARSE = 5;
const SHIFT = 2;

/**
 * The part of a picture that isn't plain backdrop, with a margin: all that the dear steps have to look at. `data` may
 * be four bytes when that is the same everywhere.
 */
export function figureArea(
  { width, height, data }: Raster,
  { data: behind, near, cell }: Pick<Ground, "data" | "near" | "cell">,
  margin: number,
): Box | null {
  const step = behind.length === 4 ? 0 : 1;
  let [left, right, top, bottom] = [width, -1, -1, -1];
  for (let y = 0; y < height; y++) {
    for (let x = (y * SHIFT) % SPARSE; x < width; x += SPARSE) {
      const at = (y * width + x) * 4;
      const k = at * step;
      const [r, g, b] = [data[at]! - behind[k]!, data[at + 1]! - behind[k + 1]!, data[at + 2]! - behind[k + 2]!];
      if (r * r + g * g + b * b < near * near) continue;
      if (top < 0) top = y;
      bottom = y;
      if (x < left) left = x;
      if (x < right)
        x += Math.floor((right - x) / SPARSE) * SPARSE; // what lies between is known to be inside
      else right = x;
    }
  }
  if (top < 0) return null;
  const around = margin + SPARSE - 1;
  // The same cells as in the whole picture, or chance would decide how small things lie in them.
  const [x, y] = [left, top].map((side) => Math.floor(Math.max(0, side - around) / cell) * cell) as [number, number];
  return { x, y, w: Math.min(width, right + 1 + around) - x, h: Math.min(height, bottom + 1 + around) - y };
}

/** What lies behind a part of the picture. */
export function groundOf(picture: Raster, ground: Ground, area: Box): Ground {
  return { ...ground, data: crop({ ...picture, data: ground.data }, area).data };
}
