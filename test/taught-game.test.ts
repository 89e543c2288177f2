/**
 * The code that the AI partner is taught, put together as the skills say and played in the real engine. The folder beside
 * this file has only what every game writes for itself.
 */
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { parseRunOutput } from "../src/main/godot/markers.ts";
import { Style } from "../src/shared/design/records/style.ts";
import { designGuide, getGuide, SKILLS } from "../src/shared/guide/guide.ts";
import { GUIDE_TOPICS } from "../src/shared/guide/names.ts";
import { isRecord } from "../src/shared/record.ts";
import { scaleOf } from "../src/shared/scale/resolve.ts";
import { RIG_TOOLS, TOOL_CATALOG } from "../src/shared/tools/catalog.ts";
import { servedTools } from "../src/shared/tools/served.ts";
import { type Project, scene } from "./engine/project.ts";
import { compile, runGame } from "./engine/run.ts";
import { GARDEN, GARDEN_DESIGN, GARDEN_SCENARIO, TAUGHT_DESIGN, TAUGHT_SCENARIO } from "./taught-files.ts";
import { taughtGame } from "./taught-project.ts";

/** Plays a scenario in which nothing may fail. */
async function played(game: Project, scenario: { steps: readonly object[]; start?: object }, args: string[] = []) {
  // What stands after `--` goes to the game and not to the engine. The scenario travels as a file,
  // so the path in the flag and the key in `files` must be the same. With `--fixed-fps 60` a frame
  // is a sixtieth of a second of game time on a slow machine too, which keeps the waits and holds
  // of a scenario exact.
  const flags = ["--plumora-seconds=60", "--plumora-scenario=/userfs/scenario.json"];
  const { lines, errors } = await runGame(game, {
    args: [...args, "--fixed-fps", "60", "--", ...flags],
    files: { "/userfs/scenario.json": Buffer.from(JSON.stringify(scenario)) },
  });
  expect(errors.filter((line) => /^ERROR: (?!Pages in use)/.test(line))).toEqual([]); // that one is the engine's goodbye
  const { expects, timeouts, result, facts } = parseRunOutput(lines.join("\n"));
  const { length } = scenario.steps;
  // Compared as one object, so that a failure shows at once what went wrong and how far the game
  // got. The count matters by itself: a game that quits after step 4 of 9 has no failed
  // expectation, but its result isn't 9 of 9.
  expect({ failed: expects.filter(({ ok }) => !ok), timeouts, result }).toEqual({
    failed: [],
    timeouts: [],
    result: { steps: length, of: length },
  });
  return facts;
}

test("a game made of what the partner is taught runs, is played and is won", async () => {
  const { files: game } = await taughtGame();
  // Compiled first, so that a mistake in a taught script shows as the engine's message and not as
  // a scenario that stalls. Joined to one string, the messages appear in full in the difference.
  expect((await compile(game)).errors.join("\n")).toBe("");

  // The state begins with five coins, yet the scenario ends by expecting two: what is there before
  // the title is left must not be carried into the game that is played.
  const facts = await played(game, { ...TAUGHT_SCENARIO, start: { state: { coins: 5 } } }, ["--headless"]);
  expect(facts?.levels).toMatchObject([{ key: "cave" }]);
  // `cave_music` has a file and `jump` has none. `toMatchObject` compares the length of arrays, so
  // a second silent sound would fail this as well.
  expect(facts?.sound).toMatchObject({ played: { cave_music: {} }, silent: [{ key: "jump" }] });
});

test("seen from above, the floor lies under everybody, and who stands lower covers who stands higher", async () => {
  const { files } = await taughtGame(GARDEN_DESIGN);
  const { "game/level.gd": level, "game/main.gd": main, ...game } = files;
  // A few constants are filled in the way a game of one's own would do it. `replace` returns the
  // text unchanged when it finds nothing, so the searched words must stay spelled as the taught
  // scripts have them, or the level runs without its floor, backdrop or trees.
  const ours = {
    "game/level.gd": `${level}`
      .replace('FLOOR := ""', 'FLOOR := "grass"')
      .replace("BACKDROP: Array[String] = []", 'BACKDROP: Array[String] = ["lawn"]')
      .replace(/OBJECTS := .*/, 'OBJECTS := {"T": "tree"}'),
    "game/main.gd": `${main}`.replace("game/player.gd", "game/topdown_player.gd"),
    "game/levels/garden.txt": GARDEN,
  };
  // Runs without `--headless`, because the scenario compares colours of the floor, and these exist
  // only if the engine really draws.
  await played({ ...game, ...ours }, GARDEN_SCENARIO);
});

