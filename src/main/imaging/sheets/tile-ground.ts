import { hsv, type Rgb } from "../../../shared/pictures/colours.ts";
import { bounds, crop, type Raster, SOLID, transparentShare } from "../../../shared/pictures/raster.ts";
import { drawnOnCard } from "../cutout/checks.ts";
import { resize } from "../resize.ts";
import { type Part, partsAt } from "./slice-pieces.ts";

export function solidShare(picture: Raster): number {
  return 1 - transparentShare(picture);
}

/** What is left of a tile that was taken for its own backdrop: a crack, some rivets. */
const LEAST_LEFT = 0.05;

/** Where several pieces cover more of the picture, the ground is the joints between them. */
const MOSTLY_PIECES = 0.5;

/** A smaller part, compared with the largest, is a spark or a crumb. */
const CRUMB = 0.05;

/** A larger card is a block drawn by itself, and no window in a wall. */
const WINDOW = 0.6;

/**
 * Whether a tile is drawn from edge to edge, so that its ground is its own. Goes by what is left when that is cut away, and
 * by the ground's colour, since things are laid on white, grey, black, the blue of the sky or a key, but hardly on brown. In
 * doubt the ground is a backdrop.
 */
export function hasOwnGround(picture: Raster, cutOut: Raster, ground: Rgb): boolean {
  const left = solidShare(cutOut);
  if (left < LEAST_LEFT || linesThrough(cutOut) > 2) return true; // a chain runs through once, a ladder twice
  const parts = partsOf(cutOut);
  const largest = parts.reduce((most, { area }) => Math.max(most, area), 0);
  const pieces = parts.filter(({ area }) => area >= CRUMB * largest);
  if (pieces.length > 1 && left > MOSTLY_PIECES) return true;
  if (hasRivets(parts, cutOut) || isDrawnOn(picture, cutOut)) return true;
  const { isWarm, isDeep } = paintOf(ground);
  if (!isWarm && !isDeep) return false;
  return isSign(cutOut) || (isWarm && (isDoor(cutOut) || areSpots(pieces) || isWindow(cutOut)));
}

/**
 * Whether a ground has a colour that hardly anything is laid on, from yellow over brown and red to pink, or another one that
 * is deeper than the sky. A key is purer than both.
 */
function paintOf(ground: Rgb): { isWarm: boolean; isDeep: boolean } {
  const { h, s, v } = hsv(...ground);
  if (v < 0.25) return { isWarm: false, isDeep: false }; // black has any hue
  if (h < 65 || h > 290) return { isWarm: s > 0.4 && (s < 0.9 || h < 65), isDeep: false };
  const isSky = h > 170 && h < 240 && v > 0.78;
  return { isWarm: false, isDeep: s > 0.6 && s < 0.9 && !isSky };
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

function partsOf({ width, height, data }: Raster): Part[] {
  const isSolid = new Uint8Array(width * height);
  for (let pixel = 0; pixel < isSolid.length; pixel++) if (data[pixel * 4 + 3]! >= SOLID) isSolid[pixel] = 1;
  return partsAt(isSolid, width, height, 0);
}

/** How near to its corners a plate's rivets are, as a share of its sides, and how large they are at least, of all of it. */
const CORNER = 0.25;
const LEAST_RIVET = 0.001;

/** Whether something lies in each corner. */
function hasRivets(parts: readonly Part[], { width, height }: Raster): boolean {
  const corners = new Set<string>();
  for (const { x0, x1, y0, y1, area } of parts) {
    if (area < LEAST_RIVET * width * height) continue;
    const [x, y] = [(x0 + x1 + 1) / (2 * width), (y0 + y1 + 1) / (2 * height)];
    if (Math.min(x, 1 - x) < CORNER && Math.min(y, 1 - y) < CORNER) corners.add(`${x < CORNER} ${y < CORNER}`);
  }
  return corners.size === 4;
}

/** Whether pieces are many and alike, and some lie neither beside nor above each other. */
function areSpots(pieces: readonly Part[]): boolean {
  const areas = pieces.map(({ area }) => area);
  if (pieces.length < 4 || 2 * Math.min(...areas) < Math.max(...areas)) return false;
  return pieces.some((a) => pieces.some((b) => a.x1 < b.x0 && (a.y1 < b.y0 || b.y1 < a.y0)));
}

/** Whether a small card is let into a wall. One of wood is a crate or a chest: windows show glass, light or the night. */
function isWindow(cutOut: Raster): boolean {
  const box = bounds(cutOut);
  if (!box || box.w >= WINDOW * cutOut.width || box.h >= WINDOW * cutOut.height) return false;
  return drawnOnCard(cutOut) && shareOf(cutOut, isWood) < 0.5;
}

function isWood(red: number, green: number, blue: number): boolean {
  const { h, s, v } = hsv(red, green, blue);
  return h > 12 && h < 42 && s > 0.3 && v > 0.15 && v < 0.9;
}

/** A door is so wide at least, as a share of the tile, and fills so much of its box. A post is narrower, a tree fills less. */
const LEAST_DOOR = 0.2;
const DOOR_FILLS = 0.75;

/** Whether what is left is one thing that stands on the tile's lower edge, clear of the others. */
function isDoor(cutOut: Raster): boolean {
  const { width, height } = cutOut;
  const box = bounds(cutOut);
  if (!box || box.x === 0 || box.y === 0 || box.x + box.w === width || box.y + box.h < height) return false;
  return box.w >= LEAST_DOOR * width && solidShare(crop(cutOut, box)) > DOOR_FILLS;
}

/** A sign's paint has no channel below this, in most of it. A thing has colours, light and shade. */
const WHITE = 200;
const MOSTLY_WHITE = 0.9;

/** Whether what is left is a white arrow or question mark, clear of the edges. */
function isSign(cutOut: Raster): boolean {
  const { width, height } = cutOut;
  const box = bounds(cutOut);
  if (!box || box.x === 0 || box.y === 0 || box.x + box.w === width || box.y + box.h === height) return false;
  return shareOf(cutOut, (...channels) => Math.min(...channels) > WHITE) > MOSTLY_WHITE;
}

/** How much of what is opaque has a colour. */
function shareOf({ data }: Raster, isSought: (red: number, green: number, blue: number) => boolean): number {
  let [solid, sought] = [0, 0];
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3] !== 255) continue;
    solid++;
    if (isSought(data[at]!, data[at + 1]!, data[at + 2]!)) sought++;
  }
  return sought / Math.max(1, solid);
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
