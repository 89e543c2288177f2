/*
 * Holds two constant tables, one from a style preset to its label, prompt and pixel-art figures,
 * the other from a camera to the words that describe its view. Both are Records over their union
 * type, so a value added to SpriteStyle or Camera fails the type check until it has an entry here.
 * The entries are plain data that code looks up by key. isPixelArt reads the first table and
 * decides by the presence of the pixel figures alone.
 */
import type { SpriteStyle } from "../design/records/primitives.ts";
import type { Camera, Style } from "../design/records/style.ts";

/**
 * The figures in `pixel` stand or fall together: an entry has all three or none. They vary
 * independently, though: pixel-8 and pixel-16 share a tile of 16 but reduce sprites to 8 and 16
 * colours.
 */
export type SpriteStyleInfo = {
  label: string;
  /** Tells the image models how to draw; empty for a look that only the user's notes and references describe. */
  prompt: string;
  /**
   * Only pixel art has it: the game px of a cell, and how many palette colours sprites, tiles and terrain, and backgrounds,
   * are reduced to.
   */
  pixel?: { tile: number; colours: number; backgroundColours: number };
};

/** The window lists the styles in this order. */
export const SPRITE_STYLES: Readonly<Record<SpriteStyle, SpriteStyleInfo>> = {
  "pixel-hd": {
    label: "HD pixel art",
    prompt:
      "HD pixel art: crisp square pixels on a clear grid, bold readable silhouettes with dark outlines, a limited palette per material with confident light and shadow, strong scene lighting (rim light, glowing accents), and detail only where it reads at game size. No blur, no painterly brushwork, no smooth gradients, no noisy dithering.",
    pixel: { tile: 32, colours: 32, backgroundColours: 64 },
  },
  "pixel-16": {
    label: "Pixel art, 16-bit",
    prompt:
      "16-bit pixel art: chunky square pixels on a clear grid, a warm limited palette, dark outlines, two or three shading tones, lots of small hand-placed details. No anti-aliasing, no blur.",
    pixel: { tile: 16, colours: 16, backgroundColours: 32 },
  },
  "pixel-8": {
    label: "Pixel art, 8-bit",
    prompt:
      "8-bit pixel art: very low resolution with big square pixels, a tiny palette of four to eight colours, a bold simple silhouette, flat colours. No anti-aliasing, no gradients.",
    pixel: { tile: 16, colours: 8, backgroundColours: 16 },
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
 * A missing preset gives false, and so does a preset without `pixel`: "pixel-8" is true, "ink" and
 * "custom" are false.
 */
export function isPixelArt(style: Pick<Style, "preset">): boolean {
  // The order matters: the lookup on the right needs a preset that is set.
  return style.preset !== undefined && SPRITE_STYLES[style.preset].pixel !== undefined;
}

/**
 * The prompt describes the whole game's view and `facing` a single sprite in it, so the two must
 * agree within an entry.
 */
export type CameraInfo = {
  label: string;
  blurb: string;
  /** How the game is seen, as image prompts say it after "a". */
  prompt: string;
  /** How a sprite faces when it has no facing of its own. */
  facing: string;
};

/**
 * The prompt texts carry no article and no closing full stop, so that they fit inside a sentence:
 * "a" before "side-view game, everything seen from the side". guideView in moves/guided.ts
 * switches on the same Camera values, but its default branch takes in whatever it does not name. A
 * new camera would therefore be caught by the type check here, yet silently get the level front
 * view there.
 */
export const CAMERAS: Readonly<Record<Camera, CameraInfo>> = {
  "top-down": {
    label: "Top-down",
    blurb: "Seen from above at a slight angle.",
    prompt:
      "top-down game in the classic straight three-quarter view: the floor seen from above on a square grid aligned with the screen, back walls seen face-on, not isometric, no diagonal angle",
    facing: "facing the camera (facing down the screen), seen from the front and slightly above",
  },
  side: {
    label: "Side view",
    blurb: "Seen from the side, like a platformer.",
    prompt: "side-view game, everything seen from the side",
    facing: "facing right, seen in profile from the side",
  },
  isometric: {
    label: "Isometric",
    blurb: "A 45° diagonal view.",
    prompt: "isometric game seen from a 45 degree diagonal angle",
    facing: "facing down and to the right, seen from the isometric angle",
  },
  front: {
    label: "Front",
    blurb: "Subjects face the player: cards, fighters, visual novels.",
    prompt: "front-facing game (like a card game, a fighting game or a visual novel)",
    facing: "facing the viewer",
  },
};