/** Strikes upward once it stands there, and tells how far to the side those are whom it hits. */
const FIGHTER = `
	var strike := Strike.create(sprite, Rect2(0, -20, 130, 40), 1 << 3)
	var struck := []
	strike.hit.connect(func(bat: Node2D) -> void: struck.append(roundi(bat.position.x - position.x)))
	strike.rotation = -PI / 2
	add_child(strike)
	strike.start.call_deferred("bite_up")
	var harness := get_node("/root/PlumoraHarness")
	harness.probe("struck", func() -> Array: return struck)
	harness.probe("shows", func() -> String: return sprite.animation)
	var guard := AnimatedSprite2D.new()
	guard.sprite_frames = SpriteFrames.new()
	for name: String in ["idle_up", "hurt_down", "hurt_up"]:
		guard.sprite_frames.add_animation(name)
		guard.sprite_frames.add_frame(name, PlaceholderTexture2D.new())
	guard.play("idle_up")
	add_child(guard)
	Art.play(guard, "hurt")
	harness.probe("guard_shows", func() -> String: return guard.animation)
`;

/**
 * Stands in for the plank's script. The layer is the one that the fighter's strike looks for, `1
 * << 3` in both; without the match no bat could be hit.
 */
const BAT = `extends CharacterBody2D

func _ready() -> void:
	collision_layer = 1 << 3
	var shape := CollisionShape2D.new()
	shape.shape = CircleShape2D.new()
	add_child(shape)
`;

test("seen from above, an attack shows and lands ahead, however many sides it is drawn from and whether or not one is named", async () => {
  // The rat is the one object in the side-view design that has animations: an idle and a bite,
  // each drawn from a single side. The garden's hero borrows them, so a strike that asks for
  // `bite_up` has to make do with `bite`.
  const hero = TAUGHT_DESIGN.board.find(({ key }) => key === "cave_rat");
  const board = GARDEN_DESIGN.board.map((object) =>
    object.key === "hero" && hero ? { ...object, image: hero.image, animations: hero.animations } : object,
  );
  const { files } = await taughtGame({ ...GARDEN_DESIGN, board });
  const { "game/level.gd": level, "game/main.gd": main, "game/topdown_player.gd": player, ...game } = files;
  // The fighter's lines go in right after the player adds its sprite, as they use `sprite`;
  // `slice(1)` drops the line break that opens the text. The bats stand in columns 3 to 5, two
  // rows above the hero in column 4. The strike, turned to point up, is 130 px long but reaches
  // only 20 px to either side, so the outer bats, a cell of 43 px away, must stay unhurt.
  const ours = {
    "game/level.gd": `${level}`.replace(/OBJECTS := .*/, 'OBJECTS := {"B": "plank"}'),
    "game/main.gd": `${main}`.replace("game/player.gd", "game/topdown_player.gd"),
    "game/topdown_player.gd": `${player}`.replace("\tadd_child(sprite)\n", (line) => line + FIGHTER.slice(1)),
    "game/things/plank.gd": BAT,
    "game/levels/garden.txt": GARDEN.replace("#.......T..........#", "#..BBB.............#").replaceAll("T", "."),
  };
  // The bite has five frames at ten a second and doesn't loop, so it still shows after 0.1 s and
  // is over 0.6 s later. `struck == [0]` then says that one bat was hit, once, and that it stood
  // straight ahead. The guard, which was idling upward, must pick `hurt_up` although `hurt_down`
  // was added first.
  const steps = [
    { do: "wait", seconds: 0.1 },
    { do: "expect", expr: "shows == 'bite' and guard_shows == 'hurt_up'" },
    { do: "wait", seconds: 0.6 },
    { do: "expect", expr: "shows == 'idle' and struck == [0]" },
  ];
  await played({ ...game, ...ours }, { start: { level: "garden" }, steps }, ["--headless"]);
});

/**
 * Takes the place of the tree's script, so that every `T` on the isle runs it. It reports what the
 * level made of the map: the hero's cell, row 2 with the last letter of row 4, and the height of
 * the hero's head.
 */
const ISLANDER = `extends Node2D
func _ready() -> void:
	var main := get_node("/root/Main")
	var cell := func() -> Vector2i: return main.level.cell_at(main.player.position)
	get_node("/root/PlumoraHarness").probe("cell", cell)
	get_node("/root/PlumoraHarness").probe("path", func() -> String: return main.level.rows[2] + main.level.rows[4].right(1))
	get_node("/root/PlumoraHarness").probe("hero_top", func() -> float: return main.player.position.y - PlumoraScale.PLAYER_SIZE.y)
`;

