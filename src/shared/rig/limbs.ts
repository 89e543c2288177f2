/**
 * The geometry of a rig's parts. A part's own space has its pivot at the origin, x to the right and y down, in game px. A
 * limb is drawn once and straight, and bends by a mesh over its picture.
 */
import type { Rig } from "../design/records/rig.ts";
import type { RigPart } from "../design/records/rig-part.ts";
import type { Point } from "../pictures/raster.ts";
import { roleOf, undrawnAspect } from "./bodies/plans.ts";

/** Takes (x, y) to (a x + c y + e, b x + d y + f). */
export type Affine = readonly [a: number, b: number, c: number, d: number, e: number, f: number];
export type Pair = readonly [x: number, y: number];

/** A part that bends. */
export type Limb = {
  /** From the pivot to the end: the foot, the hand. */
  tip: Pair;
  /** The knee, the elbow. */
  joint: Pair;
  at: number;
  soft: number;
  length2: number;
  /** Where the foot or the hand itself turns. */
  end?: number;
  endJoint?: Pair;
};

export type BendMesh = {
  points: Pair[];
  /** Where each point lies in the picture, as fractions of it. */
  uv: Pair[];
  /** Its share of the way along the limb. */
  along: number[];
  triangles: (readonly [number, number, number])[];
};

const END_SOFT = 0.03;
const MESH_COLS = 4;
const MESH_ROWS = 20;

const RADIANS = Math.PI / 180;

export function apply([a, b, c, d, e, f]: Affine, x: number, y: number): Pair {
  return [a * x + c * y + e, b * x + d * y + f];
}

/** First n, then m. */
export function mul(m: Affine, n: Affine): Affine {
  const [a, b, c, d] = m;
  const [e, f] = apply(m, n[4], n[5]);
  return [a * n[0] + c * n[1], b * n[0] + d * n[1], a * n[2] + c * n[3], b * n[2] + d * n[3], e, f];
}

/**
 * Stretched, slanted, turned, moved. A slant moves what lies below the pivot to the right, by the tangent of its angle for
 * each px of depth.
 */
export function affine(r: number, sx: number, sy: number, skew: number, x: number, y: number): Affine {
  const [sin, cos] = [Math.sin(r * RADIANS), Math.cos(r * RADIANS)];
  const slant = skew === 0 ? 0 : Math.tan(skew * RADIANS) * sy;
  return [sx * cos, sx * sin, slant * cos - sy * sin, slant * sin + sy * cos, x, y];
}

function turnPoint(x: number, y: number, [cx, cy]: Pair, degrees: number): Pair {
  const [sin, cos] = [Math.sin(degrees * RADIANS), Math.cos(degrees * RADIANS)];
  const [dx, dy] = [x - cx, y - cy];
  return [cx + dx * cos - dy * sin, cy + dx * sin + dy * cos];
}

function turnAffine([cx, cy]: Pair, degrees: number): Affine {
  const [sin, cos] = [Math.sin(degrees * RADIANS), Math.cos(degrees * RADIANS)];
  return [cos, sin, -sin, cos, cx - cos * cx + sin * cy, cy - sin * cx - cos * cy];
}

type Drawn = Pick<Rig, "parts"> & Partial<Pick<Rig, "plan">>;

/** How wide a part is drawn: always more than 0, also while it has no picture. */
export function partWidth({ parts, plan = "custom" }: Drawn, part: RigPart): number {
  if (part.width !== undefined) return part.width;
  const { image } = (part.of !== undefined && parts.find(({ name }) => name === part.of)) || part;
  const aspect = image ? image.width / image.height : undrawnAspect(plan, part.name, roleOf(part));
  return part.height * aspect;
}

/** Its picture's top left, and its size. */
function boxOf(rig: Drawn, part: RigPart): [x0: number, y0: number, w: number, h: number] {
  const w = partWidth(rig, part);
  return [-part.pivot.x * w, -part.pivot.y * part.height, w, part.height];
}

/** From the top left clockwise. */
export function partCorners(rig: Drawn, part: RigPart): [Pair, Pair, Pair, Pair] {
  const [x0, y0, w, h] = boxOf(rig, part);
  return [
    [x0, y0],
    [x0 + w, y0],
    [x0 + w, y0 + h],
    [x0, y0 + h],
  ];
}

/** Nothing for a part that doesn't bend, or has no length to bend. */
export function limbOf(rig: Drawn, part: RigPart): Limb | undefined {
  const { bend, pivot, height } = part;
  if (!bend) return undefined;
  const { at, soft, end, tip = { x: pivot.x, y: 0.98 } } = bend;
  const tx = (tip.x - pivot.x) * partWidth(rig, part);
  const ty = (tip.y - pivot.y) * height;
  const length2 = tx * tx + ty * ty;
  if (length2 < 1e-6) return undefined;
  const limb: Limb = { tip: [tx, ty], joint: [tx * at, ty * at], at, soft, length2 };
  return end === undefined ? limb : { ...limb, end, endJoint: [tx * end, ty * end] };
}

