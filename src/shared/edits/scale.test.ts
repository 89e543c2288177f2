/*
 * These tests cover the scale of a game: the tile, the view, the player's height and the movement
 * abilities. Some send whole edits through the proving helpers to check warnings and refusals;
 * others call applyScale directly and look at the sizes that come out. A recurring theme is what
 * happens to objects when the scale under them changes, since a height may be stored in cells, in
 * px or, for the player, in the scale itself.
 */
import { expect, test } from "vitest";
import { Design } from "../design/design.ts";
import { cellsOf } from "../scale/sizes.ts";
import { applyScale, heightEdit, type ScalePatch, toCells } from "./scale.ts";
import { proveOk, proveRefused } from "./testing/prove-edit.ts";

const dash = { key: "dash", kind: "dash" };
/**
 * The set "late" names three abilities of which only dash exists, so claw and dive are unknown
 * from the start.
 */
const design = Design.parse({
  version: 3,
  style: {
    scale: { movement: { abilities: [dash], profiles: [{ id: "late", abilities: ["claw", "dash", "dive"] }] } },
  },
});

const scale = (patch: unknown) => ({ type: "style.scale", patch });

test("the scale changes without naming an entity", () => {
  const result = proveOk(design, scale({ tile: 32, player: { object: null } }));
  expect(result.design.style.scale.tile).toBe(32);
  expect(result).not.toHaveProperty("id");
  expect(result).not.toHaveProperty("warnings");
});

// A warning looks at the scale after the patch: the first row keeps the stored set, while the
// second clears the abilities and so makes even dash unknown.
test.each([
  [{ movement: { abilities: [dash] } }, ["late", "claw, dive"]],
  [{ movement: { abilities: null, profiles: [{ id: "early", abilities: ["dash"] }] } }, ["early", "dash"]],
])("the scale warns of ability sets that %j leaves with unknown abilities", (patch, [set, keys]) => {
  const warning = `Ability set "${set}" names abilities that don't exist: ${keys}.`;
  expect(proveOk(design, scale(patch)).warnings).toEqual([warning]);
});

// Faults found in several fields are joined into one message, as with the tile and the jump
// height.
test.each([
  [
    { tile: 200, movement: { abilities: [dash, dash] } },
    'patch.movement.abilities.1.key: ability "dash" is listed twice',
  ],
  [{ player: { object: "n_gone" } }, "patch.player.object: no object with id n_gone"],
  [{ tile: 200, movement: { jumpHeight: 0 } }, /^patch\.tile: .*; patch\.movement\.jumpHeight: /],
  [{ movement: { abilities: [null, null] } }, /^patch\.movement\.abilities\.0: /],
  [{ movement: "fast" }, "patch.movement must be a record"],
  [undefined, "patch must be a record"],
])("the scale refuses %j", (patch, error) => {
  proveRefused(design, scale(patch), error);
});

/**
 * The id doubles as key and name, and the fields come last so that a case can override them.
 */
const object = (id: string, fields: object) => ({ id, key: id, name: id, ...fields });
const game = (style: object, ...board: object[]) => Design.parse({ version: 3, style, board });

const scaled = (style: object, patch: ScalePatch) => applyScale(game({ scale: style }), patch).style.scale;
/**
 * The result lists cells and size for each object in board order, with the player's height from
 * the scale at the end.
 */
const sizesAfter = (design: Design, patch: ScalePatch) => {
  const { board, style } = applyScale(design, patch);
  return [...board.map(({ cells, size }) => ({ cells, size })), style.scale.player.h];
};

// 96 / 64 is 1.5 and 100 / 64 is exactly 1.5625. The last two come to about 0.16 and 47.6 cells,
// for which the answer is null.
test.each([
  [96, 64, 1.5],
  [100, 64, 1.5625], // 1.55 would give 99 px back
  [10, 64, null],
  [2048, 43, null],
])("%i px at a tile of %i are %s cells", (px, tile, cells) => {
  expect(toCells(px, tile)).toBe(cells);
});

test("a patch sets, clears or leaves alone each field by itself", () => {
  const dash = { key: "dash", kind: "dash" as const };
  const stored = { viewRows: 14, tile: 32, movement: { runSpeed: 9, maxDrop: 20, abilities: [dash] } };
  // The tile and maxDrop are cleared, runSpeed is replaced, and viewRows and the abilities stay.
  // The other ability fields are defaults from parsing.
  expect(scaled(stored, { tile: null, movement: { runSpeed: 7, maxDrop: null } })).toEqual({
    viewRows: 14,
    player: {},
    movement: { runSpeed: 7, abilities: [{ ...dash, name: "", air: true, unlock: "" }], profiles: [] },
  });
  // Null for the whole record clears each field in it, and the two lists return as empty ones.
  expect(scaled(stored, { movement: null }).movement).toEqual({ abilities: [], profiles: [] });
});

test("a view just chosen shows, unless the same patch counts the rows", () => {
  // A stored count of 14 rows would hide the chosen view, so choosing one drops the count.
  // Clearing a view, as in the last case, leaves it.
  const { viewRows, ...chosen } = scaled({ viewRows: 14 }, { view: "wide" });
  expect([viewRows, chosen.view]).toEqual([undefined, "wide"]);
  expect(scaled({ viewRows: 14 }, { view: "wide", viewRows: 14 }).viewRows).toBe(14);
  expect(scaled({ viewRows: 14, view: "wide" }, { view: null }).viewRows).toBe(14);
});

