/** Cut-out rigs: the parts that an object is posed by, and its animations as key poses. Nothing is drawn here. */

import { isRigged } from "../../../shared/brief/animation-methods.ts";
import type { Design } from "../../../shared/design/design.ts";
import { byId } from "../../../shared/design/lookup.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { Rig, RigAnim, type RigKey } from "../../../shared/design/records/rig.ts";
import { RigPart, type RigPlan, type RigPose } from "../../../shared/design/records/rig-part.ts";
import { type Edit, type Failure, fail } from "../../../shared/edits/edit.ts";
import { applyPatch } from "../../../shared/edits/patches.ts";
import { round4 } from "../../../shared/numbers.ts";
import { removeStageEdits } from "../../../shared/planning/stages.ts";
import { fitRig } from "../../../shared/rig/bodies/fit.ts";
import { guessPlan } from "../../../shared/rig/bodies/guess-plan.ts";
import { withRoleClips } from "../../../shared/rig/role-clips.ts";
import { displayHeight } from "../../../shared/scale/sizes.ts";
import type { ToolInput } from "../../../shared/tools/catalog.ts";
import { type ToolOutput, toolError, toolOk } from "../../../shared/tools/tool.ts";
import { counted } from "../../../shared/words.ts";
import { fittedRig, rigEdit, STALE } from "../../art/rigs/fit-rig.ts";
import { artHost } from "../../art/road/art-host.ts";
import { inPlainWords } from "../../games/files.ts";
import type { ProjectSession } from "../../session/project-session.ts";
import { applied } from "../call/edit-game.ts";
import { noObject } from "../call/find-object.ts";
import type { ToolHandlers } from "../handler.ts";

const NEW_PART = { description: "", at: { x: 0, y: 0 }, pivot: { x: 0.5, y: 0.5 }, height: 1, z: 0 };

export const RIG_HANDLERS: Pick<ToolHandlers, "set_rig" | "set_rig_animation" | "remove_rig_animation"> = {
  async set_rig(input, { game }) {
    for (;;) {
      const output = await setRig(input, game);
      if (output.ok || output.error !== STALE.error) return output;
    }
  },

  set_rig_animation(input, { game }) {
    const { objectId, name, facing, keys, ...fields } = input as AnimationInput;
    let done = "";
    const written = ({ board }: Design): Edit | Failure => {
      const object = byId(board).get(objectId);
      if (!object) return fail(noObject(objectId));
      const { rig } = object;
      if (!rig) return fail(`${object.name} has no rig; set_rig gives it one.`);
      const side = facing ? rig.views?.[facing] : rig;
      if (!side) {
        const way = "fit_rig gives a top-down character one from its views, generate_rig draws its parts";
        return fail(`${object.name}'s rig has no ${facing === "down" ? "front" : "back"} yet: ${way}.`);
      }
      const before = side.anims.find((anim) => anim.name === name) ?? RigAnim.parse({ name });
      const anim = { ...applyPatch(before, fields), ...(keys && { keys: keysOf(keys) }) };
      const how = [
        counted(anim.keys.length, "key"),
        `${anim.length}s`,
        ...(anim.loop ? ["loops"] : []),
        ...(anim.layer === "over" ? ["over the animation underneath"] : []),
      ].join(", ");
      done = `Set ${object.name}'s "${name}"${fromSide(facing)} (${how}).`;
      return { type: "rig.anim", nodeId: objectId, anim, ...(facing && { facing }) };
    };
    return applied(game, written, () => done, { id: objectId });
  },

  remove_rig_animation({ objectId, name, facing }, { game }) {
    const object = byId(game.design.board).get(objectId);
    if (!object) return toolError(noObject(objectId));
    const edit: Edit = { type: "rig.anim.remove", nodeId: objectId, name, ...(facing && { facing }) };
    const done = `Removed ${object.name}'s "${name}" rig animation${fromSide(facing)}.`;
    return applied(game, edit, done, { id: objectId });
  },
};

/** Fails with STALE when the object has changed while its rig was made. */
async function setRig({ objectId, remove, ...input }: ToolInput<"set_rig">, game: ProjectSession): Promise<ToolOutput> {
  const { design } = game;
  const object = byId(design.board).get(objectId);
  if (!object) return toolError(noObject(objectId));
  const { id, name, kind } = object;
  if (remove) {
    if (!object.rig && !isRigged(design, object)) {
      return toolOk(`${name} has no rig: it animates by drawn frames.`, { id });
    }
    const plan = removeStageEdits(design, object, "rig");
    const gone = plan.ok && plan.fallout.length > 0 ? ` With it: ${plan.fallout.join("; ")}.` : "";
    const edit: Edit = { type: "node.update", id, patch: { animateBy: "frames", rig: null } };
    return applied(game, edit, `Removed ${name}'s rig; it animates by drawn frames now.${gone}`);
  }
  if (kind !== "character" && kind !== "creature" && !object.rig && !input.plan) {
    return toolError(`${name} is a ${kind}; rigs are for characters and creatures (give a plan to rig it anyway).`);
  }
  const start = await startingRig(game, object, input.plan);
  const rig = writtenRig(design, object, start, input);
  if (typeof rig === "string") return toolError(rig);
  return applied(game, (live) => rigEdit({ design, object }, live, rig), rigSummary(name, rig), { id });
}

