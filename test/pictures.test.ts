/*
 * Sends pictures through one pool that all these tests share, and looks at what comes back from
 * its threads. The input is drawn and encoded as PNG bytes first, except in the last test, and
 * pool.run takes it with the name of a job. What one job gives often goes into the next, so their
 * order matters. Some results are decoded again, to see the size that the bytes really have.
 */
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { decodePng, encodePng } from "../src/main/imaging/files.ts";
import { PicturePool } from "../src/main/imaging/pool.ts";
import {
  drawn,
  FIGURES,
  GROUND,
  MARKER,
  SEA,
  strip,
  walker,
  walkingFilm,
} from "../src/main/imaging/testing/drawn-pictures.ts";

/** The studio's own program for picture threads, as it is built. */
const pool = new PicturePool({ script: join(process.env.STUDIO_BUILD ?? "", "main", "pictures.js") });
// The pool serves every test here, so it is closed once, after the last.
afterAll(() => pool.close());

async function drawing(svg: string, size = 512): Promise<Uint8Array> {
  return encodePng((await drawn(svg, size)).picture);
}

const spec = { height: 120, anchor: "bottom" } as const;

test("a drawn hero comes back from a thread as sprite and thumbnail, with his hand", async () => {
  const hero = await drawing(FIGURES["hero with a marker"]);
  // The colours found here go into prepareFigure as own, so this job has to be done first.
  const own = await pool.run("ownColours", hero);
  const figure = await pool.run("prepareFigure", hero, { spec, marker: MARKER, own });
  expect(figure).toMatchObject({ figures: 1, smallFigures: 1, onCard: false, sprite: { height: 120 } });
  // With 0 digits toBeCloseTo allows less than half a pixel either way, so the hand's y lies
  // between 66.5 and 67.5.
  expect(figure?.sprite.hand?.y).toBeCloseTo(67, 0);
  const sprite = await decodePng(figure?.sprite.png as Uint8Array);
  expect(sprite).toMatchObject({ width: figure?.sprite.width, height: 120 });
  expect(await decodePng(figure?.thumb as Uint8Array)).toMatchObject({ height: 320 });
  expect(await pool.run("markerColourFor", figure?.sprite.png as Uint8Array, MARKER)).toBe(MARKER);
});

test("three views, strips, sheets, tiles and backgrounds are prepared the same way", async () => {
  const walk = await drawing(strip([0, 0.25, 0.5].map(walker)));
  const views = await pool.run("prepareFigure", walk, { spec, views: true });
  expect([views?.side?.rev, views?.up?.rev]).toEqual([expect.stringMatching(/^[0-9a-f]{8}$/), expect.any(String)]);
  // The sprite made from the views serves as the base of the strips, which are two of three frames
  // each: 6 frames in 2 rows.
  const base = views?.sprite.png as Uint8Array;
  expect(await pool.run("prepareStrips", [walk, walk], [3, 3], base, spec, {})).toMatchObject({ frames: 6, rows: 2 });
  const pieces = await pool.run("preparePieces", walk, { rows: [3] });
  expect(pieces).toHaveLength(3);
  const floor = await pool.run("prepareTile", await drawing(SEA), 64, 32, { seamless: true });
  expect(floor).toMatchObject({ width: 64, height: 32 });
  expect(await pool.run("prepareBackground", await drawing(SEA), 96, 54)).toMatchObject({ width: 96, height: 54 });
  const pngs = pieces?.map(({ png }) => png) ?? [];
  expect(await decodePng(await pool.run("boardSheet", pngs))).toMatchObject({ width: 792 });
});

test("a film becomes a clip, and a drawing becomes ground, on a thread too", async () => {
  // The film has 40 frames and a stride of 16, and the cycle has to come out at 16 frames: one
  // stride, not the whole film.
  const pngs = await walkingFilm({ height: 180, frames: 40, stride: 16 });
  const wanted = [{ part: 0, how: "cycle", height: 90, loop: true } as const];
  const [clip] = await pool.run("cutClipParts", { pngs, wanted });
  expect(clip?.made).toMatchObject({ moves: true, sheet: { frames: 16 } });
  expect(Buffer.from(clip?.made?.first as Uint8Array).toString("base64")).toMatch(/^iVBOR/);
  const { atlas, warnings } = await pool.run("makeTerrain", await drawing(GROUND), 32, { view: "top" });
  expect([await decodePng(atlas), warnings]).toMatchObject([{ width: 256, height: 192 }, []]);
});

test("a job that fails says why", async () => {
  // Nine zero bytes are no PNG, and the reason has to reach the caller as the message of the
  // rejected promise.
  await expect(pool.run("ownColours", new Uint8Array(9))).rejects.toThrow("this is not a PNG picture");
});
