import { clamp } from "../../../shared/numbers.ts";
import { bounds, crop, filledRaster, type Raster } from "../../../shared/pictures/raster.ts";
import { type CutOptions, KEY_RGB, removeBackground } from "../cutout/background.ts";
import { layOver, scaleImage } from "../resize.ts";
import { withMargin } from "./cut-pieces.ts";
import { sliceFrames } from "./slice-frames.ts";

/** What is kept around a frame that the next drawing goes on from. */
const MARGIN = 4;

/** The last frame of a drawn strip, cut out; null when it can't be found. */
export function lastFrame(strip: Raster, count: number, options?: CutOptions): Raster | null {
  const cutOut = removeBackground(strip, options);
  const box = cutOut && sliceFrames(cutOut, count, { mayBeMore: true }).at(-1);
  return box ? crop(cutOut, withMargin(box, MARGIN, cutOut)) : null;
}

/** All frames of a drawn strip, cut out; null when they aren't as many as were asked for. */
export function framesOf(strip: Raster, count: number, options?: CutOptions): Raster[] | null {
  const cutOut = removeBackground(strip, options);
  const boxes = cutOut ? sliceFrames(cutOut, count) : [];
  return cutOut && boxes.length === count ? boxes.map((box) => crop(cutOut, box)) : null;
}

/** The figure of a drawing that shows just one; null when there is none. */
export function figureOf(picture: Raster, options?: CutOptions): Raster | null {
  const cutOut = removeBackground(picture, options);
  const box = cutOut && bounds(cutOut);
  return box && crop(cutOut, box);
}

/** The most that a frame is resized towards the height of its pose. */
const MAX_FIT = 0.25;

/** A smaller change isn't worth the loss of sharpness. */
const LEAST_FIT = 0.02;

/**
 * Figures that were drawn one by one, as tall beside each other as in the poses that they were drawn after: someone who
 * crouches stays lower than someone who stands.
 */
export function sizedToGuide(figures: readonly Raster[], poses: readonly (Raster | null)[]): Raster[] {
  const ratios = figures.flatMap(({ height }, i) => (poses[i] ? height / poses[i].height : [])).sort((a, b) => a - b);
  const common = ratios[ratios.length >> 1];
  return figures.map((figure, i) => {
    const pose = poses[i];
    if (!pose || common === undefined) return figure;
    const factor = clamp((pose.height * common) / figure.height, 1 - MAX_FIT, 1 + MAX_FIT);
    if (Math.abs(factor - 1) < LEAST_FIT) return figure;
    return scaleImage(figure, Math.round(figure.width * factor), Math.round(figure.height * factor));
  });
}

/** Figures side by side on the key, their feet on one line, as if they had been drawn as a strip. */
export function stripOf(figures: readonly Raster[]): Raster {
  const gap = Math.max(16, Math.round(0.15 * Math.max(...figures.map(({ width }) => width))));
  const width = figures.reduce((sum, figure) => sum + figure.width + gap, gap);
  const strip = filledRaster(width, Math.max(...figures.map(({ height }) => height)) + 2 * gap, KEY_RGB);
  let left = gap;
  for (const figure of figures) {
    layOver(strip, figure, left, strip.height - gap - figure.height);
    left += figure.width + gap;
  }
  return strip;
}
