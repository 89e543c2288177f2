/*
 * Defines a game's UI theme and turns it into two forms: data for the game's runtime and a phrase
 * for prompts. A theme is partial, and each function has its own answer to unset fields: uiThemeOf
 * reduces a theme without any set field to null, uiThemeData writes a null, an empty string or the
 * flat panel, and uiThemeText leaves them out. The font table feeds both forms, the panel table
 * only the words.
 */
import { z } from "zod";
import { Hex } from "./primitives.ts";

export const UiFont = z
  .enum(["inter", "dosis", "alegreya", "cinzel", "tiny5", "patrick-hand", "grenze-gotisch"])
  .describe(
    "A font the game can use: inter (clean sans), dosis (rounded condensed sans), alegreya (book serif), cinzel (roman capitals), tiny5 (pixel), patrick-hand (handwritten), grenze-gotisch (medieval blackletter)",
  );
export type UiFont = z.infer<typeof UiFont>;

export const PanelStyle = z
  .enum(["flat", "framed", "ornate", "pixel", "wood"])
  .describe(
    "Panels: flat (plain, thin border), framed (thin frame with corner pieces), ornate (double border with ornaments), pixel (hard pixel edges), wood (warm grained boards)",
  );
export type PanelStyle = z.infer<typeof PanelStyle>;

export const HeadingCase = z.enum(["as-written", "upper"]).describe("Headings as written, or in capitals");
export type HeadingCase = z.infer<typeof HeadingCase>;

/** An unset field leaves the game's own default, which the game's runtime applies. */
export const UiTheme = z
  .object({
    body: UiFont.optional().describe("The font for all text; unset: the engine's plain sans"),
    heading: UiFont.optional().describe("The font for titles, headings and title-screen menus; unset: the body font"),
    headingCase: HeadingCase.optional().describe(
      "Headings as written or in capitals; unset: capitals only on pop-up and area titles",
    ),
    panel: PanelStyle.optional().describe("How panels are drawn; unset: flat"),
    roundness: z
      .number()
      .min(0)
      .max(1)
      .optional()
      .describe("Corner roundness, 0 (square) to 1 (round); unset: the panel style's own (square in pixel art)"),
    border: z
      .int()
      .min(0)
      .max(4)
      .optional()
      .describe("Border width, 0 to 4 UI pixels (art pixels in pixel art); unset: the panel style's own"),
    frame: Hex.optional().describe("The colour of frames and ornaments (a copper frame); unset: from the palette"),
  })
  .describe("The game's UI look: fonts and panels (colours come from the palette)");
export type UiTheme = z.infer<typeof UiTheme>;

type GameFont = {
  /**
   * Lowercased into uiThemeText's phrases, so rewording a label changes prompts as well.
   */
  label: string;
  name: string;
  /** Below the game project's font folder. */
  file: string;
  /** Families draw smaller and larger at one size: this evens them out. */
  scale: number;
  /** A pixel font is sharp at multiples of this size only. */
  grid?: number;
};

/**
 * The Record type makes a missing font a compile error, so a font added to UiFont needs an entry
 * here. tiny5 alone has a grid: at 8 it is sharp at sizes 8, 16 and 24.
 */
export const UI_FONTS: Readonly<Record<UiFont, GameFont>> = {
  inter: { label: "Clean sans", name: "Inter", file: "inter/inter-500.woff2", scale: 1 },
  dosis: { label: "Rounded condensed", name: "Dosis", file: "dosis/dosis-600.woff2", scale: 1.1 },
  alegreya: { label: "Book serif", name: "Alegreya", file: "alegreya/alegreya-500.woff2", scale: 1.1 },
  cinzel: { label: "Roman capitals", name: "Cinzel", file: "cinzel/cinzel-700.woff2", scale: 0.95 },
  tiny5: { label: "Pixel", name: "Tiny5", file: "tiny5/tiny5-400.woff2", scale: 1, grid: 8 },
  "patrick-hand": {
    label: "Handwritten",
    name: "Patrick Hand",
    file: "patrick-hand/patrick-hand-400.woff2",
    scale: 1.1,
  },
  "grenze-gotisch": {
    label: "Medieval",
    name: "Grenze Gotisch",
    file: "grenze-gotisch/grenze-gotisch-500.woff2",
    scale: 1.15,
  },
};

