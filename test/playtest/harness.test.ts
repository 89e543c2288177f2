/*
 * Runs tiny GDScript games in the real engine, together with the harness from `resources/game`,
 * and checks what the harness reports. `run` builds the project, starts it headless with the given
 * flags and parses the printed lines into markers, which the tests compare. Frames have a fixed
 * length, so times and frame numbers in the scripts can be reckoned exactly. Flags or a scenario
 * decide how long the harness lets a game run, and a limit on frames stops the engine otherwise.
 */
import { expect, test } from "vitest";
import { parseMarkers, parseRunOutput } from "../../src/main/godot/markers.ts";
import { RunFacts } from "../../src/main/playtest/record.ts";
import { readProject, scene } from "../engine/project.ts";
import { type GameOptions, runGame } from "../engine/run.ts";

/** A game of one script, and of one more that is an autoload before the harness. */
async function run(
  body: string,
  flags: string[],
  options: GameOptions & { early?: string; more?: Record<string, string>; scenario?: object } = {},
) {
  // What is left in `rest` goes to `runGame` unchanged, such as the scene to start in.
  const { early = "", more, scenario, ...rest } = options;
  const project = {
    ...Object.fromEntries(await readProject("resources/game")),
    "project.godot": `config_version=5
[application]
run/main_scene="res://main.tscn"
[autoload]
Early="*res://early.gd"
PlumoraHarness="*res://plumora/harness.gd"
`,
    "main.tscn": scene("main.gd", "Node"),
    "main.gd": `extends Node\n@onready var harness := get_node("/root/PlumoraHarness")\n${body}`,
    "early.gd": `extends Node\n${early}`,
    ...more,
  };
  // Each frame counts as 1/60 of a second however long it really takes, and 900 frames, or 15
  // seconds of game time, are the most a game gets. What follows the bare `--` is left to the game
  // by Godot, so the harness flags must come after it.
  const args = ["--headless", "--fixed-fps", "60", "--quit-after", "900", "--", ...flags];
  // Pushed at the end, hence also behind the `--`.
  if (scenario) args.push("--plumora-scenario=/userfs/scenario.json");
  const files = scenario && { "/userfs/scenario.json": Buffer.from(JSON.stringify(scenario)) };
  const played = await runGame(project, { args, files, ...rest });
  return { ...played, output: played.lines.join("\n"), run: parseRunOutput(played.lines.join("\n")) };
}

// The game calls the harness as it would in a normal start, and those calls must neither print a
// marker nor fail. Frame 800 lies shortly before the limit of 900, so the line also shows that
// nothing ended the game early.
test("without its flags the harness is silent, and the game goes on", async () => {
  const { output, errors } = await run(
    `func _ready() -> void:
	harness.event("seen", {"at": Vector2.ONE})
	harness.sound_silent("hit", "no file")
func _process(_delta: float) -> void:
	if Engine.get_process_frames() == 800: print("still here")
`,
    [],
  );
  expect(output).toContain("still here");
  expect(output).not.toContain("PLUMORA");
  expect(errors).toEqual([]);
});

// Both stop the game's own time, so the harness has to count its seconds by something else. Two
// seconds are 120 frames, far below the limit of 900, and only the harness prints an end marker.
test.each(["get_tree().paused = true", "Engine.time_scale = 0"])("a run comes to its end although %s", async (stop) => {
  const { run: markers, exitCode } = await run(`func _ready() -> void:\n\t${stop}\n`, ["--plumora-seconds=2"]);
  expect([markers.end, exitCode]).toEqual([{ t: 2 }, 0]);
});

// The game sets both limits itself in `_ready`, after the harness is loaded, so setting them once
// at the start wouldn't do. One second has 60 frames, which leaves room for the look at frame 20.
test("a run is neither slowed down nor smoothed for anybody's screen", async () => {
  const { output } = await run(
    `func _ready() -> void:
	Engine.max_fps = 30
	get_tree().physics_interpolation = true
func _process(_delta: float) -> void:
	if Engine.get_process_frames() == 20: print("limits: ", Engine.max_fps, " ", get_tree().physics_interpolation)
`,
    ["--plumora-seconds=1"],
  );
  expect(output).toContain("limits: 0 false");
});

// `Early` rolls in its `_ready`, which comes before that of the harness, so seeding there would be
// too late.
test("the seed reaches whoever rolls before the harness is ready", async () => {
  const early = 'func _ready() -> void:\n\tprint("rolled ", randi())\n';
  // If nothing were printed, each roll would be `undefined`; the first comparison would then hold,
  // but the last one fails.
  const rolls = async (seed: number) =>
    (await run("", ["--plumora-seconds=0", `--plumora-seed=${seed}`], { early })).output.match(/rolled \d+/)?.[0];
  const first = await rolls(7);
  expect(await rolls(7)).toBe(first);
  expect(await rolls(8)).not.toBe(first);
});

