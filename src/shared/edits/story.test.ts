/*
 * Proves the edits to characters and world entries: replacing and adding them, refusing bad
 * references, removing them with all that points at them, and passing concept art on to the board.
 * The builders at the top turn an element of `smallGame` and a few changed fields into a complete
 * upsert. Some cases first use `entity.restore` to reach a state that an upsert refuses, such as a
 * dead link or a loop of parents, and then edit from there.
 */
import { expect, test } from "vitest";
import type { Design } from "../design/design.ts";
import { linksTo } from "../design/story-refs.ts";
import type { Edit } from "./edit.ts";
import { proveOk, proveRefused } from "./testing/prove-edit.ts";
import { picture, smallGame } from "./testing/small-game.ts";

type Fields = Record<string, unknown>;

/**
 * An upsert replaces the whole element, so the stored fields are sent along, or a case would lose
 * them by accident. Later spreads win: the defaults serve only for an unknown key, and `fields`
 * may override even the key and the id.
 */
function character(key: string, fields: Fields = {}): Edit {
  const stored = smallGame.characters.find((one) => one.key === key);
  return { type: "character.upsert", character: { key, name: "Someone", ...stored, ...fields } };
}

function entry(key: string, fields: Fields = {}): Edit {
  const stored = smallGame.lore.find((one) => one.key === key);
  return { type: "lore.upsert", entry: { key, name: "Somewhere", ...stored, ...fields } };
}

function links(kind: "character" | "lore", key: string, title = "Allies"): Fields {
  return { panels: [{ id: "p_new", kind: "links", title, links: [{ to: { kind, key } }] }] };
}

const pin = (kind: "character" | "lore", key: string) => ({ id: "pin_new", x: 0, y: 0, to: { kind, key } });
/**
 * Characters come after world entries, so in this record a character hides a place with the same
 * key.
 */
const parents = ({ lore, characters }: Design) =>
  Object.fromEntries([...lore, ...characters].map(({ key, parent }) => [key, parent]));

test("an upsert replaces an element whole and keeps its id, or adds it with an id of its own", () => {
  // Written without the builder on purpose: the stored fields must not be sent along, so that the
  // missing parent shows a replacement and not a merge.
  const { design, id } = proveOk(smallGame, {
    type: "character.upsert",
    character: { id: "ch_x", key: "olin", name: "Olin II" },
  });
  expect(id).toBe("ch_olin");
  expect(design.characters[1]).toMatchObject({ id: "ch_olin", name: "Olin II", role: "npc" });
  expect(design.characters[1]?.parent).toBeUndefined();

  expect(proveOk(smallGame, character("new", { id: "ch_mine" })).id).toBe("ch_mine");
  expect(proveOk(smallGame, entry("new")).id).toMatch(/^lo_./);
});

// Parents are looked up among stored entries, so a new entry naming itself finds no such entry,
// while the stored "inn" is told it can't hold itself. The isle fails for a longer loop: the inn
// is in the town, and the town is in the isle. A key counts only within its own kind, so removing
// world entry "mara" finds nothing though a character has that key.
test.each<[object, string | RegExp]>([
  [character("mia", { id: "ch_mara" }), 'the character ch_mara has the key "mara"; a key can\'t be changed'],
  [entry("city", { id: "lo_town" }), 'the world entry lo_town has the key "town"; a key can\'t be changed'],
  [character("Red Vial"), "character.key: lowercase snake_case, e.g. red_vial"],
  [entry("inn", { kind: "pub" }), /^world entry\.kind: /],
  [{ type: "character.upsert" }, /^character: /],
  [{ type: "lore.upsert", entry: null }, /^world entry: /],
  [
    character("olin", links("character", "ghost")),
    '"Allies" links to character "ghost", which the world doesn\'t have',
  ],
  [character("new", links("character", "new", "")), '"Links" links to character "new", which the world doesn\'t have'],
  [entry("chart", { pins: [pin("lore", "ruin")] }), 'a pin marks world entry "ruin", which the world doesn\'t have'],
  [entry("inn", { parent: "ruin" }), 'no world entry "ruin" to be part of'],
  [entry("new", { parent: "new" }), 'no world entry "new" to be part of'],
  [entry("inn", { parent: "inn" }), '"The Gull" can\'t be part of itself or of something inside it'],
  [entry("isle", { parent: "inn" }), '"The Isle" can\'t be part of itself or of something inside it'],
  [{ type: "character.remove", key: "ghost" }, 'no character "ghost"'],
  [{ type: "lore.remove", key: "mara" }, 'no world entry "mara"'],
])("refused: %j", (edit, error) => {
  proveRefused(smallGame, edit, error);
});

test("a page may name the element itself", () => {
  proveOk(smallGame, character("olin", links("character", "olin")));
  proveOk(smallGame, entry("new", { ...links("lore", "new"), pins: [pin("lore", "new")] }));
});

