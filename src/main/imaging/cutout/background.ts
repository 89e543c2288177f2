import { hue, hueGap, type Rgb } from "../../../shared/pictures/colours.ts";
import { blank, copyOf, crop, filledRaster, paste, type Raster } from "../../../shared/pictures/raster.ts";
import { layOver } from "../resize.ts";
import { type Backdrop, backdropMask, findBackdrop, isCutOut, isMagenta } from "./backdrop.ts";
import { drawnParts } from "./drawn-parts.ts";
import { edgeWidth, NEAR, unmixEdges } from "./edges.ts";
import { defringe } from "./fringes.ts";
import { unmixGlows } from "./glows.ts";
import { coloursAt, joinColours, type OwnColours } from "./own-colours.ts";
import { BACKDROP, type Cutting, FIGURE, type Known, MARKER, type Owners, ownersOf } from "./owners.ts";
import { keepPalePaint } from "./pale-paint.ts";
import { CRUMB, clearPockets } from "./pockets.ts";
import { takeBackRim } from "./rims.ts";

/** The key that pictures are drawn on. */
export const KEY_RGB: Rgb = [255, 0, 255];

export type CutOptions = {
  /** The figure's colours in another picture of it, as `ownColours` gives them. This one may show them a little different. */
  own?: OwnColours | null;
  /** How many figures stand in the picture, for those that differ much in size. Without it they are counted. */
  figures?: number;
  /** The colour of the hand marker, which must survive to be found. */
  marker?: string;
  /** False leaves soft light over the key as it is. */
  glows?: boolean;
};

type Cut = Known & {
  glows?: boolean;
  /** In how many rings of edge pixels the backdrop is taken out. Without it, as far in as a drawing's edge is soft. */
  edge?: number;
};

/**
 * The figure without its backdrop, its edges clean. Null when the border isn't one colour. A picture that is cut out
 * already comes back as it is, so that cutting twice does no harm.
 */
export function removeBackground(picture: Raster, options: CutOptions = {}): Raster | null {
  if (isCutOut(picture)) return copyOf(picture);
  const backdrop = findBackdrop(picture);
  if (!backdrop) return null;
  const mask = backdropMask(picture, backdrop);
  if (!backdrop.isKey) keepPalePaint(picture, backdrop.colour, mask);
  return onFigure(picture, mask, (part, isBackdrop) => {
    const hints = { isBackdrop, figures: options.figures, softness: edgeWidth(picture), own: options.own };
    const drawn = backdrop.isKey ? drawnParts(part, backdrop, hints) : null;
    const own = joinColours(options.own, drawn?.colours);
    return cutPart(part, isBackdrop, backdrop, { ...options, own, parts: drawn?.parts });
  });
}

/** Cuts a figure from a backdrop that is known. */
export function cutFrom(picture: Raster, backdrop: Backdrop, cut: Cut): Raster {
  const isBackdrop = backdropMask(picture, backdrop);
  return onFigure(picture, isBackdrop, (part, ofPart) => cutPart(part, ofPart, backdrop, cut));
}

function cutPart(picture: Raster, isBackdrop: Uint8Array, { colour: key, isKey }: Backdrop, cut: Cut): Raster {
  const { edge, glows: hasGlows = true } = cut;
  const isShade = isKey ? keyShade(picture, key, { darkest: 48, saturation: 0.55 }) : () => false;
  const owners = ownersOf(picture, isBackdrop, cut);
  const background = fillFromBorder(picture, owners, isShade);
  const queue = new Int32Array(background.length);
  const part = { picture, background, owners, queue };
  const pockets = isKey ? openHoles(part, key) : undefined;
  const out = clearAround(part, { key, isKey, edge, pockets });
  const glows = isKey && hasGlows ? unmixGlows({ source: picture, out, background, key, owners, queue }) : undefined;
  if (isKey && isMagenta(hue(...key))) defringe(out, { owners, own: cut.own, queue, pockets, glows });
  return out;
}

/** Cuts away a key colour that is known, as terrain is drawn on. */
export function removeKey(picture: Raster, key: Rgb = KEY_RGB): Raster {
  const isKey = Math.max(...key) - Math.min(...key) > 120;
  return onFigure(picture, backdropMask(picture, { colour: key, isKey: false }), (part, owners) => {
    const isShade = isKey ? keyShade(part, key, { darkest: 160, saturation: 0.75 }) : () => false;
    const background = fillFromBorder(part, owners, isShade);
    const whole = { picture: part, background, owners, queue: new Int32Array(background.length) };
    const pockets = isKey ? openHoles(whole, key) : undefined;
    return clearAround(whole, { key, isKey, pockets });
  });
}

/** A cut-out laid back on the key, as image models are shown it. */
export function overKey(cutOut: Raster): Raster {
  const out = filledRaster(cutOut.width, cutOut.height, KEY_RGB);
  layOver(out, cutOut, 0, 0);
  return out;
}

