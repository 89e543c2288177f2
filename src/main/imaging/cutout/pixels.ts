import { hsv, hueGap, type Rgb } from "../../../shared/pictures/colours.ts";
import { type Raster, SOLID, spread } from "../../../shared/pictures/raster.ts";

/** How far a pixel's colour is from another one. `at` is the index of its first byte. */
export function distance(data: Uint8Array, at: number, [red, green, blue]: Rgb): number {
  return Math.sqrt((data[at]! - red) ** 2 + (data[at + 1]! - green) ** 2 + (data[at + 2]! - blue) ** 2);
}

/** A pixel's brightest channel. */
export function brightness(data: Uint8Array, pixel: number): number {
  return Math.max(data[pixel * 4]!, data[pixel * 4 + 1]!, data[pixel * 4 + 2]!);
}

/** Whether a pixel has the marker's colour: strictly, as its middle does, or loosely, as its soft edge does too. */
export function isMarkerPixel({ data }: Raster, pixel: number, markerHue: number, strict = true): boolean {
  const at = pixel * 4;
  if (data[at + 3]! < (strict ? SOLID : 1)) return false;
  const { h, s, v } = hsv(data[at]!, data[at + 1]!, data[at + 2]!);
  return (strict ? s > 0.6 && v > 0.6 : s > 0.45 && v > 0.3) && hueGap(h, markerHue) <= 25;
}

/** The pixels outside a mask in rings around it: 1 for those beside it, 2 for those beside ring 1, and so on. */
export function edgeBand(
  { width, height }: Pick<Raster, "width" | "height">,
  mask: Uint8Array,
  rings: number,
): Uint8Array {
  const band = new Uint8Array(width * height);
  const queue = new Int32Array(width * height);
  let count = 0;
  for (let pixel = 0; pixel < band.length; pixel++) if (mask[pixel] === 1) queue[count++] = pixel;
  spread({ width, height }, queue, count, (pixel, from) => {
    if (mask[pixel] === 1 || band[pixel] !== 0 || band[from] === rings) return false;
    band[pixel] = band[from]! + 1;
    return true;
  });
  return band;
}

/** Whether a pixel's colour is the backdrop's with less light on it. `least` is the light, and `most` how far off it may be. */
export function isShaded(data: Uint8Array, behind: Uint8Array, pixel: number, least = 0.3, most = 16): boolean {
  const at = pixel * 4;
  const [r, g, b] = [data[at]!, data[at + 1]!, data[at + 2]!];
  const [R, G, B] = [behind[at]!, behind[at + 1]!, behind[at + 2]!];
  const length = Math.max(1, R * R + G * G + B * B);
  const light = (r * R + g * G + b * B) / length;
  const off = Math.hypot(r - light * R, g - light * G, b - light * B);
  // In the dark all hues are close.
  return light > least && off < most * Math.min(1, light / 0.3) && (1 - light) * Math.sqrt(length) > 1.5 * off;
}

/** The mean colour of some pixels. */
export function meanColour(data: Uint8Array, pixels: Int32Array): Rgb {
  let [r, g, b] = [0, 0, 0];
  for (const pixel of pixels) {
    r += data[pixel * 4]!;
    g += data[pixel * 4 + 1]!;
    b += data[pixel * 4 + 2]!;
  }
  return [r / pixels.length, g / pixels.length, b / pixels.length];
}

/** How far a colour is from the backdrop's, however much light that has. */
export function hueError([r, g, b]: Rgb, [R, G, B]: Rgb): number {
  const light = (r * R + g * G + b * B) / Math.max(1, R * R + G * G + B * B);
  return Math.hypot(r - light * R, g - light * G, b - light * B);
}
