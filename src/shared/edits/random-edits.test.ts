/*
 * Two randomised tests run long chains of edits from the small game. The first applies edits while
 * recording an undo for each, then walks back and compares every step with its snapshot. The
 * second runs the same edits singly and as one batch and expects equal answers. Seeded numbers
 * choose the edits, so that a failing round can be repeated.
 */
import { expect, test } from "vitest";
import { Design } from "../design/design.ts";
import { linkConcepts } from "../design/shared-pictures.ts";
import { numbers } from "../testing/random.ts";
import { applyEdit } from "./apply.ts";
import type { Edit, EditResult } from "./edit.ts";
import { undoOf } from "./testing/prove-edit.ts";
import { randomEdit } from "./testing/random-edits.ts";
import { smallGame } from "./testing/small-game.ts";

test("thousands of edits, undone one by one, end at the exact first design", () => {
  const pick = numbers(2027);
  const steps: { edit: Edit; undo: Edit; before: string }[] = [];
  const refused = new Map<string, number>();
  let design: Design = smallGame;
  for (let round = 0; round < 4000; round++) {
    const edit = randomEdit(design, pick);
    const result = applyEdit(design, edit);
    if (!result.ok) {
      refused.set(edit.type, (refused.get(edit.type) ?? 0) + 1);
      continue;
    }
    // The undo is worked out from the new design back to the old one, and the snapshot is text so
    // that later steps can't alter it.
    steps.push({ edit, undo: undoOf(result.design, design), before: JSON.stringify(design) });
    design = result.design;
    // Getting the same reference back means that linking had nothing to change.
    if (linkConcepts(design) !== design) throw new Error(`loading changes a picture after ${JSON.stringify(edit)}`);
    // Only what changed was validated: now and then the whole is.
    if (round % 20 === 0) expect(Design.parse(design)).toEqual(design);
  }
  // More than half of the 4000 rounds must succeed, or the walk back would prove little.
  expect(steps.length).toBeGreaterThan(2000);

  // An undo fits only the design its edit produced, so the last one goes first.
  for (const { edit, undo, before } of steps.reverse()) {
    const result = applyEdit(design, undo);
    if (!result.ok) throw new Error(`undoing ${JSON.stringify(edit)}: ${result.error}`);
    // Comparing text is the quick path; if it differs, toEqual decides, and that ignores the order
    // of keys.
    if (JSON.stringify(result.design) !== before)
      expect(result.design, JSON.stringify(edit)).toEqual(JSON.parse(before));
    design = result.design;
  }
  expect(design).toEqual(smallGame);
});

test("a batch gives what its edits give one by one: design, id, warnings and error", () => {
  const pick = numbers(7);
  const outcomes = { ok: 0, failed: 0 };
  for (let round = 0; round < 400; round++) {
    const edits: Edit[] = [];
    let design: Design = smallGame;
    for (let n = 0; n < 6; n++) {
      const edit = randomEdit(design, pick);
      const result = applyEdit(design, edit);
      if (result.ok) design = result.design;
      if (result.ok || pick(8) === 0) edits.push(edit); // most batches should get to their end
    }
    // Both runs take the round as their seed, so objects added in either get the same ids.
    const oneByOne = drawing(round, () => foldEdits(edits));
    const batch = drawing(round, () => applyEdit(smallGame, { type: "batch", edits }));
    expect(batch).toEqual(oneByOne);
    outcomes[batch.ok ? "ok" : "failed"]++;
  }
  // Both outcomes have to occur more than 50 times in 400 rounds, so neither path goes untested.
  expect(Math.min(outcomes.ok, outcomes.failed)).toBeGreaterThan(50);
});

function foldEdits(edits: readonly Edit[]): EditResult {
  let last: EditResult = { ok: true, design: smallGame };
  const warnings: string[] = [];
  for (const edit of edits) {
    const result = applyEdit(last.design, edit);
    // A batch puts the type of the failing edit before its error, but not when it holds a single
    // edit.
    if (!result.ok) return { ok: false, error: edits.length === 1 ? result.error : `${edit.type}: ${result.error}` };
    warnings.push(...(result.warnings ?? []));
    // Spreading keeps the id of an earlier edit when a later one answers without any.
    last = { ...last, ...result };
  }
  return { ...last, ...(warnings.length > 0 ? { warnings } : {}) };
}

/** New ids are drawn at random: the same draws give the same ids. */
function drawing<T>(seed: number, job: () => T): T {
  // The job must be synchronous: the real generator is back as soon as it returns or throws.
  const random = Math.random;
  const next = numbers(seed);
  Math.random = () => next(2 ** 30) / 2 ** 30;
  try {
    return job();
  } finally {
    Math.random = random;
  }
}
