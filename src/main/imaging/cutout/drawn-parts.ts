import { hsv, hue, hueGap, luma, type Rgb } from "../../../shared/pictures/colours.ts";
import { type Raster, spread } from "../../../shared/pictures/raster.ts";
import { type Backdrop, backdropMask } from "./backdrop.ts";
import { borderOf, type FlatShade, shadowTeller } from "./cast-shadows.ts";
import { countTall } from "./checks.ts";
import { distance, edgeWidth } from "./edges.ts";
import { PART, SHADOW } from "./figure-mask.ts";
import { coloursAt, joinColours, type OwnColours } from "./own-colours.ts";
import { type Hole, holeOf, paintedHoles } from "./painted-holes.ts";
import { type Shape, shapeOf } from "./shapes.ts";

/** A piece of one colour belongs to a figure from this share of it on. Smaller ones may be the key seen through leaves. */
const LEAST_PIECE = 0.02;

/** Neighbours of one colour differ by no more: shading and noise do, an edge doesn't. */
const SAME_COLOUR = 14;

/** An edge is sharp when the colour is another one from just inside it to just outside. A shadow fades into the key instead. */
const SHARP_STEP = 48;
const LEAST_REACH = 3;

/** Among the parts: what is told by its colours, which it has in other places too. */
const LARGE = 3;

/** A piece of one colour. */
type Piece = {
  pixels: Int32Array;
  /** Has 2 for the piece's pixels. */
  marks: Uint8Array;
  /** How wide the drawing's soft edges are. */
  reach: number;
};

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
  const isLikeKey = new Uint8Array(width * height);
  let figure = 0;
  let [top, bottom] = [-1, 0];
  let alike = 0;
  for (let pixel = 0, at = 0; pixel < isLikeKey.length; pixel++, at += 4) {
    if (isBackdrop[pixel] === 1) continue;
    figure++;
    if (top < 0) top = pixel;
    bottom = pixel;
    const [red, green, blue] = [data[at]!, data[at + 1]!, data[at + 2]!];
    const span = Math.max(red, green, blue) - Math.min(red, green, blue);
    if (span < 24 || hueGap(hue(red, green, blue), keyHue) > 50) continue;
    isLikeKey[pixel] = 1;
    alike++;
  }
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
  const coloursOfLarge = () => (hasLarge ? coloursAt(picture, (pixel) => parts[pixel] === LARGE) : null);
  const shades: (FlatShade & { isLarge: boolean })[] = [];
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
    const shape = flatShape(picture, piece, keyHue);
    const border = shape && borderOf(picture, piece, isBackdrop, INK_REACH * reach);
    if (shape && border === "none") {
      shades.push({ pixels: piece.pixels.slice(), shape, isLarge });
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
    const ground = { isBackdrop, figures: shown, top: Math.floor(top / width), bottom: Math.floor(bottom / width) };
    const isOfKey = (pixel: number) => isShadeOf(data, pixel, keyHue);
    const isShadow = shadowTeller(picture, { ...ground, reach: INK_REACH * reach, shades, queue });
    for (const shade of shades) {
      if (isShadow(shade, known))
        mark(shade.pixels.filter(isOfKey), SHADOW); // shoes of nearly its colour stand in it
      else if (shade.isLarge) mark(shade.pixels, LARGE);
    }
  }
  return { colours: coloursOfLarge(), parts: hasParts ? parts : null };
}

/** In how many widths of a soft edge a line of ink is looked for. */
const INK_REACH = 5;

/** How far from the key's colour a small part must be. Nearer ones may be the key, a little tinted. */
const CLEARLY_OFF = 48;

/**
 * Whether a small piece is a part of the figure: no backdrop is near it, and where it is wider than a soft edge it is clearly
 * of another colour. The key's own hue must be flat there, since gaps between limbs and leaves may be shaded.
 */
