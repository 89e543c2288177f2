/*
 * Checks selecting cards and what is done to many objects at once. Clicks are folded over
 * `clickSelect`, each starting from the selection the last one returned. The bulk tests build a
 * small game, ask for a plan or for edits, and in part apply those edits to look at the design
 * that comes out.
 */
import { expect, test } from "vitest";
import { attentionRows, libraryView } from "../../shared/planning/library.ts";
import {
  applied,
  board,
  cutPicture,
  frames,
  gameOf,
  object,
  person,
  thing,
} from "../../shared/planning/testing/games.ts";
import { clickSelect, deletePlan, freeBulkEdits, groupBulk, keepShown, NO_SELECTION } from "./selection.ts";

const CARDS = ["a", "b", "c", "d", "e"];

// A bare letter is a click with Ctrl, "Shift:" before it asks for a range. In "e a Shift:c
// Shift:b" the click on a leaves e and a as the base. The first range adds a to c, and the second
// is laid over the same base again, so c goes and e stays. Without an anchor, "Shift:c" acts as a
// click with Ctrl.
test.each([
  ["a Shift:d", "a b c d"],
  ["a Shift:d Shift:b", "a b"],
  ["e a Shift:c Shift:b", "a b e"],
  ["a c a", "c"],
  ["a c a Shift:b", "a b c"], // from the card that was taken away last
  ["Shift:c", "c"],
])("clicking %s selects %s", (clicks, selected) => {
  const selection = clicks.split(" ").reduce((now, click) => {
    // Reversed so that the card comes first: "Shift:d" gives d and Shift, "a" gives a and nothing
    // held.
    const [id = "", held] = click.split(":").reverse();
    return clickSelect(CARDS, now, id, held === "Shift");
  }, NO_SELECTION);
  // Sorted because a set keeps the order of adding, which would put e before a.
  expect([...selection.ids].sort().join(" ")).toBe(selected);
});

test("what a filter hides is no longer selected, and no range begins there", () => {
  const selection = clickSelect(CARDS, clickSelect(CARDS, NO_SELECTION, "d", false), "a", false);
  const kept = keepShown(selection, ["b", "c", "d"]);
  expect([...kept.ids]).toEqual(["d"]);
  // The anchor a is hidden, so Shift on b adds b alone. A range from d would have brought in c as
  // well.
  expect([...clickSelect(["b", "c", "d"], kept, "b", true).ids].sort()).toEqual(["b", "d"]);
});

const ids = (...names: string[]) => names.map((name) => `n_${name.toLowerCase()}`);

test("deleting the player and whoever would follow tells once who the player is then", () => {
  const design = gameOf({
    board: [thing("Mira"), thing("Bran"), thing("Cora"), thing("Dot"), thing("Lamp", "prop")],
    characters: [person("Keeper", { object: "n_cora" })],
  });
  // "Gone" has no object and is passed over, hence three in the title. The busy key starts with
  // Bran's id, which gives Bran the line about paid work. Objects with lines of their own come
  // first, then the bare names, and the player last.
  const plan = deletePlan(design, ids("Mira", "Bran", "Cora", "Gone"), new Set(["n_bran:a_1:down"]));
  expect(plan).toMatchObject({
    ask: {
      title: "Delete 3 objects?",
      confirm: "Delete 3",
      lines: [
        "Bran: what is being drawn for it is paid, and comes back with it after an undo",
        "Cora: Keeper is no longer played by anything",
        "Mira",
        "Dot becomes the player",
      ],
    },
  });
  // Narrows the plan to the kind that has edits, and shows the reason should it fail.
  if ("error" in plan) throw new Error(plan.error);
  expect(applied(design, plan.edits).board.map(({ name }) => name)).toEqual(["Dot", "Lamp"]);
  expect(deletePlan(design, ["n_gone"], new Set())).toEqual({ error: "that object is gone" });
});

test("of many objects with links the first eight are listed", () => {
  const names = Array.from({ length: 10 }, (_, i) => `N${i}`);
  const design = gameOf({
    board: [thing("Hero"), ...names.map((name) => thing(name, "creature"))],
    characters: names.map((name) => person(`C${name}`, { object: `n_${name.toLowerCase()}` })),
  });
  const plan = deletePlan(design, ids(...names), new Set());
  // Ten linked objects against a limit of eight: the entry at 7 is the last one listed, and the
  // remaining two are just counted.
  expect("ask" in plan && plan.ask?.lines?.slice(7)).toEqual([
    "N7: CN7 is no longer played by anything",
    "2 more objects with links of their own",
  ]);
});

test("all free fixes of a group are one step, in which each builds on those before", () => {
  const picture = cutPicture("img_1");
  const design = gameOf({
    style: { camera: "side" },
    board: [thing("Mira", "character", { image: picture }), thing("Bruno"), thing("Bruno the Elder")],
    characters: [person("Bruno")],
  });
  const rows = attentionRows(libraryView(design).all).needsData;
  // Equal numbers mean that each row offers a free step.
  expect(groupBulk(design, "needsData", rows).free?.count).toBe(rows.length);
  const fixed = applied(design, freeBulkEdits(design, rows));
  expect(attentionRows(libraryView(fixed).all).needsData).toEqual([]);
  // The Bruno who was there isn't doubled; only the Elder is new.
  expect(fixed.characters.map(({ name }) => name)).toEqual(["Bruno", "Bruno the Elder"]);
  expect(object(fixed, "Mira").animations.length).toBeGreaterThan(3);
});

test("a concept that is redrawn isn't joined by frames that it would put out of date again", () => {
  const inputs = { v: 2, brief: "old", style: "old" } as const;
  const design = board(
    thing("Wolf", "creature", {
      imagePrompt: "A grey wolf",
      image: cutPicture("img_2", { inputs }),
      animations: [{ id: "a_1", name: "idle", sheet: frames("f_1", "img_1") }],
    }),
  );
  const rows = attentionRows(libraryView(design).all).outdated;
  expect(rows).toHaveLength(2);
  // Both rows can be kept as they are, but only the concept is paid for: the row of the frames is
  // left out because the same object's concept is redrawn.
  expect(groupBulk(design, "outdated", rows)).toMatchObject({
    paid: { label: "Redraw 1", jobs: [{ kind: "concepts", ids: ["n_wolf"] }] },
    keep: { count: 2 },
  });
});
