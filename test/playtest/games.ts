/*
 * Builds whole Godot projects in memory, pictures included, for tests to hand to the engine. Level
 * options go through `scriptOf`, which fills one GDScript template, and then `projectOf`, which
 * parses a design, draws each picture at the sizes that `scaleOf` gives for it, and adds the
 * ledger and the project files. `severalGames` puts many such scripts into one project and makes a
 * touring script its main one, while `plainGame` skips level and pictures altogether. Sizes in the
 * pictures, in `plumora/scale.gd` and in the window settings come from the same design, so they
 * agree with each other.
 */
import sharp from "sharp";
import { Design } from "../../src/shared/design/design.ts";
import { scaleOf } from "../../src/shared/scale/resolve.ts";
import { scene } from "../engine/project.ts";

/**
 * Small games as the partner writes them, each right, and broken in one way by what `broken` changes in its script. They
 * share one way to be drawn and played; the look, the place and the rules are their own.
 */
export type SmallGame = {
  /** What it is, or the names of those that are played one after another. */
  name: string;
  /**
   * Parsed by `Design.parse`, so defaults and checks of the schema have been applied before
   * anything is measured from it.
   */
  design: Design;
  /** The project's files. Those of the studio's own are added when it is played. */
  files: Record<string, string | Uint8Array>;
  /**
   * One entry for each object on the design's board. The tiles, the heart and `own/crate.png` are
   * written as files but have no entry here, and a plain game has an empty ledger.
   */
  ledger: object[];
};

/** A drawing in a square of 64, made larger or smaller by the game. */
const DRAWINGS: Record<string, string> = {
  hero: '<path d="M20 62V34q0-8 12-8t12 8v28z" fill="#d8433a" stroke="#4a1512" stroke-width="3"/><circle cx="32" cy="15" r="12" fill="#f3c9a0" stroke="#4a1512" stroke-width="3"/>',
  crate:
    '<path d="M1 1h62v62H1z" fill="#b98a4e" stroke="#5d3f1b" stroke-width="4"/><path d="M4 4l56 56M60 4L4 60" stroke="#7d5a2c" stroke-width="6"/>',
  tree: '<path d="M27 40h10v24H27z" fill="#6b4a2b"/><circle cx="32" cy="24" r="23" fill="#3f8a45" stroke="#1f4a25" stroke-width="3"/>',
  rat: '<ellipse cx="32" cy="46" rx="26" ry="16" fill="#7d6e86" stroke="#352c3a" stroke-width="3"/><circle cx="50" cy="40" r="3" fill="#fff"/>',
  ship: '<path d="M32 2L58 60L32 48L6 60z" fill="#9fd0ea" stroke="#e8f6ff" stroke-width="3"/>',
  rock: '<path d="M10 20L34 4L58 22L54 52L26 62L6 44z" fill="#9a8f86" stroke="#d6cdc4" stroke-width="3"/>',
  tile: '<path d="M0 0h64v64H0z" fill="#8a6a48"/><path d="M6 20h12v8H6zM38 40h14v8H38z" fill="#7a5c3c"/>',
  grass:
    '<path d="M0 0h64v64H0z" fill="#8a6a48"/><path d="M0 0h64v16H0z" fill="#63a447"/><path d="M0 0h64v4H0z" fill="#35682a"/>',
  stone: '<path d="M0 0h64v64H0z" fill="#4d5266"/><path d="M4 6h26v18H4zM36 34h22v20H36z" fill="#565c72"/>',
  blocks:
    '<path d="M0 0h64v64H0z" fill="#8f95a3"/><path d="M0 0h64v2H0zM0 32h64v2H0zM0 0h2v32H0zM32 32h2v32h-2z" fill="#3c404c"/>',
  lamp: '<path d="M10 20L34 4L58 22L54 52L26 62L6 44z" fill="#9a8f86" stroke="#f040e0" stroke-width="2"/>',
  stove: '<path d="M0 0h64v64H0z" fill="#cfd3d8"/><path d="M14 10h36v48H14z" fill="#5a5f6a"/>',
  heart:
    '<path d="M32 58L6 30a14 14 0 0 1 26-16 14 14 0 0 1 26 16z" fill="#e0405a" stroke="#4a1220" stroke-width="3"/>',
  meadow: '<path d="M0 0h64v64H0z" fill="#7bab57"/><path d="M12 20l4-8 4 8zM44 50l4-8 4 8z" fill="#6b9a4a"/>',
};

