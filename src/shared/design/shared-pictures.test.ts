import { expect, test } from "vitest";
import { Design } from "./design.ts";
import { type ImageRef, kept } from "./records/image.ts";
import type { BoardNode } from "./records/node.ts";
import { conceptToObjects, linkConcepts, sheetToStory } from "./shared-pictures.ts";

/** A picture named after the hour it was made in: "10a". */
const image = (id: string): ImageRef => ({
  id,
  prompt: "",
  source: "generated",
  createdAt: `2025-01-01T${id.slice(0, 2)}:00:00Z`,
});
const images = (ids: string) => ids.split(" ").map(image);

const object = (key: string, fields: object) => ({ id: `n_${key}`, key, name: key, kind: "character", ...fields });
const character = (key: string, fields: object) => ({ id: `ch_${key}`, key, name: key, ...fields });
const madeFrom = (key: string, kind = "character") => ({ from: { kind, key } });

const design = (board: object[], characters: object[], lore: object[] = []) =>
  Design.parse({ version: 3, board, characters, lore });

/** What every object and entry shows, and its earlier pictures. */
function shown({ board, characters, lore }: Design): Record<string, string> {
  const ids = (picture: ImageRef | undefined, versions: ImageRef[]) =>
    [picture?.id ?? "none", ...versions.map((version) => version.id)].join(" ");
  return Object.fromEntries([
    ...board.map((node) => [node.id, ids(node.sheet, node.sheetVersions)]),
    ...[...characters, ...lore].map((entry) => [entry.id, ids(entry.concept, entry.concepts)]),
  ]);
}

test("earlier pictures are kept once each, newest first, without the new one, at most eight", () => {
  const earlier = images("11 09 12 09 08 07 06 05 04 03 02");
  expect(
    kept(image("11"), earlier, image("12"))
      .map(({ id }) => id)
      .join(" "),
  ).toBe("11 09 08 07 06 05 04 03");
  expect(kept(undefined, earlier.slice(0, 2), image("12"))).toEqual(images("11 09"));
});

test("new concept art reaches the objects made from the entry and the one that plays it", () => {
  const game = design(
    [
      object("player", { sheet: image("10"), sheetVersions: images("09 12 07") }),
      object("sword", { ...madeFrom("hero"), kind: "item", sheet: image("05") }),
      object("bard", madeFrom("hero", "lore")),
    ],
    [character("hero", { role: "player" })],
  );
  const after = conceptToObjects(game, { kind: "character", key: "hero" }, image("12"), images("11 08"));
  expect(shown(after)).toMatchObject({ n_player: "12 10 11 08 09 07", n_sword: "05", n_bard: "none" });
  expect(after.board.map((node) => node.from?.image?.id)).toEqual(["12", "12", undefined]);
  expect(after.board[2]).toBe(game.board[2]);
});

test("a new sheet reaches the entry that the object was made from and the characters it plays", () => {
  const game = design(
    [object("wolf", { ...madeFrom("wolf", "lore"), sheet: image("12"), sheetVersions: images("10") })],
    [character("fenrir", { object: "n_wolf", concept: image("09"), concepts: images("08") }), character("wolf", {})],
    [{ id: "lo_wolf", key: "wolf", name: "Wolf", concept: image("12"), concepts: images("07") }],
  );
  const after = sheetToStory(game, game.board[0] as BoardNode, image("12"));
  expect(shown(after)).toEqual({ n_wolf: "12 10", ch_fenrir: "12 09 10 08", ch_wolf: "none", lo_wolf: "12 07" });
  expect(after.board[0]?.from).toEqual({ kind: "lore", key: "wolf", image: image("12") });
});

test.each([
  ["the newer concept art wins, for all objects", ["10", "09"], "11", { n_0: "11 10", n_1: "11 09", ch_hero: "11" }],
  ["at the same time the sheet wins", ["11a"], "11b", { n_0: "11a", ch_hero: "11a 11b" }],
  ["a missing sheet is filled", [undefined], "11", { n_0: "11", ch_hero: "11" }],
  ["missing concept art is filled", ["10"], undefined, { n_0: "10", ch_hero: "10" }],
  ["objects that differ stay so", ["10", "11", "12"], "11", { n_0: "10", n_1: "11", n_2: "12", ch_hero: "11" }],
])("opening a game: %s", (_, sheets, concept, expected) => {
  const game = design(
    sheets.map((sheet, index) => object(`${index}`, { ...madeFrom("hero"), ...(sheet && { sheet: image(sheet) }) })),
    [character("hero", concept ? { concept: image(concept) } : {})],
  );
  const opened = linkConcepts(game);
  expect(shown(opened)).toEqual(expected);
  expect(shown(linkConcepts(opened))).toEqual(expected); // the next time
});

test.each([
  ["a sheet that was taken off", undefined, "11 10", "11 09"],
  ["an older sheet that was taken back", "10", "09", "11 10"],
  ["older concept art that was taken back", "11", "10", "10 09"],
])("opening a game leaves %s as it is", (_, sheet, sheetVersions, concepts) => {
  const hero = { ...madeFrom("hero"), ...(sheet && { sheet: image(sheet) }), sheetVersions: images(sheetVersions) };
  const [concept, ...earlier] = images(concepts);
  const game = design([object("a", hero)], [character("hero", { concept, concepts: earlier })]);
  expect(linkConcepts(game)).toBe(game);
});

test("opening a game leaves an object alone whose entry is gone, whoever it plays", () => {
  const game = design(
    [object("a", madeFrom("gone")), object("b", {})],
    [character("x", { object: "n_a", concept: image("10") }), character("y", { object: "n_b", concept: image("11") })],
  );
  expect(shown(linkConcepts(game))).toMatchObject({ n_a: "none", n_b: "11" });
});
