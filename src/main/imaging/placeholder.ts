import { clamp } from "../../shared/numbers.ts";
import { hexRgb, type Rgb } from "../../shared/pictures/colours.ts";
import { blank, type Raster } from "../../shared/pictures/raster.ts";
import { encodePng } from "./files.ts";

export type Shape = "circle" | "square" | "triangle" | "diamond" | "hexagon" | "star" | "heart" | "capsule";

type SpriteSpec = { shape: Shape; color: string; eyes?: boolean };

const INK: Rgb = [20, 18, 30];
const WHITE: Rgb = [255, 255, 255];
const ROOT3 = Math.sqrt(3);

/** Lays a colour over a pixel, in place; where the picture is clear, it stays as clear as the colour. */
function blend({ width, data }: Raster, x: number, y: number, colour: Rgb, alpha: number): void {
  if (alpha <= 0) return;
  const at = (y * width + x) * 4;
  const below = (data[at + 3]! / 255) * (1 - alpha);
  const whole = alpha + below;
  for (let c = 0; c < 3; c++) data[at + c] = Math.round((colour[c]! * alpha + data[at + c]! * below) / whole);
  data[at + 3] = Math.round(whole * 255);
}

function mix(from: Rgb, to: Rgb, share: number): Rgb {
  return from.map((channel, c) => channel + (to[c]! - channel) * share) as unknown as Rgb;
}

/** How far a point lies from a shape's outline, below 0 inside. The shape's middle is at 0, its size R, and y points up. */
export function shapeDistance(shape: Shape, x: number, y: number, R: number): number {
  const ax = Math.abs(x);
  switch (shape) {
    case "circle":
      return Math.hypot(x, y) - R;
    case "square": {
      const corner = 0.28 * R;
      const [dx, dy] = [ax - 0.86 * R + corner, Math.abs(y) - 0.86 * R + corner];
      return Math.hypot(Math.max(dx, 0), Math.max(dy, 0)) + Math.min(Math.max(dx, dy), 0) - corner;
    }
    case "triangle": {
      const half = 0.95 * R;
      let [px, py] = [ax - half, y + 0.2887 * half + half / ROOT3];
      if (px + ROOT3 * py > 0) [px, py] = [(px - ROOT3 * py) / 2, (-ROOT3 * px - py) / 2];
      px -= clamp(px, -2 * half, 0);
      return -Math.hypot(px, py) * Math.sign(py);
    }
    case "diamond": {
      const [w, h, ay] = [0.72 * R, R, Math.abs(y)];
      const along = clamp(((w - 2 * ax) * w - (h - 2 * ay) * h) / (w * w + h * h), -1, 1);
      const distance = Math.hypot(ax - 0.5 * w * (1 - along), ay - 0.5 * h * (1 + along));
      return distance * Math.sign(ax * h + ay * w - w * h);
    }
    case "hexagon": {
      const [apothem, ay] = [(ROOT3 / 2) * R, Math.abs(y)];
      const fold = 2 * Math.min((-ROOT3 / 2) * ax + 0.5 * ay, 0);
      const [px, py] = [ax + fold * (ROOT3 / 2), ay - fold * 0.5 - apothem];
      return Math.hypot(px - clamp(px, -apothem / ROOT3, apothem / ROOT3), py) * Math.sign(py);
    }
    case "star": {
      const [c, s] = [Math.cos(Math.PI / 5), Math.sin(Math.PI / 5)];
      let [px, py] = [ax, y];
      for (const kx of [c, -c]) {
        const fold = 2 * Math.max(kx * px - s * py, 0);
        px -= fold * kx;
        py += fold * s;
      }
      px = Math.abs(px);
      py -= R;
      const [bx, by] = [0.5 * s, 0.5 * c - 1]; // from a point of the star to the notch beside it
      const along = clamp((px * bx + py * by) / (bx * bx + by * by), 0, R);
      return Math.hypot(px - bx * along, py - by * along) * Math.sign(py * bx - px * by);
    }
    case "heart": {
      const scale = (1.8 * R) / 1.104;
      const [px, py] = [ax / scale, (y + 0.9 * R) / scale];
      if (px + py > 1) return (Math.hypot(px - 0.25, py - 0.75) - Math.SQRT2 / 4) * scale;
      const fold = 0.5 * Math.max(px + py, 0);
      return Math.min(Math.hypot(px, py - 1), Math.hypot(px - fold, py - fold)) * Math.sign(px - py) * scale;
    }
    case "capsule": {
      const radius = 0.62 * R;
      return Math.hypot(x, y - clamp(y, radius - R, R - radius)) - radius;
    }
  }
}

