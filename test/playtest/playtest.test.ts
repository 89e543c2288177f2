/*
 * Plays small games in the engine and checks that the play-test report tells what is wrong with
 * them and stays silent about what is fine. `opened` writes a game to disk and returns a `run`;
 * `play` and `playAll` parse that run's output, have it measured with the shared `pool` and build
 * a `Playtest`, which `problemsIn` reduces to the texts that the tests compare. `folder` is set in
 * `beforeAll`, so a game can be opened only once the tests are running. Many games are pieces of
 * GDScript put into a base such as `arcade` or `village`, and whole batches share one start of the
 * engine. The last tests need no engine: they feed computed waves to the same report.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { errorsIn } from "../../src/main/godot/diagnostics.ts";
import { parseMarkers, parseRunOutput } from "../../src/main/godot/markers.ts";
import { PicturePool } from "../../src/main/imaging/pool.ts";
import { measurePlaytest } from "../../src/main/playtest/measure.ts";
import { type Playtest, RunFacts, ScreenFacts } from "../../src/main/playtest/record.ts";
import { checkReplay, type EndedRun, runEnding } from "../../src/main/playtest/replay.ts";
import { playtestFindings } from "../../src/main/playtest/report.ts";
import { listen } from "../../src/main/sound/listen.ts";
import { noise, sound, square } from "../../src/main/sound/testing/sounds.ts";
import { readProject } from "../engine/project.ts";
import { runGame } from "../engine/run.ts";
import { TAUGHT_DESIGN } from "../taught-files.ts";
import { taughtGame } from "../taught-project.ts";
import { type Options, type PlainGame, plainGame, type SmallGame, severalGames, smallGame } from "./games.ts";

/**
 * Made as the module loads and handed to `measurePlaytest` by both `play` and `playAll`. The
 * script comes from the folder named in STUDIO_BUILD; without that variable the path is the
 * relative `main/pictures.js`, which then has to exist under the working folder.
 */
const pool = new PicturePool({ script: join(process.env.STUDIO_BUILD ?? "", "main", "pictures.js") });
/**
 * Parent of the games' own folders. It is unset until `beforeAll` has run, so `opened` must not be
 * called while the module loads, for instance to build a table for `test.each`.
 */
let folder: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "playtest-"));
});

// The pool is closed first, so that no picture is still being measured when the games are deleted.
// `force` keeps a folder that is already gone from failing the tests.
afterAll(async () => {
  await pool.close();
  await rm(folder, { recursive: true, force: true });
});

/**
 * Used twice: as the length asked of the engine in `run`, and as the length that `play` writes
 * into the record. Several tests count on it: inputs that end at 2.9 s, the snow's long fall and
 * the twelve hashes of the replay.
 */
const SECONDS = 3;
/**
 * The screen shapes a game is also looked at in. Some findings show at one of them only, such as
 * the lives pushed out at 16:10 or the black bars at 21:9, so `FAULTS` needs all three. Tests that
 * aren't about shapes pass other flags to `play` and do without them.
 */
const SHAPES = "--plumora-aspects=16:9,16:10,21:9";

/** The game in a folder of its own, with what the studio adds, and one way to run it. */
async function opened({ files, ledger }: SmallGame, inputs: object[], scenario?: object) {
  // `mkdtemp` adds a random ending, so the same game can be opened several times in one test, as
  // the replay test does, without one copy writing over another.
  const game = await mkdtemp(join(folder, "game-"));
  const shots = join(game, ".plumora", "shots");
  const runtime = Object.fromEntries(await readProject("resources/game"));
  // The later spread wins: a game's own file replaces the studio's at the same path, and the
  // ledger written here replaces an `assets.json` from either of them.
  const all = { ...runtime, ...files, ".plumora/assets.json": JSON.stringify(ledger) };
  for (const [path, content] of Object.entries(all)) {
    // Paths may lie several folders deep and the game's folder starts out empty, so the parents
    // are made first. With `recursive`, a parent that an earlier file has already made is no
    // error.
    await mkdir(dirname(join(game, path)), { recursive: true });
    await writeFile(join(game, path), content);
  }
  // `onFile` in `run` writes pictures straight into this folder and makes none itself, so it has
  // to exist before the engine starts.
  await mkdir(shots, { recursive: true });
  // Handed out apart from `run`, so that the caller decides whether a run is drawn. `run` looks
  // for the exact text `--plumora-shots=1` among its arguments to choose the engine's mode; if it
  // is changed here it has to be changed there too, or a drawn run would start headless.
  const drawn = [`--plumora-shot-dir=${shots}`, "--plumora-shots=1", "--plumora-draw=shots", "--plumora-probe=ids"];

  // Each call starts the engine anew on the same folder, with the inputs and scenario that
  // `opened` was given. Only the extra arguments differ between calls, which lets one game be
  // played both drawn and undrawn.
  async function run({ extraArgs = [] }: { extraArgs?: string[] }): Promise<EndedRun & { errors: string[] }> {
    // The seed and the inputs are the same in each run, so a difference between two runs comes
    // from the game. `extraArgs` are put after these, so a caller's own `--plumora-seconds`
    // follows the default of 3.
    const flags = [`--plumora-seconds=${SECONDS}`, "--plumora-seed=1", `--plumora-inputs=${JSON.stringify(inputs)}`];
    // The callback for files can't be awaited where it is called, so its writes are collected here
    // and awaited once the engine has ended.
    const writes: Promise<void>[] = [];
    const { lines, errors, ended, exitCode } = await runGame(game, {
      args: [
        "--fixed-fps",
        "60",
        // As the studio plays a game. With the page's own sound, one that plays music never ends there.
        ...(extraArgs.includes("--plumora-shots=1") ? ["--audio-driver", "Dummy"] : ["--headless"]),
        "--",
        ...flags,
        ...extraArgs,
      ],
      folders: [shots],
      limitMs: 200_000, // a busy computer plays a dozen games in one run
      ...(scenario && { saved: { "scenario.json": Buffer.from(JSON.stringify(scenario)) } }),
      // Only what lies in the pictures' folder is written; other files that the run hands over are
      // passed by.
      onFile: (path, content) => path.startsWith(shots) && writes.push(writeFile(path, content)),
    });
    // Without this wait, the measuring that follows could open a picture that is missing or only
    // half written.
    await Promise.all(writes);
    const raw = lines.join("\n");
    // A run counts as finished when the game printed its end marker, not by its exit code. A game
    // that quits by itself may leave with code 0 and still be unfinished.
    const finished = parseMarkers(raw, "PLUMORA_END").length > 0;
    return { raw, finished, timedOut: ended === "hung", exitCode, errors: errorsIn(errors.join("\n")) };
  }
  return { game, shots, run, drawn };
}

