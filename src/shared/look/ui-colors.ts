/*
 * Turns a palette into eight interface colours. Valid entries are parsed to channel numbers, a
 * background and a text colour are chosen by luminance, an accent by saturation, and the rest are
 * mixed or fixed.
 */
import { Hex } from "../design/records/primitives.ts";

type Rgb = readonly [red: number, green: number, blue: number];

const UI_COLOR_DEFAULTS = {
  background: "#15131c",
  text: "#f2eee6",
  accent: "#f5a524",
  good: "#5fd38d",
  bad: "#ef5b5b",
} as const;

/** In the order in which the game's data lists them. */
export type UiColors = Record<"background" | "panel" | "border" | "text" | "muted" | "accent" | "good" | "bad", string>;

/** The colours of a game's menus and HUD, from its palette. Entries that are no six-digit colours are passed over. */
export function uiColors(palette: readonly string[]): UiColors {
  // Each entry becomes its own array, which the identity comparison below relies on.
  const colours = palette.filter((entry) => Hex.safeParse(entry).success).map(rgb);
  let background = rgb(UI_COLOR_DEFAULTS.background);
  let text = rgb(UI_COLOR_DEFAULTS.text);
  const byLuminance = colours.toSorted((a, b) => luminance(a) - luminance(b));
  const [darkest, lightest] = [byLuminance[0], byLuminance.at(-1)];
  // Both are taken or neither, so that text stays readable: #202030 and #e8e0d0 lie about 0.75
  // apart and pass.
  if (darkest && lightest && luminance(lightest) - luminance(darkest) >= 0.45) {
    background = darkest;
    text = lightest;
  } else if (darkest && colours.length === 1 && luminance(darkest) < 0.25) {
    background = darkest;
  }

  // Compared by reference, so a second entry of equal value stays available as accent.
  const accents = colours.filter((colour) => colour !== background && colour !== text);
  // On a tie the earlier palette entry wins. The start value also covers an empty list, where
  // reduce would otherwise throw.
  const accent = accents.reduce(
    (best, next) => (saturation(next) > saturation(best) ? next : best),
    accents[0] ?? rgb(UI_COLOR_DEFAULTS.accent),
  );
  return {
    background: hex(background),
    panel: hex(mix(background, text, 0.08)),
    border: hex(mix(background, text, 0.22)),
    text: hex(text),
    muted: hex(mix(background, text, 0.62)),
    accent: hex(accent),
    good: UI_COLOR_DEFAULTS.good,
    bad: UI_COLOR_DEFAULTS.bad,
  };
}

function rgb(text: string): Rgb {
  return [1, 3, 5].map((at) => Number.parseInt(text.slice(at, at + 2), 16)) as unknown as Rgb;
}

/** On the stored values, without a gamma step. */
function luminance([red, green, blue]: Rgb): number {
  return (0.2126 * red + 0.7152 * green + 0.0722 * blue) / 255;
}

function saturation(colour: Rgb): number {
  return (Math.max(...colour) - Math.min(...colour)) / 255;
}

/**
 * Channels may come out fractional; hex rounds them.
 */
function mix(from: Rgb, to: Rgb, share: number): Rgb {
  return from.map((channel, index) => channel + ((to[index] as number) - channel) * share) as unknown as Rgb;
}

function hex(colour: Rgb): string {
  // Padding keeps two digits for channels below 16, such as 0 to "00".
  const digits = (channel: number) => Math.round(channel).toString(16).padStart(2, "0");
  return `#${colour.map(digits).join("")}`;
}
