/** Where pictures stand on the moodboard, in the board's own units: one is a screen pixel when the board isn't zoomed. */
import { clamp } from "../numbers.ts";

export const MOODBOARD_MAX = 200;

/** What is left free between pictures. */
export const MOOD_GAP = 24;
const PER_ROW = 3;
/** What is left free between the pictures that are there and those put beside them. */
const BESIDE = 2 * MOOD_GAP;
/** Several pictures dropped on one point don't hide each other. */
const STEP = 32;

const AREA = 260 * 195;
const [NARROWEST, WIDEST] = [140, 380];
/** While a picture's own shape isn't known. */
export const USUAL_ASPECT = 4 / 3;

type Point = { x: number; y: number };
export type Size = { w: number; h: number };
export type Box = Point & Size;

/** Pictures of every shape look about as large as each other. */
export function pinWidth(aspect: number): number {
  const known = Number.isFinite(aspect) && aspect > 0 ? aspect : USUAL_ASPECT;
  return clamp(Math.round(Math.sqrt(AREA * known)), NARROWEST, WIDEST);
}

/** Around the point where they were dropped, or in rows beside everything that is there. */
export function placeNew(existing: readonly Box[], sizes: readonly Size[], at?: Point): Point[] {
  if (at) {
    return sizes.map(({ w, h }, i) => ({
      x: Math.round(at.x - w / 2 + STEP * i),
      y: Math.round(at.y - h / 2 + STEP * i),
    }));
  }
  const right = Math.max(...existing.map(({ x, w }) => x + w));
  const left = existing.length > 0 ? right + BESIDE : 0;
  let [x, y, tallest] = [left, existing.length > 0 ? Math.min(...existing.map((box) => box.y)) : 0, 0];
  return sizes.map(({ w, h }, i) => {
    if (i > 0 && i % PER_ROW === 0) {
      [x, y, tallest] = [left, y + tallest + MOOD_GAP, 0];
    }
    const place = { x: Math.round(x), y: Math.round(y) };
    x += w + MOOD_GAP;
    tallest = Math.max(tallest, h);
    return place;
  });
}
