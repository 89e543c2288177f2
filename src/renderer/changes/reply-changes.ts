import type { ChangesetInfo, PendingReview } from "../../shared/history.ts";

type Item = PendingReview["items"][number];

/** What a reply has changed, each thing once, however many steps of the history that made. */
export type ReplyChanges = {
  title: string;
  /** What waits for the user's review, in the order in which it was first changed. */
  pending: (Item & { isLost: boolean })[];
  kept: number;
  undone: number;
};

/** Undefined when the window knows none of its steps any more, and nothing of it waits. Both lists are oldest first. */
export function replyChanges(
  steps: readonly ChangesetInfo[],
  review: readonly PendingReview[],
): ReplyChanges | undefined {
  const newest = steps.at(-1) ?? review.at(-1);
  if (!newest) return undefined;
  const lost = new Set(steps.flatMap(({ id, lost }) => (lost ? [id] : [])));
  const pending = new Map<string, ReplyChanges["pending"][number]>();
  for (const { changesetId, items } of review) {
    const isLost = lost.has(changesetId);
    for (const item of items) {
      const earlier = pending.get(item.key);
      pending.set(
        item.key,
        earlier ? { ...together(earlier, item), isLost: earlier.isLost || isLost } : { ...item, isLost },
      );
    }
  }
  const judged = new Map(steps.flatMap((step) => Object.entries(step.judged ?? {})));
  const outcomes = [...judged].flatMap(([key, outcome]) => (pending.has(key) ? [] : [outcome]));
  const undone = outcomes.filter((outcome) => outcome === "undone").length;
  return { title: newest.title, pending: [...pending.values()], kept: outcomes.length - undone, undone };
}

function together(earlier: Item, later: Item): Item {
  const isNew = earlier.op === "add" && later.op !== "remove";
  return {
    ...later,
    op: isNew ? "add" : later.op === "add" ? "change" : later.op,
    summary: isNew ? earlier.summary : `${earlier.summary}, ${later.summary}`,
    overwroteUser: earlier.overwroteUser || later.overwroteUser,
  };
}
