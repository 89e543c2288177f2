/** Which cards of the Library are selected, and what is done to many objects at once. */

import { playerNode } from "../../shared/design/cast.ts";
import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import { applyEdit } from "../../shared/edits/apply.ts";
import type { Edit } from "../../shared/edits/edit.ts";
import {
  type AttentionGroup,
  type AttentionItem,
  attentionOf,
  type Busy,
  isBusy,
} from "../../shared/planning/attention.ts";
import { deleteObjectEdits } from "../../shared/planning/character-edits.ts";
import { type EstimateJob, estimate } from "../../shared/planning/estimate.ts";
import type { AttentionRow } from "../../shared/planning/library.ts";
import type { EditPlan } from "../state/blueprint.ts";
import { counted, figures, listed } from "../window/words.ts";
import { gathered } from "./paid-jobs.ts";

export type Selection = {
  ids: ReadonlySet<string>;
  /** The card that was clicked last without Shift: ranges begin there. */
  anchor: string | null;
  /** What was selected after that click: a range is laid over it. */
  base: ReadonlySet<string>;
};

export const NO_SELECTION: Selection = { ids: new Set(), anchor: null, base: new Set() };

/** A click on a card with Ctrl, Cmd or Shift. */
export function clickSelect(order: readonly string[], selection: Selection, id: string, isRange: boolean): Selection {
  const from = selection.anchor === null ? -1 : order.indexOf(selection.anchor);
  const to = order.indexOf(id);
  if (isRange && from >= 0 && to >= 0) {
    const range = order.slice(Math.min(from, to), Math.max(from, to) + 1);
    return { ...selection, ids: new Set([...selection.base, ...range]) };
  }
  const ids = new Set(selection.ids);
  if (!ids.delete(id)) ids.add(id);
  return { ids, anchor: id, base: ids };
}

/** The selection without what is no longer on screen. */
export function keepShown(selection: Selection, order: readonly string[]): Selection {
  const { ids, anchor, base } = selection;
  const shown = new Set(order);
  if ([...ids].every((id) => shown.has(id)) && (anchor === null || shown.has(anchor))) return selection;
  const kept = (all: ReadonlySet<string>) => new Set([...all].filter((id) => shown.has(id)));
  return { ids: kept(ids), anchor: anchor !== null && shown.has(anchor) ? anchor : null, base: kept(base) };
}

/** Those of some objects that have no concept, and aren't being drawn. */
export function drawTargets({ board }: Design, ids: readonly string[], busy: Busy): string[] {
  return ids.filter((id) => byId(board).get(id)?.image === undefined && byId(board).has(id) && !busy.has(id));
}

/** What several jobs cost together: concepts can share sheets. */
export function jobsCents(design: Design, jobs: readonly EstimateJob[], model?: string): number {
  return gathered(jobs, false).reduce((sum, job) => sum + estimate(design, job, model).cents, 0);
}

const LINES_MAX = 8;

type Deleted = { name: string; lines: readonly string[] };

/** What deleting some objects takes along, for the question before. */
function deleteLines(deleted: readonly Deleted[]): string[] {
  const [first] = deleted;
  if (!first) return [];
  if (deleted.length === 1) return [...first.lines];
  const linked = deleted.filter(({ lines }) => lines.length > 0);
  const others = deleted.filter(({ lines }) => lines.length === 0).map(({ name }) => name);
  const more = linked.length - LINES_MAX;
  return [
    ...linked.slice(0, LINES_MAX).map(({ name, lines }) => `${name}: ${lines.join("; ")}`),
    ...(more > 0 ? [`${counted(more, "more object")} with links of ${more === 1 ? "its" : "their"} own`] : []),
    ...(others.length > 0 ? [listed(others, 6)] : []),
  ];
}

function playerLine(design: Design): string {
  const player = playerNode(design);
  return player ? `${player.name} becomes the player` : "the game has no player until one is picked";
}