/** Plays a game as the studio does and measures the run. Without a picture nothing is drawn. */
async function play(
  small: SmallGame,
  inputs: object[],
  flags = [SHAPES],
  isDrawn = true,
  scenario?: object,
): Promise<Playtest> {
  // Callers that want no pictures pass `isDrawn` as false. The flags from `drawn` are then left
  // out, `run` goes headless, and only what the game prints is measured.
  const { game, run, drawn } = await opened(small, inputs, scenario);
  const played = await run({ extraArgs: [...(isDrawn ? drawn : []), ...flags] });
  const markers = parseRunOutput(played.raw);
  // What the game says is what the record holds: nothing in it had to be left out.
  expect(RunFacts.parse(markers.facts ?? {})).toEqual(markers.facts ?? {});
  // The comparison catches a field that the game prints and the schema drops or changes. A new
  // fact in the game therefore needs its place in the schema too, or the tests that use `play`
  // fail here.
  for (const screen of markers.screens) expect(ScreenFacts.parse(screen)).toEqual(screen);
  // The measured part is spread first, so the outcome of the run stands over anything of the same
  // name in it. `ended` is there only for a run that didn't finish; a finished one doesn't have
  // the key at all.
  return {
    ...(await measurePlaytest(game, small.design, markers, pool)),
    finished: played.finished,
    seconds: SECONDS,
    errors: played.errors,
    ...(!played.finished && { ended: runEnding(played, markers) }),
  };
}

/** Plays games of one camera and style in one start of the engine, and gives the play-test of each. */
async function playAll(games: readonly (Options | PlainGame)[]): Promise<Playtest[]> {
  const several = await severalGames(games);
  const { game, run, drawn } = await opened(several, []);
  // `drawn` still holds `--plumora-shots=1`, which `run` needs to see in order to draw; the larger
  // number after it is for the game. Both values of 900 give room for a whole batch, so that the
  // limits meant for a single game don't end it early.
  const played = await run({ extraArgs: [...drawn, SHAPES, "--plumora-shots=900", "--plumora-seconds=900"] });
  // One error or an early end spoils the whole batch, as the output isn't split by game before
  // this point. That is why each record below can say `finished: true` and `errors: []`, and why
  // games that quit or report errors are tested through `play`.
  expect(played).toMatchObject({ finished: true, errors: [] });
  const markers = parseRunOutput(played.raw);
  // The games print their facts in the order they are played, so the marker at place n belongs to
  // game n.
  const facts = parseMarkers(played.raw, "PLUMORA_FACTS");
  const { screens, pictures = [], ...measured } = await measurePlaytest(game, several.design, markers, pool);
  // The screens of a batch come as one list, in which the shot `game_n` opens the part of game n.
  // If `game_0` is at 0 and `game_1` at 3, the first game gets screens 0 to 2. For the last game
  // `began[n + 1]` is undefined, and `slice` then runs to the end. Each game has to have its
  // opening shot, since -1 would make `slice` count from the back.
  const began = games.map((_, n) => screens.findIndex(({ shot }) => shot === `game_${n}`));
  // Screens, pictures and facts are split by game; what is left in `measured` belongs to the whole
  // run and is the same in each record. Only the opening picture is kept for a game, while its
  // screens include the later ones.
  return games.map((_, n) => ({
    ...measured,
    facts: RunFacts.parse(facts[n]),
    screens: screens.slice(began[n], began[n + 1]),
    pictures: pictures.filter(({ shot }) => shot === `game_${n}`),
    finished: true,
    seconds: 1.5,
    errors: [],
  }));
}

/**
 * Findings of another kind are dropped, so a test that expects an empty list says only that no
 * problem was told, not that the report was empty.
 */
function problemsIn(playtest: Playtest): string[] {
  return playtestFindings(playtest).flatMap(({ kind, text }) => (kind === "problem" ? [text] : []));
}

/**
 * The base of the games seen from the side. The letters in `rows` are looked up in `things`, so
 * here `c` is a crate and `r` a rat. Variants reach the things by their place in the tree, as with
 * `things.get_child(0)` for a crate; adding a letter in front would make them move something else.
 */
const arcade: Options = {
  name: "Bright arcade",
  camera: "side",
  rows: [...Array(12).fill(" "), "         c    r    ccc ", "  P     ###  ####  ", "#", "=", "="],
  things: { c: "crate", r: "rat" },
  tiles: ["grass", "tile"],
  sky: "#8fd3f5",
  player: "hero",
};
/**
 * Darkens everything with a `CanvasModulate` and hangs a light on the player. Variants are made
 * with `replace` on `#70789a` and on `scale = 20`, and one adds a line that uses the variable
 * `lamp`. `replace` leaves the text as it is when it finds nothing, so changing these words here
 * would quietly turn the variants back into the plain cave.
 */
const LAMP = `
var wall := Sprite2D.new()
wall.texture = picture(INSIDE)
wall.texture_repeat = CanvasItem.TEXTURE_REPEAT_ENABLED
wall.region_enabled = true
wall.region_rect = Rect2(Vector2.ZERO, size)
wall.centered = false
wall.z_index = -1
add_child(wall)
var dark := CanvasModulate.new()
dark.color = Color("#70789a")
add_child(dark)
var lamp := PointLight2D.new()
var glow := GradientTexture2D.new()
glow.fill = GradientTexture2D.FILL_RADIAL
glow.fill_from = Vector2(0.5, 0.5)
glow.fill_to = Vector2(1, 0.5)
glow.gradient = Gradient.new()
glow.gradient.colors = PackedColorArray([Color.WHITE, Color.TRANSPARENT])
lamp.texture = glow
lamp.texture_scale = 20
lamp.position.y = -60
player.add_child(lamp)`;
/**
 * Takes camera, things and player from `arcade`, but closes the level at the top as well. As a
 * sound game it shows that darkness with a lamp in it is not told as too dark; the same lamp at a
 * scale of 1 under `#080808` is.
 */
const cave: Options = {
  ...arcade,
  name: "Dark cave",
  rows: ["#", "=", ...Array(10).fill(" "), "   P     c   r  ", "#", "=", "=", "="],
  tiles: ["stone", "stone"],
  sky: "#0c0e18",
  setUp: LAMP,
};
/**
 * Nearly black on purpose, and so is its `frame`: a level as dark as its style frame is no
 * problem. The opposite case is in `FAULTS`, where an arcade sky of `#30506a` is held against a
 * white frame.
 */
const space: Options = {
  name: "Space shooter",
  camera: "top-down",
  rows: [
    ...Array(4).fill(" "),
    "    o      o  ",
    " ",
    "  o     o ",
    ...Array(3).fill(" "),
    "      P  ",
    ...Array(7).fill(" "),
  ],
  things: { o: "rock" },
  tiles: ["stone", "stone"],
  sky: "#000004",
  frame: "#05060c",
  player: "ship",
};
/**
 * Another preset is another style, so the pixel games can't join the `arcade` games in one call of
 * `playAll` and form a batch of their own.
 */
const pixel: Options = { ...arcade, name: "Pixel art", preset: "pixel-16" };
/**
 * The base of the games seen from above. It has no `setUp`, so a variant's code is all that is
 * added to it. The first two things are trees, and the variants that move child 0 or 1 move those.
 */
