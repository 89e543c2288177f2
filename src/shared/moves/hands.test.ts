/*
 * Checks when a figure counts as empty-handed, by itself and within a game, and how the marker
 * colour is read back from a prompt.
 */
import { expect, test } from "vitest";
import { Design } from "../design/design.ts";
import { BoardNode } from "../design/records/node.ts";
import { emptyHandedIn, isEmptyHanded, markerInPrompt } from "./hands.ts";

const node = (fields: object = {}) =>
  BoardNode.parse({ id: "n_hero01", key: "hero", name: "Hero", kind: "character", ...fields });

test("a character is drawn empty-handed once the game has something to hold", () => {
  const [hero, sword] = [node(), node({ id: "n_sword1", key: "sword", kind: "item", held: "swing" })];
  const design = (...board: BoardNode[]) => Design.parse({ version: 3, board });
  // Judged alone, a character with no `hands` set defaults to empty; within a design that default
  // counts only once some object has `held`.
  expect(isEmptyHanded(hero)).toBe(true);
  expect(emptyHandedIn(design(hero), hero)).toBe(false);
  expect(emptyHandedIn(design(hero, sword), hero)).toBe(true);
  // An explicit "empty" needs no held item in the game.
  expect(emptyHandedIn(design(hero), node({ hands: "empty" }))).toBe(true);
});

test.each([
  { kind: "creature" },
  { hands: "drawn" },
  { hands: "empty", format: "background" },
  { hands: "empty", kind: "ui" },
])("%j has no empty hands", (fields) => {
  expect(isEmptyHanded(node(fields))).toBe(false);
});

test("the marker's colour is read from its own line of a prompt", () => {
  expect(markerInPrompt("A hero\nHand marker: in every frame, one small square of pure cyan #00ffff.")).toBe("#00FFFF");
  // The pattern's dot does not cross a line break, so the palette's colour on the next line is not
  // mistaken for the marker's.
  expect(markerInPrompt("Hand marker: none\nPalette: #00ffff")).toBeUndefined();
  expect(markerInPrompt(undefined)).toBeUndefined();
});
