/*
 * Plays small games step by step in the engine and checks what each step reports about the screen,
 * the events and the problems. The play helper makes a game, gives it two input actions and starts
 * it live. Tests then send steps with an input and a condition for ending, and read the answer.
 * The later tests cover requests that can't be met, a very long message, and games that hang,
 * crash, quit, flood their output or never start.
 */
import { mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { describeStep } from "../../src/main/godot/runs/live-words.ts";
import type { Design } from "../../src/shared/design/design.ts";
import { emptyDesign } from "../../src/shared/design/load.ts";
import { type Files, Games } from "./games.ts";

let games: Games;
let picture: Buffer;

beforeAll(async () => {
  games = await Games.open();
  // At 32 by 32 and centred on its node, this picture gives the rectangles expected below: the
  // hero at (40, 120) reaches from (24, 104), 16 less on both axes.
  picture = await sharp({ create: { width: 32, height: 32, channels: 4, background: "red" } })
    .png()
    .toBuffer();
});

afterAll(() => games.close());

async function play(main: string, files: Files = {}, design?: Design, flags: string[] = []) {
  const game = await games.make(main, { "assets/box.png": picture, ...files }, design);
  // One action has a name with a space and letters outside ASCII, and one key is written small.
  // The opening answer must bring back the names unchanged and the keys as capitals.
  await game.configure({
    input: [
      { action: "jump", keys: ["Space", "w"] },
      { action: "прыжок влево", keys: ["a"] },
    ],
  });
  const shotDir = join(game.dir, ".plumora", "play");
  // Not recursive, so it relies on .plumora being there already, which Games.make sees to.
  await mkdir(shotDir);
  // A fixed seed makes the game's random numbers the same on each run.
  return game.live({ shotDir, extraArgs: ["--plumora-seed=1", ...flags] });
}

/** A hero, a chest that can be clicked, one behind a sheet, a door without a picture, buttons, and somebody who talks. */
const ROOM = `extends Node2D
@onready var harness := get_node("/root/PlumoraHarness")
func _ready() -> void:
	thing("Hero", Vector2(40, 120)).add_to_group("player")
	for x: int in [120, 220]:
		var chest := thing("Chest%d" % x, Vector2(x, 120))
		chest.set_meta("object_key", "chest")
		chest.input_event.connect(func(_view: Node, event: InputEvent, _shape: int) -> void:
			if event is InputEventMouseButton and event.pressed: harness.event("opened", {"x": x}))
	var sheet := ColorRect.new()
	sheet.position = Vector2(180, 90)
	sheet.size = Vector2(80, 60)
	add_child(sheet)
	for text: String in ["Start", "Start", "Off"]:
		var button := Button.new()
		button.text = text
		button.set_meta("id", "button%d" % get_child_count())
		button.disabled = text == "Off"
		button.position = Vector2(10 + 60 * get_child_count() - 240, 10)
		button.pressed.connect(pressed.bind(button))
		add_child(button)
	var mute := TextureButton.new()
	mute.texture_normal = load("res://assets/box.png")
	mute.position = Vector2(280, 10)
	mute.set_meta("id", "mute")
	add_child(mute)
	var door := thing("Door", Vector2(290, 120))
	door.input_event.connect(func(_view: Node, _event: InputEvent, _shape: int) -> void: pass)
	door.get_child(1).free()
	get_tree().create_timer(1).timeout.connect(func() -> void: harness.event("second"))
func thing(called: String, at: Vector2) -> Area2D:
	var area := Area2D.new()
	area.name = called
	area.position = at
	var shape := CollisionShape2D.new()
	shape.shape = CircleShape2D.new()
	shape.shape.radius = 16
	area.add_child(shape)
	var sprite := Sprite2D.new()
	sprite.texture = load("res://assets/box.png")
	area.add_child(sprite)
	add_child(area)
	return area
func pressed(button: Button) -> void:
	Dialogue.line_shown.emit("Mira", "Hello?")
	create_tween().tween_property(button, "position:y", 60.0, 0.3)
`;
/**
 * ROOM calls this by the name Dialogue, so its script needs the autoload to compile. Nothing emits
 * "ended", and the look after a press reports the line as still waiting.
 */
const DIALOGUE = "extends Node\nsignal line_shown(who: String, text: String)\nsignal ended\nvar choices := []\n";

const pixels: Design = { ...emptyDesign(), style: { ...emptyDesign().style, preset: "pixel-16" } };

// Both styles must pass the same expectations, positions and sizes included.
test.each([
  ["smooth", emptyDesign()],
  ["pixel", pixels],
] as const)("a %s game is played by what its screen shows", async (_, design) => {
  const autoload = { name: "Dialogue", path: "res://game/dialogue.gd" };
  const files = {
    "game/dialogue.gd": DIALOGUE,
    ".plumora/game.json": JSON.stringify({ autoloads: [autoload] }),
  };
  const game = await play(ROOM, files, design);
  expect(game.opening.answer.actions).toEqual([
    { name: "jump", keys: ["Space", "W"] },
    { name: "прыжок влево", keys: ["A"] },
  ]);
  const told = describeStep(await game.step(undefined, { settle: 240 }));
  // The sheet covers x 180 to 260 and y 90 to 150, so the chest at (220, 120) lies wholly behind
  // it. The second "Start" is told apart by a number, and the mute button, having no text, goes by
  // its id. The door has lost its sprite yet listens for input, so it still counts as clickable.
  for (const part of [
    "Nothing is moving.",
    /Clickable.*:\n- "Start" button at .*\n- "Start#2" button at .*\n- "mute" button at .*\n- "Chest120" object \(chest\) at \[120, 120\]\n- "Door" object at \[290, 120\]\n/,
    `Can't be clicked now (something in front takes the clicks): "Chest220".`,
    'Turned off (disabled): "Off".',
    'Hidden behind something: "Chest220".',
    'In the world:\n- player "Hero" at [24, 104, 32, 32]',
    "The player is at [40, 120] in the world.",
  ]) {
    expect(told).toMatch(part);
  }

  // Two real seconds exceed the one-second timer in ROOM. Had the game run on meanwhile, the next
  // step would carry a "second" event beside "opened", and the match allows one event.
  await wait(2000); // the game's own second must not pass meanwhile
  const opened = await game.step({ click: "Chest120" }, { frames: 6, settle: 240 });
  expect(opened.events).toMatchObject([{ type: "opened", data: { x: 120 } }]);
  const pressed = await game.step({ click: "Start#2" }, { frames: 6, settle: 240 });
  expect(pressed.answer.look).toMatchObject({ moving: [], talk: { who: "Mira", line: "Hello?", waiting: true } });
  // The press starts a tween of 0.3 seconds, 18 frames at 60 a second. The step asked for 6 frames
  // but went on until nothing moved.
  expect(pressed.answer.frames).toBeGreaterThan(18);
  // Ids count the children already there: hero, two chests and the sheet make four, so the first
  // "Start" is button4. With no settling asked for, the answer comes while that button is still
  // sliding.
  const byId = await game.step({ click: "button4" }, { frames: 18 });
  expect(byId.answer).toMatchObject({ input: { on: "button4" }, look: { moving: ["Start"] } });
  // Both chests carry the object key "chest", so the step is answered with a question instead of a
  // guess.
  const unclear = await game.step({ click: "chest" }, { frames: 6 });
  expect(unclear.answer).toMatchObject({ problem: '"chest" can mean "Chest120", "Chest220": say which.' });
  const refused = await game.step({ click: "Chest220" }, { frames: 6 });
  expect(refused.answer).toMatchObject({ problem: expect.stringContaining("something in front") });
  expect((await game.step({ key: "A" }, { until: "seen('second')", settle: 600 })).answer.held).toBe(true);
  // With 0 digits this accepts anything within half a second of 1, which still rules out the two
  // seconds waited outside.
  expect(game.t).toBeCloseTo(1, 0);
  // The game knows no "coins". The condition doesn't hold, and the note names the word that can't
  // be found.
  const waited = await game.step(undefined, { until: "coins > 1", settle: 3 });
  expect(waited.answer).toMatchObject({ held: false, note: expect.stringMatching(/^"coins > 1" can't be .*'coins'/) });
  // Eight steps were asked for above, and six of them are kept as moves.
  expect(game.moves).toHaveLength(6);
  expect(await game.stop()).toMatchObject({ errors: [], crashed: false, facts: { frames: {} } });
});

test("a game that can't do what it was asked says so", async () => {
  const flags = ["--plumora-start=cave", '--plumora-state={"gold":5}'];
  const keys = "extends Node2D\nfunc _input(event: InputEvent) -> void:\n\tprint(event.as_text())\n";
  const game = await play(keys, {}, undefined, flags);
  // The game defines neither on_state nor on_start, so both flags must be reported, and in this
  // order.
  expect(game.opening.errors).toEqual([expect.stringContaining("on_state"), expect.stringContaining("on_start")]);
  const misspelt = await game.step({ key: "A" }, { until: "gold >", settle: 600 });
  // The script prints any input it gets. Empty output therefore proves that the key wasn't pressed
  // once the condition turned out unreadable.
  expect([misspelt.answer.problem, misspelt.output]).toEqual([expect.stringContaining("can't be read"), []]);
  expect((await game.step({ key: "Ctrl+S" }, { frames: 1 })).output).toContain("Ctrl+S");
  await game.stop();
});

test("moves that are longer than a line of the engine's arrive whole", async () => {
  const game = await play("extends Node2D\n");
  // Written as JSON, 400 such moves come to more than 23,000 characters. One hash per move in the
  // answer shows that none was lost.
  const moves = Array.from({ length: 400 }, () => ({ input: { key: "A", hold: 0.1 }, frames: 1, hash: 0, t: 0 }));
  expect((await game.fastForward(moves)).answer.hashes).toHaveLength(400);
  await game.stop();
});

// The script becomes the third line of main.gd, which the crash message must name. It sits in
// _input, so the game starts normally and fails at the first key. Just the hang has a limit of its
// own, as nothing but time can reveal it.
test.each<[string, string, RegExp, limitMs?: number]>([
  ["hangs", "while true: pass", /^The game stopped answering/, 3000],
  ["crashes", 'OS.crash("on purpose")', /^The game crashed in _input \(res:\/\/game\/main\.gd:3\)\.$/],
  ["quits", "get_tree().quit()", /^The game closed \(it quit by itself\)\.$/],
  ["prints without end", 'while true: print("x".repeat(100000))', /^The game printed without end/],
])("a game that %s is told as such, and is gone", async (_, script, why, limitMs) => {
  const game = await play(`extends Node2D\nfunc _input(_event: InputEvent) -> void:\n\t${script}\n`);
  await expect(game.command({ do: "step", input: { key: "A" }, frames: 60 }, limitMs)).rejects.toThrow(why);
  // After the failure further requests must be refused too, and the process must no longer count
  // as running.
  await expect(game.look()).rejects.toThrow();
  expect(game.running).toBe(false);
});

test("a game that can't start says why", async () => {
  const game = await games.make("extends Node2D\n");
  // Removed after the game was prepared, so the folder is complete but for the file that makes it
  // a project.
  await rm(join(game.dir, "project.godot"));
  await expect(game.live({ shotDir: games.folder })).rejects.toThrow(/^The game didn't start/);
});