const village: Options = {
  name: "Village",
  camera: "top-down",
  rows: ["=", "=", "=====t===t====", "=", "=====P=", "=====t=", "======c=", ...Array(11).fill("=")],
  things: { t: "tree", c: "crate" },
  tiles: ["stone", "meadow"],
  sky: "#7bab57",
  player: "hero",
};
/** What games make themselves: shadows, a glow round the hero, a thing that hops, a sign, a start on half a block. */
const effects: Options = {
  ...arcade,
  name: "Effects of its own",
  setUp: `
var soft := GradientTexture2D.new()
soft.fill = GradientTexture2D.FILL_RADIAL
soft.fill_from = Vector2(0.5, 0.5)
soft.gradient = Gradient.new()
soft.gradient.colors = PackedColorArray([Color(0, 0, 0, 0.9), Color(0, 0, 0, 0.6)])
for thing in things.get_children():
	var shadow := Sprite2D.new()
	shadow.texture = soft
	shadow.scale.y = 0.3
	thing.add_child(shadow)
	thing.move_child(shadow, 0)
	if thing.get_meta("object_key") == "rat":
		var hop := create_tween().set_loops()
		hop.tween_property(thing, "position:y", thing.position.y - 40, 0.5)
		hop.tween_property(thing, "position:y", thing.position.y, 0.5)
var glow := Sprite2D.new()
glow.texture = soft
glow.scale = Vector2(15, 15)
glow.material = CanvasItemMaterial.new()
glow.material.blend_mode = 1
player.add_child(glow)
player.move_child(glow, 0)
var sign := Label.new()
sign.text = "To the mountains and to the sea"
sign.position = Vector2(1180, 300)
add_child(sign)
var slab := ground()
var low := PackedVector2Array([Vector2(-20, 0), Vector2(20, 0), Vector2(20, 20), Vector2(-20, 20)])
slab.tile_set.get_source(0).get_tile_data(Vector2i.ZERO, 0).set_collision_polygon_points(0, 0, low)
slab.set_cell(Vector2i(start.position / TILE) + Vector2i.UP, 0, Vector2i.ZERO)
slab.z_index = -1
add_child(slab)
player.position.y -= TILE / 2.0`,
};

/** Without an object's picture, or any level: what is drawn in white on black, or in ink on paper, is seen all the same. */
const PONG = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color.BLACK)
	var score := Label.new()
	score.text = "3   2"
	score.position = Vector2(580, 20)
	score.add_theme_font_size_override("font_size", 60)
	add_child(score)
func _draw() -> void:
	for place in [Rect2(40, 300, 14, 90), Rect2(1226, 200, 14, 90), Rect2(700, 400, 14, 14)]:
		draw_rect(place, Color.WHITE)
`;
const INK = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color("#f7f4ea"))
	for x in range(200, 1100, 300):
		var stroke := Line2D.new()
		stroke.points = [Vector2(x, 500), Vector2(x + 60, 380), Vector2(x + 120, 500), Vector2(x, 420), Vector2(x + 120, 420)]
		stroke.default_color = Color("#22201c")
		stroke.width = 4
		add_child(stroke)
`;
/**
 * The doubled backslashes leave `\n` for GDScript to read as line breaks. `repeat(4)` is inside
 * the text too, so it is the game that repeats the story, not this module.
 */
const STORY = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color.BLACK)
	var story := Label.new()
	story.text = "You stand in a cellar. In the corner is a barrel, and something in it breathes.\\n\\n".repeat(4)
	add_child(story)
`;
/**
 * Cuts `PONG` before its `_draw`, which leaves the black screen with `3   2` on it. `PONG` as a
 * whole has to pass, while this has to be told as too dark, so the two together mark where the
 * line lies: three white shapes are enough, a score alone isn't.
 */
const SCORE = `${PONG.split("func _draw")[0]}`; // all that a game shows which draws nothing else

/** As light as its table, and as seen from any chair. */
const BALLS = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color("#1a6b3a"))
func _draw() -> void:
	for n in 15:
		draw_circle(Vector2(800 + n / 4 * 30, 300 + n % 4 * 30), 14, Color.RED)
`;
/** They walk in from the side, each with what is left of their life. */
const WALKERS = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color("#7bab57"))
	for n in 6:
		var walker := Node2D.new()
		walker.position = Vector2(100 * n - 60, 300)
		add_child(walker)
		var seen := Sprite2D.new()
		seen.texture = load("res://assets/crate.png")
		walker.add_child(seen)
		var life := ProgressBar.new()
		life.position = Vector2(-32, -60)
		life.size.x = 64
		walker.add_child(life)
		create_tween().tween_property(walker, "position:x", walker.position.x + 100, 3)
`;

/** They stick out below the screen, and come up when they are pointed at. */
const HAND = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color("#35533f"))
	for n in 5:
		var card := Panel.new()
		card.size = Vector2(140, 200)
		card.position = Vector2(240 + 160 * n, 610)
		card.mouse_entered.connect(func() -> void: create_tween().tween_property(card, "position:y", 500.0, 0.1))
		add_child(card)
		for words in ["Fireball", "Deals 5 damage"]:
			var label := Label.new()
			label.text = words
			label.position = Vector2(10, 10 if words == "Fireball" else 96)
			card.add_child(label)
`;
/**
 * A 5 by 5 grid in steps of 60 px, where each third label is empty. For n = 7 the digit is 49 % 9
 * + 1 = 5, in column 2 and row 1, so at (620, 280). Both divisions of n are whole-number ones in
 * GDScript.
 */
const DIGITS = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color("#f7f4ea"))
	for n in 25:
		var digit := Label.new()
		digit.text = str(n * 7 % 9 + 1) if n % 3 else ""
		digit.position = Vector2(500 + n % 5 * 60, 220 + n / 5 * 60)
		digit.add_theme_color_override("font_color", Color("#22201c"))
		digit.add_theme_font_size_override("font_size", 28)
		add_child(digit)
`;

/**
 * Pressed at second 1 and let go at 1.6, well within the run.
 */
const JUMP = [{ at: 1, action: "ui_accept", hold: 0.6 }];

/** Over the world and at its place on the screen: the node that is named there. */
const onHud = (code: string) => `
var hud := CanvasLayer.new()
add_child(hud)
${code.trim()}`;
/**
 * The lines in `more` run before the button enters the tree, so a variant that wants its own size
 * sets it deferred. The screen is 1280 px wide: at x 1100 the button fits and belongs to the sound
 * games, at 1200 it reaches over the edge and is told.
 */
const button = (x: number, more: string) =>
  onHud(`
var button := Button.new()
button.text = "Start the game"
button.position = Vector2(${x}, 20)
${more}
hud.add_child(button)`);
/**
 * Only makes the sheet and the menu. The caller adds them, sheet first, so that the buttons are
 * drawn over it and not under it. One sound game pauses the tree after that and another lets the
 * level run on behind.
 */
const MENU = `
var sheet := ColorRect.new()
sheet.color = Color(0, 0, 0, 0.95)
sheet.set_anchors_preset(Control.PRESET_FULL_RECT)
var menu := VBoxContainer.new()
menu.set_anchors_and_offsets_preset(Control.PRESET_CENTER)
for text in ["Play again", "Quit to the title"]:
	var button := Button.new()
	button.text = text
	menu.add_child(button)`;
/** Three lives in a row that ends at the screen's right edge, wherever that is. */
const LIVES = (left: string) =>
  onHud(`