/**
 * The label must read well before "panels" once lowercased: "Wooden" gives "wooden panels" in
 * uiThemeText.
 */
export const PANEL_STYLES: Readonly<Record<PanelStyle, { label: string; blurb: string }>> = {
  flat: { label: "Flat", blurb: "A plain panel with a thin border." },
  framed: { label: "Framed", blurb: "A thin frame with corner pieces." },
  ornate: { label: "Ornate", blurb: "A double border with small ornaments." },
  pixel: { label: "Pixel", blurb: "Hard pixel edges, no rounding." },
  wood: { label: "Wooden", blurb: "Warm grained boards in a sturdy frame." },
};

function uiFontPath(font: UiFont): string {
  return `res://assets/fonts/${UI_FONTS[font].file}`;
}

/** The style's UI theme, or null when it sets nothing. */
export function uiThemeOf(style: { ui?: UiTheme }): UiTheme | null {
  const { ui } = style;
  // Values are looked at, not keys, so an object whose fields are all undefined counts as unset.
  // The test is against undefined rather than truthiness, so a border of 0 alone still makes a
  // theme.
  return ui && Object.values(ui).some((value) => value !== undefined) ? ui : null;
}

type FontData = { id: UiFont; file: string; scale: number; grid: number };

/** The theme as the game's runtime reads it from JSON: the names, their order and the empty values are its format. */
export type UiThemeData = {
  body: FontData | null;
  heading: FontData | null;
  heading_case: "upper" | "as_written" | "";
  panel: PanelStyle;
  roundness: number | null;
  border: number | null;
  frame: string | null;
};

export function uiThemeData(theme: UiTheme): UiThemeData {
  // The runtime's spelling has an underscore where the schema has a hyphen.
  const headingCases = { upper: "upper", "as-written": "as_written" } as const;
  // ?? keeps a roundness or border of 0, which || would turn into null. Unset fields become null
  // because JSON.stringify drops undefined keys. An unset panel goes out as "flat", so the reader
  // can't tell it from a chosen one.
  return {
    body: fontData(theme.body),
    heading: fontData(theme.heading),
    heading_case: theme.headingCase ? headingCases[theme.headingCase] : "",
    panel: theme.panel ?? "flat",
    roundness: theme.roundness ?? null,
    border: theme.border ?? null,
    frame: theme.frame?.toLowerCase() ?? null,
  };
}

function fontData(font: UiFont | undefined): FontData | null {
  if (!font) return null;
  // A font without a grid gets 0, so the field is present as a number for each font.
  const { scale, grid = 0 } = UI_FONTS[font];
  return { id: font, file: uiFontPath(font), scale, grid };
}

/** The theme in words, for prompts and the design brief; empty when there is nothing to say. */
export function uiThemeText(theme?: UiTheme | null): string {
  if (!theme) return "";
  const { body, heading, headingCase, panel, roundness, border, frame } = theme;
  const phrases: string[] = [];
  if (body) phrases.push(`${fontWords(body)} text`);
  // A heading font equal to the body font isn't named again. The trailing space belongs to the
  // font words, so the phrase joins without a stray space when they are missing: alegreya for both
  // with "as-written" gives "headings as written".
  const ownHeading = heading && heading !== body ? `${fontWords(heading)} ` : "";
  const inCase = headingCase ? { upper: " in capitals", "as-written": " as written" }[headingCase] : "";
  if (ownHeading || inCase) phrases.push(`${ownHeading}headings${inCase}`);
  if (panel) phrases.push(`${PANEL_STYLES[panel].label.toLowerCase()} panels`);
  // Compared with undefined because 0 is worth saying: it reads "corners square". The border below
  // follows the same rule.
  if (roundness !== undefined) phrases.push(`corners ${roundnessWords(roundness)}`);
  if (border !== undefined) phrases.push(`${border} px borders`);
  if (frame) phrases.push(`${frame} frames`);
  return phrases.join(", ");
}

function fontWords(font: UiFont): string {
  const { name, label } = UI_FONTS[font];
  return `${name} (${label.toLowerCase()})`;
}

function roundnessWords(roundness: number): string {
  // The bare words are kept for the two ends; between them the percentage is rounded, so 0.25 is
  // "25% round" and 0.996 is "100% round", not "round".
  if (roundness <= 0) return "square";
  return roundness >= 1 ? "round" : `${Math.round(roundness * 100)}% round`;
}
