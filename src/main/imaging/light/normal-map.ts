import { clamp } from "../../../shared/numbers.ts";
import { luma } from "../../../shared/pictures/colours.ts";
import { blank, crop, paste, type Raster } from "../../../shared/pictures/raster.ts";

/** How strongly light and dark areas bulge and sink. */
const FORM_DEPTH = 6;
/** How far the map turns towards the side that the light was painted from. */
const SIDE_TURN = 3;
/** How wide the rounded edge of things is on the screen. */
const BEVEL_SCREEN_PX = 6;

/** The radius that gives a bevel its width on the screen; `scale` is how many screen pixels one of the picture takes. */
export function bevelRadius(scale: number): number {
  return clamp(Math.round(BEVEL_SCREEN_PX / Math.max(0.05, scale)), 2, 32);
}

/** A field of numbers blurred twice over. Outside it is 0, so that it fades towards its borders. */
function blur(field: Float32Array, width: number, height: number, radius: number): Float32Array {
  const rows = { lines: height, length: width, line: width, step: 1 };
  const columns = { lines: width, length: height, line: 1, step: width };
  const [half, out] = [new Float32Array(field.length), new Float32Array(field.length)];
  boxFilter(field, half, rows, radius);
  boxFilter(half, out, columns, radius);
  boxFilter(out, half, rows, radius);
  boxFilter(half, out, columns, radius);
  return out;
}

type Lines = { lines: number; length: number; line: number; step: number };

/** The mean around every number along its line, by a running sum, so that a large radius costs no more. */
function boxFilter(field: Float32Array, out: Float32Array, lines: Lines, radius: number): void {
  const { lines: count, length, line, step } = lines;
  const span = 2 * radius + 1;
  for (let n = 0; n < count; n++) {
    const start = n * line;
    let sum = 0;
    for (let i = 0; i < Math.min(radius, length); i++) sum += field[start + i * step]!;
    for (let i = 0; i < length; i++) {
      if (i + radius < length) sum += field[start + (i + radius) * step]!;
      if (i > radius) sum -= field[start + (i - radius - 1) * step]!;
      out[start + i * step] = sum / span;
    }
  }
}

/**
 * The normal map that lets the game light a flat picture. Its outline gets a rounded edge about a radius wide, fine strokes
 * stand out, and broad light areas bulge. When the light was painted from one side, they turn towards it instead.
 */
export function lightMap(
  picture: Raster,
  radius: number,
  detail = 1.5,
  form = FORM_DEPTH,
  side: readonly [x: number, y: number] = [0, 0],
): Raster {
  const { width, height, data } = picture;
  const size = width * height;
  const cover = new Float32Array(size);
  const light = new Float32Array(size);
  for (let i = 0, at = 0; i < size; i++, at += 4) {
    cover[i] = data[at + 3]! / 255;
    light[i] = (luma(data[at]!, data[at + 1]!, data[at + 2]!) / 255) * cover[i]!;
  }
  const blurred = (field: Float32Array, by: number) => blur(field, width, height, by);
  const edge = blurred(cover, Math.max(1, Math.round(radius)));
  const fine = blurred(light, 1);
  const [near, far] = [Math.max(2, Math.round(radius)), Math.max(4, Math.round(4 * radius))];
  const [nearLight, nearCover] = [blurred(light, near), blurred(cover, near)];
  const [farLight, farCover] = [blurred(light, far), blurred(cover, far)];
  // How much lighter the surroundings of a pixel are than what lies further around it, within the figure.
  const shape = cover.map(
    (own, i) => own * (nearLight[i]! / Math.max(0.001, nearCover[i]!) - farLight[i]! / Math.max(0.001, farCover[i]!)),
  );

  const sideways = Math.min(1, Math.hypot(...side));
  const [bevel, bulge] = [2.5 * radius, form * radius * (1 - sideways)];
  const turn = (form / FORM_DEPTH) * SIDE_TURN;
  const surface = shape.map((form, i) => bevel * edge[i]! + detail * fine[i]! + bulge * form);
  const out = blank(width, height);
  for (let y = 0, i = 0; y < height; y++) {
    for (let x = 0; x < width; x++, i++) {
      const across = (x + 1 < width ? surface[i + 1]! : 0) - (x > 0 ? surface[i - 1]! : 0);
      const down = (y + 1 < height ? surface[i + width]! : 0) - (y > 0 ? surface[i - width]! : 0);
      const nx = turn * shape[i]! * side[0] - across / 2;
      const ny = turn * shape[i]! * side[1] + down / 2;
      const length = Math.sqrt(nx * nx + ny * ny + 1);
      const at = i * 4;
      out.data[at] = channel(nx / length);
      out.data[at + 1] = channel(ny / length);
      out.data[at + 2] = channel(1 / length);
      out.data[at + 3] = 255;
    }
  }
  return out;
}

function channel(direction: number): number {
  return Math.round(((direction + 1) / 2) * 255);
}

/** The normal map of a frame sheet, every cell by itself, so that no frame shades its neighbour. */
export function lightMapCells(
  sheet: Raster,
  cellWidth: number,
  cellHeight: number,
  radius: number,
  side?: readonly [x: number, y: number],
): Raster {
  const out = blank(sheet.width, sheet.height);
  for (let y = 0; y + cellHeight <= sheet.height; y += cellHeight) {
    for (let x = 0; x + cellWidth <= sheet.width; x += cellWidth) {
      const cell = crop(sheet, { x, y, w: cellWidth, h: cellHeight });
      paste(out, lightMap(cell, radius, undefined, undefined, side), x, y);
    }
  }
  return out;
}
