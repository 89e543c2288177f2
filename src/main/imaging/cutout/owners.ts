import { hexRgb, hsv, hue, hueGap } from "../../../shared/pictures/colours.ts";
import { type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import { type OwnColours, ownCell } from "./own-colours.ts";

/**
 * Whose each pixel of a picture is. Made once, and asked by every pass that takes something away: none may have an idea of
 * its own of what is purple by itself. What is 0 may be either's, such as a shadow on the key.
 */
export type Owners = Uint8Array;

export const BACKDROP = 1; // as `backdropMask` has it
/** From here on a pixel is the figure's. */
export const FIGURE = 2;
export const MARKER = 3;

/** What a cut works on: a figure with a little around it, and whose its pixels are. */
export type Cutting = {
  picture: Raster;
  /** What the cut has found of the backdrop so far. */
  background: Uint8Array;
  owners: Owners;
  /** For `spread`: one for all passes, since it is large. */
  queue: Int32Array;
};

/** What a drawing tells of single pixels, whatever their colour: that they are the figure's, or the key in its shadow. */
export const PART = 1;
export const SHADOW = 2;

/** What is known of a figure: all that tells what is purple by itself. */
export type Known = {
  /** The colours that it has. */
  own: OwnColours | null;
  /** `PART` and `SHADOW`, from `drawnParts`. */
  parts?: Uint8Array | null;
  /** The colour of the dot on its hand. */
  marker?: string;
};

export function ownersOf(picture: Raster, isBackdrop: Uint8Array, { own, parts, marker }: Known): Owners {
  if (!own && !parts && marker === undefined) return isBackdrop;
  const owners = isBackdrop.slice();
  const { data } = picture;
  const markerHue = marker === undefined ? null : hue(...hexRgb(marker));
  for (let pixel = 0, at = 0; pixel < owners.length; pixel++, at += 4) {
    if (owners[pixel] === BACKDROP) continue;
    if (markerHue !== null && isMarkerPixel(picture, pixel, markerHue, false)) owners[pixel] = MARKER;
    else if (parts?.[pixel] === SHADOW) continue;
    else if (parts?.[pixel] === PART || own?.[ownCell(data[at]!, data[at + 1]!, data[at + 2]!)] === 1)
      owners[pixel] = FIGURE;
  }
  return owners;
}

/** Whether a pixel has the marker's colour: strictly, as its middle does, or loosely, as its soft edge does too. */
export function isMarkerPixel({ data }: Raster, pixel: number, markerHue: number, strict = true): boolean {
  const at = pixel * 4;
  if (data[at + 3]! < (strict ? SOLID : 1)) return false;
  const { h, s, v } = hsv(data[at]!, data[at + 1]!, data[at + 2]!);
  return (strict ? s > 0.6 && v > 0.6 : s > 0.45 && v > 0.3) && hueGap(h, markerHue) <= 25;
}
