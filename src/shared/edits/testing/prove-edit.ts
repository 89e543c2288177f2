import { expect } from "vitest";
import type { Design } from "../../design/design.ts";
import { collections } from "../../entities/collections.ts";
import { freezeDeep } from "../../record.ts";
import { applyEdit } from "../apply.ts";
import type { Edit, EditResult } from "../edit.ts";

/**
 * Applies an edit as every caller does and proves what holds for all of them: the design and the edit given are
 * left alone, also by a refused edit, and putting the old entities back gives the exact design it started from.
 * The edit may be any record, as from the page or the account.
 */
function proveEdit(start: Design, edit: object): EditResult {
  const startText = JSON.stringify(start);
  const editText = JSON.stringify(edit);
  freezeDeep(start);
  freezeDeep(edit);
  const result = applyEdit(start, edit as Edit);
  expect(JSON.stringify(start)).toBe(startText);
  expect(JSON.stringify(edit)).toBe(editText);
  if (result.ok) expect(undo(result.design, start)).toEqual(start);
  return result;
}

/** What an edit must have given. A refusal fails the test with its reason. */
export function proveOk(start: Design, edit: object): Extract<EditResult, { ok: true }> {
  const result = proveEdit(start, edit);
  if (!result.ok) throw new Error(`refused: ${result.error}`);
  return result;
}

/** What an edit must be refused with, as its whole text or a part of it. */
export function proveRefused(start: Design, edit: object, error: string | RegExp): void {
  const reason = typeof error === "string" ? error : expect.stringMatching(error);
  expect(proveEdit(start, edit)).toEqual({ ok: false, error: reason });
}

function undo(after: Design, before: Design): Design {
  const result = applyEdit(after, undoOf(after, before));
  if (!result.ok) throw new Error(`undo refused: ${result.error}`);
  return result.design;
}

/** Puts back every entity that differs, in one batch, as undo in the studio does. */
export function undoOf(after: Design, before: Design): Edit {
  const edits: Edit[] = [];
  for (const { kind, ids, get } of collections()) {
    const old = ids(before);
    for (const id of ids(after)) if (!old.includes(id)) edits.push({ type: "entity.restore", kind, id, value: null });
    const moved =
      old.join() !==
      ids(after)
        .filter((id) => old.includes(id))
        .join();
    old.forEach((id, index) => {
      const value = get(before, id);
      if (!moved && JSON.stringify(value) === JSON.stringify(get(after, id))) return;
      edits.push({ type: "entity.restore", kind, id, value, index });
    });
  }
  return { type: "batch", edits };
}
