/*
 * Runs games with a known slip in them and checks that the report of the run names it. Options
 * change a sample script or add to it, play and playAll run the games, and problemsIn gives the
 * report's sentences, which are compared with patterns. One test walks through several levels in a
 * single run, and the last asks whether a game repeats itself with the same seed and input.
 */
import { expect, test } from "vitest";
import { checkReplay } from "../../src/main/playtest/replay.ts";
import { TAUGHT_DESIGN } from "../taught-files.ts";
import { taughtGame } from "../taught-project.ts";
import { type Options, type PlainGame, smallGame } from "./games.ts";
import { opened, play, playAll, playsGames, problemsIn } from "./playground.ts";
import { arcade, button, cave, HAND, HILLS, JUMP, LAMP, LIVES, PONG, space, village } from "./samples.ts";

playsGames();

/**
 * If PONG had no "func _draw", split would give back the whole script, so this depends on that
 * very name.
 */
const SCORE = `${PONG.split("func _draw")[0]}`; // all that a game shows which draws nothing else

/** A level as the partner is taught to write it, closed at its sides and as large as any screen; its last rows are given. */
function level(...rows: string[]): string {
  // A lone # becomes a solid row of 42. Any other row is filled with dots to 40 and gets a wall at
  // each end, which moves its marks by one: a P in the fifth place stands in the sixth column.
  const closed = rows.map((row) => (row === "#" ? row.padEnd(42, "#") : `#${row.padEnd(40, ".")}#`));
  // Empty rows go on top, so the given ones are the lowest of 18: the five rows of buried get 13
  // above them. More than 18 would make the array's length negative, which throws.
  return [...Array(18 - rows.length).fill(`#${".".repeat(40)}#`), ...closed].join("\n");
}

/**
 * Only whole is sound. buried has one free row between the ledge and the P below it where whole
 * has two, which puts the start inside solid ground; pit has no ground under the P. The slips in
 * deep and low come from TOUR, which lowers their chests and takes one number from the front of
 * its list for each, so the four C's and the two C's have to match those lists in length. The
 * order of the keys is the order of the tour.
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
  // Puts TOUR among the autoloads, so that Godot starts it with the game, outside the current
  // scene. If the settings had no such heading, replace would change nothing and the run would
  // stay in whole.
  const settings = `${files["project.godot"]}`.replace("[autoload]", '[autoload]\nTour="*res://game/tour.gd"');
  const own = { ...Object.fromEntries(levels), "game/tour.gd": TOUR, "project.godot": settings };
  // The test's own files are spread last, so that its project.godot takes the place of the taught
  // one.
  const game = { name: "Taught", design: TAUGHT_DESIGN, ledger, files: { ...files, ...own } };
  const jump = [{ at: 0.3, action: "jump", hold: 0.6 }];
  // The run has to last past frame 210, at which TOUR goes to pit, and long enough after it for
  // the fall.
  const playtest = await play(game, jump, ["--plumora-start=whole", "--plumora-seconds=5"]);
  delete playtest.facts?.sound; // hardly any of it is made yet
  // Shows that the tour got to every level; otherwise a missing problem could mean a level that
  // was never entered.
  expect(playtest.facts?.levels?.map(({ key }) => key)).toEqual(Object.keys(TAUGHT_LEVELS));
  // One sentence for each spoilt level, in the order of the tour, and none for whole. The chests
  // of deep are lowered by 20, 42, 50 and 86 px and told together as 20-86.
  expect(problemsIn(playtest)).toEqual([
    expect.stringMatching(/^The player starts inside solid ground/),
    expect.stringMatching(/^4 placements of chest are drawn 20-86 px into the ground\.$/),
    expect.stringMatching(/^2 placements of chest are drawn 43 px into the ground\.$/),
    expect.stringMatching(/^The player fell out of the level: at the end of the run they are below its lower edge/),
  ]);
});

/**
 * The bars differ from the background by 8 of 255 in each channel, so there are shapes on the
 * screen but hardly any contrast.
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
      { ...arcade, name: "hills that end above the ground", setUp: HILLS(3) },
      /^A light line 3 px thick runs where the Hills backdrop layer's picture ends/,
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
add_child(score)
create_tween().tween_method(func(n: int) -> void: score.text = "Score: %d" % n, 1200, 99999, 3)`,
      },
      /^"Score: \d+" is \d+% off the screen at 16:9/,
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

// Each inner list of FAULTS becomes one test, with its games' names as the title. Where a fault
// has a measure, the pattern holds it: a crate lifted by 30 must be told as floating 30 px, and a
// level of 900 px as narrower than the screen's 1280.
test.each(FAULTS.map((games) => [games.map(([{ name }]) => name).join(", "), games] as const))(
  "the report names %s",
  async (_, rows) => {
    // The next step pairs report n with row n, so the reports have to come in the order of the
    // games.
    const found = (await playAll(rows.map(([game]) => game))).map(problemsIn);
    // A row is missed if no sentence of its report fits the pattern, or if there are four or more,
    // even with the right one among them. flatMap takes one layer of arrays away, so a missed row
    // stays a pair of name and report, and one that passes vanishes.
    const missed = rows.flatMap(([{ name }, told], n) =>
      found[n]?.some((text) => told.test(text)) && found[n].length < 4 ? [] : [[name, found[n]]],
    );
    expect(missed).toEqual([]);
  },
);

test.each<[fault: string, code: string, told: RegExp]>([
  ["an error that the game reports", 'push_error("no wave left")', /no wave left/],
  ["a game that quits", "get_tree().quit()", /^The game quit by itself/],
])("the report names %s", async (_, setUp, told) => {
  // Stricter than the test above: the report must hold this one sentence and no other.
  expect(problemsIn(await play(await smallGame({ ...space, setUp }), JUMP, []))).toEqual([expect.stringMatching(told)]);
});

test("the same seed and input give the same game, unless something escapes the seed", async () => {
  // Moves the first thing to the right by 0 to 1 px every 0.1 s. The argument is GDScript and goes
  // into the script as it stands, so it decides where the random number comes from.
  const roll = (from: string) => ({
    ...village,
    setUp: `
var walk := create_tween().set_loops()
walk.tween_callback(func() -> void: things.get_child(0).position += Vector2(${from}, 0)).set_delay(0.1)`,
  });
  const replay = async (options: Options) => checkReplay(await opened(await smallGame(options), JUMP), {});
  // The global randf follows the seed of the run, so the replay is the same. toEqual also rules
  // out any field that tells of a difference.
  expect(await replay(roll("randf()"))).toEqual({ replay: { same: true, hashes: 12 } });
  // A generator made with new has a seed of its own, which the global one doesn't reach. The check
  // has to tell where the runs part, at 0.25, and what differs: nodes alone, with the path of the
  // one that moved.
  expect(await replay(roll("RandomNumberGenerator.new().randf()"))).toMatchObject({
    replay: { same: false, from: 0.25, parts: ["nodes"], nodes: [expect.stringMatching(/^\/root\/Main\//)] },
  });
});
