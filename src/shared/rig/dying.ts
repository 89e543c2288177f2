/** How bodies die, so that they end up lying on the ground, which is at 0 with y down. */
import type { Rig, RigAnim, RigKey } from "../design/records/rig.ts";
import type { RigPart, RigRole } from "../design/records/rig-part.ts";
import { roleOf } from "./bodies/plans.ts";
import { type ChannelMap, channelsAt, type PartChannels } from "./channels.ts";
import { anim, cos, keys, type Poses, sin } from "./clips.ts";
import { GIVE, keptAboveGround, keyWith, lowestOf, type Outline, onlyOf, type Posed, pointsOf } from "./ground.ts";
import { type Pair, partCorners } from "./limbs.ts";
import { composeRig, rigHeight } from "./pose.ts";

/** What is tall topples over, what is long sinks down between its limbs, and a blob without any goes flat. */
export type Fall = "topples" | "sinks" | "flattens";

/** On many legs, a body up to so many times as high as it is wide is a spider's, and goes down between them. */
const ROUND = 1.15;

const LENGTH = 0.9;
const STAGGER = 0.3;
const UPRIGHT = { r: 0, sx: 1, sy: 1 };

const LIMBS: readonly RigRole[] = ["arm", "hand", "leg", "wing", "tail", "weapon"];
/** Degrees by which a limb droops that is spread out beside a body. */
const DROOP = 10;
/**
 * A limb turns by up to so many degrees before it props the body up by a hundredth of its height; and before it sticks up
 * from it, or hangs in the air, by as much.
 */
const PROP = 10;
const STICK = 3;
/** What a weapon's turn costs, of a limb's: no hand holds it up any more. */
const LOOSE = 0.1;
/** What it costs that a person's head hangs in the air, of a limb's: it is short, so that each turn helps it less. */
const LOLL = 3;
const TURNS = Array.from({ length: 361 }, (_, i) => i - 180);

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

/** The death of a body made of any parts: from standing to a last pose, with its limbs lying on the ground too. */
export function dying(rig: Rig, fall: Fall, stagger: Poses, end: Poses): RigAnim {
  const body = bodyOf(rig, fall);
  // The trunk of what sinks down stays level, also when that is a head.
  const level = fall === "sinks" ? body.trunk.map(({ name }) => name) : [];
  const free = (poses: Poses) => Object.fromEntries(Object.entries(poses).filter(([name]) => !level.includes(name)));
  const [staggering, lying] = [free(stagger), free(end)];
  const standing = Object.fromEntries(Object.keys({ ...staggering, ...lying }).map((name) => [name, { r: 0 }]));
  const clip = anim(
    "death",
    LENGTH,
    false,
    keys([
      [0, { ...standing, "": { ...UPRIGHT, y: 0 } }],
      [STAGGER, { ...standing, ...staggering, "": { ...UPRIGHT, ...stagger[""] } }],
      [LENGTH, { ...lying, "": { ...UPRIGHT, ...end[""] } }, "in"],
    ]),
  );
  return fallen(clip, { rig, body, outline: outlineOf(rig, rig.parts), fall });
}

/** Who dies. */
type Dying = {
  rig: Posed;
  body: Body;
  outline: Outline;
  /** Nothing for a plan's own ending, which may hold its legs up. */
  fall?: Fall;
  /** By name, what gives way and doesn't hold it up: what is in its hand, or an arm that it falls on. */
  limp?: ReadonlySet<string>;
};

/**
 * The clip of a death, put on the ground wherever a pose of the whole rig doesn't say how high that is: on its feet, and in
 * the end on its trunk. Above the ground, a pose says how far its lowest point is from it.
 */
export function fallen(clip: RigAnim, dying: Dying): RigAnim {
  const { rig, outline, limp = new Set() } = dying;
  const own: Outline = (part) => (limp.has(part.name) ? undefined : outline(part));
  const ground = lowestOf(rig, channelsAt(rig, clip, 0), own);
  if (!Number.isFinite(ground)) return clip; // nothing shows
  const isOpen = ({ poses }: RigKey) => poses.some(({ part, y }) => part === "" && y === undefined);
  const hopOf = ({ poses }: RigKey) => Math.min(0, poses.find(({ part }) => part === "")?.y ?? 0);
  const hops = clip.keys.some((key) => hopOf(key) < 0);
  const standing = clip.keys.map((key): RigKey => {
    const channels = channelsAt(rig, clip, key.t);
    const y = (channels.get("")?.y ?? 0) + ground - lowestOf(rig, channels, own) + hopOf(key);
    return isOpen(key) || hopOf(key) < 0 ? keyWith(key, { "": { y } }) : key;
  });
  const last = clip.keys.at(-1);
  if (!last || !isOpen(last)) return keptAboveGround(rig, { ...clip, keys: standing }, outline, limp, !hops);
  const lying = laidDown(channelsAt(rig, clip, last.t), dying);
  // A turn that no earlier key sets would be there from the start.
  const before = clip.keys.slice(0, -1).flatMap(({ poses }) => poses);
  const isSet = (name: string) => name === "" || before.some(({ part, r }) => part === name && r !== undefined);
  const start = channelsAt(rig, clip, 0);
  const late = Object.keys(lying).filter((name) => !isSet(name));
  const unturned = Object.fromEntries(late.map((name) => [name, { r: start.get(name)?.r ?? 0 }]));
  const down = [...standing.slice(0, -1).map((key) => keyWith(key, unturned)), keyWith(last, lying)];
  return keptAboveGround(rig, { ...clip, keys: down }, outline, limp, !hops);
}

