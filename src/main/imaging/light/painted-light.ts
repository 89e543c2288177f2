import { clamp } from "../../../shared/numbers.ts";
import { type Box, bounds, copyOf, type Raster, SOLID, wholeOf } from "../../../shared/pictures/raster.ts";
import { fromLab, toLab } from "./lab.ts";

/** The share of the painted light that is taken out of art which the game lights itself. */
export const LIGHT_TAKEN_OUT = 0.85;

/** Colours greyer than this show the tint of the light, and not their own. */
const GREY_CHROMA = 18;
const MAX_LIGHT_SLOPE = 15;
const MAX_TINT_SLOPE = 8;

/** A value over a picture, c + u x + v y, with x and y from -1 at the left and top to 1 at the right and bottom. */
type Plane = [c: number, u: number, v: number];

/** The light painted into a picture, and the lightness that a tenth of it exceeds. */
export type LightPlanes = { L: Plane; a: Plane; b: Plane; high: number };

/** How far apart two samples are compared, as a share of the picture. */
const APART = 1 / 16;
/** Two samples of one colour differ by no more, beside what the light makes. */
const SAME_COLOUR = 3;

/** One channel on a grid of samples. What isn't measured is NaN. */
type Field = { values: Float32Array; columns: number; rows: number };

/**
 * The light painted into a picture; null when there is too little to measure. Its slopes come from places of one colour
 * that lie a little apart: over the whole picture, pale hair above dark boots would pass for light from above.
 */
export function paintedLight({ width, height, data }: Raster): LightPlanes | null {
  const step = Math.max(1, Math.floor(Math.sqrt((width * height) / 120_000)));
  const [columns, rows] = [Math.ceil(width / step), Math.ceil(height / step)];
  const field = (): Field => ({ values: new Float32Array(columns * rows).fill(Number.NaN), columns, rows });
  const [L, a, b] = [field(), field(), field()];
  const lights = new Float32Array(columns * rows);
  let solid = 0;
  let greys = 0;
  for (let row = 0, cell = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++, cell++) {
      const at = (row * width + column) * step * 4;
      if (data[at + 3]! < SOLID) continue;
      const colour = toLab(data[at]!, data[at + 1]!, data[at + 2]!);
      L.values[cell] = colour[0];
      lights[solid++] = colour[0];
      if (Math.hypot(colour[1], colour[2]) >= GREY_CHROMA) continue;
      a.values[cell] = colour[1];
      b.values[cell] = colour[2];
      greys++;
    }
  }
  if (solid < 32) return null;
  const isTinted = greys >= Math.max(32, 0.1 * solid);
  return {
    L: planeOf(L, MAX_LIGHT_SLOPE),
    a: isTinted ? planeOf(a, MAX_TINT_SLOPE) : [0, 0, 0],
    b: isTinted ? planeOf(b, MAX_TINT_SLOPE) : [0, 0, 0],
    high: lights.subarray(0, solid).sort()[Math.floor(0.9 * solid)]!,
  };
}

function planeOf(field: Field, most: number): Plane {
  const { values, columns, rows } = field;
  const u = clamp(slopeOf(field, columns, 1), -most, most);
  const v = clamp(slopeOf(field, rows, columns), -most, most);
  let [sum, count] = [0, 0];
  values.forEach((value, cell) => {
    if (Number.isNaN(value)) return;
    const x = (2 * (cell % columns)) / Math.max(1, columns - 1) - 1;
    const y = (2 * Math.floor(cell / columns)) / Math.max(1, rows - 1) - 1;
    sum += value - u * x - v * y;
    count++;
  });
  return [sum / count, u, v];
}

/** How much a field grows over half the picture, along the side that has so many samples, each `stride` from the last. */
function slopeOf({ values, columns, rows }: Field, length: number, stride: number): number {
  const apart = Math.max(1, Math.round(APART * length));
  const found = new Float64Array(columns * rows);
  let count = 0;
  for (let cell = 0; cell < columns * rows; cell++) {
    const place = stride === 1 ? cell % columns : Math.floor(cell / columns);
    if (place + apart >= length) continue;
    const difference = values[cell + apart * stride]! - values[cell]!;
    if (!Number.isNaN(difference)) found[count++] = difference;
  }
  // What the light does is only known once other colours are left out, and they only once it is known. So by steps.
  const differences = found.subarray(0, count).sort();
  let typical = differences[count >> 1] ?? 0;
  for (let round = 0; round < 4; round++) {
    let [sum, same] = [0, 0];
    for (const difference of differences) {
      if (Math.abs(difference - typical) >= SAME_COLOUR) continue;
      sum += difference;
      same++;
    }
    typical = sum / Math.max(1, same);
  }
  return (typical * (length - 1)) / (2 * apart);
}

/**
 * A picture without its painted light, by the strength. Every box, such as a frame's figure, loses the same light across
 * its own size. The mean colour stays.
 */
export function neutralize(
  picture: Raster,
  light: LightPlanes | null,
  strength: number,
  boxes: readonly Box[] = [wholeOf(picture)],
): Raster {
  if (!light || strength <= 0) return picture;
  const s = Math.min(1, strength);
  const out = copyOf(picture);
  for (const box of boxes) {
    for (let row = 0; row < box.h; row++) {
      for (let column = 0; column < box.w; column++) {
        const at = ((box.y + row) * picture.width + box.x + column) * 4;
        if (out.data[at + 3] === 0) continue;
        const x = (2 * column) / Math.max(1, box.w - 1) - 1;
        const y = (2 * row) / Math.max(1, box.h - 1) - 1;
        const [L, a, b] = toLab(out.data[at]!, out.data[at + 1]!, out.data[at + 2]!);
        const slope = ([, u, v]: Plane) => s * (u * x + v * y);
        let even = L - slope(light.L);
        if (even > light.high) even = light.high + (even - light.high) * (1 - 0.6 * s);
        out.data.set(fromLab(clamp(even, 0, 100), a - slope(light.a), b - slope(light.b)), at);
      }
    }
  }
  return out;
}

/** Where the painted light comes from: x to the right and y up, at most 1 long; nowhere for an even light. */
export function paintedSide(light: LightPlanes | null): [x: number, y: number] {
  if (!light) return [0, 0];
  const [x, y] = [light.L[1] / MAX_LIGHT_SLOPE, -light.L[2] / MAX_LIGHT_SLOPE];
  const length = Math.max(1, Math.hypot(x, y));
  return [x / length, y / length];
}

/** The box of the figure in every cell of a frame sheet that has one. */
export function figureBoxes(sheet: Raster, cellWidth: number, cellHeight: number): Box[] {
  const boxes: Box[] = [];
  for (let y = 0; y + cellHeight <= sheet.height; y += cellHeight) {
    for (let x = 0; x + cellWidth <= sheet.width; x += cellWidth) {
      const box = bounds(sheet, 0, { x, y, w: cellWidth, h: cellHeight });
      if (box) boxes.push(box);
    }
  }
  return boxes;
}