/**
 * The line break at the start counts as no row: `P` is in column 3 of row 2. One tree stands
 * between two `g`, the other in the corner of the wall.
 */
const ISLE = `
############
#..........#
#..P..gTg..#
#..........#
###########T`;

test("isometric: a cell that is pointed at is found on the turned floor, and its edge can't be crossed", async () => {
  const { files } = await taughtGame({ ...GARDEN_DESIGN, style: { ...GARDEN_DESIGN.style, camera: "isometric" } });
  // `g` becomes a floor of planks. The letter `T` says nothing of the ground beneath it, which the
  // level has to take from the neighbours: between two `g` it reads `g`, and in the corner it
  // reads `.`, hence the path `#.....ggg..#.` below.
  const ours = {
    "game/level.gd": `${files["game/level.gd"]}`
      .replace("ISOMETRIC := false", "ISOMETRIC := true")
      .replace("FLOORS := {}", 'FLOORS := {"g": "plank"}')
      .replace(/OBJECTS := .*/, 'OBJECTS := {"T": "tree"}'),
    "game/main.gd": `${files["game/main.gd"]}`.replace("game/player.gd", "game/topdown_player.gd"),
    "game/things/tree.gd": ISLANDER,
    "game/levels/isle.txt": ISLE,
  };
  // On the turned floor, up on the screen takes from the column and the row alike. From (3, 2) the
  // hero meets the wall above row 1, slides along it and ends in the corner cell (1, 1).
  const steps = [
    { do: "wait", seconds: 0.1 },
    { do: "expect", expr: "cell == Vector2i(3, 2) and path == '#.....ggg..#.'" }, // no hole under one tree, no path under the other
    { do: "press", action: "move_up", hold: 2 }, // to the upper corner, along its side
    { do: "wait", seconds: 2 },
    { do: "expect", expr: "cell == Vector2i(1, 1) and hero_top > 0" }, // the camera goes no higher than 0
  ];
  await played({ ...files, ...ours }, { start: { level: "isle" }, steps }, ["--headless"]);
});

/** Whom the hero fights. Up strikes, down gets him a blow from the right, and Home begins a talk. */
const RIVAL = `extends CharacterBody2D

@onready var hero: CharacterBody2D = get_tree().get_first_node_in_group("player")
@onready var harness := get_node("/root/PlumoraHarness")

func _ready() -> void:
	var touched := []
	var struck := []
	collision_layer = 1 << 3
	for body: CollisionObject2D in [self, Area2D.new()]:
		var shape := CollisionShape2D.new()
		shape.shape = CircleShape2D.new()
		shape.shape.radius = PlumoraScale.TILE * 2
		body.add_child(shape)
		if body is Area2D:
			body.collision_mask = 1 << 2
			body.body_entered.connect(touched.append)
			add_child(body)
	hero.strike = Strike.create(hero.sprite, Rect2(0, -20, 3 * PlumoraScale.TILE, 20), 1 << 3)
	hero.strike.hit.connect(func(who: Node2D) -> void:
		struck.append(who)
		Strike.freeze([hero, who]))
	hero.add_child(hero.strike)
	harness.probe("struck", struck.size)
	harness.probe("touched", touched.size)
	harness.probe("hero.x", func() -> float: return hero.position.x / PlumoraScale.TILE)
	harness.probe("faces", func() -> float: return signf(hero.sprite.global_transform.x.x))
	harness.probe("tall", func() -> float: return hero.sprite.global_transform.y.length() / hero.sprite.scale.y)
	harness.probe("title", get_node("/root/Main/Title").is_visible) # outlives this one

func _physics_process(_delta: float) -> void:
	if Input.is_action_just_pressed("move_up"):
		hero.strike.start()
	if Input.is_action_just_pressed("move_down"):
		hero.push(Vector2(-6 * PlumoraScale.TILE, 0))
	if Input.is_action_just_pressed("ui_home"):
		Dialogue.start("mira")
	if Input.is_action_just_pressed("ui_end"):
		get_tree().current_scene.level.add_child(Menu.new("You won", {}))
`;

/**
 * The rival in column 12 starts within reach of the hero in column 10, as its circle is two cells
 * in radius. The chest in column 19 is far enough away to leave room for the fight and the jump
 * before the talk begins.
 */
const RING = `
........................
........................
........................
..........P.E......C....
########################`;