/** What puts the trunk of a pose on the ground, and turns the limbs that would hold it up or hang in the air. */
function laidDown(pose: ChannelMap, dying: Dying): Poses {
  const { rig, body, outline, limp } = dying;
  const trunk = boundsOf(pointsOf(rig, pose, onlyOf(outline, body.trunk)));
  if (!Number.isFinite(trunk.bottom)) return {}; // nothing shows
  const whole = pose.get("") as PartChannels;
  const lieAt = (up: number) => {
    const y = whole.y - trunk.bottom - up;
    const channels = new Map(pose).set("", { ...whole, y });
    return { channels, changes: { "": { y }, ...limbsDown(channels, dying, trunk) } };
  };
  const { channels, changes } = lieAt(0);
  const own = rig.parts.filter(({ name }) => !limp?.has(name));
  const under = lowestOf(rig, channels, onlyOf(outline, own)) - GIVE * rigHeight(rig);
  return under > 0 ? lieAt(under).changes : changes; // on its own arm, from where its other limbs reach down
}

/** Turns the limbs of a body that lies there, each as little as it can, and says how. */
function limbsDown(
  channels: ChannelMap,
  { rig, body, outline, fall, limp }: Dying,
  { left, right, top, bottom }: Bounds,
): Poses {
  const changes: Poses = {};
  const height = rigHeight(rig);
  const legs = limbsOf(rig, "leg").map(({ name }) => name);
  const hips = composeRig(rig, channels).flatMap(({ name, m }) => (legs.includes(name) ? [m[4]] : []));
  const middle = hips.length > 1 ? (Math.min(...hips) + Math.max(...hips)) / 2 : (left + right) / 2;
  for (const [limb, parts] of body.limbs) {
    const points = pointsOf(rig, channels, onlyOf(outline, parts));
    const place = composeRig(rig, channels).find(({ name }) => name === limb.name)?.m;
    if (points.length === 0 || !place) continue;
    const joint: Pair = [place[4], place[5]];
    const spread =
      fall === "sinks" && isSpread(rig, limb) ? spreadTurn(joint, points, middle, legs.includes(limb.name)) : 0;
    // A tail goes on pointing where it did, or the body would pass over it.
    const from = fall === "topples" && roleOf(limb) === "tail" ? -(channels.get("")?.r ?? 0) : spread;
    const isHeld = limp?.has(limb.name) && roleOf(limb) !== "arm"; // it slides in the hand before it would sink in
    const isLoose = isHeld || roleOf(limb) === "weapon";
    const isUp = !fall && joint[1] - boundsOf(points).top > lengthOf(joint, points) / 2 && roleOf(limb) === "leg";
    const weight = rig.plan === "biped" && roleOf(limb) === "head" ? LOLL : 1;
    const costs = TURNS.map((turn) => {
      const angle = (from + turn) / 360;
      const [across, down] = [sin(angle), cos(angle)];
      const heights = points.map(([x, y]) => joint[1] + (x - joint[0]) * across + (y - joint[1]) * down);
      const [lowest, highest] = [Math.max(...heights), Math.min(...heights)];
      const [depth, slid] = isHeld ? [0, Math.max(0, lowest)] : [Math.max(0, lowest), 0];
      const raised = isUp ? 0 : Math.max(0, top - bottom - highest + slid);
      const hangs = isUp || fall === "sinks" ? 0 : weight * Math.max(0, -lowest);
      return Math.abs(turn) * (isLoose ? LOOSE : 1) + (100 * (PROP * depth + STICK * (raised + hangs))) / height;
    });
    const turn = from + (TURNS[costs.indexOf(Math.min(...costs))] ?? 0);
    if (turn === 0) continue;
    const posed = channels.get(limb.name) as PartChannels;
    channels.set(limb.name, { ...posed, r: posed.r + turn });
    changes[limb.name] = { r: posed.r + turn };
  }
  return changes;
}

