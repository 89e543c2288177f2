/** Keeps bodies out of the ground, which is at 0 with y down. */
import type { RigAnim, RigEase, RigKey } from "../design/records/rig.ts";
import type { RigPart } from "../design/records/rig-part.ts";
import { round4 } from "../numbers.ts";
import { roleOf } from "./bodies/plans.ts";
import { type ChannelMap, channelsAt, ease, keyedChannels, type PartChannels } from "./channels.ts";
import { cos, type Poses, posesOf, sin, turnAbout } from "./clips.ts";
import { apply, bendPoint, limbOf, type Pair } from "./limbs.ts";
import { composeRig, rigHeight } from "./pose.ts";

export type Posed = Parameters<typeof composeRig>[0];

/** The corners of what is drawn of a part, in its own space from the top left clockwise; nothing for one left out. */
export type Outline = (part: RigPart) => Corners | undefined;
type Corners = readonly [Pair, Pair, Pair, Pair];

/** The most moments of a clip that get a key of their own: a clip takes 64 keys. */
const MOMENTS = 50;
/** How far the way between two keys may be off, in shares of the rig's height. */
const SLACK = 0.004;
/** And in degrees, for what is held. */
const TURN_SLACK = 1.5;
/** How far a held thing slides in the hand before it tips over, in shares of the rig's height, if it is long. */
const SLIDE = 0.06;
/** What is so many times as long as it is thick tips over. */
const LONG = 2;
/** Degrees by which it can tip over. */
const TIPS = Array.from({ length: 91 }, (_, i) => i);
/** How deep a body may lie, in shares of its height, so that the mere corner of a foot doesn't prop it up. */
export const GIVE = 0.01;
/** A bent limb can touch the ground anywhere along its sides. */
const SIDE_POINTS = 12;
const RING_POINTS = 16;
/** Where a foot begins, as a share of a leg that doesn't say where it turns. */
const ANKLE = 0.75;

export function onlyOf(outline: Outline, parts: readonly Pick<RigPart, "name">[]): Outline {
  return (part) => (parts.some(({ name }) => name === part.name) ? outline(part) : undefined);
}

/** Heads and all that flies are round: a corner that isn't there would hold them up as they roll over. */
function isRound({ plan }: Posed, part: RigPart): boolean {
  return plan === "flyer" || roleOf(part) === "head";
}

function ringIn([[left, top], , [right, bottom]]: Corners): Pair[] {
  const [x, y] = [(left + right) / 2, (top + bottom) / 2];
  const ring = Array.from({ length: RING_POINTS }, (_, i) => i / RING_POINTS);
  return ring.map((turn) => [x + (right - x) * cos(turn), y + (bottom - y) * sin(turn)]);
}

/** How far down a leg its toes stick out: halfway from its ankle to the ground, since shoes are round. */
function toesOf(rig: Posed, part: RigPart, [[, top], , [, bottom]]: Corners): number {
  const ankle = limbOf(rig, part)?.endJoint?.[1];
  return ankle === undefined ? top + (bottom - top) * ANKLE : (ankle + bottom) / 2;
}

/** Points along both sides. What a leg has more of on one side is its foot, which is at its end. */
function sidesOf([[left, top], , [right, bottom]]: Corners, toes = top): Pair[] {
  const half = Math.min(-left, right);
  return Array.from({ length: SIDE_POINTS + 1 }, (_, i) => i / SIDE_POINTS).flatMap((share): Pair[] => {
    const y = top + (bottom - top) * share;
    const isShaft = half > 0 && y < toes;
    return [
      [isShaft ? -half : left, y],
      [isShaft ? half : right, y],
    ];
  });
}

/** Points around what is drawn of a part, in its own space. */
export function shapeOf(rig: Posed, part: RigPart, corners: Corners): readonly Pair[] {
  if (roleOf(part) === "leg") return sidesOf(corners, toesOf(rig, part, corners));
  if (part.bend) return sidesOf(corners);
  return isRound(rig, part) ? ringIn(corners) : corners;
}

/** Where a pose has what is drawn. */
export function pointsOf(rig: Posed, channels: ChannelMap, outline: Outline): Pair[] {
  return composeRig(rig, channels).flatMap(({ m, index, show, bend, foot }) => {
    const part = rig.parts[index] as RigPart;
    const corners = show ? outline(part) : undefined;
    const limb = limbOf(rig, part);
    const points = corners ? shapeOf(rig, part, corners) : [];
    return points.map((point) => apply(m, ...(limb ? bendPoint(limb, ...point, bend, foot) : point)));
  });
}