test("two things at once: a blow and the steering, a landing and the facing, a talk and the way out", async () => {
  const { files } = await taughtGame();
  const level = `${files["game/level.gd"]}`.replace(/OBJECTS := .*/, 'OBJECTS := {"E": "plank", "C": "chest"}');
  const ours = { "game/level.gd": level, "game/things/plank.gd": RIVAL, "game/levels/ring.txt": RING };
  // A press doesn't hold up the scenario: the next step begins while the key is still down, which
  // is how two things come to happen at once.
  const press = (action: string, hold = 0.1) => ({ do: "press", action, hold });
  const wait = (seconds: number) => ({ do: "wait", seconds });
  const expects = (expr: string) => ({ do: "expect", expr });
  // Each row sets two things against each other and then looks. The strike must land though the
  // hero turns left during it, the blow must throw him left though right is held, and a turn at
  // the landing must leave him facing left at his full height. `hero_x` reads the probe `hero.x`,
  // whose dot becomes an underscore in an expression, and counts in cells.
  const steps = [
    ...[wait(0.5), expects("touched == 1")],
    ...[press("move_up"), press("move_left"), wait(0.6), expects("struck == 1 and touched == 1")],
    ...[press("move_right", 1), press("move_down"), wait(0.15), expects("hero_x < 9.6"), wait(1)],
    ...[press("jump"), wait(0.55), press("move_left", 0.05), wait(0.5), expects("faces == -1 and tall == 1")],
    ...[press("move_right", 2), { do: "wait_until", expr: "seen('talk_started')", timeout: 3 }, wait(0.3)],
    // One key for most players: it closes the talk, and makes nobody jump.
    ...[1, 2].flatMap(() => [press("ui_accept"), press("jump"), wait(0.1), expects("not rises"), wait(0.2)]),
    expects("seen('talk_ended') and not stands_still"),
    ...[press("ui_home"), wait(0.2), press("pause"), wait(0.2), press("ui_down"), wait(0.2), press("ui_accept")],
    ...[wait(0.2), expects("title and not stands_still"), press("ui_accept"), wait(0.5), expects("not title")],
    ...[press("ui_end"), wait(0.2), press("pause"), wait(0.2), expects("not stands_still")], // an ending can't be paused
  ];
  await played({ ...files, ...ours }, { start: { level: "ring" }, steps }, ["--headless"]);
});

/** A dog that goes through a passage as high as itself, and falls down a shaft behind it. */
const DIVER = `extends Node

var main: Node

func _ready() -> void:
	await get_tree().process_frame
	main = get_tree().current_scene
	main.go_to("shaft")
	await get_tree().create_timer(0.5).timeout
	var camera: Camera2D = main.get_node("Camera")
	var before := camera.get_screen_center_position().y
	Input.action_press("jump")
	await seen(0.9)
	print("a jump moves the picture by ", roundi(camera.get_screen_center_position().y - before))
	Input.action_release("jump")
	await get_tree().physics_frame
	Input.action_press("jump")
	await seen(0.35)
	main.player.velocity.y = PlumoraScale.JUMP_VELOCITY
	print("a double jump is seen: ", await seen(1.0))
	Input.action_press("move_right")
	print("a fall is seen: ", await seen(5.0), ", to row ", roundi(main.player.position.y / PlumoraScale.TILE))
	get_tree().quit()

## Whether the player was on the screen all the time.
func seen(seconds: float) -> bool:
	var always := true
	for i in int(seconds * 60):
		await get_tree().physics_frame
		var at: Vector2 = get_viewport().get_canvas_transform() * main.player.position
		always = always and at.y > PlumoraScale.PLAYER_SIZE.y and at.y < get_viewport().get_visible_rect().size.y * 0.95
	return always
`;

/**
 * Row 15 is a passage one cell high under the wall of row 14, and leads to a shaft in columns 13
 * to 16. Above the last row lie 14 + 2 + 40 + 3 = 59 rows, so whoever stands on it has his feet at
 * row 59.
 */
const SHAFT = [
  ...Array(14).fill("#.....................#"),
  "#........##############",
  "#..P..................#",
  ...Array(40).fill("#############....######"),
  ...Array(3).fill("#.....................#"),
  "#############....######",
];

