/*
 * Checks what comes back when the engine runs, checks, imports or exports a game: how a run ended,
 * its errors, its pictures, and what is left on disk. The tests make small games of their own from
 * a script or two through one shared Games, then look at the answer or the folder. Some of them
 * make the engine crash on purpose through an environment variable, which belongs to the whole
 * process and so has to be cleared again. The engine's templates are shared too, so a test that
 * removes one changes things for those after it.
 */
import { copyFile, mkdir, readdir, readFile, rename, rm, utimes, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import sharp from "sharp";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { dataPath } from "../../src/main/games/game-folder.ts";
import { type PlayRequest, playGame } from "../../src/main/godot/builds/play-game.ts";
import { parseRunOutput } from "../../src/main/godot/markers.ts";
import { exportWindows } from "../../src/main/godot/runs/export.ts";
import { runHidden } from "../../src/main/godot/runs/hidden-run.ts";
import { importStale } from "../../src/main/godot/runs/import.ts";
import { shotFolder } from "../../src/main/godot/runs/play.ts";
import { buildRunArgs, scenarioFromTool, writeScenario } from "../../src/main/godot/runs/scenario.ts";
import { stopSpares } from "../../src/main/godot/runs/spares.ts";
import { GameWorkspace } from "../../src/main/godot/workspace.ts";
import { picturesHere } from "../../src/main/imaging/testing/pictures-here.ts";
import { runEnding } from "../../src/main/playtest/replay.ts";
import { smallGame } from "../../src/shared/edits/testing/small-game.ts";
import { scene } from "../engine/project.ts";
import { Games } from "./games.ts";

let games: Games;

beforeAll(async () => {
  games = await Games.open();
});

afterAll(() => games.close());

afterEach(() => {
  // A test that fails halfway never gets to its own delete, and the crash would then strike in the
  // next test as well.
  delete process.env.GODOT_CRASHES;
  delete process.env.GODOT_HANGS;
});

/**
 * It looks for the save before it writes one, so what it prints tells of earlier runs and not of
 * this one.
 */
const SAVES = `extends Node2D
func _ready() -> void:
	print("found a save: ", FileAccess.file_exists("user://save.json"))
	FileAccess.open("user://save.json", FileAccess.WRITE).store_string("{}")
`;

test("a run tells what the game does, and a later one doesn't find what it saved", async () => {
  const game = await games.make(SAVES);
  for (const _ of [1, 2]) {
    const { finished, errors, output } = await game.run({ seconds: 0.5 });
    expect({ finished, errors }).toEqual({ finished: true, errors: [] });
    expect(output).toContain("found a save: false");
    // Half a second is asked for, yet the end is told at 1.0.
    expect(output.at(-1)).toBe('PLUMORA_END {"t":1.0}');
  }
});

// Each row holds a name, the body of _process, and the part of the result that has to match.
// Fields that a row leaves out aren't compared.
test.each<[name: string, script: string, told: object]>([
  ["quits", "get_tree().quit()", { ended: { how: "quit" }, errors: [] }],
  [
    "crashes",
    'OS.crash("on purpose")',
    { ended: { how: "crashed", backtrace: [{ fn: "_process", file: "res://game/main.gd", line: 3 }] } },
  ],
  [
    "prints without end",
    'while true: print("x".repeat(100000))',
    { ended: { how: "hung" }, errors: [expect.stringContaining("something prints in a loop")] },
  ],
  [
    "reports an error",
    'push_error("no wave left")\n\tset_process(false)',
    { finished: true, errors: ["no wave left"] },
  ],
])("a game that %s is told as such", async (_, script, told) => {
  const game = await games.make(`extends Node2D\nfunc _process(_delta: float) -> void:\n\t${script}\n`);
  const run = await game.run({ seconds: 1 });
  // The ending is worked out from the raw output and laid over the run, so that a row can name
  // fields of both.
  expect({ ...run, ended: runEnding(run, parseRunOutput(run.raw)) }).toMatchObject(told);
});

test("a scenario begins as the run was told to, keeps each picture, and names what nobody can press", async () => {
  // The state has to arrive before the start: "Mira" is set first, and " in cave by door" is added
  // to it. The other way round, place would end as just "Mira" and the expectation would fail.
  const game = await games.make(`extends Node2D
var place := ""
func _ready() -> void:
	var harness := get_node("/root/PlumoraHarness")
	harness.probe("place", func() -> String: return place)
	harness.on_state(func(state: Dictionary) -> void: place = state.hero)
	harness.on_start(func(start: Dictionary) -> bool:
		place += " in " + start.level + " by " + start.entry
		return true)
`);
  const shot = { do: "shot", label: "cave" };
  const steps = [
    { do: "expect", expr: "place == 'Mira in cave by door'" },
    shot,
    shot,
    { do: "press", action: "jmup" },
  ];
  // The cast takes it for granted that the steps could be read. The misspelt action passes here
  // and is told only by the run.
  const read = scenarioFromTool({ steps });
  const scenarioPath = await writeScenario(game.dir, (read as Extract<typeof read, { ok: true }>).scenario);
  // "cave:door" reaches the game as the level "cave" and the entry "door".
  const extraArgs = buildRunArgs({ start: "cave:door", state: { hero: "Mira" }, scenarioPath });
  const { raw, errors } = await game.run({ seconds: 5, screenshots: [5], extraArgs });
  const { expects, shots } = parseRunOutput(raw);
  expect(expects).toMatchObject([{ ok: true }]);
  // Two shots with the same label and one taken by time make three paths, so none is written over
  // another.
  expect(new Set(shots.map(({ path }) => path)).size).toBe(3);
  expect(errors).toEqual(['The game has no input action "jmup".']);
});

test("a run that begins in another scene never starts the main one", async () => {
  const says = (what: string) => `extends Node2D\nfunc _ready() -> void:\n\tprint("${what}")\n`;
  const cave = { "scenes/cave.tscn": scene("game/cave.gd"), "game/cave.gd": says("in the cave") };
  const game = await games.make(says("at the title"), cave);
  // The request asks for a scenario that starts in the given scene, while the project's main scene
  // stays the title.
  const request = (path: string) => {
    const scenario = { start: { scene: path }, steps: [{ do: "wait", seconds: 0.2 }] };
    return playGame(game, { seconds: 1, scenario } as PlayRequest, smallGame, picturesHere);
  };
  const { output } = await request("res://scenes/cave.tscn");
  expect(output).toContain("in the cave");
  expect(output).not.toContain("at the title");
  // A scene that isn't there makes the call itself reject, so there is no result to read errors
  // from.
  await expect(request("res://scenes/cellar.tscn")).rejects.toThrow("there is no res://scenes/cellar.tscn");
});

test("an endless loop ends with the time that it has", async () => {
  // The loop never gives its frame back, so the game can't end itself at any time it is given: it
  // has to be stopped from outside.
  const game = await games.make("extends Node2D\nfunc _process(_delta: float) -> void:\n\twhile true: pass\n");
  const args = ["--headless", "--path", game.dir, "--fixed-fps", "60"];
  const { timedOut, exitCode, durationMs } = await runHidden(game, args, { timeoutMs: 5000 });
  // There is no exit code because the process didn't exit by itself.
  expect({ timedOut, exitCode }).toEqual({ timedOut: true, exitCode: null });
  // A loose bound, four times the limit, so that a slow machine has room to stop the engine.
  expect(durationMs).toBeLessThan(20_000);
});

test("every script, scene and shader that can't be used is named with its line", async () => {
  const shader = "shader_type canvas_item;\nvoid fragment() {\n\tCOLOR = foo;\n}\n";
  // The main script never mentions broken.gd, so the check has to find that one without the game
  // using it. The sprite gets a texture because one without draws nothing, and the shader would go
  // unused.
  const game = await games.make(
    'extends Sprite2D\nfunc _ready() -> void:\n\tmaterial = ShaderMaterial.new()\n\tmaterial.shader = load("res://game/a.gdshader")\n\ttexture = load("res://icon.png")\n',
    {
      "scenes/main.tscn": scene("game/main.gd", "Sprite2D"),
      "game/broken.gd": 'extends Node\nvar x: int = "text"\n',
      "game/a.gdshader": shader,
    },
  );
  const { ok, errors } = await game.check();
  expect(ok).toBe(false);
  for (const error of errors) expect(error).toMatch(/^res:\/\/game\/broken\.gd:2: Parse Error: .*String.*int/);
  // The shader's mistake comes out in a run that draws with it, named with its third line.
  const drawn = await game.run({ seconds: 1, screenshots: [0.5] });
  expect(drawn.errors).toEqual([expect.stringMatching(/a\.gdshader:3: Unknown identifier in expression: 'foo'/)]);

  await game.deleteFile("game/broken.gd");
  // The faulty shader is still there, and the check passes all the same.
  expect(await game.check()).toEqual({ ok: true, errors: [] });
  await game.configure({ mainScene: "scenes/menu.tscn" });
  expect((await game.check()).errors).toEqual([
    expect.stringMatching(/scenes\/menu\.tscn: the main scene isn't there/),
  ]);

  // A static variable gets its value while its script is being loaded, so the crash takes the
  // engine down in the middle of the check. The error can then only name the file that was being
  // loaded.
  const falls = 'static var x := fall()\nstatic func fall() -> int:\n\tOS.crash("")\n\treturn 1\n';
  await game.writeFile("game/falls.gd", falls);
  expect((await game.check()).errors).toContain("res://game/falls.gd: it was being loaded then");
});

test("pictures are taken at the times that a run reaches, and those of old runs go", async () => {
  const game = await games.make("extends Node2D\n");
  // A run of 2 seconds has no moment at -1 or at 90. What comes back is a picture at 1 and one at
  // its end, 2.
  const { screenshots } = await game.run({ seconds: 2, screenshots: [-1, 1, 90] });
  expect(screenshots.map(({ t }) => t)).toEqual([1, 2]);
  for (const { path } of screenshots) {
    const { width, height } = await sharp(await readFile(path)).metadata();
    expect([width, height]).toEqual([1280, 720]);
  }
  // Eight more folders are made after the run's own, and eight are left, so the oldest has gone.
  for (let n = 0; n < 8; n++) await shotFolder(game.dir);
  expect(await readdir(join(game.dir, ".plumora", "shots"))).toHaveLength(8);
});

async function moved(dir: string, from: string, to: string): Promise<void> {
  // A rename fails when the folder it goes to is missing. The file keeps its time of change, so
  // only its path tells that it moved.
  await mkdir(dirname(join(dir, to)), { recursive: true });
  await rename(join(dir, from), join(dir, to));
}

async function older(picture: string): Promise<void> {
  await copyFile("resources/icon.png", picture);
  // Sets both times to a moment in 2001. A check that only looked for files newer than the last
  // import would miss this picture.
  await utimes(picture, 1e9, 1e9);
}

async function table(dir: string): Promise<void> {
  // The table comes with an .import file beside it, which mustn't be taken as a sign that the
  // import is done.
  for (const file of ["words.csv", "words.csv.import"]) await writeFile(join(dir, "game", file), "keys,en,de\n");
}

async function cutShort(game: GameWorkspace): Promise<void> {
  // A new picture makes an import due, so that there is one to crash.
  await copyFile(join(game.dir, "icon.png"), join(game.dir, "game/b.png"));
  // Leaves a fresh file among the imported ones, as an import does that got to one picture and not
  // to the next. Such a file doesn't mean that all is imported.
  await writeFile(join(game.dir, ".godot/imported/a.ctex"), "another picture that it had come to");
  // The variable names the argument at which the engine crashes: here the import, in the test of
  // exports "--export-debug".
  process.env.GODOT_CRASHES = "--import";
  const crashed = expect.stringMatching(/^The game engine crashed while it imported/);
  expect(await game.check()).toEqual({ ok: false, errors: [crashed] });
  // A run imports first if it has to, so it fails with the same words as the check.
  expect(await game.run({ seconds: 1 })).toMatchObject({ errors: [crashed] });
  // Has to go before this returns, because the caller then imports for real.
  delete process.env.GODOT_CRASHES;
}

test("a play-test that is given up leaves nothing of its scenario behind", async () => {
  const { dir } = await games.make(SAVES);
  // The signal is aborted before anything begins, so the play-test is given up at the first look
  // at it.
  const given = new GameWorkspace(dir, games.godot, "resources/game", { signal: AbortSignal.abort() });
  const scenario = { title: "Wait", steps: [{ do: "wait", seconds: 1 }] };
  await expect(playGame(given, { seconds: 1, scenario } as PlayRequest, smallGame, picturesHere)).rejects.toThrow();
  // The folder itself has to be there, since readdir throws without it; it just has to be empty.
  expect(await readdir(dataPath(dir, "runs"))).toEqual([]);
});

test("the engine imports when there is something new, and then no more", async () => {
  const game = await games.make("extends Node2D\n", { "game/enemy.gd": "class_name Enemy extends Node\n" });
  // The order matters, because the changes build on one another: boss.gd is written before it is
  // moved, and b.png is copied before an older picture takes its place. Each starts from a project
  // that the turn before has fully imported.
  const changes: [string, () => Promise<unknown>][] = [
    ["a new project", async () => {}],
    ["a class", () => game.writeFile("game/boss.gd", "class_name Boss extends Enemy\n")],
    ["a class that moved", () => moved(game.dir, "game/boss.gd", "game/things/boss.gd")],
    ["a font that lost its settings", () => rm(join(game.dir, "assets/fonts/tiny5/tiny5-400.woff2.import"))],
    ["a picture", () => copyFile(join(game.dir, "icon.png"), join(game.dir, "assets/a.png"))],
    ["a picture of the user's own", () => copyFile(join(game.dir, "icon.png"), join(game.dir, "game/b.png"))],
    ["an older picture in its place", () => older(join(game.dir, "game/b.png"))],
    ["a picture that an import was cut short for", () => cutShort(game)],
    ["a table that it has imported before", () => table(game.dir)],
  ];
  for (const [what, change] of changes) {
    await change();
    expect(await importStale(game.dir), what).toBe(true);
    // Two calls at once mustn't get in each other's way, and after both nothing may be left to
    // import.
    await Promise.all([game.importIfStale(), game.importIfStale()]);
    expect(await importStale(game.dir), what).toBe(false);
  }
  await mkdir(join(game.dir, "drafts"));
  // A .gdignore keeps the engine out of its whole folder, and so a.png in there doesn't count. The
  // name that starts with a dot doesn't either.
  for (const file of ["drafts/.gdignore", "drafts/a.png", "._hero.png"]) await writeFile(join(game.dir, file), "");
  expect(await importStale(game.dir), "what the engine doesn't look at").toBe(false);
});

test.skipIf(process.platform === "win32")("an import waits for an export, which imports as well", async () => {
  const { dir } = await games.make("extends Node2D\n");
  const exe = join(dir, "godot.sh");
  const log = join(dir, "log");
  // A shell script takes the engine's place and notes when it begins and ends. The half second
  // between gives a second one time to overlap; the mode makes it a program that can be started.
  await writeFile(exe, `#!/bin/sh\necho begins >>"${log}"\nsleep 0.5\necho ends >>"${log}"\n`, { mode: 0o755 });
  const game = new GameWorkspace(dir, { ...games.godot, exe }, "resources/game");
  await Promise.all([game.exportWeb(), game.importIfStale()]);
  // Had the two overlapped, "begins" would stand twice in a row.
  expect((await readFile(log, "utf8")).trim().split("\n")).toEqual(["begins", "ends", "begins", "ends"]);
});

test("an export holds the game's texts, and one that fails leaves the earlier one", async () => {
  // A .txt file isn't a resource of Godot's, so it gets into a pack only if the export asks for
  // it.
  const game = await games.make("extends Node2D\n", { "game/levels/cave.txt": "#  P  #" });
  expect(await game.exportWeb()).toEqual({ ok: true, issues: [] });
  const pack = join(game.dir, "build", "web", "index.pck");
  const made = await readFile(pack);
  expect(made.includes("#  P  #")).toBe(true);

  process.env.GODOT_CRASHES = "--export-debug";
  expect(await game.exportWeb()).toEqual({ ok: false, issues: ["The game engine crashed while it exported the game"] });
  // Compared byte for byte: the failed export may neither remove the earlier pack nor write half
  // of a new one.
  expect((await readFile(pack)).equals(made)).toBe(true);
  delete process.env.GODOT_CRASHES;

  const exe = await exportWindows(game, "Fox: the game");
  // A colon can't be in a Windows file name, so "Fox: the game" becomes "Fox the game.exe".
  expect(exe).toMatchObject({ ok: true, issues: [], path: join(game.dir, "build", "windows", "Fox the game.exe") });
  expect(exe.bytes).toBeGreaterThan(1000);
  // The templates belong to the shared Games, so an export for Windows has to come before this
  // line, in this test or an earlier one.
  await rm(join(games.godot.templatesDir, "windows_release_x86_64.exe"));
  const { ok, issues } = await exportWindows(game, "Fox: the game");
  expect(ok).toBe(false);
  expect(issues.join("\n")).toMatch(/No export template found|configuration errors/);
});

test("an engine that can wait has the next run's game ready, unless something has changed", async () => {
  const { dir } = await games.make("extends Node2D\n");
  const godot = { ...games.godot, build: "4.7.2-plumora.4" };
  const game = new GameWorkspace(dir, godot, "resources/game");
  const isWarm = async (seconds: number) => {
    // A run may leave warm out, which counts as cold here.
    const { warm = false, finished } = await game.run({ seconds });
    return { warm, finished };
  };
  expect(await isWarm(1)).toEqual({ warm: false, finished: true });
  // Warm although it lasts 2 seconds and the one before lasted 1, so a waiting game isn't bound to
  // the length of the last run.
  expect(await isWarm(2)).toEqual({ warm: true, finished: true });
  // The waiting game was loaded without this file, so it can't be used and the next run starts
  // cold.
  await game.writeFile("game/more.gd", "extends Node\n");
  expect(await isWarm(1)).toEqual({ warm: false, finished: true });
  // Nothing has changed this time. The run is cold only because the game that waited has been
  // stopped.
  stopSpares(dir);
  expect(await isWarm(1)).toEqual({ warm: false, finished: true });
  // The last run can leave a game waiting too, and it would outlive the test.
  stopSpares();
});
