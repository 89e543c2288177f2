/** Draws posed rigs on canvases: each part's picture at its place, or as the pixel art that the game shows. */
import type { Rig } from "../../shared/design/records/rig.ts";
import type { RigPart } from "../../shared/design/records/rig-part.ts";
import { blank } from "../../shared/pictures/raster.ts";
import {
  type Affine,
  apply,
  bendMesh,
  bentPoints,
  limbOf,
  type Pair,
  partCorners,
  partWidth,
} from "../../shared/rig/limbs.ts";
import type { PixelPart } from "../../shared/rig/pixels/parts.ts";
import { drawPixelPose, scaledStates } from "../../shared/rig/pixels/pose.ts";
import type { PartState } from "../../shared/rig/pose.ts";

/** The side of an editor's canvas, in logical pixels: on the screen it is drawn `k` times as fine. */
export const SIZE = 280;

/** On canvases, which know no tokens: the ground behind a rig, the line that it stands on, and what is selected. */
export const COLOURS = {
  back: "#454d5e",
  ground: "#2a2f3a",
  selected: "#f5a524",
  undrawn: "rgba(190, 200, 220, 0.45)",
} as const;

export type PartPictures = ReadonlyMap<string, HTMLImageElement>;

/** What drawing a rig as pixel art needs: the rig as large as it is in the game, and its parts at that size. */
export type PixelRig = {
  rig: Rig;
  /** Game px for each px of the rig. */
  g: number;
  parts: ReadonlyMap<string, PixelPart>;
};

/** Where a rig stands on a canvas: canvas px for each px of the rig, and the place of its feet. */
export type View = { scale: number; ox: number; oy: number };

export const pictureOf = (pictures: PartPictures, { of, name }: RigPart) => pictures.get(of ?? name);

/** What carries one triangle onto another; nothing for one that has no area. */
function triangleAffine(from: readonly Pair[], to: readonly Pair[]): Affine | null {
  const [[p0, q0], [p1, q1], [p2, q2]] = from as [Pair, Pair, Pair];
  const [[x0, y0], [x1, y1], [x2, y2]] = to as [Pair, Pair, Pair];
  const [dp1, dq1, dp2, dq2] = [p1 - p0, q1 - q0, p2 - p0, q2 - q0];
  const det = dp1 * dq2 - dp2 * dq1;
  if (Math.abs(det) < 1e-9) return null;
  const a = ((x1 - x0) * dq2 - (x2 - x0) * dq1) / det;
  const c = ((x2 - x0) * dp1 - (x1 - x0) * dp2) / det;
  const b = ((y1 - y0) * dq2 - (y2 - y0) * dq1) / det;
  const d = ((y2 - y0) * dp1 - (y1 - y0) * dp2) / det;
  return [a, b, c, d, x0 - a * p0 - c * q0, y0 - b * p0 - d * q0];
}

/** Each side of a triangle that much further out, so that neighbours overlap and no line shows between them. */
function grown(corners: readonly Pair[], distance: number): Pair[] {
  const [[ax, ay], [bx, by], [cx, cy]] = corners as [Pair, Pair, Pair];
  const out = distance * Math.sign((bx - ax) * (cy - ay) - (cx - ax) * (by - ay));
  return corners.flatMap(([x, y], i): Pair[] => {
    const [nextX, nextY] = corners[(i + 1) % corners.length] as Pair;
    const [dx, dy] = [nextX - x, nextY - y];
    const far = out / (Math.hypot(dx, dy) || 1);
    return [
      [x + dy * far, y - dx * far],
      [nextX + dy * far, nextY - dx * far],
    ];
  });
}

/** Draws one part. `toCanvas` carries the part's own space to the canvas. */
export function drawPart(
  pen: CanvasRenderingContext2D,
  rig: Rig,
  part: RigPart,
  { bend, foot }: Pick<PartState, "bend" | "foot">,
  picture: HTMLImageElement | undefined,
  toCanvas: Affine,
): void {
  const limb = limbOf(rig, part);
  if (picture && limb && (Math.abs(bend) > 0.01 || Math.abs(foot) > 0.01)) {
    const mesh = bendMesh(rig, part, limb, 2, 16);
    const points = bentPoints(mesh, limb, bend, foot).map(([x, y]) => apply(toCanvas, x, y));
    const { naturalWidth: width, naturalHeight: height } = picture;
    const paint = (placed: Affine) => {
      pen.save();
      pen.clip();
      pen.setTransform(...(placed as [number, number, number, number, number, number]));
      pen.drawImage(picture, 0, 0);
      pen.restore();
    };
    pen.save();
    pen.resetTransform();
    // Most of a limb is stiff. What moves alike is painted at once: a canvas takes as long for a triangle as for a limb.
    let open: Affine | undefined;
    for (const triangle of mesh.triangles) {
      const to = triangle.map((corner) => points[corner] as Pair);
      const from = triangle.map((corner): Pair => {
        const [u, v] = mesh.uv[corner] as Pair;
        return [u * width, v * height];
      });
      const placed = triangleAffine(from, to);
      if (!placed) continue;
      if (!open?.every((value, i) => Math.abs(value - (placed[i] ?? 0)) < 1e-6)) {
        if (open) paint(open);
        open = placed;
        pen.beginPath();
      }
      const [first, ...others] = grown(to, 0.6) as [Pair, ...Pair[]];
      pen.moveTo(...first);
      for (const corner of others) pen.lineTo(...corner);
    }
    if (open) paint(open);
    pen.restore();
    return;
  }
  const [width, height] = [partWidth(rig, part), part.height];
  const [left, top] = [-part.pivot.x * width, -part.pivot.y * height];
  pen.save();
  pen.setTransform(...(toCanvas as [number, number, number, number, number, number]));
  if (!picture) {
    pen.fillStyle = COLOURS.undrawn;
    pen.fillRect(left, top, width, height);
  } else {
    if (part.flip) pen.transform(-1, 0, 0, 1, 2 * left + width, 0);
    pen.drawImage(picture, left, top, width, height);
  }
  pen.restore();
}

