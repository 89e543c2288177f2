/** Larger changes to a rig, and the words that say what they cost. */
import type { BoardNode } from "../../shared/design/records/node.ts";
import { type Rig, RigAnim } from "../../shared/design/records/rig.ts";
import type { RigPart } from "../../shared/design/records/rig-part.ts";
import type { Edit } from "../../shared/edits/edit.ts";
import { RIG_PLANS } from "../../shared/rig/bodies/definitions.ts";
import { fitRig, undrawnFor } from "../../shared/rig/bodies/fit.ts";
import type { BodyPlan } from "../../shared/rig/bodies/plans.ts";
import { untouched } from "../../shared/rig/bodies/untouched.ts";
import { withRoleClips } from "../../shared/rig/role-clips.ts";
import { listed } from "../../shared/words.ts";

/** A part's or a move's name as people read it. */
export const words = (name: string) => name.replaceAll("_", " ");

export const jointName = ({ role }: Pick<RigPart, "role"> = {}) =>
  role === "leg" ? "knee" : role === "arm" ? "elbow" : "joint";
export const endName = ({ role }: Pick<RigPart, "role"> = {}) =>
  role === "leg" ? "foot" : role === "arm" ? "hand" : "end";

/** What a rig loses when it becomes another body: moves that were changed by hand, added parts, and what isn't drawn. */
export function planSwitchLines(rig: Rig, plan: BodyPlan, height: number): string[] {
  if (plan === rig.plan) return [];
  const { label } = RIG_PLANS[plan];
  const { isMove } = untouched(rig, rig.height ?? height);
  const own = rig.anims.filter((move) => !isMove(move)).map(({ name }) => words(name));
  const added = addedParts(rig, plan).map(words);
  const undrawn = rig.parts.some(({ image }) => image) ? undrawnFor(plan, rig) : [];
  return [
    ...(own.length === 1 ? [`its move ${own[0]} goes: ${label} brings its own`] : []),
    ...(own.length > 1 ? [`its moves ${listed(own)} go: ${label} brings its own`] : []),
    ...(added.length === 1 ? [`its part ${added[0]} goes: ${label} has no place for it`] : []),
    ...(added.length > 1 ? [`its parts ${listed(added)} go: ${label} has no place for them`] : []),
    ...(undrawn.length > 0
      ? [
          `${label} has parts that aren't drawn yet (${listed(undrawn.map(words))}): they show as boxes until they're drawn`,
        ]
      : []),
  ];
}

/** What was added to a rig's own plan and isn't in the other: it wouldn't come back with the old body. */
function addedParts({ plan, parts }: Rig, other: BodyPlan): string[] {
  if (plan === "custom") return [];
  const planned = new Set([plan, other].flatMap((one) => RIG_PLANS[one].parts.map(({ name }) => name)));
  return parts.map(({ name }) => name).filter((name) => !planned.has(name));
}

export function planEdit({ id, rig }: BoardNode, plan: BodyPlan, height: number): Edit {
  return { type: "rig.set", nodeId: id, rig: fitRig(plan, height, undefined, rig) };
}

type NeededMove =
  /** With `pose` the move is empty, for the user to pose it. */
  { ok: true; edit: Edit; pose: boolean } | { ok: false; reason: string };

/** Gives a rig a move that the game plays: from what its parts are, where that is known for the move. */
export function neededMoveEdit({ id, rig }: BoardNode, move: string, height: number): NeededMove {
  if (!rig?.parts.length) {
    return { ok: false, reason: "Split the concept into parts first: its moves are poses of them" };
  }
  const has = ({ anims }: Rig) => anims.some(({ name }) => name === move);
  const full = withRoleClips(rig, rig.height ?? height);
  if (has(full) && !has(rig)) return { ok: true, edit: { type: "rig.set", nodeId: id, rig: full }, pose: false };
  return { ok: true, edit: { type: "rig.anim", nodeId: id, anim: RigAnim.parse({ name: move }) }, pose: true };
}

export function moveRemovalLines({ keys }: Pick<RigAnim, "keys">): string[] {
  if (keys.length === 0) return [];
  return [keys.length === 1 ? "its key pose" : `its ${keys.length} key poses`];
}

/** Changes whenever a rig's parts at rest or their pictures do, and not with its moves. */
export function rigShape(rig: Rig | undefined): string {
  const shapeOf = (parts: readonly RigPart[] = []) =>
    parts.map(({ name, at, pivot, height, width, parent, image }) => [
      name,
      at,
      pivot,
      height,
      width,
      parent,
      image?.id,
    ]);
  return JSON.stringify([rig?.parts, rig?.views?.down?.parts, rig?.views?.up?.parts].map(shapeOf));
}
