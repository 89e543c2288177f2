/** How a body made of any parts dies, so that it ends up lying on the ground, which is at 0 with y down. */
import type { Rig, RigAnim } from "../design/records/rig.ts";
import type { RigPart, RigRole } from "../design/records/rig-part.ts";
import { roleOf } from "./bodies/plans.ts";
import { type ChannelMap, channelsAt, type PartChannels } from "./channels.ts";
import { anim, cos, keys, type Poses, sin } from "./clips.ts";
import { keptAboveGround, lowestOf, type Outline, pointsOf } from "./ground.ts";
import { type Pair, partCorners } from "./limbs.ts";
import { composeRig, rigHeight } from "./pose.ts";

/** What is tall topples over, what is long sinks down between its limbs, and a blob without any goes flat. */
export type Fall = "topples" | "sinks" | "flattens";

/** On many legs, a body up to so many times as high as it is wide is a spider's, and goes down between them. */
const ROUND = 1.15;

const LENGTH = 0.9;
const STAGGER = 0.3;
const WHOLE = { r: 0, y: 0, sx: 1, sy: 1 };

const LIMBS: readonly RigRole[] = ["arm", "hand", "leg", "wing", "tail", "weapon"];
/** Degrees by which a limb droops that is spread out beside a body. */
const DROOP = 10;
/** A limb turns by up to so many degrees before it props the body up, or sticks up from it, by a hundredth of its height. */
const PROP = 10;
const STICK = 3;
const TURNS = Array.from({ length: 181 }, (_, i) => 2 * (i - 90));

/** A body's legs, or its arms. A forearm, or a foot below its shin, is a piece of the one that it hangs from. */
export function limbsOf({ parts }: Pick<Rig, "parts">, role: "leg" | "arm"): RigPart[] {
  const isOne = (part: RigPart) => roleOf(part) === role;
  return parts.filter((part) => isOne(part) && !chainOf(parts, part).slice(1).some(isOne));
}

/** Whether a body stands on more than two legs. */
export function isOnPaws(rig: Pick<Rig, "parts">): boolean {
  return limbsOf(rig, "leg").length > 2;
}

export function fallOf(rig: Rig): Fall {
  const onPaws = isOnPaws(rig);
  const { trunk } = bodyOf(rig, onPaws ? "sinks" : "topples");
  const hasBody = trunk.some((part) => roleOf(part) === "body");
  const isOnNeck = (part: RigPart) => chainOf(rig.parts, part).some((one) => isNeck(rig, one));
  // An ostrich's neck doesn't make its body tall.
  const { left, right, top, bottom } = restBounds(rig, hasBody ? trunk.filter((part) => !isOnNeck(part)) : trunk);
  if (bottom - top >= (right - left) * (onPaws ? ROUND : 1)) return "topples";
  return rig.parts.some((part) => isSpread(rig, part)) ? "sinks" : "flattens";
}

/** The clip from standing to a last pose, which is put on the ground with its limbs lying there too. */
export function dying(rig: Rig, fall: Fall, stagger: Poses, end: Poses): RigAnim {
  // The trunk of what sinks down stays level, also when that is a head.
  const level = fall === "sinks" ? bodyOf(rig, fall).trunk.map(({ name }) => name) : [];
  const free = (poses: Poses) => Object.fromEntries(Object.entries(poses).filter(([name]) => !level.includes(name)));
  const laid = laidDown(rig, fall, { ...free(end), "": { ...WHOLE, ...end[""] } });
  const standing = Object.fromEntries(Object.keys(laid).map((name) => [name, name === "" ? WHOLE : { r: 0 }]));
  const staggering = { ...standing, ...free(stagger), "": { ...WHOLE, ...stagger[""] } };
  const all = outlineOf(rig, rig.parts);
  const sunk = lowestOf(rig, posed(rig, staggering), all) - lowestOf(rig, posed(rig, standing), all);
  staggering[""].y = -sunk || 0; // its feet stay on the ground; not a number when nothing shows
  const clip = anim(
    "death",
    LENGTH,
    false,
    keys([
      [0, standing],
      [STAGGER, staggering],
      [LENGTH, laid, "in"],
    ]),
  );
  return keptAboveGround(rig, clip, all);
}

function posed(rig: Rig, poses: Poses): ChannelMap {
  const at = (name: string, channels: PartChannels) => ({ ...channels, ...poses[name] }) as PartChannels;
  return new Map([...channelsAt(rig, undefined, 0)].map(([name, channels]) => [name, at(name, channels)]));
}

/** The pose with the trunk on the ground. Limbs turn as they must so as to lie there too. */
function laidDown(rig: Rig, fall: Fall, end: Poses): Poses {
  const laid = { ...end };
  const { trunk, limbs } = bodyOf(rig, fall);
  const { left, right, top, bottom } = boundsOf(pointsOf(rig, posed(rig, laid), outlineOf(rig, trunk)));
  if (!Number.isFinite(bottom)) return laid; // nothing shows
  laid[""] = { ...laid[""], y: -bottom };
  const height = rigHeight(rig);
  const legs = limbsOf(rig, "leg").map(({ name }) => name);
  const hips = composeRig(rig, posed(rig, laid)).flatMap(({ name, m }) => (legs.includes(name) ? [m[4]] : []));
  const middle = hips.length > 1 ? (Math.min(...hips) + Math.max(...hips)) / 2 : (left + right) / 2;
  for (const [limb, parts] of limbs) {
    const channels = posed(rig, laid);
    const points = pointsOf(rig, channels, outlineOf(rig, parts));
    const place = composeRig(rig, channels).find(({ name }) => name === limb.name)?.m;
    if (points.length === 0 || !place) continue;
    const joint: Pair = [place[4], place[5]];
    const spread =
      fall === "sinks" && isSpread(rig, limb) ? spreadTurn(joint, points, middle, legs.includes(limb.name)) : 0;
    // A tail goes on pointing where it did, or the body would pass over it.
    const from = fall === "topples" && roleOf(limb) === "tail" ? -(end[""]?.r ?? 0) : spread;
    const costs = TURNS.map((turn) => {
      const angle = (from + turn) / 360;
      const [across, down] = [sin(angle), cos(angle)];
      const heights = points.map(([x, y]) => joint[1] + (x - joint[0]) * across + (y - joint[1]) * down);
      const [sunk, raised] = [Math.max(0, ...heights), Math.max(0, top - bottom - Math.min(...heights))];
      return Math.abs(turn) + (100 * (PROP * sunk + STICK * raised)) / height;
    });
    const turn = from + (TURNS[costs.indexOf(Math.min(...costs))] ?? 0);
    if (turn !== 0) laid[limb.name] = { r: (laid[limb.name]?.r ?? 0) + turn };
  }
  return laid;
}

