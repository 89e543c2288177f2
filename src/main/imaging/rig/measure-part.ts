import { round4, upperMedian } from "../../../shared/numbers.ts";
import { type Box, bounds, type Point, type Raster, VISIBLE } from "../../../shared/pictures/raster.ts";
import type { PartMeasure } from "../../../shared/rig/bodies/fit-measures.ts";

/** How deep the end of a part is, as a share of what is drawn of it. */
const END = 0.12;

/** Where a leg is neither hip nor foot, as shares of what is drawn of it. */
const SHIN = [0.2, 0.5] as const;
/** A foot sticks out by more than this share of the leg's width, and begins where it sticks out by this share of that. */
const FOOT = 0.25;
/** How far above its foot a leg turns, as a share of it: what turns with the shin would be bent off the foot. */
const ABOVE_FOOT = 0.03;

/** What is drawn in a part's picture, and where it meets each side, so that a rig knows where the part's joints are. */
export function measurePart(picture: Raster, above = VISIBLE): PartMeasure {
  const { width, height } = picture;
  const aspect = width / Math.max(1, height);
  const box = bounds(picture, above);
  if (!box) return { aspect, box: { x0: 0, y0: 0, x1: 1, y1: 1 } };
  const { x, y, w, h } = box;
  const inShares = (point: Point) => ({ x: round4(point.x / width), y: round4(point.y / height) });
  const { top, bottom, left, right } = endsOf(picture, box, above);
  const ankle = ankleOf(picture, box, above);
  return {
    aspect,
    box: { x0: round4(x / width), y0: round4(y / height), x1: round4((x + w) / width), y1: round4((y + h) / height) },
    ends: { top: inShares(top), bottom: inShares(bottom), left: inShares(left), right: inShares(right) },
    ...(ankle !== undefined && { ankle: round4(ankle / height) }),
  };
}

/** The middles of what is drawn along each side of a part's box, in pixels. */
export function endsOf(picture: Raster, box: Box, above = VISIBLE): Record<"top" | "bottom" | "left" | "right", Point> {
  const { x, y, w, h } = box;
  const [deep, wide] = [Math.max(1, Math.round(END * h)), Math.max(1, Math.round(END * w))];
  return {
    top: middleOf(picture, above, { ...box, h: deep }),
    bottom: middleOf(picture, above, { ...box, y: y + h - deep, h: deep }),
    left: middleOf(picture, above, { ...box, w: wide }),
    right: middleOf(picture, above, { ...box, x: x + w - wide, w: wide }),
  };
}

function middleOf({ width, data }: Raster, above: number, area: Box): Point {
  let [x, y, count] = [0, 0, 0];
  for (let row = area.y; row < area.y + area.h; row++) {
    for (let column = area.x; column < area.x + area.w; column++) {
      if (data[(row * width + column) * 4 + 3]! <= above) continue;
      x += column + 0.5;
      y += row + 0.5;
      count++;
    }
  }
  return { x: x / count, y: y / count };
}

/** Where a part turns that sticks out to a side at its end, as a leg's foot does. */
function ankleOf({ width, data }: Raster, { x, y, w, h }: Box, above: number): number | undefined {
  const isDrawn = (column: number, row: number) => data[(row * width + column) * 4 + 3]! > above;
  const edges = Array.from({ length: h }, (_, i) => {
    let [left, right] = [x, x + w - 1];
    while (left < right && !isDrawn(left, y + i)) left++;
    while (right > left && !isDrawn(right, y + i)) right--;
    return { left, right };
  });
  const lower = Math.ceil(SHIN[1] * h);
  const shin = edges.slice(Math.floor(SHIN[0] * h), lower);
  const [left, right] = [upperMedian(shin.map((edge) => edge.left)), upperMedian(shin.map((edge) => edge.right))];
  const out = edges.map((edge) => Math.max(left - edge.left, edge.right - right));
  const most = Math.max(...out.slice(lower));
  if (lower >= h || most <= FOOT * (right - left + 1)) return undefined;
  const toe = out.lastIndexOf(most);
  const shinEnd = out.findLastIndex((far, row) => row < toe && far <= FOOT * most);
  return y + Math.max(shinEnd + 1, lower) - ABOVE_FOOT * h;
}