test("objects keep their height on the grid, the UI its share of the screen", () => {
  const design = game(
    { preset: "pixel-hd", scale: { view: "close" } },
    object("button", { kind: "ui", size: 40 }),
    object("tree", { kind: "prop", size: 48 }),
    object("dust", { kind: "prop", size: 4 }), // too small for cells
    object("rock", { kind: "prop", size: 48, cells: 2 }),
    object("wall", { kind: "tile", size: 48 }),
  );
  // The button grows from 40 to 120 px with the view. The tree's 48 px become 1.5 cells, so a cell
  // was 32 px; the rock already has cells and just loses its px. The dust and the tile keep their
  // px. Fields that are undefined don't matter to toEqual.
  expect(sizesAfter(design, { view: "vast" })).toEqual([
    { size: 120 },
    { cells: 1.5 },
    { size: 4 },
    { cells: 2 },
    { size: 48 },
    undefined,
  ]);
  // The design passed in must not be changed.
  expect(design.board[0]?.size).toBe(40);
});

// Each row gives the hero's fields, the patch, what the hero keeps and the player's height
// afterwards. In the second row 128 px become 2 cells, so they are measured at 64 px a cell and
// not at the patch's new tile of 48.
test.each([
  ["moves into the contract", { kind: "character", cells: 3 }, { tile: 48 }, {}, 3],
  ["moves there from px too", { kind: "character", size: 128 }, { tile: 48 }, {}, 2],
  ["gives way to one that is given", { kind: "character", cells: 3 }, { player: { h: 2 } }, {}, 2],
  ["gives way even in px that make no cells", { kind: "character", size: 10 }, { player: { h: 2 } }, {}, 2],
  ["gives way to the default", { kind: "character", cells: 3 }, { player: null }, {}, undefined],
  ["stays where the contract can't hold it", { kind: "character", cells: 20 }, { tile: 48 }, { cells: 20 }, undefined],
  ["stays when the player is no character", { kind: "creature", cells: 3 }, { tile: 48 }, { cells: 3 }, undefined],
])("the player's own height %s", (_what, fields, patch, left, height) => {
  // Naming the hero as the player's object is what ties his own height to the scale.
  const design = game({ scale: { player: { object: "hero" } } }, object("hero", fields));
  expect(sizesAfter(design, patch)).toEqual([left, height]);
});

test("another sprite style changes nobody's height, whatever height the player has of his own", () => {
  const start = game(
    { preset: "painted", camera: "side" },
    object("hero", { kind: "character", cells: 3 }),
    object("villager", { kind: "character" }),
  );
  const { board, style } = proveOk(start, { type: "style.set", preset: "pixel-16" }).design;
  // A style edit doesn't move the hero's 3 cells into the scale, unlike the scale patches above.
  expect([...board.map(({ cells }) => cells), style.scale]).toEqual([3, undefined, start.style.scale]);
});

test("everybody stays as tall when another one is the player, and when the first is it again", () => {
  // Only the child has a height of its own; the hero and the villager take theirs from the
  // player's 3.
  const start = game(
    { camera: "side", scale: { player: { h: 3 } } },
    object("hero", { kind: "character" }),
    object("child", { kind: "character", cells: 1.5 }),
    object("villager", { kind: "character" }),
  );
  const heights = ({ style, board }: Design) => board.map((node) => cellsOf(style, node));
  const plays = (object: string) => scale({ player: { object } });
  const child = proveOk(start, plays("child")).design;
  // The child brings 1.5 along as the player's height, yet the hero and the villager must still
  // measure 3.
  expect(heights(child)).toEqual([3, 1.5, 3]);
  expect(heights(proveOk(child, plays("hero")).design)).toEqual(heights(start));
  const taller = proveOk(start, scale({ player: { h: 4 } })).design; // the same player: who has no height of their own follows
  // The villager follows the player from 3 to 4, while the child stays at its own 1.5.
  expect(heights(taller)).toEqual([4, 1.5, 4]);
});

test("a height goes where the object's height is kept", () => {
  // No player is named here, yet the hero's height goes to the scale, while the rock's goes into
  // its own record.
  const design = game({}, object("hero", { kind: "character" }), object("rock", {}));
  const player = (h: number | null) => ({ type: "style.scale", patch: { player: { h } } });
  // The player's height is held between 0.25 and 12 cells, so 15 becomes 12 and 0.1 becomes 0.25;
  // null passes through and clears it.
  expect(heightEdit(design, "hero", 15)).toEqual(player(12));
  expect(heightEdit(design, "hero", 0.1)).toEqual(player(0.25));
  expect(heightEdit(design, "hero", null)).toEqual(player(null));
  // The px size is cleared in the same edit, so the object doesn't end up with two heights.
  const cells = { type: "node.update", id: "rock", patch: { cells: 1.5, size: null } };
  expect(heightEdit(design, "rock", 1.5)).toEqual(cells);
});
