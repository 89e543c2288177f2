import { round2 } from "../../../shared/numbers.ts";
import type { Palette } from "../../../shared/pictures/colours.ts";
import { bounds, crop, type Point, type Raster } from "../../../shared/pictures/raster.ts";
import { type CutOptions, removeBackground } from "../cutout/background.ts";
import { centreLine } from "../hands/hand-frames.ts";
import { type Taken, takeMarkers } from "../hands/marker.ts";
import { type CutSpec, compose, mapPoint, scaleFrame } from "./compose.ts";
import { paletteOf } from "./palette.ts";
import { sliceFrames } from "./slice-frames.ts";

type Sprite = { sprite: Raster; hand?: Point };

/** One figure as the game shows it, its body in the middle, and where its hand is if it was drawn with a marker. */
function spriteFrom({ raster, hand }: Taken, scale: number, spec: CutSpec, palette?: Palette): Sprite {
  const scaled = scaleFrame(raster, scale, spec, palette);
  const { width, height } = scaled.raster;
  const anchor =
    spec.anchor === "bottom" ? { x: centreLine(scaled.raster), y: height } : { x: width / 2, y: height / 2 };
  const { sheet, offsets } = compose([scaled.raster], [anchor], spec.anchor);
  if (!hand) return { sprite: sheet };
  const { x, y } = mapPoint(hand, scaled);
  return { sprite: sheet, hand: { x: round2(x + offsets[0]!.x), y: round2(y + offsets[0]!.y) } };
}

/**
 * A drawing of one figure as the game's sprite, with its hand when it has a marker. A figure is never enlarged. Null when
 * there is no backdrop to cut away or nothing on it. The drawing may be cut out already.
 */
export function processSpriteWithHand(picture: Raster, spec: CutSpec, options: CutOptions = {}): Sprite | null {
  const cutOut = removeBackground(picture, options);
  const box = cutOut && bounds(cutOut);
  if (!box) return null;
  const [figure] = takeMarkers([crop(cutOut, box)], options.marker) as [Taken];
  return spriteFrom(figure, Math.min(1, spec.height / box.h), spec);
}

type Turnaround = {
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
  const views = takeMarkers(
    boxes.map((box) => crop(cutOut, box)),
    options.marker,
  );
  const [front, side, back] = views as [Taken, Taken, Taken];
  const scale = Math.min(1, spec.height / front.raster.height);
  const down = spriteFrom(front, scale, spec);
  const palette = spec.pixel ? paletteOf(down.sprite, 256) : undefined;
  const [sideSprite, up] = [spriteFrom(side, scale, spec, palette), spriteFrom(back, scale, spec, palette)];
  const sprites = { down: down.sprite, side: sideSprite.sprite, up: up.sprite };
  if (options.marker === undefined) return sprites;
  const hands = {
    ...(down.hand && { down: down.hand }),
    ...(sideSprite.hand && { side: sideSprite.hand }),
    ...(up.hand && { up: up.hand }),
  };
  return { ...sprites, hands };
}
