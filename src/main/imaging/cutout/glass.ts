import { luma } from "../../../shared/pictures/colours.ts";
import { type Raster, spread } from "../../../shared/pictures/raster.ts";
import { FAINTEST, isTinted, type KeyReader, LARGEST_STEP, LEAST_GLOW } from "./over-key.ts";
import { FIGURE, type Owners } from "./owners.ts";

type Glass = {
  /** The picture on its backdrop. */
  source: Raster;
  /** The cut-out, which is cleaned in place. */
  out: Raster;
  /** 1 for the backdrop. */
  background: Uint8Array;
  owners: Owners;
  /** For `spread`, as long as the picture. */
  queue: Int32Array;
  paints: KeyReader;
  /** Glass is wider than this. */
  margin: number;
  /** What is a glow already. */
  isLight: (pixel: number) => boolean;
  /** Gets 1 for what was glass. */
  glows: Uint8Array;
};

/** How much glass covers at most, as it does where light falls on it, and in most of a patch. Pink paint covers more. */
const DENSEST_GLASS = 0.85;
const CLEAR = 0.35;

/** Takes the key out of what is clear but ends sharply, as bottles and bubbles do. It would turn black without its pink. */
export function takeGlass({ source, out, background, owners, queue, paints, margin, isLight, glows }: Glass): boolean {
  const { width, height } = source;
  const seen = new Uint8Array(width * height);
  const accept = (pixel: number, from = pixel) => {
    if (seen[pixel] === 1 || background[pixel] === 1 || owners[pixel]! >= FIGURE || isLight(pixel)) return false;
    const opacity = paints.opacityOf(pixel);
    if (opacity < FAINTEST || opacity > DENSEST_GLASS) return false;
    if (Math.abs(opacity - paints.opacityOf(from)) > LARGEST_STEP) return false; // what is in a bottle is another thing
    const [red, green, blue] = [0, 1, 2].map((c) => paints.lightAt(pixel, c, opacity)) as [number, number, number];
    if (luma(red, green, blue) < 150) return false;
    seen[pixel] = 1;
    return true;
  };
  let found = false;
  const take = (start: number) => {
    if (paints.opacityOf(start) > CLEAR || !accept(start)) return;
    queue[0] = start;
    const patch = queue.subarray(0, spread(source, queue, 1, accept));
    if (patch.length < LEAST_GLOW * margin * margin || !isTinted(out, patch, paints.pure, owners)) return;
    // The soft edge of paint is as clear, but narrow.
    const around = [margin, -margin, margin * width, -margin * width];
    const isClear = (pixel: number) =>
      paints.opacityOf(pixel) <= CLEAR && around.every((step) => seen[pixel + step] === 1);
    if (2 * patch.filter(isClear).length < patch.length) return;
    for (const pixel of patch) {
      const opacity = paints.opacityOf(pixel);
      for (let c = 0; c < 3; c++) out.data[pixel * 4 + c] = paints.lightAt(pixel, c, opacity);
      out.data[pixel * 4 + 3] = Math.round(source.data[pixel * 4 + 3]! * opacity);
      glows[pixel] = 1;
    }
    found = true;
  };
  // Not from every pixel: glass is wider than the margin.
  for (let y = 0; y < height; y += margin) {
    for (let x = 0; x < width; x += margin) take(y * width + x);
  }
  return found;
}
