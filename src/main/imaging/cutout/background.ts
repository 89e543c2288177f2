import { hexRgb, hsv, hue, hueGap, type Rgb } from "../../../shared/pictures/colours.ts";
import { blank, copyOf, crop, paste, type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import { distance, edgeBand, NEAR, unmixEdge } from "./edges.ts";
import { defringe, unmixGlows } from "./fringes.ts";
import { drawnColours, frequentColours, type OwnColours, ownCell } from "./own-colours.ts";
import { CRUMB, clearPockets, isMagenta } from "./pockets.ts";

/** The key that pictures are drawn on. */
export const KEY_RGB: Rgb = [255, 0, 255];

export type CutOptions = {
  /** The figure's own colours, as `ownColours` gives them. Without any they are looked for in the picture itself. */
  own?: OwnColours | null;
  /** How many figures stand in the picture: a purple sleeve is small beside all of them, and yet no gap. */
  figures?: number;
  /** The colour of the hand marker, which must survive to be found. */
  marker?: string;
  /** False leaves soft light over the key as it is. */
  glows?: boolean;
  /** How many rings of edge pixels have the backdrop taken out: 2, and more where edges are soft, as in films. */
  edge?: number;
};

/** What surrounds a figure. A key is a backdrop so colourful that it can be told from the figure wherever it shows. */
export type Backdrop = { colour: Rgb; isKey: boolean };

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

/**
 * The figure without its backdrop, its edges clean. Null when the border isn't one colour. A picture that is cut out
 * already comes back as it is, so that cutting twice does no harm.
 */
export function removeBackground(picture: Raster, options: CutOptions = {}): Raster | null {
  if (isCutOut(picture)) return copyOf(picture);
  const backdrop = findBackdrop(picture);
  return backdrop && cutFrom(picture, backdrop, options);
}

/** Cuts a figure from a backdrop that is known. */
export function cutFrom(picture: Raster, { colour: key, isKey }: Backdrop, options: CutOptions = {}): Raster {
  const isNear = nearMask(picture, key, isKey);
  const own = options.own ?? (isKey ? drawnColours(picture, key, isNear, options.figures) : null);
  const isOwn = ownTest(picture, own, isNear);
  const isShade = isKey ? keyShade(picture, key, { darkest: 48, saturation: 0.55 }) : () => false;
  const background = fillFromBorder(picture, isNear, (pixel) => isShade(pixel) && !isOwn(pixel));
  return onFigure(picture, background, isNear, (part) => cleanFigure(part, { colour: key, isKey }, own, options));
}

/** A picture's part around its figure, with the masks of its backdrop and of what has the backdrop's colour. */
type Part = { picture: Raster; background: Uint8Array; isNear: Uint8Array };

function cleanFigure(
  part: Part,
  { colour: key, isKey }: Backdrop,
  own: OwnColours | null,
  options: CutOptions,
): Raster {
  const { picture, background } = part;
  const isOwn = ownTest(picture, own, part.isNear);
  const isMarker = markerTest(picture, options.marker);
  const isKept = (pixel: number) => isMarker(pixel) || isOwn(pixel);
  const pockets = isKey ? openHoles(part, key, isKept) : undefined;
  const soft = isKey ? 1 : 0; // the rim that is taken back from a key is a ring of its own
  const out = clearAround(part, {
    key,
    rings: Math.max(2, options.edge ?? 2) + soft,
    isKept: (pixel, ring) => isMarker(pixel) || (ring > 2 + soft && isOwn(pixel)),
  });
  const hasGlows = isKey && options.glows !== false;
  const glows = hasGlows ? unmixGlows({ source: picture, out, background, key, isKept }) : undefined;
  if (isKey && isMagenta(hue(...key))) defringe(out, isKept, { pockets, glows });
  return out;
}

/** Cuts away a key colour that is known, as terrain is drawn on. */
export function removeKey(picture: Raster, key: Rgb = KEY_RGB): Raster {
  const isKey = Math.max(...key) - Math.min(...key) > 120;
  const isNear = nearMask(picture, key);
  const isShade = isKey ? keyShade(picture, key, { darkest: 160, saturation: 0.75 }) : () => false;
  return onFigure(picture, fillFromBorder(picture, isNear, isShade), isNear, (part) => {
    if (isKey) openHoles(part, key, () => false);
    return clearAround(part, { key, rings: 2, isKept: () => false });
  });
}

/** A cut-out laid back on the key, as image models are shown it. */
export function overKey({ width, height, data }: Raster): Raster {
  const out = blank(width, height);
  for (let i = 0; i < data.length; i += 4) {
    const alpha = data[i + 3]! / 255;
    for (let c = 0; c < 3; c++) out.data[i + c] = Math.round(data[i + c]! * alpha + KEY_RGB[c]! * (1 - alpha));
    out.data[i + 3] = 255;
  }
  return out;
}

/** The colours of a figure, taken from a picture of it on a backdrop; null when there is no figure. */
export function ownColours(picture: Raster): OwnColours | null {
  const figure = removeBackground(picture, { glows: false });
  if (!figure) return null;
  const counts = new Uint32Array(32 ** 3);
  let total = 0;
  for (let i = 0; i < figure.data.length; i += 4) {
    if (figure.data[i + 3]! < 250) continue;
    counts[ownCell(figure.data[i]!, figure.data[i + 1]!, figure.data[i + 2]!)]!++;
    total++;
  }
  return total === 0 ? null : frequentColours(counts, total);
}

/** A glow reaches further than the rest of the figure: by this share of the picture. */
const GLOW_MARGIN = 0.06;

/** Does the dear work on the figure alone, since most of a picture is backdrop. */
function onFigure(picture: Raster, background: Uint8Array, isNear: Uint8Array, clean: (part: Part) => Raster): Raster {
  const { width, height } = picture;
  let [left, right, top, bottom] = [width, -1, height, -1];
  for (let y = 0; y < height; y++) {
    const row = background.subarray(y * width, (y + 1) * width);
    const first = row.indexOf(0);
    if (first < 0) continue;
    left = Math.min(left, first);
    right = Math.max(right, row.lastIndexOf(0));
    top = Math.min(top, y);
    bottom = y;
  }
  const out = blank(width, height);
  if (right < 0) return out;
  const margin = Math.ceil(GLOW_MARGIN * Math.max(width, height));
  const [x, y] = [Math.max(0, left - margin), Math.max(0, top - margin)];
  const box = { x, y, w: Math.min(width, right + 1 + margin) - x, h: Math.min(height, bottom + 1 + margin) - y };
  const ofBox = (mask: Uint8Array) => {
    const part = new Uint8Array(box.w * box.h);
    for (let row = 0; row < box.h; row++) {
      const from = (y + row) * width + x;
      part.set(mask.subarray(from, from + box.w), row * box.w);
    }
    return part;
  };
  paste(out, clean({ picture: crop(picture, box), background: ofBox(background), isNear: ofBox(isNear) }), x, y);
  return out;
}

type Cleaning = {
  key: Rgb;
  rings: number;
  /** What stays as it is in a ring of the edge. */
  isKept(pixel: number, ring: number): boolean;
};

/** The picture with its backdrop clear, and taken out of the figure's edge. */
function clearAround({ picture, background, isNear }: Part, { key, rings, isKept }: Cleaning): Raster {
  const { width, height } = picture;
  const unsure = background.slice(); // with the rim, which can't tell the figure's colour
  const rim = takeBackRim(picture, background, isNear);
  const band = edgeBand(width, height, background, background, rings);
  const out = copyOf(picture);
  const pixels = new Uint32Array(out.data.buffer);
  const edge = { source: picture, out, background: unsure, band, rings, key };
  for (let pixel = 0; pixel < band.length; pixel++) {
    const ring = band[pixel]!;
    if (ring !== 0 && !isKept(pixel, ring) && unmixEdge(edge, pixel)) continue;
    if (background[pixel] === 1 || rim[pixel] === 1) pixels[pixel] = 0;
  }
  return out;
}

/** How wide the soft edge of a dark outline is taken to be. */
const RIM = 2;

/**
 * Where a dark outline blends into a key, it looks like the key with a shadow on it, and was taken for the backdrop. So the
 * pixels right beside the figure are the figure's again, until it shows how much of it is in them. Gives a mask of them.
 */
function takeBackRim({ width, height }: Raster, background: Uint8Array, isNear: Uint8Array): Uint8Array {
  const rim = new Uint8Array(width * height);
  const figure = background.map((isBackground) => 1 - isBackground);
  const band = edgeBand(width, height, figure, figure, RIM);
  for (let pixel = 0; pixel < rim.length; pixel++) {
    if (band[pixel] === 0 || isNear[pixel] === 1) continue;
    rim[pixel] = 1;
    background[pixel] = 0;
  }
  return rim;
}

function ownTest({ data }: Raster, own: OwnColours | null, isNear: Uint8Array): (pixel: number) => boolean {
  if (!own) return () => false;
  return (pixel) => {
    const at = pixel * 4;
    return own[ownCell(data[at]!, data[at + 1]!, data[at + 2]!)] === 1 && isNear[pixel] === 0;
  };
}

function markerTest(picture: Raster, marker: string | undefined): (pixel: number) => boolean {
  if (marker === undefined) return () => false;
  const markerHue = hue(...hexRgb(marker));
  return (pixel) => isMarkerPixel(picture, pixel, markerHue, false);
}

/** Whether a pixel has the marker's colour: strictly, as its middle does, or loosely, as its soft edge does too. */
export function isMarkerPixel({ data }: Raster, pixel: number, markerHue: number, strict = true): boolean {
  const at = pixel * 4;
  if (data[at + 3]! < (strict ? SOLID : 1)) return false;
  const { h, s, v } = hsv(data[at]!, data[at + 1]!, data[at + 2]!);
  return (strict ? s > 0.6 && v > 0.6 : s > 0.45 && v > 0.3) && hueGap(h, markerHue) <= 25;
}

/**
 * Whether a pixel is the key with a shadow on it. A lighter one isn't: that is a glow over the key, which becomes light
 * that one can see through.
 */
function keyShade({ data }: Raster, key: Rgb, least: { darkest: number; saturation: number }) {
  const keyHue = hue(...key);
  return (pixel: number): boolean => {
    const at = pixel * 4;
    const [red, green, blue] = [data[at]!, data[at + 1]!, data[at + 2]!];
    if (red > key[0] + NEAR || green > key[1] + NEAR || blue > key[2] + NEAR) return false;
    const max = Math.max(red, green, blue);
    const saturation = (max - Math.min(red, green, blue)) / Math.max(1, max);
    return max >= least.darkest && saturation >= least.saturation && hueGap(hue(red, green, blue), keyHue) < 16;
  };
}

/** Marks what has the backdrop's colour. Magenta may be brighter in the picture's middle than at its border. */
function nearMask({ data }: Raster, [red, green, blue]: Rgb, isKey = false): Uint8Array {
  const isNear = new Uint8Array(data.length / 4);
  const brightest = Math.max(red, green, blue);
  const isDim = isKey && brightest < 240 && isMagenta(hue(red, green, blue));
  for (let pixel = 0, at = 0; pixel < isNear.length; pixel++, at += 4) {
    const dim = isDim ? Math.min(1, brightest / Math.max(1, data[at]!, data[at + 1]!, data[at + 2]!)) : 1;
    const [r, g, b] = [data[at]! * dim - red, data[at + 1]! * dim - green, data[at + 2]! * dim - blue];
    if (r * r + g * g + b * b < NEAR * NEAR) isNear[pixel] = 1;
  }
  return isNear;
}

/** Marks the backdrop that reaches the border: what has its colour, and what else passes for it. */
function fillFromBorder({ width, height }: Raster, isNear: Uint8Array, passes: (pixel: number) => boolean): Uint8Array {
  const background = new Uint8Array(width * height);
  // Written out, and on a mask of what is open: most of a picture goes through here.
  const open = isNear.slice();
  for (let pixel = 0; pixel < open.length; pixel++) if (open[pixel] === 0 && passes(pixel)) open[pixel] = 1;
  const queue = new Int32Array(width * height);
  let end = 0;
  const offer = (pixel: number) => {
    if (open[pixel] === 0) return;
    open[pixel] = 0;
    queue[end++] = pixel;
  };
  for (let x = 0; x < width; x++) {
    offer(x);
    offer((height - 1) * width + x);
  }
  for (let y = 0; y < height; y++) {
    offer(y * width);
    offer(y * width + width - 1);
  }
  for (let next = 0; next < end; next++) {
    const pixel = queue[next]!;
    background[pixel] = 1;
    const x = pixel % width;
    if (x > 0) offer(pixel - 1);
    if (x < width - 1) offer(pixel + 1);
    if (pixel >= width) offer(pixel - width);
    if (pixel < width * (height - 1)) offer(pixel + width);
  }
  return background;
}

/** Adds the key that shows inside the figure to the backdrop, and gives the pockets among it. */
function openHoles({ picture, background, isNear }: Part, key: Rgb, isKept: (pixel: number) => boolean): Uint8Array {
  const outer = background.slice();
  for (let pixel = 0; pixel < background.length; pixel++) if (isNear[pixel] === 1) background[pixel] = 1;
  const pockets = clearPockets(picture, { background, outer, keyHue: hue(...key), isKept });
  // A crumb of figure in a pocket is backdrop for good, though it doesn't look like it.
  for (let pixel = 0; pixel < pockets.length; pixel++) if (pockets[pixel] === CRUMB) isNear[pixel] = 1;
  return pockets;
}
