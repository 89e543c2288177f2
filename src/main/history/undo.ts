import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import type { Edit } from "../../shared/edits/edit.ts";
import type { NodePatch } from "../../shared/edits/nodes.ts";
import { type Collection, collectionOf, collections } from "../../shared/entities/collections.ts";
import type { ChangeItem, Changeset } from "../../shared/history.ts";
import { recordOf } from "../../shared/record.ts";
import type { ChangesetSnapshots } from "./changeset.ts";
import { certainlyInOrder, entityHash } from "./diff.ts";
import { withNewerWork } from "./newer-work.ts";
import { besideStaying, isLeftOneSided } from "./one-sided.ts";
import { type Recuts, uncut } from "./recuts.ts";

export type UndoPlan = {
  /** In the order in which they must be applied. */
  edits: Edit[];
  /** The target keys of the entities that the edits put back. */
  restored: string[];
  /** Those that are no longer what the changeset left, and are left alone. */
  changed: string[];
  /** Those whose value was never saved. */
  missing: string[];
};

export type UndoOptions = { force?: boolean; recuts?: Recuts };

type Restore = { item: ChangeItem; collection: Collection; live: unknown; value: unknown; index?: number };

/** Plans to take back what a changeset did, or with `redo` what was taken back of it. */
export function undoEdits(
  live: Design,
  changeset: Changeset,
  snaps: ChangesetSnapshots,
  keys: readonly string[] | "all",
  { redo = false, force = false, recuts = new Map() }: UndoOptions & { redo?: boolean } = {},
): UndoPlan {
  const [values, left] = redo ? [snaps.after, snaps.before] : [snaps.before, snaps.after];
  const withSizes = keys.includes(STYLE);
  const isChosen = (item: ChangeItem) => keys === "all" || keys.includes(item.key) || (withSizes && isSizeOnly(item));
  const chosen = changeset.items.filter((item) => isChosen(item) && (item.review === "undone") === redo);
  const restores: Restore[] = [];
  const changed: string[] = [];
  const missing: string[] = [];
  const elsewhere = movedSince(live, changeset, snaps, redo);
  for (const item of redo ? chosen : chosen.reverse()) {
    const [from, to] = redo ? [item.beforeHash, item.afterHash] : [item.afterHash, item.beforeHash];
    const collection = collectionOf(item.kind);
    const value = values[item.key];
    // A crash can leave an older value than the one listed: better none than the wrong one.
    if (!collection || value === undefined || entityHash(collection, value) !== to) {
      missing.push(item.key);
      continue;
    }
    const now = collection.get(live, item.id);
    const side = { live, left: left[item.key], found: value, style: left[STYLE], recuts };
    const hash = uncut(recuts, entityHash(collection, now));
    // Or somebody has put it back by hand: then there is nothing to ask about.
    const isAsLeft = () =>
      [from, to].some((one) => uncut(recuts, one) === hash) || isLeftOneSided(collection, now, side);
    if (force || (!elsewhere.has(item.key) && isAsLeft())) restores.push({ item, collection, live: now, value });
    else changed.push(item.key);
  }
  const restored = new Set(restores.map(({ item }) => item.key));
  const staying = changeset.items.filter(({ key }) => !restored.has(key));
  const style = restored.has(STYLE) ? undefined : values[STYLE];
  for (const restore of restores) {
    const value = besideStaying(restore.value, restore.item, { live, staying, style });
    restore.value = force ? withNewerWork(value, left[restore.item.key], restore.live) : value;
  }
  for (const collection of collections()) {
    const ofKind = restores.filter((restore) => restore.collection === collection);
    if (!collection.singleton && ofKind.length > 0)
      place(ofKind, collection.ids(live), snaps.order[redo ? "after" : "before"][collection.kind], redo);
  }
  const edits = [...restoreEdits(restores), ...sizeEdits(live, changeset, snaps, restores, redo)];
  return { edits, restored: [...restored], changed, missing };
}

/** Those whose place the changeset changed, and which may have been moved again since. */
export function movedSince(
  live: Design,
  { items }: Changeset,
  { order }: ChangesetSnapshots,
  redo: boolean,
): Set<string> {
  const left = order[redo ? "before" : "after"];
  const since = new Set<string>();
  for (const kind of new Set(items.filter(({ moved }) => moved).map((item) => item.kind))) {
    const ofKind = items.filter((item) => item.kind === kind);
    // What was restored already stands where it did before.
    const restored = new Set(ofKind.filter(({ review }) => (review === "undone") !== redo).map(({ id }) => id));
    const places = new Map(
      collectionOf(kind)
        ?.ids(live)
        .map((id, index) => [id, index]),
    );
    const common = (left[kind] ?? []).filter((id) => places.has(id) && !restored.has(id));
    const stayed = certainlyInOrder(common.map((id) => places.get(id) as number));
    const gone = new Set(common.filter((_, position) => !stayed.has(position)));
    for (const { id, key, op, moved } of ofKind) if (moved && op === "change" && gone.has(id)) since.add(key);
  }
  return since;
}

const STYLE = "style:style";
const SIZES: readonly string[] = ["cells", "size"];

export function isSizeOnly({ fields }: ChangeItem): boolean {
  return fields?.every((field) => SIZES.includes(field)) ?? false;
}

