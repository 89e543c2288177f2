import type { ChangesetInfo, PendingReview } from "../../shared/history.ts";

type Item = PendingReview["items"][number];
/** One that was removed and written anew has two keys. */
type Thing = Item & { keys: string[]; isLost: boolean };

/** What a reply has changed, each thing once, however many steps of the history that made. */
export type ReplyChanges = {
  title: string;
  /** What waits for the user's review, in the order in which it was first changed. */
  pending: Thing[];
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
  const pending = new Map<string, Thing>();
  for (const { changesetId, items } of review) {
    for (const item of items) {
      const own = { ...item, keys: [item.key], isLost: lost.has(changesetId) };
      const earlier = pending.get(item.key) ?? (item.op === "add" ? removed(pending, item) : undefined);
      const thing = earlier ? together(earlier, own) : own;
      for (const key of thing.keys) pending.set(key, thing);
    }
  }
  const judged = new Map(steps.flatMap((step) => Object.entries(step.judged ?? {})));
  const outcomes = [...judged].flatMap(([key, outcome]) => (pending.has(key) ? [] : [outcome]));
  const undone = outcomes.filter((outcome) => outcome === "undone").length;
  return { title: newest.title, pending: [...new Set(pending.values())], kept: outcomes.length - undone, undone };
}

function removed(pending: ReadonlyMap<string, Thing>, { label }: Item): Thing | undefined {
  return [...pending.values()].find((thing) => thing.op === "remove" && thing.label === label);
}

function together(earlier: Thing, later: Thing): Thing {
  const isNew = earlier.op === "add" && later.op !== "remove";
  return {
    ...later,
    op: isNew ? "add" : later.op === "add" ? "change" : later.op,
    summary: isNew ? earlier.summary : `${earlier.summary}, ${later.summary}`,
    overwroteUser: earlier.overwroteUser || later.overwroteUser,
    keys: [...new Set([...earlier.keys, ...later.keys])],
    isLost: earlier.isLost || later.isLost,
  };
}
