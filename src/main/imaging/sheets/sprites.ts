import { applyPalette } from "../../../shared/pictures/colours.ts";
import { pixelDownsample } from "../../../shared/pictures/pixel-art.ts";
import { type Box, bounds, crop, type Point, type Raster } from "../../../shared/pictures/raster.ts";
import { type CutOptions, removeBackground } from "../cutout/background.ts";
import { resize } from "../resize.ts";
import { type CutSpec, type Sprite, spriteFrom } from "./compose.ts";
import { paletteOf } from "./palette.ts";
import { sliceFrames } from "./slice-frames.ts";

/**
 * A drawing of one figure as the game's sprite, with its hand when it has a marker. A figure is never enlarged. Null when
 * there is no backdrop to cut away or nothing on it. The drawing may be cut out already.
 */
export function processSpriteWithHand(picture: Raster, spec: CutSpec, options: CutOptions = {}): Sprite | null {
  const cutOut = removeBackground(picture, options);
  const box = cutOut && bounds(cutOut);
  if (!box) return null;
  return spriteFrom(crop(cutOut, box), Math.min(1, spec.height / box.h), spec, options.marker);
}

export type Turnaround = {
  down: Raster;
  side: Raster;
  up: Raster;
  /** Where the hand is in the views that show its marker. */
  hands?: { down?: Point; side?: Point; up?: Point };
};

/** A drawing of a figure's front, side and back as three sprites in one size; null when it doesn't show just three. */
export function processTurnaround(picture: Raster, spec: CutSpec, options: CutOptions = {}): Turnaround | null {
  const cutOut = removeBackground(picture, options);
  const boxes = cutOut ? sliceFrames(cutOut, 3) : [];
  if (!cutOut || boxes.length !== 3) return null;
  const [front, side, back] = boxes.map((box) => crop(cutOut, box)) as [Raster, Raster, Raster];
  const scale = Math.min(1, spec.height / front.height);
  const down = spriteFrom(front, scale, spec, options.marker);
  const palette = spec.pixel ? paletteOf(down.sprite, 256) : undefined;
  const [sideSprite, up] = [side, back].map((view) => spriteFrom(view, scale, spec, options.marker, palette)) as [
    Sprite,
    Sprite,
  ];
  const views = { down: down.sprite, side: sideSprite.sprite, up: up.sprite };
  if (options.marker === undefined) return views;
  const hands = {
    ...(down.hand && { down: down.hand }),
    ...(sideSprite.hand && { side: sideSprite.hand }),
    ...(up.hand && { up: up.hand }),
  };
  return { ...views, hands };
}

/** A background in the game's size, cut at two sides where its shape is another. */
export function processFull(picture: Raster, width: number, height: number, pixel?: { colours: number }): Raster {
  const part = crop(picture, coverBox(picture.width, picture.height, width / height));
  if (!pixel) return part.width === width && part.height === height ? part : resize(part, width, height);
  const reduced = pixelDownsample(part, width, height);
  applyPalette(reduced, paletteOf(reduced, pixel.colours));
  return reduced;
}

/** The largest part of a picture, from its middle, whose width is so many times its height. */
export function coverBox(width: number, height: number, aspect: number): Box {
  if (width / height > aspect) {
    const w = Math.round(height * aspect);
    return { x: Math.floor((width - w) / 2), y: 0, w, h: height };
  }
  const h = Math.round(width / aspect);
  return { x: 0, y: Math.floor((height - h) / 2), w: width, h };
}