function fromSide(facing: "down" | "up" | undefined): string {
  return facing ? ` from the ${facing === "down" ? "front" : "back"}` : "";
}

type Changes = Omit<ToolInput<"set_rig">, "objectId" | "remove">;

/** The object's rig with what was asked for, or why that can't be. */
function writtenRig(
  design: Design,
  object: BoardNode,
  rig: Rig,
  { parts = [], sockets, motion, defaults }: Changes,
): Rig | string {
  const height = displayHeight(design.style, object);
  const written = [...rig.parts];
  for (const { name, ...patch } of parts as { name: string; [field: string]: unknown }[]) {
    const index = written.findIndex((part) => part.name === name);
    const { height: size, at } = patch as { height?: number; at?: { x?: number; y?: number } };
    if (index < 0 && (size === undefined || at?.x === undefined || at.y === undefined)) {
      return `New part "${name}" needs height and at {x, y} (and usually pivot and a parent).`;
    }
    const part = applyPatch(written[index] ?? { ...NEW_PART, name }, patch) as RigPart;
    written.splice(index < 0 ? written.length : index, 1, part);
  }
  const changed = {
    ...rig,
    parts: written,
    ...(sockets && { sockets }),
    ...(motion && { motion: applyPatch(rig.motion, motion) }),
  };
  if (!defaults && !(changed.plan === "custom" && changed.anims.length === 0)) return changed;
  const valid = RigPart.array().safeParse(changed.parts); // clips are made for whole parts; the edit says what is wrong
  return valid.success ? withRoleClips({ ...changed, parts: valid.data }, changed.height ?? height) : changed;
}

/** The rig that the changes are made to: a plan's, keeping what was drawn; the object's own; or one that suits its words. */
async function startingRig(game: ProjectSession, object: BoardNode, plan: RigPlan | undefined): Promise<Rig> {
  const { design } = game;
  const height = displayHeight(design.style, object);
  if (plan && plan !== "custom") {
    const isDrawn = object.image?.sprite && object.rig?.parts.some(({ image }) => image);
    if (isDrawn) {
      return fittedRig(artHost(game), design, object, { plan, planAnimations: true }).catch((error) => {
        throw new Error(`${object.name}'s rig couldn't be fitted to the ${plan} plan: ${inPlainWords(error)}`);
      });
    }
    return fitRig(plan, height, undefined, object.rig, object.name);
  }
  if (object.rig) return object.rig;
  if (plan === "custom") return Rig.parse({ plan, height });
  return fitRig(guessPlan(object), height, undefined, undefined, object.name);
}

function rigSummary(name: string, { plan, parts, anims }: Rig): string {
  const made = `${counted(parts.length, "part")}, ${counted(anims.length, "animation")}`;
  const undrawn = parts.filter(({ of, image }) => of === undefined && !image).length;
  const missing =
    undrawn > 0
      ? ` ${counted(undrawn, "part")} ${undrawn === 1 ? "isn't" : "aren't"} drawn yet: generate_rig draws them.`
      : "";
  return `${name} is a ${plan} rig: ${made} (${anims.map((anim) => anim.name).join(", ")}).${missing}`;
}

type KeyRow = RigPose & { t: number; ease?: RigKey["ease"] };

/** Beside these, the fields of the animation that are to change. */
type AnimationInput = { objectId: string; name: string; facing?: "down" | "up"; keys?: KeyRow[] };

/** Rows of one part at one time as keys, each with every part that it poses. Of two rows for a part the later one counts. */
function keysOf(rows: readonly KeyRow[]): RigKey[] {
  const keys = new Map<number, { t: number; ease: RigKey["ease"]; poses: Map<string, RigPose> }>();
  for (const { t, ease = "smooth", ...pose } of rows) {
    const time = round4(t);
    const key = keys.get(time) ?? { t: time, ease, poses: new Map() };
    key.poses.set(pose.part, { ...key.poses.get(pose.part), ...pose });
    keys.set(time, key);
  }
  return [...keys.values()].toSorted((a, b) => a.t - b.t).map((key) => ({ ...key, poses: [...key.poses.values()] }));
}
