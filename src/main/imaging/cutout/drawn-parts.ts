import { hue, hueGap } from "../../../shared/pictures/colours.ts";
import { type Raster, spread } from "../../../shared/pictures/raster.ts";
import { type Backdrop, backdropMask } from "./backdrop.ts";
import { type FlatShade, shadowTeller } from "./cast-shadows.ts";
import { countTall } from "./checks.ts";
import { edgeWidth } from "./edges.ts";
import { coloursAt, joinColours, type OwnColours } from "./own-colours.ts";
import { PART, SHADOW } from "./owners.ts";
import { type Hole, holeOf, paintedHoles } from "./painted-holes.ts";
import { partShadows } from "./parted-shadows.ts";
import {
  borderOf,
  colourStep,
  endsSharply,
  flatShape,
  INK_REACH,
  isGlow,
  isInside,
  isShade,
  isShadeOf,
  SAME_COLOUR,
  TINTED,
} from "./pieces.ts";

/** A piece of one colour belongs to a figure from this share of it on. Smaller ones may be the key seen through leaves. */
const LEAST_PIECE = 0.02;

/** Edges are looked at so far in and out, at least. */
const LEAST_REACH = 3;

/** Among the parts: what is told by its colours, which it has in other places too. */
const LARGE = 3;

/** What is known of a drawing already. */
type Hints = {
  /** From `backdropMask`. */
  isBackdrop?: Uint8Array;
  /** How many figures it shows. */
  figures?: number;
  /** The `edgeWidth` of the whole drawing, when this is a part of it. */
  softness?: number;
  /** The figure's colours in another picture. */
  own?: OwnColours | null;
};

/** What a drawing has in the key's hues, and means. */
export type Drawn = {
  /** The colours of a purple robe or a pink petal. */
  colours: OwnColours | null;
  /** `PART` for purple eyes and gems, whose colours may be the key in shadow elsewhere, and `SHADOW` for such a shadow. */
  parts: Uint8Array | null;
};

/** The colours of all that, for other pictures of the figure. */
export function drawnColours(picture: Raster, backdrop: Backdrop): OwnColours | null {
  const { colours, parts } = drawnParts(picture, backdrop);
  return joinColours(colours, parts && coloursAt(picture, (pixel) => parts[pixel] === PART));
}

/**
 * What a drawing shows to be no key: what is large, of one colour and ends sharply, and what is small but clearly another
 * colour, in the middle of the figure. Key that is seen through a gap is the key's own colour, all but its edge.
 */
