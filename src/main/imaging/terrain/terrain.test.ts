/*
 * Builds terrain atlases from one drawn picture in six ways and checks them as a map would show
 * them: how cells meet, which edges carry outline or strip, and which colours occur. beforeAll
 * fills a shared table of sets that the tests read and leave unchanged. Its tiles are 32 texels
 * wide, and the fixed texel places in the checks depend on that size. Small flawed drawings are
 * also cut directly, to check the warnings and the failure.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { beforeAll, expect, test } from "vitest";
import { blank, crop, type Raster } from "../../../shared/pictures/raster.ts";
import { BLOB47, blobAtlasCoord } from "../../../shared/pictures/terrain-tiles.ts";
import { numbers } from "../../../shared/testing/random.ts";
import { encodePng } from "../files.ts";
import { drawn, GROUND, KEY, laidOn } from "../testing/drawn-pictures.ts";
import { fromRects } from "../testing/small-pictures.ts";
import { composeTerrainAtlas, synthesizeTerrain, type TerrainOptions, type TerrainSet, terrainBlend } from "./atlas.ts";
import { terrainPreview, terrainSample } from "./islands.ts";
import type { TerrainParts } from "./parts.ts";

const blend = terrainBlend("n_abc123");
const pixel = { colours: 12 };
const KINDS: Readonly<Record<string, TerrainOptions>> = {
  side: { view: "side" },
  top: { view: "top" },
  blended: { view: "top", blend },
  "side in pixels": { view: "side", pixel },
  "top in pixels": { view: "top", pixel },
  "blended in pixels": { view: "top", pixel, blend },
};

let drawing: Raster;
/**
 * Still empty while the tests are being declared, since beforeAll runs later. That is why
 * test.each goes by the keys of KINDS.
 */
const sets: Record<string, TerrainSet> = {};

beforeAll(async () => {
  drawing = (await drawn(GROUND, 512)).picture;
  for (const [name, options] of Object.entries(KINDS)) sets[name] = synthesizeTerrain(drawing, 32, options);
  await mkdir("test/.artifacts", { recursive: true });
  await writeFile("test/.artifacts/terrain.png", await encodePng(terrainPreview(Object.values(sets))!)); // to look at
});

function tileOf({ atlas, tile }: TerrainSet, slot: number): Raster {
  const { x, y } = blobAtlasCoord(slot);
  return crop(atlas, { x: x * tile, y: y * tile, w: tile, h: tile });
}

/** How much the texels differ that meet where two cells of ground do, on a map of many islands. */
function seams(set: TerrainSet, at: number): number[] {
  const pick = numbers(9);
  // About seven cells in ten are ground, so open sides, outer corners and inner corners all turn
  // up among the 900 cells.
  const rows = Array.from({ length: 30 }, () => Array.from({ length: 30 }, () => (pick(10) < 7 ? "#" : ".")).join(""));
  const { width, data } = terrainSample(set, { rows });
  const steps: number[] = [];
  // Takes texel numbers, not byte offsets, and keeps the largest difference of the four channels.
  // Alpha counts too, so a hole in an outline is a step as well.
  const compare = (a: number, b: number) =>
    steps.push(Math.max(...[0, 1, 2, 3].map((c) => Math.abs(data[a * 4 + c]! - data[b * 4 + c]!))));
  const isGround = (column: number, row: number) => rows[row]?.[column] === "#";
  for (let row = 0; row < 30; row++) {
    for (let column = 0; column < 30; column++) {
      if (!isGround(column, row)) continue;
      // The sample is drawn without a cell size, so one texel is one pixel and this is the cell's
      // top left texel.
      const corner = row * set.tile * width + column * set.tile;
      for (let i = 0; i < set.tile; i++) {
        // With tiles of 32, an offset of 31 compares the last texel with the first of the next
        // cell, while 15 compares two texels inside one tile. Both count only cells with a ground
        // neighbour on that side, so the two results cover the same places.
        if (isGround(column + 1, row)) compare(corner + i * width + at, corner + i * width + at + 1);
        if (isGround(column, row + 1)) compare(corner + at * width + i, corner + (at + 1) * width + i);
      }
    }
  }
  return steps;
}

const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;

test.each(Object.keys(KINDS))("%s: no seam shows anywhere on a map", (name) => {
  const set = sets[name]!;
  // The texture itself varies, so a border can't be expected to show no step. It may be about as
  // rough as the middle of a tile; the added 1 leaves room where that middle is nearly flat.
  expect(mean(seams(set, 31))).toBeLessThan(1.3 * mean(seams(set, 15)) + 1);
  if (KINDS[name]!.blend) return;
  // Where the texture is plain, every texel of the outlines and of the strip goes on in the next tile.
  const interior = fromRects(32, 32, [0, 0, 32, 32, "G"], [8, 8, 16, 16, "#"]);
  // The strip is 11 high because terrainMetrics gives round(0.35 * 32) = 11. The interior's
  // pattern stays 8 texels from each side, so the texture adds no step where tiles meet.
  const plain = { interior, cap: fromRects(32, 11, [0, 0, 32, 11, "B"]), palette: set.palette && [[40, 40, 60]] };
  const atlas = composeTerrainAtlas(plain as TerrainParts, KINDS[name]!.view ?? "side");
  expect(Math.max(...seams({ ...set, atlas }, 31))).toBe(0);
});

