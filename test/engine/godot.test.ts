/*
 * Installs the engine's program in a temporary folder and runs it as a child process on small
 * games written to disk, then checks exit codes, output and files. gameFolder makes a project,
 * start runs the program on it with its input open, and run closes the input and waits for the
 * end. The tests share one installation and one data folder. The last test deletes part of that
 * installation, so those that need it have to come earlier.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { installGodot } from "./install.ts";
import { scene } from "./project.ts";

let folder: string;
let godot: string;
/**
 * Holds ended processes as well; a signal to one of those does nothing.
 */
const started: ChildProcess[] = [];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "godot-"));
  godot = await installGodot(join(folder, "engine"));
});

afterAll(async () => {
  // Killed first, so that no game still writes to the folder while it is being removed.
  for (const child of started) child.kill("SIGKILL");
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

function start(game: string, args: string[], env: NodeJS.ProcessEnv = {}) {
  // Both variables point into the temporary folder, so that what games save doesn't land among the
  // files of whoever runs the tests. Values passed in env come last and win.
  const data = join(folder, "data");
  const child = spawn(godot, ["--path", game, ...args], {
    env: { ...process.env, XDG_DATA_HOME: data, HOME: data, ...env },
  });
  started.push(child);
  const printed = { out: "", error: "" };
  child.stdout.on("data", (text) => (printed.out += text));
  child.stderr.on("data", (text) => (printed.error += text));
  // The output grows in printed while the program runs, so a test can wait for a line. The result
  // copies it at "close", which comes after both streams have ended, so nothing is cut off.
  return { child, printed, ended: once(child, "close").then(([code, signal]) => ({ code, signal, ...printed })) };
}

function run(game: string, args: string[], env?: NodeJS.ProcessEnv) {
  const { child, ended } = start(game, args, env);
  // A game that reads its input gets the end of it at once instead of waiting.
  child.stdin.end();
  return ended;
}

/**
 * Files given under the same path replace the default ones. The two scenes name main.gd and
 * check.gd, which the caller has to supply if its game uses them.
 */
async function gameFolder(files: Record<string, string | Uint8Array>): Promise<string> {
  const game = await mkdtemp(join(folder, "game-"));
  const settings = 'config_version=5\n[application]\nconfig/name="Tower"\nrun/main_scene="res://main.tscn"\n';
  const all = {
    "project.godot": settings,
    "main.tscn": scene("main.gd", "Node"),
    "check.tscn": scene("check.gd", "Node"),
    ...files,
  };
  for (const [path, content] of Object.entries(all)) {
    await mkdir(dirname(join(game, path)), { recursive: true });
    await writeFile(join(game, path), content);
  }
  return game;
}

/**
 * A game that doesn't quit by itself ends after 600 frames, which is 10 seconds of its own time at
 * 60 frames a second.
 */
const HEADLESS = ["--headless", "--fixed-fps", "60", "--disable-vsync", "--quit-after", "600"];

test("a game has its pictures and class names once it was imported", async () => {
  const picture = await sharp({ create: { width: 4, height: 3, channels: 4, background: "red" } })
    .png()
    .toBuffer();
  const game = await gameFolder({
    "assets/hero.png": picture,
    "assets/torn.png": "no picture",
    "hero.gd":
      'class_name Hero extends Node\nfunc _init() -> void:\n\tprint(load("res://assets/hero.png").get_width())\n',
    "main.gd": "extends Node\nfunc _ready() -> void:\n\tadd_child(Hero.new())\n\tget_tree().quit(3)\n",
  });
  expect((await run(game, HEADLESS)).error).toMatch(/Identifier "Hero" not declared[\s\S]*res:\/\/main\.gd:3/);

  const first = await run(game, ["--headless", "--import"]);
  // A picture that can't be read is reported, yet the import as a whole still succeeds.
  expect(first).toMatchObject({ code: 0, error: expect.stringContaining("Error importing 'res://assets/torn.png'") });
  expect(first.out).toContain("hero.png");
  // The second import finds the picture unchanged and has no need to name it.
  expect((await run(game, ["--headless", "--import"])).out).not.toContain("hero.png");
  // 3 is what the script passes to quit, and 4 is the width of the picture.
  expect(await run(game, HEADLESS)).toMatchObject({ code: 3, out: expect.stringContaining("\n4\n") });
});

test("a game reads its input, and its files are there when it says so", async () => {
  const shots = join(folder, "shots");
  await mkdir(shots);
  const game = await gameFolder({
    "main.gd": `extends Node
func _ready() -> void:
	var folder := OS.get_cmdline_user_args()[0].get_slice("=", 1)
	var line := OS.read_string_from_stdin(100).strip_edges()
	var file := FileAccess.open(folder.path_join("a.txt"), FileAccess.WRITE)
	file.store_string(line)
	file.close()
	print("written ", folder)
	OS.read_string_from_stdin(100)
	FileAccess.open("user://save.txt", FileAccess.WRITE).store_string("level 2")
	get_tree().quit()
`,
  });
  // The window is drawn for real but far off the screen, with no sound.
  const drawn = ["--rendering-driver", "opengl3", "--windowed", "--position", "-4000,-4000", "--audio-driver", "Dummy"];
  const { child, printed, ended } = start(game, [...drawn, "--fixed-fps", "60", "--", `--plumora-shot-dir=${shots}`]);
  // The input stays open, so the game stops at its second read. That leaves time to look at its
  // file while it still runs.
  child.stdin.write("a move\n");
  await expect.poll(() => printed.out).toContain(`written ${shots}`);
  expect(await readFile(join(shots, "a.txt"), "utf8")).toBe("a move");
  // The end of the input lets the second read return; the game then saves and quits.
  child.stdin.end();
  expect(await ended).toMatchObject({ code: 0 });
  const saved = (await readdir(join(folder, "data"), { recursive: true })).find((path) => path.endsWith("save.txt"));
  // The folder of saved files carries the name from the project's settings.
  expect(saved).toContain("Tower");
});

test("a scene can be named, and says what is wrong with a script", async () => {
  const game = await gameFolder({
    "check.gd":
      'extends Node\nfunc _ready() -> void:\n\tprint("can ", load("res://boss.gd").can_instantiate())\n\tget_tree().quit()\n',
    "boss.gd": 'extends Node\nvar speed: int = "fast"\n',
  });
  // The scene takes the place of the main one, whose script this game doesn't have.
  const { out, error } = await run(game, ["--headless", "res://check.tscn"]);
  expect(out).toContain("can false");
  expect(error).toMatch(/^SCRIPT ERROR: Parse Error: .*"String".*\n.*res:\/\/boss\.gd:2/m);
});

test("a crash says where, and a program that is killed leaves nothing behind", async () => {
  const game = await gameFolder({
    "main.gd": `extends Node
func _process(_delta: float) -> void:
	print("playing")
	if OS.read_string_from_stdin(100) == "":
		OS.crash("on purpose")
`,
  });
  // The input is closed, so the first read gives an empty text, and that is what makes the script
  // crash.
  const crashed = await run(game, HEADLESS);
  // A process ended by a signal has no exit code.
  expect(crashed).toMatchObject({ code: null, signal: "SIGABRT" });
  expect(crashed.error).toMatch(
    /handle_crash: Program crashed with signal \d+\n[\s\S]*\[0\] _process \(res:\/\/main\.gd:5\)/,
  );

  // Here the input stays open, so the same script waits in its read and doesn't crash.
  const { child, printed, ended } = start(game, HEADLESS);
  await expect.poll(() => printed.out).toContain("playing");
  // A process can't catch this signal, so it gets no chance to clean up after itself.
  child.kill("SIGKILL");
  await ended;
  // What belonged to the program may take a moment to go, so the list is asked for until it is
  // empty.
  await expect.poll(() => processesWith(`godot-engine-${child.pid}`)).toEqual([]);
});

/**
 * Searches the command lines of the running processes. The text isn't passed to ps, so ps doesn't
 * find itself.
 */
async function processesWith(text: string): Promise<string[]> {
  const ps = spawn("ps", ["-eo", "args"]);
  let out = "";
  ps.stdout.on("data", (lines) => (out += lines));
  await once(ps, "close");
  return out.split("\n").filter((line) => line.includes(text));
}

test("exports are made from the project's presets, and refused for a reason", async () => {
  const preset = (n: number, name: string) =>
    `[preset.${n}]\n\nname="${name}"\nplatform="${name}"\n\n[preset.${n}.options]\n\n`;
  // The .gdignore file is there for its folder as well: an export into a folder that doesn't exist
  // is refused.
  const game = await gameFolder({
    "main.gd": "extends Node\n",
    "export_presets.cfg": `${preset(0, "Web")}html/head_include="<script>\nlet own = \\"head\\";\n</script>"\n\n${preset(1, "Windows Desktop")}`,
    "build/web/.gdignore": "",
  });
  const made = join(game, "build", "web");
  expect(await run(game, ["--headless", "--export-debug", "Web", join(made, "index.html")])).toMatchObject({
    code: 0,
    error: "",
  });
  // The preset holds these quotes with backslashes, which must be gone in the page.
  expect(await readFile(join(made, "index.html"), "utf8")).toContain('let own = "head";');
  expect(await readdir(made)).toEqual(expect.arrayContaining(["index.pck", "index.wasm", "index.js"]));

  const refused = async (...args: string[]) => (await run(game, ["--headless", ...args])).error;
  expect(await refused("--export-release", "Linux", "game")).toContain("Invalid export preset name: Linux");
  // Takes the templates away after the web export has used them; the preset is still valid, so the
  // missing template is what gets reported.
  await rm(join(folder, "engine", "4.7.2", "editor_data"), { recursive: true });
  expect(await refused("--export-release", "Windows Desktop", "a.exe")).toMatch(
    /No export template found[\s\S]*windows_release/,
  );
});