/** Deletes objects, and asks before with all that goes with them. */
export function deletePlan(design: Design, ids: readonly string[], busy: Busy): ReturnType<EditPlan> {
  const player = playerNode(design);
  const edits: Edit[] = [];
  const deleted: Deleted[] = [];
  let rest = design;
  for (const id of ids) {
    const object = byId(rest.board).get(id);
    if (!object) continue;
    const plan = deleteObjectEdits(rest, object);
    const after = plan.ok ? applyEdit(rest, { type: "batch", edits: plan.edits }) : plan;
    if (!plan.ok || !after.ok) return { error: `${object.name} can't be deleted: ${after.ok ? "" : after.error}` };
    rest = after.design;
    edits.push(...plan.edits);
    // Who becomes the player is clear only when all of them are gone.
    const lines = plan.fallout.filter((line) => line !== playerLine(rest));
    if (isBusy(id, busy)) lines.push("what is being drawn for it is paid, and comes back with it after an undo");
    deleted.push({ name: object.name, lines });
  }
  const [first] = deleted;
  if (!first) return { error: ids.length === 1 ? "that object is gone" : "those objects are gone" };
  const lines = deleteLines(deleted);
  if (player && !byId(rest.board).has(player.id)) lines.push(playerLine(rest));
  const isOne = deleted.length === 1;
  const ask = {
    title: `Delete ${isOne ? first.name : counted(deleted.length, "object")}?`,
    lines,
    confirm: isOne ? "Delete" : `Delete ${figures(deleted.length)}`,
    danger: true,
  };
  return { edits, ask };
}

export type GroupBulk = {
  paid?: { label: string; title: string; jobs: EstimateJob[]; cents: number };
  keep?: { label: string; count: number };
  free?: { label: string; count: number };
};

const FREE_WORDS: Readonly<Partial<Record<AttentionGroup, string>>> = { needsData: "Add all", problems: "Fix all" };

/** What can be done at once about all needs of one kind. */
export function groupBulk(
  design: Design,
  group: AttentionGroup,
  rows: readonly AttentionRow[],
  model?: string,
): GroupBulk {
  const paid = group === "problems" ? [] : rows.filter(({ item: { actions } }) => startable(actions[0]));
  // A new concept puts its object's other art out of date again: that would be paid for twice.
  const redrawn = new Set(paid.filter(({ item }) => item.kind === "concept").map(({ object }) => object.id));
  const jobs = paid
    .filter(({ object, item }) => item.kind === "concept" || !redrawn.has(object.id))
    .flatMap(({ item }) => item.actions[0]?.job ?? []);
  const keeps = keepActions(group, rows).length;
  const word = FREE_WORDS[group];
  const free = word ? rows.filter(({ item }) => freeFix(item)).length : 0;
  const isOld = group === "outdated";
  const words = {
    label: `${isOld ? "Redraw" : "Draw"} ${figures(jobs.length)}`,
    title: isOld ? "Redraw what's out of date?" : "Draw what's missing?",
  };
  return {
    ...(jobs.length > 0 && { paid: { ...words, jobs, cents: jobsCents(design, jobs, model) } }),
    ...(keeps > 0 && { keep: { label: "Keep all as is", count: keeps } }),
    ...(word && free > 0 && { free: { label: word, count: free } }),
  };
}

function startable(action: AttentionItem["actions"][number] | undefined): boolean {
  return action?.job !== undefined && !action.disabled;
}

function keepActions(group: AttentionGroup, rows: readonly AttentionRow[]) {
  if (group !== "outdated") return [];
  return rows.flatMap(({ object, item }) =>
    item.actions
      .filter(({ edits, job, disabled }) => edits && !job && !disabled)
      .map(({ label }) => ({ object, item, label })),
  );
}

function freeFix({ actions: [first] }: AttentionItem): readonly Edit[] | undefined {
  return first && !first.job && !first.open && !first.disabled ? first.edits : undefined;
}

/**
 * The free steps of many needs, worked out one after another: an earlier one may have settled or changed a later one.
 * `which` tells the steps of a need.
 */
function inTurn(
  design: Design,
  rows: readonly AttentionRow[],
  which: (item: AttentionItem) => readonly Edit[] | undefined,
): Edit[] {
  const all: Edit[] = [];
  let working = design;
  for (const { object, item } of rows) {
    const live = byId(working.board).get(object.id);
    if (!live) continue;
    const same = item.group === "problems" ? item : attentionOf(working, live).find(({ id }) => id === item.id);
    const edits = same && which(same);
    if (!edits?.length) continue;
    const after = applyEdit(working, { type: "batch", edits: [...edits] });
    if (!after.ok) continue;
    working = after.design;
    all.push(...edits);
  }
  return all;
}

export const freeBulkEdits = (design: Design, rows: readonly AttentionRow[]) => inTurn(design, rows, freeFix);

export const keepBulkEdits = (design: Design, rows: readonly AttentionRow[]) =>
  inTurn(design, rows, ({ actions }) => actions.flatMap(({ edits, job }) => (job ? [] : (edits ?? []))));
