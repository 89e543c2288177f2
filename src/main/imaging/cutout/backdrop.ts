import { hue, type Rgb } from "../../../shared/pictures/colours.ts";
import { type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import { distance, NEAR } from "./edges.ts";

/** What surrounds a figure. A key is a backdrop so colourful that it can be told from the figure wherever it shows. */
export type Backdrop = { colour: Rgb; isKey: boolean };

/** The hues of magenta, which leaks into what is drawn on it more than any other key. */
export function isMagenta(keyHue: number): boolean {
  return keyHue >= 285 && keyHue <= 345;
}

type BorderSample = { colour: Rgb; distances: Float64Array; clearShare: number };

/** Every second pixel along the picture's border, and how far its colours lie from their median. */
function sampleBorder({ width, height, data }: Raster): BorderSample {
  const places: number[] = [];
  for (let x = 0; x < width; x += 2) places.push(x, (height - 1) * width + x);
  for (let y = 0; y < height; y += 2) places.push(y * width, y * width + width - 1);
  const middle = (channel: number) =>
    Uint8Array.from(places, (pixel) => data[pixel * 4 + channel]!).sort()[places.length >> 1]!;
  const colour: Rgb = [middle(0), middle(1), middle(2)];
  const distances = Float64Array.from(places, (pixel) => distance(data, pixel * 4, colour)).sort();
  const clear = places.filter((pixel) => data[pixel * 4 + 3]! < SOLID).length;
  return { colour, distances, clearShare: clear / places.length };
}

function isWithin({ distances }: BorderSample, share: number, limit: number): boolean {
  return distances[Math.floor(distances.length * share)]! <= limit;
}

/** The backdrop to cut away, or null when the border isn't one colour. Much of a key's border may be covered. */
export function findBackdrop(picture: Raster): Backdrop | null {
  const border = sampleBorder(picture);
  const spread = Math.max(...border.colour) - Math.min(...border.colour);
  const isKey = spread > 120 || (spread > 60 && isMagenta(hue(...border.colour)));
  return (isKey ? isWithin(border, 0.55, 24) : isWithin(border, 0.9, 12)) ? { colour: border.colour, isKey } : null;
}

/** An upload that is trimmed to its edges may touch all four sides, but hardly fills all four corners. */
export function isCutOut(picture: Raster): boolean {
  const { width, height, data } = picture;
  const corners = [0, width - 1, (height - 1) * width, height * width - 1];
  return corners.some((pixel) => data[pixel * 4 + 3] === 0) || sampleBorder(picture).clearShare > 0.5;
}

/** Marks what has the backdrop's colour. Magenta may be brighter in the picture's middle than at its border. */
export function backdropMask({ data }: Raster, { colour: [red, green, blue], isKey }: Backdrop): Uint8Array {
  const isBackdrop = new Uint8Array(data.length / 4);
  const brightest = Math.max(red, green, blue);
  const isDim = isKey && brightest < 240 && isMagenta(hue(red, green, blue));
  for (let pixel = 0, at = 0; pixel < isBackdrop.length; pixel++, at += 4) {
    const dim = isDim ? Math.min(1, brightest / Math.max(1, data[at]!, data[at + 1]!, data[at + 2]!)) : 1;
    const r = data[at]! * dim - red;
    const g = data[at + 1]! * dim - green;
    const b = data[at + 2]! * dim - blue;
    if (r * r + g * g + b * b < NEAR * NEAR) isBackdrop[pixel] = 1;
  }
  return isBackdrop;
}