test("a removed element is gone from every page and map, and what it held moves up", () => {
  const town = { kind: "lore", key: "town" } as const;
  expect(linksTo(smallGame, town)).toEqual([
    { from: { kind: "lore", key: "chart" }, name: "Chart", panel: "Seen here", label: "" },
  ]);
  // The town lies in the isle, so the inn, which was in the town, now has the isle as its parent.
  // The chart loses both its link and its pin to the town but keeps the pin for olin.
  const { design } = proveOk(smallGame, { type: "lore.remove", key: "town" });
  expect(linksTo(design, town)).toEqual([]);
  expect(design.lore.at(-1)?.pins.map(({ id }) => id)).toEqual(["pin_olin"]);
  expect(parents(design)).toEqual({ isle: undefined, inn: "isle", chart: undefined, mara: "isle", olin: "isle" });
  // The isle has no parent to pass on, so what it held ends up at the top level.
  expect(parents(proveOk(design, { type: "lore.remove", key: "isle" }).design)).toMatchObject({
    inn: undefined,
    mara: undefined,
  });

  // A character with the key "isle" moves up into the place "isle". Comparing keys without their
  // kinds would mistake this for an element inside itself.
  const namesake = proveOk(smallGame, character("isle", { parent: "town" })).design; // the key of a place, too
  expect(proveOk(namesake, { type: "lore.remove", key: "town" }).design.characters.at(-1)?.parent).toBe("isle");

  const olin = { kind: "character", key: "olin" } as const;
  expect(linksTo(smallGame, olin).map(({ name, label }) => [name, label])).toEqual([
    ["Mara", ""],
    ["Chart", "Drew it"],
  ]);
  const without = proveOk(smallGame, { type: "character.remove", key: "olin" }).design;
  expect(linksTo(without, olin)).toEqual([]);
  const map = without.lore.at(-1);
  expect(map?.pins.map(({ id }) => id)).toEqual(["pin_town"]);
  // `toMatchObject` also compares the length of arrays, so the panel must be left with exactly one
  // link, the one to the town.
  expect(map?.panels).toMatchObject([{ links: [{ to: town }] }]);
});

test("a page that undoing left with dead links, a dead pin or a dead parent can still be edited", () => {
  // None of these targets exist: the parent and the link name "ruin", the pin names "ghost".
  // Restoring stores them all the same.
  const chart = { ...smallGame.lore[3], parent: "ruin", pins: [pin("character", "ghost")], ...links("lore", "ruin") };
  const restored = proveOk(smallGame, { type: "entity.restore", kind: "lore", id: "lo_map", value: chart }).design;
  const edited = { type: "lore.upsert", entry: { ...chart, name: "Old Chart" } };
  // Dead references that the stored entry already has are let through, or the page couldn't even
  // be renamed.
  expect(proveOk(restored, edited).design.lore[3]?.name).toBe("Old Chart");

  // The allowance covers just those old references: one more dead pin, or a different dead parent,
  // is refused as usual.
  const worse = { ...chart, pins: [...chart.pins, pin("lore", "cave")] };
  proveRefused(restored, { type: "lore.upsert", entry: worse }, /^a pin marks world entry "cave"/);
  const moved = { ...chart, parent: "cave" };
  proveRefused(restored, { type: "lore.upsert", entry: moved }, 'no world entry "cave" to be part of');
});

test("two places that hold each other can be edited, filled and taken apart", () => {
  // The town is already in the isle, so this closes a loop, and walking up the parents from either
  // place never reaches a top.
  const isle = { ...smallGame.lore[0], parent: "town" };
  const loop = proveOk(smallGame, { type: "entity.restore", kind: "lore", id: "lo_isle", value: isle }).design;
  proveOk(loop, { type: "lore.upsert", entry: { ...isle, name: "Isle" } });
  proveOk(loop, entry("new", { parent: "town" }));
  // Passing on the town's parent would put the isle inside itself, so the isle gets none. The inn
  // moves to the isle as usual.
  expect(parents(proveOk(loop, { type: "lore.remove", key: "town" }).design)).toMatchObject({
    isle: undefined,
    inn: "isle",
  });
});

test("new concept art becomes the sheet of the object that plays the character", () => {
  const keeper = (edit: Edit) => proveOk(smallGame, edit).design.board[0];
  // The former sheet isn't lost but moves to the earlier versions, and `from` records whose art
  // the new one is.
  expect(keeper(character("mara", { concept: picture("img_new") }))).toMatchObject({
    sheet: { id: "img_new" },
    sheetVersions: [{ id: "img_sheet" }],
    from: { kind: "character", key: "mara" },
  });
  // This picture is the sheet already, so the object stays the same one and gains no extra
  // version.
  expect(keeper(character("mara", { concept: picture("img_sheet") }))).toBe(smallGame.board[0]);
});
