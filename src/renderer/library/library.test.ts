/*
 * Checks two parts of the library without drawing a page: how stored preferences are read, and
 * where keys lead in the laid-out grid.
 */
import { expect, test } from "vitest";
import { libraryView } from "../../shared/planning/library.ts";
import { board, thing } from "../../shared/planning/testing/games.ts";
import { cardAt, layOut } from "./card-grid.tsx";
import { DEFAULT_PREFS, parsePrefs } from "./prefs.ts";

// Nothing stored, broken JSON and JSON that is no object give the defaults. In an object, each bad
// field falls back separately and a long search is cut.
test.each([
  [null, DEFAULT_PREFS],
  ["{", DEFAULT_PREFS],
  ['"all"', DEFAULT_PREFS],
  ['{"filter":"old","kind":"ui","search":7}', { ...DEFAULT_PREFS, kind: "ui" }],
  [
    JSON.stringify({ filter: "notDrawn", search: "x".repeat(200) }),
    { filter: "notDrawn", kind: null, search: "x".repeat(120) },
  ],
])("stored preferences %j are taken as far as they are good", (stored, prefs) => {
  expect(parsePrefs(stored)).toEqual(prefs);
});

test("arrows lead to the nearest card above and below, also into the next group", () => {
  const creatures = ["A", "B", "C", "D", "E"].map((name) => thing(name, "creature"));
  const { groups } = libraryView(board(...creatures, thing("F", "item"), thing("G", "prop")));
  const { placed } = layOut(groups, 600, true); // three in a line
  const cards = placed.flatMap((each) => ("card" in each ? [each] : []));
  // Presses the keys one after the other, each from the card the last one reached.
  const way = (from: string, ...keys: string[]) =>
    keys.reduce((id, key) => cardAt(key, cards, id)?.card.id ?? "", `n_${from}`);
  expect(way("c", "ArrowDown")).toBe("n_e"); // in the short line there is none right below
  expect(way("e", "ArrowDown", "ArrowDown", "ArrowDown")).toBe("n_g");
  // G leads to F and F to D, as each stands first in its line.
  expect(way("g", "ArrowUp", "ArrowUp")).toBe("n_d");
  // Left and right cross the line's end: C, D, E and back to D.
  expect(way("c", "ArrowRight", "ArrowRight", "ArrowLeft")).toBe("n_d");
  expect([way("c", "Home"), way("c", "End")]).toEqual(["n_a", "n_g"]);
});
