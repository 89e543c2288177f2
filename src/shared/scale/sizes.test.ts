/*
 * Checks how tall objects are in px and in cells, which object is the player, and how both combine
 * in the line-up. Small builders parse partial nodes and games, so each case states just the
 * fields it depends on. The player cases share one board in which the hero character is played by
 * the ship, so a link to an object can be told from a matching key.
 */
import { describe, expect, test } from "vitest";
import type { z } from "zod";
import { objectOfCharacter, playerNode } from "../design/cast.ts";
import { Design } from "../design/design.ts";
import { BoardNode } from "../design/records/node.ts";
import { Style } from "../design/records/style.ts";
import { assetHeight, cellsOf, displayHeight, followsPlayerHeight, lineupOrder, playerCells } from "./sizes.ts";

function node(fields: Partial<z.input<typeof BoardNode>>): BoardNode {
  return BoardNode.parse({ id: "n_1", key: "thing", name: "Thing", ...fields });
}

/** A game with the given objects, by id. */
function game(objects: Record<string, Partial<z.input<typeof BoardNode>>>, rest: object = {}): Design {
  // The id doubles as key and name unless the fields override them, and the board keeps the order
  // in which the objects are written.
  const board = Object.entries(objects).map(([id, fields]) => node({ id, key: id, name: id, ...fields }));
  return Design.parse({ version: 3, board, ...rest });
}

// The cases show what wins: a tile's footprint beats cells, and cells beat size. Px are rounded
// but stated cells are not: 2.5 cells at 43 px are 107.5, so 108 px, yet still 2.5 cells. In the
// last row 8 rows of 16 px pick a viewport 135 px high; a tenth of it rounds to 14 px, and 14 / 16
// = 0.875.
test.each([
  [{}, { kind: "creature" }, 80, 1.25],
  [{}, { kind: "item" }, 48, 0.75],
  [{}, { kind: "character" }, 112, 1.75],
  [{}, { kind: "tile", format: "sprite" }, 64, 1],
  [{}, { kind: "ui" }, 72, 1.125],
  [{}, { kind: "environment" }, 720, 11.25],
  [{}, { kind: "tile", footprint: { w: 2, h: 3 }, cells: 5 }, 192, 3],
  [{}, { cells: 2, size: 500 }, 128, 2],
  [{}, { size: 96 }, 96, 1.5],
  [{ scale: { player: { h: 3 } } }, { kind: "character" }, 192, 3],
  [{ scale: { tile: 8 } }, { cells: 0.25 }, 2, 0.25],
  [{ camera: "side" }, { kind: "character" }, 108, 2.5],
  [{ camera: "side" }, { kind: "vehicle" }, 129, 3],
  [{ preset: "pixel-8", scale: { viewRows: 8 } }, { kind: "ui" }, 14, 0.875],
] as const)("in a game with %j, an object with %j is %d px tall", (style, fields, px, cells) => {
  const parsed = Style.parse(style);
  expect(displayHeight(parsed, node(fields))).toBe(px);
  expect(cellsOf(parsed, node(fields))).toBe(cells);
});

test("pixel art is prepared pixel for pixel, other art at twice its size up to a limit", () => {
  expect(assetHeight({ preset: "pixel-16" }, node({ size: 600 }))).toBe(600);
  // Twice 600 would be 1200, so the limit of 1024 applies.
  expect(assetHeight({ preset: "painted" }, node({ size: 600 }))).toBe(1024);
  expect(assetHeight({}, node({ size: 100 }))).toBe(200);
});

describe("the player", () => {
  const board = { guard: { kind: "character" }, hero: { kind: "character" }, ship: { kind: "vehicle" } } as const;
  const guard = { id: "ch_1", key: "guard", name: "Guard", object: "guard" };
  const hero = { id: "ch_2", key: "hero", name: "Hero", role: "player", object: "ship" };
  const contract = (object: string) => ({ style: { scale: { player: { object } } } });

  // The order of precedence is the scale's object, the player character's object, then a character
  // object that no one else uses. In the last case the second player character points at the ship,
  // so "hero" proves that it was passed over.
  test.each([
    ["the object the scale names", { characters: [hero], ...contract("guard") }, "guard"],
    ["the player character's, when that one is gone", { characters: [guard, hero], ...contract("gone") }, "ship"],
    ["a character nobody else is played by", { characters: [guard] }, "hero"],
    [
      "found without trying a second player character",
      { characters: [guard, { ...hero, object: "gone" }, { ...hero, id: "ch_3", key: "hero_2" }] },
      "hero",
    ],
  ])("is %s", (_, rest, id) => {
    const design = game(board, rest);
    expect(playerNode(design)?.id).toBe(id);
    const unplaced = { role: "player" } as const;
    expect(objectOfCharacter(design, unplaced)?.id).toBe(id);
    // A named object that is gone gives nothing; the fallback to the player serves just a
    // character that names no object.
    expect(objectOfCharacter(design, { ...unplaced, object: "gone" })).toBeUndefined();
  });

  test("is nobody in a game without characters", () => {
    const design = game({ ship: { kind: "vehicle" } });
    expect(playerNode(design)).toBeUndefined();
    // With no player object the height comes from the scale, here the top-down default.
    expect(playerCells(design)).toBe(1.75);
    expect(objectOfCharacter(design, { role: "npc" })).toBeUndefined();
  });

  test("has the scale's height only as a character's sprite", () => {
    const design = game({ ...board, ship: { kind: "vehicle", cells: 4 } }, { characters: [hero] });
    expect(playerCells(design)).toBe(4);
    // The ship is the player but a vehicle, so its height is its own 4 cells and not the
    // contract's.
    expect(design.board.filter((object) => followsPlayerHeight(design, object))).toEqual([]);
    const plain = game(board);
    expect(plain.board.filter((object) => followsPlayerHeight(plain, object)).map(({ id }) => id)).toEqual(["guard"]);
  });

  test("leads the size line-up, which leaves out what is no sprite of the world", () => {
    const design = game(
      {
        coin: { kind: "item" },
        ...board,
        bat: { kind: "creature" },
        heart: { kind: "ui" },
        wall: { kind: "tile" },
        key: { kind: "item" },
      },
      { characters: [hero] },
    );
    // The ship leads as the player, although its kind ranks below creatures. Coin stays before key
    // because the sort is stable; heart and wall drop out as ui and tile.
    expect(lineupOrder(design).map(({ id }) => id)).toEqual(["ship", "guard", "hero", "bat", "coin", "key"]);
  });
});