/** How much of the bend reaches a place along the limb, from 0 above the joint to 1 below it. */
function bendWeight({ at, soft }: Pick<Limb, "at" | "soft">, share: number): number {
  const u = Math.min(1, Math.max(0, (share - at + soft) / (2 * soft)));
  return u * u * (3 - 2 * u);
}

function endWeight({ end }: Pick<Limb, "end">, share: number): number {
  return end === undefined ? 0 : bendWeight({ at: end, soft: END_SOFT }, share);
}

/** How far the material at a place along the limb is turned. */
export function bendAngle(limb: Limb, share: number, b: number, f = 0): number {
  return b * bendWeight(limb, share) + f * endWeight(limb, share);
}

function shareOf({ tip, length2 }: Limb, x: number, y: number): number {
  return (x * tip[0] + y * tip[1]) / length2;
}

/** A point of a bent limb. The end turns first, so the foot goes along with the shin. */
export function bendPoint(limb: Limb, x: number, y: number, b: number, f = 0): Pair {
  if (b === 0 && f === 0) return [x, y];
  const share = shareOf(limb, x, y);
  const turned = limb.endJoint ? turnPoint(x, y, limb.endJoint, f * endWeight(limb, share)) : ([x, y] as const);
  return turnPoint(...turned, limb.joint, b * bendWeight(limb, share));
}

/** The same for a part that hangs from the limb at `at`; nothing when the bend doesn't reach it. */
export function rideOf(limb: Limb | undefined, at: Pair, b: number, f = 0): Affine | undefined {
  if (!limb || (b === 0 && f === 0)) return undefined;
  const share = shareOf(limb, ...at);
  const end = limb.endJoint ? f * endWeight(limb, share) : 0;
  const bend = b * bendWeight(limb, share);
  if (end === 0 && bend === 0) return undefined;
  const lower = limb.endJoint && end !== 0 ? turnAffine(limb.endJoint, end) : undefined;
  if (bend === 0) return lower;
  const upper = turnAffine(limb.joint, bend);
  return lower ? mul(upper, lower) : upper;
}

export function bendMesh(rig: Drawn, part: RigPart, limb: Limb, cols = MESH_COLS, rows = MESH_ROWS): BendMesh {
  const [x0, y0, w, h] = boxOf(rig, part);
  const mesh: BendMesh = { points: [], uv: [], along: [], triangles: [] };
  for (let j = 0; j <= rows; j++) {
    for (let i = 0; i <= cols; i++) {
      const point: Pair = [x0 + (i / cols) * w, y0 + (j / rows) * h];
      mesh.points.push(point);
      mesh.uv.push([part.flip ? 1 - i / cols : i / cols, j / rows]);
      mesh.along.push(shareOf(limb, ...point));
      if (i === cols || j === rows) continue;
      const corner = j * (cols + 1) + i;
      const below = corner + cols + 1;
      mesh.triangles.push([corner, corner + 1, below + 1], [corner, below + 1, below]);
    }
  }
  return mesh;
}

export function bentPoints({ points }: BendMesh, limb: Limb, b: number, f = 0): Pair[] {
  return points.map(([x, y]) => bendPoint(limb, x, y, b, f));
}

/**
 * Two bones from an origin toward a target. The joint of a limb that hangs down goes forward with side 1, as a knee, and
 * back with -1, as an elbow. What is out of reach is reached for.
 */
export function solveLimb(
  origin: Point,
  target: Point,
  l1: number,
  l2: number,
  side: 1 | -1,
): { upper: number; bend: number; tip: Point } {
  const [dx, dy] = [target.x - origin.x, target.y - origin.y];
  const gap = Math.min(0.99999 * (l1 + l2), Math.max(Math.abs(l1 - l2) + 1e-6, Math.hypot(dx, dy)));
  const corner = (a: number, b: number, across: number) =>
    Math.acos(Math.min(1, Math.max(-1, (a * a + b * b - across * across) / (2 * a * b))));
  const upper = Math.atan2(dy, dx) - side * corner(l1, gap, l2);
  const bend = side * (Math.PI - corner(l1, l2, gap));
  const tip = {
    x: origin.x + l1 * Math.cos(upper) + l2 * Math.cos(upper + bend),
    y: origin.y + l1 * Math.sin(upper) + l2 * Math.sin(upper + bend),
  };
  return { upper: upper / RADIANS, bend: bend / RADIANS, tip };
}
