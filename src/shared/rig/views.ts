/** The sides that a rig is drawn from, and the same rig at another size. */

import type { Facing } from "../design/records/primitives.ts";
import type { Rig, RigAnim, RigMotion, RigView } from "../design/records/rig.ts";
import { round3 } from "../numbers.ts";
import type { Point } from "../pictures/raster.ts";

type Side = Omit<Rig, "views">;

export function rigFacings({ views }: Pick<Rig, "views">): Facing[] {
  return ["side", ...(["down", "up"] as const).filter((facing) => views?.[facing])];
}

/** The rig as seen from there: the side's where it has no view of its own. */
export function rigFor(rig: Rig, facing: Facing): Rig {
  const view = facing === "side" ? undefined : rig.views?.[facing];
  if (!view) return rig;
  const { plan, height, sheet } = rig;
  return { plan, ...(height !== undefined && { height }), ...viewOf(view), ...(sheet && { sheet }) };
}

export function viewOf({ parts, anims, sockets, motion, match }: RigView): RigView {
  return { parts, anims, sockets, motion, ...(match !== undefined && { match }) };
}

/** Puts what `rigFor` gave back, edited. */
export function withFacing(rig: Rig, facing: Facing, edited: Rig): Rig {
  if (facing !== "side") return { ...rig, views: { ...rig.views, [facing]: viewOf(edited) } };
  const { views: _, ...side } = edited;
  return { ...side, ...(rig.views && { views: rig.views }) };
}

/** The rig for an object k times as tall. */
export function scaleRig(rig: Rig, k: number): Rig {
  if (Math.abs(k - 1) < 1e-9) return rig;
  const { views, ...side } = rig;
  if (!views) return scaleSide(side, k);
  const { down, up } = views;
  const scaled = (view: RigView) => viewOf(scaleSide({ plan: rig.plan, ...view }, k));
  return { ...scaleSide(side, k), views: { ...(down && { down: scaled(down) }), ...(up && { up: scaled(up) }) } };
}

/** Multiplies every length. Angles, stretches, times and fractions of pictures stay as they are. */
export function scaleSide(side: Side, k: number): Side {
  const length = (value: number) => round3(value * k);
  const point = ({ x, y }: Point) => ({ x: length(x), y: length(y) });
  const scaled = <Fields extends object, Name extends keyof Fields>(fields: Fields, ...names: Name[]): Fields => {
    const copy = { ...fields };
    for (const name of names) {
      const value = copy[name];
      if (typeof value === "number") copy[name] = length(value) as Fields[Name];
    }
    return copy;
  };
  const motion: RigMotion = {
    ...scaled(side.motion, "leanSpeed"),
    ...(side.motion.pivot && { pivot: point(side.motion.pivot) }),
    follow: side.motion.follow.map((follow) => scaled(follow, "speed")),
  };
  return {
    ...scaled(side, "height"),
    parts: side.parts.map((part) => ({ ...scaled(part, "height", "width"), at: point(part.at) })),
    anims: side.anims.map((anim): RigAnim => {
      const keys = anim.keys.map((key) => ({ ...key, poses: key.poses.map((pose) => scaled(pose, "x", "y")) }));
      return { ...scaled(anim, "stride"), keys };
    }),
    sockets: side.sockets.map((socket) => scaled(socket, "x", "y")),
    motion,
  };
}
