import type { Design } from "../../shared/design/design.ts";
import { applyEdit } from "../../shared/edits/apply.ts";
import type { Edit } from "../../shared/edits/edit.ts";
import type { ChangeItem, Changeset } from "../../shared/history.ts";
import type { ChangesetSnapshots } from "./changeset.ts";
import { isSizeOnly, movedSince, type UndoOptions, type UndoPlan, undoEdits } from "./undo.ts";

/*
 * A redo brings back what the undo found. That is what the step had left, unless the undo was forced: then newer work went
 * with it, which may have been paid for.
 */

/** An undo, and the target keys of what it was the latest to undo. */
type LatestUndo = { changeset: Changeset; keys: string[] };

/** The latest undos of what a redo is to bring back, the latest first. `history` is oldest first. */
export function latestUndos(redone: Changeset, keys: readonly string[], history: readonly Changeset[]): LatestUndo[] {
  const wanted = new Map(redone.items.filter(isUndone(keys)).map((item) => [item.key, item]));
  return history.toReversed().flatMap((changeset) => {
    if (changeset.undoOf !== redone.id) return [];
    const latest = changeset.items.filter((item) => {
      const own = wanted.get(item.key);
      // A size that only went along with the style says nothing of how the object itself was undone.
      return own && item.review !== "undone" && (!isSizeOnly(item) || isSizeOnly(own));
    });
    for (const { key } of latest) wanted.delete(key);
    return latest.length > 0 ? [{ changeset, keys: latest.map(({ key }) => key) }] : [];
  });
}

/** No keys mean all. */
function isUndone(keys: readonly string[]) {
  return ({ key, review }: ChangeItem) => review === "undone" && (keys.length === 0 || keys.includes(key));
}

export function redoEdits(
  live: Design,
  redone: { changeset: Changeset; snaps: ChangesetSnapshots; keys: readonly string[] },
  undos: readonly (LatestUndo & { snaps: ChangesetSnapshots })[],
  options: UndoOptions,
): UndoPlan {
  const isWanted = isUndone(redone.keys);
  const staying = new Set(redone.changeset.items.flatMap((item) => (isWanted(item) ? [] : [item.key])));
  const edits: Edit[] = [];
  const restored = new Set<string>();
  let design = live;
  for (const { changeset, snaps, keys } of undos) {
    // What else an undo did, such as moving others past what it put back, goes with it. By force that could be newer work.
    const whole = changeset.items.map(({ key }) => key).filter((key) => !staying.has(key));
    const plan = undoEdits(design, changeset, snaps, options.force ? keys : whole, options);
    const back = plan.restored.filter((key) => keys.includes(key));
    const applied = applyEdit(design, { type: "batch", edits: plan.edits });
    if (back.length === 0 || !applied.ok) continue; // what it found can't come back any more; what the step had left may
    design = applied.design;
    edits.push(...plan.edits);
    for (const key of back) restored.add(key);
  }
  // Of two that change places either one counts as moved, and the undo may have told it of the other.
  const back = redone.changeset.items.map((item) => ({ ...item, review: "kept" as const }));
  const elsewhere = movedSince(design, { ...redone.changeset, items: back }, redone.snaps, false);
  for (const item of redone.changeset.items) {
    const isOnlyMoved = item.moved && item.beforeHash === item.afterHash;
    if (restored.size > 0 && isOnlyMoved && isWanted(item) && !elsewhere.has(item.key)) restored.add(item.key);
  }
  const items = redone.changeset.items.map((item) =>
    restored.has(item.key) ? { ...item, review: "kept" as const } : item,
  );
  const left = items.filter(isWanted).map(({ key }) => key);
  const rest = undoEdits(design, { ...redone.changeset, items }, redone.snaps, left, { ...options, redo: true });
  return { ...rest, edits: [...edits, ...rest.edits], restored: [...restored, ...rest.restored] };
}