/**
 * Renders one of `DRAWINGS` as a square PNG with `size` pixels on each side, rounded to whole
 * pixels. The `smooth` flag has to steer both steps: without it the SVG is rasterised with hard
 * edges and then resized by nearest neighbour, as either step alone could still blend colours
 * along the edges.
 */
function drawn(name: string, size: number, smooth = true): Promise<Buffer> {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="64" height="64" shape-rendering="${smooth ? "auto" : "crispEdges"}">${DRAWINGS[name]}</svg>`;
  return sharp(Buffer.from(svg))
    .resize(Math.round(size), Math.round(size), { kernel: smooth ? "lanczos3" : "nearest" })
    .png()
    .toBuffer();
}

/**
 * The input for one drawn level. Values end up as text inside GDScript, so `sky`, `player` and the
 * tile names must not hold quotes or backslashes, whereas `rows` and `things` are written as JSON,
 * which GDScript reads as array and dictionary literals.
 */
export type Options = {
  name: string;
  camera: "side" | "top-down";
  /**
   * Left out, the game is smooth: blended pictures, linear filtering and stretching of the canvas.
   * With a preset, pictures are cut hard and shown by nearest neighbour.
   */
  preset?: Design["style"]["preset"];
  /** The level: # and = are its two tiles, P is the start, letters are things, and a row's last sign goes on to its end. */
  rows: string[];
  /**
   * From a letter in `rows` to a key of `DRAWINGS`. The key also becomes the picture's file name,
   * the thing's `object_key` and the start of its id, so a crate in column 3 of row 7 is
   * `crate_3_7`, counted from 0. The letter P can't be used, as the script tests for the start
   * first.
   */
  things: Record<string, string>;
  /**
   * The first is placed by #, the second by =. From the side both are solid. From above only the
   * first is, and the second is the floor, which is also laid under the start and the things.
   */
  tiles: [top: string, inside: string];
  /**
   * Passed to Godot's `Color` as a string and used as the clear colour, so it shows wherever a
   * cell has neither tile nor thing.
   */
  sky: string;
  player: string;
  /** What the user wants the game to look like, as one colour. */
  frame?: string;
  /** GDScript that runs when everything stands. */
  setUp?: string;
  /** One change in the finished script: what must be there, and what takes its place. */
  broken?: [found: string, instead: string];
};

/** A game that draws itself, without a picture or a level. */
export type PlainGame = { name: string; script: string };

/**
 * The width in cells to which shorter rows are filled. The script takes the level's width from its
 * first row alone, so rows longer than this should all have one length.
 */
const COLUMNS = 40;

/**
 * The template of a drawn game; `scriptOf` fills the names in braces. Positions are feet: a sign
 * in column 2 of row 5 stands at (2.5, 6) tiles, and sprites are shifted up by half their height
 * to match. That is what lets y-sorting from above compare where things stand, and why the player
 * is added to `things` and not to the root. `set_up` runs last in `_ready`, when tiles, things,
 * player and camera exist. The tile sources get the ids 0 and 1 in the order they are added, which
 * `set_cell` relies on.
 */
const SCRIPT = `extends Node2D

const TILE := PlumoraScale.TILE
const ROWS := {rows}
const THINGS := {things}
const SIDE := {side}
const TOP := "{top}"
const INSIDE := "{inside}"

var size := Vector2(ROWS[0].length(), ROWS.size()) * TILE
var player := CharacterBody2D.new()
var start := Marker2D.new()
var things := Node2D.new()
var jump_speed := PlumoraScale.JUMP_VELOCITY

func picture(key: String) -> Texture2D:
	return load("res://assets/%s.png" % key)

func sprite(key: String) -> Sprite2D:
	var drawn := Sprite2D.new()
	drawn.texture = picture(key)
	drawn.offset.y = -drawn.texture.get_height() / 2.0
	return drawn

func ground() -> TileMapLayer:
	var set := TileSet.new()
	set.tile_size = Vector2i(TILE, TILE)
	set.add_physics_layer()
	for key in [TOP, INSIDE]:
		var source := TileSetAtlasSource.new()
		source.texture = picture(key)
		source.texture_region_size = Vector2i(TILE, TILE)
		source.create_tile(Vector2i.ZERO)
		set.add_source(source)
		if SIDE or set.get_source_count() == 1:
			var half := TILE / 2.0
			source.get_tile_data(Vector2i.ZERO, 0).add_collision_polygon(0)
			source.get_tile_data(Vector2i.ZERO, 0).set_collision_polygon_points(0, 0, PackedVector2Array([Vector2(-half, -half), Vector2(half, -half), Vector2(half, half), Vector2(-half, half)]))
	var layer := TileMapLayer.new()
	layer.tile_set = set
	return layer

func _ready() -> void:
	RenderingServer.set_default_clear_color(Color("{sky}"))
	var layer := ground()
	add_child(layer)
	things.y_sort_enabled = not SIDE
	add_child(things)
	for y in ROWS.size():
		for x in ROWS[y].length():
			var letter: String = ROWS[y][x]
			var feet := Vector2(x + 0.5, y + 1) * TILE
			if letter == "#" or letter == "=":
				layer.set_cell(Vector2i(x, y), 0 if letter == "#" else 1, Vector2i.ZERO)
				continue
			if not SIDE and letter != " ":
				layer.set_cell(Vector2i(x, y), 1, Vector2i.ZERO)
			if letter == "P":
				start.position = feet
			elif letter in THINGS:
				var thing := sprite(THINGS[letter])
				thing.position = feet
				thing.set_meta("id", "%s_%d_%d" % [THINGS[letter], x, y])
				thing.set_meta("object_key", THINGS[letter])
				things.add_child(thing)
	start.add_to_group("player_start")
	add_child(start)
	var body := CollisionShape2D.new()
	body.shape = RectangleShape2D.new()
	body.shape.size = PlumoraScale.PLAYER_SIZE * Vector2(0.6, 0.9)
	body.position.y = -body.shape.size.y / 2
	player.add_child(body)
	player.add_child(sprite("{player}"))
	player.position = start.position
	player.add_to_group("player")
	player.set_meta("id", "player")
	player.set_meta("object_key", "{player}")
	things.add_child(player)
	var camera := Camera2D.new()
	camera.limit_left = 0
	camera.limit_top = 0
	camera.limit_right = int(size.x)
	camera.limit_bottom = int(size.y)
	player.add_child(camera)
	set_up()

func set_up() -> void:
	{setUp}

func _physics_process(delta: float) -> void:
	player.velocity.x = Input.get_axis("ui_left", "ui_right") * 5 * TILE
	if not SIDE:
		player.velocity.y = Input.get_axis("ui_up", "ui_down") * 5 * TILE
	elif player.is_on_floor() and Input.is_action_just_pressed("ui_accept"):
		player.velocity.y = jump_speed
	elif SIDE:
		player.velocity.y += PlumoraScale.GRAVITY * delta
	player.move_and_slide()
`;

/**
 * The moodboard entry for the wished look. Its image id has to match the file name
 * `.plumora/images/img_frame.png` that `projectOf` writes, or the design would point to a picture
 * that isn't there.
 */
const FRAME = {
  id: "p_frame0",
  x: 0,
  y: 0,
  w: 100,
  frame: true,
  image: { id: "img_frame", source: "uploaded", createdAt: "2026-01-01T00:00:00.000Z" },
};

function plain(colour: string): Promise<Buffer> {
  return sharp({ create: { width: 64, height: 36, channels: 4, background: colour } })
    .png()
    .toBuffer();
}

/**
 * Turns options into the finished GDScript, with the fault of `broken` put in at the very end, so
 * that it can match text that came from the options as well as text of the template.
 */
function scriptOf({ name, camera, rows, things, tiles, sky, player, setUp = "pass", broken }: Options): string {
  // `padEnd` repeats a row's last sign: "P  #" gets 36 more # to make 40. An empty row has no last
  // sign and is filled with spaces. `setUp` stands in the body of a function that is indented by
  // one tab, so its further lines get a tab too; its default is `pass`, since GDScript allows no
  // empty body.
  const values: Record<string, unknown> = {
    rows: JSON.stringify(rows.map((row) => row.padEnd(COLUMNS, row.at(-1)))),
    things: JSON.stringify(things),
    side: camera === "side",
    top: tiles[0],
    inside: tiles[1],
    sky,
    player,
    setUp: setUp.trim().replaceAll("\n", "\n\t"),
  };
  // Done in one pass with a function, so braces inside inserted values aren't taken for
  // placeholders and a `$` in them stays as it is.
  const script = SCRIPT.replace(/\{(\w+)\}/g, (_, key) => `${values[key]}`);
  // Without this, a change whose text is no longer in the template would leave the game whole, and
  // a test would judge a right game as a broken one.
  if (broken && !script.includes(broken[0])) throw new Error(`${name} has no "${broken[0]}" to break`);
  // Only the first place where the text is found changes.
  return broken ? script.replace(broken[0], () => broken[1]) : script;
}

export async function smallGame(options: Options): Promise<SmallGame> {
  return projectOf([options], scriptOf(options));
}

/**
 * Plays games one after another in one start of the engine, each until its picture is taken, after a jump, and then in the
 * other shapes of the window. What the harness measured of each is told before the next begins.
 */
const TOUR = `extends Node
@onready var run: Node = get_node("/root/PlumoraHarness").run
func _ready() -> void:
	process_mode = PROCESS_MODE_ALWAYS
	for n in {count}:
		get_window().content_scale_aspect = Window.CONTENT_SCALE_ASPECT_EXPAND
		var game: Node = load("res://games/%d.gd" % n).new()
		game.process_mode = PROCESS_MODE_PAUSABLE
		add_child(game)
		await frames(45)
		if InputMap.has_action("ui_accept"):
			run.hands.play(run, {"action": "ui_accept", "hold": 0.6})
		await frames(45)
		while not run.is_in_picture():
			await frames(1)
		run.shoot("game_%d" % n)
		run.is_over = true
		await run.shoot_shapes()
		run.is_over = false
		get_tree().paused = false
		var facts := {"levels": run.level.facts.duplicate()}
		if run.level.rise > 0:
			facts.jump = {"rise": run.level.rise}
		run.harness.mark("FACTS", facts)
		game.free()
		run.level = load("res://plumora/level.gd").new()
	run.harness.mark("END", {"t": run.time()})
	get_tree().quit()
func frames(count: int) -> void:
	for i in count:
		run.shots = [run.time() + 0.5] # what is only watched before a picture is watched all the time
		await get_tree().process_frame
`;

/** Games with one camera and one style as a single project, which plays them all. */
export async function severalGames(games: readonly (Options | PlainGame)[]): Promise<SmallGame> {
  // Plain games bring no pictures, so only these shape the design, the assets and the project's
  // name. At least one is needed, because `projectOf` reads camera, preset and frame from the
  // first.
  const drawn = games.filter((game) => "rows" in game);
  // The root is a `Node` because the touring script extends `Node`, and a script must fit the node
  // it is attached to.
  const { files, ...project } = await projectOf(drawn, TOUR.replace("{count}", `${games.length}`), "Node");
  // Numbered over all games, plain ones included, since the tour loads `games/0.gd` up to the
  // count less one.
  const scripts = games.map((game, n) => [`games/${n}.gd`, "rows" in game ? scriptOf(game) : plainScript(game)]);
  return { ...project, files: { ...files, ...Object.fromEntries(scripts) } };
}

async function projectOf(games: readonly Options[], script: string, root?: string): Promise<SmallGame> {
  // The first game decides for the whole project; another camera, preset or frame in a later one
  // has no effect on the design.
  const [{ camera, preset, frame }] = games as [Options];
  const name = games.map(({ name }) => name).join(", ");
  const player = new Set(games.map(({ player }) => player));
  // A set, because games may share a thing: each key gets one place on the board and one file.
  const objects = [...new Set(games.flatMap(({ player, things }) => [player, ...Object.values(things)]))];
  const kinds: Record<string, string> = { hero: "character", ship: "vehicle", rat: "creature" };
  const design = Design.parse({
    version: 3,
    title: "Small games",
    style: { camera, preset, moodboard: frame ? [FRAME] : [] },
    board: objects.map((key, n) => ({
      id: `n_${`${n}`.padStart(6, "0")}`,
      key,
      name: key,
      kind: kinds[key] ?? "prop",
    })),
  });
  // The body's height is in tiles, so a player's picture is `body.h * tile` pixels: with a tile of
  // 64 and a height of 1.5, 96 by 96. A key that is a player in one game and a thing in another
  // has the player's size in both.
  const { tile, player: body } = scaleOf(design);
  const isSmooth = preset === undefined;
  const tiles = new Set([...games.flatMap((game) => game.tiles), "heart"]);
  const pictures = await Promise.all([
    ...objects.map(async (key) => [
      `assets/${key}.png`,
      await drawn(key, player.has(key) ? body.h * tile : tile, isSmooth),
    ]),
    ...[...tiles].map(async (key) => [`assets/${key}.png`, await drawn(key, tile, isSmooth)]),
  ]);
  // The ledger follows the board's order and ids. A frame adds its picture only when one is given,
  // as spreading `undefined` adds nothing.
  return {
    name,
    design,
    ledger: design.board.map(({ id, key, kind }) => ({
      nodeId: id,
      kind,
      format: "sprite",
      path: `res://assets/${key}.png`,
      files: [`assets/${key}.png`],
      cutout: key !== "stove",
    })),
    files: {
      ...Object.fromEntries(pictures),
      ...(frame && { ".plumora/images/img_frame.png": await plain(frame) }),
      "own/crate.png": await drawn("crate", tile, isSmooth),
      ...projectFiles(design, script, root),
    },
  };
}

