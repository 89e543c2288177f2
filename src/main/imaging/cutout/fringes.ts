import { hsv, hue, hueGap } from "../../../shared/pictures/colours.ts";
import { bounds, type Raster, SOLID, spread } from "../../../shared/pictures/raster.ts";
import { type OwnColours, ownCell } from "./own-colours.ts";
import { FIGURE, type Owners } from "./owners.ts";

/** Beside what is clear, and beside what pocket clearing made clear. */
const NEAR_CLEAR = 1;
const NEAR_POCKET = 2;

/** How much green there is at least in a purple that is surely paint, as a share of its brightest channel. */
const LEAST_GREEN = 0.15;

/** Masks of what the cut-out made clear inside the figure, and of its glows: the key shows at their edges too. */
type Openings = { pockets?: Uint8Array; glows?: Uint8Array };

type Fringes = Openings & { owners: Owners; own: OwnColours | null; queue: Int32Array };

/** Takes out the magenta that is left at a cut-out's edge, as thin strips and as a cast on its rim. In place. */
export function defringe(cutOut: Raster, { owners, own, queue, ...openings }: Fringes): void {
  const { width, height, data } = cutOut;
  const marks = nearClear(cutOut, openings);
  const { solid, isFramed } = solidArea(cutOut);
  // Thin purple hair has its colour only now that it is clean. What is as pure as the key may be a shadow on it.
  const isFigures = (pixel: number) => {
    if (owners[pixel]! >= FIGURE) return true;
    if (!own) return false;
    const [red, green, blue] = [data[pixel * 4]!, data[pixel * 4 + 1]!, data[pixel * 4 + 2]!];
    return green > LEAST_GREEN * Math.max(red, blue) && own[ownCell(red, green, blue)] === 1;
  };
  const seen = isFramed ? new Uint8Array(width * height) : unmixStrips({ cutOut, marks, solid, isFigures, queue });

  for (let pixel = 0, at = 0; pixel < marks.length; pixel++, at += 4) {
    if (data[at + 3] === 0 || seen[pixel] === UNMIXED) continue;
    const [red, green, blue] = [data[at]!, data[at + 1]!, data[at + 2]!];
    const spill = Math.min(red, blue) - green;
    if (spill <= 8) continue;
    const mark = marks[pixel]!;
    const ownHue = hue(red, green, blue);
    const isKeyLike = !isFramed && spill >= 120 && hueGap(ownHue, 300) <= 15;
    if (data[at + 3]! >= 250 && mark === 0 && !isKeyLike) continue; // the inside stays as it was drawn
    const lowest = spill > 60 || mark === NEAR_POCKET ? 255 : 285;
    if (ownHue > 345 || ownHue < lowest || isFigures(pixel)) continue;
    data[at] = red - spill;
    data[at + 2] = blue - spill;
  }
}

const UNMIXED = 2;

type Strips = {
  cutOut: Raster;
  marks: Uint8Array;
  solid: number;
  isFigures: (pixel: number) => boolean;
  queue: Int32Array;
};

/** Gives a mask in which the pixels that it changed are marked. */
function unmixStrips({ cutOut, marks, solid, isFigures, queue }: Strips): Uint8Array {
  const { width, height, data } = cutOut;
  const seen = new Uint8Array(width * height);
  const isTinted = (pixel: number) => {
    const at = pixel * 4;
    const [red, green, blue] = [data[at]!, data[at + 1]!, data[at + 2]!];
    if (data[at + 3] === 0 || red < 140 || blue < 140 || Math.min(red, blue) - green < 24) return false;
    const ownHue = hue(red, green, blue);
    return ownHue >= 250 && ownHue <= 335 && !isFigures(pixel);
  };
  for (let start = 0; start < marks.length; start++) {
    if (marks[start] === 0 || seen[start] !== 0 || !isTinted(start)) continue;
    seen[start] = 1;
    queue[0] = start;
    const count = spread(cutOut, queue, 1, (pixel) => {
      if (seen[pixel] !== 0 || !isTinted(pixel)) return false;
      seen[pixel] = 1;
      return true;
    });
    if (count > 0.2 * solid) continue; // the figure's own pink
    for (const pixel of queue.subarray(0, count)) if (unmixMagenta(data, pixel * 4)) seen[pixel] = UNMIXED;
  }
  return seen;
}

/** Takes pure magenta out of one pixel. Leaves it, and says so, when there is none in it or nothing else. */
function unmixMagenta(data: Uint8Array, at: number): boolean {
  const [red, green, blue] = [data[at]!, data[at + 1]!, data[at + 2]!];
  const share = Math.max((255 - red) / 255, green / 255, (255 - blue) / 255);
  if (share <= 0.04 || share >= 0.97) return false;
  const own = [255 - (255 - red) / share, green / share, 255 - (255 - blue) / share].map((channel) =>
    Math.min(255, Math.max(0, Math.round(channel))),
  ) as [number, number, number];
  const { h, s } = hsv(...own);
  if (s > 0.15 && h >= 55 && h <= 150) return false; // only paint that holds no magenta leaves its complement
  data.set(own, at);
  data[at + 3] = Math.round(data[at + 3]! * share);
  return true;
}

/** Marks every solid pixel at most two away from a clear one. */
function nearClear({ width, height, data }: Raster, { pockets, glows }: Openings): Uint8Array {
  const marks = new Uint8Array(width * height);
  const isSolid = (pixel: number) => data[pixel * 4 + 3]! >= SOLID && glows?.[pixel] !== 1;
  for (let y = 0, pixel = 0; y < height; y++) {
    for (let x = 0; x < width; x++, pixel++) {
      if (isSolid(pixel)) continue;
      const isAtEdge =
        (x > 0 && isSolid(pixel - 1)) ||
        (x < width - 1 && isSolid(pixel + 1)) ||
        (y > 0 && isSolid(pixel - width)) ||
        (y < height - 1 && isSolid(pixel + width));
      if (!isAtEdge) continue; // what is near a clear pixel is as near to one of these
      const mark = pockets?.[pixel] ? NEAR_POCKET : NEAR_CLEAR;
      for (let row = Math.max(0, y - 2); row <= Math.min(height - 1, y + 2); row++) {
        for (let column = Math.max(0, x - 2); column <= Math.min(width - 1, x + 2); column++) {
          const other = row * width + column;
          if (marks[other]! < mark) marks[other] = mark;
        }
      }
    }
  }
  return marks;
}

/** How many pixels are solid, and whether they fill nearly all of their box. */
function solidArea(cutOut: Raster): { solid: number; isFramed: boolean } {
  const box = bounds(cutOut, SOLID - 1);
  if (!box) return { solid: 0, isFramed: false };
  let solid = 0;
  for (let at = 3; at < cutOut.data.length; at += 4) if (cutOut.data[at]! >= SOLID) solid++;
  return { solid, isFramed: solid > 0.85 * box.w * box.h };
}
