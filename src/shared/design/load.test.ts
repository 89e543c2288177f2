import { expect, test } from "vitest";
import { DesignLoadError, emptyDesign, loadDesignText } from "./load.ts";

const load = (value: object) => loadDesignText(JSON.stringify({ version: 3, ...value }), { path: "design.json" });

function refusal(text: string): string {
  try {
    loadDesignText(text, { path: "design.json" });
  } catch (error) {
    if (error instanceof DesignLoadError) return error.message;
    throw error;
  }
  throw new Error("it loaded");
}

const image = (id: string, hour: number) => ({ id, source: "generated", createdAt: `2025-01-01T${hour}:00:00Z` });
const sound = (key: string, fields = {}) => ({ id: `snd_${key}`, key, name: key, ...fields });

test("a design of only its version is a whole new game", () => {
  const { design, readOnly } = load({});
  expect(readOnly).toBe(false);
  expect(design).toEqual(emptyDesign());
  expect(design).toMatchObject({
    schemaRev: 4,
    title: "Untitled game",
    board: [],
    style: { quality: "high", palette: [], scale: { player: {}, movement: { abilities: [], profiles: [] } } },
  });
});

const EARLIER = (version: string) =>
  `version: made by an earlier version of Plumora Engine (version ${version}), which this one doesn't open`;

test.each([
  ["null", EARLIER("0")],
  ["{}", EARLIER("0")],
  ['{"version":"3"}', EARLIER("0")],
  ['{"version":2}', EARLIER("2")],
  ['{"version":3.5}', "version: version 3.5 was made by a newer Plumora Engine"],
  [
    '{"version":3,"schemaRev":7,"title":1}',
    "schemaRev: made by a newer Plumora Engine (schemaRev 7); update the app; " +
      "title: Invalid input: expected string, received number",
  ],
  ['{"version":3,"places":[{}],"lore":{}}', "lore: Invalid input: expected array, received object"],
  ['{"version":3,"schemaRev":"7"}', "schemaRev: Invalid input: expected number, received string"],
  [
    JSON.stringify({ version: 3, sounds: [sound("jump"), sound("hit"), { ...sound("jump"), id: "snd_3" }] }),
    'sounds.2.key: key "jump" is used twice',
  ],
])("%s is refused with a reason", (text, reason) => {
  expect(refusal(text)).toBe(`design.json can't be read: ${reason}`);
});

test("what isn't JSON is refused with the parser's reason", () => {
  expect(refusal('{"version":')).toMatch(/^design\.json can't be read: not valid JSON \(.+\)$/);
});

test("a design of a newer revision opens read-only, as it is", () => {
  const hero = { id: "n_1", key: "hero", name: "Hero", kind: "character", from: { kind: "character", key: "hero" } };
  const character = { id: "ch_1", key: "hero", name: "Hero", concept: image("img_new", 11) };
  const stored = { board: [hero], characters: [character] };
  const newer = load({ ...stored, schemaRev: 5 });
  expect(newer.readOnly).toBe(true);
  expect(newer.design.board[0]).not.toHaveProperty("sheet");
  expect(load(stored).design.board[0]?.sheet?.id).toBe("img_new");
});

test("two things with one id in a file edited by hand become two", () => {
  const thing = (id: string, key: string) => ({ id, key, name: key });
  const board = [thing("n_1", "door"), thing("n_1_2", "key"), thing("n_1", "lamp"), thing("n_1", "bell")];
  const { design } = load({ board });
  expect(design.board.map(({ id, key }) => `${id} ${key}`)).toEqual([
    "n_1 door",
    "n_1_2 key",
    "n_1_3 lamp",
    "n_1_4 bell",
  ]);
});

test("places become world entries, and keep apart from the entries that were there", () => {
  const { design } = load({
    places: [
      { id: "lo_1", key: "inn", name: "Inn", kind: "shop", description: "Warm" },
      { id: "lo_2", key: "inn_2", name: "Other inn", kind: "city" },
      { id: "lo_3", key: "well", name: "Well" },
    ],
    lore: [{ id: "lo_0", key: "inn", name: "The inn's tale" }],
    board: [
      { id: "n_1", key: "sign", name: "Sign", from: { kind: "place", key: "inn" } },
      { id: "n_2", key: "book", name: "Book", from: { kind: "lore", key: "inn" } },
    ],
  });
  expect(design.lore.map(({ key, kind, type }) => [key, kind, type])).toEqual([
    ["inn", "lore", ""],
    ["inn_3", "location", "Shop"],
    ["inn_2", "location", "City"],
    ["well", "location", "Place"],
  ]);
  expect(design.lore[1]?.description).toBe("Warm");
  expect(design.board.map((node) => node.from)).toEqual([
    { kind: "lore", key: "inn_3" },
    { kind: "lore", key: "inn" },
  ]);
});

test.each([
  [{ form: "creature" }, "creature"],
  [{ form: "place" }, "location"],
  [{ form: "thing" }, "item"],
  [{ form: "idea", type: " Kingdom " }, "faction"],
  [{ form: "idea", type: "Tavern" }, "lore"],
  [{ form: "idea", type: "Constructor" }, "lore"],
  [{ form: "idea", type: "guild", kind: "magic" }, "magic"],
  [{ type: "guild" }, "lore"],
])("a world entry stored as %o is of the kind %s", (fields, kind) => {
  const [entry] = load({ lore: [{ id: "lo_1", key: "it", name: "It", ...fields }] }).design.lore;
  expect(entry?.kind).toBe(kind);
  expect(entry).not.toHaveProperty("form");
});

test("a sound that was synthesised has no source any more", () => {
  const { design } = load({ sounds: [sound("jump", { source: "zzfx", preset: "jump", zzfx: [1, 2] })] });
  expect(design.sounds[0]?.source).toBe("none");
  expect(design.sounds[0]).not.toHaveProperty("preset");
});

test("a sound's file is found where the game's data lies now", () => {
  const file = ".tessaly/sounds/snd_jump-0123456789.wav";
  const { design } = load({ sounds: [sound("jump", { source: "uploaded", file })] });
  expect(design.sounds[0]?.file).toBe(".plumora/sounds/snd_jump-0123456789.wav");
});
