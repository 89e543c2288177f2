import { hue, hueGap, type Rgb } from "../../../shared/pictures/colours.ts";
import { blank, copyOf, crop, paste, type Raster } from "../../../shared/pictures/raster.ts";
import { type Backdrop, backdropMask, findBackdrop, isCutOut, isMagenta } from "./backdrop.ts";
import { edgeBand, NEAR, unmixEdge } from "./edges.ts";
import { BACKDROP, FIGURE, MARKER, type Owners, ownersOf } from "./figure-mask.ts";
import { defringe, unmixGlows } from "./fringes.ts";
import { drawnColours, frequentColours, joinColours, type OwnColours, ownCell } from "./own-colours.ts";
import { CRUMB, clearPockets } from "./pockets.ts";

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

type Cut = Pick<CutOptions, "marker" | "glows"> & {
  /** The colours that are known to be the figure's: all that tells what is purple by itself. */
  own: OwnColours | null;
  /** How many rings of edge pixels have the backdrop taken out: 2, and more where edges are soft, as in films. */
  edge?: number;
  /** The same for the figure's own colours. */
  ownEdge?: number;
  /** From `backdropMask`, when it is there already. */
  isBackdrop?: Uint8Array;
};

/**
 * The figure without its backdrop, its edges clean. Null when the border isn't one colour. A picture that is cut out
 * already comes back as it is, so that cutting twice does no harm.
 */
export function removeBackground(picture: Raster, options: CutOptions = {}): Raster | null {
  if (isCutOut(picture)) return copyOf(picture);
  const backdrop = findBackdrop(picture);
  if (!backdrop) return null;
  const isBackdrop = backdropMask(picture, backdrop);
  const drawn = backdrop.isKey ? drawnColours(picture, backdrop, isBackdrop, options.figures) : null;
  return cutFrom(picture, backdrop, { ...options, ...drawn, own: joinColours(options.own, drawn?.own), isBackdrop });
}

/** Cuts a figure from a backdrop that is known. */
export function cutFrom(picture: Raster, { colour: key, isKey }: Backdrop, cut: Cut): Raster {
  const { own, marker, edge = 2, ownEdge = 2, glows: hasGlows = true } = cut;
  const isShade = isKey ? keyShade(picture, key, { darkest: 48, saturation: 0.55 }) : () => false;
  const { isBackdrop = backdropMask(picture, { colour: key, isKey }) } = cut;
  const whole = ownersOf(picture, isBackdrop, own, marker);
  return onFigure(picture, whole, isShade, (part) => {
    const { background, owners } = part;
    const pockets = isKey ? openHoles(part, key) : undefined;
    const soft = isKey ? 1 : 0; // the rim that is taken back from a key is a ring of its own
    const out = clearAround(part, { key, rings: edge + soft, ownRings: ownEdge + soft });
    const glows = isKey && hasGlows ? unmixGlows({ source: part.picture, out, background, key, owners }) : undefined;
    if (isKey && isMagenta(hue(...key))) defringe(out, owners, { pockets, glows });
    return out;
  });
}

/** Cuts away a key colour that is known, as terrain is drawn on. */
export function removeKey(picture: Raster, key: Rgb = KEY_RGB): Raster {
  const isKey = Math.max(...key) - Math.min(...key) > 120;
  const isShade = isKey ? keyShade(picture, key, { darkest: 160, saturation: 0.75 }) : () => false;
  return onFigure(picture, backdropMask(picture, { colour: key, isKey: false }), isShade, (part) => {
    if (isKey) openHoles(part, key);
    return clearAround(part, { key, rings: 2, ownRings: 2 });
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

/** A picture's part around its figure, and whose its pixels are. The background is what the cut has found of it so far. */
type Part = { picture: Raster; background: Uint8Array; owners: Owners };

/** Does the dear work on the figure alone, since most of a picture is backdrop. */
function onFigure(
  picture: Raster,
  owners: Owners,
  isShade: (pixel: number) => boolean,
  clean: (part: Part) => Raster,
): Raster {
  const { width, height } = picture;
  const background = fillFromBorder(picture, owners, isShade);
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
  paste(out, clean({ picture: crop(picture, box), background: ofBox(background), owners: ofBox(owners) }), x, y);
  return out;
}

type Cleaning = {
  key: Rgb;
  rings: number;
  /** In how many of them the figure's own colours count as a blend too. */
  ownRings: number;
};

/** The picture with its backdrop clear, and taken out of the figure's edge. */
function clearAround({ picture, background, owners }: Part, { key, rings, ownRings }: Cleaning): Raster {
  const { width, height } = picture;
  const unsure = background.slice(); // with the rim, which can't tell the figure's colour
  const rim = takeBackRim(picture, background, owners);
  const most = Math.max(rings, ownRings);
  const band = edgeBand(width, height, background, background, most);
  const out = copyOf(picture);
  const pixels = new Uint32Array(out.data.buffer);
  const edge = { source: picture, out, background: unsure, band, rings: most, key };
  for (let pixel = 0; pixel < band.length; pixel++) {
    const ring = band[pixel]!;
    const isKept = owners[pixel] === MARKER || ring > (owners[pixel] === FIGURE ? ownRings : rings);
    if (ring !== 0 && !isKept && unmixEdge(edge, pixel)) continue;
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
function takeBackRim({ width, height }: Raster, background: Uint8Array, owners: Owners): Uint8Array {
  const rim = new Uint8Array(width * height);
  const figure = background.map((isBackground) => 1 - isBackground);
  const band = edgeBand(width, height, figure, figure, RIM);
  for (let pixel = 0; pixel < rim.length; pixel++) {
    if (band[pixel] === 0 || owners[pixel] === BACKDROP) continue;
    rim[pixel] = 1;
    background[pixel] = 0;
  }
  return rim;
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

/** Marks the backdrop that reaches the border: what has its colour, and what else passes for it. */
function fillFromBorder({ width, height }: Raster, owners: Owners, isShade: (pixel: number) => boolean): Uint8Array {
  const background = new Uint8Array(width * height);
  // Written out, and asking only about what the fill comes to: most of a picture goes through here.
  const queue = new Int32Array(width * height);
  let end = 0;
  const offer = (pixel: number) => {
    if (background[pixel] === 1) return;
    const owner = owners[pixel];
    if (owner !== BACKDROP && (owner === FIGURE || !isShade(pixel))) return;
    background[pixel] = 1;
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
    const x = pixel % width;
    if (x > 0) offer(pixel - 1);
    if (x < width - 1) offer(pixel + 1);
    if (pixel >= width) offer(pixel - width);
    if (pixel < width * (height - 1)) offer(pixel + width);
  }
  return background;
}

/** Adds the key that shows inside the figure to the backdrop, and gives the pockets among it. */
function openHoles({ picture, background, owners }: Part, key: Rgb): Uint8Array {
  const outer = background.slice();
  for (let pixel = 0; pixel < background.length; pixel++) if (owners[pixel] === BACKDROP) background[pixel] = 1;
  const pockets = clearPockets(picture, { background, outer, keyHue: hue(...key), owners });
  // A crumb of figure in a pocket is backdrop for good, though it doesn't look like it.
  for (let pixel = 0; pixel < pockets.length; pixel++) if (pockets[pixel] === CRUMB) owners[pixel] = BACKDROP;
  return pockets;
}
