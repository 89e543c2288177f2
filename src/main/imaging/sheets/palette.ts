import {
  applyPalette,
  colourDistance,
  colourKey,
  coloursOf,
  nearestIndex,
  type Palette,
  type Rgb,
} from "../../../shared/pictures/colours.ts";
import { downsampleInto } from "../../../shared/pictures/pixel-art.ts";
import { blank, type Raster, SOLID } from "../../../shared/pictures/raster.ts";

/** What a picture becomes in a style of pixel art, by how many colours it may have. */
export type PixelArt = { colours: number };

/** A picture as pixel art, in a palette or else in so many colours of its own. Figures are reduced with their ink. */
export function toPixelArt(
  picture: Raster,
  width: number,
  height: number,
  colours: number | Palette,
  reduceInto = downsampleInto,
): Raster {
  const reduced = blank(width, height);
  reduceInto(picture, reduced);
  applyPalette(reduced, typeof colours === "number" ? paletteOf(reduced, colours) : colours);
  return reduced;
}

const ROUNDS = 12;

/**
 * Numbers from 0 to 1, the same ones every time, so that a picture keeps its palette. They are computed in doubles, which
 * round from the second on: whole numbers would give other palettes.
 */
export function paletteDraws(): () => number {
  let state = 12345;
  return () => {
    state = (state * 1103515245 + 12345) % 2 ** 31;
    return state / 2 ** 31;
  };
}

/** At most k colours that stand for a picture's solid pixels: all of them, when they are that few. */
export function paletteOf({ data }: Raster, k: number): Palette {
  const places = new Map<number, number>(); // each colour's place in `colours`
  const colours: Rgb[] = [];
  const samples: number[] = [];
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3]! < SOLID) continue;
    const key = colourKey(data, at);
    let place = places.get(key);
    if (place === undefined) {
      place = colours.length;
      places.set(key, place);
      colours.push([data[at]!, data[at + 1]!, data[at + 2]!]);
    }
    samples.push(place);
  }
  if (colours.length <= k) return colours;

  const counts = new Float64Array(colours.length);
  for (const place of samples) counts[place]!++;
  let centres = firstCentres(colours, samples, k);
  for (let round = 0; round < ROUNDS; round++) centres = movedCentres(centres, colours, counts);
  return [...new Map(centres.map((centre) => [centre.join(), centre])).values()];
}

/** Colours far from each other, drawn from the samples: the further from those chosen, the likelier. */
function firstCentres(colours: readonly Rgb[], samples: readonly number[], k: number): Rgb[] {
  const draw = paletteDraws();
  const centres = [colours[samples[Math.floor(draw() * samples.length)]!]!];
  const nearest = new Float64Array(colours.length).fill(Number.POSITIVE_INFINITY);
  while (centres.length < k) {
    const newest = centres.at(-1)!;
    colours.forEach((colour, place) => {
      nearest[place] = Math.min(nearest[place]!, colourDistance(colour, newest));
    });
    const total = samples.reduce((sum, place) => sum + nearest[place]!, 0);
    let left = draw() * total;
    const chosen = samples.find((place) => {
      left -= nearest[place]!;
      return left <= 0;
    });
    centres.push(colours[chosen ?? samples.at(-1)!]!);
  }
  return centres;
}

/** Every centre at the mean of the colours nearest to it. */
function movedCentres(centres: readonly Rgb[], colours: readonly Rgb[], counts: Float64Array): Rgb[] {
  const sums = centres.map(() => [0, 0, 0, 0] as [number, number, number, number]);
  colours.forEach(([red, green, blue], place) => {
    const sum = sums[nearestIndex(centres, red, green, blue)]!;
    const count = counts[place]!;
    sum[0] += red * count;
    sum[1] += green * count;
    sum[2] += blue * count;
    sum[3] += count;
  });
  return centres.map((centre, i) => {
    const [red, green, blue, count] = sums[i]!;
    return count === 0 ? centre : [Math.round(red / count), Math.round(green / count), Math.round(blue / count)];
  });
}

/** Every colour of an object's pictures, once. A picture that isn't pixel art adds its main ones. */
export function spritePalette(pictures: readonly Raster[]): Palette {
  const colours = pictures.flatMap((picture) => coloursOf(picture) ?? paletteOf(picture, 32));
  return [...new Map(colours.map((colour) => [colour.join(), colour])).values()];
}