for n in 3:
	var life := TextureRect.new()
	life.name = "Life%d" % n
	life.texture = picture("heart")
	hud.add_child(life)
	var place := func() -> void: life.position = Vector2(${left} - 70 * n, 10)
	place.call()
	get_viewport().size_changed.connect(place)`);
/** A camera of its own in place of the hero's, over the middle of the level. */
const OWN_CAMERA = `
var camera: Camera2D = player.get_child(-1)
camera.reparent(self, false)
camera.position = Vector2(size.x / 2, size.y - 360)
player.position.x = size.x / 2
for side in ["left", "top", "right", "bottom"]:
	camera.set("limit_" + side, -10000000 if side in ["left", "top"] else 10000000)`;
/**
 * Counts on the order of the things in `arcade`. The game that uses it halves the height of
 * `lower` and raises `upper` by half a tile to match, so the upper crate rests on the lower one
 * and must not be told as floating.
 */
const CRATES = `
var lower: Node2D = things.get_child(0)
var upper: Node2D = things.get_child(2)`;

/**
 * Guards against false alarms. Each inner list is played in one start of the engine, so its games
 * have to suit one camera and style; scripts without a level can go along with either. Many
 * entries are near neighbours of one in `FAULTS`: lives placed by the real width of the screen
 * pass here, while those placed by height * 16 / 9 are told there. A new check in the report
 * should get its harmless look-alike here.
 */
const SOUND_GAMES: (Options | PlainGame)[][] = [
  [
    arcade,
    cave,
    effects,
    { ...arcade, name: "A wall of blocks", tiles: ["blocks", "blocks"] },
    { ...arcade, name: "30 frames a second", setUp: "Engine.max_fps = 30" },
    { ...arcade, name: "A pause button in the corner", setUp: button(1100, "") },
    { ...arcade, name: "Lives in the corner", setUp: LIVES("get_viewport_rect().size.x - 70") },
    {
      ...arcade,
      name: "A menu at the end",
      setUp: onHud(`${MENU}
for part in [sheet, menu]: hud.add_child(part)
get_tree().paused = true`),
    },
    {
      ...arcade,
      name: "Lost, and the game runs on behind",
      setUp: onHud(`${MENU}
for part in [sheet, menu]: hud.add_child(part)`),
    },
    { ...arcade, name: "A camera that stands still", setUp: OWN_CAMERA },
    {
      ...arcade,
      name: "A crate on a low table, and one in the water",
      setUp: `${CRATES}
lower.scale.y = 0.5
upper.position = lower.position - Vector2(0, TILE / 2.0)
var water := ColorRect.new()
water.color = Color("#3f7fbf")
water.position = Vector2(22, 13.4) * TILE
water.size = Vector2(6, 0.6) * TILE
add_child(water)
things.get_child(3).position = water.position + Vector2(2, 0.2) * TILE`,
    },
    {
      ...arcade,
      name: "A vignette over the whole screen",
      setUp: onHud(`
var edges := TextureRect.new()
var soft := GradientTexture2D.new()
soft.fill = GradientTexture2D.FILL_RADIAL
soft.fill_from = Vector2(0.5, 0.5)
soft.gradient = Gradient.new()
soft.gradient.colors = PackedColorArray([Color.TRANSPARENT, Color(0, 0, 0, 0.4)])
edges.texture = soft
edges.set_anchors_preset(Control.PRESET_FULL_RECT)
edges.mouse_filter = Control.MOUSE_FILTER_IGNORE
hud.add_child(edges)`),
    },
  ],
  [
    village,
    { ...village, name: "A paved yard", tiles: ["stone", "blocks"] },
    {
      ...village,
      name: "A floor laid of long pieces",
      setUp: `
get_child(0).hide()
for y in ROWS.size():
	var piece := Sprite2D.new()
	piece.texture = picture("blocks")
	piece.texture_repeat = CanvasItem.TEXTURE_REPEAT_ENABLED
	piece.region_enabled = true
	piece.region_rect = Rect2(0, 0, size.x, TILE)
	piece.centered = false
	piece.position.y = y * TILE
	piece.z_index = -1
	piece.name = "floor_%d" % y
	add_child(piece)`,
    },
    {
      ...village,
      name: "One screen, with names over heads at its edge",
      setUp: `
player.get_child(-1).free()
things.get_child(1).position.x = 1260
for words in ["Goblin warrior", "-12"]:
	var label := Label.new()
	label.text = words
	if words == "-12":
		add_child(label)
		label.position = Vector2(1268, 400)
		create_tween().tween_property(label, "position:y", 300.0, 3)
	else:
		things.get_child(1).add_child(label)`,
    },
    {
      ...village,
      name: "A dialog that asks",
      setUp: `
var dialog := ConfirmationDialog.new()
dialog.dialog_text = "Leave the village?"
add_child(dialog)
dialog.popup_centered()`,
    },
    {
      ...village,
      name: "A world in a container",
      setUp: `
var world := SubViewport.new()
for child in get_children():
	child.reparent(world, false)
var holder := SubViewportContainer.new()
holder.stretch = true
holder.set_anchors_preset(Control.PRESET_FULL_RECT)
holder.add_child(world)
var screen := CanvasLayer.new()
screen.add_child(holder)
add_child(screen)`,
    },
    {
      ...village,
      name: "A map in the corner, with a name at its edge",
      setUp: onHud(`
var holder := SubViewportContainer.new()
holder.size = Vector2(200, 150)
holder.stretch = true
hud.add_child(holder)
var map := SubViewport.new()
holder.add_child(map)
var label := Label.new()
label.text = "The old mill"
label.position = Vector2(170, 70)
map.add_child(label)`),
    },
    {
      ...village,
      name: "A screen that goes dark before the next room",
      setUp: onHud(`
