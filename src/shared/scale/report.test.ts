/*
 * Runs the size warnings on small designs and checks which ones come out, in what order and, for
 * some, with what text. `warningsOf` builds a parsed design from a style and a few objects, and
 * `codes` shortens the result where the wording doesn't matter. The words for held things are also
 * tested directly through `heldThing`.
 */
import { expect, test } from "vitest";
import { Design } from "../design/design.ts";
import { heldThing, type ScaleWarning, scaleWarnings } from "./report.ts";

/** The warnings of a game with these objects, each named as its kind unless it has a name. */
function warningsOf(style: object, ...objects: { kind: string; [field: string]: unknown }[]): ScaleWarning[] {
  // Ids count up from `n_0` in the order of the arguments, which is how the expectations point at
  // an object.
  const board = objects.map((object, n) => ({ id: `n_${n}`, key: `object_${n}`, name: object.kind, ...object }));
  return scaleWarnings(Design.parse({ version: 3, style, board }));
}

function codes(list: ScaleWarning[]): string[] {
  return list.map(({ code, nodeId }) => (nodeId ? `${code} ${nodeId}` : code));
}

// From above the limit is 2.5 cells, and exactly 2.5 is not over it, so that case rests on the
// share of the screen alone. From the side the limit is 3.5, which 3.6 just passes.
test.each([
  ["the defaults", {}, 1.75, []],
  ["2.5 cells from above: within the cells, over a fifth of the screen", {}, 2.5, ["player n_0"]],
  ["2.5 cells from the side", { camera: "side" }, 2.5, []],
  ["3.6 cells from the side", { camera: "side", scale: { view: "vast" } }, 3.6, ["player n_0"]],
  ["few rows from the side", { camera: "side", scale: { view: "close" } }, 2.5, ["player n_0", "rows"]],
  ["few rows as the followed game has", { camera: "side", reference: "duel", scale: { view: "close" } }, 2, []],
  ["a front view", { camera: "front" }, 12, []],
])("the player and the screen: %s", (_, style, cells, expected) => {
  expect(codes(warningsOf(style, { kind: "character", cells }))).toEqual(expected);
});

test("the wide view that HD pixel art can't show is explained, and only that one", () => {
  const text = "HD pixel art can't show the wide view at a whole-number scale, so it shows 30 × 16.88 cells instead.";
  expect(warningsOf({ preset: "pixel-hd", scale: { view: "wide" } })).toEqual([{ level: "info", code: "view", text }]);
  // Rows given outright replace the preset, so the wide view is no longer what was asked for.
  expect(warningsOf({ preset: "pixel-hd", scale: { view: "wide", viewRows: 20 } })).toEqual([]);
  // At 16 px a cell the screen does show the 40 × 22.5 cells asked for.
  expect(warningsOf({ preset: "pixel-hd", scale: { view: "wide", tile: 16 } })).toEqual([]);
});

test("objects out of proportion", () => {
  // No player is on the board, so the contract's height of 1.75 counts. An item of 1.5 and a
  // creature of 3.5, twice the player, sit exactly on their limits and pass. The dragon is spared
  // for its name, the last item for its tile format.
  const found = warningsOf(
    {},
    { kind: "item", cells: 1.5 },
    { kind: "item", cells: 1.55, name: "Coin" },
    { kind: "creature", cells: 3.5 },
    { kind: "creature", cells: 5.25, name: "Rat" },
    { kind: "creature", cells: 5.25, name: "Frost Dragon" },
    { kind: "item", cells: 3, format: "tile" },
  );
  expect(found).toEqual([
    {
      nodeId: "n_1",
      level: "warn",
      code: "item",
      text: "Coin is 1.55 cells tall: items are usually 1 cell or less, so they read as things to pick up.",
    },
    {
      nodeId: "n_3",
      level: "warn",
      code: "creature",
      text: "Rat is 5.25 cells tall, more than twice the player (1.75): fine for a boss or a giant, too big for a common creature.",
    },
  ]);
});

test("a character said to hold something needs it drawn in hand or as a held item", () => {
  const knight = { kind: "character", description: "A knight who holds a sword" };
  // The stray space and the capital check that names are trimmed and lowercased before they are
  // compared.
  const sword = { kind: "item", name: " Sword" };
  expect(codes(warningsOf({}, knight, sword))).toEqual(["hands n_0"]);
  expect(codes(warningsOf({}, knight, { ...sword, held: "swing" }))).toEqual([]);
  expect(codes(warningsOf({}, { ...knight, hands: "drawn" }))).toEqual([]);
  // The verb stands in the image prompt with nothing after it, so there is no thing to look up and
  // the held sword can't settle the matter.
  expect(
    codes(warningsOf({}, { kind: "character", imagePrompt: "What she holds." }, { ...sword, held: "swing" })),
  ).toEqual(["hands n_0"]);
});

// "household" is no match, as the verb must be a whole word, and a line break counts as a space.
// "held" is not among the verbs.
test.each([
  ["A knight who holds a sword and a shield", "sword"],
  ["Carries the Golden Key", "golden key"],
  ["wields two daggers in battle", "daggers"],
  ["a household name, holding\n  her flame-staff high", "flame-staff high"],
  ["she holds.", null],
  ["held a sword", null],
])("what is held in %j", (text, thing) => {
  expect(heldThing(text)).toBe(thing);
});
