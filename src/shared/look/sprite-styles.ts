/*
 * Maps each sprite style to its label, its drawing prompt and, for pixel art, its palette limits,
 * and tells from that table whether a style is pixel art. The table is constant data, looked up by
 * a style's preset. The Record type ties it to SpriteStyle, so a new style fails the type check
 * until it has an entry here. scene-fit.ts takes isPixelArt from here to keep pixel art from being
 * pulled toward the screenshot.
 */
import type { SpriteStyle } from "../design/records/kinds.ts";
import type { Style } from "../design/records/style.ts";

/**
 * Leaving out `pixel` carries meaning: isPixelArt looks at whether it is there, not at its
 * numbers. Giving an entry this field makes fitOf return 0 for that style, whatever its fit says.
 */
export type SpriteStyleInfo = {
  label: string;
  /** Tells the image models how to draw; empty for a look that only the user's notes and references describe. */
  prompt: string;
  /** Only pixel art has it: how many palette colours sprites, tiles and terrain, and backgrounds, are reduced to. */
  pixel?: { colours: number; backgroundColours: number };
};

/** The window lists the styles in this order. */
export const SPRITE_STYLES: Readonly<Record<SpriteStyle, SpriteStyleInfo>> = {
  "pixel-hd": {
    label: "HD pixel art",
    prompt:
      "HD pixel art: crisp square pixels on a clear grid, bold readable silhouettes with dark outlines, a limited palette per material with confident light and shadow, strong scene lighting (rim light, glowing accents), and detail only where it reads at game size. No blur, no painterly brushwork, no smooth gradients, no noisy dithering.",
    pixel: { colours: 32, backgroundColours: 64 },
  },
  "pixel-16": {
    label: "Pixel art, 16-bit",
    prompt:
      "16-bit pixel art: chunky square pixels on a clear grid, a warm limited palette, dark outlines, two or three shading tones, lots of small hand-placed details. No anti-aliasing, no blur.",
    pixel: { colours: 16, backgroundColours: 32 },
  },
  "pixel-8": {
    label: "Pixel art, 8-bit",
    prompt:
      "8-bit pixel art: very low resolution with big square pixels, a tiny palette of four to eight colours, a bold simple silhouette, flat colours. No anti-aliasing, no gradients.",
    pixel: { colours: 8, backgroundColours: 16 },
  },
  painted: {
    label: "Hand-painted",
    prompt:
      "Hand-painted 2D game art: painterly brush texture, bold readable silhouettes built from big shapes, strong light and shade.",
  },
  ink: {
    label: "Ink and wash",
    prompt:
      "Hand-drawn 2D game art: clean dark ink outlines, flat muted fills with subtle texture, soft atmospheric gradients and fog, glowing light sources, drifting particles, strong silhouettes.",
  },
  cartoon: {
    label: "Hand-drawn cartoon",
    prompt:
      "Hand-drawn 2D cartoon game art: thick dark outlines, rich hand-painted shading and texture, grungy details, moody lighting, chunky exaggerated proportions.",
  },
  sketch: {
    label: "Sketch",
    prompt:
      "Hand-drawn sketch style game art: pencil and ink linework, loose hatching for shading, light colour washes, visible hand-made line quality, like a sketchbook come to life.",
  },
  flat: {
    label: "Flat vector",
    prompt:
      "Flat vector game art: clean geometric shapes, flat solid colours, thin or no outlines, simple two-tone shading, crisp edges, like modern mobile and indie games.",
  },
  custom: { label: "Custom", prompt: "" },
};

/**
 * True for the three pixel presets. A style without a preset is not pixel art, and neither is
 * custom, whose entry has no `pixel`.
 */
export function isPixelArt(style: Pick<Style, "preset">): boolean {
  // The undefined check must come first, since an absent preset cannot index the table and reading
  // `pixel` of a missing entry would throw.
  return style.preset !== undefined && SPRITE_STYLES[style.preset].pixel !== undefined;
}
