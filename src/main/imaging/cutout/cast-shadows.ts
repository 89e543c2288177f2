import { type Raster, spread } from "../../../shared/pictures/raster.ts";
import { brightness } from "./edges.ts";
import { type OwnColours, ownCell } from "./own-colours.ts";
import type { Shape } from "./shapes.ts";

/** A shadow lies in this lowest part of its figure. */
const FEET = 0.2;

/** How much darker a figure's outline is at least than what lies inside it. */
const OUTLINE_STEP = 32;

/** A figure is drawn in ink when this share of its edge is. */
const MOSTLY = 0.6;

/** A flat piece that is the key's colour but for its brightness: a shadow on the key, or purple shoes, or a hem. */
export type FlatShade = { pixels: Int32Array; shape: Shape };

type Ground = {
  isBackdrop: Uint8Array;
  /** How many figures the drawing shows. */
  figures: number;
  /** The rows in which the drawing begins and ends. */
  top: number;
  bottom: number;
  /** How far from an edge ink is looked for. */
  reach: number;
  /** All that may be a shadow. */
  shades: readonly FlatShade[];
  /** For `spread`, as long as the picture. */
  queue: Int32Array;
};

type Figure = { top: number; bottom: number; width: number; size: number; hasOutline: boolean };

/**
 * Tells which of these are shadows. What has one of the figure's colours is the figure's, unless all speaks against it: a
 * shadow has no outline though its figure has one, and is wide, unlike a shoe, and pointed, unlike a hem. Each figure of a
 * sheet has its own feet.
 */
export function shadowTeller(picture: Raster, ground: Ground) {
  const { width, height, data } = picture;
  const { isBackdrop, figures, reach, queue } = ground;
  const figureOf = new Uint16Array(width * height); // from 1 on
  const found: Figure[] = [];
  const isShade = new Uint8Array(width * height);
  for (const { pixels } of ground.shades) for (const pixel of pixels) isShade[pixel] = 1;

  const figureAt = (start: number): Figure => {
    const known = found[figureOf[start]! - 1];
    if (known) return known;
    const number = found.length + 1;
    figureOf[start] = number;
    queue[0] = start;
    const size = spread(picture, queue, 1, (pixel) => {
      if (isBackdrop[pixel] === 1 || figureOf[pixel] !== 0) return false;
      figureOf[pixel] = number;
      return true;
    });
    let [left, right, top, bottom, edges, inked] = [width, 0, height, 0, 0, 0];
    for (const pixel of queue.subarray(0, size)) {
      const x = pixel % width;
      const y = (pixel - x) / width;
      if (x < left) left = x;
      if (x > right) right = x;
      if (y < top) top = y;
      if (y > bottom) bottom = y;
      if (isShade[pixel] === 1) continue;
      for (const step of [1, -1, width, -width]) {
        if (isBackdrop[pixel - step] !== 1) continue;
        edges++;
        if (hasLine(data, pixel, step, reach)) inked++;
      }
    }
    const figure = { top, bottom, width: right - left, size, hasOutline: inked > MOSTLY * edges };
    found.push(figure);
    return figure;
  };
  const isAtFeet = ({ top }: Shape, of: Pick<Figure, "top" | "bottom">) =>
    top >= of.bottom - FEET * (of.bottom - of.top);

  return ({ pixels, shape }: FlatShade, colours: OwnColours | null): boolean => {
    const figure = figureAt(pixels[0]!);
    // A figure that jumps is apart from its shadow.
    const isApart = figures === 1 || (shape.isEllipse && pixels.length > 0.8 * figure.size);
    if (!isAtFeet(shape, figure) && !(isApart && isAtFeet(shape, ground))) return false;
    if (!hasColours(picture, pixels, colours)) return true;
    return figure.hasOutline && shape.right - shape.left > figure.width / 2 && isPointed(picture, pixels, shape);
  };
}

/** Where a piece is measured to see whether it is pointed: so far from its ends, as a share of its width. */
const NEAR_END = 0.05;

/** Whether a piece is clearly lower near both of its ends than elsewhere. */
export function isPointed({ width }: Raster, pixels: Int32Array, { left, right }: Shape): boolean {
  const heights = new Uint32Array(right - left + 1);
  for (const pixel of pixels) heights[(pixel % width) - left]!++;
  const inset = Math.round(NEAR_END * (right - left));
  const highest = Math.max(...heights);
  return Math.max(heights[inset]!, heights[right - left - inset]!) < 0.7 * highest;
}

function hasColours({ data }: Raster, pixels: Int32Array, colours: OwnColours | null): boolean {
  if (!colours) return false;
  let known = 0;
  for (const pixel of pixels) known += colours[ownCell(data[pixel * 4]!, data[pixel * 4 + 1]!, data[pixel * 4 + 2]!)]!;
  return 2 * known > pixels.length;
}

/** Whether there is a dark line along a figure's edge, with something lighter behind it. */
function hasLine(data: Uint8Array, edge: number, step: number, reach: number): boolean {
  let darkest = 255;
  for (let n = 0, pixel = edge; n < reach && pixel >= 0 && pixel * 4 < data.length; n++, pixel += step) {
    const light = brightness(data, pixel);
    if (light > darkest + OUTLINE_STEP) return true;
    darkest = Math.min(darkest, light);
  }
  return false;
}
