/*
 * Checks the order, the length limit and the search of the move entries, with own moves mixed in
 * among the built-in ones.
 */
import { expect, test } from "vitest";
import { registerOwnMoves } from "../../shared/moves/library.ts";
import { browserMoves, filterMoves } from "./move-entries.ts";
import { ownMove } from "./testing/own-move.ts";

test("numbered moves stand in order, and built-in ones before the user's of the same name", () => {
  // Detail is compared before the number: the three without one go 0, 2, 10, and "left" comes
  // after them all.
  const moves = browserMoves([ownMove("Punch 10"), ownMove("punch 2"), ownMove("Punch", { detail: "left" })]);
  expect(moves.filter(({ label }) => /punch/i.test(label)).map(({ label, detail }) => label + detail)).toEqual([
    "Punch",
    "punch 2",
    "Punch 10",
    "Punchleft",
  ]);
  expect(moves[0]?.kind).toBe("idle");
});

test("a move that no clip holds is known by its length", () => {
  const [fits, tooLong] = [ownMove("A", { frames: 322 }), ownMove("B", { frames: 323 })];
  // Length is measured on the registered move, and an id that isn't registered would count as
  // short enough.
  registerOwnMoves([fits, tooLong]);
  const moves = browserMoves([fits, tooLong]).filter(({ id }) => id.startsWith("mine:"));
  expect(moves.map((move) => move.tooLong)).toEqual([false, true]);
});

test.each([
  ["PUNCH", ["Punch", "Counterpunch"]],
  ["etir", ["Étirement"]],
  ["unch counter", ["Counterpunch"]],
  ["attack étirement", []],
  ["  ", undefined],
])('a search for "%s"', (query, found) => {
  // Terms may stand in any order, but one move must hold them all. "Punch" comes first as a word
  // of its label starts with the term (3 points), while "Counterpunch" merely contains it (2).
  const moves = browserMoves([ownMove("Counterpunch"), ownMove("Étirement", { kind: "idle", loop: true })]);
  const labels = filterMoves(moves, { query }).map(({ label }) => label);
  expect(labels).toEqual(found ?? moves.map(({ label }) => label));
});
