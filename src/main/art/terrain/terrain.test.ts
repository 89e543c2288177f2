/*
 * Checks how tile objects get their terrain, from finding the tiles that are meant to cutting
 * their edges again when the game changes. Each test opens a small painted game of its own, with a
 * side or top-down camera, and lets the real pipeline run against a test server whose picture
 * requests can be counted. Hooks that fire just before a cut slip in a user's edit, to show that
 * the finished terrain respects what changed meanwhile.
 */
import { writeFile } from "node:fs/promises";
import sharp from "sharp";
import { expect, test } from "vitest";
import { madePicture } from "../../../../test/generation-server.ts";
import { picture, smallGame } from "../../../shared/edits/testing/small-game.ts";
import { ArtGame, soon } from "../testing/art-game.ts";
import { generateTerrainArt, terrainTargets } from "./terrain-art.ts";
import { queueTerrainLooks, staleTerrainLooks } from "./terrain-looks.ts";

/**
 * The three tiles cover the cases of blending under a top-down camera: the meadow's name has no
 * word for a built floor, the deck's name and key do, and the rock is solid.
 */
const MEADOW = { id: "n_meadow", key: "meadow", name: "Mossy stone floor", kind: "tile" };
const DECK = { id: "n_deck", key: "deck_planks", name: "Deck", kind: "tile" };
const ROCK = { id: "n_rock", key: "rock", name: "Rock", kind: "tile", solid: true };

function gameOf(camera: string, ...board: object[]): Promise<ArtGame> {
  return ArtGame.with({ ...smallGame, board, characters: [], style: { preset: "painted", camera } });
}

const terrainOf = (game: ArtGame, id: string) => game.design.board.find((object) => object.id === id)?.terrain;

test("tiles are meant by id, name or key, each once", async () => {
  await using game = await gameOf("side", ROCK, { id: "n_cup", key: "cup", name: "Cup", kind: "prop" });
  // " ROCK " is trimmed and matched by name regardless of case, "n_rock" by id. Both lead to the
  // same object, so one target remains, and the empty reference is dropped.
  const targets = terrainTargets(game.design, [" ROCK ", "n_rock", "cup", "lava", ""]);
  expect(targets.map((target) => ("error" in target ? target.error : target.id))).toEqual([
    "n_rock",
    `"Cup" isn't a tile, so it can't be terrain.`,
    'No tile "lava".',
  ]);
});

test("a tile without a picture gets the ground's inside, a new one each time; the user's own picture stays", async () => {
  await using game = await gameOf("side", ROCK, { ...DECK, image: { ...picture("img_own"), source: "uploaded" } });
  expect(await generateTerrainArt(game.host, ["rock", "deck"], { cap: "grass" })).toMatchObject([
    { ok: true },
    { ok: true },
  ]);
  const [rock, deck] = game.design.board;
  // `painted` is set because the view is from the side and the style isn't pixel art.
  expect(rock?.terrain).toMatchObject({ layout: "blob47", cap: "grass", sheet: { source: "synth", painted: true } });
  expect(rock?.image?.sprite).toMatchObject({ width: rock?.terrain?.sheet?.tile, height: rock?.terrain?.sheet?.tile });
  expect(deck?.image?.id).toBe("img_own");

  const { id = "", tile = 0 } = rock?.terrain?.sheet ?? {};
  const atlas = await game.host.readOrThrow(id, "terrain");
  const png = await game.host.pictures.run("previewTerrain", [{ png: atlas, tile }], { cell: 32 });
  await writeFile("test/.artifacts/painted-terrain.png", png ?? atlas); // to look at

  // The user changes the surface and brings a picture while the next drawing is cut.
  game.onceBefore("makeTerrain", async () => {
    // This edit lands after the pipeline has read the tile. The new surface doesn't alter the cut,
    // so no second cut is needed, and the final edit builds on the live tile: "snow" stays, and so
    // does the picture, whose prompt lacks the mark of a terrain's inside.
    const image = { ...picture("img_new"), source: "uploaded" as const };
    const patch = { terrain: { ...rock?.terrain, cap: "snow" }, image };
    await game.session.edit({ type: "node.update", id: "n_rock", patch });
  });
  await generateTerrainArt(game.host, ["rock"]);
  const now = game.design.board[0];
  expect(now).toMatchObject({ image: { id: "img_new" }, terrain: { cap: "snow" } });
  expect(now?.terrain?.sheet?.id).not.toBe(rock?.terrain?.sheet?.id);
});

test("a drawing with nothing on it is drawn anew by the next press", async () => {
  await using game = await gameOf("side", ROCK);
  // One flat colour all over, which the cutting reports as nothing drawn.
  const empty = await sharp({ create: { width: 320, height: 180, channels: 3, background: "#ff00ff" } })
    .png()
    .toBuffer();
  game.server.next("POST /images", madePicture(empty));
  expect(await generateTerrainArt(game.host, ["rock"])).toMatchObject([{ ok: false }]);
  expect(await generateTerrainArt(game.host, ["rock"])).toMatchObject([{ ok: true }]);
  // Two requests show that the empty drawing was given up, not cut again on the second press.
  expect(game.server.count("POST /images")).toBe(2);
});

test("the edges of natural ground follow the game, for free", async () => {
  await using game = await gameOf("top-down", MEADOW, DECK, ROCK);
  await generateTerrainArt(game.host, ["meadow", "deck", "rock"]);
  const looks = () => game.design.board.map(({ terrain }) => terrain?.sheet?.look);
  expect(looks()).toEqual(["blend", undefined, undefined]);
  const id = terrainOf(game, "n_meadow")?.sheet?.id ?? "";
  const ragged = await game.host.readOrThrow(id, "terrain");

  // A solid tile doesn't blend, so the sheet's "blend" look is stale from here on. The recut runs
  // in the background, hence the waiting below.
  await game.session.edit({ type: "node.update", id: "n_meadow", patch: { solid: true } });
  await soon(() => expect(looks()).toEqual([undefined, undefined, undefined]));
  // Same picture id, other bytes: the atlas was replaced in place.
  expect(await game.host.readOrThrow(id, "terrain")).not.toEqual(ragged);
  expect(game.session.changes.list()).toContainEqual(
    expect.objectContaining({
      title: "Ground edges cut to match the game",
      author: { kind: "system", reason: "Plumora" },
    }),
  );
  // One drawing for each of the three tiles; the recut asked for none.
  expect(game.server.count("POST /images")).toBe(3);
  // Waits for a pass that may still be running, before the game is disposed of at the end of the
  // test.
  await queueTerrainLooks(game.host);
});

test("ground that is changed while it is drawn comes out as it is by then", async () => {
  await using game = await gameOf("top-down", MEADOW);
  game.onceBefore("makeTerrain", async () => {
    // The first cut was chosen with blending. The final edit notices that the live tile now asks
    // for another cut, so the loop cuts the same drawing again, this time without it.
    await game.session.edit({ type: "node.update", id: "n_meadow", patch: { solid: true } });
  });
  expect(await generateTerrainArt(game.host, ["meadow"])).toEqual([{ id: "n_meadow", ok: true }]);
  expect(terrainOf(game, "n_meadow")?.sheet?.look).toBeUndefined();
  expect(staleTerrainLooks(game.design)).toEqual([]);
});
