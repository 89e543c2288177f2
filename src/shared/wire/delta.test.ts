/*
 * Tests difference and applyDelta as a pair: one makes a delta from two values, the other rebuilds
 * the second value from the first and that delta. Random values, altered by mutate, check that the
 * result is right; a fixed board of 1000 objects checks that the delta stays small and unchanged
 * parts are shared.
 */
import { expect, test } from "vitest";
import { numbers, type Pick } from "../testing/random.ts";
import { applyDelta, difference } from "./delta.ts";

function randomValue(pick: Pick, depth = 0): unknown {
  // Below depth 3 only the four scalar kinds are left, which is what ends the recursion.
  const kind = pick(depth > 3 ? 4 : 7);
  if (kind === 0) return null;
  if (kind === 1) return pick(3);
  if (kind === 2) return ["", "a", "n_1"][pick(3)];
  if (kind === 3) return pick(2) === 0;
  if (kind === 4) return Array.from({ length: pick(5) }, () => randomValue(pick, depth + 1));
  const fields = ["id", "name", "1", "__proto__", "list"].filter(() => pick(2) === 0);
  // Built as text because JSON.parse makes "__proto__" an ordinary field, while assigning it would
  // set the prototype.
  return JSON.parse(`{${fields.map((f) => `"${f}":${JSON.stringify(randomValue(pick, depth + 1))}`).join()}}`);
}

/** Drops, doubles, moves and changes parts of a value. */
function mutate(value: unknown, pick: Pick): unknown {
  if (pick(6) === 0) return randomValue(pick, 2);
  if (Array.isArray(value)) {
    const list = value.map((entry) => (pick(3) === 0 ? mutate(entry, pick) : entry));
    if (pick(3) === 0) list.splice(pick(list.length + 1), pick(3));
    if (pick(3) === 0) list.splice(pick(list.length + 1), 0, randomValue(pick, 2));
    if (pick(4) === 0) list.reverse();
    return list;
  }
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(() => pick(5) > 0)
      .map(([field, part]) => [field, pick(2) === 0 ? mutate(part, pick) : part]),
  );
}

test("a difference that crossed as JSON gives the same text as the value itself", () => {
  // The fixed seed makes a failing round repeatable.
  const pick = numbers(7);
  for (let round = 0; round < 5000; round++) {
    const before = randomValue(pick);
    const after = mutate(before, pick);
    const delta = JSON.parse(JSON.stringify(difference(before, after)));
    expect(JSON.stringify(applyDelta(before, delta)), `round ${round}`).toBe(JSON.stringify(after));
  }
});

test("what didn't change keeps its identity, and costs nothing to send", () => {
  const board = Array.from({ length: 1000 }, (_, i) => ({ id: `n_${i}`, name: `object ${i}`, tags: [i] }));
  const before = { design: { title: "A", board } };
  const renamed = board.map((node) => (node.id === "n_500" ? { ...node, name: "changed" } : node));
  // Shifts every later object down by one, so the renamed n_500 ends up at index 499 and
  // board[901] at 900.
  renamed.splice(10, 1);
  const delta = difference(before, { design: { title: "A", board: renamed } });
  expect(JSON.stringify(delta).length).toBeLessThan(400);

  const after = applyDelta(before, delta) as typeof before;
  expect(after.design.board[0]).toBe(board[0]);
  expect(after.design.board[900]).toBe(board[901]);
  expect(after.design.board[499]?.tags).toBe(board[500]?.tags);
  expect([after.design, after.design.board, after.design.board[499]].every(Object.isFrozen)).toBe(true);
  // The clone shares no references, so "same" has to come from comparing contents.
  expect(difference(before, structuredClone(before))).toEqual({ is: "same" });
});
