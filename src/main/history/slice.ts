import type { Changeset, ChangesetInfo, HistorySlice } from "../../shared/history.ts";

/** The newest changesets that lists show. Older ones are shown too while they wait for review. */
export const HISTORY_IN_STATE = 40;

/** What the window sees of a history, given oldest first. */
export function historySlice(changesets: Iterable<Changeset>): HistorySlice {
  const oldestFirst = [...changesets].filter(({ items }) => items.length > 0); // an open one whose edits cancel out
  const newestFirst = oldestFirst.toReversed();
  return {
    review: newestFirst.filter(hasPending).map(({ id, title, author, open, items }) => ({
      changesetId: id,
      title,
      author,
      open,
      items: items
        .filter(({ review }) => review === "pending")
        .map(({ key, label, op, summary, overwroteUser, fields, owner }) => ({
          key,
          label,
          op,
          summary,
          overwroteUser,
          ...(fields && { fields }),
          ...(owner && { owner }),
        })),
    })),
    history: newestFirst
      .filter((changeset, index) => index < HISTORY_IN_STATE || hasPending(changeset))
      .map(changesetInfo),
    pendingKeys: [...new Set(oldestFirst.flatMap(pendingKeys))],
  };
}

export function hasPending({ items }: Changeset): boolean {
  return items.some(({ review }) => review === "pending");
}

function pendingKeys({ items }: Changeset): string[] {
  return items.filter(({ review }) => review === "pending").map(({ key }) => key);
}

function changesetInfo({ id, title, author, createdAt, open, undoOf, redoOf, lost, items }: Changeset): ChangesetInfo {
  return {
    id,
    title,
    author,
    createdAt,
    open,
    ...(undoOf && { undoOf }),
    ...(redoOf && { redoOf }),
    ...(lost && { lost }),
    items: items.length,
    undone: items.filter(({ review }) => review === "undone").length,
    pending: items.filter(({ review }) => review === "pending").length,
  };
}