/** What a script prints that runs beside the taught game. */
async function toldBeside({ files, script }: { files: Project; script: string }): Promise<string[]> {
  const { "project.godot": settings, ...game } = files as Record<string, string>;
  // A line in `project.godot` belongs to the nearest heading above it, so this makes the script an
  // autoload only as long as `[autoload]` comes right before `[display]`. As an autoload it sits
  // beside the main scene and can steer it from outside.
  const ours = {
    "project.godot": `${settings}`.replace("[display]", 'Beside="*res://beside.gd"\n\n[display]'),
    "beside.gd": script,
  };
  // The scripts end the game themselves with `quit`. The limit is for one that waits for something
  // that never comes.
  const { lines } = await runGame({ ...game, ...ours }, { args: ["--headless", "--fixed-fps", "60"], limitMs: 60_000 });
  // Keeps what follows the line that starts with "Build". If there is none, `findIndex` gives -1
  // and the slice starts at 0, so all the output is shown and the comparison reveals what happened
  // instead.
  return lines.slice(lines.findIndex((line) => line.startsWith("Build")) + 1).filter((line) => line !== "");
}

test("the picture keeps still in a plain jump, and follows a longer way; a dog goes where there is room for one", async () => {
  // At 0.8 of a cell the hero fits through the passage of one cell. A jump of four cells in a
  // close view is a hard case for a picture that has to keep still.
  const board = TAUGHT_DESIGN.board.map((object) => (object.key === "hero" ? { ...object, cells: 0.8 } : object));
  const scale = { view: "close", player: { w: 2 }, movement: { jumpHeight: 4 } };
  const { files } = await taughtGame({ ...TAUGHT_DESIGN, board, style: Style.parse({ camera: "side", scale }) });
  expect(await toldBeside({ files: { ...files, "game/levels/shaft.txt": SHAFT.join("\n") }, script: DIVER })).toEqual([
    "a jump moves the picture by 0",
    "a double jump is seen: true",
    "a fall is seen: true, to row 59",
  ]);
});

/** Flies up to the ceiling, and over a house that stands lower. */
const FLIER = `extends Node

func _ready() -> void:
	await get_tree().process_frame
	var main := get_tree().current_scene
	main.go_to("sky")
	Input.action_press("move_up")
	await get_tree().create_timer(2).timeout
	print("under the ceiling: ", absf(main.player.position.y - PlumoraScale.PLAYER_SIZE.y - PlumoraScale.TILE) < 1)
	print("sorted by height: ", main.level.things.y_sort_enabled)
	get_tree().quit()
`;

test("who moves freely, seen from the side, is stopped with the whole body and flies before everything", async () => {
  const style = Style.parse({ camera: "side", scale: { movement: { mode: "free" } } });
  const { files } = await taughtGame({ ...TAUGHT_DESIGN, style });
  // The free movement is taught in the script for games seen from above, and here it is used from
  // the side. The ceiling is row 0, so a body stopped with its whole height has its head one tile
  // below the top, which the flier checks to within a pixel.
  const ours = {
    "game/main.gd": `${files["game/main.gd"]}`.replace("game/player.gd", "game/topdown_player.gd"),
    "game/levels/sky.txt": ["######", ...Array(6).fill("#....#"), "#.P..#", "######"].join("\n"),
  };
  expect(await toldBeside({ files: { ...files, ...ours }, script: FLIER })).toEqual([
    "under the ceiling: true",
    "sorted by height: false",
  ]);
});

/**
 * Prints one line for each thing it tries, in the order expected below. Nine footsteps start after
 * the rain, and `rain.playing` tells whether one of them took over its player. None of the four
 * moves loops, so `Art.is_action` must know an action by more than that.
 */
const TELLER = `extends Node

func _ready() -> void:
	await get_tree().process_frame
	Dialogue.line_shown.connect(func(_who: String, text: String) -> void: print(text))
	Dialogue.start("stranger")
	Dialogue.next()
	Dialogue.next()
	await Dialogue.ended

	for key: String in ["rain", "step"]:
		Audio.sounds[key] = Audio.sounds.cave_music.merged({"loop": key == "rain"}, true)
	var rain := Audio.play("rain")
	for i in 9:
		Audio.play("step")
	print("it rains: ", rain.playing)
	rain.stop()
	print("it rains again: ", Audio.play("rain") == rain)

	var moves := SpriteFrames.new()
	for move: String in ["jump", "jump_attack", "run_down", "wall_slide"]:
		moves.add_animation(move)
		moves.set_animation_loop(move, false)
	var actions := Array(moves.get_animation_names()).filter(func(move: String) -> bool: return Art.is_action(moves, move))
	print("played to its end: ", actions)

	var main := get_tree().current_scene
	print("ways in: ", main.go_to("cellar"), " ", main.go_to("nowhere"), " ", main.player.position.x < 2 * PlumoraScale.TILE)
	get_tree().quit()
`;

/**
 * `start` jumps to `first` while `met` is 0, and the jump after "Who are you?" skips "Never
 * said.". `round` only leads to itself and has nothing to say: the talk must notice this and end,
 * or the teller would wait forever.
 */