/** From a part's own space to the canvas, for a rig that faces right (1) or left (-1). */
export function placed(m: Affine, { scale, ox, oy }: View, facing = 1, k = 1): Affine {
  const [across, down] = [scale * facing * k, scale * k];
  return [m[0] * across, m[1] * down, m[2] * across, m[3] * down, m[4] * across + ox * k, m[5] * down + oy * k];
}

/** Clears an editor's canvas, and draws what a rig stands on. */
export function drawGround(pen: CanvasRenderingContext2D, size: number, y: number, k: number): void {
  pen.setTransform(k, 0, 0, k, 0, 0);
  pen.fillStyle = COLOURS.back;
  pen.fillRect(0, 0, size, size);
  pen.fillStyle = COLOURS.ground;
  pen.fillRect(0, y, size, 2);
}

/** How bright a colour is, from 0 to 1. */
function tintLuminance(colour: string): number {
  const [r = 0, g = 0, b = 0] = [1, 3, 5].map((at) => Number.parseInt(colour.slice(at, at + 2), 16) / 255);
  return 0.299 * r + 0.587 * g + 0.114 * b;
}

export type RigDrawOptions = View & {
  facing?: 1 | -1;
  selected?: string | undefined;
  k?: number;
  pixel?: PixelRig | null;
};

/** A whole pose on an editor's canvas, with the selected part outlined. */
export function drawRig(
  pen: CanvasRenderingContext2D,
  rig: Rig,
  states: readonly PartState[],
  pictures: PartPictures,
  { facing = 1, selected, k = 1, pixel, ...view }: RigDrawOptions,
): void {
  drawGround(pen, SIZE, view.oy, k);
  if (pixel) {
    const t = Math.max(1, Math.round((view.scale / pixel.g) * k));
    drawPixelRig(pen, pixel, states, { t, fx: (view.ox * k) / t, fy: (view.oy * k) / t, facing, size: SIZE * k });
  }
  for (const state of states) {
    const part = rig.parts[state.index];
    if (!part || !state.show) continue;
    const toCanvas = placed(state.m, view, facing, k);
    if (!pixel) {
      const picture = pictureOf(pictures, part);
      const brightness = picture && part.tint ? tintLuminance(part.tint) : 1;
      if (brightness < 0.98) pen.filter = `brightness(${brightness.toFixed(2)})`;
      drawPart(pen, rig, part, state, picture, toCanvas);
      pen.filter = "none";
    }
    if (state.name === selected) markPart(pen, rig, part, toCanvas, 2 / view.scale, 3 / view.scale);
  }
  pen.resetTransform();
}

export function markPart(
  pen: CanvasRenderingContext2D,
  rig: Rig,
  part: RigPart,
  toCanvas: Affine,
  line: number,
  dot: number,
): void {
  pen.save();
  pen.setTransform(...(toCanvas as [number, number, number, number, number, number]));
  pen.strokeStyle = COLOURS.selected;
  pen.lineWidth = line;
  const [[x0, y0], , [x1, y1]] = partCorners(rig, part);
  pen.strokeRect(x0, y0, x1 - x0, y1 - y0);
  if (dot > 0) {
    pen.fillStyle = COLOURS.selected;
    pen.beginPath();
    pen.arc(0, 0, dot, 0, 2 * Math.PI);
    pen.fill();
  }
  pen.restore();
}

/** The same view on whole pixels: each pixel of the game covers as many of the screen's, and the feet stand on one. */
export function pixelView({ scale, ox, oy }: View, k: number, g: number): View {
  const t = Math.max(1, Math.floor((scale / g) * k));
  const onPixel = (place: number) => (Math.round((place * k) / t) * t) / k;
  return { scale: (t * g) / k, ox: onPixel(ox), oy: onPixel(oy) };
}

type PixelDrawOptions = {
  /** Canvas px for each pixel of the game. */
  t: number;
  /** The feet, in pixels of the game from the canvas's top left. */
  fx: number;
  fy: number;
  facing?: 1 | -1;
  /** The canvas's side. */
  size: number;
};

export function drawPixelRig(
  pen: CanvasRenderingContext2D,
  { rig, g, parts }: PixelRig,
  states: readonly PartState[],
  { t, fx, fy, facing = 1, size }: PixelDrawOptions,
): void {
  const side = Math.ceil(size / t);
  const raster = blank(side, side);
  drawPixelPose(raster, rig, scaledStates(states, g), parts, { x: fx, y: fy });
  const small = new OffscreenCanvas(side, side);
  small.getContext("2d")?.putImageData(new ImageData(new Uint8ClampedArray(raster.data), side, side), 0, 0);
  pen.save();
  pen.setTransform(facing, 0, 0, 1, facing === 1 ? 0 : 2 * Math.round(fx) * t, 0);
  pen.imageSmoothingEnabled = false;
  pen.drawImage(small, 0, 0, side * t, side * t);
  pen.restore();
}
