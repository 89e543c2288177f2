import { hexRgb, hue, type Rgb } from "../../../shared/pictures/colours.ts";
import {
  type Box,
  bounds,
  copyOf,
  crop,
  type Point,
  paste,
  type Raster,
  SOLID,
  spread,
} from "../../../shared/pictures/raster.ts";
import { isMarkerPixel, overKey, removeBackground } from "../cutout/background.ts";
import { sliceFrames } from "../sheets/slice-frames.ts";

/** The dot of marker colour that a figure was drawn with on its front hand. */
type MarkerHit = {
  /** The dot's middle. */
  x: number;
  y: number;
  area: number;
  pixels: Int32Array;
  hue: number;
};

/** A marker's size as a share of the picture that it is looked for in: smaller is a speck, larger is clothing. */
const LEAST_AREA = 0.0002;
const MOST_AREA = 0.05;

/** How far around the dot its colour is mixed into others. */
const SOFT_EDGE = 3;
/** How wide the ring beyond is that the hand's own colour is taken from. */
const RING = 2;

function findMarker(picture: Raster, colour: string): MarkerHit | null {
  const { width, height } = picture;
  const markerHue = hue(...hexRgb(colour));
  const total = width * height;
  const most = Math.max(1, MOST_AREA * total);
  const seen = new Uint8Array(total);
  const queue = new Int32Array(total);
  const accept = (pixel: number) => {
    if (seen[pixel] === 1 || !isMarkerPixel(picture, pixel, markerHue)) return false;
    seen[pixel] = 1;
    return true;
  };
  let best: Int32Array | null = null;
  for (let start = 0; start < total; start++) {
    if (!accept(start)) continue;
    queue[0] = start;
    const area = spread(picture, queue, 1, accept);
    if (area >= LEAST_AREA * total && area <= most && area > (best?.length ?? 0)) best = queue.slice(0, area);
  }
  if (!best) return null;
  let [x, y] = [0, 0];
  for (const pixel of best) {
    x += pixel % width;
    y += Math.floor(pixel / width);
  }
  return { x: x / best.length + 0.5, y: y / best.length + 0.5, area: best.length, pixels: best, hue: markerHue };
}

/**
 * The picture without the dot. Its soft edge goes too, whatever hue it has there: mixed with skin, a marker is none of its
 * own colour any more. Where nearly all around is clear, the dot becomes clear.
 */
function paintOut(picture: Raster, hit: MarkerHit): Raster {
  const { width, height, data } = picture;
  const reach = SOFT_EDGE + RING;
  const columns = Array.from(hit.pixels, (pixel) => pixel % width);
  const left = columns.reduce((a, b) => Math.min(a, b)) - reach;
  const top = Math.floor(hit.pixels.reduce((a, b) => Math.min(a, b)) / width) - reach;
  const w = columns.reduce((a, b) => Math.max(a, b)) + reach + 1 - left;
  const h = Math.floor(hit.pixels.reduce((a, b) => Math.max(a, b)) / width) + reach + 1 - top;

  // The squared distance to the dot, over the window around it, which may reach out of the picture.
  const away = new Float64Array(w * h).fill(Number.POSITIVE_INFINITY);
  for (const pixel of hit.pixels) {
    const column = (pixel % width) - left;
    const row = Math.floor(pixel / width) - top;
    if (away[row * w + column] === 0) continue;
    for (let dy = -reach; dy <= reach; dy++) {
      for (let dx = -reach; dx <= reach; dx++) {
        const at = (row + dy) * w + column + dx;
        away[at] = Math.min(away[at]!, dx * dx + dy * dy);
      }
    }
  }

  const painted: number[] = [];
  const around: number[] = [];
  const tinted: number[] = [];
  let [ring, clear] = [0, 0];
  away.forEach((distance, at) => {
    if (distance > reach * reach) return;
    const [x, y] = [left + (at % w), top + Math.floor(at / w)];
    const isInside = x >= 0 && y >= 0 && x < width && y < height;
    const pixel = y * width + x;
    if (distance <= SOFT_EDGE * SOFT_EDGE) {
      if (isInside && data[pixel * 4 + 3]! > 0) painted.push(pixel);
      return;
    }
    ring++;
    if (!isInside || data[pixel * 4 + 3]! < SOLID) clear++;
    else if (isMarkerPixel(picture, pixel, hit.hue, false)) tinted.push(pixel);
    else around.push(pixel);
  });
  const colour = medianOf(data, around.length > 0 ? around : tinted);
  const out = copyOf(picture);
  for (const pixel of painted) {
    if (colour === null || clear > 0.8 * ring) out.data.fill(0, pixel * 4, pixel * 4 + 4);
    else out.data.set(colour, pixel * 4);
  }
  return out;
}

function medianOf(data: Uint8Array, pixels: readonly number[]): Rgb | null {
  if (pixels.length === 0) return null;
  const middle = (channel: number) =>
    Uint8Array.from(pixels, (pixel) => data[pixel * 4 + channel]!).sort()[pixels.length >> 1]!;
  return [middle(0), middle(1), middle(2)];
}

/** A cropped figure without its marker, and where its hand is. */
export function takeMarker(figure: Raster, colour: string | undefined): { raster: Raster; hand: Point | null } {
  const hit = colour === undefined ? null : findMarker(figure, colour);
  return hit ? { raster: paintOut(figure, hit), hand: { x: hit.x, y: hit.y } } : { raster: figure, hand: null };
}

/** The same for a whole frame, where the marker's size is measured against the figure. */
export function takeMarkerOut(frame: Raster, colour: string): { raster: Raster; hand: Point | null } {
  const box = bounds(frame);
  if (!box) return { raster: frame, hand: null };
  const { raster, hand } = takeMarker(crop(frame, box), colour);
  if (!hand) return { raster: frame, hand };
  const out = copyOf(frame);
  paste(out, raster, box.x, box.y);
  return { raster: out, hand: { x: box.x + hand.x, y: box.y + hand.y } };
}

/** A cut-out drawing without the markers of its figures. */
export function takeMarkersOut(cutOut: Raster, colour: string, figures: number): Raster {
  const whole = bounds(cutOut);
  const boxes: Box[] = !whole ? [] : figures === 1 ? [whole] : sliceFrames(cutOut, figures);
  const out = copyOf(cutOut);
  for (const box of boxes) paste(out, takeMarker(crop(cutOut, box), colour).raster, box.x, box.y);
  return out;
}

/** A drawing as an image model is shown it again: on the key, and without the markers of its figures. */
export function withoutMarker(picture: Raster, colour: string, figures = 1): Raster {
  const cutOut = removeBackground(picture, { marker: colour });
  return cutOut && bounds(cutOut) ? overKey(takeMarkersOut(cutOut, colour, figures)) : picture;
}
