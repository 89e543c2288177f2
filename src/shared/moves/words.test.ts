/*
 * Only the name of the found move is compared, and undefined stands for words that lead to no
 * move.
 */
import { expect, test } from "vitest";
import { moveFor } from "./words.ts";

// A name goes through every rule before the description is read, so "walk" that "jumps" stays a
// walk. Underscores become spaces in names only, which is why "a walk_cycle" finds nothing.
test.each([
  ["walk_up", "", "walk"],
  ["Big_Attack", "", "slash"],
  ["hurt_run", "", "hurt"],
  ["KO", "", "death"],
  ["kos", "", "death"],
  ["punches", "", "punch"],
  ["in_air", "", "fall"],
  ["in-air", "", "fall"],
  ["breathes", "", "idle"],
  ["spin", "spins and falls over", "fall"],
  ["spin", "is in_air for a moment", "fall"],
  ["walk", "jumps", "walk"],
  ["kick", "", undefined],
  ["hitting", "", undefined],
  ["rerun", "", undefined],
  ["spin", "a walk_cycle", undefined],
  ["wave", "stands still, waving", undefined],
])("%s, described as %j, follows the move %s", (name, description, move) => {
  expect(moveFor({ name, description })?.name).toBe(move);
});

test("a chosen move counts, and its words no more, even when it can't be reached", () => {
  expect(moveFor({ name: "walk", move: "jab" })?.name).toBe("jab");
  expect(moveFor({ name: "walk", move: "my-pack:gone" })).toBeUndefined();
});