var sheet := ColorRect.new()
sheet.set_anchors_preset(Control.PRESET_FULL_RECT)
sheet.color = Color(0, 0, 0, 0)
hud.add_child(sheet)
create_tween().tween_property(sheet, "color:a", 1.0, 0.5).set_delay(0.9)`),
    },
    { ...space, frame: undefined, name: "Space without a style frame" },
    { name: "Pong", script: PONG },
    { name: "Ink on paper", script: INK },
    { name: "A story told in words", script: STORY },
    { name: "Red balls on green cloth", script: BALLS },
    { name: "Bars over those who walk in", script: WALKERS },
  ],
  [
    {
      ...village,
      name: "A lantern at night",
      setUp: LAMP.replace("#70789a", "#2c3560").replace("scale = 20", "scale = 4"),
    },
    { name: "A hand of cards", script: HAND },
    { name: "Digits without lines", script: DIGITS },
  ],
  [pixel, { ...pixel, name: "Pixel blocks", tiles: ["blocks", "blocks"] }],
  [space, { ...space, name: "Space, paused", setUp: "get_tree().paused = true" }],
];

// The names of a batch make up the title of its test, so a name should say what is special about
// the game. It is also the only thing that tells which game of a batch failed.
test.each(SOUND_GAMES.map((games) => [games.map(({ name }) => name).join(", "), games] as const))(
  "nothing is wrong with sound games: %s",
  async (_, games) => {
    // Each name is kept beside its problems, so a failed comparison shows the game and the texts,
    // not just a list that should have been empty.
    const told = (await playAll(games)).map((playtest, n) => [games[n]?.name, problemsIn(playtest)]);
    expect(told).toEqual(games.map(({ name }) => [name, []]));
  },
);

// The highest jump is to be measured only from a jump held to its top. The first case never
// presses jump: the player is thrown up at 250 px/s while running. In the second the key is let go
// after 0.05 s, and the changed line then halves the upward speed in each step. A height taken
// from either would be wrong for checking the levels.
test.each<[what: string, inputs: object[], change: Partial<Options>]>([
  [
    "a knock upwards on the run",
    [{ at: 1, action: "ui_right", hold: 1.9 }],
    {
      setUp: `get_tree().create_timer(1.6).timeout.connect(func() -> void:
	player.position.y -= 3
	player.velocity.y = -250)`,
    },
  ],
  [
    "a jump that was let go",
    [
      { at: 1, action: "ui_accept", hold: 0.05 },
      { at: 1, action: "ui_right", hold: 1.9 },
    ],
    {
      broken: [
        "player.velocity.y += PlumoraScale.GRAVITY * delta",
        'player.velocity.y *= 1.0 if player.velocity.y > 0 or Input.is_action_pressed("ui_accept") else 0.5\n\t\tplayer.velocity.y += PlumoraScale.GRAVITY * delta',
      ],
    },
  ],
])("%s doesn't say how high the player can jump", async (_, inputs, change) => {
  // The jump is read from what the game prints, so neither pictures nor other screen shapes are
  // needed and the run can be headless.
  const { facts } = await play(await smallGame({ ...arcade, ...change }), inputs, [], false);
  // Has to come before the next check: with `?.`, a run that gave no facts at all would pass that
  // one too.
  expect(facts).toBeDefined();
  expect(facts?.jump).toBeUndefined();
});

/** What a player can and can't read. */
const TEXTS = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color("#8fd3f5"))
	var line := "The old miller says that nobody has crossed the bridge since the storm. "
	text(box(Panel.new(), 20, 300, 60), "It fits in here")
	text(box(Panel.new(), 100, 24, 14), "7", Vector2(6, -5)) # a badge: only its empty rows are outside
	text(box(Panel.new(), 150, 200, 60), "A name over its box", Vector2(0, -26))
	text(box(Control.new(), 240, 0, 0), "In a group without a size")
	text(box(ScrollContainer.new(), 280, 300, 60), line.repeat(9), Vector2.ZERO, 280)
	text(box(Panel.new(), 360, 300, 120), line, Vector2(10, 10), 280)
	text(box(Panel.new(), 500, 300, 60), "Runs out: " + line)
	var clip := box(Panel.new(), 580, 300, 50)
	clip.clip_contents = true
	text(clip, "Rows are missing: " + line.repeat(2), Vector2.ZERO, 300)
	var credits := box(Control.new(), 10, 300, 80)
	credits.position.x = 700
	credits.clip_contents = true
	var names := text(credits, "Written by Ann\\n".repeat(20), Vector2(0, 60))
	create_tween().tween_property(names, "position:y", -300.0, 20)
	var cut := text(box(Control.new(), 660, 0, 0), "Cut off by itself")
	cut.clip_text = true
	cut.size.x = 60
func box(made: Control, y: float, width: float, height: float) -> Control:
	made.position = Vector2(40, y)
	made.size = Vector2(width, height)
	add_child(made)
	return made
func text(holder: Control, told: String, at := Vector2(10, 10), width := 0.0) -> Label:
	var label := Label.new()
	label.position = at
	if width:
		label.autowrap_mode = TextServer.AUTOWRAP_WORD
		label.custom_minimum_size.x = width
	label.text = told
	holder.add_child(label)
	return label
`;

test("a text that doesn't fit what holds it is told, and no other", async () => {
  // The list has to match in full, so it also proves silence about the badge, the name over its
  // box, the scrolled text and the credits that move into view. The numbers come from the script:
  // 290 is the panel's 300 less the label's offset of 10, 50 is the height of the box that clips,
  // and 60 is the width set on the label itself.
  expect(problemsIn(await play(plainGame("Texts", TEXTS), [], []))).toEqual([
    expect.stringMatching(/^"Runs out: .*" is drawn 290x\d+ but needs \d{3}x\d+: its text is cut off\.$/),
    expect.stringMatching(/^"Rows are missing: .*" is drawn \d{3}x50 but needs \d{3}x\d{3}: its text is cut off\.$/),
    expect.stringMatching(/^"Cut off by itself" is drawn 60x\d+ but needs 1\d\dx\d+: its text is cut off\.$/),
  ]);
});

/**
 * They live only by being drawn: magenta snow, a bat that sleeps until it is seen, water that turns green after half a second, a
 * blue map, and whoever waits for a drawn frame.
 */
const WEATHER = `
func _ready() -> void:
	var snow := GPUParticles2D.new()
	snow.lifetime = 3
	snow.process_material = ParticleProcessMaterial.new()
	snow.process_material.gravity = Vector3(0, 98, 0)
	snow.process_material.scale_min = 20
	snow.process_material.scale_max = 20
	snow.modulate = Color.MAGENTA
	snow.position = Vector2(640, 100)
	add_child(snow)
	var bat := VisibleOnScreenNotifier2D.new()
	bat.screen_entered.connect(func() -> void: print("the bat woke in frame ", Engine.get_process_frames()))
	add_child(bat)
	var water := ColorRect.new()
	water.position = Vector2(0, 600)
	water.size = Vector2(1280, 120)
	var shader := Shader.new()
	shader.code = "shader_type canvas_item; void fragment() { COLOR = vec4(0.0, step(0.5, TIME), 0.0, 1.0); }"
	water.material = ShaderMaterial.new()
	water.material.shader = shader
	add_child(water)
	var holder := SubViewportContainer.new()
	add_child(holder)
	var map := SubViewport.new()
	map.size = Vector2i(100, 90)
	holder.add_child(map)
	var sea := ColorRect.new()
	sea.color = Color.BLUE
	sea.size = map.size
	map.add_child(sea)
	await get_tree().create_timer(0.5).timeout
	await RenderingServer.frame_post_draw
	print("drawn in frame ", Engine.get_process_frames())
`;

