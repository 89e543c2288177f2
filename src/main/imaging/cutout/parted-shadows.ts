import { hue, type Rgb } from "../../../shared/pictures/colours.ts";
import { type Raster, spread } from "../../../shared/pictures/raster.ts";
import { type FlatShade, isPointed } from "./cast-shadows.ts";
import { brightness } from "./edges.ts";
import { borderOf, colourStep, flatShape, INK_REACH, isShadeOf, type Piece, SAME_COLOUR } from "./pieces.ts";

/**
 * How saturated a shadow is at least that is told from a hem, and how bright, compared with the key: less where it is pointed
 * at both ends. Purple hems and shoes are mostly neither.
 */
const PUREST = 0.92;
const LIGHT = 0.72;
const LIGHT_IF_POINTED = 0.6;

/** A piece has no shadow in it when less of it looks like one. */
const LEAST_SHADOW = 0.01;

/** What is smaller beside the largest part is a crumb of a soft edge. */
const CRUMB = 0.1;

/** In the marks of a piece, while it is parted. */
const [EDGE, CALM, SEEN] = [4, 5, 6];

/**
 * A light shadow and the purple robe above it may pass for one piece, since the robe's soft hem leads from the one to the
 * other in small steps. Parts them where the colour changes much over the width of an edge, and leaves the marks to the robe.
 * Null when there is nothing to part.
 */
export function partShadows(
  picture: Raster,
  { pixels, marks, reach }: Piece,
  key: Rgb,
  isBackdrop: Uint8Array,
): { shadows: FlatShade[]; figure: Int32Array } | null {
  const keyHue = hue(...key);
  if (lightShare(picture, pixels, key, LIGHT_IF_POINTED) < LEAST_SHADOW) return null;
  const { width, data } = picture;
  const half = Math.round(reach / 2);
  const last = data.length / 4 - 1;
  const isCalmAlong = (pixel: number, step: number) =>
    colourStep(data, Math.max(0, pixel - step), Math.min(last, pixel + step)) <= 2 * SAME_COLOUR;
  for (const pixel of pixels) {
    marks[pixel] = isCalmAlong(pixel, half) && isCalmAlong(pixel, half * width) ? CALM : EDGE;
  }

  /** A shadow with its own soft edge, which would stay as a ring. */
  const withEdge = (shadow: Int32Array) => {
    const edge: number[] = [];
    for (const pixel of shadow) {
      for (const step of [1, -1, width, -width]) {
        for (let n = 1, beyond = pixel + step; n <= reach && marks[beyond] === EDGE; n++, beyond += step) {
          if (!isShadeOf(data, beyond, keyHue)) break;
          marks[beyond] = SEEN;
          edge.push(beyond);
        }
      }
    }
    return Int32Array.from([...shadow, ...edge]);
  };

  const queue = new Int32Array(pixels.length);
  const shadows: FlatShade[] = [];
  const others: Int32Array[] = [];
  for (const start of pixels) {
    if (marks[start] !== CALM) continue;
    marks[start] = 2;
    queue[0] = start;
    const count = spread(picture, queue, 1, (pixel) => {
      if (marks[pixel] !== CALM) return false;
      marks[pixel] = 2;
      return true;
    });
    const part = { pixels: queue.slice(0, count), marks, reach };
    const shape = flatShape(picture, part, keyHue);
    const isEllipse = shape && (shape.isEllipse || isPointed(picture, part.pixels, shape));
    const isShadow =
      shape &&
      lightShare(picture, part.pixels, key, isEllipse ? LIGHT_IF_POINTED : LIGHT) > 0.6 &&
      borderOf(picture, part, isBackdrop, INK_REACH * reach) === "none";
    for (const pixel of part.pixels) marks[pixel] = SEEN;
    if (isShadow) shadows.push({ pixels: withEdge(part.pixels), shape });
    else others.push(part.pixels);
  }

  const largest = others.reduce((most, { length }) => Math.max(most, length), 0);
  const rest = others.filter(({ length }) => length > CRUMB * largest);
  const sizeOf = (parts: readonly Int32Array[]) => parts.reduce((sum, { length }) => sum + length, 0);
  // Beside less than that, it is the shadow itself that was parted.
  const isParted = shadows.length > 0 && 2 * sizeOf(rest) > sizeOf(shadows.map((shadow) => shadow.pixels));
  for (const pixel of pixels) marks[pixel] = isParted ? SEEN : 2;
  if (!isParted) return null;
  for (const part of rest) for (const pixel of part) marks[pixel] = 2;
  return { shadows, figure: pixels.filter((pixel) => marks[pixel] === 2) };
}

/** How many of a piece's pixels tell how much of it looks like a light shadow. */
const SAMPLES = 2000;

function lightShare({ data }: Raster, pixels: Int32Array, key: Rgb, light: number): number {
  const [keyHue, least] = [hue(...key), light * Math.max(...key)];
  const step = Math.ceil(pixels.length / SAMPLES);
  let [found, all] = [0, 0];
  for (let n = 0; n < pixels.length; n += step, all++) {
    if (brightness(data, pixels[n]!) > least && isShadeOf(data, pixels[n]!, keyHue, PUREST)) found++;
  }
  return found / all;
}
