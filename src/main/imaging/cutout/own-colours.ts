import { hsv, hue, hueGap, luma, type Rgb } from "../../../shared/pictures/colours.ts";
import { type Raster, spread } from "../../../shared/pictures/raster.ts";
import { type Backdrop, backdropMask } from "./backdrop.ts";
import { countTall } from "./checks.ts";
import { distance, edgeWidth } from "./edges.ts";

/**
 * The colours that belong to a figure, so that its purple robe isn't taken for the magenta behind it: 1 for each of 32768
 * cells, five bits a channel.
 */
export type OwnColours = Uint8Array;

const CELLS = 32;

export function ownCell(red: number, green: number, blue: number): number {
  return ((red >> 3) << 10) | ((green >> 3) << 5) | (blue >> 3);
}

/** The cells counted often enough, and those around them: what is near a figure's colour is its own too. */
export function frequentColours(counts: Uint32Array, total: number): OwnColours {
  const own = new Uint8Array(CELLS ** 3);
  const least = Math.max(3, 0.0002 * total);
  const around = (channel: number) => [Math.max(0, channel - 1), Math.min(CELLS - 1, channel + 1)] as const;
  counts.forEach((count, cell) => {
    if (count < least) return;
    const [r0, r1] = around(cell >> 10);
    const [g0, g1] = around((cell >> 5) & 31);
    const [b0, b1] = around(cell & 31);
    for (let r = r0; r <= r1; r++) {
      for (let g = g0; g <= g1; g++) own.fill(1, (r << 10) | (g << 5) | b0, ((r << 10) | (g << 5) | b1) + 1);
    }
  });
  return own;
}

/** What is in either; null when there is neither. */
export function joinColours(a: OwnColours | null | undefined, b: OwnColours | null | undefined): OwnColours | null {
  return a && b ? a.map((isOwn, cell) => isOwn | b[cell]!) : (a ?? b ?? null);
}

/** A piece of one colour belongs to a figure from this share of it on. Smaller ones may be the key seen through leaves. */
const LEAST_PIECE = 0.02;

/** Neighbours of one colour differ by no more: shading and noise do, an edge doesn't. */
const SAME_COLOUR = 14;

/** An edge is sharp when the colour is another one from just inside it to just outside. A shadow fades into the key instead. */
const SHARP_STEP = 48;
const LEAST_REACH = 3;

/** What is known of a drawing already. */
type Hints = {
  /** From `backdropMask`. */
  isBackdrop?: Uint8Array;
  /** How many figures it shows. */
  figures?: number;
  /** The `edgeWidth` of the whole drawing, when this is a part of it. */
  softness?: number;
};

/**
 * The colours like the key that a drawing shows it means: a purple robe or a pink petal is large, of one colour, and ends
 * sharply. Null when there are none.
 */
export function drawnColours(
  picture: Raster,
  backdrop: Backdrop,
  { isBackdrop = backdropMask(picture, backdrop), figures, softness = edgeWidth(picture) }: Hints = {},
): OwnColours | null {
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
  if (alike === 0) return null;
  const least = (LEAST_PIECE * figure) / (figures ?? countTall(picture, (pixel) => isBackdrop[pixel] === 0));
  if (alike < least) return null;

  const feet = Math.floor(bottom / width) - 0.2 * Math.floor((bottom - top) / width);
  const reach = Math.max(LEAST_REACH, softness);
  const counts = new Uint32Array(CELLS ** 3);
  let total = 0;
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
    const piece = queue.subarray(0, count);
    const isOwn =
      count >= least &&
      endsSharply(picture, piece, isLikeKey, reach) &&
      !isGlow(picture, piece, isLikeKey, reach, backdrop.colour) &&
      !isCastShadow(picture, piece, feet, keyHue);
    if (isOwn) {
      for (const pixel of piece) counts[ownCell(data[pixel * 4]!, data[pixel * 4 + 1]!, data[pixel * 4 + 2]!)]!++;
      total += count;
    }
    for (const pixel of piece) isLikeKey[pixel] = 3;
  }
  return total === 0 ? null : frequentColours(counts, total);
}

function colourStep(data: Uint8Array, a: number, b: number): number {
  return distance(data, a * 4, [data[b * 4]!, data[b * 4 + 1]!, data[b * 4 + 2]!]);
}

/** Whether a piece is the key with a shadow on it: flat, at the figure's feet, and the key's colour but for its brightness. */
function isCastShadow({ width, data }: Raster, piece: Int32Array, feet: number, keyHue: number): boolean {
  let [left, right, top, bottom, pure] = [width, 0, Number.POSITIVE_INFINITY, 0, 0];
  for (const pixel of piece) {
    const x = pixel % width;
    const y = (pixel - x) / width;
    left = Math.min(left, x);
    right = Math.max(right, x);
    top = Math.min(top, y);
    bottom = Math.max(bottom, y);
    const { h, s } = hsv(data[pixel * 4]!, data[pixel * 4 + 1]!, data[pixel * 4 + 2]!);
    if (s > 0.85 && hueGap(h, keyHue) < 12) pure++;
  }
  return top >= feet && right - left > 2.5 * (bottom - top) && pure > 0.8 * piece.length;
}

/** Whether most of a piece's edge is sharp. Its pixels are marked with 2. */
function endsSharply({ width, height, data }: Raster, piece: Int32Array, marks: Uint8Array, reach: number): boolean {
  let [edges, sharp] = [0, 0];
  for (const pixel of piece) {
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
function isGlow({ width, data }: Raster, piece: Int32Array, marks: Uint8Array, reach: number, key: Rgb): boolean {
  let [plain, fading] = [0, 0];
  for (let n = 0; n < piece.length; n += 16) {
    const pixel = piece[n]!;
    for (const beyond of [pixel + reach, pixel + reach * width]) {
      if (marks[beyond] !== 2) continue;
      if (colourStep(data, pixel, beyond) < GLOW_STEP) plain++;
      else if (luma(data[pixel * 4]!, data[pixel * 4 + 1]!, data[pixel * 4 + 2]!) > luma(...key)) fading++;
    }
  }
  return fading > plain;
}