const STRANGER = {
  start: [
    { if: "met == 0", go: "first" },
    { who: "mira", say: "You again." },
  ],
  first: [
    { who: "mira", say: "Who are you?", go: "name" },
    { who: "mira", say: "Never said." },
  ],
  name: [{ who: "mira", say: "I'm Mira.", go: "round" }],
  round: [{ go: "round" }],
};

test("talks jump and end, rain goes on under footsteps, and a level is entered by whatever way there is", async () => {
  const { files } = await taughtGame();
  // Neither level has a `P`. The cellar has the numbered ways 1 and 2, in columns 1 and 4; the
  // other has no way in at all.
  const ours = {
    "game/dialogue/stranger.json": JSON.stringify(STRANGER),
    "game/levels/cellar.txt": "......\n.1..2.\n######",
    "game/levels/nowhere.txt": "......\n######",
  };
  // The last line says that the cellar was entered and the other level refused, and that the hero
  // is still left of column 2, at way 1 of the cellar. The refused level hasn't moved him.
  expect(await toldBeside({ files: { ...files, ...ours }, script: TELLER })).toEqual([
    "Who are you?",
    "I'm Mira.",
    "it rains: true",
    "it rains again: true",
    'played to its end: ["jump_attack"]',
    "ways in: true false true",
  ]);
});

/** Shows a text in the engine's own font, in the menus' as an older game sets it, and in the taught look. Tells what each lacks. */
const READER = `extends Node2D

func _ready() -> void:
	var text: String = ProjectSettings.get_setting("application/config/name")
	var rows := VBoxContainer.new()
	add_child(rows)
	for look: String in ["", "older", "taught"]:
		var label := Label.new()
		label.theme = Look.theme() if look == "taught" else Theme.new() if look else null
		if look == "older":
			label.theme.default_font = load(Art.read("res://data/theme.json").ui.body.file)
		label.text = text
		rows.add_child(label)
		var font := label.get_theme_font("font")
		print("lacks ", Array(text.split("")).filter(func(letter: String) -> bool: return not font.has_char(letter.unicode_at(0))))
		print("line ", font.get_height(100))
	var talk := RichTextLabel.new()
	talk.theme = Look.theme()
	rows.add_child(talk)
	print("talks have the menus' colour: ", talk.get_theme_color("default_color") == rows.get_child(2).get_theme_color("font_color"))
	rows.scale = Vector2.ONE * 2
	await RenderingServer.frame_post_draw
	get_viewport().get_texture().get_image().save_png("user://letters.png")
	get_tree().quit()
`;

// The first two fonts are tried with several scripts and signs in one text, the last two with a
// single kind each.
test.each([
  ["dosis", "火の道 불의 길 这条路 Огонь Φωτιά ♥ ★ →"],
  ["inter", "火の道 불의 길 这条路 Огонь Φωτιά ♥ ★ →"],
  ["cinzel", "Огонь"],
  ["tiny5", "♥ ★ →"],
] as const)("texts in any language can be read, with signs among them: %s, %s", async (body, title) => {
  const { files } = await taughtGame({ ...TAUGHT_DESIGN, title, style: { ...TAUGHT_DESIGN.style, ui: { body } } });
  // The text travels as the project's name, which the reader takes from the settings. Its own
  // scene is started in place of the game's.
  const game = {
    ...files,
    "project.godot": `${files["project.godot"]}`.replace("[application]", `[application]\n\nconfig/name="${title}"`),
    "reader.gd": READER,
    "reader.tscn": scene("reader.gd"),
  };
  // Needs a real picture to save, so it runs without `--headless`; the dummy driver does away with
  // the need for a sound device.
  const { lines, saved } = await runGame(game, { scene: "res://reader.tscn", args: ["--audio-driver", "Dummy"] });
  // One line for each of the three looks, and none may lack a letter.
  expect(lines.filter((line) => line.startsWith("lacks"))).toEqual(Array(3).fill("lacks []"));
  const heights = lines.flatMap((line) => (line.startsWith("line ") ? Number(line.slice(5)) : []));
  expect(Math.max(...heights), "px a line at 100, and no gaps because of the signs").toBeLessThan(150);
  expect(lines).toContain("talks have the menus' colour: true");
  // `writeFile` makes no folders, and the path starts from the working directory.
  if (saved["letters.png"]) await writeFile(`test/.artifacts/letters-${body}.png`, saved["letters.png"]); // to look at
});

