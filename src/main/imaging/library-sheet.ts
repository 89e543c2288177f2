/** Pictures of the user's library of game art, as the AI and the window are shown them. */
import { clamp } from "../../shared/numbers.ts";
import type { Rgb } from "../../shared/pictures/colours.ts";
import {
  around,
  blank,
  bounds,
  crop,
  filledRaster,
  paste,
  type Raster,
  wholeOf,
} from "../../shared/pictures/raster.ts";
import { decodePng, encodePng } from "./files.ts";
import { layOver, resize, scaleImage } from "./resize.ts";

const GROUND: Rgb = [30, 30, 34];
const CELL_GROUND: Rgb = [120, 120, 124];
const LABEL_GROUND: Rgb = [20, 20, 24];
const WHITE: Rgb = [255, 255, 255];

const COLUMNS = 4;
const GAP = 6;
/** Small sprites grow, but not until they are all squares. */
const MOST_GROWTH = 4;

const FRAME_GAP = 8;

/** The largest side of a reference picture that is made of a smaller one by repeating its pixels. */
const REFERENCE_SIDE = 512;

/** The side of the squares that digits are made of. */
const DOT = 4;

/** Three columns and five rows of each digit. */
const DIGITS = [
  "111101101101111",
  "010110010010111",
  "111001111100111",
  "111001111001111",
  "101101111001001",
  "111100111001111",
  "111100111101111",
  "111001001001001",
  "111101111101111",
  "111101111001111",
];

/** Frames side by side on one ground line. Those of one size keep their places in it; the unreadable are left out. */
async function framesTogether(pngs: readonly Uint8Array[]): Promise<Raster | null> {
  const read = await Promise.all(pngs.map((png) => decodePng(png).catch(() => null)));
  const frames = read.filter((frame) => frame !== null);
  const [first] = frames;
  if (!first) return null;
  const visible = frames.map((frame) => bounds(frame));
  const isSameSize = frames.every(({ width, height }) => width === first.width && height === first.height);
  const common = isSameSize ? around(visible.filter((box) => box !== null)) : null;
  const cropped = frames.map((frame, i) => crop(frame, common ?? visible[i] ?? wholeOf(frame)));
  const width = cropped.reduce((sum, frame) => sum + frame.width + FRAME_GAP, -FRAME_GAP);
  const strip = blank(width, Math.max(...cropped.map(({ height }) => height)));
  let left = 0;
  for (const frame of cropped) {
    paste(strip, frame, left, strip.height - frame.height);
    left += frame.width + FRAME_GAP;
  }
  return strip;
}

/** An entry's frames as one picture; null when none can be read. A small one can grow by whole factors. */
export async function libraryPicture(pngs: readonly Uint8Array[], grow = false): Promise<Uint8Array | null> {
  const picture = await framesTogether(pngs);
  if (!picture) return null;
  const { width, height } = picture;
  const factor = grow ? Math.max(1, Math.floor(REFERENCE_SIDE / Math.max(width, height))) : 1;
  return encodePng(factor > 1 ? scaleImage(picture, width * factor, height * factor, true) : picture);
}

/** A numbered sheet of entries, given as the frames of each. */
export async function librarySheet(entries: readonly (readonly Uint8Array[])[], cell = 300): Promise<Uint8Array> {
  const columns = clamp(entries.length, 1, COLUMNS);
  const rows = Math.max(1, Math.ceil(entries.length / columns));
  const sheet = filledRaster(columns * (cell + GAP) + GAP, rows * (cell + GAP) + GAP, GROUND);
  for (const [index, frames] of entries.entries()) {
    const left = GAP + (index % columns) * (cell + GAP);
    const top = GAP + Math.floor(index / columns) * (cell + GAP);
    layOver(sheet, filledRaster(cell, cell, CELL_GROUND), left, top);
    const picture = await framesTogether(frames);
    if (picture) {
      const { width, height } = picture;
      const room = cell - 2 * GAP;
      const scale = Math.min(room / width, room / height, MOST_GROWTH);
      const [w, h] = [width, height].map((side) => Math.max(1, Math.round(side * scale))) as [number, number];
      const [x, y] = [left + Math.round((cell - w) / 2), top + Math.round((cell - h) / 2)];
      layOver(sheet, resize(picture, w, h), x, y);
    }
    drawNumber(sheet, index + 1, left, top);
  }
  return encodePng(sheet);
}

function drawNumber(sheet: Raster, value: number, left: number, top: number): void {
  const digits = [...String(value)].map((digit) => DIGITS[Number(digit)]!);
  layOver(sheet, filledRaster((digits.length * 4 + 1) * DOT, 7 * DOT, LABEL_GROUND), left, top);
  const square = filledRaster(DOT, DOT, WHITE);
  for (const [place, glyph] of digits.entries()) {
    for (const [bit, lit] of [...glyph].entries()) {
      if (lit !== "1") continue;
      layOver(sheet, square, left + (1 + place * 4 + (bit % 3)) * DOT, top + (1 + Math.floor(bit / 3)) * DOT);
    }
  }
}
