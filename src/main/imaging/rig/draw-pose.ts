import type { Rig } from "../../../shared/design/records/rig.ts";
import type { RigPart } from "../../../shared/design/records/rig-part.ts";
import { hexRgb } from "../../../shared/pictures/colours.ts";
import type { Box, Raster } from "../../../shared/pictures/raster.ts";
import {
  type Affine,
  apply,
  bendMesh,
  bentPoints,
  limbOf,
  mul,
  type Pair,
  partCorners,
  partWidth,
} from "../../../shared/rig/limbs.ts";
import type { PartState } from "../../../shared/rig/pose.ts";
import { resize } from "../resize.ts";

/** The pictures of a rig's parts, by the name of the part that each was drawn for. */
export type PartPictures = ReadonlyMap<string, Raster>;

type DrawOptions = {
  /** Pixels per game pixel. */
  scale: number;
  /** Where the feet stand. */
  originX: number;
  originY: number;
  /** Negative for a rig that faces left. */
  facing?: number;
  /** Nothing is drawn outside. */
  clip?: Box;
};

/** A part without a picture. */
const PLACEHOLDER = { colour: [180, 190, 210], alpha: 110 } as const;

/** Smaller turns aren't worth a mesh. */
const LEAST_BEND = 0.01;

export function isBent({ bend, foot }: PartState): boolean {
  return Math.abs(bend) > LEAST_BEND || Math.abs(foot) > LEAST_BEND;
}

/**
 * The parts' pictures no larger than they are drawn. What is much larger would be drawn with jagged outlines, and lines that
 * flicker as a limb turns.
 */
export function fittedPictures(rig: Pick<Rig, "parts" | "plan">, pictures: PartPictures, scale: number): PartPictures {
  return new Map(
    [...pictures].map(([name, picture]) => {
      const users = rig.parts.filter((part) => (part.of ?? part.name) === name);
      const width = Math.round(Math.max(1, ...users.map((part) => partWidth(rig, part) * scale)));
      const height = Math.round(Math.max(1, ...users.map((part) => part.height * scale)));
      const isLarger = users.length > 0 && (picture.width > width || picture.height > height);
      if (!isLarger) return [name, picture];
      return [name, resize(picture, Math.min(width, picture.width), Math.min(height, picture.height))];
    }),
  );
}

/** Draws a posed rig into a picture, with soft edges. */
export function drawPose(
  target: Raster,
  rig: Pick<Rig, "parts" | "plan">,
  states: readonly PartState[],
  pictures: PartPictures,
  { scale, originX, originY, facing = 1, clip }: DrawOptions,
): void {
  const view: Affine = [facing < 0 ? -scale : scale, 0, 0, scale, originX, originY];
  for (const state of states) {
    const part = rig.parts[state.index];
    if (!state.show || !part) continue;
    const brush: Brush = { target, clip, picture: pictures.get(part.of ?? part.name), tint: tintOf(part) };
    const place = mul(view, state.m);
    const limb = isBent(state) ? limbOf(rig, part) : undefined;
    if (limb) {
      const mesh = bendMesh(rig, part, limb);
      const points = bentPoints(mesh, limb, state.bend, state.foot).map(([x, y]) => apply(place, x, y));
      drawBent(brush, points, mesh);
    } else {
      drawStraight(brush, place, partCorners(rig, part), part.flip === true);
    }
  }
}

type Brush = { target: Raster; clip: Box | undefined; picture: Raster | undefined; tint: readonly number[] };

function tintOf({ tint }: RigPart): readonly number[] {
  return tint === undefined ? [1, 1, 1] : hexRgb(tint).map((channel) => channel / 255);
}

/** The pixels that points lie among, as far as they may be drawn on: both ends included. */
function areaOf(points: readonly Pair[], { target, clip }: Brush) {
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)];
  const { x, y, w, h } = clip ?? { x: 0, y: 0, w: target.width, h: target.height };
  return {
    left: Math.max(0, x, Math.floor(Math.min(...xs))),
    right: Math.min(target.width, x + w, Math.ceil(Math.max(...xs)) + 1) - 1,
    top: Math.max(0, y, Math.floor(Math.min(...ys))),
    bottom: Math.min(target.height, y + h, Math.ceil(Math.max(...ys)) + 1) - 1,
  };
}

function drawStraight(brush: Brush, place: Affine, corners: readonly Pair[], isMirrored: boolean): void {
  const { picture } = brush;
  const [[x0, y0], , [x1, y1]] = corners as [Pair, Pair, Pair];
  const { left, right, top, bottom } = areaOf(
    corners.map(([x, y]) => apply(place, x, y)),
    brush,
  );
  const back = inverse(place);
  // The last pixels fade out over half of one more.
  const [softX, softY] = picture ? [0.5 / picture.width, 0.5 / picture.height] : [0, 0];
  for (let y = top; y <= bottom; y++) {
    for (let x = left; x <= right; x++) {
      const [px, py] = apply(back, x + 0.5, y + 0.5);
      const [u, v] = [(px - x0) / (x1 - x0), (py - y0) / (y1 - y0)];
      if (u >= -softX && u < 1 + softX && v >= -softY && v < 1 + softY) paint(brush, x, y, isMirrored ? 1 - u : u, v);
    }
  }
}

