import type { Palette } from "../../../shared/pictures/colours.ts";
import { blank, bounds, crop, type Point, paste, type Raster } from "../../../shared/pictures/raster.ts";
import { inkDownsampleInto } from "../../../shared/rig/pixels/ink.ts";
import { resize, scaleImage } from "../resize.ts";
import { type PixelArt, toPixelArt } from "./palette.ts";

/** How an object's art is cut for the game. */
export type CutSpec = {
  /** The figure's height in pixels. */
  height: number;
  pixel?: PixelArt;
  /** What stands on the ground is placed by its feet, effects and ui by their middle. */
  anchor: "bottom" | "center";
};

/** Frames of one size side by side in a row. */
export type FrameSheet = { sheet: Raster; frames: number; frameWidth: number; frameHeight: number };

export type ScaledFrame = {
  raster: Raster;
  /** What was cut off at the left and the top after scaling. */
  trim: Point;
  sx: number;
  sy: number;
};

/** A frame in another size, without empty rows and columns around it. */
export function scaleFrame(frame: Raster, scale: number, spec: CutSpec, palette?: Palette): ScaledFrame {
  const width = Math.max(1, Math.round(frame.width * scale));
  const height = Math.max(1, Math.round(frame.height * scale));
  let scaled = frame;
  if (spec.pixel) {
    scaled = toPixelArt(frame, width, height, palette ?? spec.pixel.colours, inkDownsampleInto); // keeps small eyes
  } else if (scale !== 1) {
    scaled = resize(frame, width, height);
  }
  const box = bounds(scaled, 0);
  return {
    raster: box ? crop(scaled, box) : scaled,
    trim: { x: box?.x ?? 0, y: box?.y ?? 0 },
    sx: width / frame.width,
    sy: height / frame.height,
  };
}

/** Where a point of the frame lies after scaling. */
export function mapPoint({ x, y }: Point, { sx, sy, trim }: Omit<ScaledFrame, "raster">): Point {
  return { x: x * sx - trim.x, y: y * sy - trim.y };
}

/** Lays frames into equal cells so that their anchors share one place. Also gives each frame's corner in its cell. */
export function compose(
  frames: readonly Raster[],
  anchors: readonly Point[],
  kind: CutSpec["anchor"],
): FrameSheet & { offsets: Point[] } {
  const most = (of: (frame: Raster, anchor: Point) => number) =>
    frames.reduce((max, frame, i) => Math.max(max, of(frame, anchors[i]!)), Number.NEGATIVE_INFINITY);
  const half = Math.ceil(most(({ width }, { x }) => Math.max(x, width - x)));
  let line: number; // the row that all anchors lie on
  let frameHeight: number;
  if (kind === "bottom") {
    line = Math.ceil(most((_, { y }) => y));
    frameHeight = line + Math.max(0, Math.ceil(most(({ height }, { y }) => height - y) - 0.000001));
  } else {
    line = Math.ceil(most(({ height }, { y }) => Math.max(y, height - y)));
    frameHeight = 2 * line;
  }
  const sheet = blank(2 * half * frames.length, frameHeight);
  const offsets = frames.map((frame, i) => {
    const offset = { x: Math.round(half - anchors[i]!.x), y: Math.round(line - anchors[i]!.y) };
    blit(sheet, frame, i * 2 * half + offset.x, offset.y);
    return offset;
  });
  return { sheet, frames: frames.length, frameWidth: 2 * half, frameHeight, offsets };
}

/** Copies what shows of a picture over another, in place. What lies outside is left out. */
function blit(target: Raster, source: Raster, x: number, y: number): void {
  for (let row = Math.max(0, -y); row < Math.min(source.height, target.height - y); row++) {
    for (let column = Math.max(0, -x); column < Math.min(source.width, target.width - x); column++) {
      const from = (row * source.width + column) * 4;
      if (source.data[from + 3] === 0) continue;
      const to = ((y + row) * target.width + x + column) * 4;
      for (let c = 0; c < 4; c++) target.data[to + c] = source.data[from + c]!;
    }
  }
}

/** Some frames of a sheet side by side, each named by its place in it. */
export function frameRow(sheet: Raster, frames: readonly number[], frameWidth: number, frameHeight: number): Raster {
  const row = blank(frames.length * frameWidth, frameHeight);
  for (const [index, frame] of frames.entries()) {
    paste(row, sheetFrame({ sheet, frameWidth, frameHeight }, frame), index * frameWidth, 0);
  }
  return row;
}

/** One picture of a sheet that may have several rows. */
export function sheetFrame({ sheet, frameWidth, frameHeight }: Omit<FrameSheet, "frames">, i: number): Raster {
  const columns = Math.max(1, Math.floor(sheet.width / frameWidth));
  const [x, y] = [(i % columns) * frameWidth, Math.floor(i / columns) * frameHeight];
  return crop(sheet, { x, y, w: frameWidth, h: frameHeight });
}

/** A sheet whose pictures have another size, at the same places. */
export function scaleSheet(
  sheet: Raster,
  { frames, frameWidth, frameHeight }: Omit<FrameSheet, "sheet">,
  { width, height, nearest }: { width: number; height: number; nearest: boolean },
): Raster {
  const columns = Math.max(1, Math.floor(sheet.width / frameWidth));
  const out = blank(columns * width, Math.ceil(frames / columns) * height);
  for (const [i, cell] of sheetCells({ sheet, frames, frameWidth, frameHeight }).entries()) {
    paste(out, scaleImage(cell, width, height, nearest), (i % columns) * width, Math.floor(i / columns) * height);
  }
  return out;
}

/** All pictures of a sheet. */
export function sheetCells(sheet: FrameSheet): Raster[] {
  return Array.from({ length: sheet.frames }, (_, i) => sheetFrame(sheet, i));
}
