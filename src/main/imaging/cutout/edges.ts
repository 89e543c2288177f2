import type { Rgb } from "../../../shared/pictures/colours.ts";
import type { Raster } from "../../../shared/pictures/raster.ts";

/** Colours nearer than this to the backdrop's are the backdrop. */
export const NEAR = 34;

/** Less of the figure than this in an edge pixel is nothing. */
const LEAST_COVER = 0.08;

/** How many pixels a painted edge fades over: more in larger pictures. */
export function edgeWidth({ width, height }: Pick<Raster, "width" | "height">): number {
  return Math.max(2, Math.round(Math.max(width, height) / 256));
}

export function distance(data: Uint8Array, at: number, [red, green, blue]: Rgb): number {
  return Math.sqrt((data[at]! - red) ** 2 + (data[at + 1]! - green) ** 2 + (data[at + 2]! - blue) ** 2);
}

/** A pixel's brightest channel. */
export function brightness(data: Uint8Array, pixel: number): number {
  return Math.max(data[pixel * 4]!, data[pixel * 4 + 1]!, data[pixel * 4 + 2]!);
}

/**
 * The figure's pixels in rings from the outside in: 1 for those beside a seed, 2 for those beside ring 1, and so on. The
 * seeds are the backdrop, or the part of it whose edge is looked for.
 */
export function edgeBand(
  width: number,
  height: number,
  background: Uint8Array,
  seeds: Uint8Array = background,
  rings = 2,
): Uint8Array {
  const band = new Uint8Array(width * height);
  let ring: number[] = [];
  for (let y = 0, pixel = 0; y < height; y++) {
    for (let x = 0; x < width; x++, pixel++) {
      if (background[pixel] === 1) continue;
      const isOuter =
        (x > 0 && seeds[pixel - 1] === 1) ||
        (x < width - 1 && seeds[pixel + 1] === 1) ||
        (y > 0 && seeds[pixel - width] === 1) ||
        (y < height - 1 && seeds[pixel + width] === 1);
      if (!isOuter) continue;
      band[pixel] = 1;
      ring.push(pixel);
    }
  }
  for (let depth = 2; depth <= rings; depth++) {
    const inner: number[] = [];
    const take = (pixel: number) => {
      if (background[pixel] === 1 || band[pixel] !== 0) return;
      band[pixel] = depth;
      inner.push(pixel);
    };
    for (const pixel of ring) {
      const x = pixel % width;
      if (x > 0) take(pixel - 1);
      if (x < width - 1) take(pixel + 1);
      if (pixel >= width) take(pixel - width);
      if (pixel < width * (height - 1)) take(pixel + width);
    }
    ring = inner;
  }
  return band;
}

/** How far a pixel may lie from the line between the backdrop's colour and the figure's, and still be a blend of them. */
const OFF_LINE = 24;

/** Blends with colours whose lines lie this close together can't be told apart. */
const SAME_LINE = 8;

/** How far around a pixel a purer colour is looked for. */
const LOOK = 3;

/** Where an edge still fades, the colour gets at least this much further from the backdrop's within that distance. */
const LEAST_RISE = 10;

/** The edge goes on further in than a pixel that has less than this of the figure in it. */
const WHOLE = 0.95;

/**
 * By how much, in 255ths, the figure's share grows from one pixel of a soft edge to the next, and by how much it is uneven.
 * A purple robe behind an outline passes for a blend of that outline too, but for the same one everywhere.
 */
const LEAST_GAIN = 4;
const NOISE = 12;

type Edges = {
  source: Raster;
  /** Gets the clean edges. What turns out not to be a blend stays as it is there. */
  out: Raster;
  /** 1 for the backdrop. */
  background: Uint8Array;
  /** The backdrop whose edges are cleaned, when it isn't all of it. */
  seeds?: Uint8Array;
  /** 1 for what can't tell the figure's colour. The outermost pixels are added. */
  blends: Uint8Array;
  key: Rgb;
  /** How many rings of pixels a place's edge has at least; 0 leaves a pixel alone. */
  ringsAt: (pixel: number) => number;
  /** How many it may have, where it fades slowly. */
  widest: number;
};