/** How far down a pose reaches; -Infinity when nothing shows. */
export function lowestOf(rig: Posed, channels: ChannelMap, outline: Outline): number {
  return Math.max(...pointsOf(rig, channels, outline).map(([, y]) => y));
}

/** The clips in which a body is on the ground, or comes back to it with each step. */
const ON_FEET = ["idle", "land", "focus", "walk", "run"];

/** The clip with the whole rig moved up or down at each key, so that its feet are where they are at rest. */
export function keptOnFeet(rig: Posed, clip: RigAnim, feet: Outline): RigAnim {
  const ground = lowestOf(rig, channelsAt(rig, undefined, 0), feet);
  if (!ON_FEET.includes(clip.name) || !Number.isFinite(ground)) return clip;
  // Who runs or hops leaves the ground between two steps.
  const leaps = clip.name === "run" || (clip.name === "walk" && !rig.parts.some((part) => roleOf(part) === "leg"));
  const gaps = clip.keys.map(({ t }) => ground - lowestOf(rig, channelsAt(rig, clip, t), feet));
  const keys = clip.keys.map((key, i) => {
    const down = leaps ? Math.min(...gaps) : (gaps[i] ?? 0);
    return keyWith(key, { "": { y: (channelsAt(rig, clip, key.t).get("")?.y ?? 0) + down } });
  });
  return { ...clip, keys };
}

/**
 * A clip that plays over others, with the legs moved up or down so that they stand where they did: the whole figure may
 * lean and stretch, while they go on walking.
 */
export function keptStanding(rig: Posed, clip: RigAnim, feet: Outline): RigAnim {
  const legs = rig.parts.filter((part) => roleOf(part) === "leg");
  if (clip.layer !== "over" || legs.length === 0 || !keyedChannels(clip).has("")) return clip;
  const rest = channelsAt(rig, undefined, 0);
  const legsAt = (t: number): Poses => {
    const channels = channelsAt(rig, clip, t);
    const placed = legs.map((leg) => {
      const own = onlyOf(feet, [leg]);
      return [leg.name, raised(rig, channels, leg.name, lowestOf(rig, channels, own) - lowestOf(rig, rest, own))];
    });
    return Object.fromEntries(placed);
  };
  return { ...clip, keys: keysAlong(rig, clip, legsAt) };
}

/**
 * The clip with the whole rig lifted, at each moment, by what it would sink into the ground that it first stands on. What
 * is limp doesn't prop it up: a thing slides in the hand and tips over if it is long, and an arm slides on the body. Who
 * `falls` never hangs in the air either, however it turns over.
 */
export function keptAboveGround(
  rig: Posed,
  clip: RigAnim,
  outline: Outline,
  limp: ReadonlySet<string> = new Set(),
  falls = false,
): RigAnim {
  const start = channelsAt(rig, clip, 0);
  if (!Number.isFinite(lowestOf(rig, start, outline))) return clip; // nothing shows
  const body: Outline = (part) => (limp.has(part.name) ? undefined : outline(part));
  const height = rigHeight(rig);
  const ground = Math.max(GIVE * height, lowestOf(rig, start, body));
  const sunk = (channels: ChannelMap, what: Outline) => Math.max(0, lowestOf(rig, channels, what) - ground);
  const hangs = (channels: ChannelMap) => (falls ? Math.min(0, lowestOf(rig, channels, body)) : 0);
  const way = (channelsAt(rig, clip, clip.length).get("")?.r ?? 0) < 0 ? -1 : 1;
  let sinks = false;
  const liftedAt = (t: number): Poses => {
    const channels = channelsAt(rig, clip, t);
    const lift = (name: string, depth: number) => {
      const pose = channels.get(name) as PartChannels;
      const place = name === "" ? { y: pose.y - depth } : raised(rig, channels, name, depth);
      sinks ||= depth !== 0;
      channels.set(name, { ...pose, ...place });
      return [name, place] as const;
    };
    const whole = lift("", sunk(channels, body) + hangs(channels));
    const things = rig.parts.filter(({ name }) => limp.has(name));
    const slid = things.map((part) => {
      const pose = channels.get(part.name) as PartChannels;
      const r = pose.r + way * tipOf(rig, channels, part, outline, ground + SLIDE * height, way);
      channels.set(part.name, { ...pose, r });
      const [name, place] = lift(part.name, sunk(channels, onlyOf(outline, [part])));
      return [name, { ...place, r }] as const;
    });
    return Object.fromEntries([whole, ...slid]);
  };

  const keys = keysAlong(rig, clip, liftedAt);
  return sinks ? { ...clip, keys } : clip;
}

