import { clamp } from "../../../shared/numbers.ts";
import { copyOf, type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import { fromLab, toLab } from "./lab.ts";

/** How a picture looks as a whole: its mean colour, and how much lightness and colour vary. */
export type LabStats = { L: number; a: number; b: number; sL: number; sC: number };

/** The rows of a screenshot in which the game is played, as shares of its height. */
const PLAY_BAND = [0.35, 0.8] as const;

/** Measures the rows between two shares of the height. Null when hardly anything is there. */
export function labStats(
  { width, height, data }: Raster,
  [from, to]: readonly [number, number] = [0, 1],
): LabStats | null {
  const first = Math.max(0, Math.floor(height * from));
  const last = Math.min(height, Math.ceil(height * to));
  const step = Math.max(1, Math.floor(Math.sqrt((width * (last - first)) / 200_000)));
  let [count, sumL, sumA, sumB, squaresL, squaresC] = [0, 0, 0, 0, 0, 0];
  for (let y = first; y < last; y += step) {
    for (let x = 0; x < width; x += step) {
      const at = (y * width + x) * 4;
      if (data[at + 3]! < SOLID) continue;
      const [L, a, b] = toLab(data[at]!, data[at + 1]!, data[at + 2]!);
      count++;
      sumL += L;
      sumA += a;
      sumB += b;
      squaresL += L * L;
      squaresC += a * a + b * b;
    }
  }
  if (count < 16) return null;
  const [L, a, b] = [sumL / count, sumA / count, sumB / count];
  return {
    L,
    a,
    b,
    sL: Math.sqrt(Math.max(0, squaresL / count - L * L)),
    sC: Math.sqrt(Math.max(0, squaresC / count - a * a - b * b)),
  };
}

/** The look that a game's art is fitted to, from a screenshot or a style frame. */
export function lookTarget(picture: Raster): LabStats | null {
  return labStats(picture, PLAY_BAND);
}

type ColourMap = (red: number, green: number, blue: number) => readonly [number, number, number];

/** The picture with every colour that shows at all mapped to another. */
function applyFit(picture: Raster, map: ColourMap): Raster {
  const out = copyOf(picture);
  for (let at = 0; at < out.data.length; at += 4) {
    if (out.data[at + 3] !== 0) out.data.set(map(out.data[at]!, out.data[at + 1]!, out.data[at + 2]!), at);
  }
  return out;
}

/** The most that contrast grows or shrinks: a plain stone would become noise beside a colourful scene. */
const MOST_CONTRAST = 1.5;

/** Moves colours from one look towards another, by the strength: their mean all the way, their spread within bounds. */
function colourFit(from: LabStats, to: LabStats, strength: number): ColourMap {
  const spread = (own: number, wanted: number) => {
    const ratio = own < 0.01 ? 1 : clamp(wanted / own, 1 / MOST_CONTRAST, MOST_CONTRAST);
    return 1 + strength * (ratio - 1);
  };
  const [light, colour] = [spread(from.sL, to.sL), spread(from.sC, to.sC)];
  const mean = (own: number, wanted: number) => own + strength * (wanted - own);
  const [L, a, b] = [mean(from.L, to.L), mean(from.a, to.a), mean(from.b, to.b)];
  return (red, green, blue) => {
    const own = toLab(red, green, blue);
    return fromLab(
      clamp(L + (own[0] - from.L) * light, 0, 100),
      a + (own[1] - from.a) * colour,
      b + (own[2] - from.b) * colour,
    );
  };
}

/** A piece of art moved towards a game's look. A frame sheet is measured on the object's still picture. */
export function fitTo(piece: Raster, target: LabStats | null, strength: number, measured = piece): Raster {
  if (!target || strength <= 0) return piece;
  const own = labStats(measured);
  return own ? applyFit(piece, colourFit(own, target, strength)) : piece;
}
