/** What a hand on a posed rig takes hold of, and the key poses that it makes. Everything is in rig space. */
import type { Rig, RigAnim, RigKey } from "../../shared/design/records/rig.ts";
import type { RigPose } from "../../shared/design/records/rig-part.ts";
import { clamp, round1, round3 } from "../../shared/numbers.ts";
import { keysSorted } from "../../shared/rig/channels.ts";
import {
  apply,
  bendMesh,
  bentPoints,
  type Limb,
  limbOf,
  type Pair,
  partCorners,
  solveLimb,
} from "../../shared/rig/limbs.ts";
import type { PartState } from "../../shared/rig/pose.ts";

/** Two key times closer than this are one key, in seconds. */
const KEY_EPSILON = 0.005;
/** Beyond this share of a limb's length a grab reaches with its end; before it, it bends. */
const REACH_FROM = 0.78;

type Channels = Omit<RigPose, "part">;

export function keyAt({ keys }: Pick<RigAnim, "keys">, time: number): RigKey | undefined {
  return keys.find(({ t }) => Math.abs(t - time) < KEY_EPSILON);
}

/** Sets channels of a part at a time, in the key that is there or in a new one. */
export function setKeyPose(anim: RigAnim, time: number, part: string, channels: Channels): RigAnim {
  const t = clamp(round3(time), 0, anim.length);
  const found = keyAt(anim, t);
  const key: RigKey = found ?? { t, ease: "smooth", poses: [] };
  const posed = key.poses.some((pose) => pose.part === part);
  const poses = posed
    ? key.poses.map((pose) => (pose.part === part ? { ...pose, ...channels } : pose))
    : [...key.poses, { part, ...channels }];
  const next = { ...key, poses };
  const keys = found ? anim.keys.map((one) => (one === found ? next : one)) : [...anim.keys, next];
  return { ...anim, keys: keysSorted({ keys }) };
}

export function removeKey(anim: RigAnim, time: number): RigAnim {
  return { ...anim, keys: anim.keys.filter(({ t }) => Math.abs(t - time) >= KEY_EPSILON) };
}

/** Whether a convex shape holds a point, whichever way round its corners go. */
function inQuad(corners: readonly Pair[], x: number, y: number): boolean {
  let side = 0;
  for (const [i, [ax, ay]] of corners.entries()) {
    const [bx, by] = corners[(i + 1) % corners.length] as Pair;
    const turn = Math.sign((bx - ax) * (y - ay) - (by - ay) * (x - ax));
    if (turn !== 0 && side !== 0 && turn !== side) return false;
    side ||= turn;
  }
  return true;
}

type BentTriangle = {
  corners: Pair[];
  /** How far along the limb it lies: 0 at the pivot, 1 at the end. */
  along: number;
};

type Held = { state: PartState; limb: Limb | undefined; triangles: BentTriangle[] };

/** A part as it is posed. One that bends is looked at in triangles. */
function held(rig: Rig, state: PartState): Held {
  const part = rig.parts[state.index];
  const limb = part && limbOf(rig, part);
  if (!limb) return { state, limb, triangles: [] };
  const mesh = bendMesh(rig, part, limb, 2, 12);
  const points = bentPoints(mesh, limb, state.bend, state.foot).map(([x, y]) => apply(state.m, x, y));
  const triangles = mesh.triangles.map((corners) => ({
    corners: corners.map((corner) => points[corner] as Pair),
    along: corners.reduce((sum, corner) => sum + (mesh.along[corner] ?? 0), 0) / 3,
  }));
  return { state, limb, triangles };
}

function heldPart(rig: Rig, states: readonly PartState[], name: string): Held | undefined {
  const state = states.find((one) => one.name === name);
  return state && held(rig, state);
}

export function pivotOf(states: readonly PartState[], name: string | undefined): Pair | undefined {
  const state = states.find((one) => one.name === name);
  return state && apply(state.m, 0, 0);
}

/** The part on top at a point; or else the one whose pivot is nearest to it, within `reach`. */
export function partAt(rig: Rig, states: readonly PartState[], x: number, y: number, reach = 6): string | undefined {
  for (const state of states.toReversed()) {
    const part = rig.parts[state.index];
    if (!part || !state.show) continue;
    const { limb, triangles } = held(rig, state);
    const shapes = limb
      ? triangles.map(({ corners }) => corners)
      : [partCorners(rig, part).map(([px, py]) => apply(state.m, px, py))];
    if (shapes.some((corners) => inQuad(corners, x, y))) return state.name;
  }
  let [nearest, name] = [reach, undefined as string | undefined];
  for (const state of states) {
    const [px, py] = apply(state.m, 0, 0);
    const gap = Math.hypot(px - x, py - y);
    if (gap < nearest) [nearest, name] = [gap, state.name];
  }
  return name;
}

/** What a grab at a point does: reach with the limb's end, bend it at its joint, or turn the whole part at its pivot. */
export function grabAt(
  rig: Rig,
  states: readonly PartState[],
  name: string,
  x: number,
  y: number,
): { kind: "reach" | "bend" | "turn"; centre: Pair } {
  const part = heldPart(rig, states, name);
  const centre = pivotOf(states, name) ?? [0, 0];
  const along = part?.triangles.find(({ corners }) => inQuad(corners, x, y))?.along;
  if (!part?.limb || along === undefined) return { kind: "turn", centre };
  if (along > REACH_FROM) return { kind: "reach", centre };
  if (along <= part.limb.at) return { kind: "turn", centre };
  return { kind: "bend", centre: apply(part.state.m, ...part.limb.joint) };
}

const DEGREES = 180 / Math.PI;

/** The turn and the bend that bring a limb's end to a point, given those that it has. */
export function reachTo(
  rig: Rig,
  states: readonly PartState[],
  name: string,
  { r, b }: { r: number; b: number },
  x: number,
  y: number,
): { r: number; b: number } | undefined {
  const part = heldPart(rig, states, name);
  if (!part?.limb) return undefined;
  const { state, limb } = part;
  const [px, py] = apply(state.m, 0, 0);
  const length = Math.sqrt(limb.length2);
  // A bent limb goes on bending its way; of straight ones, a leg bends like a knee and all others like an elbow.
  const isLeg = rig.parts[state.index]?.role === "leg";
  const side = Math.abs(b) > 0.5 ? (Math.sign(b) as 1 | -1) : isLeg ? 1 : -1;
  const { upper, bend } = solveLimb({ x: px, y: py }, { x, y }, length * limb.at, length * (1 - limb.at), side);
  const base = Math.atan2(state.m[1], state.m[0]) * DEGREES - r;
  const turn = upper - Math.atan2(limb.tip[1], limb.tip[0]) * DEGREES - base;
  const nearest = turn - 360 * Math.round((turn - r) / 360);
  return { r: round1(nearest), b: clamp(round1(bend), -180, 180) };
}
