/** Keeps bodies out of the ground, which is at 0 with y down. */
import type { RigAnim, RigKey } from "../design/records/rig.ts";
import type { RigPart } from "../design/records/rig-part.ts";
import { type ChannelMap, channelsAt, type PartChannels } from "./channels.ts";
import { type Poses, posesOf, round } from "./clips.ts";
import { apply, bendPoint, limbOf, type Pair } from "./limbs.ts";
import { composeRig, rigHeight } from "./pose.ts";

type Posed = Parameters<typeof composeRig>[0];

/** The corners of what is drawn of a part, in its own space from the top left clockwise; nothing for one left out. */
export type Outline = (part: RigPart) => readonly [Pair, Pair, Pair, Pair] | undefined;

/** Seconds between keys, at most: close enough for the straight way between them to follow a falling body. */
const KEY_GAP = 0.05;
/** How deep a body may lie, in shares of its height, so that the mere corner of a foot doesn't prop it up. */
const GIVE = 0.01;
/** A bent limb can touch the ground anywhere along its sides. */
const SIDE_POINTS = 12;

export function onlyOf(outline: Outline, name: string): Outline {
  return (part) => (part.name === name ? outline(part) : undefined);
}

/** How far down a pose reaches; -Infinity when nothing shows. */
export function lowestOf(rig: Posed, channels: ChannelMap, outline: Outline): number {
  const depths = composeRig(rig, channels).flatMap(({ m, index, show, bend, foot }) => {
    const part = rig.parts[index] as RigPart;
    const corners = show ? outline(part) : undefined;
    if (!corners) return [];
    const limb = limbOf(rig, part);
    if (!limb) return corners.map(([x, y]) => apply(m, x, y)[1]);
    const [[left, top], [right], [, bottom]] = corners;
    return Array.from({ length: SIDE_POINTS + 1 }, (_, i) => top + ((bottom - top) * i) / SIDE_POINTS).flatMap((y) =>
      [left, right].map((x) => apply(m, ...bendPoint(limb, x, y, bend, foot))[1]),
    );
  });
  return Math.max(...depths);
}

/**
 * The clip with the whole rig lifted, at each moment, by what it would sink into the ground that it first stands on. What
 * is held doesn't prop it up, but slides in the hand.
 */
export function keptAboveGround(
  rig: Posed,
  clip: RigAnim,
  outline: Outline,
  held: ReadonlySet<string> = new Set(),
): RigAnim {
  const body: Outline = (part) => (held.has(part.name) ? undefined : outline(part));
  const ground = Math.max(GIVE * rigHeight(rig), lowestOf(rig, channelsAt(rig, clip, 0), body));
  const sunk = (channels: ChannelMap, what: Outline) => Math.max(0, lowestOf(rig, channels, what) - ground);
  const lifts = new Set<string>();
  const liftedAt = (t: number): Poses => {
    const channels = channelsAt(rig, clip, t);
    const moves: Poses = {};
    const lift = (name: string, depth: number) => {
      const pose = channels.get(name) as PartChannels;
      const { x, y } = name === "" ? { x: 0, y: -depth } : raised(rig, channels, name, depth);
      if (depth > 0) lifts.add(name);
      channels.set(name, { ...pose, x: pose.x + x, y: pose.y + y });
      moves[name] = name === "" ? { y: pose.y + y } : { x: pose.x + x, y: pose.y + y };
    };
    lift("", sunk(channels, body));
    for (const { name } of rig.parts.filter((part) => held.has(part.name))) {
      lift(name, sunk(channels, onlyOf(outline, name)));
    }
    return moves;
  };

  const keys = clip.keys.flatMap((key, i): RigKey[] => {
    const from = clip.keys[i - 1]?.t ?? key.t;
    const count = Math.max(1, Math.ceil((key.t - from) / KEY_GAP));
    const between = Array.from({ length: count - 1 }, (_, k): RigKey => {
      const t = round(from + ((key.t - from) * (k + 1)) / count);
      return { t, ease: "linear", poses: posesOf(liftedAt(t)) };
    });
    const moves = posesOf(liftedAt(key.t));
    const others = key.poses.filter(({ part }) => !moves.some((move) => move.part === part));
    const merged = moves.map((move) => ({ ...key.poses.find(({ part }) => part === move.part), ...move }));
    return [...between, { ...key, poses: [...merged, ...others] }];
  });
  return lifts.size > 0 ? { ...clip, keys } : clip;
}

/** How a part moves on what it hangs from, to go straight up. */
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
  return { x: (bx * up) / area, y: (-ax * up) / area };
}