function isInside(picture: Raster, { pixels, marks, reach }: Piece, isBackdrop: Uint8Array, key: Rgb): boolean {
  const { width, height, data } = picture;
  if (pixels.length < 4 * reach * reach) return false;
  const down = reach * width;
  const keyHue = hue(...key);
  let [deep, other, shades] = [0, 0, 0];
  for (const pixel of pixels) {
    const x = pixel % width;
    const y = (pixel - x) / width;
    if (x < reach || y < reach || x >= width - reach || y >= height - reach) return false;
    const around = [pixel - reach, pixel + reach, pixel - down, pixel + down] as const;
    if (around.every((beyond) => marks[beyond] === 2)) {
      const [left, right, above, below] = around;
      const isShade = isShadeOf(data, pixel, keyHue);
      const isFlat = colourStep(data, left, right) + colourStep(data, above, below) <= 2 * GLOW_STEP;
      deep++;
      if (isShade) shades++;
      if (distance(data, pixel * 4, key) >= CLEARLY_OFF && (isFlat || !isShade)) other++;
      continue;
    }
    for (let step = 1; step <= reach; step++) {
      if (isBackdrop[pixel - step] === 1 || isBackdrop[pixel + step] === 1) return false;
      if (isBackdrop[pixel - step * width] === 1 || isBackdrop[pixel + step * width] === 1) return false;
    }
  }
  const least = 2 * shades > deep ? 8 * reach * reach : 0;
  return deep > least && other > 0.9 * deep;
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

function colourStep(data: Uint8Array, a: number, b: number): number {
  return distance(data, a * 4, [data[b * 4]!, data[b * 4 + 1]!, data[b * 4 + 2]!]);
}

/** How saturated the key is at least: in a shadow, and in a gap, where it is often drawn a little off. */
const PURE = 0.85;
const TINTED = 0.75;

/** Whether a pixel is the key's colour but for its brightness. */
function isShadeOf(data: Uint8Array, pixel: number, keyHue: number, least = PURE): boolean {
  const { h, s } = hsv(data[pixel * 4]!, data[pixel * 4 + 1]!, data[pixel * 4 + 2]!);
  return s > least && hueGap(h, keyHue) < 12;
}

/** How many of a piece's pixels tell its colour. */
const SAMPLES = 2000;

/** Whether a piece is the key's colour but for its brightness. */
function isShade({ data }: Raster, pixels: Int32Array, keyHue: number, least = PURE): boolean {
  const step = Math.ceil(pixels.length / SAMPLES);
  let [shades, others] = [0, 0];
  for (let n = 0; n < pixels.length; n += step) {
    if (isShadeOf(data, pixels[n]!, keyHue, least)) shades++;
    else others++;
  }
  return shades > 4 * others;
}

/** The shape of a piece that may be the key with a shadow on it: flat, and the key's colour but for its brightness. */
function flatShape(picture: Raster, { pixels, reach }: Piece, keyHue: number): Shape | null {
  if (pixels.length < reach * reach || !isShade(picture, pixels, keyHue)) return null;
  const shape = shapeOf(picture, pixels);
  return shape.right - shape.left > 2.5 * (shape.bottom - shape.top) ? shape : null;
}

/** Whether most of a piece's edge is sharp. */
function endsSharply({ width, height, data }: Raster, { pixels, marks, reach }: Piece): boolean {
  let [edges, sharp] = [0, 0];
  for (const pixel of pixels) {
    const x = pixel % width;
    const y = (pixel - x) / width;
    const look = (dx: number, dy: number) => {
      const [beyondX, beyondY] = [x + dx * reach, y + dy * reach];
      if (beyondX < 0 || beyondY < 0 || beyondX >= width || beyondY >= height) return;
      const beyond = beyondY * width + beyondX;
      const inside = pixel - (beyond - pixel);
      if (marks[pixel + dy * width + dx] === 2 || marks[beyond] === 2) return;
      edges++;
      const own = marks[inside] === 2 ? inside : pixel;
      // Where a thin dark outline blends into the key it can have the piece's own colour again.
      for (let at = beyond; at !== pixel; at -= dx + dy * width) {
        if (colourStep(data, own, at) < SHARP_STEP) continue;
        sharp++;
        break;
      }
    };
    look(-1, 0);
    look(1, 0);
    look(0, -1);
    look(0, 1);
  }
  return sharp > 0.7 * edges;
}

/** A colour that changes by more over the width of an edge is no plain one. */
const GLOW_STEP = 12;

/** Whether a piece is a small glow, which ends as sharply as paint: brighter than the key, and fading all over. */
function isGlow({ width, data }: Raster, { pixels, marks, reach }: Piece, key: Rgb): boolean {
  let [plain, fading] = [0, 0];
  for (let n = 0; n < pixels.length; n += 16) {
    const pixel = pixels[n]!;
    for (const beyond of [pixel + reach, pixel + reach * width]) {
      if (marks[beyond] !== 2) continue;
      if (colourStep(data, pixel, beyond) < GLOW_STEP) plain++;
      else if (luma(data[pixel * 4]!, data[pixel * 4 + 1]!, data[pixel * 4 + 2]!) > luma(...key)) fading++;
    }
  }
  return fading > plain;
}