test("particles, moving shaders and maps are in the pictures, and nobody sleeps through a run", async () => {
  const { run, drawn, shots } = await opened(plainGame("Weather", WEATHER), []);
  const { raw } = await run({ extraArgs: drawn });
  // If the line is missing, `exec` gives null, the number becomes NaN and the comparison fails, so
  // a bat that never wakes is caught as well as one that wakes late.
  expect(Number(/the bat woke in frame (\d+)/.exec(raw)?.[1])).toBeLessThan(12);
  // The second run gets no flags for drawing. A game that waits for `frame_post_draw` must get on
  // there too, although nothing is drawn. Its timer takes 0.5 s, which is 30 frames at 60 a
  // second, so the limit of 40 leaves ten for the start and the drawn frame.
  for (const played of [raw, (await run({})).raw]) {
    expect(Number(/drawn in frame (\d+)/.exec(played)?.[1])).toBeLessThan(40);
  }
  // Counts the pixels of each colour from the row `top` down to the lower edge, with keys such as
  // `255,0,255`. The picture has to be 1280 by 720, since `extract` fails on an area that reaches
  // outside it. The loop steps by the number of channels that sharp reports after the alpha is
  // gone.
  const pixels = async (picture: string, top: number) => {
    const below = sharp(join(shots, picture)).extract({ left: 0, top, width: 1280, height: 720 - top });
    const { data, info } = await below.removeAlpha().raw().toBuffer({ resolveWithObject: true });
    const colours = new Map<string, number>();
    for (let at = 0; at < data.length; at += info.channels) {
      const colour = data.subarray(at, at + 3).join();
      colours.set(colour, (colours.get(colour) ?? 0) + 1);
    }
    return colours;
  };
  // At one second the shader's time is past 0.5, so `step` gives 1 and the water is green. Water
  // and map are compared by their exact size, which also shows that nothing covers them: by then
  // the snow has fallen only about 49 px from its start at y 100.
  const colours = await pixels("t1.0.png", 0);
  expect(colours.get("255,0,255")).toBeGreaterThan(500);
  expect(colours.get("0,255,0")).toBe(1280 * 120);
  expect(colours.get("0,0,255")).toBe(100 * 90);
  // To get from y 100 to 400 under a gravity of 98, the snow needs the root of 2 * 300 / 98, or
  // about 2.5 s. Magenta below row 400 therefore means that the particles kept moving until near
  // the end of the 3 s run.
  expect((await pixels("end.png", 400)).get("255,0,255")).toBeGreaterThan(100); // it fell for longer than a second
});

/** From one room into the next: the camera is there at once, or slides after the player. */
const ROOMS = `
var harness := get_node("/root/PlumoraHarness")
var camera: Camera2D = player.get_child(-1)
var rooms := create_tween().set_process_mode(Tween.TWEEN_PROCESS_PHYSICS)
rooms.tween_callback(func() -> void:
	player.position.x = 1500
	harness.event("second")).set_delay(0.6)
rooms.tween_callback(func() -> void:
	camera.reparent(self)
	player.position.x = 300
	harness.event("third")
	create_tween().tween_property(camera, "position:x", 300.0, 0.5)).set_delay(0.6)`;

test("a picture that is due as the player comes into another room waits for the camera", async () => {
  // The room's name is the one that `ROOMS` passes to `harness.event`. Two seconds are ample for
  // each wait, as the events come about 0.6 s apart.
  const wait = (room: string) => ({ do: "wait_until", expr: `seen('${room}')`, timeout: 2 });
  // Only the second room has a shot of its own. The scenario then waits for the third, while the
  // picture at second 1 and the one at the end come by the clock.
  const steps = [wait("second"), { do: "shot", label: "second" }, wait("third")];
  const game = await smallGame({ ...arcade, setUp: ROOMS });
  // Passing flags replaces the default, so this run has no other screen shapes, and the list of
  // shots below holds just the ones taken at three moments.
  const playtest = await play(game, [], ["--plumora-scenario=user://scenario.json"], true, { steps });
  expect(playtest.screens.map(({ shot }) => shot)).toEqual(["second", "t1.0", "end"]);
  expect(problemsIn(playtest)).toEqual([]);
});

/** A level as the partner is taught to write it, closed at its sides and as large as any screen; its last rows are given. */
function level(...rows: string[]): string {
  // Makes a row 42 wide: a lone `#` becomes solid ground, anything else gets a wall on both sides
  // and dots up to 40 in between. `....P` turns into `#....P`, 35 dots and `#`. A row of more than
  // 40 characters isn't cut and would stand out on the right.
  const closed = rows.map((row) => (row === "#" ? row.padEnd(42, "#") : `#${row.padEnd(40, ".")}#`));
  // Fills up with open rows from above to a height of 18, so callers write only the lower end.
  // More than 18 rows would make the array's length negative, which throws.
  return [...Array(18 - rows.length).fill(`#${".".repeat(40)}#`), ...closed].join("\n");
}

/**
 * The keys are file names, the names that `TOUR` goes to, and the order expected in the facts, so
 * the three have to agree. `buried` has one open row between the start and the `##` above it where
 * `whole` has two, and that is told as a start inside the ground. `pit` has no ground, so the
 * player falls. `deep` and `low` are sound as written; `TOUR` moves their chests.
 */
const TAUGHT_LEVELS = {
  whole: level("....##", ".", ".", "....P...C...E..C....==", "#", "#"),
  buried: level("....##", ".", "....P", "#", "#"),
  deep: level("....P...C..C..C..C", "#", "#", "#"),
  low: level("....P...C...C", "#", "#"),
  pit: level("....P", "."),
};

/** Goes from level to level, since one run can look at many, and moves what stands in some. */
const TOUR = `extends Node
var way := {75: "buried", 120: "deep", 165: "low", 210: "pit"}
var down := {"deep": [20, 42, 50, 86], "low": [PlumoraScale.TILE, PlumoraScale.TILE]}
func _process(_delta: float) -> void:
	var next: String = way.get(Engine.get_process_frames(), "")
	if next:
		var main := get_tree().current_scene
		main.go_to(next)
		for thing: Node in main.level.find_children("*", "Node2D", true, false):
			if next in down and thing.has_meta("object_key") and not thing.is_in_group("player"):
				thing.position.y += down[next].pop_front()
`;

