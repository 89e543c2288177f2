/*
 * Plays a whole platformer through the studio's tools, choosing each move from the text that the
 * last one returned. The tools first write the scene and script and set the keys. A loop then
 * reads room and position from the screen text and walks or jumps until the name field appears.
 * After that the test types a name, leaves through the dialog, and replays part of the session on
 * a script whose title was reworded.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { smallStudio } from "../../src/main/handlers/testing/small-studio.ts";
import { emptyDesign } from "../../src/shared/design/load.ts";
import type { ToolInput } from "../../src/shared/tools/catalog.ts";
import { scene } from "../engine/project.ts";
import { Games } from "./games.ts";

let games: Games;
beforeAll(async () => {
  games = await Games.open();
});

afterAll(() => games.close());

/**
 * Three rooms, each with a pit that only a running jump crosses, and a moth that never rests. Who reaches the last door writes
 * a name into the high score, and leaves by a dialog.
 */
const GAME = `extends Node2D
const EDGE := 576.0
var room := 0
var hero := CharacterBody2D.new()
var title := Label.new()
func _ready() -> void:
	for x: Array in [[0, EDGE], [EDGE + 256, 1280]]:
		add_child(ground(x[0], x[1]))
	var shape := CollisionShape2D.new()
	shape.shape = RectangleShape2D.new()
	shape.shape.size = Vector2(40, 60)
	hero.add_child(shape)
	hero.name = "Hero"
	hero.add_to_group("player")
	add_child(hero)
	add_child(title)
	enter(1)
	var moth := Sprite2D.new()
	moth.texture = load("res://icon.png")
	moth.scale = Vector2(0.1, 0.1)
	add_child(moth)
	var flight := create_tween().set_loops()
	flight.tween_property(moth, "position", Vector2(900, 200), 1)
	flight.tween_property(moth, "position", Vector2(300, 300), 1)
func ground(from: float, to: float) -> StaticBody2D:
	var body := StaticBody2D.new()
	var shape := CollisionShape2D.new()
	shape.shape = RectangleShape2D.new()
	shape.shape.size = Vector2(to - from, 100)
	shape.position = Vector2((from + to) / 2, 650)
	body.add_child(shape)
	return body
func enter(next: int) -> void:
	room = next
	title.text = "Room %d of 3" % room
	hero.velocity = Vector2.ZERO
	hero.position = Vector2(60, 560)
func _physics_process(delta: float) -> void:
	hero.velocity.x = 320 * Input.get_axis("move_left", "move_right")
	hero.velocity.y += 1200 * delta
	if hero.is_on_floor() and Input.is_action_just_pressed("jump"):
		hero.velocity.y = -560
	hero.move_and_slide()
	if hero.position.y > 800:
		enter(room)
	if hero.position.x > 1220 and room < 3:
		enter(room + 1)
	elif hero.position.x > 1220:
		set_physics_process(false)
		finish()
func finish() -> void:
	var form := VBoxContainer.new()
	form.position = Vector2(500, 200)
	add_child(form)
	var scores := Label.new()
	scores.text = "High score"
	var field := LineEdit.new()
	field.placeholder_text = "Your name"
	field.text_submitted.connect(func(called: String) -> void: scores.text = "1. %s" % called)
	var leave := Button.new()
	leave.text = "Quit"
	var question := ConfirmationDialog.new()
	question.ok_button_text = "Leave"
	question.confirmed.connect(get_tree().quit)
	leave.pressed.connect(question.popup_centered)
	for part: Node in [scores, field, leave, question]:
		form.add_child(part)
`;

