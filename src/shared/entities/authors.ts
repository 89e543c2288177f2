import type { Author } from "../history.ts";

/** Whether the user is asked to keep or undo what the author changed. */
export function needsReview(author: Author): boolean {
  return author.kind === "agent" || author.kind === "mcp";
}

const AGENT_NAMES = new Map([
  ["level", "Level assistant"],
  ["partner", "Design partner"],
]);
const STEP_NAMES = new Map([
  ["undo", "Undo"],
  ["redo", "Redo"],
]);

export function authorName(author: Author): string {
  switch (author.kind) {
    case "user":
      return "You";
    case "agent":
      return AGENT_NAMES.get(author.agent) ?? `${author.agent} assistant`;
    case "mcp":
      return author.client;
    case "system":
      return STEP_NAMES.get(author.reason) ?? author.reason;
  }
}
