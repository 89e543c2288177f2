/** How far each stage of an object is, in a word for its chip, and the one thing to do next. */
import { isRigged } from "../brief/animation-methods.ts";
import type { Design } from "../design/design.ts";
import type { BoardNode } from "../design/records/node.ts";
import { type AttentionItem, type Busy, framesBusy, isBusy, rigParts } from "./attention.ts";
import { sheetChanges } from "./concepts.ts";
import { jobKey } from "./generating.ts";
import { rigOutdated } from "./outdated.ts";
import { formatCents } from "./prices.ts";
import { type Stage, slotOf, takesSheet } from "./stages.ts";

/**
 * "partial" means that something is there but the stage still lacks something; "stale" means that
 * it was made and what it was made from has changed since.
 */
export type StageState = "empty" | "busy" | "partial" | "stale" | "made";

/** The states of the stages that an object shows. */
export type StageStates = Partial<Record<Stage, StageState>>;

/**
 * The mark that `chipOf` shows for a made stage without problems.
 */
export const CHIP = { made: "✓" } as const;

/**
 * Stages left out here fall back to "Working…" in `chipOf`.
 */
const BUSY_CHIP: Readonly<Partial<Record<Stage, string>>> = {
  sheet: "Drawing…",
  concept: "Drawing…",
  rig: "Cutting parts…",
  autotile: "Making edges…",
  animations: "Animating…",
};
/**
 * Animations have no entry, so without any they read "Empty", the fallback in `chipOf`.
 */
const EMPTY_CHIP: Readonly<Partial<Record<Stage, string>>> = {
  sheet: "Not drawn",
  concept: "Not drawn",
  rig: "No parts",
  autotile: "No edges",
};

/** `items` are what the object needs, worked out for the same jobs. */
export function stageStates(
  design: Design,
  object: BoardNode,
  items: readonly AttentionItem[],
  busy?: Busy,
): StageStates {
  const { id, description, imagePrompt, image, sheet, terrain } = object;
  // A ghost counts as off, so a stage that is merely offered gets no key in the result.
  const isOn = (stage: "rig" | "autotile" | "animations") => slotOf(design, object, stage) === "on";
  // Either text will do for the brief, but blanks alone don't count. The style has no empty state.
  const states: StageStates = {
    brief: description.trim() || imagePrompt.trim() ? "made" : "empty",
    style: "made",
  };
  if (takesSheet(object)) {
    // Without a sheet this stays falsy and nullish, which lets the `??` on the next line turn it
    // into "empty".
    const drawn = sheet && (sheetChanges(design, object).length > 0 ? "stale" : "made");
    // A running job comes first: a stale sheet that is being redrawn reads "busy", not "stale".
    states.sheet = busy?.has(jobKey.sheet(id)) ? "busy" : (drawn ?? "empty");
  }
  // Whether the concept is old is read from `items` and not worked out again, so `items` must
  // belong to this same object and design. An item of another kind on the concept stage doesn't
  // make it stale.
  const isOld = items.some(({ stage, kind }) => stage === "concept" && kind === "concept");
  const concept = image && (isOld ? "stale" : "made");
  states.concept = busy?.has(jobKey.concept(id)) ? "busy" : (concept ?? "empty");
  if (isOn("rig")) states.rig = rigState(object, busy);
  // A terrain that was added but has no sheet yet is "empty". Autotiling has no stale state.
  if (isOn("autotile")) states.autotile = busy?.has(jobKey.terrain(id)) ? "busy" : terrain?.sheet ? "made" : "empty";
  if (isOn("animations")) states.animations = animationsState(design, object, items, busy);
  return states;
}

/**
 * The order of the checks decides: with 3 parts drawn and 2 undrawn the rig is "partial" even if
 * the drawn ones are outdated, because `rigOutdated` is asked once nothing is left to draw.
 */
function rigState(object: BoardNode, busy?: Busy): StageState {
  if (busy?.has(jobKey.rig(object.id))) return "busy";
  const { drawn, undrawn } = rigParts(object);
  if (drawn === 0) return "empty";
  if (undrawn > 0) return "partial";
  return rigOutdated(object) ? "stale" : "made";
}

function animationsState(design: Design, object: BoardNode, items: readonly AttentionItem[], busy?: Busy): StageState {
  const needs = items.filter(({ stage }) => stage === "animations");
  // What the stage comes to when there is something to play: open needs hold it at "partial".
  const rest = needs.length > 0 ? "partial" : "made";
  // A rigged object plays its rig's moves, so frames are left out of account: it returns here and
  // can't become "busy" or "stale" below.
  if (isRigged(design, object)) return object.rig?.anims.length ? rest : "empty";
  if (framesBusy(object.id, busy)) return "busy";
  // Outdated frames win over other needs, so an object that also lacks a state reads "stale" and
  // not "partial".
  if (needs.some(({ kind }) => kind === "frames")) return "stale";
  return object.animations.some(({ sheet }) => sheet) ? rest : "empty";
}

/** `items` are those of the stage. */
export function chipOf(stage: Stage, state: StageState, items: readonly AttentionItem[]): string {
  switch (state) {
    case "busy":
      return BUSY_CHIP[stage] ?? "Working…";
    case "empty":
      return EMPTY_CHIP[stage] ?? "Empty";
    case "partial":
      // The chip names the most pressing need. The fallback covers a stage that is partial while
      // no item was passed for it.
      return firstOf(items)?.short ?? "Needs data";
    case "stale":
      return "Out of date";
    case "made":
      // A stage can be made and still have a problem, which must not hide behind the check mark.
      return items.some(({ group }) => group === "problems") ? "Problem" : CHIP.made;
  }
}

/**
 * The first error wins over anything listed before it; without errors the given order decides. An
 * empty list gives undefined.
 */
function firstOf(items: readonly AttentionItem[]): AttentionItem | undefined {
  return items.find(({ severity }) => severity === "error") ?? items[0];
}

export type NextStep = {
  text: string;
  tone: "busy" | "ready" | "problem" | "stale" | "todo";
  /** What it stands for, when the object needs something. */
  item?: AttentionItem;
};

/**
 * Keyed by the `group` of an item, so a new group needs a tone here before `nextStep` can show it.
 */
const TONES = { problems: "problem", outdated: "stale", notDrawn: "todo", needsData: "todo" } as const;

export function nextStep(items: readonly AttentionItem[], objectId: string, busy?: Busy): NextStep {
  // Running work hides whatever else the object needs, and no `item` is returned with it.
  if (isBusy(objectId, busy))
    return { text: busy?.has(jobKey.concept(objectId)) ? "Drawing…" : "Working…", tone: "busy" };
  const item = firstOf(items);
  if (!item) return { text: "Ready", tone: "ready" };
  const [action] = item.actions;
  // Compared with undefined and not by truth, so that a price of 0 still counts as a price and is
  // shown.
  const isDrawing = item.kind === "notDrawn" && action?.cents !== undefined;
  // An undrawn object whose first action has a price shows that action's label and price, such as
  // "Draw" followed by the formatted 4 cents. Any other need shows its own short text.
  const text = isDrawing ? `${action.label} · ${formatCents(action.cents ?? 0)}` : item.short;
  return { text, tone: TONES[item.group], item };
}
