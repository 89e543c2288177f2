/**
 * Rig animations written as code. Phases count whole turns. Numbers are rounded, so that the clips stored in a design
 * stay short and come out the same each time.
 */
import type { RigAnim, RigEase, RigEvent, RigKey } from "../design/records/rig.ts";
import type { RigPose } from "../design/records/rig-part.ts";

/** Channel values by part; "" poses the whole rig. */
export type Poses = { [part: string]: Omit<RigPose, "part"> };

const TAU = 2 * Math.PI;

function rounded(value: number, scale: number): number {
  return Math.round(value * scale) / scale + 0; // a plain result could be -0
}

/** To four decimals, halves up. */
export function round(value: number): number {
  return rounded(value, 1e4);
}

export function sin(turns: number): number {
  return Math.sin(turns * TAU);
}

export function cos(turns: number): number {
  return Math.cos(turns * TAU);
}

export function posesOf(poses: Poses): RigPose[] {
  return Object.entries(poses).map(([part, channels]) => {
    const values = Object.entries(channels).filter(([, value]) => value !== undefined);
    const written = values.map(([channel, value]) => [
      channel,
      typeof value === "number" ? rounded(value, 1e3) : value,
    ]);
    return { part, ...Object.fromEntries(written) };
  });
}

/** Keys spread evenly over a loop, which wraps from the last to the first. */
export function cycle(length: number, count: number, pose: (phase: number) => Poses): RigKey[] {
  return Array.from({ length: count }, (_, i) => {
    return { t: round((i / count) * length), ease: "linear", poses: posesOf(pose(i / count)) };
  });
}

export function keys(list: readonly [time: number, poses: Poses, ease?: RigEase][]): RigKey[] {
  return list.map(([time, poses, ease = "smooth"]) => ({ t: round(time), ease, poses: posesOf(poses) }));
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
    length: round(length),
    loop,
    keys: keyPoses,
    events,
    ...(stride && { stride: round(stride) }),
    ...(over && { layer: "over" }),
  };
}