test("the level that the partner is taught is sound, and each slip in one is told", async () => {
  const { files, ledger } = await taughtGame();
  const levels = Object.entries(TAUGHT_LEVELS).map(([name, rows]) => [`game/levels/${name}.txt`, rows]);
  // `TOUR` has to run beside the game's own code, so it is entered as an autoload in the first
  // place of that section. If the section were missing, `replace` would change nothing and the
  // tour would never start; the check of the visited levels below would then fail.
  const settings = `${files["project.godot"]}`.replace("[autoload]", '[autoload]\nTour="*res://game/tour.gd"');
  const own = { ...Object.fromEntries(levels), "game/tour.gd": TOUR, "project.godot": settings };
  // `own` is spread last, so that its changed `project.godot` and its levels replace those of the
  // taught game.
  const game = { name: "Taught", design: TAUGHT_DESIGN, ledger, files: { ...files, ...own } };
  // Starts early and is over at 0.9 s, before the tour leaves the first level at frame 75, or 1.25
  // s. The jump is thus made in `whole`, where nothing has been moved.
  const jump = [{ at: 0.3, action: "jump", hold: 0.6 }];
  // At 60 frames a second the tour changes level at 1.25, 2, 2.75 and 3.5 s. The default 3 s would
  // end before `pit`; with 5 s the player has another 1.5 s to fall out of it.
  const playtest = await play(game, jump, ["--plumora-start=whole", "--plumora-seconds=5"]);
  delete playtest.facts?.sound; // hardly any of it is made yet
  // Checked before the problems: if a level wasn't visited, this says so plainly, where the list
  // below would only lack an entry.
  expect(playtest.facts?.levels?.map(({ key }) => key)).toEqual(Object.keys(TAUGHT_LEVELS));
  // The entries follow the tour: `buried`, `deep`, `low`, `pit`. For `whole` there is none, which
  // is the other half of what this test shows. The 20 and 86 are the smallest and largest shift
  // that `TOUR` gives the four chests in `deep`.
  expect(problemsIn(playtest)).toEqual([
    expect.stringMatching(/^The player starts inside solid ground/),
    expect.stringMatching(/^4 placements of chest are drawn 20-86 px into the ground\.$/),
    expect.stringMatching(/^2 placements of chest are drawn 43 px into the ground\.$/),
    expect.stringMatching(/^The player fell out of the level: at the end of the run they are below its lower edge/),
  ]);
});

/**
 * Five shapes are there, but `#888888` differs from `#808080` by only 8 of 255 in each channel, so
 * nothing stands out.
 */
const GREY = `
func _ready() -> void:
	RenderingServer.set_default_clear_color(Color("#808080"))
	for n in 5:
		var shape := ColorRect.new()
		shape.color = Color("#888888")
		shape.position = Vector2(200 * n, 300)
		shape.size = Vector2(100, 200)
		add_child(shape)
`;
const BACKDROP = `
var image := Image.create(384, 900, false, Image.FORMAT_RGB8)
image.fill(Color("#8fb8d8"))
image.fill_rect(Rect2i(382, 0, 2, 900), Color("#3a4a5a"))
var painted := Sprite2D.new()
painted.texture = ImageTexture.create_from_image(image)
painted.centered = false
var backdrop := Parallax2D.new()
backdrop.name = "Sky"
backdrop.z_index = -2
backdrop.repeat_size.x = 384
backdrop.repeat_times = 9
backdrop.add_child(painted)
add_child(backdrop)`;

/** What is wrong in each, by the report's own words. */
const FAULTS: [game: Options | PlainGame, told: RegExp][][] = [
  [
    [
      {
        ...arcade,
        name: "a player outside the level",
        broken: ["player.position = start.position", "player.position = Vector2(-200, 500)"],
      },
      /^The player is 100% off the left edge of the screen/,
    ],
    [
      { ...arcade, name: "a player who falls out of it", broken: ["set_up()", "layer.clear()"] },
      /^The player fell out of the level: .* they are below/,
    ],
    [
      {
        ...arcade,
        name: "a start inside the ground",
        broken: ["player.position = start.position", "player.position = start.position + Vector2(0, 1.5 * TILE)"],
      },
      /^The player starts inside solid ground/,
    ],
    [
      { ...arcade, name: "a jump that reaches nothing", broken: ["PlumoraScale.JUMP_VELOCITY", "-300.0"] },
      /^The player's highest jump rose \d+ px, and the levels are checked for jumps of 172 px/,
    ],
    [
      {
        ...arcade,
        name: "a camera that follows past the level's edge",
        setUp: `player.get_child(-1).limit_left = -10000000`,
      },
      /^The camera can show empty space past the left edge \(no limit there\) of the level/,
    ],
    [
      { ...arcade, name: "a level smaller than the screen", setUp: "size = Vector2(900, 1152)" },
      /^The level is narrower than the screen \(900 px against 1280\)/,
    ],
    [
      { ...arcade, name: "a crate far outside", setUp: "things.get_child(0).position.x = -500" },
      /^1 thing stands outside the level: crate/,
    ],
    [
      { ...arcade, name: "a crate in the air", setUp: "things.get_child(0).position.y -= 30" },
      /^crate is drawn floating 30 px over the ground/,
    ],
    [
      { ...arcade, name: "a crate in the ground", setUp: "things.get_child(0).position.y += 30" },
      /^crate is drawn 30 px into the ground/,
    ],
    [
      { ...cave, name: "a light that is off", setUp: `${LAMP}\nlamp.enabled = false` },
      /^1 lights are in the level and none of them is on\.$/,
    ],
    [
      {
        ...cave,
        name: "no light at all in the dark",
        setUp: LAMP.replace("#70789a", "#080808").replace("scale = 20", "scale = 1"),
      },
      /^The screen is too dark to read/,
    ],
    [
      {
        ...arcade,
        name: "a picture past the export",
        broken: [
          'load("res://assets/%s.png" % key)',
          'load("res://%s/%s.png" % ["own" if key == "crate" else "assets", key])',
        ],
      },
      /^crate stands out .* its picture \(res:\/\/own\/crate\.png\) never came through the art export/,
    ],
    [
      {
        ...arcade,
        name: "a crate in front of the hero",
        setUp: `
var crate := things.get_child(0)
crate.position = player.position
things.move_child(crate, -1)`,
      },
      /^crate is drawn over the player and hides \d+% of them/,
    ],
    [
      {
        ...arcade,
        name: "a ghost",
        broken: [
          "	return drawn",
          "	drawn.material = CanvasItemMaterial.new()\n\tdrawn.material.blend_mode = 1\n\treturn drawn",
        ],
      },
      /^hero is drawn with additive blending/,
    ],
    [
      { ...arcade, name: "a backdrop whose edges don't match", setUp: BACKDROP },
      /^A dark line 2 px thick runs where the Sky backdrop layer repeats/,
    ],
    [
      {
        ...arcade,
        name: "lives that another screen pushes out",
        setUp: LIVES("get_viewport_rect().size.y * 16 / 9 - 70"),
      },
      /^Life0 is 100% off the screen at 16:10/,
    ],
  ],
  [
    [
      {
        ...village,
        name: "tiles that don't meet",
        sky: "#000000",
        broken: ["	layer.tile_set = set", "	layer.tile_set = set\n\tset.tile_size += Vector2i(2, 2)"],
      },
      /^A dark line 2 px thick runs along the tiles' edges/,
    ],
    [
      {
        ...village,
        name: "a button half outside",
        setUp: button(1200, "button.mouse_entered.connect(func() -> void: print(1))"),
      },
      /^"Start the game" is \d+% off the screen at 16:9\.$/,
    ],
    [
      {
        name: "a card whose name is off the screen",
        script: HAND.replace("in 5:", "in 1:").replace("10 if", "96 if").replace("else 96", "else 150"),
      },
      /^"Fireball" is \d+% off the screen at 16:9/,
    ],
    [
      {
        ...village,
        name: "a text that is cut off",
        setUp: button(20, 'button.clip_text = true\nbutton.set_deferred("size", Vector2(60, 31))'),
      },
      /^"Start the game" is drawn 60x\d+ but needs \d+x\d+: its text is cut off\.$/,
    ],
    [
      { ...village, name: "letters that the font lacks", setUp: button(20, 'button.text = "Play \u265e\u263a"') },
      /^"Play .*" has letters that its font lacks/,
    ],
    [
      {
        ...village,
        name: "a score without a camera, cut off at the edge",
        setUp: `
player.get_child(-1).free()
var score := Label.new()
score.text = "Score: 1200"
score.position = Vector2(1240, 10)
add_child(score)`,
      },
      /^"Score: 1200" is \d+% off the screen at 16:9/,
    ],
    [
      {
        ...village,
        name: "black bars",
        setUp: "get_window().content_scale_aspect = Window.CONTENT_SCALE_ASPECT_KEEP",
      },
      /^Black bars at 21:9/,
    ],
    [{ name: "nothing but a score", script: SCORE }, /^The screen is too dark to read/],
    [{ name: "everything in one grey", script: GREY }, /^The picture is flat/],
    [
      { ...village, name: "a picture with pink edges", things: { t: "tree", c: "lamp" } },
      /^lamp keeps a pink edge from the magenta it was drawn on/,
    ],
    [
      { ...village, name: "a picture that was never cut out", things: { t: "tree", c: "stove" } },
      /^stove is drawn as a solid rectangle/,
    ],
    [
      {
        ...village,
        name: "a hero in the colours of the grass",
        setUp: 'player.get_child(1).texture = picture("meadow")',
      },
      /^The player is hard to see against what's behind them/,
    ],
  ],
  [
    [
      { ...arcade, name: "a level far darker than its style frame", frame: "#ffffff", sky: "#30506a" },
      /^The level is drawn much darker than the game's style frame/,
    ],
  ],
];

