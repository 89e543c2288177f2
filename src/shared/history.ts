import { z } from "zod";

export const Author = z
  .discriminatedUnion("kind", [
    z.object({ kind: z.literal("user") }),
    z.object({ kind: z.literal("agent"), agent: z.string(), threadId: z.string() }),
    z.object({ kind: z.literal("mcp"), client: z.string() }),
    z.object({ kind: z.literal("system"), reason: z.string() }),
  ])
  .describe("Who made a change");
export type Author = z.infer<typeof Author>;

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

/** What every edit carries to the history: who made it, and which step it belongs to. */
export type EditOrigin = {
  author: Author;
  /** The number of the chat turn, for an agent's edits. */
  turn?: number;
  /** One id for each step that the studio makes by itself, or with what the user had it make. */
  batch?: string;
  /** What a changeset opened for this edit is called at first. */
  title?: string;
  undoOf?: string;
  redoOf?: string;
  /** The studio cuts art anew because of another edit. That is no step, unless it has a title. */
  isRecut?: true;
};

/** The origin of every edit that names no other. */
export const USER_ORIGIN: EditOrigin = { author: { kind: "user" } };

export const ItemReview = z.enum(["pending", "kept", "undone", "n/a"]).describe("Review state of one changed entity");
export type ItemReview = z.infer<typeof ItemReview>;

export const ChangeItem = z
  .object({
    key: z.string(),
    kind: z.string(),
    id: z.string(),
    label: z.string().max(120),
    op: z.enum(["add", "change", "remove"]),
    summary: z.string().max(300),
    beforeIndex: z.int().nullable(),
    afterIndex: z.int().nullable().optional(),
    moved: z.literal(true).optional(),
    beforeHash: z.string(),
    afterHash: z.string(),
    review: ItemReview,
    /** The step that has undone it; empty where somebody had put it back by hand before, and a redo has nothing to do. */
    undoneBy: z.string().optional(),
    overwroteUser: z.boolean().default(false),
    fields: z.array(z.string()).max(64).optional(),
    owner: z.string().optional(),
  })
  .describe("One entity a changeset changed");
export type ChangeItem = z.infer<typeof ChangeItem>;

export const Changeset = z
  .object({
    id: z.string(),
    title: z.string().max(120),
    author: Author,
    createdAt: z.string(),
    updatedAt: z.string(),
    revFrom: z.int(),
    revTo: z.int(),
    open: z.boolean(),
    named: z.literal(true).optional(),
    undoOf: z.string().optional(),
    redoOf: z.string().optional(),
    lost: z.literal(true).optional(),
    items: z.array(ChangeItem),
  })
  .describe("A named, undoable step");
export type Changeset = z.infer<typeof Changeset>;

/** A changeset as lists show it; `items`, `undone` and `pending` are counts. */
export type ChangesetInfo = Pick<Changeset, "id" | "title" | "author" | "createdAt" | "updatedAt" | "open"> &
  Partial<Pick<Changeset, "undoOf" | "redoOf" | "lost">> & {
    items: number;
    undone: number;
    pending: number;
    /** What the user has judged of an AI's changes, by target key: several changesets can be about the same thing. */
    judged?: Record<string, "kept" | "undone">;
  };

/**
 * In the order in which one takes them back. The user's own step goes on while they write, also when somebody else begins one
 * meanwhile: it counts from its last edit. An AI's can be an hour's work that the user has written beside, and counts from
 * its first.
 */
export function doneLastFirst<Step extends Pick<Changeset, "author" | "createdAt" | "updatedAt">>(
  newestFirst: readonly Step[],
): Step[] {
  const timeOf = ({ author, createdAt, updatedAt }: Step) => (author.kind === "user" ? updatedAt : createdAt);
  return newestFirst.toSorted((one, other) => Date.parse(timeOf(other)) - Date.parse(timeOf(one)));
}

export type PendingReview = {
  changesetId: string;
  title: string;
  author: Author;
  open: boolean;
  items: Pick<ChangeItem, "key" | "label" | "op" | "summary" | "overwroteUser" | "fields" | "owner">[];
};

/** What the window sees of a game's history, newest first. */
export type HistorySlice = { review: PendingReview[]; history: ChangesetInfo[]; pendingKeys: string[] };

export type UndoResult = {
  ok: boolean;
  /** They changed since, and stay as they are unless the step is forced. */
  conflicts: string[];
  /** Sentences for the user. */
  warnings?: string[];
  /** Their old values were never saved. */
  missing?: string[];
};