/** The colours of a figure, taken from a picture of it on a backdrop; null when there is no figure. */
export function ownColours(picture: Raster): OwnColours | null {
  const figure = removeBackground(picture, { glows: false });
  if (!figure) return null;
  return coloursAt(figure, (pixel) => figure.data[pixel * 4 + 3]! >= 250);
}

/** A glow reaches further than the rest of the figure: by this share of the picture. */
const GLOW_MARGIN = 0.06;

/**
 * Does the dear work on the figure alone, since most of a picture is backdrop. Takes a mask of that, and gives the work the
 * part of it that belongs to the figure's.
 */
function onFigure(
  picture: Raster,
  isBackdrop: Uint8Array,
  cut: (part: Raster, isBackdrop: Uint8Array) => Raster,
): Raster {
  const { width, height } = picture;
  let [left, right, top, bottom] = [width, -1, height, -1];
  for (let y = 0; y < height; y++) {
    const row = isBackdrop.subarray(y * width, (y + 1) * width);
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
  const ofPart = new Uint8Array(box.w * box.h);
  for (let row = 0; row < box.h; row++) {
    const from = (y + row) * width + x;
    ofPart.set(isBackdrop.subarray(from, from + box.w), row * box.w);
  }
  paste(out, cut(crop(picture, box), ofPart), x, y);
  return out;
}

type Cleaning = { key: Rgb; isKey: boolean; edge?: number; pockets?: Uint8Array };

/** In how many rings of edge pixels the figure's own colours are taken for blends, whatever they look like. */
const OWN_EDGE = 2;

/** How far in an edge on a key may be soft. On a plain backdrop the figure's own shading would pass for such an edge. */
const SOFTEST = 24;

/** The picture with its backdrop clear, and taken out of the figure's edge. */
function clearAround(part: Cutting, { key, isKey, edge, pockets }: Cleaning): Raster {
  const { picture, background, owners } = part;
  const blends = background.slice(); // with the rim, which can't tell the figure's colour
  if (isKey) takeBackRim(part, blends, pockets);
  const out = copyOf(picture);
  const pixels = new Uint32Array(out.data.buffer);
  for (let pixel = 0; pixel < blends.length; pixel++) if (blends[pixel] === 1) pixels[pixel] = 0;
  const rim = isKey ? 1 : 0; // what is taken back from a key is a ring of its own
  const ringsAt = (pixel: number) => {
    const owner = owners[pixel];
    return owner === MARKER ? 0 : rim + (owner === FIGURE ? OWN_EDGE : (edge ?? 2));
  };
  unmixEdges({ source: picture, out, background, blends, key, ringsAt, widest: edge ?? (isKey ? SOFTEST : 2) });
  return out;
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

/**
 * Marks the backdrop that reaches the border: what has its colour, and what else passes for it. Goes by whole runs of a row,
 * since most of a picture is backdrop.
 */
function fillFromBorder({ width, height }: Raster, owners: Owners, isShade: (pixel: number) => boolean): Uint8Array {
  const background = new Uint8Array(width * height);
  const isOpen = (pixel: number) => {
    if (background[pixel] === 1) return false;
    const owner = owners[pixel];
    return owner === BACKDROP || (owner !== FIGURE && isShade(pixel));
  };
  const starts: number[] = [];
  /** Notes where the open runs between two pixels of a row begin. */
  const look = (from: number, to: number) => {
    let wasOpen = false;
    for (let pixel = from; pixel <= to; pixel++) {
      const isNowOpen = isOpen(pixel);
      if (isNowOpen && !wasOpen) starts.push(pixel);
      wasOpen = isNowOpen;
    }
  };
  const last = width * (height - 1);
  look(0, width - 1);
  look(last, last + width - 1);
  for (let row = 0; row <= last; row += width) {
    look(row, row);
    look(row + width - 1, row + width - 1);
  }
  for (let start = starts.pop(); start !== undefined; start = starts.pop()) {
    if (!isOpen(start)) continue; // another run has come by
    const row = start - (start % width);
    let [left, right] = [start, start];
    while (left > row && isOpen(left - 1)) left--;
    while (right < row + width - 1 && isOpen(right + 1)) right++;
    background.fill(1, left, right + 1);
    if (row > 0) look(left - width, right - width);
    if (row < last) look(left + width, right + width);
  }
  return background;
}

/** Adds the key that shows inside the figure to the backdrop, and gives the pockets among it. */
function openHoles(part: Cutting, key: Rgb): Uint8Array {
  const { background, owners } = part;
  const outer = background.slice();
  for (let pixel = 0; pixel < background.length; pixel++) if (owners[pixel] === BACKDROP) background[pixel] = 1;
  const pockets = clearPockets(part, outer, hue(...key));
  // A crumb of figure in a pocket is backdrop for good, though it doesn't look like it.
  for (let pixel = 0; pixel < pockets.length; pixel++) if (pockets[pixel] === CRUMB) owners[pixel] = BACKDROP;
  return pockets;
}
