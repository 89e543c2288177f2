import { spread } from "../../../shared/pictures/raster.ts";
import { BACKDROP, type Cells } from "./cells.ts";

type Sides = { left: number; right: number; top: number; bottom: number };

/** What stands apart from all else in a picture, with its shadow. */
export type Thing = Sides & { size: number };

/** The sides of what some cells cover. */
export function boxOf(cells: Int32Array, width: number): Sides {
  let [left, right, top, bottom] = [width, 0, Number.POSITIVE_INFINITY, 0];
  for (const cell of cells) {
    const y = Math.floor(cell / width);
    const x = cell - y * width;
    if (x < left) left = x;
    if (x > right) right = x;
    if (y < top) top = y;
    if (y > bottom) bottom = y;
  }
  return { left, right, top, bottom };
}

/** The things in a picture, and whose each cell is: 0 for nobody's, 1 for the first one's. */
export function thingsIn({ picture, marks, queue }: Cells): { things: Thing[]; numbers: Uint32Array } {
  const numbers = new Uint32Array(marks.length);
  const things: Thing[] = [];
  const accept = (cell: number) => {
    if (marks[cell] === BACKDROP || numbers[cell] !== 0) return false;
    numbers[cell] = things.length + 1;
    return true;
  };
  for (let start = 0; start < marks.length; start++) {
    if (!accept(start)) continue;
    queue[0] = start;
    const size = spread(picture, queue, 1, accept);
    things.push({ size, ...boxOf(queue.subarray(0, size), picture.width) });
  }
  return { things, numbers };
}

/** Whether a piece fills the ellipse in its box. */
export function isRound(piece: Int32Array, width: number, { left, right, top, bottom }: Sides): boolean {
  const [w, h] = [right - left + 1, bottom - top + 1];
  if (Math.abs(piece.length / (w * h) - Math.PI / 4) > 0.08) return false;
  let outside = 0;
  for (const cell of piece) {
    const x = (2 * ((cell % width) - left) + 1) / w - 1;
    const y = (2 * (Math.floor(cell / width) - top) + 1) / h - 1;
    if (x * x + y * y > 1.1) outside++;
  }
  return outside < 0.04 * piece.length;
}

/** Whether a piece is clearly lower near both of its ends than elsewhere. */
export function isPointed(piece: Int32Array, width: number, { left, right }: Sides): boolean {
  const heights = new Uint32Array(right - left + 1);
  for (const cell of piece) heights[(cell % width) - left]!++;
  const inset = Math.round(0.05 * (right - left));
  return Math.max(heights[inset]!, heights[right - left - inset]!) < 0.7 * Math.max(...heights);
}

/** What has so few pixels and lies in another thing's gap is a crumb of it. Its shade, which has this cast, doesn't count. */
const CRUMB = 16;
const SHADED = 0.45;

export function clearCrumbs(cells: Cells): void {
  const { marks, side, castOf, picture, behind } = cells;
  const { things, numbers } = thingsIn(cells);
  const solid = new Uint32Array(things.length);
  for (let cell = 0; cell < marks.length; cell++) {
    if (numbers[cell] !== 0 && castOf(cell) < SHADED) solid[numbers[cell]! - 1]!++;
  }
  const large = things.filter(({ size }) => size > CRUMB);
  const isCrumb = things.map(
    ({ left, right, top, bottom }, n) =>
      solid[n]! * side * side <= CRUMB &&
      large.some((one) => left > one.left && right < one.right && top > one.top && bottom < one.bottom),
  );
  if (!isCrumb.includes(true)) return;
  for (let cell = 0; cell < marks.length; cell++) {
    if (!isCrumb[numbers[cell]! - 1]) continue;
    marks[cell] = BACKDROP;
    behind.set(picture.data.subarray(cell * 4, cell * 4 + 3), cell * 4);
  }
}
