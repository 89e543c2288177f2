/** The stages in which an object is made: adding and removing them, and settling what is out of date. Nothing is drawn. */

import type { Design } from "../../../shared/design/design.ts";
import { byId } from "../../../shared/design/lookup.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import type { Edit } from "../../../shared/edits/edit.ts";
import {
  conceptChanges,
  conceptReason,
  earlierConcepts,
  keepConceptEdit,
  restoreConceptEdit,
} from "../../../shared/planning/concepts.ts";
import type { EstimateJob } from "../../../shared/planning/estimate.ts";
import { keepFramesEdits, keepRigEdit, outdatedAnimations, rigOutdated } from "../../../shared/planning/outdated.ts";
import { formatCents } from "../../../shared/planning/prices.ts";
import {
  addStageEdits,
  cuttable,
  type OptionalStage,
  removeStageEdits,
  STAGE_LABEL,
} from "../../../shared/planning/stages.ts";
import type { ToolInput } from "../../../shared/tools/catalog.ts";
import { type ToolOutput, toolError, toolOk } from "../../../shared/tools/tool.ts";
import { counted, listed } from "../../../shared/words.ts";
import { priceOf } from "../call/art-job.ts";
import { applied, oneStep } from "../call/edit-game.ts";
import { noObject } from "../call/find-object.ts";
import type { ToolContext, ToolHandlers } from "../handler.ts";
import { versionText } from "./blueprint.ts";

export const BLUEPRINT_HANDLERS: Pick<
  ToolHandlers,
  "add_stage" | "remove_stage" | "keep_as_is" | "use_concept_version"
> = {
  add_stage({ id, stage }, call) {
    const { game } = call;
    const object = byId(game.design.board).get(id);
    if (!object) return toolError(noObject(id));
    const plan = addStageEdits(game.design, object, stage);
    if (!plan.ok) return toolError(plan.error);
    if (plan.edits.length === 0) return toolOk(`${object.name} has its ${STAGE_LABEL[stage]} stage already.`, { id });
    const also = plan.fallout.length > 0 ? ` Also: ${plan.fallout.join("; ")}.` : "";
    const added = `Added the ${STAGE_LABEL[stage]} stage to ${object.name}, free: nothing is drawn yet.${also}`;
    return applied(game, oneStep(plan.edits), (design) => `${added} ${drawNext(call, design, id, stage)}`, { id });
  },

  remove_stage({ id, stage }, { game }) {
    const object = byId(game.design.board).get(id);
    if (!object) return toolError(noObject(id));
    const plan = removeStageEdits(game.design, object, stage);
    if (!plan.ok) return toolError(plan.error);
    if (plan.edits.length === 0) return toolOk(`${object.name} has no ${STAGE_LABEL[stage]} stage.`, { id });
    const gone = plan.fallout.length > 0 ? ` With it: ${plan.fallout.join("; ")}.` : "";
    const removed = `Removed the ${STAGE_LABEL[stage]} stage from ${object.name}.${gone} The user can undo it.`;
    return applied(game, oneStep(plan.edits), removed, { id });
  },

  keep_as_is({ id, stage }, { game }) {
    const object = byId(game.design.board).get(id);
    if (!object) return toolError(noObject(id));
    const kept = KEEP[stage](object, game.design);
    if (!kept.ok || !kept.edits) return kept;
    return applied(game, oneStep(kept.edits), kept.text, { id });
  },

  use_concept_version({ id, imageId }, { game }) {
    const object = byId(game.design.board).get(id);
    if (!object) return toolError(noObject(id));
    const { name } = object;
    const wanted = imageId.trim();
    if (object.image?.id === wanted) return toolOk(`${wanted} is ${name}'s concept already.`, { id });
    const edit = restoreConceptEdit(object, wanted);
    if (!edit) {
      const earlier = earlierConcepts(object).map(versionText).join(", ");
      const others = earlier ? `Its earlier concepts: ${earlier}.` : "It has no earlier concepts.";
      return toolError(`${name} has no earlier concept ${wanted}. ${others}`);
    }
    const restored = `${name}'s concept is ${wanted} again; the one it replaced is kept as a version.`;
    return applied(game, edit, (design) => [restored, ...drawnFrom(design, id)].join(" "), { id });
  },
};

