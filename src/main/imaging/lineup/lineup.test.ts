/*
 * Checks the lineup from a design to its pixels: pieceArt reads pictures from a temporary game
 * folder, lineupLayout places them, and renderLineup draws them for comparison. The pictures are
 * written once before the tests, and only the first test reads them. The others pass an empty art
 * lookup, so their sprites get their sizes from the design alone.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Design } from "../../../shared/design/design.ts";
import type { Raster } from "../../../shared/pictures/raster.ts";
import { imagePath } from "../../games/game-folder.ts";
import { decodePng, encodePng } from "../files.ts";
import { fromRects } from "../testing/small-pictures.ts";
import { type LineupLayout, renderLineup } from "./lineup.ts";
import { lineupLayout, pieceArt } from "./lineup-plan.ts";

let folder: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "lineup-"));
  const store = async (id: string, variant: string, picture: Raster | Uint8Array) => {
    const path = imagePath(folder, id, variant);
    await mkdir(join(path, ".."), { recursive: true });
    await writeFile(path, picture instanceof Uint8Array ? picture : await encodePng(picture));
  };
  await store("img_hero", "cut", fromRects(20, 40, [0, 0, 20, 40, "R"]));
  // Only the tile in column 6 of row 5 is painted, the last of the 47. Cropping any other would
  // leave the earth's middle without its green.
  await store("img_ground", "terrain", fromRects(64, 48, [48, 40, 8, 8, "G"]));
  // These 99 zero bytes are no picture, so reading their metadata fails and pieceArt leaves the
  // bush out instead of rejecting.
  await store("img_broken", "cut", new Uint8Array(99));
});
afterAll(() => rm(folder, { recursive: true }));

const image = (id: string) => ({ id, source: "generated", createdAt: "2025-03-01T10:00:00Z" });
const sheet = { id: "img_ground", tile: 8, layout: "blob47", source: "synth", createdAt: "2025-03-01T10:00:00Z" };

function game(style: object): Design {
  // The hero is third on the board, so its first place must come from the lineup's order. The
  // button must get no place.
  return Design.parse({
    version: 3,
    style,
    board: [
      { id: "n_bush", key: "bush", name: "Bush", kind: "prop", cells: 1, image: image("img_broken") },
      { id: "n_earth", key: "earth", name: "Earth", kind: "other", cells: 1, terrain: { sheet } },
      { id: "n_hero", key: "hero", name: "Hero", kind: "character", image: image("img_hero") },
      { id: "n_button", key: "button", name: "Button", kind: "ui" },
    ],
  });
}

test("a game's sprites stand on one line, the player first, with stand-ins for missing pictures", async () => {
  const design = game({ preset: "pixel-16", camera: "side" });
  const art = await pieceArt(folder, design);
  const layout = lineupLayout(design, art);
  expect(layout.items.map(({ nodeId }) => [nodeId, nodeId in art])).toEqual([
    ["n_hero", true],
    ["n_bush", false],
    ["n_earth", true],
  ]);
  const [hero, bush] = layout.items as [LineupLayout["items"][0], LineupLayout["items"][0]];
  expect(hero.width).toBe(hero.height / 2);
  expect(bush.width).toBe(Math.round(0.55 * bush.height));
  // A set of one value proves that all feet share the first row's ground, whatever the heights.
  expect(new Set(layout.items.map(({ y, height }) => y + height))).toEqual(new Set([layout.rows[0]?.ground]));

  const picture = await decodePng(await renderLineup(layout, art));
  expect(picture).toMatchObject({ width: layout.width, height: layout.height });
  const middles = layout.items.map(({ x, y, width, height }) => {
    const at = (Math.floor(y + height / 2) * picture.width + Math.floor(x + width / 2)) * 4;
    return [...picture.data.subarray(at, at + 3)];
  });
  // The bush is its kind's colour at 0.85 over the tinted inside of the screen's frame: for red,
  // 163 * 0.85 + 29 * 0.15 = 142.9, so 143.
  expect(middles).toEqual([
    [255, 0, 0],
    [143, 143, 145],
    [60, 160, 70],
  ]);
});

test("many sprites go on in further rows, each as low as what stands in it", async () => {
  const bush = { kind: "prop", cells: 1 };
  const board = Array.from({ length: 120 }, (_, i) => ({ ...bush, id: `n_${i}`, key: `bush_${i}`, name: `Bush ${i}` }));
  const few = lineupLayout(
    Design.parse({ version: 3, style: { preset: "painted", camera: "side" }, board: board.slice(0, 9) }),
    {},
  );
  const many = lineupLayout(Design.parse({ version: 3, style: { preset: "painted", camera: "side" }, board }), {});
  expect([few.rows.length, many.items.length, many.zoom]).toEqual([1, 120, few.zoom]);
  expect(many.width).toBeLessThanOrEqual(1600);
  // Only the first row must hold the screen's frame. The others are as high as their tallest
  // sprite and the padding.
  const [first, ...others] = many.rows.map(({ top, ground }) => ground - top);
  expect(others.length).toBeGreaterThan(1);
  for (const height of others) expect(height).toBeLessThan(first! / 3);
  const grounds = new Set(many.rows.map(({ ground }) => ground));
  // Equal sets mean that no sprite floats and no row is empty.
  expect(new Set(many.items.map(({ y, height }) => y + height))).toEqual(grounds);
  await writeFile("test/.artifacts/lineup.png", await renderLineup(many, {})); // to look at
});

test("pixel art grows by whole numbers, smooth art is never enlarged", () => {
  // The zoom comes from 480 over the screen's height, so no art is needed.
  const zoomOf = (preset: string, scale: object) => lineupLayout(game({ preset, camera: "side", scale }), {}).zoom;
  expect(zoomOf("pixel-16", { view: "close" })).toBe(2); // of 2.67
  expect(zoomOf("painted", { tile: 16 })).toBe(1); // of 1.78
  expect(zoomOf("painted", {})).toBeCloseTo(480 / 720);
});
