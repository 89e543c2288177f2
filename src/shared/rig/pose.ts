/**
 * Where a rig's parts are at a moment. Rig space is game px with the origin at the feet, x to the right and y down; a rig
 * faces right, and whoever draws it facing left mirrors it. Angles are degrees, clockwise on screen.
 */
import type { Rig, RigView } from "../design/records/rig.ts";
import type { Point } from "../pictures/raster.ts";
import {
  type ChannelMap,
  channelsAt,
  keyedChannels,
  overlayChannels,
  type PartChannels,
  REST,
  resolveAnim,
  wrapTime,
} from "./channels.ts";
import {
  type Affine,
  affine,
  apply,
  bendPoint,
  type Limb,
  limbOf,
  mul,
  type Pair,
  partCorners,
  rideOf,
} from "./limbs.ts";

/** One posed part. */
export type PartState = {
  name: string;
  /** From the part's own space into rig space. */
  m: Affine;
  bend: number;
  foot: number;
  show: boolean;
  z: number;
  /** Its place in the rig's parts. */
  index: number;
};

/** The movement that a rig is posed for: px/s to the right, down and along the ground, and 1 or -1 for its side. */
export type MotionParams = { vx?: number; vy?: number; ground?: number; facing?: number };

type Posed = Pick<Rig, "parts" | "motion"> & Partial<Pick<Rig, "plan">>;
type Extras = { rootR?: number; squash?: Point };

/** What posing needs of a rig's parts again and again. */
type Skeleton = { parents: (number | undefined)[]; limbs: (Limb | undefined)[] };

// Lists of parts are values, so what follows from one is worked out once.
const skeletons = new WeakMap<Rig["parts"], Skeleton>();
const pivotCache = new WeakMap<Rig["parts"], Point>();

function skeletonOf(rig: Posed): Skeleton {
  const { parts } = rig;
  const known = skeletons.get(parts);
  if (known) return known;
  const places = new Map(parts.map(({ name }, index) => [name, index]));
  const skeleton = {
    parents: parts.map(({ parent }) => (parent === undefined ? undefined : places.get(parent))),
    limbs: parts.map((part) => limbOf(rig, part)),
  };
  skeletons.set(parts, skeleton);
  return skeleton;
}

/** Every part of the rig in drawing order, the last on top. */
export function composeRig(rig: Posed, channels: ChannelMap, extras: Extras = {}): PartState[] {
  return compose(rig, channels, extras, rootPivot(rig));
}

function compose(rig: Posed, channels: ChannelMap, extras: Extras, pivot: Point): PartState[] {
  const { parts } = rig;
  const { parents, limbs } = skeletonOf(rig);
  const { rootR = 0, squash = { x: 1, y: 1 } } = extras;
  const whole = channels.get("") ?? REST;
  const turned = affine(whole.r + rootR, whole.sx * squash.x, whole.sy * squash.y, whole.skew, 0, 0);
  const [x, y] = apply(turned, -pivot.x, -pivot.y);
  const root: Affine = [turned[0], turned[1], turned[2], turned[3], x + pivot.x + whole.x, y + pivot.y + whole.y];

  const poses = parts.map(({ name }): PartChannels => channels.get(name) ?? REST);
  const places: (Affine | undefined)[] = new Array(parts.length);
  const underway = new Set<number>();
  const placeOf = (index: number): Affine => {
    const known = places[index];
    if (known) return known;
    if (underway.has(index)) return root; // parents in a circle end here
    underway.add(index);
    const part = parts[index] as Rig["parts"][number];
    const pose = poses[index] as PartChannels;
    const at: Pair = [part.at.x + pose.x, part.at.y + pose.y];
    const turn = pose.r + (part.turn ?? 0);
    const parent = parents[index];
    let from = root;
    if (parent !== undefined) {
      from = placeOf(parent);
      const above = poses[parent] as PartChannels;
      const ride = rideOf(limbs[parent], at, above.b, above.f);
      if (ride) from = mul(from, ride);
    }
    let place: Affine;
    if (part.pin && parent !== undefined) {
      const [px, py] = apply(from, ...at);
      place = mul([root[0], root[1], root[2], root[3], px, py], affine(turn, pose.sx, pose.sy, pose.skew, 0, 0));
    } else {
      place = mul(from, affine(turn, pose.sx, pose.sy, pose.skew, ...at));
    }
    underway.delete(index);
    places[index] = place;
    return place;
  };

  const states = parts.map(({ name, bend, z }, index): PartState => {
    const pose = poses[index] as PartChannels;
    return {
      name,
      m: placeOf(index),
      bend: bend ? pose.b : 0,
      foot: bend?.end === undefined ? 0 : pose.f,
      show: pose.show,
      z: pose.z ?? z,
      index,
    };
  });
  return states.sort((a, b) => a.z - b.z || a.index - b.index);
}

/** From the feet to the top of the highest part at rest, hidden ones too; at least 1. */
export function rigHeight(rig: Posed): number {
  const states = compose(rig, channelsAt(rig, undefined, 0), {}, { x: 0, y: 0 });
  let top = 0;
  for (const { m, index } of states) {
    const corners = partCorners(rig, rig.parts[index] as Rig["parts"][number]);
    for (const [x, y] of corners) top = Math.min(top, apply(m, x, y)[1]);
  }
  return Math.max(1, -top);
}

/** Where the whole rig turns: a third of the way up, unless its motion says otherwise. */
function rootPivot(rig: Posed): Point {
  if (rig.motion.pivot) return rig.motion.pivot;
  const known = pivotCache.get(rig.parts);
  if (known) return known;
  const pivot = { x: 0, y: -rigHeight(rig) / 3 };
  pivotCache.set(rig.parts, pivot);
  return pivot;
}

/** How far the rig leans into its movement. */
export function leanOf({ motion }: Pick<RigView, "motion">, { vx = 0, facing = 1 }: MotionParams): number {
  return motion.lean * Math.min(1, Math.max(-1, (vx * facing) / motion.leanSpeed));
}

/** A moment of an animation by itself. What plays over others is laid on the first pose of idle. */
export function sampleRig(rig: Rig, name: string, t: number, params: MotionParams = {}): PartState[] {
  const clip = resolveAnim(rig, name);
  let channels = channelsAt(rig, clip, clip ? wrapTime(clip, t) : 0);
  if (clip?.layer === "over") {
    channels = overlayChannels(channelsAt(rig, resolveAnim(rig, "idle"), 0), channels, keyedChannels(clip), 1);
  }
  return composeRig(rig, channels, { rootR: leanOf(rig, params) });
}

/** A named point of the rig in a pose; nothing when the rig has no such socket. */
export function socketPoint(rig: Rig, states: readonly PartState[], name: string): Pair | undefined {
  const socket = rig.sockets.find((one) => one.name === name);
  const state = socket && states.find((one) => one.name === socket.part);
  const part = state && rig.parts[state.index];
  if (!part) return undefined;
  const limb = limbOf(rig, part);
  const [x, y] = limb ? bendPoint(limb, socket.x, socket.y, state.bend, state.foot) : [socket.x, socket.y];
  return apply(state.m, x, y);
}
