import { clamp } from "../../../shared/numbers.ts";
import { hexRgb, hue, medianOf, type Rgb } from "../../../shared/pictures/colours.ts";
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
import { overKey, removeBackground } from "../cutout/background.ts";
import { edgeBand, isMarkerPixel } from "../cutout/pixels.ts";
import { sliceFrames } from "../sheets/slice-frames.ts";
import { mixedWithDot } from "./art-pixels.ts";
import { handColour } from "./hand-colour.ts";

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
const SOFT_EDGE = 4;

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
 * The picture without the dot, and the colour that took its place. Its soft edge goes too, whatever hue it has there: mixed
 * with skin, a marker is none of its own colour any more. Where nearly all around is clear, the dot becomes clear.
 */
function paintOut(picture: Raster, hit: MarkerHit, skin: Rgb | null): { raster: Raster; skin: Rgb | null } {
  const { width, height, data } = picture;
  const side = Math.round(Math.sqrt(hit.area));
  const dot = new Uint8Array(width * height);
  for (const pixel of hit.pixels) dot[pixel] = 1;
  const rings: number[][] = Array.from({ length: SOFT_EDGE + clamp(side, 2, 200) + 1 }, () => []);
  const band = edgeBand(picture, dot, rings.length - 1);
  for (let pixel = 0; pixel < band.length; pixel++) if (band[pixel] !== 0) rings[band[pixel]!]!.push(pixel);

  const isSolid = (pixel: number) => data[pixel * 4 + 3]! >= SOLID;
  const solid = rings.slice(1).map((ring) => ring.filter(isSolid));
  const mixed = mixedWithDot(picture, solid, medianOf(data, hit.pixels)!, side);
  const around = solid.map((ring) => ring.filter((pixel) => !mixed.has(pixel)));
  const beside = rings.slice(SOFT_EDGE - 1, SOFT_EDGE + 1).flat();
  const isAlone = beside.filter(isSolid).length < 0.2 * beside.length;
  const colour = isAlone ? null : (skin ?? handColour(picture, around, { ...hit, side }));
  const out = copyOf(picture);
  for (const pixel of [...hit.pixels, ...rings.slice(1, SOFT_EDGE + 1).flat(), ...mixed]) {
    if (colour === null) out.data.fill(0, pixel * 4, pixel * 4 + 4);
    else if (data[pixel * 4 + 3]! > 0) out.data.set(colour, pixel * 4);
  }
  return { raster: out, skin: colour };
}

/** What taking the marker out of a figure gives. */
export type Taken = {
  raster: Raster;
  hand: Point | null;
  /** What the marker was painted over with. */
  skin: Rgb | null;
};

/** A cropped figure without its marker, and where its hand is. The hand gets its colour from around the marker, or this one. */
function takeMarker(figure: Raster, colour: string | undefined, skin: Rgb | null = null): Taken {
  const hit = colour === undefined ? null : findMarker(figure, colour);
  return hit ? { ...paintOut(figure, hit, skin), hand: { x: hit.x, y: hit.y } } : { raster: figure, hand: null, skin };
}

/** The same for several pictures of one figure. Its hand has one colour in all of them. */
export function takeMarkers(figures: readonly Raster[], colour: string | undefined): Taken[] {
  let skin: Rgb | null = null;
  return figures.map((figure) => {
    const taken = takeMarker(figure, colour, skin);
    skin ??= taken.skin;
    return taken;
  });
}

/** The same for a whole frame, where the marker's size is measured against the figure. */
export function takeMarkerOut(frame: Raster, colour: string, known?: Rgb | null): Taken {
  const box = bounds(frame);
  if (!box) return { raster: frame, hand: null, skin: null };
  const { raster, hand, skin } = takeMarker(crop(frame, box), colour, known);
  if (!hand) return { raster: frame, hand, skin };
  const out = copyOf(frame);
  paste(out, raster, box.x, box.y);
  return { raster: out, hand: { x: box.x + hand.x, y: box.y + hand.y }, skin };
}

/** A cut-out drawing of one figure, or several views of it, without the markers. */
export function takeMarkersOut(cutOut: Raster, colour: string, figures: number): Raster {
  const whole = bounds(cutOut);
  const boxes: Box[] = !whole ? [] : figures === 1 ? [whole] : sliceFrames(cutOut, figures);
  const out = copyOf(cutOut);
  const figuresCut = boxes.map((box) => crop(cutOut, box));
  for (const [i, { raster }] of takeMarkers(figuresCut, colour).entries()) paste(out, raster, boxes[i]!.x, boxes[i]!.y);
  return out;
}

/** A drawing as an image model is shown it again: on the key, and without the markers of its figures. */
export function withoutMarker(picture: Raster, colour: string, figures = 1): Raster {
  const cutOut = removeBackground(picture, { marker: colour });
  return cutOut && bounds(cutOut) ? overKey(takeMarkersOut(cutOut, colour, figures)) : picture;
}
