/*
 * Takes two small games from their files to an export: a platformer, and a game seen from above.
 * Both tests share one Games, opened before them and closed after them. Each opens a game from a
 * design, puts its art in place, writes its files through the external workspace, runs a scenario
 * on it and finishes the build. The platformer is then also played live, before and after its
 * design changes, to show that new numbers reach the game while its list of files stays as it was.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { exportWindows } from "../../src/main/godot/runs/export.ts";
import { emptyDesign } from "../../src/shared/design/load.ts";
import { readProject, scene } from "../engine/project.ts";
import { TAUGHT_DESIGN, TAUGHT_SCENARIO, TAUGHT_SETTINGS, taughtFiles, writeTaughtArt } from "../taught-files.ts";
import { Games } from "./games.ts";

let games: Games;

beforeAll(async () => {
  games = await Games.open();
});

afterAll(() => games.close());

/** Writes files as the partner does: with the tools, and only what is the game's own. */
async function write(
  { build }: Awaited<ReturnType<Games["openGame"]>>,
  files: Record<string, string>,
  mainScene: string,
) {
  const workspace = await build.ensureExternalWorkspace();
  // Only paths under game/ that end in an extension get through, so "game/main.tscn" is written
  // and "project.godot" is dropped without a word.
  const own = Object.entries(files).filter(([path]) => /^game\/.*\.\w+$/.test(path));
  for (const [path, text] of own) await workspace.writeFile(`res://${path}`, text);
  // The settings are spread after mainScene, so a mainScene among them would win over the
  // argument.
  await workspace.configure({ mainScene, ...TAUGHT_SETTINGS });
  await build.markCodeWritten();
}

test("a platformer is written as taught, played, exported, and follows its design", { timeout: 300_000 }, async () => {
  const game = await games.openGame(TAUGHT_DESIGN);
  const { session, build, content, live, dir, project } = game;
  await writeTaughtArt(dir);
  // The template makes a string of each value, since write() passes on text. These files are
  // spread last below, so they win over a taught file of the same path.
  const beside = [...(await readProject("test/taught-game"))].map(([path, text]) => [path, `${text}`]);
  await write(game, { ...taughtFiles(), ...Object.fromEntries(beside) }, "res://game/main.tscn");

  // This start replaces the whole start of TAUGHT_SCENARIO, not just its state.
  const state = [{ key: "coins", value: "5" }];
  const { scenario, errors } = await build.runExternal({
    seconds: 60,
    scenario: { ...TAUGHT_SCENARIO, start: { state } },
  });
  expect(errors).toEqual([]);
  // Comes before the check of ok, so that a failure prints the expectations that weren't met and
  // not just a false.
  expect(scenario?.expects.filter(({ ok }) => !ok)).toEqual([]);
  expect(scenario).toMatchObject({ ok: true, timeouts: [] });

  await live.startLive({ seed: 1 });
  const started = await live.moveLive({ click: "Start" }, { frames: 6, settle: 60 });
  expect(started.answer.look).toMatchObject({ probes: { "player.cell": 1, "player.hp": 3 } });
  // The condition "false" can't come true, so it never cuts the jump short.
  const jumped = await live.moveLive({ action: "jump", hold: 0.5 }, { until: "false", settle: 1 });
  const ground = started.answer.look?.player?.at[1] as number;
  // In Godot's 2D space y grows downwards, so the height is ground minus air: 600 on the ground
  // and 500 in the air make 100.
  const height = ground - (jumped.answer.look?.player?.at[1] as number);
  expect(await live.stopLive()).toMatchObject({ errors: [], crashed: false });

  expect(await build.finishExternalBuild({ summary: "A cave" })).toEqual({ ok: true });
  expect(session.build).toMatchObject({ state: "ok", hasWebBuild: true });
  const workspace = await project.workspace();
  expect(await exportWindows(workspace, session.design.title)).toMatchObject({ ok: true });

  // Taken before the design is edited, to be compared with the list at the very end.
  const code = await workspace.listFiles();
  const { id, name } = session.design.mechanics[0] ?? { name: "" };
  await session.edit({ type: "mechanic.upsert", id, name, numbers: [{ key: "max_hp", value: 5 }] });
  await session.edit({ type: "style.scale", patch: { movement: { jumpHeight: 2 } } });
  // An edit alone leaves the content behind the design. The flag stays up until update() has run,
  // so the second play has to come after it.
  expect(content.changed).toBe(true);
  await content.update();
  expect(content.changed).toBe(false);
  await live.startLive({ seed: 1 });
  await live.moveLive({ click: "Start" }, { frames: 6, settle: 60 });
  const lower = await live.moveLive({ action: "jump", hold: 0.5 }, { until: "false", settle: 1 });
  expect(lower.answer.look?.probes).toMatchObject({ "player.hp": 5 });
  // The ground of the first play is used again, which holds because both plays have the same seed
  // and the same moves up to the jump.
  expect(ground - (lower.answer.look?.player?.at[1] as number)).toBeLessThan(height);
  expect(await workspace.listFiles()).toEqual(code);
  await session.close();
});

/**
 * The player starts at (400, 300), and the "at" probe is what the scenario's expressions read its
 * position from.
 */
const GARDEN = `extends Node2D
var player: CharacterBody2D = load("res://game/topdown_player.gd").new()
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color("#7bab57"))
	player.position = Vector2(400, 300)
	player.add_to_group("player")
	add_child(player)
	get_node("/root/PlumoraHarness").probe("at", func() -> Vector2: return player.position)
`;

test("a game seen from above is written as taught, played and exported", async () => {
  const style = { ...emptyDesign().style, camera: "top-down" as const };
  const game = await games.openGame({ ...TAUGHT_DESIGN, title: "にわ", style });
  await writeTaughtArt(game.dir);
  const files = { ...taughtFiles(), "game/garden.gd": GARDEN, "game/garden.tscn": scene("game/garden.gd") };
  await write(game, files, "res://game/garden.tscn");
  // From x 400 the player must pass 500 with y still at exactly 300, so nothing may pull it down
  // on the way. Then y must fall below 200, which is upwards.
  const steps = [
    { do: "press" as const, action: "move_right", hold: 0.5 },
    { do: "wait_until" as const, expr: "at.x > 500 and at.y == 300", timeout: 1 },
    { do: "press" as const, action: "move_up", hold: 0.5 },
    { do: "wait_until" as const, expr: "at.y < 200", timeout: 1 },
  ];
  expect((await game.build.runExternal({ seconds: 5, scenario: { steps } })).scenario).toMatchObject({ ok: true });
  expect(await game.build.finishExternalBuild({ summary: "A garden" })).toEqual({ ok: true });
  // Read as bytes, not text: the pack is binary, but the path of a file in it can be found as it
  // stands.
  const exported = await readFile(join(game.dir, "build", "web", "index.pck"));
  expect(exported.includes("letters/japanese.woff2")).toBe(true); // or its title is a row of boxes
  expect(await readdir(join(game.dir, "data"))).toContain("objects.json");
  await game.session.close();
});