/** Runs to the right, and says where on the screen the hero's left edge is in each of twelve frames. */
const RUNNER = `extends Node

func _ready() -> void:
	await get_tree().process_frame
	RenderingServer.render_loop_enabled = false
	get_tree().current_scene.go_to("field")
	Input.action_press("move_right")
	await get_tree().create_timer(2.5).timeout
	RenderingServer.render_loop_enabled = true
	var places := []
	for i in 12:
		await RenderingServer.frame_post_draw
		var screen := get_viewport().get_texture().get_image()
		var chest: Vector2 = get_viewport().get_canvas_transform() * (get_tree().current_scene.player.position - Vector2(0, 20))
		places.append(range(screen.get_width()).find_custom(func(x: int) -> bool: return screen.get_pixel(x, int(chest.y)) == Color.RED))
	print("places ", places)
	get_tree().quit()
`;

// Once with smooth movement at 144 frames a second, once with positions snapped to whole pixels at
// 60. A camera and a hero that are rounded or moved at different moments would show as a jitter
// between frames.
test.each([
  { preset: "cartoon", fps: 144, drawn: "" },
  { preset: "pixel-16", fps: 60, drawn: "2d/snap/snap_2d_transforms_to_pixel=true\n" },
])(
  "the hero stands still on the screen while he runs: $preset, $fps frames a second",
  async ({ preset, fps, drawn }) => {
    // Only the hero gets a picture from the garden's design, the red one that the runner searches
    // for.
    const board = TAUGHT_DESIGN.board.map((object) => {
      const hero = GARDEN_DESIGN.board.find(({ key }) => key === object.key && key === "hero");
      return hero ? { ...object, image: hero.image } : object;
    });
    const style = Style.parse({ camera: "side", preset });
    const { files } = await taughtGame({ ...TAUGHT_DESIGN, board, style });
    const { viewport } = scaleOf({ style });
    // 60 columns without walls at the sides and with the hero in column 2, so that nothing stops
    // him during 2.5 seconds of running and the twelve frames after it.
    const field = [...Array(40).fill(".".repeat(60)), `..P${".".repeat(57)}`, "#".repeat(60)];
    // The viewport's size comes from the preset's scale, as the settings are otherwise those of a
    // screen of 1280 by 720.
    const settings = `${files["project.godot"]}`
      .replace("[display]", 'Runner="*res://runner.gd"\n\n[display]')
      .replace("width=1280", `width=${viewport.width}`)
      .replace("height=720", `height=${viewport.height}`);
    const ours = {
      "project.godot": `${settings}\n[rendering]\n\n${drawn}`,
      "runner.gd": RUNNER,
      "game/levels/field.txt": field.join("\n"),
    };
    const args = ["--audio-driver", "Dummy", "--fixed-fps", `${fps}`];
    const { lines } = await runGame({ ...files, ...ours }, { args, limitMs: 60_000 });
    // What follows "places " is a list that JSON can read. Without such a line the list is empty,
    // which can't equal twelve entries, so a run that broke off fails as well.
    const places: number[] = JSON.parse(lines.find((line) => line.startsWith("places"))?.slice(7) ?? "[]");
    expect(places).toEqual(Array(12).fill(places[0]));
    // The runner reports -1 where it finds no red. Twelve times -1 would pass as standing still,
    // so the place must also be a real one.
    expect(places[0]).toBeGreaterThan(0);
  },
);

/** A schema's field names and choices. */
function toolNames(value: unknown): string[] {
  // Strings count only inside lists, where a schema keeps its choices and required fields; a
  // description is a plain value and adds nothing. `{ mode: { enum: ["free"] } }` gives `mode`,
  // `enum` and `free`.
  if (Array.isArray(value)) return value.flatMap((one) => (typeof one === "string" ? [one] : toolNames(one)));
  return isRecord(value) ? Object.entries(value).flatMap(([name, below]) => [name, ...toolNames(below)]) : [];
}

/**
 * Collects the names of all classes with their methods, properties, signals and constants, and
 * prints each argument that isn't among them. `true` leaves out what a class inherits, which loses
 * nothing, since the parent is in the list too.
 */
const ASK_ENGINE = `extends Node

func _ready() -> void:
	var known := {}
	for type in ClassDB.get_class_list():
		known[type] = true
		for members: Array in [
			ClassDB.class_get_method_list(type, true),
			ClassDB.class_get_property_list(type, true),
			ClassDB.class_get_signal_list(type, true),
		]:
			for member: Dictionary in members:
				known[member.name] = true
		for constant in ClassDB.class_get_integer_constant_list(type, true):
			known[constant] = true
	for key in OS.get_cmdline_user_args():
		if not key in known:
			print("unknown ", key)
	get_tree().quit()
`;