export function drawnParts(
  picture: Raster,
  backdrop: Backdrop,
  { isBackdrop = backdropMask(picture, backdrop), figures, softness = edgeWidth(picture), own }: Hints = {},
): Drawn {
  const { width, height, data } = picture;
  const keyHue = hue(...backdrop.colour);
  const { isLikeKey, alike, figure, top, bottom } = inHuesOf(keyHue, picture, isBackdrop);
  if (alike === 0) return { colours: null, parts: null };
  const shown = figures ?? countTall(picture, (pixel) => isBackdrop[pixel] === 0);
  const least = (LEAST_PIECE * figure) / shown;

  const reach = Math.max(LEAST_REACH, softness);
  const parts = new Uint8Array(width * height);
  let [hasParts, hasLarge] = [false, false];
  const mark = (pixels: Int32Array, kind: number) => {
    for (const pixel of pixels) parts[pixel] = kind;
    hasParts = true;
    if (kind === LARGE) hasLarge = true;
  };
  const markSmall = (pixels: Int32Array) => {
    markWithEdge(parts, pixels, reach, width);
    hasParts = true;
  };
  const isLargePart = (pixel: number) => parts[pixel] === LARGE;
  const coloursOfLarge = (counts = isLargePart) => (hasLarge ? coloursAt(picture, counts) : null);
  const shades: (FlatShade & { isLarge: boolean; isParted?: true })[] = [];
  const holes: Hole[] = [];
  const queue = new Int32Array(width * height);
  for (let start = 0; start < isLikeKey.length; start++) {
    if (isLikeKey[start] !== 1) continue;
    isLikeKey[start] = 2;
    queue[0] = start;
    const count = spread(picture, queue, 1, (pixel, from) => {
      if (isLikeKey[pixel] !== 1 || colourStep(data, pixel, from) > SAME_COLOUR) return false;
      isLikeKey[pixel] = 2;
      return true;
    });
    const piece = { pixels: queue.subarray(0, count), marks: isLikeKey, reach };
    const isLarge = count >= least && endsSharply(picture, piece) && !isGlow(picture, piece, backdrop.colour);
    const parted = count >= least ? partShadows(picture, piece, backdrop.colour, isBackdrop) : null;
    const shape = flatShape(picture, piece, keyHue);
    const border = shape && borderOf(picture, piece, isBackdrop, INK_REACH * reach);
    if (parted) {
      for (const shadow of parted.shadows) shades.push({ ...shadow, isLarge, isParted: true });
      if (isLarge || endsSharply(picture, { ...piece, pixels: parted.figure })) mark(parted.figure, LARGE);
    } else if (shape && border === "none") {
      // A single row is no shadow, but the soft edge below a sole.
      if (shape.bottom > shape.top) shades.push({ pixels: piece.pixels.slice(), shape, isLarge });
    } else if (isLarge) {
      mark(piece.pixels, LARGE);
    } else if (border === "ink" || isInside(picture, piece, isBackdrop, backdrop.colour)) {
      if (isShade(picture, piece.pixels, keyHue, TINTED)) holes.push(holeOf(picture, piece.pixels.slice()));
      else markSmall(piece.pixels);
    }
    for (const pixel of piece.pixels) isLikeKey[pixel] = 3;
  }
  for (const { pixels } of paintedHoles(holes, backdrop.colour)) markSmall(pixels);
  if (shades.length > 0) {
    const known = joinColours(own, coloursOfLarge());
    // The soft edge that led to a parted shadow has its colours too, and tells nothing.
    const around = [reach, -reach, reach * width, -reach * width];
    const isDeep = (pixel: number) => isLargePart(pixel) && around.every((step) => isLargePart(pixel + step));
    const deep = shades.some(({ isParted }) => isParted) ? joinColours(own, coloursOfLarge(isDeep)) : null;
    const ground = { isBackdrop, figures: shown, top, bottom };
    const isOfKey = (pixel: number) => isShadeOf(data, pixel, keyHue);
    const isShadow = shadowTeller(picture, { ...ground, reach: INK_REACH * reach, shades, queue });
    for (const shade of shades) {
      if (isShadow(shade, shade.isParted ? deep : known))
        mark(shade.pixels.filter(isOfKey), SHADOW); // shoes of nearly its colour stand in it
      else if (shade.isLarge) mark(shade.pixels, LARGE);
    }
  }
  return { colours: coloursOfLarge(), parts: hasParts ? parts : null };
}

/** What has the key's hues in a figure, how much that is, and how large the figure is and in which rows. */
function inHuesOf(keyHue: number, { width, height, data }: Raster, isBackdrop: Uint8Array) {
  const isLikeKey = new Uint8Array(width * height);
  let [figure, alike, first, last] = [0, 0, -1, 0];
  for (let pixel = 0, at = 0; pixel < isLikeKey.length; pixel++, at += 4) {
    if (isBackdrop[pixel] === 1) continue;
    figure++;
    if (first < 0) first = pixel;
    last = pixel;
    const [red, green, blue] = [data[at]!, data[at + 1]!, data[at + 2]!];
    const span = Math.max(red, green, blue) - Math.min(red, green, blue);
    if (span < 24 || hueGap(hue(red, green, blue), keyHue) > 50) continue;
    isLikeKey[pixel] = 1;
    alike++;
  }
  return { isLikeKey, alike, figure, top: Math.floor(first / width), bottom: Math.floor(last / width) };
}

/** Marks a small part, and the soft edge in which its colour is mixed into others. */
function markWithEdge(parts: Uint8Array, pixels: Int32Array, reach: number, width: number): void {
  for (const pixel of pixels) {
    for (let row = -reach; row <= reach; row++) {
      const middle = pixel + row * width;
      parts.fill(PART, Math.max(0, middle - reach), Math.max(0, middle + reach + 1));
    }
  }
}
