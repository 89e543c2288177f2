/** An object's blueprint and the user's selection, told to the AI with the tool and the price of each thing to be done. */
import type { Design } from "../../../shared/design/design.ts";
import { lintDesign } from "../../../shared/design/lint.ts";
import type { ImageRef } from "../../../shared/design/records/image.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { type ChatContext, describeContext, placeName } from "../../../shared/entities/chat-context.ts";
import { hasOwnStyle } from "../../../shared/look/look-in-use.ts";
import type { AttentionAction, AttentionInput, AttentionItem } from "../../../shared/planning/attention.ts";
import { earlierConcepts } from "../../../shared/planning/concepts.ts";
import type { EstimateJob } from "../../../shared/planning/estimate.ts";
import { type ObjectView, objectView, type StageView } from "../../../shared/planning/object-view.ts";
import { formatCents } from "../../../shared/planning/prices.ts";
import { CHIP } from "../../../shared/planning/stage-states.ts";
import { STAGE_LABEL } from "../../../shared/planning/stages.ts";
import type { ToolName } from "../../../shared/tools/catalog.ts";

const JOB_TOOL = {
  concepts: "generate_object_images",
  parts: "generate_rig",
  frames: "generate_animations",
  autotile: "generate_terrain_art",
  sheet: "draw_concept_sheet",
  breakdown: "break_down_game",
} as const satisfies Record<EstimateJob["kind"], ToolName>;

export function blueprintReport(design: Design, object: BoardNode, input: AttentionInput = {}): string {
  const view = objectView(design, object, { problems: lintDesign(design), ...input });
  const earlier = earlierConcepts(object);
  return [
    `Blueprint of ${object.name} (${headOf(object, view)}.`,
    ended(`Stages: ${view.stages.flatMap((stage) => stageText(object, view.views[stage])).join(" · ")}`),
    ...(view.ghosts.length > 0
      ? [`Can add, free (add_stage): ${view.ghosts.map(({ stage }) => stage).join(", ")}.`]
      : []),
    ...(view.attention.length > 0
      ? ["Needs attention:", ...view.attention.map((item) => itemLine(item, object, view))]
      : ["Nothing needs attention."]),
    ended(`Status: ${view.next.text}`),
    ...(earlier.length > 0 ? [`Earlier concepts (use_concept_version): ${earlier.map(versionText).join(", ")}.`] : []),
  ].join("\n");
}

function headOf({ kind }: BoardNode, { format, roleLabel, defaultPlayer, facts }: ObjectView): string {
  const byDefault = defaultPlayer ? " (the first character, so it's the player until another is picked)" : "";
  const others = facts.slice(1).join(", "); // the role stands first among them
  return `${kind === format ? kind : `${kind} ${format}`}): role ${roleLabel}${byDefault}${others && `; ${others}`}`;
}

function stageText(object: BoardNode, view: StageView | undefined): string[] {
  if (!view) return [];
  const style = hasOwnStyle(object.style) ? "its own (local)" : "the game's";
  const state = view.stage === "style" ? style : view.chip === CHIP.made ? "done" : lower(view.chip);
  return [`${view.label}: ${state}`];
}

function itemLine(item: AttentionItem, object: BoardNode, { rigged, views }: ObjectView): string {
  const { stage, message, severity, kind, actions } = item;
  const ways = actions.flatMap((action) => {
    const tool = toolOf(item, action, object, rigged);
    const disabled = action.disabled ? `; ${lower(action.disabled)}` : "";
    return tool ? [`${action.label} · ${formatCents(action.cents ?? 0)} (${tool}${disabled})`] : [];
  });
  const warning = kind === "concept" ? views.concept?.warning : undefined;
  return [
    `- ${STAGE_LABEL[stage]}${severity === "error" ? " (error)" : ""}: ${message}`,
    ...(ways.length > 0 ? [`${ways.join("; ")}.`] : []),
    ...(warning ? [`Redrawing: ${warning}`] : []),
  ].join(" ");
}

/** The call that does what a button in the window does, if there is one. */
function toolOf(
  { kind, id, stage }: AttentionItem,
  { job }: AttentionAction,
  { animations }: BoardNode,
  rigged: boolean,
): string | undefined {
  if (job?.kind === "frames") {
    const names = animations.filter((animation) => job.animations.includes(animation.id)).map(({ name }) => name);
    return `${JOB_TOOL.frames} ${names.join(", ")}`;
  }
  if (job) return JOB_TOOL[job.kind];
  if (kind === "concept" || kind === "rig" || kind === "frames") return `keep_as_is ${stage}`;
  if (kind === "state") return rigged ? "set_rig_animation" : "set_animation";
  return id === "data:character" ? "write_character" : undefined;
}

/** "img_ab12cd (uploaded 2026-03-01)" */
export function versionText({ id, source, createdAt }: ImageRef): string {
  return `${id} (${source === "uploaded" ? "uploaded" : "drawn"} ${createdAt.slice(0, 10)})`;
}

/** What the user has open and selected in the window. What was deleted since is left out. */
export function selectionReport(design: Design, context: ChatContext): { text: string; data: object } {
  const { tab, page, levelId, selection } = context;
  const selected = selection.filter((one) => describeContext(design, { ...context, selection: [one] }) !== "");
  return {
    text: `The user is on the ${placeName(context)}.\n${describeContext(design, context) || "Nothing is selected."}`,
    data: { tab, ...(page && { page }), ...(levelId !== undefined && { levelId }), selection: selected },
  };
}

function ended(text: string): string {
  return /[.…!?]$/.test(text) ? text : `${text}.`;
}

function lower(text: string): string {
  return text.charAt(0).toLowerCase() + text.slice(1);
}