/**
 * An edge pixel is a blend of figure and backdrop. Takes the backdrop out again: the pixel gets the figure's own colour and
 * as much alpha as the figure had in it. Goes from the outside in, and as far as the edge is soft.
 */
export function unmixEdges({ source, out, background, seeds, blends, key, ringsAt, widest }: Edges): void {
  const { width, height, data } = source;
  // How much of the figure, in 255ths, a pixel must at least have in it for the edge to fade that far. 0 for what isn't met.
  const least = edgeBand(width, height, background, seeds, 1);
  let ring: number[] = [];
  for (let pixel = 0; pixel < least.length; pixel++) {
    if (least[pixel] === 0) continue;
    blends[pixel] = 1;
    ring.push(pixel);
  }
  const colourOf = figureColours(source, blends, key, Math.ceil(widest / LOOK));
  for (let depth = 1; depth <= widest && ring.length > 0; depth++) {
    const inner: number[] = [];
    for (const pixel of ring) {
      const rings = ringsAt(pixel);
      const figure = rings === 0 ? -1 : colourOf(pixel);
      const cover = figure < 0 ? null : coverOf(data, pixel * 4, figure * 4, key);
      const isFading = cover !== null && 255 * cover >= least[pixel]!;
      if (cover !== null && (depth <= rings || isFading)) unmix(source, out, key, pixel, figure, cover);
      if (depth >= rings && !(isFading && cover < WHOLE)) continue;
      const further = Math.min(255, Math.max(1, least[pixel]!, Math.round(255 * (cover ?? 0)) - NOISE) + LEAST_GAIN);
      const take = (other: number) => {
        if (background[other] === 1 || least[other] !== 0) return;
        least[other] = further;
        inner.push(other);
      };
      const x = pixel % width;
      if (x > 0) take(pixel - 1);
      if (x < width - 1) take(pixel + 1);
      if (pixel >= width) take(pixel - width);
      if (pixel < width * (height - 1)) take(pixel + width);
    }
    ring = inner;
  }
}

/**
 * Gives, for an edge pixel, a pixel with the figure's own colour there, or -1 when it isn't a blend. That is the nearby one
 * whose blends with the backdrop come nearest to this one; beside a dark stripe, a light one would otherwise pass for thin
 * haze. Of several it is the one furthest from the backdrop, since the others are blends themselves. Where the edge is
 * soft, that one leads on to the next.
 */
