import type { Raster } from "../../../shared/pictures/raster.ts";

/** Where a piece of a picture lies, and what it looks like. */
export type Shape = {
  left: number;
  right: number;
  top: number;
  bottom: number;
  /** Whether it is an ellipse, upright or turned. What is drawn inside it, such as a pupil, counts as a part of it. */
  isEllipse: boolean;
};

/** An ellipse covers as much as its spread tells, and a square 4.5% less. */
const ROUND = 0.975;

export function shapeOf({ width }: Pick<Raster, "width">, pixels: Int32Array): Shape {
  const rows = new Map<number, [left: number, right: number]>();
  for (const pixel of pixels) {
    const x = pixel % width;
    const y = (pixel - x) / width;
    const row = rows.get(y);
    if (!row) rows.set(y, [x, x]);
    else if (x < row[0]) row[0] = x;
    else if (x > row[1]) row[1] = x;
  }
  let [left, right, top, bottom] = [width, 0, Number.POSITIVE_INFINITY, 0];
  let [area, sumX, sumY, sumXX, sumYY, sumXY] = [0, 0, 0, 0, 0, 0];
  for (const [y, [from, to]] of rows) {
    [left, right, top, bottom] = [Math.min(left, from), Math.max(right, to), Math.min(top, y), Math.max(bottom, y)];
    const [count, middle] = [to - from + 1, (from + to) / 2];
    area += count;
    sumX += count * middle;
    sumY += count * y;
    sumXX += count * (middle * middle + (count * count - 1) / 12);
    sumYY += count * y * y;
    sumXY += count * middle * y;
  }
  const [x, y] = [sumX / area, sumY / area];
  const [spreadX, spreadY, both] = [sumXX / area - x * x, sumYY / area - y * y, sumXY / area - x * y];
  const covered = 4 * Math.PI * Math.sqrt(Math.max(0, spreadX * spreadY - both * both));
  return { left, right, top, bottom, isEllipse: area > ROUND * covered };
}
