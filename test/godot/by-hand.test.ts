/*
 * Checks two promises to people who own a game folder: what they changed by hand outlasts the
 * studio's updates, and what players saved outlasts a rename. A small game is written to disk,
 * brought up to date or played by several routes, and then judged by its project.godot, its kept
 * copies and the files that it leaves in its user folder. The tests share one Games, and each
 * points XDG_DATA_HOME at its own folder to find those files.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { playNative } from "../../src/main/godot/builds/native-play.ts";
import { encodePng } from "../../src/main/imaging/files.ts";
import { fromRects } from "../../src/main/imaging/testing/small-pictures.ts";
import { sine, sound } from "../../src/main/sound/testing/sounds.ts";
import { encodePcmWav } from "../../src/main/sound/wav.ts";
import { loadDesignValue } from "../../src/shared/design/load.ts";
import { scene } from "../engine/project.ts";
import { runGame, userFolder } from "../engine/run.ts";
import { Games } from "./games.ts";

let games: Games;
beforeAll(async () => {
  games = await Games.open();
});
afterAll(() => games.close());
// The tests stub XDG_DATA_HOME as they go, so it is put back after each one and can't carry over
// into the next.
afterEach(() => {
  vi.unstubAllEnvs();
});

/** Counts the days that it is played. Whoever plays it leaves at once. */
const MAIN = `extends Node2D
func _ready() -> void:
	var day := int(FileAccess.get_file_as_string("user://day.txt")) + 1
	FileAccess.open("user://day.txt", FileAccess.WRITE).store_string(str(day))
	print("day ", day)
	if OS.get_cmdline_user_args().is_empty():
		get_tree().quit()
`;
/** What somebody has set up in the engine's editor, as the game finds it. */
const USES_IT = `${MAIN}	var settings := ["display/window/size/mode", "rendering/anti_aliasing/quality/msaa_2d", "application/config/icon"]
	var dash := InputMap.action_get_events("dash").map(func(event: InputEvent) -> String: return event.get_class())
	print("by hand ", [Score.best, dash] + settings.map(func(key: String) -> Variant: return ProjectSettings.get_setting(key)))
	FileAccess.open("user://window.txt", FileAccess.WRITE).store_string(str(ProjectSettings.get_setting(settings[0])))
`;

const AT = "2026-03-01T10:00:00Z";

/**
 * Opens a game whose design names a picture and a sound, and writes both files, the scene and its
 * script before the first update, so that the update finds them in place.
 */
async function openFox() {
  const image = { id: "img_crate", source: "uploaded", createdAt: AT };
  const bell = { id: "bell", key: "bell", name: "Bell", source: "uploaded", file: ".plumora/sounds/bell.wav" };
  const design = loadDesignValue(
    {
      ...{ version: 3, schemaRev: 4, title: "Fox", sounds: [bell] },
      board: [{ id: "n_crate", key: "crate", name: "Crate", kind: "prop", image }],
      mechanics: [{ id: "m_run", name: "Run", numbers: [{ key: "speed", label: "Speed", value: 4 }] }],
    },
    { path: "fox" },
  ).design;
  const fox = await games.openGame(design);
  const put = async (path: string, content: string | Uint8Array) => {
    await mkdir(dirname(join(fox.dir, path)), { recursive: true });
    await writeFile(join(fox.dir, path), content);
  };
  await put(".plumora/images/img_crate.png", await encodePng(fromRects(20, 20, [0, 0, 20, 20, "G"])));
  await put(".plumora/sounds/bell.wav", encodePcmWav(sound(0.2, sine(440, -20))));
  await put("scenes/main.tscn", scene("game/main.gd"));
  await put("game/main.gd", MAIN);
  await fox.content.update();
  const play = () =>
    playNative(fox.project, { godotWindow: undefined, async setGodotWindow() {} }, join(games.folder, "play"));
  return { ...fox, put, play, rename: (title: string) => fox.session.edit({ type: "rename", title }) };
}

