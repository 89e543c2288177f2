import type { Rgb } from "../../../shared/pictures/colours.ts";
import type { Raster } from "../../../shared/pictures/raster.ts";
import { brightness } from "./edges.ts";
import { type Shape, shapeOf } from "./shapes.ts";

/** A small piece inside a figure that is the key's colour but for its brightness: the key in a shadow, or an eye or a gem. */
export type Hole = { pixels: Int32Array; shape: Shape; brightness: number };

export function holeOf(picture: Raster, pixels: Int32Array): Hole {
  let sum = 0;
  for (const pixel of pixels) sum += brightness(picture.data, pixel);
  return { pixels, shape: shapeOf(picture, pixels), brightness: sum / pixels.length };
}

/** The key is hardly ever seen in a shadow that leaves less of its light. */
const DARKEST_SHADE = 0.58;

/** How far away a hole of the same kind is looked for, in this one's own widths and heights. */
const NEARBY = 6;

/**
 * Gives those that are painted. The key is seen between limbs, which is no round shape, and through what is woven or pierced
 * many times. Eyes are round, and two beside each other. A gem is alone, and told when no shadow makes the key as dark.
 */
export function paintedHoles(holes: readonly Hole[], key: Rgb): Hole[] {
  return holes.filter((hole) => {
    const { left, right, top, bottom, isEllipse } = hole.shape;
    if (!isEllipse) return false;
    const [width, height] = [right - left + 1, bottom - top + 1];
    const alike = holes.filter(
      ({ pixels, shape }) =>
        Math.abs(pixels.length - hole.pixels.length) < 0.3 * hole.pixels.length &&
        Math.abs(shape.left - left) < NEARBY * width &&
        Math.abs(shape.top - top) < NEARBY * height,
    );
    if (alike.length === 1) return hole.brightness < DARKEST_SHADE * Math.max(...key);
    return alike.length === 2 && alike.every(({ shape }) => Math.abs(shape.top - top) < 0.3 * height);
  });
}
