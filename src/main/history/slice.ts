import {
  type Author,
  authorName,
  type ChangeItem,
  type Changeset,
  type ChangesetInfo,
  doneLastFirst,
  type HistorySlice,
  needsReview,
  type PendingReview,
} from "../../shared/history.ts";

/** The newest changesets that lists show. Older ones are shown too while they wait for review. */
export const HISTORY_IN_STATE = 40;

/** What the window sees of a history, given oldest first. */
export function historySlice(changesets: Iterable<Changeset>): HistorySlice {
  const oldestFirst = [...changesets].filter(({ items }) => items.length > 0); // an open one whose edits cancel out
  const newestFirst = oldestFirst.toReversed();
  const next = nextInLine(newestFirst);
  const shown = newestFirst.filter(
    (changeset, index) => index < HISTORY_IN_STATE || next.has(changeset) || hasPending(changeset),
  );
  return {
    review: newestFirst.flatMap((changeset) => summaryOf(changeset).review ?? []),
    history: shown.map((changeset) => summaryOf(changeset).info),
    pendingKeys: [...new Set(oldestFirst.flatMap((changeset) => summaryOf(changeset).pendingKeys))],
  };
}

/**
 * What the keys take back and bring back next. Undos are steps too, so after some twenty it isn't among the newest any more,
 * and the keys would go on with something else.
 */
function nextInLine(newestFirst: readonly Changeset[]): Set<Changeset | undefined> {
  const known = new Map(newestFirst.map((changeset) => [changeset.id, changeset]));
  const has = (changeset: Changeset | undefined, undone: boolean) =>
    changeset?.items.some(({ review }) => (review === "undone") === undone) ?? false;
  const standing = doneLastFirst(newestFirst).find((step) => {
    return step.author.kind !== "system" && !step.lost && !hasPending(step) && has(step, false);
  });
  const undo = newestFirst.find(({ undoOf = "" }) => has(known.get(undoOf), true));
  return new Set([standing, undo, known.get(undo?.undoOf ?? "")]);
}

type Summary = { info: ChangesetInfo; review?: PendingReview; pendingKeys: string[] };

/** The state is sent after every edit, and all but one changeset are in it as they were. */
const summaries = new WeakMap<Changeset, Summary>();

function summaryOf(changeset: Changeset): Summary {
  let summary = summaries.get(changeset);
  if (!summary) {
    summary = summarize(changeset);
    summaries.set(changeset, summary);
  }
  return summary;
}

function summarize(changeset: Changeset): Summary {
  const { id, title, author, createdAt, updatedAt, open, undoOf, redoOf, lost, items } = changeset;
  const pending = items.filter(({ review }) => review === "pending");
  const removed = new Set(items.flatMap(({ op, label }) => (op === "remove" ? [label] : [])));
  const isWrittenAnew = ({ op, label }: ChangeItem) => op === "add" && removed.has(label); // one thing to the user
  const judged = (needsReview(author) ? items : []).flatMap((item) => {
    const { key, review } = item;
    return (review === "kept" || review === "undone") && !isWrittenAnew(item) ? [[key, review] as const] : [];
  });
  const info = {
    id,
    title,
    author,
    createdAt,
    updatedAt,
    open,
    ...(undoOf && { undoOf }),
    ...(redoOf && { redoOf }),
    ...(lost && { lost }),
    items: items.length,
    undone: items.filter(({ review }) => review === "undone").length,
    pending: pending.length,
    ...(judged.length > 0 && { judged: Object.fromEntries(judged) }),
  };
  if (pending.length === 0) return { info, pendingKeys: [] };
  const review = { changesetId: id, title, author, open, items: pending.map(asPending) };
  return { info, review, pendingKeys: pending.map(({ key }) => key) };
}

const known = new WeakMap<ChangeItem, PendingReview["items"][number]>();

/** The same one each time, or a long reply would send all that it has changed with every change. */
function asPending(item: ChangeItem): PendingReview["items"][number] {
  const { key, label, op, summary, overwroteUser, fields, owner } = item;
  const shown = known.get(item) ?? {
    key,
    label,
    op,
    summary,
    overwroteUser,
    ...(fields && { fields }),
    ...(owner && { owner }),
  };
  known.set(item, shown);
  return shown;
}

export function hasPending(changeset: Changeset): boolean {
  return summaryOf(changeset).pendingKeys.length > 0;
}

const VERBS = { add: "Added", change: "Changed", remove: "Removed" };

/** What a changeset is called until its content or its author gives it another title. */
export function defaultTitle(author: Author): string {
  switch (author.kind) {
    case "user":
      return "Your changes";
    case "agent":
    case "mcp":
      return `${authorName(author)}: changes`;
    case "system":
      return authorName(author);
  }
}

export function userTitle(items: readonly ChangeItem[]): string {
  const [item, another] = items;
  if (!item) return "No changes";
  if (another) {
    const verb = items.every(({ op }) => op === item.op) ? VERBS[item.op] : "Changed";
    return `${verb} ${items.length.toLocaleString("en-US")} things`;
  }
  const dot = item.label.indexOf(" · ");
  if (dot < 0 && item.op === "change") return `Changed the ${item.label.toLowerCase()}`;
  return `${VERBS[item.op]} ${dot < 0 ? item.label : item.label.slice(dot + 3)}`;
}

export function mcpTitle({ author, items }: Changeset): string {
  const changes = items.slice(0, 3).map(({ op, label }) => `${VERBS[op].toLowerCase()} ${label.split(" · ").at(-1)}`);
  const more = items.length > 3 ? ` and ${items.length - 3} more` : "";
  return `${authorName(author)}: ${changes.join(", ")}${more}`.slice(0, 120);
}