test("what somebody made in the engine's editor is in the game or kept, whoever brings it up to date", async () => {
  const { dir, session, content, build, put, play } = await openFox();
  const data = join(games.folder, "by hand");
  vi.stubEnv("XDG_DATA_HOME", data);
  const window = join(data, "godot", "app_userdata", "Fox", "window.txt");
  const read = (path: string) => readFile(join(dir, path), "utf8");
  const pad =
    'Object(InputEventJoypadButton,"resource_local_to_scene":false,"device":-1,"button_index":1,"script":null)';
  // A replace that finds no match changes nothing and raises no error. If a section header were
  // missing, the toContain checks in the loop below would be what fails.
  const settings = (await read("project.godot"))
    .replace("[autoload]\n", '[autoload]\n\nScore="*res://score.gd"')
    .replace("[display]\n", "[display]\n\nwindow/size/mode=3")
    .replace(
      "[rendering]\n",
      `[input]\n\ndash={\n"deadzone": 0.5,\n"events": [${pad}\n]\n}\n\n[rendering]\n\nanti_aliasing/quality/msaa_2d=2`,
    )
    .replace('config/icon="res://icon.png"', 'config/icon="res://own.png"');
  const crate = await encodePng(fromRects(20, 20, [0, 0, 20, 20, "R"]));
  const files = {
    "assets/crate.png": crate,
    "icon.png": crate,
    "assets/sounds/bell.wav": "another",
    "data/tuning.json": "{}",
  };
  const updates: Record<string, () => Promise<unknown>> = {
    "Update game": () => content.update(),
    "Play in window": async () => {
      await play();
      // A missing window.txt reads as empty text, so the poll goes on until the game has written
      // its window mode, 3. Without the wait, the next round could overwrite project.godot before
      // this game has read it.
      await expect.poll(() => readFile(window, "utf8").catch(() => "")).toBe("3"); // it reads its files once it has begun
    },
    "an AI's run": async () => {
      const { errors, output } = await build.runExternal({ seconds: 0.5 });
      expect(errors).toEqual([]);
      // In order: best from the Score autoload, the class of the event bound to dash, the window
      // mode, which is 0 here although project.godot says 3, then msaa_2d and the icon.
      expect(output).toContain('by hand [12, ["InputEventJoypadButton"], 0, 2, "res://own.png"]'); // never over the whole screen
    },
  };
  await put("score.gd", "extends Node\nvar best := 12\n");
  await put("own.png", crate);
  await put("game/main.gd", USES_IT);
  for (const [n, [name, update]] of Object.entries(updates).entries()) {
    await put("project.godot", settings);
    // The round number makes each round's contents new: the sound is another0, then another1. A
    // picture gains one byte behind its PNG data, which still decodes.
    for (const [path, file] of Object.entries(files))
      await put(path, typeof file === "string" ? `${file}${n}` : Buffer.concat([file, Buffer.from([n])]));
    session.refreshed++; // they come back to the studio
    await update();
    for (const set of ["Score=", "window/size/mode=3", "InputEventJoypadButton", "msaa_2d=2", "own.png"]) {
      expect(await read("project.godot"), name).toContain(set);
    }
    // The first round keeps a file under its own path, later ones add a number from 2 up:
    // icon.png, icon-2.png, icon-3.png.
    const copies = Object.keys(files).map(
      (path) => `.plumora/kept/${n === 0 ? path : path.replace(".", `-${n + 1}.`)}`,
    );
    // The list grows from round to round, so only its last four entries belong to this one. Both
    // sides are sorted because the order within a round doesn't matter.
    expect(session.build.keptCopies?.slice(-copies.length).toSorted(), name).toEqual(copies.toSorted());
  }
  expect((await (await build.ensureExternalWorkspace()).check()).errors).toEqual([]);
  await session.close();
});

test("a game that is renamed twice goes on where its players left it", async () => {
  const { dir, session, content, play, rename } = await openFox();
  const data = join(games.folder, "days");
  vi.stubEnv("XDG_DATA_HOME", data);
  const day = join(data, "godot", "app_userdata", "Fox", "day.txt");
  let web: Record<string, Uint8Array> = {};
  const places = new Set<string>();
  for (const [n, title] of ["Fox", "Vixen", "The vixen's den"].entries()) {
    await rename(title);
    await content.update();
    // Each run gets the files that the run before it saved. Printing day 3 under the third title
    // therefore needs the day.txt that was written under the second.
    const run = await runGame(dir, { saved: web, args: ["--headless"] });
    expect(run.lines).toContain(`day ${n + 1}`);
    web = run.saved;
    places.add(userFolder("", new Map([["project.godot", await readFile(join(dir, "project.godot"))]])));
    await play();
    // The native game keeps its own count on disk, apart from the web one, and its path says Fox
    // in all three rounds.
    await expect.poll(() => readFile(day, "utf8").catch(() => "")).toBe(`${n + 1}`);
  }
  expect([...places]).toEqual(["/godot/app_userdata/Fox"]);
  await session.close();
});
