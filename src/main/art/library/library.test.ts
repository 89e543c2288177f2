/*
 * Builds a small art library of two games in a temporary folder and checks how it is read, grouped
 * into animations, searched, drawn and pinned. The setup points an environment variable at the
 * folder and loads the library once into `found`, which the tests share. The last test alters and
 * then deletes the index on disk, so whatever needs the library read from there has to run before
 * it.
 */
import { mkdir, mkdtemp, rm, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { smallGame } from "../../../shared/edits/testing/small-game.ts";
import { decodePng, encodePng } from "../../imaging/files.ts";
import { fromRects } from "../../imaging/testing/small-pictures.ts";
import { pinLibrary } from "../look/moodboard.ts";
import { ArtGame } from "../testing/art-game.ts";
import { type Library, library, libraryOverview } from "./library.ts";
import { framesShown, librarySheet, referencePicture } from "./library-pictures.ts";
import { describeHit, searchLibrary } from "./search.ts";

/**
 * Awkward on purpose: frames out of order, a file that isn't a picture, a path that climbs out of
 * the folder, a category that is a string instead of a list, and an umlaut written as a letter
 * with a combining mark.
 */
const GAMES = {
  "salt-harbor": {
    title: "Salt Harbor",
    labels: {
      player: [
        "hero/walk/01.png",
        "hero/walk/02.png",
        "raw/sprites/HeroRun_1.png",
        "raw/sprites/HeroRun_10.png",
        "raw/sprites/HeroRun_2.png",
      ],
      enemies: ["crab_attack_1-=-2-=-.png", "crab_attack_1-=-1-=-.png", "crab_hurt.png", "notes.txt"],
      ui: ["main_menu.png", "button.png", "../../../secret.png"],
      items: ["剣.png", "Ka\u0308fer.png"],
      other: "none",
    },
  },
  "moon-garden": {
    title: "Moon Garden",
    labels: { scenery: ["tree.png"], ui: ["menu_seed.png"], enemies: ["slug_walk.png"] },
  },
};

let dir: string;
let found: Library;
beforeAll(async () => {
  dir = await mkdtemp(join(tmpdir(), "library-"));
  // The spaces around the path are part of the test: the library has to be found in spite of them.
  // The variable must be set before `library()` is first called below.
  vi.stubEnv("PLUMORA_LIBRARY_DIR", ` ${dir} `);
  const index = Object.entries(GAMES).map(([id, { title }]) => ({
    id,
    title,
    art: "Painted.",
    images: 1200,
    by_category: { ui: 3, other: 9 },
  }));
  // `JSON.parse` rejects a leading byte order mark, so the reader has to take it off first.
  await writeFile(join(dir, "index.json"), `\uFEFF${JSON.stringify({ games: index })}`); // as Windows' own tools do
  // Only 20 by 25 of the 40 by 30 pixels are painted, which the size of the reference picture
  // below relies on.
  const picture = await encodePng(fromRects(40, 30, [10, 5, 20, 25, "G"]));
  for (const [id, { labels }] of Object.entries(GAMES)) {
    for (const file of ["labels.json", ...Object.values(labels).flat()]) {
      // Joined to the game's folder, this path would be written outside the temporary one. It
      // stands in the labels only.
      if (file.startsWith("..")) continue;
      await mkdir(dirname(join(dir, id, file)), { recursive: true });
      // Even `notes.txt` gets the picture's bytes, so only its name tells that it is none.
      await writeFile(join(dir, id, file), file === "labels.json" ? JSON.stringify({ categories: labels }) : picture);
    }
  }
  found = (await library()) as Library;
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await rm(dir, { recursive: true });
});

const search = (query: string, options = {}) => searchLibrary(found, query, options).map(({ entry }) => entry.name);

test("numbered frames are one animation, in their order", () => {
  const files = Object.fromEntries(found.entries.map(({ name, files }) => [name, files]));
  // Numbers count as numbers: 10 comes after 2, though as text it would come before. For the crab,
  // the number between the last marks gives the order.
  expect(files).toMatchObject({
    "hero/walk": ["hero/walk/01.png", "hero/walk/02.png"],
    HeroRun: ["raw/sprites/HeroRun_1.png", "raw/sprites/HeroRun_2.png", "raw/sprites/HeroRun_10.png"],
    crab_attack: ["crab_attack_1-=-1-=-.png", "crab_attack_1-=-2-=-.png"],
  });
  expect(found.entries.some(({ id }) => id.includes("secret"))).toBe(false);
  expect(libraryOverview(found).split("\n")[0]).toBe("- Salt Harbor (salt-harbor): Painted. 1,200 images: ui 3");
});

/**
 * The order of the names counts, since the lists are compared whole. "mg" leads to Moon Garden's
 * menu and leaves out Salt Harbor's `main_menu`, and an empty query with a category lists all of
 * that category.
 */
const QUERIES: [query: string, options: object, names: string[]][] = [
  ["crab", {}, ["crab_attack", "crab_hurt"]],
  ["hero walking, like in SaltHarbor", {}, ["hero/walk", "HeroRun"]],
  ["mg menu", {}, ["menu_seed"]],
  ["a hit", {}, ["crab_attack", "crab_hurt"]],
  ["", { category: "ui" }, ["menu_seed", "button", "main_menu"]],
  ["show me some sprites", { limit: 2 }, ["HeroRun", "crab_attack"]],
  ["dragon", {}, []],
  ["monsters", {}, ["crab_attack", "slug_walk", "crab_hurt"]],
  ["a background", {}, []],
  ["Käfer", {}, ["Ka\u0308fer"]],
  ["剣", {}, ["剣"]],
];

test.each(QUERIES)("a search for “%s” finds what an artist would", (query, options, names) => {
  expect(search(query, options)).toEqual(names);
});

test("what is found is shown on a numbered sheet, and small art large enough to draw after", async () => {
  await using game = await ArtGame.with(smallGame);
  const { pictures } = game.host;
  const hits = searchLibrary(found, "hero");
  expect(describeHit(found, hits[0] as (typeof hits)[0], 0)).toBe(
    "1. Salt Harbor · player · HeroRun (3 frames, 3 shown) [salt-harbor:raw/sprites/HeroRun]",
  );
  // Two hits make two cells of 306 in one row, with 6 more on each side length: 618 by 312.
  expect(await decodePng(await librarySheet(pictures, found, hits))).toMatchObject({
    width: 2 * 306 + 6,
    height: 306 + 6,
  });
  // The empty margin is cut away and each remaining pixel becomes 20 wide and high: 20 by 25 turns
  // into 400 by 500.
  expect(
    await decodePng((await referencePicture(pictures, found, "moon-garden:tree"))?.png ?? new Uint8Array()),
  ).toMatchObject({ width: 20 * 20, height: 25 * 20 });
  const long = { ...hits[0]?.entry, files: Array.from({ length: 12 }, (_, n) => String(n)) };
  // The steps are 11 / 3 apart: 0, 3.67, 7.33 and 11, rounded to 0, 4, 7 and 11.
  expect(framesShown(long as never, 4)).toEqual(["0", "4", "7", "11"]);
});

test("its pictures are pinned once, and a changed index is read anew", async () => {
  await using game = await ArtGame.with(smallGame);
  const ids = ["moon-garden:tree", "moon-garden:none"];
  expect(await pinLibrary(game.host, ids)).toMatchObject({ ok: true, skipped: [ids[1]] });
  expect(game.design.style.moodboard).toMatchObject([
    { source: "Moon Garden · tree", image: { prompt: "Library: Moon Garden · tree" } },
  ]);
  // The tree is pinned already and the other id is unknown, so nothing is left to pin and both
  // count as skipped.
  expect(await pinLibrary(game.host, ids)).toMatchObject({ ok: false, skipped: ids });
  expect(await library()).toBe(found);
  // Only the file's time changes, not its content, and that alone must make `library()` return a
  // new object.
  await utimes(join(dir, "index.json"), 1, 1);
  expect(await library()).not.toBe(found);
  await rm(join(dir, "index.json"));
  expect(await pinLibrary(game.host, ids)).toMatchObject({ error: expect.stringContaining("no game art library") });
});