type Pen = {
  /** How much of a pixel lies inside, from its distance to the outline. */
  cover(distance: number): number;
  isPixelArt: boolean;
  /** The outline's width. */
  outline: number;
  ink: Rgb;
};

/** A game's icon is a square of so many pixels. */
export const ICON_SIDE = 128;

let icon: Promise<Uint8Array> | undefined;

/** The icon of a game that has no picture to show yet. */
export function placeholderIcon(): Promise<Uint8Array> {
  icon ??= drawSprite({ shape: "hexagon", color: "#f5a524" }, ICON_SIDE);
  return icon;
}

/** A simple lit shape as a square PNG, for what has no picture yet. */
export async function drawSprite(
  { shape, color, eyes }: SpriteSpec,
  px: number,
  isPixelArt = false,
): Promise<Uint8Array> {
  const n = Math.max(4, Math.round(px));
  const canvas = blank(n, n);
  const R = n / 2 - (isPixelArt ? 0.5 : 1);
  const base = hexRgb(color);
  const pen: Pen = {
    cover: isPixelArt ? (distance) => (distance < 0 ? 1 : 0) : (distance) => clamp(0.5 - distance, 0, 1),
    isPixelArt,
    outline: isPixelArt ? 1 : Math.max(1.2, n / 18),
    ink: mix(mix([0, 0, 0], base, 0.28), INK, 0.5),
  };
  for (let j = 0; j < n; j++) {
    for (let i = 0; i < n; i++) {
      const [x, y] = [i + 0.5 - n / 2, n / 2 - (j + 0.5)];
      const distance = shapeDistance(shape, x, y, R);
      const cover = pen.cover(distance);
      if (cover === 0) continue;
      blend(
        canvas,
        i,
        j,
        mix(pen.ink, litColour(base, x / R, y / R, isPixelArt), pen.cover(distance + pen.outline)),
        cover,
      );
    }
  }
  if (eyes) drawEyes(canvas, R, pen);
  return encodePng(canvas);
}

/** The base colour under light from above, with a glint at the upper left. The place is in shares of the shape's size. */
function litColour(base: Rgb, x: number, y: number, isPixelArt: boolean): Rgb {
  const height = clamp(y * 0.5 + 0.5, 0, 1);
  const banded = height > 0.66 ? 1.12 : height > 0.3 ? 1 : 0.82;
  const light = isPixelArt ? banded : 0.8 + 0.32 * height;
  const fill = base.map((channel) => clamp(channel * light, 0, 255)) as unknown as Rgb;
  const glint = clamp(1 - Math.hypot((x + 0.35) / 0.3, (y - 0.42) / 0.17), 0, 1);
  if (isPixelArt) return glint > 0.3 ? mix(fill, WHITE, 0.45) : fill;
  return glint > 0 ? mix(fill, WHITE, 0.45 * glint ** 0.7) : fill;
}

/** Two eyes that look right and a little down. */
function drawEyes(canvas: Raster, R: number, { cover, isPixelArt, outline, ink }: Pen): void {
  const n = canvas.width;
  const radius = Math.max(isPixelArt ? 1.5 : 1.6, 0.2 * R);
  const pupil = 0.55 * radius;
  const ring = isPixelArt ? 1 : 0.6 * outline;
  const eyeY = 0.12 * R;
  for (const eyeX of [-0.2 * R, 0.4 * R]) {
    const [pupilX, pupilY] = [eyeX + 0.35 * radius, eyeY - 0.1 * radius];
    for (let j = 0; j < n; j++) {
      for (let i = 0; i < n; i++) {
        const [x, y] = [i + 0.5 - n / 2, n / 2 - (j + 0.5)];
        const distance = Math.hypot(x - eyeX, y - eyeY) - radius;
        if (distance > 1) continue;
        blend(canvas, i, j, mix(ink, WHITE, cover(distance + ring)), cover(distance));
        blend(canvas, i, j, INK, cover(Math.hypot(x - pupilX, y - pupilY) - pupil));
        if (isPixelArt) continue;
        const glint = Math.hypot(x - pupilX + 0.35 * pupil, y - pupilY - 0.35 * pupil) - 0.32 * pupil;
        blend(canvas, i, j, WHITE, 0.9 * cover(glint));
      }
    }
  }
}
