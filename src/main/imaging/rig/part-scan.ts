import { luma, type Palette } from "../../../shared/pictures/colours.ts";
import { type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import { resize } from "../resize.ts";

/** Darker pixels are outlines, and no colour. */
export const INK_LUMA = 40;

/** The squared distance within which two colours are the same. */
const SAME = 60 ** 2;

/** What outlines that lie on outlines add to a part's score. */
const INK_WEIGHT = 0.35;

/** One for each pixel of a canvas. */
export type Flags = Uint8Array;

/** A picture that parts are laid on, at some scale. */
export type Canvas = { w: number; h: number; scale: number; opaque: Flags; ink: Flags; rgb: Uint8Array };

export function canvasOf(picture: Raster, scale: number): Canvas {
  const w = Math.max(1, Math.round(picture.width * scale));
  const h = Math.max(1, Math.round(picture.height * scale));
  const { data } = resize(picture, w, h);
  const canvas = { w, h, scale, opaque: new Uint8Array(w * h), ink: new Uint8Array(w * h), rgb: rgbOf(data) };
  for (let y = 0; y < h; y++) {
    for (let x = 0; x < w; x++) {
      const at = (y * w + x) * 4;
      if (data[at + 3]! < SOLID) continue;
      canvas.opaque[y * w + x] = 1;
      if (!isInk(data, at)) continue;
      // Outlines that miss each other by one pixel are the same.
      for (let row = Math.max(0, y - 1); row <= Math.min(h - 1, y + 1); row++) {
        canvas.ink.fill(1, row * w + Math.max(0, x - 1), row * w + Math.min(w, x + 2));
      }
    }
  }
  return canvas;
}

function rgbOf(data: Uint8Array): Uint8Array {
  const rgb = new Uint8Array((data.length / 4) * 3);
  for (let at = 0, to = 0; at < data.length; at += 4, to += 3) rgb.set(data.subarray(at, at + 3), to);
  return rgb;
}

function isInk(data: Uint8Array, at: number): boolean {
  return luma(data[at]!, data[at + 1]!, data[at + 2]!) < INK_LUMA;
}

/** A part in one size: how far its pixels are from that at its top left, on a canvas of one width. */
export type Shape = {
  w: number;
  h: number;
  colour: Int32Array;
  rgb: Uint8Array;
  ink: Int32Array;
  all: Int32Array;
};

export function shapeOf(image: Raster, w: number, h: number, canvasWidth: number): Shape {
  const { data } = resize(image, w, h);
  const [colour, ink, rgb]: [number[], number[], number[]] = [[], [], []];
  for (let pixel = 0, at = 0; at < data.length; pixel++, at += 4) {
    if (data[at + 3]! < SOLID) continue;
    const offset = Math.floor(pixel / w) * canvasWidth + (pixel % w);
    if (isInk(data, at)) {
      ink.push(offset);
    } else {
      colour.push(offset);
      rgb.push(data[at]!, data[at + 1]!, data[at + 2]!);
    }
  }
  const all = Int32Array.from([...colour, ...ink]);
  return {
    w,
    h,
    colour: all.subarray(0, colour.length),
    ink: all.subarray(colour.length),
    all,
    rgb: Uint8Array.from(rgb),
  };
}

/** Marks what has a part's colours, and may be the part. */
export function targetOf({ opaque, rgb }: Canvas, palette: Palette, hidden: Flags): Flags {
  return opaque.map((isOpaque, pixel) => {
    const at = pixel * 3;
    const [red, green, blue] = [rgb[at]!, rgb[at + 1]!, rgb[at + 2]!];
    if (isOpaque === 0 || hidden[pixel] === 1 || luma(red, green, blue) < INK_LUMA) return 0;
    const isOwn = palette.some(([r, g, b]) => (red - r) ** 2 + (green - g) ** 2 + (blue - b) ** 2 <= SAME);
    return isOwn ? 1 : 0;
  });
}

/** A place for a part, and how well it fits there: up to 1 for its colours, and a little for its outlines. */
export type Found = { x: number; y: number; w: number; h: number; score: number };

type Scene = { canvas: Canvas; target: Flags; hidden: Flags; shape: Shape };

/** From one pixel to another, both included, as far as the canvas goes. */
type Range = { x: readonly [number, number]; y: readonly [number, number] };

/** Lays a shape on every place of a range, and keeps the best ones in the list, the best first. */
export function scan({ canvas, target, hidden, shape }: Scene, range: Range, best: Found[], keep: number): void {
  const { colour, ink, rgb, w, h } = shape;
  if (colour.length + ink.length === 0) return;
  const wanted = target.reduce((sum, flag) => sum + flag, 0);
  if (wanted === 0) return;
  const [firstX, lastX] = [Math.max(0, range.x[0]), Math.min(canvas.w - w, range.x[1])];
  const [firstY, lastY] = [Math.max(0, range.y[0]), Math.min(canvas.h - h, range.y[1])];
  for (let y = firstY; y <= lastY; y++) {
    for (let x = firstX; x <= lastX; x++) {
      const corner = y * canvas.w + x;
      let [covered, shared] = [0, 0];
      for (let i = 0, c = 0; i < colour.length; i++, c += 3) {
        const pixel = corner + colour[i]!;
        if (hidden[pixel] === 1) {
          covered++;
        } else if (target[pixel] === 1) {
          const at = pixel * 3;
          const [r, g, b] = [
            canvas.rgb[at]! - rgb[c]!,
            canvas.rgb[at + 1]! - rgb[c + 1]!,
            canvas.rgb[at + 2]! - rgb[c + 2]!,
          ];
          if (r * r + g * g + b * b <= SAME) shared++;
        }
      }
      let [seen, met] = [0, 0];
      for (let i = 0; i < ink.length; i++) {
        const pixel = corner + ink[i]!;
        if (hidden[pixel] === 1) continue;
        seen++;
        met += canvas.ink[pixel]!;
      }
      const either = colour.length - covered + wanted - shared;
      const score = (either === 0 ? 0 : shared / either) + (seen === 0 ? 0 : (INK_WEIGHT * met) / seen);
      if (best.length < keep || score > best.at(-1)!.score) offer({ x, y, w, h, score }, best, keep);
    }
  }
}

/** Of places that are nearly the same only the better one stays. */
function offer(found: Found, best: Found[], keep: number): void {
  const twin = best.findIndex(
    ({ x, y, h }) =>
      Math.abs(x - found.x) <= 2 && Math.abs(y - found.y) <= 2 && Math.abs(h - found.h) <= Math.max(1, 0.08 * found.h),
  );
  if (twin >= 0) {
    if (best[twin]!.score >= found.score) return;
    best.splice(twin, 1);
  }
  const after = best.findIndex(({ score }) => score < found.score);
  best.splice(after < 0 ? best.length : after, 0, found);
  best.length = Math.min(best.length, keep);
}