/** The clip's keys with poses that hold at every moment, and as many keys between them as these need. */
function keysAlong(rig: Posed, clip: RigAnim, posesAt: (t: number) => Poses): RigKey[] {
  const slack = SLACK * rigHeight(rig);
  return clip.keys.flatMap((key, i): RigKey[] => {
    const from = clip.keys[i - 1]?.t ?? key.t;
    const count = Math.floor(((key.t - from) * MOMENTS) / clip.length);
    const moments = Array.from({ length: count + 1 }, (_, k) => {
      const t = count === 0 ? key.t : round4(from + ((key.t - from) * k) / count);
      return { t, poses: posesAt(t) };
    });
    const between = turningPoints(moments, key.ease, { x: slack, y: slack, r: TURN_SLACK });
    return [
      ...between.map(({ t, poses }): RigKey => ({ t, ease: "linear", poses: posesOf(poses) })),
      keyWith(key, moments.at(-1)?.poses ?? {}),
    ];
  });
}

/** A key that sets some channels too. */
export function keyWith(key: RigKey, poses: Poses): RigKey {
  const moves = posesOf(poses);
  const others = key.poses.filter(({ part }) => !moves.some((move) => move.part === part));
  const merged = moves.map((move) => ({ ...key.poses.find(({ part }) => part === move.part), ...move }));
  return { ...key, poses: [...merged, ...others] };
}

/** The least turn that keeps a long thing from reaching deeper than that. */
function tipOf(rig: Posed, channels: ChannelMap, part: RigPart, outline: Outline, deepest: number, way: 1 | -1) {
  const [[left, top] = [0, 0], , [right, bottom] = [0, 0]] = outline(part) ?? [];
  const place = composeRig(rig, channels).find(({ name }) => name === part.name)?.m;
  const [short, long] = [right - left, bottom - top].sort((a, b) => a - b) as [number, number];
  if (!place || roleOf(part) === "arm" || long < LONG * short) return 0;
  const grip = { x: place[4], y: place[5] };
  const points = pointsOf(rig, channels, onlyOf(outline, [part]));
  const depths = TIPS.map((turn) => Math.max(...points.map(([x, y]) => turnAbout({ x, y }, grip, way * turn).y)));
  const least = Math.max(deepest, Math.min(...depths));
  return depths.findIndex((depth) => depth <= least);
}

type Moment = { t: number; poses: Poses };

/** The moments between the first and the last that need keys, so that the way from key to key follows them all. */
function turningPoints(moments: readonly Moment[], kind: RigEase, slack: Record<"x" | "y" | "r", number>): Moment[] {
  const [first, last] = [moments[0], moments.at(-1)];
  if (!first || !last || moments.length < 3) return [];
  const offs = moments.map(({ t, poses }) => {
    const share = ease(kind, (t - first.t) / (last.t - first.t));
    const gaps = Object.entries(poses).flatMap(([name, pose]) =>
      (["x", "y", "r"] as const).map((channel) => {
        const [a, b] = [first.poses[name]?.[channel] ?? 0, last.poses[name]?.[channel] ?? 0];
        return Math.abs((pose[channel] ?? 0) - a - (b - a) * share) / slack[channel];
      }),
    );
    return Math.max(...gaps);
  });
  const worst = Math.max(...offs.slice(1, -1));
  if (worst <= 1) return [];
  const at = offs.indexOf(worst, 1);
  const [before, after] = [moments.slice(0, at + 1), moments.slice(at)];
  return [...turningPoints(before, "linear", slack), moments[at] as Moment, ...turningPoints(after, kind, slack)];
}

/** Where a part is on what it hangs from, once it has gone straight up. */
function raised(rig: Posed, channels: ChannelMap, name: string, up: number): { x: number; y: number } {
  const pose = channels.get(name) as PartChannels;
  const placeAt = (x: number, y: number): Pair => {
    const moved = new Map(channels).set(name, { ...pose, x: pose.x + x, y: pose.y + y });
    const m = composeRig(rig, moved).find((state) => state.name === name)?.m;
    return [m?.[4] ?? 0, m?.[5] ?? 0];
  };
  const [from, right, down] = [placeAt(0, 0), placeAt(1, 0), placeAt(0, 1)];
  const [ax, ay, bx, by] = [right[0] - from[0], right[1] - from[1], down[0] - from[0], down[1] - from[1]];
  const area = ax * by - bx * ay;
  return { x: pose.x + (bx * up) / area, y: pose.y - (ax * up) / area };
}
