import { MARKER_COLOURS } from "../../../shared/design/node-facts.ts";
import { colourDistance, hexRgb, hsv, hueGap, type Palette, type Rgb } from "../../../shared/pictures/colours.ts";
import type { Raster } from "../../../shared/pictures/raster.ts";
import { paletteOf } from "../sheets/palette.ts";

/** The least angle between a marker's hue and those of what it is drawn on. */
const MARKER_GAP = 50;

const YELLOW = "#FFFF00";
/** Every hand has it, and yellow is near it. */
const SKIN: Rgb = [224, 172, 128];

const COLOUR_WORDS: readonly (readonly [words: string, colour: string])[] = [
  ["greens?|emerald|lime|jade|moss|mossy|leafy|verdant|sage|mint", "#30A040"],
  ["teal|turquoise|cyan|aqua|aquamarine|seafoam", "#20B0B0"],
  ["blue|azure|sapphire|cobalt|navy|cerulean", "#3050C0"],
  ["yellow|gold|golden|gilded|blonde?|lemon|amber|mustard|straw", "#E0C020"],
  ["orange|copper|bronze|rust|tan|brown|leather", "#C07030"],
];

const COLOUR_PATTERNS = COLOUR_WORDS.map(([words, colour]) => [new RegExp(`\\b(?:${words})\\b`, "i"), colour] as const);

/** The colours that texts name, so that a mossy monster gets no green marker. */
export function coloursNamedIn(...texts: (string | undefined)[]): string[] {
  const text = texts.filter(Boolean).join(" ");
  return COLOUR_PATTERNS.filter(([pattern]) => pattern.test(text)).map(([, colour]) => colour);
}

type Colour = string | Rgb;

/** Colours as numbers. Texts that name none are left out. */
function rgbList(colours: readonly Colour[]): Palette {
  return colours.flatMap((colour) => {
    if (typeof colour !== "string") return [colour];
    try {
      return [hexRgb(colour)];
    } catch {
      return []; // a palette may hold anything that its user typed
    }
  });
}

type Separation = {
  /** The angle to the nearest hue among the vivid colours. */
  hue: number;
  /** The weighted distance to the nearest colour. */
  distance: number;
};

/** How far a marker's colour stands apart from a palette. */
function separation(marker: Rgb, palette: Palette): Separation {
  const { h: markerHue } = hsv(...marker);
  const vivid = palette.map((colour) => hsv(...colour)).filter(({ s, v }) => s > 0.3 && v > 0.3);
  return {
    hue: Math.min(180, ...vivid.map(({ h }) => hueGap(h, markerHue))),
    distance: Math.min(...palette.map((colour) => colourDistance(marker, colour))),
  };
}

function scoreMarker(marker: string, palette: Palette): Separation & { marker: string } {
  const isYellow = marker.toUpperCase() === YELLOW;
  return { marker, ...separation(hexRgb(marker), isYellow ? [...palette, SKIN] : palette) };
}

/** The marker colour for what has these colours: the first that is clear of them all, or else the clearest. */
export function pickMarkerColour(colours: readonly Colour[]): string {
  const palette = rgbList(colours);
  if (palette.length === 0) return MARKER_COLOURS[0];
  const scores = MARKER_COLOURS.map((marker) => scoreMarker(marker, palette));
  const clear = scores.find(({ hue }) => hue >= MARKER_GAP);
  return (clear ?? scores.reduce((best, score) => (isClearer(score, best) ? score : best))).marker;
}

function isClearer(score: Separation, than: Separation): boolean {
  return score.hue > than.hue || (score.hue === than.hue && score.distance > than.distance);
}

export function markerClashes(marker: string, colours: readonly Colour[]): boolean {
  const palette = rgbList(colours);
  return palette.length > 0 && scoreMarker(marker, palette).hue < MARKER_GAP;
}

/** The marker colour for new drawings of a figure: the one it was drawn with, as long as that still stands apart. */
export function markerColourFor(picture: Raster, drawn?: string): string {
  const palette = paletteOf(picture, 16);
  return drawn !== undefined && !markerClashes(drawn, palette) ? drawn.toUpperCase() : pickMarkerColour(palette);
}