test.each(FAULTS.map((games) => [games.map(([{ name }]) => name).join(", "), games] as const))(
  "the report names %s",
  async (_, rows) => {
    // `playAll` keeps the order of the games, so the problems at place n belong to row n.
    const found = (await playAll(rows.map(([game]) => game))).map(problemsIn);
    // A row passes if one of its problems matches and there are no more than three in all. One
    // thing that is wrong often brings others with it, as with a player who stands outside the
    // level, but a flood of texts counts as a miss. For a miss the full list is kept, to show what
    // was told instead.
    const missed = rows.flatMap(([{ name }, told], n) =>
      found[n]?.some((text) => told.test(text)) && found[n].length < 4 ? [] : [[name, found[n]]],
    );
    expect(missed).toEqual([]);
  },
);

// These two go through `play` and not `playAll`, which expects its run to finish without errors.
// Here the one problem has to be the only one, so a game that quits must not also be told for what
// its short run lacks.
test.each<[fault: string, code: string, told: RegExp]>([
  ["an error that the game reports", 'push_error("no wave left")', /no wave left/],
  ["a game that quits", "get_tree().quit()", /^The game quit by itself/],
])("the report names %s", async (_, setUp, told) => {
  expect(problemsIn(await play(await smallGame({ ...space, setUp }), JUMP, []))).toEqual([expect.stringMatching(told)]);
});

test("the same seed and input give the same game, unless something escapes the seed", async () => {
  // `from` is GDScript that is worked out again at each step, so a tree moves by a new random
  // amount every 0.1 s. `randf()` draws from the engine's global generator, which follows the
  // run's seed; a new `RandomNumberGenerator` has a state of its own.
  const roll = (from: string) => ({
    ...village,
    setUp: `
var walk := create_tween().set_loops()
walk.tween_callback(func() -> void: things.get_child(0).position += Vector2(${from}, 0)).set_delay(0.1)`,
  });
  // Gets what `opened` returns, its `run` included, and not a measured `Playtest`: replaying means
  // starting the same game again with the same inputs.
  const replay = async (options: Options) => checkReplay(await opened(await smallGame(options), JUMP), {});
  // Twelve hashes in a run of 3 s are one for each 0.25 s. The tree takes its first steps at 0.1
  // and 0.2 s, so in the case below the runs already differ at the first hash, and `from` is 0.25.
  expect(await replay(roll("randf()"))).toEqual({ replay: { same: true, hashes: 12 } });
  expect(await replay(roll("RandomNumberGenerator.new().randf()"))).toMatchObject({
    replay: { same: false, from: 0.25, parts: ["nodes"], nodes: [expect.stringMatching(/^\/root\/Main\//)] },
  });
});

/** Recordings of runs: what is right, and the same with one fault. */
const chipTune = (t: number) => square([110, 220, 440, 330, 165][Math.floor(t * 4) % 5] as number, 0.15)(t);
const leaves = noise(0.05);
/**
 * A 400 Hz call that swells and fades by itself. The envelope is above zero for half of each 3.14
 * s, and the eighth power narrows it to a short peak, the first at about 0.79 s. It rises well
 * over the leaves but smoothly, so it must be told neither as a click nor as a blast.
 */
const owl = (t: number) => 0.3 * Math.sin(2 * Math.PI * 400 * t) * Math.max(0, Math.sin(t * 2)) ** 8;
const forest = (t: number) => leaves() + owl(t);
/**
 * Both tones are at zero together at 2.9 s, after 638 and 957 whole turns, so a loop cut there
 * would make no jump. The gap case therefore shifts the time by 0.001 s, which puts the wave at
 * about 0.37 where it stops, and again where it starts.
 */
const organ = (t: number) => 0.2 * (Math.sin(2 * Math.PI * 220 * t) + Math.sin(2 * Math.PI * 330 * t));

// Each wave maps seconds to a level. The click is a step of 0.3 that starts at 4 s and stays. The
// blast is shaped by half a sine turn, zero at 5 and at 5.5 s, so only its loudness is told and no
// click. The chip tune jumps with every edge of its square wave, which must not be taken for
// clicks.
test.each<[string, (t: number) => number, string[]]>([
  ["a chip tune", chipTune, []],
  ["a quiet forest", forest, []],
  [
    "a click",
    (t) => organ(t) + (t > 4 ? 0.3 : 0),
    ["1 click in the sound, at 4s: a sound starting or stopping without a fade."],
  ],
  [
    "a loop with a gap",
    (t) => (t % 3 > 2.9 ? 0 : organ((t % 3) + 0.001)),
    [expect.stringMatching(/clicks? in the sound, at 2\.9s/)],
  ],
  [
    "a blast",
    (t) => forest(t) + (t > 5 && t < 5.5 ? 0.8 * Math.sin(3000 * t) * Math.sin(2 * Math.PI * (t - 5)) : 0),
    [expect.stringMatching(/^A sound jumps \d+(\.\d)? LU over the rest of the mix at 5\./)],
  ],
])("a recording of %s", (_, wave, told) => {
  const heard = listen(sound(10, wave));
  // A record with no screens and no facts, just the sound, so that whatever is told as a problem
  // comes from the recording. The length matches the 10 s of sound made above.
  const findings = playtestFindings({ finished: true, seconds: 10, errors: [], screens: [], heard });
  expect(findings.filter(({ kind }) => kind === "problem").map(({ text }) => text)).toEqual(told);
});
