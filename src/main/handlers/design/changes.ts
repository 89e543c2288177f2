/** The history of the game's changes: an AI names its own, reads everybody's, and undoes those that an AI made. */
import { type Author, authorName, type Changeset, needsReview } from "../../../shared/history.ts";
import { toolError, toolOk } from "../../../shared/tools/tool.ts";
import type { ToolHandlers } from "../handler.ts";

const LISTED = 10;
const ITEMS_SHOWN = 12;
/** What still waits for review is looked for in so many. */
const SEARCHED = 400;
const SIGNS = { add: "+", remove: "−", change: "~" };

export const CHANGES_HANDLERS: Pick<ToolHandlers, "checkpoint" | "list_changes" | "revert_change"> = {
  checkpoint({ title }, { game }) {
    const origin = game.currentOrigin();
    const { author } = origin;
    const { changesetId = null } = game.changes.checkpoint(origin, title.trim());
    const last = game.changes.list(SEARCHED).find((one) => byWhom(one.author) === byWhom(author));
    const text = changesetId
      ? `Named your changes “${title.trim()}”: the user sees them as one step they can keep or undo.`
      : author.kind === "mcp" && last && !last.named
        ? `Nothing to name any more: your last changes closed as a step of their own, “${last.title}”, as they do after two quiet minutes.`
        : "Nothing to name: you haven't changed anything since your last checkpoint.";
    return toolOk(text, { changeset: changesetId });
  },

  list_changes({ limit = LISTED, pending }, { game }) {
    const newest = game.changes.list(pending ? SEARCHED : limit);
    const shown = newest.filter(({ items }) => !pending || items.some(({ review }) => review === "pending"));
    const changesets = shown.slice(0, limit);
    if (changesets.length === 0) {
      return toolOk(pending ? "Nothing is waiting for review." : "No changes yet.", { changesets: [] });
    }
    const text = ["Changes, newest first:", ...changesets.map(describeChangeset)].join("\n");
    return toolOk(text, { changesets: changesets.map(({ id }) => id) });
  },

  async revert_change({ changeset, keys }, { game }) {
    const id = changeset.trim();
    const found = game.changes.get(id);
    if (!found) return toolError(`There's no change ${id}: list_changes shows the ids.`);
    if (!needsReview(found.author)) {
      return toolError(
        "Only changes an AI made can be undone with revert_change; the user can undo anything in the app.",
      );
    }
    const undone = () => game.changes.get(id)?.items.filter(({ review }) => review === "undone").length;
    const before = undone();
    const { ok, conflicts, warnings = [] } = await game.changes.undo(id, keys);
    const changed = conflicts.join(", ");
    if (!ok || undone() === before) {
      const left = changed ? [`Changed since, so left as they are: ${changed}.`] : [];
      return toolError([...warnings, ...left].join(" ") || `Couldn't undo ${id}.`);
    }
    const text = changed ? `Undid ${id}, except what changed since: ${changed}.` : `Undid ${id}.`;
    return { ...toolOk(text, { changeset: id, conflicts }), ...(warnings.length > 0 && { warnings }) };
  },
};

function describeChangeset({ id, title, author, createdAt, open, items }: Changeset): string {
  const count = (review: string) => items.filter((item) => item.review === review).length;
  const states = [
    ...(open ? ["still open"] : []),
    ...(count("pending") > 0 ? [`${count("pending")} waiting for review`] : []),
    ...(count("undone") > 0 ? [`${count("undone")} undone`] : []),
  ].join(", ");
  const time = createdAt.slice(0, 16).replace("T", " ");
  const lines = items.slice(0, ITEMS_SHOWN).map(({ op, key, label, summary, review }) => {
    return `    ${SIGNS[op]} ${key} ${label}: ${summary} [${review}]`;
  });
  if (items.length > ITEMS_SHOWN) lines.push(`    … ${items.length - ITEMS_SHOWN} more`);
  return [`- ${id} “${title}” by ${byWhom(author)}, ${time}${states && ` (${states})`}`, ...lines].join("\n");
}

function byWhom(author: Author): string {
  switch (author.kind) {
    case "user":
      return "the user";
    case "agent":
      return `the ${authorName(author)}${author.agent === "level" || author.agent === "partner" ? ` (thread ${author.threadId})` : ""}`;
    case "mcp":
      return author.client;
    case "system":
      return author.reason === "undo" ? "an undo" : author.reason === "redo" ? "a redo" : author.reason;
  }
}
