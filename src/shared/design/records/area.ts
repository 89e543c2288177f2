/*
 * Defines the settings that give an area its identity and turns some of them into values ready for
 * drawing. `areaLight` settles the main light's colour, angle and strength, using `lighten` when
 * the colour has to come from the ambient one. `hazeOf` turns fog and haze into a fade strength
 * for each kind of layer. Both accept partial areas and clamp numbers themselves, so they also
 * work on values that haven't been through the schema.
 */
import { z } from "zod";
import { clamp } from "../../numbers.ts";
import { FileKey, Hex } from "./primitives.ts";
import { type BackdropDepth, LightShaft } from "./traits.ts";

/**
 * Every field defaults to its neutral value, so an empty grade changes nothing.
 */
const Grade = z.object({
  tint: Hex.default("#ffffff").describe("Colour grade tint"),
  saturation: z.number().min(0).max(2).default(1).describe("Saturation, 1 = unchanged"),
  contrast: z.number().min(0.5).max(2).default(1).describe("Contrast around mid grey, 1 = unchanged"),
});

/**
 * Only `darkness` and `particles` are filled in at this level. The rest stay unset when omitted,
 * which matters because the functions below treat unset and 0 differently: an unset `light_energy`
 * means 0.5 and 0 means no light; an unset `haze` still fades the decor and 0 doesn't.
 */
export const AreaProps = z
  .object({
    music: FileKey.optional().describe("Sound key of the music; crossfades only when the cue changes"),
    ambience: FileKey.optional().describe("Sound key of the ambience loop"),
    grade: Grade.optional().describe("Colour grade"),
    darkness: z.number().min(0).max(1).default(0).describe("0 = lit; 1 = only lights show"),
    ambient: Hex.optional().describe("Ambient colour when darkness is above 0"),
    fog: Hex.optional().describe("Tints decor by distance from the play plane, and colours the mist"),
    haze: z
      .number()
      .min(0)
      .max(1)
      .optional()
      .describe(
        "How much what's further back fades into the fog colour (needs fog): the backdrop's far, mid and near layers, decor behind and the back layer. 0 none, 0.5 a painted scene's depth, 1 thick. Unset: decor behind fades as at 0.5, the backdrop as painted",
      ),
    light: Hex.optional().describe(
      "The colour of the area's main light (the sun, the moon, a sky glow): it falls on every object from one direction and lights the side and the edges facing it. Unset: the ambient colour lightened when it's dark, else a warm daylight",
    ),
    light_angle: z
      .number()
      .min(-90)
      .max(90)
      .optional()
      .describe(
        "Where the main light comes from, in degrees from straight above: negative from the left, positive from the right (0)",
      ),
    light_energy: z
      .number()
      .min(0)
      .max(2)
      .optional()
      .describe(
        "How strongly the main light shapes objects: 0 off, 0.5 a clear edge of light on the lit side, 1 strong (0.5)",
      ),
    shadow: Hex.optional().describe(
      "Cel-shades what's drawn with a light map (the characters, the creatures, what stands on the play plane) instead of the smooth main light: its own colour on the side facing the light (light_angle), a hard edge where it turns away, and on the far side this colour times its own, mixed a third back toward its own. A deep, dark colour (navy, brown, bottle green). Unset: the smooth main light",
    ),
    silhouette: z
      .number()
      .min(0)
      .max(1)
      .optional()
      .describe(
        "A side view's ground (the terrain layer and the decor on it) kept out of the scene's lights and darkened toward the fog's darkest shade: dark silhouettes framing the rooms, which the placed lights light, and the cast reading against them. 0 or unset off (the ground lit like the rest), 0.5 dark, 0.8 nearly black",
      ),
    vignette: z
      .number()
      .min(0)
      .max(1)
      .optional()
      .describe("Darkens the screen toward its edges: 0 none, 0.5 half-dark corners, 1 black corners"),
    mist: z
      .number()
      .min(0)
      .max(1)
      .optional()
      .describe(
        "Low fog in the fog colour pooling on floors (and over the ground's top edge), behind the characters: its opacity at the floor, 0 none, 1 opaque",
      ),
    mist_height: z.number().min(1).max(12).optional().describe("How many cells the mist rises above floors (3)"),
    shafts: z
      .array(LightShaft)
      .max(12)
      .optional()
      .describe(
        "Light shafts from windows and gaps; positions in this level's cells, so set them on a level, not a region",
      ),
    particles: z
      .enum(["none", "dust", "bokeh", "spores", "rain", "snow", "embers", "bubbles", "leaves"])
      .default("none")
      .describe(
        "Ambient particles: dust = drifting specks; bokeh = specks and soft out-of-focus discs; the rest as named",
      ),
    particles_color: Hex.optional().describe(
      "Particle colour; unset: dust and bokeh take the ambient colour lightened, the rest their own",
    ),
    title_card: z.string().max(60).optional().describe("Shown on the first entry"),
    flavor: z
      .string()
      .max(160)
      .optional()
      .describe("Flavour text on the title card, between two thin rules under the name"),
    footstep: FileKey.optional().describe("Sound key for steps here"),
  })
  .describe(
    "Area identity: music, look (grade, darkness, main light or cel shadow, ground silhouette, haze, vignette, mist, light shafts, particles) and title card",
  );
