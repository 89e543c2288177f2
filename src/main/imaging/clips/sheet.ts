import type { HandFrame } from "../../../shared/design/records/traits.ts";
import type { Palette } from "../../../shared/pictures/colours.ts";
import { type Box, blank, paste } from "../../../shared/pictures/raster.ts";
import { inkDownsampleInto } from "../../../shared/rig/pixels/ink.ts";
import { centreLine, handFrames } from "../hands/hand-frames.ts";
import { resize } from "../resize.ts";
import { type FrameSheet, sheetFrame } from "../sheets/compose.ts";
import { toPixelArt } from "../sheets/palette.ts";
import type { ClipCut } from "./cut.ts";
import { type ClipFrame, cropPadded, figureBox } from "./frames.ts";

/** The most pictures that a clip's sheet holds. It may play some of them more than once. */
const MAX_VIDEO_FRAMES = 24;

/** Graphics cards take no larger picture. */
const MAX_SHEET_WIDTH = 8192;

/** A clip as the game shows it: its pictures in rows, and what leads from a place in the film to one in a cell. */
export type VideoSheet = FrameSheet &
  Pick<ClipCut, "order" | "impact" | "used"> & {
    /** The ground's line in a cell, from its top. */
    feet: number;
    /** What all cells show of the film. */
    box: Box;
    kx: number;
    ky: number;
    /** How far each picture was lowered to stand on the ground, in the film's pixels. */
    drops: number[];
  };

type SheetOptions = {
  /** Both are for callers that need a smaller sheet than the game can show. The studio's own take the whole. */
  maxWidth?: number;
  maxFrames?: number;
  /** For pixel art. */
  palette?: Palette;
  /** The figure as it stands when the film begins. It says how large the sheet is, and where its middle is. */
  stance?: ClipFrame;
};

/** A cut with so many pictures at the most, spread evenly over it. The one in which a strike lands stays. */
export function thinned(cut: ClipCut, max: number): ClipCut {
  const count = cut.used.length;
  if (count <= max) return cut;
  const hit = cut.impact === undefined ? undefined : cut.order[cut.impact]!;
  const even = hit === undefined ? max : max - 1;
  const places = new Set(Array.from({ length: even }, (_, k) => Math.round((k * (count - 1)) / (even - 1))));
  if (hit !== undefined) places.add(hit);
  const kept = [...places].sort((a, b) => a - b);
  const nearest = (old: number) =>
    kept.reduce((best, place, i) => (Math.abs(place - old) < Math.abs(kept[best]! - old) ? i : best), 0);
  return { ...cut, used: kept.map((place) => cut.used[place]!), order: cut.order.map(nearest) };
}

/** Feet this near to the ground, as a share of the figure's height, are on it. */
const ON_GROUND = 0.05;

/** Where the ground is in the film. Who never touches it, as a swimmer, is carried by what is the lowest of him. */
function groundOf(feet: readonly number[], { y, h }: Box): number {
  const floor = y + h;
  const isOnGround = feet.some((bottom) => Math.abs(floor - bottom) < ON_GROUND * h);
  return isOnGround || feet.length === 0 ? floor : Math.max(...feet);
}

/** The pictures of a cut as a sheet whose standing figure has the wanted height; null when there is nothing to see. */
export function videoSheet(
  frames: readonly ClipFrame[],
  whole: ClipCut,
  height: number,
  { maxWidth = MAX_SHEET_WIDTH, maxFrames = MAX_VIDEO_FRAMES, palette, stance = frames[0] }: SheetOptions = {},
): VideoSheet | null {
  const standing = stance && figureBox(stance);
  if (!standing) return null;
  const cut = thinned(whole, maxFrames);
  const figures = cut.used.map((i) => frames[i]!);
  const boxes = figures.map(figureBox);
  const ground = groundOf(
    boxes.flatMap((box) => (box ? box.y + box.h : [])),
    standing,
  );
  const drops = boxes.map((box) => (cut.grounded && box ? Math.max(0, ground - box.y - box.h) : 0));
  const shown = boxes.flatMap((box, i) => (box ? { ...box, y: box.y + drops[i]! } : []));
  if (shown.length === 0) return null;

  // The body is in the middle, and not the box: a figure that turns round would hop by the length of its sword.
  const middle = stance.x + centreLine(stance.picture);
  const half = Math.ceil(Math.max(...shown.map(({ x, w }) => Math.max(middle - x, x + w - middle)))) + 2;
  const top = Math.min(...shown.map(({ y }) => y)) - 2;
  const bottom = Math.max(...shown.map(({ y, h }) => y + h)) + 2;
  const box = { x: Math.round(middle - half), y: top, w: 2 * half, h: bottom - top };

  const scale = height / standing.h;
  const frameWidth = Math.max(1, Math.round(box.w * scale));
  const frameHeight = Math.max(1, Math.round(box.h * scale));
  const columns = Math.max(1, Math.min(figures.length, Math.floor(maxWidth / frameWidth)));
  const sheet = blank(columns * frameWidth, Math.ceil(figures.length / columns) * frameHeight);
  figures.forEach((figure, i) => {
    const piece = cropPadded(figure, { ...box, y: box.y - drops[i]! });
    const cell = palette
      ? toPixelArt(piece, frameWidth, frameHeight, palette, inkDownsampleInto)
      : resize(piece, frameWidth, frameHeight);
    paste(sheet, cell, (i % columns) * frameWidth, Math.floor(i / columns) * frameHeight);
  });
  return {
    sheet,
    frames: figures.length,
    frameWidth,
    frameHeight,
    order: cut.order,
    ...(cut.impact !== undefined && { impact: cut.impact }),
    used: cut.used,
    feet: Math.round(((ground - box.y) * frameHeight) / box.h),
    box,
    kx: frameWidth / box.w,
    ky: frameHeight / box.h,
    drops,
  };
}

/** The marker must have been seen in this share of the pictures. Fewer say nothing about the others. */
const MIN_HAND_SHARE = 0.3;

/** Where the front hand is in every cell; null when the marker was lost in too many. */
export function sheetHands(sheet: VideoSheet, frames: readonly ClipFrame[], loop: boolean): HandFrame[] | null {
  const { used, box, kx, ky, drops } = sheet;
  const points = used.map((frame, i) => {
    const hand = frames[frame]?.hand;
    return hand ? { x: (hand.x - box.x) * kx, y: (hand.y - box.y + drops[i]!) * ky } : null;
  });
  const found = points.filter(Boolean).length;
  if (found < Math.max(2, Math.ceil(used.length * MIN_HAND_SHARE))) return null;
  const cells = used.map((_, i) => sheetFrame(sheet, i));
  return handFrames(cells, points, 0, { loop });
}
