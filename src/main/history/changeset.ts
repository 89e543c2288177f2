import { cut } from "../../shared/cut-text.ts";
import type { Design } from "../../shared/design/design.ts";
import {
  type Collection,
  collectionOf,
  type EntityRef,
  entityLabel,
  targetKey,
} from "../../shared/entities/collections.ts";
import {
  type Author,
  type ChangeItem,
  type Changeset,
  type EditOrigin,
  type ItemReview,
  needsReview,
} from "../../shared/history.ts";
import { ABSENT, changedFields, diffEntities, type EntityDiff, entityHash } from "./diff.ts";

/** What undo and redo put back, by target key; null where the entity doesn't exist. */
export type ChangesetSnapshots = {
  before: Map<string, unknown>;
  after: Map<string, unknown>;
  /** The ids of each list that the changeset added to, removed from or put in another order. */
  order: { before: Record<string, string[]>; after: Record<string, string[]> };
};

export type ChangesetDraft = { meta: Changeset; snaps: ChangesetSnapshots };

/** Names the one changeset that an origin can have open at a time. */
export function slotOf({ author, turn, batch }: EditOrigin): string {
  switch (author.kind) {
    case "agent":
      return `agent:${author.agent}:${author.threadId}:${turn ?? ""}`;
    case "mcp":
      return `mcp:${author.client}`;
    case "user":
      return "user";
    case "system":
      return `system:${batch ?? author.reason}`;
  }
}

type Opening = Pick<Changeset, "id" | "title" | "author" | "undoOf" | "redoOf"> & { time: string; rev: number };

export function newDraft({ id, title, author, time, rev, undoOf, redoOf }: Opening): ChangesetDraft {
  return {
    meta: {
      id,
      title: cut(title, 120),
      author,
      createdAt: time,
      updatedAt: time,
      revFrom: rev,
      revTo: rev,
      open: true,
      ...(undoOf !== undefined && { undoOf }),
      ...(redoOf !== undefined && { redoOf }),
      items: [],
    },
    snaps: { before: new Map(), after: new Map(), order: { before: {}, after: {} } },
  };
}

/**
 * Adds one applied edit to an open changeset. Its items hold the net effect: from before the first edit that touched
 * an entity to after the latest, and nothing when the two are the same.
 */
export function foldEdit(
  draft: ChangesetDraft,
  before: Design,
  after: Design,
  lastAuthor: ReadonlyMap<string, Author["kind"]>,
  diffs: readonly EntityDiff[] = diffEntities(before, after),
): ChangesetDraft {
  if (diffs.length === 0) return draft;
  const { author } = draft.meta;
  const items = new Map(draft.meta.items.map((item) => [item.key, item]));
  const snaps = {
    before: new Map(draft.snaps.before),
    after: new Map(draft.snaps.after),
    order: { before: { ...draft.snaps.order.before }, after: { ...draft.snaps.order.after } },
  };
  const rearranged = new Set(diffs.filter(({ op, moved }) => op !== "change" || moved).map(({ ref }) => ref.kind));
  for (const kind of rearranged) {
    snaps.order.before[kind] ??= collectionOf(kind)?.ids(before) ?? [];
    snaps.order.after[kind] = collectionOf(kind)?.ids(after) ?? [];
  }
  for (const diff of diffs) {
    const { ref } = diff;
    const key = targetKey(ref);
    const collection = collectionOf(ref.kind) as Collection;
    const known = items.get(key);
    // What the user kept is the user's: undoing a later change goes back to it and no further.
    const earlier = known?.review === "kept" ? undefined : known;
    const first = earlier ? snaps.before.get(key) : (diff.before ?? null);
    const last = diff.after ?? null;
    const item = changeItem(collection, diff, first, last, earlier, {
      review: earlier?.review ?? (needsReview(author) ? "pending" : "n/a"),
      overwroteUser: known?.overwroteUser || (needsReview(author) && lastAuthor.get(key) === "user"),
    });
    if (item.beforeHash === item.afterHash && (!item.moved || item.afterHash === ABSENT)) {
      items.delete(key);
      snaps.before.delete(key);
      snaps.after.delete(key);
    } else {
      items.set(key, item);
      snaps.before.set(key, first);
      snaps.after.set(key, last);
    }
  }
  return { meta: { ...draft.meta, items: [...items.values()] }, snaps };
}

function changeItem(
  collection: Collection,
  diff: EntityDiff,
  first: unknown,
  last: unknown,
  earlier: ChangeItem | undefined,
  state: { review: ItemReview; overwroteUser: boolean },
): ChangeItem {
  const { ref } = diff;
  const beforeHash = entityHash(collection, first);
  const afterHash = entityHash(collection, last);
  const op = beforeHash === ABSENT ? "add" : afterHash === ABSENT ? "remove" : "change";
  const cameBack = earlier?.op === "remove" && diff.op === "add"; // perhaps elsewhere: undo must see to its place
  const fields = op === "change" && ref.kind === "node" ? changedFields(first, last) : undefined;
  const owner = earlier?.owner ?? ownerOf(ref, first, last);
  return {
    key: targetKey(ref),
    kind: ref.kind,
    id: ref.id,
    label: cut(entityLabel(ref, last ?? first), 120),
    op,
    summary: cut(collection.summarize(first, last), 300),
    beforeIndex: earlier ? earlier.beforeIndex : diff.beforeIndex,
    afterIndex: diff.afterIndex,
    ...((earlier?.moved || diff.moved || cameBack) && { moved: true }),
    beforeHash,
    afterHash,
    ...state,
    ...(fields && { fields }),
    ...(owner && { owner }),
  };
}

/** The object that a change is shown on, also when the change cut the link to it. */
function ownerOf(ref: EntityRef, before: unknown, after: unknown): string | undefined {
  if (ref.kind === "node") return ref.id;
  if (ref.kind !== "character") return undefined;
  const drawnAs = (value: unknown) => (value as { object?: string } | null)?.object;
  return drawnAs(before) || drawnAs(after) || undefined;
}
