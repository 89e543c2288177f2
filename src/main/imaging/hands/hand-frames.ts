import type { HandFrame } from "../../../shared/design/records/traits.ts";
import { round2 } from "../../../shared/numbers.ts";
import { alpha, opaqueBox, type Point, type Raster, SOLID } from "../../../shared/pictures/raster.ts";

/** A figure's shoulder lies this share of its height below its top. */
const SHOULDER = 0.3;
/** Its hands hang above this share. */
const HANDS_END = 0.65;

type FoundHand = Point & Pick<HandFrame, "source">;

/** The x of the column that has half of a figure's pixels up to it. */
export function centreLine({ width, height, data }: Raster): number {
  const columns = new Uint32Array(width);
  let total = 0;
  for (let y = 0, at = 3; y < height; y++) {
    for (let x = 0; x < width; x++, at += 4) {
      if (data[at]! < SOLID) continue;
      columns[x]!++;
      total++;
    }
  }
  let seen = 0;
  const middle = columns.findIndex((count) => {
    seen += count;
    return 2 * seen >= total;
  });
  return middle < 0 ? 0 : middle + 0.5;
}

/** Where a figure's front hand may be: its foremost point between shoulder and hip. Side views face right. */
export function estimateHand(cell: Raster, facing = 1): Point | null {
  const box = opaqueBox(cell);
  if (!box) return null;
  const first = Math.floor(box.y + SHOULDER * box.h);
  const last = Math.max(first, Math.ceil(box.y + HANDS_END * box.h) - 1);
  const band = opaqueBox(cell, { x: 0, y: first, w: cell.width, h: Math.min(cell.height, last + 1) - first });
  if (!band) return null;
  const x = facing > 0 ? band.x + band.w - 1 : band.x;
  const rows: number[] = [];
  for (let y = first; y <= last && y < cell.height; y++) {
    if (alpha(cell, x, y) >= SOLID) rows.push(y);
  }
  return { x: x + 0.5, y: rows[rows.length >> 1]! + 0.5 };
}

/** Fills the frames without a hand from those beside them. Null when no frame has one. */
function interpolateHands(hands: readonly (Point | null)[], loop: boolean): FoundHand[] | null {
  if (!hands.some(Boolean)) return null;
  const count = hands.length;
  /** The nearest frame with a hand in one direction, and how far it is. */
  const nearest = (from: number, step: 1 | -1) => {
    for (let away = 1; away < count; away++) {
      const frame = from + step * away;
      const hand = hands[loop ? (frame + count) % count : frame];
      if (hand) return { hand, away };
    }
    return null;
  };
  return hands.map((own, frame) => {
    if (own) return { x: own.x, y: own.y, source: "marker" };
    const before = nearest(frame, -1);
    const after = nearest(frame, 1);
    const [from, to] = [(before ?? after)!, (after ?? before)!];
    const share = before && after ? before.away / (before.away + after.away) : 0;
    return {
      x: from.hand.x + (to.hand.x - from.hand.x) * share,
      y: from.hand.y + (to.hand.y - from.hand.y) * share,
      source: "estimated",
    };
  });
}

export function shoulderOf(neutral: Raster): Point {
  const { y, h } = opaqueBox(neutral) ?? { y: 0, h: neutral.height };
  return { x: centreLine(neutral), y: y + SHOULDER * h };
}

/** The direction from the shoulder to each hand, in degrees, y pointing down. */
function armAngles(hands: readonly Point[], neutral: Raster): number[] {
  const shoulder = shoulderOf(neutral);
  return hands.map(({ x, y }) => round2((Math.atan2(y - shoulder.y, x - shoulder.x) * 180) / Math.PI));
}

/**
 * The front hand of every frame: where the marker was, between those frames, or from the figure's outline when no frame had
 * one. The neutral frame has the shoulder that arms are measured from.
 */
export function handFrames(
  cells: readonly Raster[],
  found: readonly (Point | null)[],
  neutral: number,
  { loop = false, facing = 1 }: { loop?: boolean; facing?: number } = {},
): HandFrame[] {
  const hands =
    interpolateHands(found, loop) ??
    cells.map((cell): FoundHand => {
      const hand = estimateHand(cell, facing) ?? { x: cell.width / 2, y: cell.height / 2 };
      return { ...hand, source: "estimated" };
    });
  const angles = armAngles(hands, cells[neutral] ?? cells[0]!);
  return hands.map(({ x, y, source }, frame) => ({ x: round2(x), y: round2(y), angle: angles[frame]!, source }));
}