// Pitch and world drop to 0.05 at frame 60 and return at frame 75, which makes a dip of a quarter
// of a second. From frame 90 to 100 the stream is paused at full pitch, and this must add neither
// a second dip nor a `to`. The sound loops, so it can't run out during the two seconds.
test("music that slows down with a hit is told, and music that a menu pauses isn't", async () => {
  const { run: markers } = await run(
    `func _ready() -> void:
	var player := AudioStreamPlayer.new()
	player.stream = AudioStreamWAV.new()
	player.stream.data = PackedByteArray(range(20000).map(func(n: int) -> int: return n % 100))
	player.stream.loop_mode = AudioStreamWAV.LOOP_FORWARD
	player.stream.loop_end = 20000
	add_child(player)
	player.play()
	harness.sound_played("music", "theme", {"player": player, "length": 60.0})
	for step: Array in [[60, "pitch_scale", 0.05], [75, "pitch_scale", 1.0], [90, "stream_paused", true], [100, "stream_paused", false]]:
		while Engine.get_process_frames() < step[0]: await get_tree().process_frame
		player.set(step[1], step[2])
		Engine.time_scale = player.pitch_scale
`,
    ["--plumora-seconds=2"],
  );
  const { tracks } = RunFacts.parse(markers.facts).sound ?? {};
  expect(tracks).toMatchObject([{ key: "theme", dips: [{ pitch: 0.05, db: 0, world: 0.05 }] }]);
  expect(tracks?.[0]).not.toHaveProperty("to");
});

/**
 * A game with every hook that a scenario uses: probes, a state, a start and events. The start
 * replaces floor 1 by its entry, the state replaces 3 hp, `ui_accept` takes one hp and the A key
 * adds a floor. It accepts only the level "tower", which the test of a failing start relies on.
 */
const GAME = `
var floor_number := 1
var hp := 3
func _ready() -> void:
	harness.probe("floor", func() -> int: return floor_number)
	harness.probe("player.hp", func() -> int: return hp)
	harness.probe("player.at", func() -> Vector2: return Vector2(3, 4))
	harness.on_state(func(values: Dictionary) -> void: hp = values.hp)
	harness.on_start(func(start: Dictionary) -> bool:
		floor_number = int(start.entry)
		return start.level == "tower")
func _unhandled_input(event: InputEvent) -> void:
	if event.is_action_pressed("ui_accept"):
		hp -= 1
		harness.event("hurt", {"left": hp, "at": Vector2(1, 2), "odd": NAN})
	if event is InputEventKey and event.pressed and event.keycode == KEY_A:
		floor_number += 1
	if event is InputEventMouseButton and event.pressed:
		harness.event("clicked", {"at": event.position})
`;

// Start and state give floor 5 and 2 hp; the press leaves 1 hp and the key makes floor 6. `floor`
// is a probe here and also a built-in function, and both uses, and the quoted word, must work in
// one expression. Hp stays at 1, so the wait for 0 runs out after half a second and is told as a
// timeout, not among the checks.
test("a scenario plays its steps and says what came of each check", async () => {
  const scenario = {
    start: { level: "tower", entry: "5", state: { hp: 2 } },
    steps: [
      { do: "wait", seconds: 0.1 },
      {
        do: "expect",
        expr: "floor == 5 and player_hp == 2 and floor(2.5) == 2.0 and player_at.x == 3 and 'floor' != ''",
      },
      { do: "press", action: "ui_accept", hold: 0.1 },
      { do: "key", key: "a" },
      { do: "click", at: [30, 40] },
      {
        do: "wait_until",
        expr: "seen('hurt') and count('clicked') == 1 and value('player.hp') == 1 and floor == 6",
        timeout: 1,
      },
      { do: "wait_until", expr: "player_hp == 0", timeout: 0.5, label: "dead" },
      { do: "expect", expr: "no such thing" },
      { do: "expect", expr: "player.hp == 1" },
    ],
  };
  const { run: markers } = await run(GAME, ["--plumora-seconds=20"], { scenario });
  // One entry for each `expect` step. The failed wait and the unreadable expression don't stop the
  // steps behind them.
  expect(markers.expects.map(({ ok }) => ok)).toEqual([true, false, false]);
  expect(markers.expects[2]).toMatchObject({ unclear: expect.stringContaining("player") }); // it is player_hp
  expect(markers.timeouts).toMatchObject([{ label: "dead" }]);
  // Vectors arrive as arrays, and NAN, for which JSON has no number, as 0.
  expect(markers.events).toMatchObject([
    { type: "hurt", data: { left: 1, at: [1, 2], odd: 0 } },
    { type: "clicked", data: { at: [30, 40] } },
  ]);
  // All nine steps count, the failed ones too. The run ends with its scenario, long before the 20
  // seconds that the flag allows.
  expect(markers).toMatchObject({ start: { ok: true }, result: { steps: 9 }, end: { t: expect.any(Number) } });
  expect(markers.end?.t).toBeLessThan(2);
});