function figureColours(
  { width, height, data }: Raster,
  blends: Uint8Array,
  key: Rgb,
  mostSteps: number,
): (pixel: number) => number {
  const [keyRed, keyGreen, keyBlue] = key;
  const side = 2 * LOOK + 1;
  const steps = Array.from(
    { length: side * side },
    (_, n) => (Math.floor(n / side) - LOOK) * width + (n % side) - LOOK,
  );
  const next = new Uint8Array(width * height); // which step leads on from a pixel, from 1 on; 0 when not yet known
  const lengths = new Int32Array(width * height); // how far colours are from the backdrop's, squared; 0 for blends
  for (let pixel = 0, at = 0; pixel < lengths.length; pixel++, at += 4) {
    if (blends[pixel] === 1) continue;
    const [red, green, blue] = [data[at]! - keyRed, data[at + 1]! - keyGreen, data[at + 2]! - keyBlue];
    lengths[pixel] = red * red + green * green + blue * blue;
  }

  /** The colour of a place nearby that a pixel is a blend of, and that is at least so far from the backdrop's. */
  const purerThan = (pixel: number, least: number): number => {
    const at = pixel * 4;
    const [red, green, blue] = [data[at]! - keyRed, data[at + 1]! - keyGreen, data[at + 2]! - keyBlue];
    const own = red * red + green * green + blue * blue;
    const x = pixel % width;
    const y = (pixel - x) / width;
    const [left, right] = [Math.max(0, x - LOOK), Math.min(width - 1, x + LOOK)];
    const bottom = Math.min(height - 1, y + LOOK);
    const leastLength = least * least;
    let found = 0;
    // How far the pixel lies from the nearest line, and how far it may lie from another one; both squared.
    let [leastOff, mostOff] = [OFF_LINE * OFF_LINE, OFF_LINE * OFF_LINE];
    for (let row = Math.max(0, y - LOOK); row <= bottom; row++) {
      for (let other = row * width + left; other <= row * width + right; other++) {
        const length = lengths[other]!;
        if (length < leastLength) continue;
        const i = other * 4;
        const along = red * (data[i]! - keyRed) + green * (data[i + 1]! - keyGreen) + blue * (data[i + 2]! - keyBlue);
        let off = own;
        if (along >= length) off += length - 2 * along;
        else if (along > 0) off -= (along * along) / length;
        if (off > mostOff) continue;
        if (off < leastOff) {
          leastOff = off;
          mostOff = Math.min(mostOff, (Math.sqrt(Math.max(0, off)) + SAME_LINE) ** 2);
        }
        choices.places[found] = other;
        choices.offs[found++] = off;
      }
    }
    let best = -1;
    for (let n = 0; n < found; n++) {
      const other = choices.places[n]!;
      if (choices.offs[n]! <= mostOff && (best < 0 || lengths[other]! > lengths[best]!)) best = other;
    }
    return best;
  };

  return (pixel) => {
    const isOutermost = blends[pixel] === 1;
    const first = isOutermost ? purerThan(pixel, NEAR) : pixel;
    // Further in, what has the backdrop's colour is the figure's, such as the white of an eye.
    if (first < 0 || lengths[first]! < NEAR * NEAR) return -1;
    let place = first;
    for (let step = isOutermost ? 1 : 0; step < mostSteps; step++) {
      if (next[place] === 0) {
        const purer = purerThan(place, Math.sqrt(lengths[place]!) + LEAST_RISE);
        next[place] = steps.indexOf(purer < 0 ? 0 : purer - place) + 1;
      }
      const onwards = steps[next[place]! - 1]!;
      if (onwards === 0) break;
      place += onwards;
    }
    return coverOf(data, pixel * 4, place * 4, key) === null ? first : place;
  };
}

/** The places that one pixel may have its colour from. Kept from one to the next, since there are many thousands. */
const MOST_CHOICES = (2 * LOOK + 1) ** 2;
const choices = { places: new Int32Array(MOST_CHOICES), offs: new Float64Array(MOST_CHOICES) };

/** How much of a colour there is in a blend with the backdrop; null when it isn't one. */
function coverOf(data: Uint8Array, at: number, figure: number, [keyRed, keyGreen, keyBlue]: Rgb): number | null {
  const [red, green, blue] = [data[at]! - keyRed, data[at + 1]! - keyGreen, data[at + 2]! - keyBlue];
  const [r, g, b] = [data[figure]! - keyRed, data[figure + 1]! - keyGreen, data[figure + 2]! - keyBlue];
  const cover = Math.min(1, Math.max(0, (red * r + green * g + blue * b) / (r * r + g * g + b * b)));
  const [offRed, offGreen, offBlue] = [red - cover * r, green - cover * g, blue - cover * b];
  return offRed * offRed + offGreen * offGreen + offBlue * offBlue > OFF_LINE * OFF_LINE ? null : cover;
}

/** Takes the backdrop out of one pixel that holds so much of another one's colour. */
function unmix({ data }: Raster, out: Raster, key: Rgb, pixel: number, figure: number, cover: number): void {
  const at = pixel * 4;
  const solid = figure * 4;
  if (cover < LEAST_COVER) {
    out.data.fill(0, at, at + 4);
    return;
  }
  let isBetween = true;
  for (let c = 0; c < 3; c++) {
    const [mixed, whole] = [data[at + c]!, data[solid + c]!];
    const own = Math.min(255, Math.max(0, Math.round(key[c]! + (mixed - key[c]!) / cover)));
    if (own < Math.min(mixed, whole) - 1 || own > Math.max(mixed, whole) + 1) isBetween = false;
    out.data[at + c] = own;
  }
  if (!isBetween) for (let c = 0; c < 3; c++) out.data[at + c] = data[solid + c]!;
  out.data[at + 3] = Math.round(data[at + 3]! * cover);
}