/** Legs and wings go down to the sides of a body that sinks, and so does a neck, or the upper half of a centaur. */
function isSpread(rig: Posed, part: RigPart): boolean {
  const role = roleOf(part);
  if (role === "leg" || role === "wing") return true;
  return isNeck(rig, part) || (role === "body" && carriesHead(rig, part) && isUpperHalf(rig, part));
}

function isNeck(rig: Posed, part: RigPart): boolean {
  return roleOf(part) === "other" && carriesHead(rig, part);
}

function carriesHead({ parts }: Posed, { name }: RigPart): boolean {
  return parts.some((one) => one.parent === name && roleOf(one) === "head");
}

/** Whether a piece of the body stands upright on a wider one. */
function isUpperHalf(rig: Posed, part: RigPart): boolean {
  const sizeOf = (one: RigPart) => {
    const { left, right, top, bottom } = restBounds(rig, [one]);
    return { width: right - left, height: bottom - top };
  };
  const { width, height } = sizeOf(part);
  const others = rig.parts.filter((one) => roleOf(one) === "body" && !chainOf(rig.parts, one).includes(part));
  return height > width && others.some((one) => sizeOf(one).width > width);
}

/** Where parts are at rest. */
function restBounds(rig: Posed, parts: readonly RigPart[]): Bounds {
  return boundsOf(pointsOf(rig, channelsAt(rig, undefined, 0), outlineOf(rig, parts)));
}

/** The turn that lays a limb out to its side: the one it points to, or else the one where it is joined. Feet stay down. */
function spreadTurn(joint: Pair, points: readonly Pair[], middle: number, isLeg: boolean): number {
  const { left, right, top, bottom } = boundsOf(points);
  const [x, y] = [(left + right) / 2 - joint[0], (top + bottom) / 2 - joint[1]];
  const goesRight = Math.abs(x) > Math.abs(y) / 2 ? x > 0 : joint[0] > middle;
  const drop = Math.min(1, Math.max(0, -joint[1] / lengthOf(joint, points)));
  const toGround = isLeg ? (Math.asin(drop) * 180) / Math.PI : 0;
  const droop = Math.max(DROOP, toGround);
  const turn = (goesRight ? droop : 180 - droop) - (Math.atan2(y, x) * 180) / Math.PI;
  return turn - 360 * Math.round(turn / 360);
}

function lengthOf(joint: Pair, points: readonly Pair[]): number {
  return Math.max(...points.map((point) => Math.hypot(point[0] - joint[0], point[1] - joint[1])));
}

type Bounds = Record<"left" | "right" | "top" | "bottom", number>;

function boundsOf(points: readonly Pair[]): Bounds {
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)];
  return { left: Math.min(...xs), right: Math.max(...xs), top: Math.min(...ys), bottom: Math.max(...ys) };
}

function outlineOf(rig: Posed, parts: readonly RigPart[]): Outline {
  return (part) => (parts.includes(part) ? partCorners(rig, part) : undefined);
}

/** A part and all that it hangs from, upward. */
function chainOf(parts: readonly RigPart[], part: RigPart, below: readonly RigPart[] = []): RigPart[] {
  const chain = [...below, part];
  const above = parts.find(({ name }) => name === part.parent);
  return above && !chain.includes(above) ? chainOf(parts, above, chain) : chain;
}

/** What lies on the ground, and the limbs that give way to it: each with all that it carries, behind what it hangs from. */
export type Body = { trunk: readonly RigPart[]; limbs: ReadonlyMap<RigPart, readonly RigPart[]> };

export function bodyApart({ parts }: Pick<Rig, "parts">, isLimb: (part: RigPart) => boolean): Body {
  const trunk: RigPart[] = [];
  const limbs = new Map<RigPart, RigPart[]>();
  for (const chain of parts.map((part) => chainOf(parts, part)).sort((a, b) => a.length - b.length)) {
    const [part] = chain as [RigPart];
    const limb = chain.find(isLimb);
    if (limb) limbs.set(limb, [...(limbs.get(limb) ?? []), part]);
    else trunk.push(part);
  }
  return { trunk, limbs };
}

function bodyOf(rig: Rig, fall: Fall): Body {
  const isLimb = (part: RigPart) => LIMBS.includes(roleOf(part));
  const lolls = (part: RigPart) => isLimb(part) || roleOf(part) === "head" || isSpread(rig, part);
  // A body can be all head, or nothing but limbs.
  const bodies = { topples: [isLimb], sinks: [lolls, isLimb], flattens: [] }[fall].map((one) => bodyApart(rig, one));
  return bodies.find(({ trunk }) => trunk.some(({ hidden }) => !hidden)) ?? { trunk: rig.parts, limbs: new Map() };
}