// The probe gives the left edge of what is seen, which is 5000 less half the window once the
// camera has moved, and about nothing or below before that. No wait stands in front of the check,
// so the harness itself has to let the camera's new place take effect first.
test("a scenario's first step sees the level that it starts in, not what the camera showed before", async () => {
  const body = `func _ready() -> void:
	var camera := Camera2D.new()
	camera.position_smoothing_enabled = true
	add_child(camera)
	harness.probe("left", func() -> float: return -get_viewport().get_canvas_transform().origin.x)
	harness.on_start(func(_start: Dictionary) -> bool:
		camera.position.x = 5000
		camera.reset_smoothing()
		return true)
`;
  const scenario = { start: { level: "far" }, steps: [{ do: "expect", expr: "left > 4000" }] };
  const { run: markers } = await run(body, ["--plumora-seconds=2"], { scenario });
  expect(markers.expects).toMatchObject([{ ok: true }]);
});

test("what is pressed again while it is down stays down for its own time, and a scenario that isn't over has no result", async () => {
  const body = `var presses := 0
func _ready() -> void:
	harness.probe("right", func() -> bool: return Input.is_action_pressed("ui_right"))
	harness.probe("presses", func() -> int: return presses)
func _process(_delta: float) -> void:
	presses += int(Input.is_action_just_pressed("ui_right"))
`;
  const steps = [
    { do: "press", action: "ui_right", hold: 0.3 },
    { do: "wait", seconds: 0.2 },
    { do: "press", action: "ui_right", hold: 0.5 },
    { do: "wait", seconds: 0.3 },
    { do: "expect", expr: "right and presses == 2" },
    { do: "wait", seconds: 0.3 },
    { do: "expect", expr: "not right" },
    { do: "wait", seconds: 60 },
  ];
  const { run: markers } = await run(body, ["--plumora-seconds=2"], { scenario: { steps } });
  expect(markers.expects).toMatchObject([{ ok: true }, { ok: true }]);
  expect([markers.end, markers.result]).toEqual([{ t: 2 }, undefined]);
});

// The light map sits two layers down: the sprite's current frame is an `AtlasTexture`, and its
// atlas is the `CanvasTexture` that holds the map. The lamp is there both times, so only the map
// can change the answer.
test("an animated thing is lit when its frames have a light map behind them", async () => {
  const { output } = await run(
    `func _ready() -> void:
	var sheet := CanvasTexture.new()
	sheet.diffuse_texture = ImageTexture.create_from_image(Image.create(8, 8, false, Image.FORMAT_RGBA8))
	var frame := AtlasTexture.new()
	frame.atlas = sheet
	frame.region = Rect2(0, 0, 4, 4)
	var hero := AnimatedSprite2D.new()
	hero.sprite_frames = SpriteFrames.new()
	hero.sprite_frames.add_frame("default", frame)
	var lamp := PointLight2D.new()
	add_child(hero)
	add_child(lamp)
	for map: Texture2D in [null, sheet.diffuse_texture]:
		sheet.normal_texture = map
		print("lit: ", load("res://plumora/pieces.gd").new().list([hero, lamp] as Array[CanvasItem], Rect2(0, 0, 9, 9))[0].lit)
`,
    ["--plumora-seconds=0"],
  );
  expect(output.match(/lit: \w+/g)).toEqual(["lit: false", "lit: true"]);
});

// Two ways to fail: `GAME` has an `on_start` that returns false for "cellar", and the empty body
// never registers one, which calls for a different message.
test("a start that the game can't make is told", async () => {
  const problem = async (body: string) =>
    (await run(body, ["--plumora-seconds=1", "--plumora-start=cellar:1"])).run.start;
  expect(await problem(GAME)).toEqual({ ok: false, problem: "the game can't start in cellar" });
  expect(await problem("")).toMatchObject({ ok: false, problem: expect.stringContaining("on_start") });
});

// Two of the four files must be named. `older.gd` can't be loaded either but lies in `plumora`,
// which the check leaves out, and `plan.gd` is valid although an abstract class can't be
// instantiated.
test("the check scene names every script and scene that can't be used", async () => {
  const more = {
    "game/broken.gd": 'extends Node\nvar x: int = "text"\n',
    "plumora/older.gd": "extends Gone\n",
    "game/plan.gd": "@abstract class_name Plan extends RefCounted\n",
    "game/lost.tscn": scene("gone.gd"),
  };
  // An autoload that changes the scene at once would take the check scene away; the list has to be
  // printed all the same.
  const early = 'func _ready() -> void:\n\tget_tree().change_scene_to_file.call_deferred("res://main.tscn")\n';
  const { output, errors } = await run("", [], { early, more, scene: "res://plumora/check.tscn" });
  expect(parseMarkers(output, "PLUMORA_CHECK")).toEqual([{ failed: ["res://game/broken.gd", "res://game/lost.tscn"] }]);
  expect(errors.join("\n")).toContain("res://game/broken.gd:2");
});
