import type { Facing } from "../../../shared/design/records/primitives.ts";
import type { Rig, RigAnim, RigMotion, RigView } from "../../../shared/design/records/rig.ts";
import type { RigPart } from "../../../shared/design/records/rig-part.ts";
import { round3, rounded } from "../../../shared/numbers.ts";
import type { Point } from "../../../shared/pictures/raster.ts";
import { bendMesh, limbOf, partWidth } from "../../../shared/rig/limbs.ts";
import { rigFor } from "../../../shared/rig/views.ts";

/** Where the game finds a part's picture; null when it has none. */
type PictureOf = (part: string) => string | null;

/**
 * The record that a game poses a character by: lengths in game px from the feet, y down, angles in degrees clockwise,
 * places in pictures as fractions of them. The game's own code reads these names. What isn't set is left out. `texel` says
 * how many pixels the rig's pictures have for a game pixel; `height` is the object's, which the rig must be scaled to already.
 */
export function rigJson(
  rig: Rig,
  height: number,
  texel: number,
  pngOf: (part: string, facing: Facing) => string | null,
) {
  const sideOf = (facing: Facing) => rigJsonSide(rigFor(rig, facing), (part) => pngOf(part, facing));
  const { down, up } = rig.views ?? {};
  const views = { ...(down && { down: sideOf("down") }), ...(up && { up: sideOf("up") }) };
  return {
    version: 1,
    texel,
    height: round3(height),
    plan: rig.plan,
    ...sideOf("side"),
    ...((down || up) && { views }),
  };
}

function rigJsonSide(rig: Rig | (RigView & Pick<Rig, "plan">), pngOf: PictureOf) {
  return {
    parts: rig.parts.map((part) => partJson(rig, part, pngOf)),
    sockets: rig.sockets.map(({ name, part, x, y }) => ({ name, part, x: round3(x), y: round3(y) })),
    motion: motionJson(rig.motion),
    anims: rig.anims.map(animJson),
  };
}

function partJson(rig: Pick<Rig, "parts" | "plan">, part: RigPart, pngOf: PictureOf) {
  const { name, of = name, parent, pin, hidden, at, pivot, height, turn, z, tint, flip } = part;
  return {
    name,
    png: pngOf(of),
    ...(parent !== undefined && { parent }),
    ...(pin && { pin }),
    ...(hidden && { hidden }),
    at: pair(at),
    pivot: pair(pivot),
    width: round3(partWidth(rig, part)),
    height: round3(height),
    ...(turn && { turn: round3(turn) }),
    z,
    ...(tint !== undefined && { tint }),
    ...(flip && { flip }),
    ...bendJson(rig, part),
  };
}

/** A part that bends brings the mesh along that it is drawn on. */
function bendJson(rig: Pick<Rig, "parts" | "plan">, part: RigPart) {
  const limb = limbOf(rig, part);
  if (!limb) return {};
  const { points, uv, triangles } = bendMesh(rig, part, limb);
  const { tip, at, soft, end } = limb;
  const bend = {
    tip: tip.map(round3),
    at,
    soft,
    ...(end !== undefined && { end }),
    points: points.map((point) => point.map(round3)),
    uv: uv.map((point) => point.map((value) => rounded(value, 5))),
    triangles,
  };
  return { bend };
}

function motionJson({ lean, leanSpeed, pivot, follow, blend }: RigMotion) {
  return {
    lean,
    lean_speed: leanSpeed,
    ...(pivot && { pivot: pair(pivot) }),
    follow: follow.map(({ part, channel, amount, speed, lift, stiffness, damping }) => {
      const springs = { amount, speed, lift, stiffness, damping };
      return { part, ...(channel && channel !== "r" && { channel }), ...springs };
    }),
    blend,
  };
}

function animJson({ name, length, loop, stride, layer, keys, events }: RigAnim) {
  return {
    name,
    length,
    loop,
    ...(stride && { stride }),
    ...(layer === "over" && { layer }),
    keys: keys.map(({ t, ease, poses }) => ({ t, ease, poses })),
    events: events.map((event) => ({ t: event.t, type: event.type, ...(event.name && { name: event.name }) })),
  };
}

function pair({ x, y }: Point): [number, number] {
  return [round3(x), round3(y)];
}
