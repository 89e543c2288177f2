/*
 * Plays small projects through `run.ts` in the real engine and checks what comes back: printed
 * lines, errors, saved files, exit code and the way a game ended. Each project is built in memory,
 * mostly by `game`, so a test shows its whole script. `runGame` is for games that end by
 * themselves, `startGame` for those a test has to talk to or stop.
 */
import sharp from "sharp";
import { expect, test } from "vitest";
import { scene } from "./project.ts";
import { compile, runGame, startGame } from "./run.ts";

/** A project of one scene whose script does all. */
function game(body: string, settings = ""): Record<string, string> {
  // `settings` lands inside `[application]`, so options of another section must bring their own
  // header.
  return {
    "project.godot": `config_version=5\n[application]\nrun/main_scene="res://main.tscn"\n${settings}`,
    "main.tscn": scene("main.gd"),
    "main.gd": `extends Node2D\n${body}`,
  };
}

test("a game reads what was saved, shows its screen and ends with its exit code", async () => {
  const run = await runGame(
    game(
      `
func _ready() -> void:
	print(FileAccess.get_file_as_string("user://old.txt"))
	printerr("to the errors")
	RenderingServer.set_default_clear_color(Color.RED)
	await RenderingServer.frame_post_draw
	get_viewport().get_texture().get_image().save_png("user://screen.png")
	get_tree().quit(7)
`,
      "[display]\nwindow/size/viewport_width=96\nwindow/size/viewport_height=64\n",
    ),
    { saved: { "old.txt": Buffer.from("saved before") } },
  );
  // `errors` must match as a whole, so one more error line fails the test, while `lines` may hold
  // other output too.
  expect(run).toMatchObject({ errors: ["to the errors"], ended: "quit", exitCode: 7 });
  expect(run.lines).toContain("saved before");
  const { data, info } = await sharp(run.saved["screen.png"]).raw().toBuffer({ resolveWithObject: true });
  // The first three bytes of the raw picture are its first pixel, red as the clear colour.
  expect([info.width, info.height, ...data.subarray(0, 3)]).toEqual([96, 64, 255, 0, 0]);
});

test("a minute of play takes no minute", async () => {
  // Physics runs at 60 ticks a second by default, so tick 3600 is a minute of game time. Quitting
  // after 3610 frames leaves ten to spare.
  const minute = game(
    'func _physics_process(_delta: float) -> void:\n\tif Engine.get_physics_frames() == 3600: print("over")\n',
  );
  const { lines } = await runGame(minute, { args: ["--headless", "--fixed-fps", "60", "--quit-after", "3610"] });
  expect(lines).toContain("over");
});

test("a game that is talked to waits for each line", async () => {
  const echo = await startGame(
    game(`
func _process(_delta: float) -> void:
	var line := OS.read_string_from_stdin(1000)
	if line == "":
		get_tree().quit()
	else:
		print("heard ", line.strip_edges())
`),
    { args: ["--headless"] },
  );
  // Filters anew at each call, so that polling sees lines that arrive later.
  const heard = () => echo.lines.filter((line) => line.startsWith("heard"));
  for (const line of ["one", "two"]) {
    echo.send(line);
    await expect.poll(heard).toContain(`heard ${line}`);
  }
  // With the input closed the game reads an empty string, which its script takes as the sign to
  // quit.
  echo.closeInput();
  expect(await echo.ended).toMatchObject({ ended: "quit", exitCode: 0 });
});

test.each([
  ["hung", "while true:\n\t\tpass"],
  ["hung", 'while true:\n\t\tprint("again")'],
  ["hung", "OS.read_string_from_stdin(9)"],
  ["crashed", 'OS.crash("on purpose")'],
])("a game that %s by %j is reported, and the next one runs", async (how, line) => {
  // `line` stands in the function after one tab, so the body of a loop in the table brings two.
  const stuck = await startGame(game(`func _ready() -> void:\n\tprint("before")\n\t${line}\n`));
  // Seeing this line proves that the script had begun before it is stopped.
  await expect.poll(() => stuck.lines).toContain("before");
  // A crash ends the game without help; the others would go on or wait.
  if (how === "hung") stuck.stop();
  expect((await stuck.ended).ended).toBe(how);
  expect(await runGame(game("func _ready() -> void:\n\tget_tree().quit()\n"))).toMatchObject({ ended: "quit" });
});

test("scripts are compiled, and errors named with their file and line", async () => {
  // `boss.gd` knows `Enemy` only by its class name, so it compiles only if such names are found
  // across files.
  const sound = { "enemy.gd": "class_name Enemy extends Node2D\n", "boss.gd": "extends Enemy\nvar speed := 3\n" };
  expect(await compile(sound)).toEqual({ errors: [] });
  const { errors } = await compile({
    ...sound,
    "broken.gd": "extends Node\nfunc _ready() -> void:\n\tnothing_of_the_kind()\n",
  });
  // The message and its place may be on different lines, hence the joined text. The unknown call
  // is on the third line of the script.
  expect(errors.join("\n")).toMatch(/nothing_of_the_kind[\s\S]*res:\/\/broken\.gd:3/);
});