/** The sentences in which the tools answer, as they are written in the source. */
async function answers(): Promise<string[]> {
  const rooms = ["handlers", "mcp", "partner", "godot/builds"].map((room) =>
    join(import.meta.dirname, "..", "src", "main", room),
  );
  const files = await Promise.all(rooms.map((room) => readdir(room, { recursive: true, withFileTypes: true })));
  const sources = files.flat().filter(({ name }) => name.endsWith(".ts") && !name.endsWith(".test.ts"));
  const texts = await Promise.all(sources.map(({ parentPath, name }) => readFile(join(parentPath, name), "utf8")));
  // Tools that are offered nowhere. The texts shouldn't send the partner to them, so their names
  // aren't added to the known ones.
  const hidden = TOOL_CATALOG.filter(({ surfaces }) => surfaces.length === 0);
  const quoted = texts.flatMap((text) => {
    const own = hidden.filter(({ name }) => text.includes(`async ${name}(`)); // these may name each other
    // Takes a hidden tool's name out of the source that defines it, and only there. In any other
    // file the name stays and is found as unknown.
    const told = own.reduce((left, { name }) => left.replaceAll(name, ""), text);
    // Strings in double quotes end on their line, while templates may run over several.
    return told.match(/"(?:[^"\\\n]|\\.)*"|`(?:[^`\\]|\\.)*`/g) ?? [];
  });
  // A text with a space is taken for a sentence, one without for a key or a path. Insertions and
  // written-out `\n` become spaces, or else `done\nRun` would leave the false word `nRun`. An
  // insertion that was cut off by a template within it is dropped to the end of the text.
  return quoted.filter((text) => text.includes(" ")).map((text) => text.replace(/\$\{[^}]*(?:\}|$)|\\n/g, " "));
}

/** Names that the texts make up as examples, and a few that no list of the engine's has. */
const MADE_UP = `OpenAI ElevenLabs OpenRouter snake_case door_creak rat_bite ui_click ui_move _on_hit PLUMORA_LOG walk_side
  walk_up walk_down frame_height player_hp enemy_died run_seed room_index linear_to_db health_changed canvas_item attack_damage
  attack_cooldown img_ab12cd has_claw`;

test("what the partner's texts name exists: tools and their fields, files of the game, the engine's classes and members", async () => {
  const tools = servedTools({ chat: true });
  const { files: game } = await taughtGame();
  const known = new Set([...tools.flatMap(({ name, inputSchema }) => [name, ...toolNames(inputSchema)])]);
  // Whatever the taught game itself spells out counts as existing, its own functions and variables
  // included.
  for (const [word] of Object.values(game).join("\n").matchAll(/\w+/g)) known.add(word);

  const texts = [designGuide(), ...GUIDE_TOPICS.map(getGuide), ...SKILLS.map(({ body }) => body)];
  for (const name of [...RIG_TOOLS, "read_more"]) known.add(name); // told of where there are rigs and long answers
  // Indented lines are code and are left out. The sentences around them are what can name
  // something that isn't there.
  const told = [...texts, ...tools.map(({ description }) => description), ...(await answers())]
    .join("\n")
    .replace(/^ {4}.*$/gm, "");
  // Finds `move_left`, `_on_hit` and `AnimatedSprite2D`, but not `Label`, which looks like any
  // word at the start of a sentence.
  const written = new Set(told.match(/(?<!\w)_?(?:[A-Za-z]\w*_\w+|[A-Z]?[a-z]+\w*[A-Z]\w*)/g)); // like_this or likeThis
  // The engine is asked only about names that neither the tools nor the game explain. They go
  // after `--`, so that it doesn't take them for options of its own.
  const { lines } = await runGame(
    { "main.gd": ASK_ENGINE, "main.tscn": scene("main.gd", "Node") },
    { scene: "res://main.tscn", args: ["--headless", "--", ...[...written].filter((name) => !known.has(name))] },
  );
  const unknown = lines.flatMap((line) => /^unknown (.*)/.exec(line)?.[1] ?? []);
  // A new example name in a text fails here until it is added to the made-up ones.
  expect(unknown.filter((name) => !MADE_UP.split(/\s+/).includes(name))).toEqual([]);

  const paths = new Set(told.match(/(?<=res:\/\/)[\w./-]+(?![\w./<-])/g));
  const files = Object.keys(game);
  // Compared by beginning, so that a folder such as `game/levels/` exists if any file lies in it.
  expect([...paths].filter((path) => !files.some((file) => file.startsWith(path)))).toEqual(["kit/"]); // older games
});
