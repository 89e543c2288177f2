/**
 * Rig animations written as code. Phases count whole turns. Numbers are rounded, so that the clips stored in a design
 * stay short and come out the same each time.
 */
import type { RigAnim, RigEase, RigEvent, RigKey } from "../design/records/rig.ts";
import type { RigPose } from "../design/records/rig-part.ts";
import { round3, round4 } from "../numbers.ts";
import type { Point } from "../pictures/raster.ts";

/** Channel values by part; "" poses the whole rig. */
export type Poses = { [part: string]: Omit<RigPose, "part"> };

const TAU = 2 * Math.PI;

export function sin(turns: number): number {
  return Math.sin(turns * TAU);
}

export function cos(turns: number): number {
  return Math.cos(turns * TAU);
}

/** A point turned about another, degrees clockwise on screen. */
export function turnAbout(p: Point, about: Point, deg: number): Point {
  const [x, y, turns] = [p.x - about.x, p.y - about.y, deg / 360];
  return { x: about.x + x * cos(turns) - y * sin(turns), y: about.y + x * sin(turns) + y * cos(turns) };
}

export function posesOf(poses: Poses): RigPose[] {
  return Object.entries(poses).map(([part, channels]) => {
    const values = Object.entries(channels).filter(([, value]) => value !== undefined);
    const written = values.map(([channel, value]) => [channel, typeof value === "number" ? round3(value) : value]);
    return { part, ...Object.fromEntries(written) };
  });
}

/** Keys spread evenly over a loop, which wraps from the last to the first. */
export function cycle(length: number, count: number, pose: (phase: number) => Poses): RigKey[] {
  return Array.from({ length: count }, (_, i) => {
    return { t: round4((i / count) * length), ease: "linear", poses: posesOf(pose(i / count)) };
  });
}

export function keys(list: readonly [time: number, poses: Poses, ease?: RigEase][]): RigKey[] {
  return list.map(([time, poses, ease = "smooth"]) => ({ t: round4(time), ease, poses: posesOf(poses) }));
}

export function anim(
  name: string,
  length: number,
  loop: boolean,
  keyPoses: RigKey[],
  { events = [], stride, over }: { events?: RigEvent[]; stride?: number; over?: boolean } = {},
): RigAnim {
  return {
    name,
    length: round4(length),
    loop,
    keys: keyPoses,
    events,
    ...(stride && { stride: round4(stride) }),
    ...(over && { layer: "over" }),
  };
}

/** A pose that is held. */
export function held(name: string, length: number, poses: Poses): RigAnim {
  return anim(name, length, true, keys([[0, poses]]));
}

/** A jolt to a pose, and back to rest, over whatever plays. */
export function jolt(name: string, length: number, poses: Poses, rest: Poses): RigAnim {
  return anim(
    name,
    length,
    false,
    keys([
      [0, poses, "step"],
      [length, rest],
    ]),
    { over: true },
  );
}

/** When a blow begins and ends to count. */
export function hit(from: number, to: number): RigEvent[] {
  return [
    { t: round4(from), type: "hit" },
    { t: round4(to), type: "hit_end" },
  ];
}

/** When the feet touch the ground. */
export function steps(first: number, second: number): RigEvent[] {
  return [first, second].map((t) => ({ t: round4(t), type: "step" }));
}
