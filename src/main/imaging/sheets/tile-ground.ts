import { bounds, type Raster, SOLID, transparentShare } from "../../../shared/pictures/raster.ts";
import { drawnOnCard } from "../cutout/checks.ts";
import { resize } from "../resize.ts";
import { type Part, partsAt } from "./slice-pieces.ts";

/** What is left of a tile that was taken for its own backdrop: a crack, some rivets. */
const LEAST_LEFT = 0.05;

/** Where several pieces cover more of the picture, the ground is the joints between them. */
const MOSTLY_PIECES = 0.5;

/** A smaller part, compared with the largest, is a spark or a crumb. */
const CRUMB = 0.05;

/** A block drawn by itself is larger than this share of its picture. A smaller one is a window in a wall. */
const WINDOW = 0.6;

/**
 * Whether a tile is drawn from edge to edge, so that its ground is its own. Goes by what is left when that is cut away: a
 * thing drawn on a backdrop is one piece, or several in a row. In doubt it is the tile's: a backdrop that stays is seen at
 * once, but of a wall without its ground only rivets are left.
 */
export function hasOwnGround(picture: Raster, cutOut: Raster): boolean {
  const left = 1 - transparentShare(cutOut);
  if (left < LEAST_LEFT || linesThrough(cutOut) > 2) return true; // a chain runs through once, a ladder twice
  const pieces = piecesOf(cutOut);
  if (pieces.length > 1 && left > MOSTLY_PIECES) return true;
  return areScattered(pieces) || isWindow(cutOut) || isDrawnOn(picture, cutOut);
}

/** How many lines run from one side of the picture to the other, as the joints of planks do. */
function linesThrough({ width, height, data }: Raster): number {
  const ends = (start: number, step: number, length: number) => {
    let [count, wasSolid] = [0, false];
    for (let i = 0, pixel = start; i < length; i++, pixel += step) {
      const isSolid = data[pixel * 4 + 3]! >= SOLID;
      if (isSolid && !wasSolid) count++;
      wasSolid = isSolid;
    }
    return count;
  };
  const down = Math.min(ends(0, 1, width), ends(width * (height - 1), 1, width));
  return down + Math.min(ends(0, width, height), ends(width - 1, width, height));
}

function piecesOf({ width, height, data }: Raster): Part[] {
  const isSolid = new Uint8Array(width * height);
  for (let pixel = 0; pixel < isSolid.length; pixel++) if (data[pixel * 4 + 3]! >= SOLID) isSolid[pixel] = 1;
  const parts = partsAt(isSolid, width, height, 0);
  const largest = parts.reduce((most, { area }) => Math.max(most, area), 0);
  return parts.filter(({ area }) => area >= CRUMB * largest);
}

/** Whether two pieces lie neither beside nor above each other, as rivets in the corners do. */
function areScattered(pieces: readonly Part[]): boolean {
  return pieces.some((a) => pieces.some((b) => a.x1 < b.x0 && (a.y1 < b.y0 || b.y1 < a.y0)));
}

function isWindow(cutOut: Raster): boolean {
  const box = bounds(cutOut);
  return box !== null && box.w < WINDOW * cutOut.width && box.h < WINDOW * cutOut.height && drawnOnCard(cutOut);
}

/** A ground is looked at in so many cells along its longer side, of at least 8 pixels: the noise of a JPEG is gone there. */
const CELLS = 64;
const LEAST_CELL = 8;

/** How far a cell of a faint line is from those beside it, and how much of the ground has such lines. */
const LEAST_LINE = 4;
const LEAST_DRAWN = 0.05;

/** Whether the ground shows faint planks or bricks, which passed for the backdrop's unevenness. */
function isDrawnOn(picture: Raster, cutOut: Raster): boolean {
  const cell = Math.max(LEAST_CELL, Math.max(picture.width, picture.height) / CELLS);
  const [width, height] = [Math.ceil(picture.width / cell), Math.ceil(picture.height / cell)];
  const [cells, held] = [resize(picture, width, height).data, resize(cutOut, width, height).data];
  const isGround = (x: number, y: number) => {
    for (let row = y - 2; row <= y + 2; row++) {
      for (let column = x - 2; column <= x + 2; column++) if (held[(row * width + column) * 4 + 3]! > 0) return false;
    }
    return true;
  };
  const bend = (at: number, step: number) =>
    Math.hypot(
      ...[0, 1, 2].map((c) => cells[at * 4 + c]! - (cells[(at - step) * 4 + c]! + cells[(at + step) * 4 + c]!) / 2),
    );
  let [ground, lines] = [0, 0];
  for (let y = 2; y < height - 2; y++) {
    for (let x = 2; x < width - 2; x++) {
      if (!isGround(x, y)) continue;
      ground++;
      const at = y * width + x;
      if (Math.max(bend(at, 1), bend(at, width)) > LEAST_LINE) lines++;
    }
  }
  return lines > LEAST_DRAWN * ground;
}
