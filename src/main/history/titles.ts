import { type Author, authorName, type ChangeItem, type Changeset } from "../../shared/history.ts";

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
    return `${verb} ${items.length} things`;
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