/** Where a bent limb folds over itself, what comes first in the mesh stays on top. */
function drawBent(brush: Brush, points: readonly Pair[], { uv, triangles }: ReturnType<typeof bendMesh>): void {
  const whole = areaOf(points, brush);
  const width = whole.right - whole.left + 1;
  if (width <= 0 || whole.bottom < whole.top) return;
  const isDrawn = new Uint8Array(width * (whole.bottom - whole.top + 1));
  for (const corners of triangles) {
    const [a, b, c] = corners.map((corner) => points[corner]!) as [Pair, Pair, Pair];
    const [textureA, textureB, textureC] = corners.map((corner) => uv[corner]!) as [Pair, Pair, Pair];
    const area = (b[0] - a[0]) * (c[1] - a[1]) - (c[0] - a[0]) * (b[1] - a[1]);
    if (Math.abs(area) < 1e-9) continue;
    const { left, right, top, bottom } = areaOf([a, b, c], brush);
    for (let y = top; y <= bottom; y++) {
      for (let x = left; x <= right; x++) {
        const [px, py] = [x + 0.5, y + 0.5];
        const shareB = ((c[0] - px) * (a[1] - py) - (a[0] - px) * (c[1] - py)) / area;
        const shareC = ((a[0] - px) * (b[1] - py) - (b[0] - px) * (a[1] - py)) / area;
        const shareA = 1 - shareB - shareC;
        if (shareA < -1e-6 || shareB < -1e-6 || shareC < -1e-6) continue;
        const at = (y - whole.top) * width + x - whole.left;
        if (isDrawn[at] === 1) continue;
        const u = shareA * textureA[0] + shareB * textureB[0] + shareC * textureC[0];
        const v = shareA * textureA[1] + shareB * textureB[1] + shareC * textureC[1];
        // What is clear there hides nothing of what comes later.
        if (paint(brush, x, y, u, v) >= 0.5) isDrawn[at] = 1;
      }
    }
  }
}

/** One pixel of a part, from a place in its picture, over what is there. Gives how much it covers. */
function paint({ target, picture, tint }: Brush, x: number, y: number, u: number, v: number): number {
  if (picture) {
    sampleAt(picture, u * picture.width - 0.5, v * picture.height - 0.5);
  } else {
    sample.set(PLACEHOLDER.colour);
    sample[3] = PLACEHOLDER.alpha;
  }
  const alpha = sample[3]! / 255;
  if (alpha <= 0) return 0;
  const { data } = target;
  const at = (y * target.width + x) * 4;
  const under = (data[at + 3]! / 255) * (1 - alpha);
  for (let c = 0; c < 3; c++) {
    data[at + c] = Math.round((sample[c]! * tint[c]! * alpha + data[at + c]! * under) / (alpha + under));
  }
  data[at + 3] = Math.round((alpha + under) * 255);
  return alpha;
}

/** The colour last read from a picture: kept from one pixel to the next, since there are many thousands. */
const sample = new Float64Array(4);

/**
 * Blends the four pixels around a place. What is clear adds no colour, and outside the picture all is clear: parts are cut
 * close, and a turned one would have steps where it ends.
 */
function sampleAt({ width, height, data }: Raster, x: number, y: number): void {
  const [left, top] = [Math.floor(x), Math.floor(y)];
  const [across, down] = [x - left, y - top];
  sample.fill(0);
  for (let k = 0; k < 4; k++) {
    const [dx, dy] = [k & 1, k >> 1];
    if (left + dx < 0 || left + dx >= width || top + dy < 0 || top + dy >= height) continue;
    const at = ((top + dy) * width + left + dx) * 4;
    const weight = data[at + 3]! * (dx === 1 ? across : 1 - across) * (dy === 1 ? down : 1 - down);
    for (let c = 0; c < 3; c++) sample[c]! += data[at + c]! * weight;
    sample[3]! += weight;
  }
  for (let c = 0; sample[3] !== 0 && c < 3; c++) sample[c]! /= sample[3]!;
}

/** A part that is squeezed to nothing has no way back, but must not end the drawing either. */
function inverse([a, b, c, d, e, f]: Affine): Affine {
  const area = a * d - c * b;
  const size = Math.abs(area) < 1e-12 ? 1e-12 : area;
  const [ia, ib, ic, id] = [d / size, -b / size, -c / size, a / size];
  return [ia, ib, ic, id, -(ia * e + ic * f), -(ib * e + id * f)];
}
