import { type Raster, spread } from "../../../shared/pictures/raster.ts";
import { BACKDROP, type Cutting } from "./owners.ts";

/** How wide the soft edge of a dark outline is taken to be. */
const RIM = 2;

/** How wide a thin outline is at most, with its soft edges. Wider ones are pieces of the figure's own. */
const OUTLINE = 4;

/**
 * Where a dark outline blends into a key, it looks like the key with a shadow on it, and was taken for the backdrop; a thin
 * purple one did so as a whole, and the lines inside the figure with it. Gives the figure back what lies right beside it,
 * what is too thin for a shadow, and what the key doesn't touch.
 *
 * `blends` has all that was taken for the backdrop. What stays in it is a blend, until it shows how much of the figure is in
 * it. Pockets are known to be the key's.
 */
export function takeBackRim(part: Cutting, blends: Uint8Array, pockets?: Uint8Array): void {
  const { picture, background, owners } = part;
  const shades: number[] = [];
  for (let pixel = 0; pixel < background.length; pixel++) {
    if (background[pixel] === 1 && owners[pixel] !== BACKDROP) shades.push(pixel);
  }
  if (shades.length === 0) return;
  const fromFigure = stepsFrom(picture, shades, OUTLINE, (pixel) => background[pixel] === 0);
  const fromKey = stepsFrom(picture, shades, OUTLINE, (pixel) => owners[pixel] === BACKDROP);
  const rim = shades.filter((pixel) => {
    const steps = fromFigure[pixel]!;
    return steps > 0 && (steps <= RIM || fromKey[pixel]! > 0);
  });
  for (const pixel of rim) background[pixel] = 0;

  const shadows = shadowsOn(part, shades, fromKey);
  for (const pixel of shades) {
    if (background[pixel] === 0 || shadows[pixel] === 1 || pockets?.[pixel]) continue;
    background[pixel] = 0;
    rim.push(pixel);
  }
  const fromBackdrop = stepsFrom(picture, rim, RIM, (pixel) => background[pixel] === 1);
  for (const pixel of rim) if (fromBackdrop[pixel] === 0 && !pockets?.[pixel]) blends[pixel] = 0;
}

/** How many steps each of these pixels is away from a place, going through the others. 0 for more than `most`. */
function stepsFrom(
  { width, height }: Raster,
  pixels: readonly number[],
  most: number,
  isPlace: (pixel: number) => boolean,
): Uint8Array {
  const steps = new Uint8Array(width * height);
  for (let step = 1; step <= most; step++) {
    const isNext = (pixel: number) => (step === 1 ? isPlace(pixel) : steps[pixel] === step - 1);
    for (const pixel of pixels) {
      if (steps[pixel] !== 0) continue;
      const x = pixel % width;
      const isBeside =
        (x > 0 && isNext(pixel - 1)) ||
        (x < width - 1 && isNext(pixel + 1)) ||
        (pixel >= width && isNext(pixel - width)) ||
        (pixel < width * (height - 1) && isNext(pixel + width));
      if (isBeside) steps[pixel] = step;
    }
  }
  return steps;
}

/** Marks the shades of the backdrop that reach the key. */
function shadowsOn({ picture, background, owners, queue }: Cutting, shades: number[], fromKey: Uint8Array): Uint8Array {
  const shadows = new Uint8Array(background.length);
  let count = 0;
  for (const pixel of shades) {
    if (background[pixel] === 0 || fromKey[pixel] !== 1) continue;
    shadows[pixel] = 1;
    queue[count++] = pixel;
  }
  spread(picture, queue, count, (pixel) => {
    if (shadows[pixel] === 1 || background[pixel] === 0 || owners[pixel] === BACKDROP) return false;
    shadows[pixel] = 1;
    return true;
  });
  return shadows;
}
