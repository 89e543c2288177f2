import { hue, hueGap } from "../../../shared/pictures/colours.ts";
import { SOLID, spread } from "../../../shared/pictures/raster.ts";
import { isMagenta } from "./backdrop.ts";
import { type Cutting, FIGURE } from "./owners.ts";

/** The largest crumb of figure that goes with the pocket around it. */
const ISLAND = 16;

/** In the mask of pockets: the key with a tint, and a crumb of figure. */
const TINTED = 1;
export const CRUMB = 2;

/**
 * Clears the magenta that is seen through a figure, between its arm and its body or among leaves. It is tinted by what is
 * around it, so it doesn't pass for the backdrop's colour. Adds it to the backdrop, and gives a mask of what was cleared.
 * `outer` is the backdrop that reaches the picture's border.
 */
export function clearPockets(part: Cutting, outer: Uint8Array, keyHue: number): Uint8Array {
  const { picture, background, owners, queue } = part;
  const { width, height, data } = picture;
  const pockets = new Uint8Array(width * height);
  if (!isMagenta(keyHue)) return pockets;

  const purity = (at: number) => {
    const [red, green, blue] = [data[at]!, data[at + 1]!, data[at + 2]!];
    return (Math.min(red, blue) - green) / Math.max(1, red, green, blue);
  };
  const isShade = (pixel: number, leastPurity: number, reach: number) => {
    if (background[pixel] === 1) return false;
    const at = pixel * 4;
    const [red, green, blue] = [data[at]!, data[at + 1]!, data[at + 2]!];
    const purest = Math.min(red, blue) - green;
    if (purest <= 0) return false; // most of a figure, at once
    const most = Math.max(red, blue);
    return (
      most >= 72 &&
      purest / most >= leastPurity &&
      data[at + 3]! >= SOLID &&
      hueGap(hue(red, green, blue), keyHue) <= reach
    );
  };
  const isHole = (pixel: number) => background[pixel] === 1 && outer[pixel] === 0;

  let solid = 0;
  for (let pixel = 0; pixel < pockets.length; pixel++) {
    if (background[pixel] === 0 && data[pixel * 4 + 3]! >= SOLID) solid++;
  }
  const seen = new Uint8Array(width * height);
  const cleared: number[] = [];
  for (let start = 0; start < pockets.length; start++) {
    if (
      seen[start] === 1 ||
      outer[start] === 1 ||
      !(isHole(start) || (isShade(start, 0.6, 20) && owners[start]! < FIGURE))
    )
      continue;
    let isOpen = false;
    let isBesideOwn = false;
    seen[start] = 1;
    queue[0] = start;
    const count = spread(picture, queue, 1, (pixel) => {
      if (outer[pixel] === 1) {
        isOpen = true;
        return false;
      }
      if (seen[pixel] === 1 || !(isHole(pixel) || isShade(pixel, 0.4, 30))) return false;
      if (owners[pixel]! >= FIGURE) {
        isBesideOwn = true;
        return false;
      }
      seen[pixel] = 1;
      return true;
    });
    const pocket = queue.subarray(0, count);
    let shades = 0;
    for (const pixel of pocket) if (background[pixel] === 0) shades++;
    const isKeyed = shades < count;
    if (shades > solid / 20) continue;
    if (!isKeyed && (isBesideOwn || shades < 2)) continue; // a purple robe has darker folds
    for (const pixel of pocket) {
      if (background[pixel] === 1) continue;
      const at = pixel * 4;
      // Beside the outer backdrop, only what is nearly pure is more likely key than paint.
      const goes = isKeyed || !isOpen || (purity(at) >= 0.75 && Math.max(data[at]!, data[at + 2]!) >= 120);
      if (goes) cleared.push(pixel);
    }
  }
  for (const pixel of cleared) {
    background[pixel] = 1;
    pockets[pixel] = TINTED;
  }
  if (cleared.length > 0) clearCrumbs(part, pockets, cleared);
  return pockets;
}

/** Clears the small pieces of figure that are left beside a pocket. */
function clearCrumbs({ picture, background, queue }: Cutting, pockets: Uint8Array, cleared: readonly number[]): void {
  const { width, height } = picture;
  const pieces = new Int32Array(width * height); // the piece that a pixel was found in
  const small: Int32Array[] = [];
  let piece = 0;
  const look = (start: number) => {
    if (background[start] === 1 || pieces[start] !== 0) return;
    piece++;
    let size = 1;
    pieces[start] = piece;
    queue[0] = start;
    const count = spread(picture, queue, 1, (pixel) => {
      if (background[pixel] === 1 || pieces[pixel] === piece) return false;
      if (size > ISLAND || pieces[pixel] !== 0) {
        size = ISLAND + 1; // it is too large, or part of a piece that was
        return false;
      }
      pieces[pixel] = piece;
      size++;
      return true;
    });
    if (size <= ISLAND) small.push(queue.slice(0, count));
  };
  for (const pixel of cleared) {
    const x = pixel % width;
    if (x > 0) look(pixel - 1);
    if (x < width - 1) look(pixel + 1);
    if (pixel >= width) look(pixel - width);
    if (pixel < width * (height - 1)) look(pixel + width);
  }
  for (const pixels of small) {
    for (const pixel of pixels) {
      background[pixel] = 1;
      pockets[pixel] = CRUMB;
    }
  }
}