/** Legs and wings go down to the sides of a body that sinks, and so does a neck, or the upper half of a centaur. */
function isSpread(rig: Rig, part: RigPart): boolean {
  const role = roleOf(part);
  if (role === "leg" || role === "wing") return true;
  return isNeck(rig, part) || (role === "body" && carriesHead(rig, part) && isUpperHalf(rig, part));
}

function isNeck(rig: Rig, part: RigPart): boolean {
  return roleOf(part) === "other" && carriesHead(rig, part);
}

function carriesHead({ parts }: Rig, { name }: RigPart): boolean {
  return parts.some((one) => one.parent === name && roleOf(one) === "head");
}

/** Whether a piece of the body stands upright on a wider one. */
function isUpperHalf(rig: Rig, part: RigPart): boolean {
  const sizeOf = (one: RigPart) => {
    const { left, right, top, bottom } = restBounds(rig, [one]);
    return { width: right - left, height: bottom - top };
  };
  const { width, height } = sizeOf(part);
  const others = rig.parts.filter((one) => roleOf(one) === "body" && !chainOf(rig.parts, one).includes(part));
  return height > width && others.some((one) => sizeOf(one).width > width);
}

/** Where parts are at rest. */
function restBounds(rig: Rig, parts: readonly RigPart[]): ReturnType<typeof boundsOf> {
  return boundsOf(pointsOf(rig, channelsAt(rig, undefined, 0), outlineOf(rig, parts)));
}

/** The turn that lays a limb out to its side: the one it points to, or else the one where it is joined. Feet stay down. */
function spreadTurn(joint: Pair, points: readonly Pair[], middle: number, isLeg: boolean): number {
  const { left, right, top, bottom } = boundsOf(points);
  const [x, y] = [(left + right) / 2 - joint[0], (top + bottom) / 2 - joint[1]];
  const goesRight = Math.abs(x) > Math.abs(y) / 2 ? x > 0 : joint[0] > middle;
  const length = Math.max(...points.map((point) => Math.hypot(point[0] - joint[0], point[1] - joint[1])));
  const toGround = isLeg ? (Math.asin(Math.min(1, Math.max(0, -joint[1] / length))) * 180) / Math.PI : 0;
  const droop = Math.max(DROOP, toGround);
  const turn = (goesRight ? droop : 180 - droop) - (Math.atan2(y, x) * 180) / Math.PI;
  return turn - 360 * Math.round(turn / 360);
}

function boundsOf(points: readonly Pair[]): Record<"left" | "right" | "top" | "bottom", number> {
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)];
  return { left: Math.min(...xs), right: Math.max(...xs), top: Math.min(...ys), bottom: Math.max(...ys) };
}

function outlineOf(rig: Rig, parts: readonly RigPart[]): Outline {
  return (part) => (parts.includes(part) ? partCorners(rig, part) : undefined);
}

/** A part and all that it hangs from, upward. */
function chainOf(parts: readonly RigPart[], part: RigPart, below: readonly RigPart[] = []): RigPart[] {
  const chain = [...below, part];
  const above = parts.find(({ name }) => name === part.parent);
  return above && !chain.includes(above) ? chainOf(parts, above, chain) : chain;
}

type Body = { trunk: readonly RigPart[]; limbs: ReadonlyMap<RigPart, readonly RigPart[]> };

/** What lies on the ground, and the limbs that give way to it: each with all that it carries, behind what it hangs from. */
function bodyOf(rig: Rig, fall: Fall): Body {
  const { parts } = rig;
  const chains = parts.map((part) => chainOf(parts, part)).sort((a, b) => a.length - b.length);
  const split = (isLimb: (part: RigPart) => boolean): Body => {
    const trunk: RigPart[] = [];
    const limbs = new Map<RigPart, RigPart[]>();
    for (const chain of chains) {
      const [part] = chain as [RigPart];
      const limb = chain.find(isLimb);
      if (limb) limbs.set(limb, [...(limbs.get(limb) ?? []), part]);
      else trunk.push(part);
    }
    return { trunk, limbs };
  };
  const isLimb = (part: RigPart) => LIMBS.includes(roleOf(part));
  const lolls = (part: RigPart) => isLimb(part) || roleOf(part) === "head" || isSpread(rig, part);
  // A body can be all head, or nothing but limbs.
  const bodies = { topples: [isLimb], sinks: [lolls, isLimb], flattens: [] }[fall].map(split);
  return bodies.find(({ trunk }) => trunk.some(({ hidden }) => !hidden)) ?? { trunk: parts, limbs: new Map() };
}