type Kept = Exclude<ToolOutput, { ok: true }> | { ok: true; text: string; data?: object; edits?: Edit[] };

/** What keeping a stage's work as it is comes to: edits and what they did, or why there is nothing to do. */
const KEEP: Record<ToolInput<"keep_as_is">["stage"], (object: BoardNode, design: Design) => Kept> = {
  concept(object, design) {
    const { id, name, image } = object;
    if (!image) return { ok: false, error: `${name} has no concept yet.` };
    const reason = conceptReason(conceptChanges(design, object)).replace(/\.$/, "");
    const edit = keepConceptEdit(design, object);
    if (!reason || !edit) return { ok: true, text: `${name}'s concept is current: nothing to keep.`, data: { id } };
    const why = reason.charAt(0).toLowerCase() + reason.slice(1);
    return { ok: true, text: `Kept ${name}'s concept as it is (${why}); it's current now.`, edits: [edit] };
  },

  rig(object) {
    const { id, name, rig } = object;
    const edit = rigOutdated(object) ? keepRigEdit(object) : null;
    if (edit) {
      const text = `Kept ${name}'s rig parts as they are; they count as cut from its current concept now.`;
      return { ok: true, text, edits: [edit] };
    }
    const text = rig?.sheet ? `${name}'s rig parts are current: nothing to keep.` : `${name} has no drawn rig parts.`;
    return { ok: true, text, data: { id } };
  },

  animations(object) {
    const { id, name } = object;
    const outdated = outdatedAnimations(object);
    if (outdated.length === 0) {
      const text = `None of ${name}'s animations were drawn from an earlier concept: nothing to keep.`;
      return { ok: true, text, data: { id } };
    }
    const one = outdated.length === 1;
    const states = listed(outdated.map((animation) => animation.name));
    const count = one ? "it is; it counts" : "they are; they count";
    const text = `Kept ${states} as ${count} as drawn from ${name}'s current concept now.`;
    return { ok: true, text, edits: keepFramesEdits(object) };
  },

  mechanics: ({ id, name }) => ({
    ok: true,
    text: `${name}'s mechanics have nothing to keep: when How it plays changed, bring them into line with write_mechanic.`,
    data: { id },
  }),
};

/** Which of an object's parts and animations fit its present picture, and which don't. */
function drawnFrom(design: Design, id: string): string[] {
  const object = byId(design.board).get(id);
  if (!object) return [];
  const current = object.image?.id;
  const back = object.animations.filter(({ sheet, side, up }) =>
    [sheet, side, up].some((frames) => frames && frames.base === current),
  );
  const parts = (are: boolean | undefined) => (are ? ["its rig parts"] : []);
  const states = (count: number) => (count > 0 ? [counted(count, "animation")] : []);
  const fits = [...parts(!!object.rig?.sheet && object.rig.sheet.from === current), ...states(back.length)];
  const stale = [...parts(rigOutdated(object)), ...states(outdatedAnimations(object).length)];
  return [
    ...(fits.length > 0 ? [`Drawn from it, current again: ${listed(fits)}.`] : []),
    ...(stale.length > 0
      ? [`Drawn from another concept, out of date now: ${listed(stale)} (keep_as_is keeps them).`]
      : []),
  ];
}

/** Which tool draws a stage that was just added, and what that costs. */
function drawNext(call: ToolContext, design: Design, id: string, stage: OptionalStage): string {
  const object = byId(design.board).get(id);
  if (!object) return "";
  const price = (job: EstimateJob) => formatCents(priceOf(call, design, job));
  const concept = object.image ? "a new concept" : "the concept";
  const first = cuttable(design, object)
    ? ` (it draws ${concept} first: ${price({ kind: "concepts", ids: [id] })} more)`
    : "";
  switch (stage) {
    case "rig":
      return `generate_rig draws its parts (${price({ kind: "parts", id })})${first}, when the user asks.`;
    case "animations": {
      const idle = price({ kind: "frames", id, animations: object.animations.map((animation) => animation.id) });
      return `It starts with idle; set_animation adds more states, and generate_animations draws them (idle ${idle})${first}, when the user asks.`;
    }
    case "autotile":
      return `generate_terrain_art makes its edges and corners (${price({ kind: "autotile", id })}), when the user asks.`;
  }
}
