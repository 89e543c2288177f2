import type { Rig } from "../../../shared/design/records/rig.ts";
import type { Palette } from "../../../shared/pictures/colours.ts";
import { type Box, blank, type Point, type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import { resolveAnim } from "../../../shared/rig/channels.ts";
import { apply, partCorners } from "../../../shared/rig/limbs.ts";
import { pixelParts } from "../../../shared/rig/pixels/parts.ts";
import { drawPixelPose } from "../../../shared/rig/pixels/pose.ts";
import { type MotionParams, type PartState, rigHeight, sampleRig } from "../../../shared/rig/pose.ts";
import { drawPose, fittedPictures, type PartPictures } from "./draw-pose.ts";

/** One moment of an animation, as a share of its length. */
export type PoseCell = { anim: string; at: number; params?: MotionParams };

/** The moments by which a rig is judged. Whoever runs or walks leans into it. */
const MOMENTS: readonly (readonly [anim: string, at: readonly number[], vx?: number])[] = [
  ["idle", [0, 0.5]],
  ["run", [0, 0.25, 0.5, 0.75], 200],
  ["walk", [0, 0.25, 0.5, 0.75], 100],
  ["jump", [0.5]],
  ["fall", [0.5]],
  ["attack", [0, 0.25, 0.45, 0.8]],
  ["hurt", [0.1]],
  ["death", [1]],
];

/** Each animation that the rig has for these, once. */
export function defaultPoseCells(rig: Pick<Rig, "anims">): PoseCell[] {
  const seen = new Set<string>();
  return MOMENTS.flatMap(([wanted, moments, vx]) => {
    const anim = resolveAnim(rig, wanted)?.name;
    if (anim === undefined || seen.has(anim)) return [];
    seen.add(anim);
    return moments.map((at) => ({ anim, at, ...(vx !== undefined && { params: { vx, facing: 1 } }) }));
  });
}

/** How far a pose reaches to the left and right of the feet, in game px. */
function poseSpan(rig: Pick<Rig, "parts" | "plan">, states: readonly PartState[]): [number, number] {
  const xs = states
    .filter(({ show }) => show)
    .flatMap(({ m, index }) => partCorners(rig, rig.parts[index]!).map(([x, y]) => apply(m, x, y)[0]));
  return xs.length === 0 ? [0, 0] : [Math.min(...xs), Math.max(...xs)];
}

type SheetOptions = {
  cell?: number;
  cols?: number;
  background?: readonly [number, number, number, number];
  /** For pixel art. */
  palette?: Palette;
};

const GROUND_LINE = [40, 44, 56, 255];

/** What stays free at a cell's sides. */
const MARGIN = 6;

/** Poses of a rig side by side, each on its ground. */
export function renderPoseSheet(
  rig: Rig,
  pictures: PartPictures,
  cells: readonly PoseCell[] = defaultPoseCells(rig),
  { cell = 160, cols = 6, background = [78, 86, 104, 255], palette }: SheetOptions = {},
): Raster {
  const columns = Math.max(1, Math.min(cols, cells.length));
  const sheet = blank(columns * cell, Math.max(1, Math.ceil(cells.length / columns)) * cell);
  for (let at = 0; at < sheet.data.length; at += 4) sheet.data.set(background, at);
  const tallest = Math.max(8, 1.15 * rigHeight(rig)); // a jump reaches higher than the figure at rest
  const fitting = (0.72 * cell) / tallest;
  const scale = palette ? Math.max(1, Math.floor(fitting)) : fitting; // pixels stay square
  const pixels = palette && pixelParts(rig, pictures, palette);
  const fitted = fittedPictures(rig, pictures, scale);
  cells.forEach(({ anim, at, params }, i) => {
    const states = sampleRig(rig, anim, at * (resolveAnim(rig, anim)?.length ?? 1), params);
    const area = { x: (i % columns) * cell, y: Math.floor(i / columns) * cell, w: cell, h: cell };
    const feet = feetIn(area, poseSpan(rig, states), scale);
    const line = Math.round(feet.y) * sheet.width;
    for (let x = area.x + 8; x < area.x + cell - 8; x++) sheet.data.set(GROUND_LINE, (line + x) * 4);
    if (pixels) drawPixelCell(sheet, rig, states, pixels, scale, area, feet);
    else drawPose(sheet, rig, states, fitted, { scale, originX: feet.x, originY: feet.y, clip: area });
  });
  return sheet;
}

/** A pose in pixel art, every pixel as a square. */
function drawPixelCell(
  sheet: Raster,
  rig: Rig,
  states: PartState[],
  parts: ReturnType<typeof pixelParts>,
  scale: number,
  { x: left, y: top, w }: Box,
  feet: Point,
): void {
  const span = Math.ceil(w / scale);
  const pose = blank(span, span);
  drawPixelPose(pose, rig, states, parts, { x: (feet.x - left) / scale, y: (feet.y - top) / scale });
  for (let y = 0; y < w; y++) {
    for (let x = 0; x < w; x++) {
      const at = (Math.floor(y / scale) * span + Math.floor(x / scale)) * 4;
      if (pose.data[at + 3]! < SOLID) continue;
      sheet.data.set(pose.data.subarray(at, at + 4), ((top + y) * sheet.width + left + x) * 4);
    }
  }
}

/** Where a pose's feet stand so that it fits between the cell's sides. A wider one is cut off at both. */
function feetIn({ x, y, w, h }: Box, [left, right]: readonly [number, number], scale: number): Point {
  let middle = x + w / 2;
  if ((right - left) * scale > w - 2 * MARGIN) middle -= ((left + right) / 2) * scale;
  else if (middle + right * scale > x + w - MARGIN) middle = x + w - MARGIN - right * scale;
  else if (middle + left * scale < x + MARGIN) middle = x + MARGIN - left * scale;
  return { x: middle, y: y + 0.86 * h };
}