/**
 * The files that a project needs besides its pictures. `scale.gd` must be written for plain games
 * too, since its class is how a script gets at the tile size, the gravity and the jump.
 */
function projectFiles(design: Design, script: string, root?: string): Record<string, string> {
  // The body is measured in tiles and written in pixels. `toFixed(3)` keeps a decimal point, so
  // 980 becomes `980.000` and GDScript infers a float, not an integer.
  const { tile, viewport, movement, player: body } = scaleOf(design);
  const isSmooth = design.style.preset === undefined;
  return {
    "main.gd": script,
    "main.tscn": scene("main.gd", root),
    "plumora/scale.gd": `class_name PlumoraScale extends RefCounted

const TILE := ${tile}
const PLAYER_SIZE := Vector2(${body.w * tile}, ${body.h * tile})
const GRAVITY := ${movement.gravity.toFixed(3)}
const JUMP_VELOCITY := ${movement.jumpVelocity.toFixed(3)}
const MOVE_MODE := &"${movement.mode}"
`,
    "project.godot": `config_version=5

[application]
config/name="${design.title}"
run/main_scene="res://main.tscn"

[autoload]
PlumoraHarness="*res://plumora/harness.gd"

[display]
window/size/viewport_width=${viewport.width}
window/size/viewport_height=${viewport.height}
window/stretch/mode="${isSmooth ? "canvas_items" : "viewport"}"
window/stretch/aspect="expand"

[rendering]
renderer/rendering_method="gl_compatibility"
textures/canvas_textures/default_texture_filter=${isSmooth ? 1 : 0}
`,
  };
}

/**
 * Supplies the `extends` line, so the script given must not begin with its own.
 */
function plainScript({ script }: PlainGame): string {
  return `extends Node2D\n${script}`;
}

export function plainGame(name: string, script: string): SmallGame {
  const design = Design.parse({ version: 3, title: name, style: { camera: "top-down" } });
  return { name, design, ledger: [], files: projectFiles(design, plainScript({ name, script })) };
}