export type AreaProps = z.infer<typeof AreaProps>;

const DEFAULT_LIGHT_ENERGY = 0.5;
/**
 * Both the light of an area that names no usable colour and the answer of `lighten` to text it
 * can't read.
 */
const DAYLIGHT = "#fff1dc";
/** The same in every area. */
const LIGHT_ELEVATION = 0.15;

/** How strongly each depth fades into the fog colour at full haze. */
const BACKDROP_HAZE: Record<BackdropDepth, number> = {
  sky: 0,
  far: 0.6,
  mid: 0.36,
  near: 0.16,
  front: 0,
  under: 0,
  stage: 0,
};

export type AreaLight = { color: string; angle: number; energy: number; elevation: number };

/** The light that shapes every object from one side. A cel-shaded area has none: its two hard tones take its place. */
export function areaLight(area: Partial<AreaProps> = {}): AreaLight | null {
  // `??` keeps an explicit 0, which `||` would turn into the default. Clamping comes before the
  // test for 0, so a negative energy also ends up as no light.
  const energy = clamp(area.light_energy ?? DEFAULT_LIGHT_ENERGY, 0, 2);
  if (energy === 0 || area.shadow) return null;
  const dark = (area.darkness ?? 0) > 0;
  // The area's own light wins. The ambient colour counts only when the area is dark, so a lit area
  // with a black ambient still gets daylight.
  const color = area.light ?? (dark && area.ambient ? lighten(area.ambient, 0.55) : DAYLIGHT);
  return {
    color: color.toLowerCase(),
    angle: clamp(area.light_angle ?? 0, -90, 90),
    energy,
    elevation: LIGHT_ELEVATION,
  };
}

/** Moves a colour the fraction `t` of the way to white. */
export function lighten(color: string, t: number): string {
  // Takes exactly six hex digits in either case, with or without "#", and ignores spaces around
  // them.
  const digits = /^#?([0-9a-f]{6})$/i.exec(color.trim())?.[1];
  if (!digits) return DAYLIGHT;
  const channel = (start: number) => {
    const value = Number.parseInt(digits.slice(start, start + 2), 16);
    // Adds the fraction `t` of the distance to 255, so a full channel stays put. `t` has to lie
    // between 0 and 1 for the result to fit two hex digits.
    const lighter = Math.round(value + (255 - value) * t);
    // Values below 16 have a single hex digit; without the padding, black at `t` 0 would come out
    // as "#000" instead of "#000000".
    return lighter.toString(16).padStart(2, "0");
  };
  return `#${channel(0)}${channel(2)}${channel(4)}`;
}

export type Haze = {
  backdrop: (depth: BackdropDepth) => number;
  /** The decor behind the play plane. */
  decor: number;
  /** The back layer. */
  back: number;
};

/** How far what lies further back fades into the fog colour. Without a fog colour there is nothing to fade into. */
export function hazeOf(area: Partial<AreaProps> = {}): Haze {
  // Fog with no haze set fades the decor by 1, the same as a haze of 0.5 does below, but leaves
  // the backdrop and back layer alone. A haze of 0 is not undefined, so it goes on and fades
  // nothing.
  if (!area.fog || area.haze === undefined) return { backdrop: () => 0, decor: area.fog ? 1 : 0, back: 0 };
  const haze = clamp(area.haze, 0, 1);
  // A haze of 0.5 gives 0.3 for far, 0.18 for mid, 0.08 for near, 1 for the decor and 0.1 for the
  // back layer. The decor's value runs up to 2, so it is a strength and not a fraction.
  return { backdrop: (depth) => BACKDROP_HAZE[depth] * haze, decor: 2 * haze, back: 0.2 * haze };
}
