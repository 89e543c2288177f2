import type { Rgb } from "../../../shared/pictures/colours.ts";
import { type Point, type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import { centreLine } from "./hand-frames.ts";

/** Nearer colours are one, painted unevenly. */
export const SAME = 40;

/** In widths of the dot: how far every fist reaches from its middle, and where none does. */
const IN_FIST = 0.3;
const BEYOND_FIST = 1.1;

/** In widths of the dot: how far from its mirrored place the other hand may be, and how far from the figure's middle it is. */
const FURTHEST = 3;
const OFF_MIDDLE = 1.5;

/**
 * The colour of the hand that has no marker, `side` being the width of the other one's: a spot as large as a fist, of which
 * nothing around it has the colour. It is about where the dot would be in a mirror, and has the same around it, which tells
 * it from a shield's boss. Null where it is hidden, or an arm of its colour leads to it.
 */
export function otherHand(figure: Raster, dot: Point & { side: number }): Rgb | null {
  const { width, height } = figure;
  const { side } = dot;
  const middle = centreLine(figure);
  const mirrored = 2 * middle - dot.x;
  const reach = FURTHEST * side;
  const step = Math.max(1, Math.round(side / 8));
  const inside = [...circle(IN_FIST * side, 8), ...circle((IN_FIST * side) / 2, 4)];
  const beyond = circle(BEYOND_FIST * side);
  const aroundDot = coloursAt(figure, dot, beyond);
  let [nearest, found]: [number, Rgb | null] = [reach, null];
  for (let y = Math.max(0, Math.round(dot.y - reach)); y < Math.min(height, dot.y + reach); y += step) {
    for (let x = Math.max(0, Math.round(mirrored - reach)); x < Math.min(width, mirrored + reach); x += step) {
      const away = Math.hypot(x - mirrored, y - dot.y);
      const isOnDot = Math.hypot(x - dot.x, y - dot.y) < 2 * side;
      if (away >= nearest || isOnDot || Math.abs(x - middle) < OFF_MIDDLE * side) continue;
      const place = { x, y };
      const [colour] = coloursAt(figure, place, [{ x: 0, y: 0 }]);
      if (!colour || countAlike(figure, place, inside, colour) < inside.length) continue;
      if (!endsNear(figure, place, side, colour)) continue;
      const shared = aroundDot.filter((own) => countAlike(figure, place, beyond, own) > 0);
      if (2 * shared.length >= aroundDot.length) [nearest, found] = [away, colour];
    }
  }
  return found;
}

/** Whether a colour reaches no further from its middle than a fist does. */
export function endsNear(figure: Raster, place: Point, side: number, colour: Rgb): boolean {
  return countAlike(figure, place, circle(BEYOND_FIST * side), colour) <= 1;
}

function countAlike(figure: Raster, place: Point, steps: readonly Point[], colour: Rgb): number {
  return coloursAt(figure, place, steps).filter(
    (other) => Math.hypot(other[0] - colour[0], other[1] - colour[1], other[2] - colour[2]) < SAME,
  ).length;
}

/** The figure's colours at some steps from a place. */
function coloursAt({ width, height, data }: Raster, place: Point, steps: readonly Point[]): Rgb[] {
  return steps.flatMap((step) => {
    const [x, y] = [Math.round(place.x + step.x), Math.round(place.y + step.y)];
    const at = (y * width + x) * 4;
    const isFigure = x >= 0 && x < width && y >= 0 && y < height && data[at + 3]! >= SOLID;
    return isFigure ? [[data[at]!, data[at + 1]!, data[at + 2]!] as const] : [];
  });
}

/** Points around a middle, as steps from it. */
function circle(radius: number, count = 24): Point[] {
  return Array.from({ length: count }, (_, i) => {
    const angle = (i * 2 * Math.PI) / count;
    return { x: radius * Math.cos(angle), y: radius * Math.sin(angle) };
  });
}