// Slot 0 is a cell with no neighbours. The places tested at 6 and 25 are both 6 texels from an
// edge, inside the 11 of the strip; seen from the side, only the top edge carries it.
test("open sides have an outline and rounded corners, and the strip lies on what faces up", () => {
  const { side, top } = sets as Record<string, TerrainSet>;
  const at = ({ data }: Raster, x: number, y: number) => [...data.subarray((y * 32 + x) * 4, (y * 32 + x) * 4 + 4)];
  const isGrass = ([red, green]: number[]) => green! > red! + 20;
  const alone = tileOf(side!, 0);
  expect([at(alone, 0, 0)[3], at(alone, 16, 0)[3], at(alone, 31, 31)[3]]).toEqual([0, 255, 0]);
  expect([isGrass(at(alone, 16, 6)), isGrass(at(alone, 16, 25)), isGrass(at(alone, 25, 16))]).toEqual([
    true,
    false,
    false,
  ]);
  const fromAbove = tileOf(top!, 0);
  expect([isGrass(at(fromAbove, 16, 6)), isGrass(at(fromAbove, 16, 25)), isGrass(at(fromAbove, 25, 16))]).toEqual([
    true,
    true,
    true,
  ]);
  for (const name of Object.keys(KINDS)) {
    const set = sets[name]!;
    expect(tileOf(set, BLOB47.indexOf(255)), name).toEqual(set.interior);
    // Only the top 8 rows of slot 47 have to match the interior.
    const [variant, plain] = [tileOf(set, 47), set.interior].map((tile) => crop(tile, { x: 0, y: 0, w: 32, h: 8 }));
    expect(variant, name).toEqual(plain);
  }
});

test("pixel art keeps to its few colours", () => {
  for (const { atlas, palette } of Object.values(sets).filter((set) => set.palette)) {
    // A texel is either a palette colour at full alpha or entirely clear, so a half-transparent
    // edge fails here too.
    const known = new Set([...palette!.map((colour) => [...colour, 255].join()), "0,0,0,0"]);
    const used = new Set(
      Array.from({ length: atlas.data.length / 4 }, (_, i) => atlas.data.subarray(i * 4, i * 4 + 4).join()),
    );
    expect(palette!.length).toBeLessThanOrEqual(12);
    expect([...used].filter((colour) => !known.has(colour))).toEqual([]);
  }
});

test("a drawing that isn't as asked for is used as well as possible, and its faults are told", () => {
  const onKey = (...rects: Parameters<typeof fromRects>[2][]) => fromRects(200, 100, [0, 0, 200, 100, "K"], ...rects);
  const texture: Parameters<typeof fromRects>[2] = [4, 20, 60, 60, "G"];
  // Each case holds the picture, whether a strip is kept, and the warnings in order. The 8 by 8
  // mark has an area of 64, below 0.03 * 3600 = 108, so it is dropped; the 45 by 40 piece is kept,
  // but 45 < 1.3 * 40 brings a warning.
  const cases = [
    [onKey(texture, [90, 30, 100, 25, "B"]), true, undefined],
    [onKey(texture), false, "Only one piece was drawn"],
    [onKey(texture, [120, 30, 8, 8, "B"]), false, "only a small mark"],
    [onKey(texture, [120, 30, 45, 40, "B"]), true, "isn't wider than it is tall"],
    [onKey([4, 20, 180, 60, "G"]), false, "Only one piece", "isn't a separate square"],
  ] as const;
  for (const [picture, hasCap, ...warnings] of cases) {
    const set = synthesizeTerrain(picture, 16);
    expect(set.cap !== null).toBe(hasCap);
    // The whole list is compared, so an additional warning fails, and undefined stands for none.
    expect(set.warnings).toEqual(warnings.flatMap((words) => (words ? [expect.stringContaining(words)] : [])));
  }
  expect(() => synthesizeTerrain(laidOn(blank(64, 64), KEY), 16)).toThrow(
    "the image has nothing on it but the key colour",
  );
});

test("islands are as large as their cells, and each has its place", () => {
  const set = sets.side!;
  // The second cell touches the first only at a corner. A diagonal neighbour doesn't count while
  // the sides next to it are open, so the first still gets the tile of a lone cell.
  const lone = terrainSample(set, { rows: ["#", ".#"] });
  expect(crop(lone, { x: 0, y: 0, w: 32, h: 32 })).toEqual(tileOf(set, 0));
  expect(terrainSample(set, { rows: ["#"], cell: 48 })).toMatchObject({ width: 48, height: 48 });
  const preview = terrainPreview([set, set, set], { cell: 8 })!;
  // Three islands take two columns and two rows, with a gap of one cell around each: 216 by 136
  // pixels.
  expect([preview.width, preview.height]).toEqual([2 * 96 + 3 * 8, 2 * 56 + 3 * 8]);
  expect(preview.data.every((value, i) => i % 4 !== 3 || value === 255)).toBe(true);
  expect(terrainPreview([])).toBeNull();
});
