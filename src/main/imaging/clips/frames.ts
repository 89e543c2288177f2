import type { Rgb } from "../../../shared/pictures/colours.ts";
import { type Box, blank, bounds, type Point, type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import { resize } from "../resize.ts";

/**
 * A picture that is all there is to see of a larger one: the rest is clear. The figure fills a small part of a film's frame,
 * so a clip is a tenth as large in memory this way.
 */
export type Placed = { picture: Raster; x: number; y: number };

/** A figure cut out of one frame of a film, and its hand where the marker showed it. All places are those of the frame. */
export type ClipFrame = Placed & {
  /** The frame's place in the film, which counts those too that no figure could be cut out of. */
  time: number;
  hand?: Point | null;
  /** The hand's colour, which its marker was painted over with. */
  skin?: Rgb | null;
};

export type FilmSize = { width: number; height: number };

/** The figure's box in its frame, or null when there is nothing to see. */
export function figureBox({ picture, x, y }: Placed): Box | null {
  const box = bounds(picture);
  return box && { ...box, x: x + box.x, y: y + box.y };
}

/** A part of the frame, which may reach beyond the picture and even the frame: what lies outside is clear. */
export function cropPadded({ picture, x, y }: Placed, box: Box): Raster {
  const out = blank(box.w, box.h);
  const first = Math.max(0, x - box.x); // the picture's columns, as the box counts them
  const last = Math.min(box.w, x + picture.width - box.x);
  if (last <= first) return out;
  for (let row = Math.max(0, y - box.y); row < Math.min(box.h, y + picture.height - box.y); row++) {
    const from = (box.y + row - y) * picture.width + box.x + first - x;
    out.data.set(picture.data.subarray(from * 4, (from + last - first) * 4), (row * box.w + first) * 4);
  }
  return out;
}

const QUARTER = 4;

/** A copy a quarter as large in each direction, as movement is measured on. Cells lie on the frame's own grid. */
export function quartered(frame: Placed): Placed {
  const [x, y] = [Math.floor(frame.x / QUARTER), Math.floor(frame.y / QUARTER)];
  const w = Math.ceil((frame.x + frame.picture.width) / QUARTER) - x;
  const h = Math.ceil((frame.y + frame.picture.height) / QUARTER) - y;
  const padded = cropPadded(frame, { x: x * QUARTER, y: y * QUARTER, w: w * QUARTER, h: h * QUARTER });
  return { picture: resize(padded, w, h), x, y };
}

/** Goes through the pixels of either picture, with the index of each one's first byte, or -1 where it has none. */
function forBoth(a: Placed, b: Placed, visit: (atA: number, atB: number) => void): void {
  const left = Math.min(a.x, b.x);
  const right = Math.max(a.x + a.picture.width, b.x + b.picture.width);
  const bottom = Math.max(a.y + a.picture.height, b.y + b.picture.height);
  for (let y = Math.min(a.y, b.y); y < bottom; y++) {
    const rowA = rowOf(a, y);
    const rowB = rowOf(b, y);
    for (let x = left; x < right; x++) {
      const atA = rowA < 0 || x < a.x || x >= a.x + a.picture.width ? -1 : (rowA + x - a.x) * 4;
      const atB = rowB < 0 || x < b.x || x >= b.x + b.picture.width ? -1 : (rowB + x - b.x) * 4;
      visit(atA, atB);
    }
  }
}

function rowOf({ picture, y }: Placed, row: number): number {
  return row < y || row >= y + picture.height ? -1 : (row - y) * picture.width;
}

/** How much two frames differ: the mean over all bytes of frames with so many pixels. */
export function differ(a: Placed, b: Placed, pixels: number): number {
  const [dataA, dataB] = [a.picture.data, b.picture.data];
  let sum = 0;
  forBoth(a, b, (atA, atB) => {
    for (let c = 0; c < 4; c++) sum += Math.abs((atA < 0 ? 0 : dataA[atA + c]!) - (atB < 0 ? 0 : dataB[atB + c]!));
  });
  return sum / (4 * pixels);
}

/** A channel that differs by more is another colour, and no noise. */
const CHANGED = 40;

/** The share of two figures' pixels that changed between them, from 0 to 1. */
export function changedShare(a: Placed, b: Placed): number {
  const [dataA, dataB] = [a.picture.data, b.picture.data];
  let [solid, changed] = [0, 0];
  forBoth(a, b, (atA, atB) => {
    const isInA = atA >= 0 && dataA[atA + 3]! >= SOLID;
    const isInB = atB >= 0 && dataB[atB + 3]! >= SOLID;
    if (!isInA && !isInB) return;
    solid++;
    for (let c = 3; c >= 0; c--) {
      if (Math.abs((atA < 0 ? 0 : dataA[atA + c]!) - (atB < 0 ? 0 : dataB[atB + c]!)) <= CHANGED) continue;
      changed++;
      return;
    }
  });
  return solid === 0 ? 0 : changed / solid;
}

/** Where a figure's weight is from side to side, in the frame's pixels; null when there is none. */
export function massCentre({ picture, x }: Placed): number | null {
  const { width, data } = picture;
  let [mass, moment] = [0, 0];
  for (let at = 3, pixel = 0; at < data.length; at += 4, pixel++) {
    mass += data[at]!;
    moment += data[at]! * (pixel % width);
  }
  return mass === 0 ? null : x + moment / mass + 0.5;
}

export function movedBy(frame: ClipFrame, shift: number): ClipFrame {
  return { ...frame, x: frame.x + shift, hand: frame.hand && { x: frame.hand.x + shift, y: frame.hand.y } };
}

/** What the cutter knows of the frames' movement. */
export type Motion = {
  quarters: Placed[];
  /** How much each frame differs from the one before, and from the first. */
  steps: number[];
  fromStart: number[];
  /** The pixels of a quarter copy. */
  pixels: number;
};

export function measureMotion(frames: readonly ClipFrame[], { width, height }: FilmSize): Motion {
  const pixels = Math.max(1, Math.round(width / 4)) * Math.max(1, Math.round(height / 4));
  const quarters = frames.map(quartered);
  return {
    quarters,
    steps: quarters.map((quarter, i) => (i === 0 ? 0 : differ(quarter, quarters[i - 1]!, pixels))),
    fromStart: quarters.map((quarter) => differ(quarter, quarters[0]!, pixels)),
    pixels,
  };
}

/** The whole numbers from `from` up to `to`. */
export function range(from: number, to: number): number[] {
  return Array.from({ length: Math.max(0, to - from) }, (_, i) => from + i);
}
