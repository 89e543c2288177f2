import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { blank, type Raster } from "../../shared/pictures/raster.ts";
import { encodePng } from "../imaging/files.ts";
import { fromRects } from "../imaging/testing/small-pictures.ts";
import { examineRun } from "./evidence.ts";
import { ScreenFacts } from "./record.ts";
import { measureShot } from "./screenshots.ts";

const hero = fromRects(20, 40, [0, 0, 20, 40, "R"]);
const bush = fromRects(30, 30, [0, 0, 30, 20, "G"]); // its lower third is clear

/** The hero at (50, 20), with a bush over their legs, on blue. */
const shot = fromRects(200, 100, [0, 0, 200, 100, "B"], [50, 20, 20, 40, "R"], [45, 44, 30, 20, "G"]);
const pieces = [
  { name: "hero", role: "player", tex: "res://hero.png", rect: [50, 20, 20, 40], order: 1, probe: 7 },
  { name: "bush", role: "object", tex: "res://bush.png", rect: [45, 44, 30, 30], order: 2, probe: 300 },
  { name: "dot", role: "object", tex: "res://hero.png", rect: [100, 50, 13, 23], order: 3 },
];
const screen = ScreenFacts.parse({ shot: "end", t: 1, window: [200, 100], pieces });
const texture = (tex: string) => ({ "res://hero.png": hero, "res://bush.png": bush })[tex] ?? null;

/** The picture in which the game writes the number of what shows at each pixel. */
function probeOf({ width, height, data }: Raster): Raster {
  const ids = blank(width, height);
  for (let at = 0; at < data.length; at += 4) {
    const number = data[at] === 255 ? 7 : data[at] === 60 ? 300 : 0;
    ids.data.set([number & 255, number >> 8, 0, 255], at);
  }
  return ids;
}

test("every pixel belongs to what shows there, told by the pictures or by the game's own numbers", () => {
  for (const ids of [null, probeOf(shot)]) {
    const measured = measureShot(shot, screen, texture, ids);
    expect(measured.pieces.map(({ name }) => name).toSorted()).toEqual(["bush", "hero"]); // the dot is too small
    expect(measured.player?.covered).toMatchObject([{ name: "bush", share: 0.4 }]);
    expect(measured.pieces.find(({ name }) => name === "bush")?.around.dL).toBeGreaterThan(10);
  }
  const narrower = blank(199, 100);
  expect(measureShot(shot, screen, texture, narrower)).toEqual(measureShot(shot, screen, texture, null));
});

test("a run's files are read from the game, and what is missing or torn is left out", async () => {
  const game = await mkdtemp(join(tmpdir(), "run-"));
  await mkdir(join(game, "shots"));
  const path = (name: string) => join(game, "shots", name);
  await writeFile(path("end.png"), await encodePng(shot));
  await writeFile(path("torn.png"), (await encodePng(shot)).subarray(0, 60));
  await writeFile(join(game, "hero.png"), await encodePng(hero));
  await writeFile(join(game, "bush.png"), "no picture");
  const screens = ["end", "torn", "gone", "aspect_0"].map((shot) => ({ ...screen, shot }));
  const shots = screens.map(({ shot }) => ({
    name: shot,
    t: 1,
    path: path(`${shot === "aspect_0" ? "end" : shot}.png`),
  }));
  const elsewhere = { name: "end", t: 1, path: path("../../end.png") };
  expect(await examineRun({ game: join(game, "other"), screens, shots, probes: [elsewhere] })).toEqual({});
  const seen = await examineRun({
    game,
    screens,
    shots,
    probes: [],
    recording: path("gone.wav"),
    frame: path("end.png"),
  });
  expect(seen.pictures?.map(({ shot }) => shot)).toEqual(["end"]);
  expect(seen.textures).toEqual([{ tex: "res://hero.png", fringe: { count: 0, edge: 116 }, clear: 0 }]);
  expect(seen).toMatchObject({ frame: { play: expect.any(Object) } });
  expect(seen).not.toHaveProperty("heard");
  expect(await examineRun({ game, screens: [], shots, probes: [] })).toEqual({});
  await rm(game, { recursive: true });
});