/**
 * A change of the style carries the objects' sizes along, or they would grow and shrink. They go back with it, also
 * where the rest of an object stays as it is.
 */
function sizeEdits(
  live: Design,
  { items }: Changeset,
  snaps: ChangesetSnapshots,
  restores: readonly Restore[],
  redo: boolean,
): Edit[] {
  if (!restores.some(({ item }) => item.kind === "style")) return [];
  const restored = new Set(restores.map(({ item }) => item.id));
  const [left, wanted] = redo ? [snaps.before, snaps.after] : [snaps.after, snaps.before];
  return items.flatMap(({ id, key, kind, op }) => {
    const now = byId(live.board).get(id);
    if (kind !== "node" || op !== "change" || restored.has(id) || !now) return [];
    const [old, next] = [recordOf(left[key]), recordOf(wanted[key])];
    const isAsLeft = now.cells === old.cells && now.size === old.size;
    if (!isAsLeft || (next.cells === old.cells && next.size === old.size)) return [];
    return [{ type: "node.update", id, patch: { cells: next.cells ?? null, size: next.size ?? null } as NodePatch }];
  });
}

/** Gives an index to every entity of one list that can't simply take the place of what stands there now. */
function place(restores: Restore[], ids: string[], order: string[] | undefined, redo: boolean): void {
  const away = restores.filter(
    ({ item, live, value }) =>
      value !== null && (live === undefined || item.moved || item.op === (redo ? "add" : "remove")),
  );
  const known = order && new Set(order);
  const placing = new Set(away.map(({ item }) => item.id).filter((id) => !known || known.has(id)));
  const removing = new Set(restores.filter(({ value }) => value === null).map(({ item }) => item.id));
  const staying = ids.filter((id) => !placing.has(id) && !removing.has(id));
  const final = new Map(placeInOrder(staying, placing, order ?? []).map((id, index) => [id, index]));
  for (const restore of restores) {
    const { item, live, value } = restore;
    if (placing.has(item.id) && !order) restore.index = (redo ? item.afterIndex : item.beforeIndex) ?? undefined;
    else if (placing.has(item.id) || (live && value && keyOf(live) !== keyOf(value)))
      restore.index = final.get(item.id);
  }
}

function keyOf(entity: unknown): unknown {
  return (entity as { key?: unknown }).key;
}

/**
 * The ids that stay with the others put between them: each right behind the one that precedes it in the recorded
 * order, and those that precede all that stay, right before the first of these.
 */
function placeInOrder(staying: readonly string[], placing: ReadonlySet<string>, order: readonly string[]) {
  const stays = new Set(staying);
  const leading: string[] = [];
  const followers = new Map<string, string[]>();
  let first: string | undefined;
  let behind = leading;
  for (const id of order) {
    if (placing.has(id)) behind.push(id);
    else if (stays.has(id)) {
      first ??= id;
      behind = [];
      followers.set(id, behind);
    }
  }
  if (first === undefined) return [...staying, ...leading];
  return staying.flatMap((id) => [...(id === first ? leading : []), id, ...(followers.get(id) ?? [])]);
}

/**
 * What gets a new place is taken out first and put back from the front to the end, so that every index is the final
 * one. It also frees the keys that two entities have swapped: each edit alone must leave a valid design.
 */
function restoreEdits(restores: readonly Restore[]): Edit[] {
  const edit = ({ item: { kind, id } }: Restore, value: unknown, index?: number): Edit => ({
    type: "entity.restore",
    kind,
    id,
    value,
    ...(index !== undefined && { index }),
  });
  const placed = restores.filter(({ index }) => index !== undefined);
  const removed = restores.filter(
    ({ value, live, index }) => value === null || (live !== undefined && index !== undefined),
  );
  const replaced = restores.filter(({ value, index }) => value !== null && index === undefined);
  return [
    ...removed.map((restore) => edit(restore, null)),
    ...replaced.map((restore) => edit(restore, restore.value)),
    ...placed
      .toSorted((a, b) => Number(a.index) - Number(b.index))
      .map((restore) => edit(restore, restore.value, restore.index)),
  ];
}

/** Why some of it can't be taken back, in a sentence; nothing when all of it can. */
export function missingNotes(missing: readonly string[] = []): string[] {
  if (missing.length === 0) return [];
  if (missing.length === 1) return ["One change can't be undone: the app stopped before its copy was saved."];
  return [`${missing.length} changes can't be undone: the app stopped before their copies were saved.`];
}

/** Says which characters an undo left drawn as an object that is no longer there. */
export function danglingNotes(before: Design, after: Design, snaps: ChangesetSnapshots): string[] {
  const known = new Set(dangling(before).map(({ id, object }) => `${id} ${object}`));
  return dangling(after)
    .filter(({ id, object }) => !known.has(`${id} ${object}`))
    .map(({ name, object }) => {
      const removed = (snaps.after[`node:${object}`] ?? snaps.before[`node:${object}`]) as { name: string } | undefined;
      return `${name} is drawn as ${removed ? `“${removed.name}”` : object}, which isn't on the board`;
    });
}

function dangling({ board, characters }: Design) {
  const objects = new Set(board.map(({ id }) => id));
  return characters.filter(({ object }) => object && !objects.has(object));
}