test("an AI plays a platformer from its door to its end, writes its name and leaves, by what its tools tell", async () => {
  const concept = [{ id: "c_1", title: "World and story", body: "None." }];
  const leap = { ...emptyDesign(), title: "Leap", concept } as ReturnType<typeof emptyDesign>;
  // The studio is disposed of when the test's scope ends, also after a failed expectation.
  await using studio = await smallStudio({ leap }, { godot: games.godot });
  // Failures become text too, so a test can match them like any other answer instead of catching
  // them.
  const call = async (tool: string, input: object = {}) => {
    const output = await studio.call(tool, input);
    return output.ok ? `${output.text}` : `Failed: ${output.error}`;
  };
  // The caller's input is spread last and may override both defaults.
  const move = (input: ToolInput<"play_do">) => call("play_do", { until: "true", picture: false, ...input });
  await call("write_file", { path: "scenes/main.tscn", content: scene("game/main.gd") });
  await call("write_file", { path: "game/main.gd", content: GAME });
  // These are the action names that GAME reads, so they must exist before the game starts.
  const input = Object.entries({ move_left: "A", move_right: "D", jump: "Space" });
  await call("configure_project", { input: input.map(([action, key]) => ({ action, keys: [key] })) });

  let screen = await call("play_start");
  const rooms: string[] = [];
  // A room takes about three moves, a walk, a jump and a run to the door, so three rooms need nine
  // and twelve leave some slack. A hero who keeps falling is put back into the same room and uses
  // the moves up, which ends the loop.
  for (let moves = 0; moves < 12 && !screen.includes('"Your name" field'); moves++) {
    // If no room is named, the whole screen text goes into the list, so the failed comparison
    // shows what was there instead.
    const room = /Room \d/.exec(screen)?.[0] ?? screen;
    if (rooms.at(-1) !== room) rooms.push(room);
    const x = Number(/The player is at \[(\d+)/.exec(screen)?.[1]);
    const isBefore = x < 500; // the pit begins at 576
    // The walk aims for x 525 at 320 a second, so from the start at 60 it holds for 1.45 seconds.
    // A jump lasts 2 * 560 / 1200 = 0.93 seconds. Held for 0.9, it carries the hero 288 further to
    // 813, where his right edge at 833 just reaches the ground that begins at 832. From there 1.5
    // seconds are 480 more, past the door at 1220. What is left of the hold moves him on in the
    // next room, which is why the walk is worked out from x each time.
    screen = isBefore
      ? await move({ do: "press", action: "move_right", hold: (525 - x) / 320 })
      : await move({ do: "press", action: "move_right+jump", hold: x < 600 ? 0.9 : 1.5 });
  }
  expect(rooms).toEqual(["Room 1", "Room 2", "Room 3"]);

  // The click gives the field the focus, without which the keys would not land in it.
  await move({ do: "click", on: "Your name" });
  // One key a move, with a letter outside ASCII at the end to show that it isn't lost.
  for (const key of ["A", "n", "n", "ö"]) screen = await move({ do: "key", key });
  expect(screen).toContain('"Your name" field at');
  expect(screen).toContain('"Annö" is written there');
  expect(await move({ do: "key", key: "Enter" })).toContain('"1. Annö"');
  const asked = await move({ do: "click", on: "Quit" });
  expect(asked).toMatch(/Clickable.*:\n- "Cancel" button at .*\n- "Leave" button at/);
  // While the dialog is open it takes the clicks, so the field and the button behind it must be
  // told as out of reach.
  expect(asked).toMatch(/Can't be clicked now .*: "Your name", "Quit"\./);
  // This click ends the game that should answer it, so a rejection here is expected. The next look
  // tells whether the game has gone.
  await move({ do: "click", on: "Leave" }).catch(() => {});
  expect(await call("play_look")).toMatch(/^Failed: The game isn't running any more/);

  // A word that was mended is no other game.
  await call("edit_file", { path: "game/main.gd", find: "Room %d of 3", replace: "Hall %d of 3" });
  // The edit changes the title and nothing that moves, so the replayed moves must lead to the same
  // course as before.
  expect(await call("play_start", { from: "last", moves: 5 })).toMatch(
    /Played 5 moves of the earlier session again to get back here, and it played out exactly as before/,
  );
});
