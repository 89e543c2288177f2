/*
 * Takes an edit to the handler for its type and turns the outcome into a checked design or a
 * refusal. A handler's answer is validated against the design it came from, then its pictures are
 * settled and the result is validated again. Batches run through the same function edit by edit,
 * so each step starts from a valid design.
 */
import type { Design } from "../design/design.ts";
import { revalidate } from "../design/frozen.ts";
import { settlePictures } from "../design/shared-pictures.ts";
import type { Fields } from "../record.ts";
import { animationHandlers } from "./animations.ts";
import { documentHandlers } from "./document.ts";
import { type Edit, type EditResult, fail, type HandlerTable, issues } from "./edit.ts";
import { historyHandlers } from "./history.ts";
import { nodeHandlers } from "./nodes.ts";
import { rigHandlers } from "./rig.ts";
import { scaleHandlers } from "./scale.ts";
import { soundHandlers } from "./sounds.ts";
import { storyHandlers } from "./story.ts";
import { looksHandlers, styleHandlers } from "./style.ts";

/**
 * The keys also make up `EditType`. Where two tables had the same key, the later one would win.
 */
export const EDIT_HANDLERS = {
  ...documentHandlers,
  ...styleHandlers,
  ...looksHandlers,
  ...scaleHandlers,
  ...nodeHandlers,
  ...animationHandlers,
  ...rigHandlers,
  ...storyHandlers,
  ...soundHandlers,
  ...historyHandlers,
};

export type EditType = keyof typeof EDIT_HANDLERS | "batch";

const MAX_BATCH = 2000;

/** Undo and the account give back exactly what was stored. */
const GIVES_BACK: ReadonlySet<unknown> = new Set<EditType>(["entity.restore", "sync.apply"]);

/** Applies one edit, or a batch, to a design and gives the new design. Never changes what it is given. */
export function applyEdit(current: Design, edit: Edit): EditResult {
  const given: Fields = edit; // not all that comes from elsewhere is one
  const type = given?.type;
  if (type === "batch") return applyBatch(current, given.edits);
  const handlers: HandlerTable = EDIT_HANDLERS;
  // Only the table's own keys count: "toString" would otherwise find a function that every object
  // inherits.
  const handler = typeof type === "string" && Object.hasOwn(handlers, type) ? handlers[type] : undefined;
  if (!handler) return fail(`unknown edit type "${type}"`);

  let answer: EditResult;
  // A handler may throw on input it can't read; the caller still gets a refusal with that message.
  try {
    answer = handler(current, given);
  } catch (error) {
    return fail(error instanceof Error ? error.message : String(error));
  }
  if (!answer.ok) return answer;
  let checked = revalidate(answer.design, current);
  // Settling can change the design, so it is checked once more, now against the one just
  // validated. Edits that give back stored state skip this, or they could return something other
  // than what was stored.
  if (checked.ok && !GIVES_BACK.has(type))
    checked = revalidate(settlePictures(current, checked.design), checked.design);
  return checked.ok ? result(checked.design, answer.id, answer.warnings) : fail(issues(checked.issues));
}

/** Applies edits in order, all or nothing. Each one sees the design that those before it left. */
function applyBatch(current: Design, edits: unknown): EditResult {
  if (!Array.isArray(edits)) return fail("batch: edits must be a list of edits");
  if (edits.length > MAX_BATCH) return fail(`batch: at most ${MAX_BATCH} edits`);
  let design = current;
  let id: string | undefined;
  const warnings: string[] = [];
  for (const edit of edits) {
    const applied = applyEdit(design, edit);
    // A lone edit's error needs no type in front, as there is no other it could be confused with.
    if (!applied.ok) return edits.length === 1 ? applied : fail(`${edit?.type}: ${applied.error}`);
    design = applied.design;
    // An edit that answers without an id leaves the previous one standing.
    id = applied.id ?? id;
    if (applied.warnings) warnings.push(...applied.warnings);
  }
  return result(design, id, warnings);
}

/**
 * Leaves out `id` and `warnings` when there are none, so that callers can test for their presence.
 */
function result(design: Design, id?: string, warnings: string[] = []): EditResult {
  return {
    ok: true,
    design,
    ...(id === undefined ? {} : { id }),
    ...(warnings.length > 0 ? { warnings } : {}),
  };
}
