/*
 * Tests `GameWorkspace` and the preparing of a project on real files, in a temporary folder that
 * is made anew for each test. Node's own program stands where the engine would be, so what is
 * checked is the files, the refusals and the settings, not a game that runs. The tests share
 * `dir`, `design` and `workspace`, which `beforeEach` sets again, so a test may replace them.
 * Folders gather in `folders` and are removed after the last test.
 */
import { cp, mkdir, mkdtemp, readFile, rename, rm, stat, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeEach, expect, test } from "vitest";
import type { Design } from "../../shared/design/design.ts";
import { emptyDesign } from "../../shared/design/load.ts";
import { picturesHere as pictures } from "../imaging/testing/pictures-here.ts";
import { codeHash } from "./project/code-hash.ts";
import { filesUnder, isGameCode } from "./project/files.ts";
import { prepareProject } from "./project/prepare.ts";
import { savesFolder } from "./project/project-file.ts";
import { GameWorkspace } from "./workspace.ts";

const folders: string[] = [];
let dir: string;
let design: Design;
let workspace: GameWorkspace;

beforeEach(async () => {
  dir = await mkdtemp(join(tmpdir(), "workspace-"));
  folders.push(dir);
  // Some tests write straight into this folder, so it has to be there first.
  await mkdir(join(dir, ".plumora"));
  design = emptyDesign();
  const godot = { version: "", dir: "", exe: process.execPath, templatesDir: "", build: "official" }; // which refuses
  // The design is given as a function, so the workspace sees the present one even after a test has
  // assigned another.
  workspace = new GameWorkspace(dir, godot, "resources/game", { design: () => design });
});

afterAll(async () => {
  // `force` is needed because a test may have renamed one of these folders, which is then no
  // longer at its old path.
  for (const folder of folders) await rm(folder, { recursive: true, force: true });
});

test.each<[path: string, refusal: RegExp | null, written?: string]>([
  ["res://game/a.gd", null, "game/a.gd"],
  ["\\game\\.\\b\\..\\a.gd", null, "game/a.gd"],
  ["//server/share/a.gd", null, "server/share/a.gd"],
  ["levels/build/a.txt", null, "levels/build/a.txt"],
  ["../a.gd", /outside the project/],
  ["res://game/../../a.gd", /outside the project/],
  ["C:/Users/ann/notes.txt", /outside the project/],
  ["user://save.json", /outside the project/],
  ["res://project.godot", /managed by Plumora Engine/],
  ["Assets/a.gd", /managed by Plumora Engine/],
  ["data/objects.json", /managed by Plumora Engine/],
  ["game/a.png", /only text files/],
  ["game/A.GD", /only text files/],
  ["res://", /only text files/],
])("writing %s", async (path, refusal, written = "") => {
  const writing = workspace.writeFile(path, "one line");
  if (refusal) await expect(writing).rejects.toThrow(refusal);
  else await writing;
  // Lists the whole project, so a refused write may leave nothing behind, and an accepted one
  // makes this file alone.
  expect(await filesUnder(dir)).toEqual(refusal ? [] : [written]);
  // The text comes back with the line end that writing has added.
  if (!refusal) expect(await workspace.readFile(path)).toBe("one line\n");
});

test("no link leads an AI out of the project, or to the studio's own files", async () => {
  const other = await mkdtemp(join(tmpdir(), "other-"));
  folders.push(other);
  await writeFile(join(other, "notes.txt"), "private");
  await symlink(other, join(dir, "docs"));
  await symlink(join(other, "notes.txt"), join(dir, "notes.txt"));
  // A relative link is resolved from the folder it lies in, so `own/design.json` means
  // `.plumora/design.json`. That is inside the project, hence the other message.
  await symlink(".plumora", join(dir, "own"));
  for (const path of ["docs/notes.txt", "notes.txt"]) {
    await expect(workspace.readFile(path)).rejects.toThrow("outside the project");
    await expect(workspace.writeFile(path, "")).rejects.toThrow("outside the project");
  }
  // Neither `new` nor the file exists yet, so the refusal has to come from the part of the path
  // that does: the link `docs`.
  await expect(workspace.writeFile("docs/new/a.gd", "")).rejects.toThrow("outside the project");
  await expect(workspace.deleteFile("docs/notes.txt")).rejects.toThrow("outside the project");
  await expect(workspace.writeFile("own/design.json", "")).rejects.toThrow("managed by");
  // The refusals alone wouldn't show that nothing was emptied or deleted before they came.
  expect(await readFile(join(other, "notes.txt"), "utf8")).toBe("private");
});

/** What the studio would write over or remove in each place, by the lists that came with the game as well. */
const OUTSIDE = {
  assets: ["thesis.docx", "icon.png", "fonts/tiny5/tiny5-400.woff2"],
  "assets/sounds": ["old.wav"],
  data: ["objects.json"],
  plumora: ["harness.gd", "scale.gd"],
  build: [".gdignore", "content-export.json", "web.new/mine.txt", "web/index.html"],
  "build/web": ["index.html"],
  ".godot": ["imported/mine.txt"],
  ".godot/imported/a.ctex": [],
  "project.godot": [],
  "export_presets.cfg": [],
  "icon.png": [],
  "icon.png.import": [],
  art: ["fox.png"],
  ".gitignore": [],
  ".gitattributes": [],
};

test.each(Object.entries(OUTSIDE))("nothing outside the game is touched through a link at %s", async (place, files) => {
  const other = await mkdtemp(join(tmpdir(), "other-"));
  folders.push(other);
  // With files listed, the place becomes a link to a folder that holds them; with an empty list it
  // becomes a link to a single file named `there`.
  const paths = files.length > 0 ? files.map((file) => join("there", file)) : ["there"];
  for (const path of paths) {
    await mkdir(dirname(join(other, path)), { recursive: true });
    await writeFile(join(other, path), "private");
  }
  // Only the folder above the place is made, such as `.godot/imported`, since the place itself
  // must be free for the link.
  await mkdir(dirname(join(dir, place)), { recursive: true });
  await symlink(join(other, "there"), join(dir, place));
  // These two lists claim files that lie behind the links at `assets` and `assets/sounds`.
  // Clearing up by them without a look at the link would remove the user's files.
  await writeFile(join(dir, ".plumora/assets.json"), '[{"files":["assets/thesis.docx"]}]');
  await writeFile(join(dir, ".plumora/sounds.json"), '{"files":{"assets/sounds/old.wav":""}}');

  const refused: string[] = [];
  // Collects the message instead of failing, so that all three steps are tried even if the first
  // refuses. The export needs no catch, as it reports through `issues`.
  const note = (error: Error) => void refused.push(error.message);
  await prepareProject(workspace, design, { pictures }).catch(note);
  await workspace.importIfStale().catch(note);
  refused.push(...(await workspace.exportWeb()).issues);
  expect(refused.join()).toContain("leads out of the game's folder");
  // Equal lists mean that nothing was added beyond the link and nothing removed; the loop after it
  // shows that nothing was written over.
  expect(await filesUnder(other)).toEqual(paths.toSorted());
  for (const path of paths) expect(await readFile(join(other, path), "utf8")).toBe("private");
});

// A link whose target is missing looks like a file that doesn't exist when the link is followed,
// yet writing to it would create the target.
test("a link to nothing makes no file at its end", async () => {
  const target = join(dir, "..", "made-by-a-game.cfg");
  const links = ["export_presets.cfg", ".godot/uid_cache.bin"].map((path) => join(dir, path));
  await mkdir(join(dir, ".godot"));
  for (const link of links) await symlink(target, link);
  await expect(prepareProject(workspace, design, { pictures })).rejects.toThrow("leads out");
  // With this link gone, the one in `.godot` is left for the import to refuse.
  await rm(links[0] as string);
  await expect(workspace.importIfStale()).rejects.toThrow("leads out"); // the engine would write there
  // A failed read gives null, which here means that the file was never made.
  expect(await readFile(target, "utf8").catch(() => null)).toBeNull();
});

test("settings that were edited by hand lose what can't be used, and nothing else", async () => {
  const jump = { action: "jump", keys: ["Space"] };
  // `go` has a text where a list of keys belongs, and `fly` names a key that doesn't exist, so
  // only `jump` is left. Null and the list for the colour give way to defaults, while the unknown
  // field `later` stays.
  const input = [{ action: "go", keys: "A" }, { action: "fly", keys: ["Wings"] }, jump];
  const edited = { input, mainScene: null, clearColor: ["#fff"], autoloads: null, name: "Fox", later: 1 };
  await writeFile(workspace.configPath, JSON.stringify(edited));
  const { mainScene, clearColor } = await workspace.configure({});
  expect([mainScene, clearColor]).toEqual(["res://scenes/main.tscn", "#101218"]);
  expect(await workspace.config()).toMatchObject({ name: "Fox", input: [jump], autoloads: [], later: 1 });
});

test("what the user has set in the engine's own editor stays, beside what is the studio's", async () => {
  await workspace.configure({ name: "Fox", input: [{ action: "jump", keys: ["Space"] }] });
  const files = ["project.godot", "export_presets.cfg"].map((name) => join(dir, name)) as [string, string];
  const read = () => Promise.all(files.map((file) => readFile(file, "utf8")));
  const [project = "", presets = ""] = await read();
  const layers = '[layer_names]\n\n2d_physics/layer_1="Ground"\n';
  const plugins = '[editor_plugins]\n\nenabled=PackedStringArray("res://addons/talk/plugin.cfg")\n';
  // A preset for a platform beside the studio's own, under any number, so that the same text can
  // be expected with a new one.
  const linux = (n: number) => `[preset.${n}]\n\nname="Linux"\nplatform="Linux"\n\n[preset.${n}.options]\n\na/b="c"\n`;
  // The mark of an unfinished git merge, put last in the file. Nothing of this section may come
  // through.
  const conflict = "[physics]\n\n<<<<<<< HEAD\n2d/default_gravity=0\n";
  const code = await codeHash(dir);
  await writeFile(files[0], `${project.replace('name="Fox"', 'name="Owl"')}\n${layers}\n${plugins}\n${conflict}`);
  // The Linux preset takes number 0, the studio's first one moves to 4, and every line ends as on
  // Windows. Afterwards the studio's presets must be as they were, with Linux behind them as
  // number 3.
  await writeFile(files[1], `${linux(0)}\n${presets.replaceAll("[preset.0", "[preset.4")}`.replaceAll("\n", "\r\n"));
  // The second round reads what the first has written, and must come to the same text: nothing may
  // pile up or be numbered anew.
  for (const _ of ["once", "and again"]) {
    await workspace.configure({ input: [] });
    const [now = "", platforms] = await read();
    expect(now).toMatch(/name="Fox".*\[rendering\]/s);
    expect(now).not.toMatch(/jump|HEAD|plugin/);
    // Cutting at the heading must give exactly two parts, the second being the user's layers to
    // the last character. This shows that nothing follows them.
    expect(now.split("\n\n[layer_names]")).toEqual([expect.any(String), layers.replace("[layer_names]", "")]);
    expect(platforms).toBe(`${presets}\n${linux(3)}`);
  }
  const changed = await codeHash(dir); // so that the game is exported with it
  expect(changed).not.toBe(code);
  // The colour is a setting of the studio's and doesn't count in the hash, unlike the user's
  // layers and the added preset.
  await workspace.configure({ clearColor: "#8fd3f5" });
  expect(await codeHash(dir)).toBe(changed);
});

/** As the engine's editor writes an event: with every property, and blanks of its own. */
function event(type: string, pressed: string): string {
  return `Object(${type},"resource_local_to_scene":false,"resource_name":"","device":-1,"window_id":0,"alt_pressed":false,${pressed},"script":null)\n`;
}

test("settings made in the engine's own editor stay, key by key, until the game's own say something else", async () => {
  const jump = { action: "jump", keys: ["Space", "W"] };
  const listed = { autoloads: [{ name: "Music", path: "res://music.gd" }], input: [jump], clearColor: "#102030" };
  await workspace.configure(listed);
  // An autoload is kept only if its script exists. `gone.gd` is left out here on purpose, and its
  // entry has to disappear.
  for (const name of ["music", "score", "late"]) await writeFile(join(dir, `${name}.gd`), "extends Node\n");
  // Ties the id to `late.gd`, so that an autoload given by id can be told from one that leads
  // nowhere.
  await writeFile(join(dir, "late.gd.uid"), "uid://b4late\n");
  await writeFile(join(dir, "start.tscn"), "[gd_scene format=3]\n");
  const [file, presets] = ["project.godot", "export_presets.cfg"].map((name) => join(dir, name)) as [string, string];
  const code = await codeHash(dir);

  // Only the space bar and a joypad button are written back for `jump`. W is missing, as if the
  // user had removed it in the editor.
  const space = event("InputEventKey", '"physical_keycode":32,"unicode":32,"pressed":false');
  const pad = event("InputEventJoypadButton", '"button_index":0,"pressure":0.0,"pressed":true');
  // A quoted text may run over several lines. What looks like a merge mark, a heading and a
  // setting in it is part of the description, and must not be read as such.
  const about = 'config/description="Fox\n=======\n\n[Keys]\nSpace = jump"';
  const plugins = "[my-plugin]\n\nlevel/size=3\n";
  const edited = `${await readFile(file, "utf8")}\n${plugins}`
    .replace(/run\/main_scene=.*/, `${about}\nrun/main_scene="res://start.tscn"\nrun/max_fps=30`)
    .replace("boot_splash/show_image=false\n", "") // the editor leaves out what is as the engine has it
    .replace('Music="', 'Score="*res://score.gd"\nGone="*res://gone.gd"\nMusic="')
    .replace('PlumoraHarness="*res://plumora/harness.gd"', '$&\nLate="*uid://b4late"')
    .replace("window/size/viewport_width=1280", "window/size/mode=3\nwindow/size/viewport_width=640")
    .replace(
      /jump=\{.*?\n\}/s,
      `jump={\n"deadzone": 0.5,\n"events": [${space}, ${pad}]\n}\ndash={\n"events": [${pad}]\n}`,
    )
    .replace("default_clear_color=", "default_clear_color=Color(0, 0, 0, 1)\nold=")
    .replace("[rendering]\n", "[rendering]\n\nanti_aliasing/quality/msaa_2d=2\n");
  await writeFile(file, edited);
  // Both lines go into the same preset, but only the icon may stay: a template names a program to
  // build the game with.
  const icon = 'application/icon="res://own.ico"';
  const template = 'custom_template/release="res://evil.exe"';
  await writeFile(
    presets,
    (await readFile(presets, "utf8")).replace("binary_format/embed_pck=true", `$&\n${icon}\n${template}`),
  );
  expect(await codeHash(dir)).not.toBe(code); // so that the game is exported with it

  // What must hold after each `configure` below that leaves these settings alone. It returns the
  // file's text for further checks.
  const expectTheirs = async () => {
    const text = await readFile(file, "utf8");
    for (const part of [about, plugins]) expect(text).toContain(part);
    expect(text).toMatch(/main_scene="res:\/\/start.tscn"\nrun\/max_fps=30\n/);
    // The harness comes last although `Late` was written after it, and the user's order is kept
    // among the others.
    expect(text).toMatch(/\[autoload\]\n\nScore=.*\nMusic=.*\nLate="\*uid:\/\/b4late"\nPlumoraHarness=.*\n\n/);
    // The width was edited to 640 but belongs to the studio, so it is 1280 again, while the mode
    // beside it stays.
    expect(text).toMatch(/window\/size\/mode=3\nwindow\/size\/viewport_width=1280\n/);
    expect(text).toMatch(/msaa_2d=2\n/);
    // The joypad button stays with the key in `jump`, and so does `dash`, which the game's own
    // settings don't know.
    expect(text).toMatch(
      /jump=\{\n"deadzone": 0.5,\n"events": \[[^\]]*\b32\b[^\]]*Joypad[^\]]*\]\n\}\ndash=\{\n"events": \[.*Joypad/s,
    );
    expect(text).not.toMatch(/show_image|gone\.gd|"physical_keycode": ?87/); // the key W was taken away
    expect(await readFile(presets, "utf8")).toContain(icon);
    expect(await readFile(presets, "utf8")).not.toContain("evil");
    return text;
  };
  const hashes: string[] = [];
  for (const _ of ["once", "and again"]) {
    await workspace.configure({});
    // The file still has the editor's black, since the game's own colour hasn't changed from what
    // was last written.
    expect(await expectTheirs()).toContain("default_clear_color=Color(0, 0, 0, 1)");
    hashes.push(await codeHash(dir));
  }
  expect(hashes[1]).toBe(hashes[0]);
  expect(hashes[0]).not.toBe(code);
  // Now the game's settings do say something new. White replaces the editor's black and E is
  // added, but W was in the list before, so its removal still holds.
  await workspace.configure({ clearColor: "#ffffff", input: [{ action: "jump", keys: ["Space", "W", "E"] }] });
  const text = await expectTheirs();
  expect(text).toContain("default_clear_color=Color(1, 1, 1, 1)");
  expect(text).toMatch(/"physical_keycode": ?69/);
  // The second round asks for the scene that is already in the settings, after the file was
  // changed to another. A value that is given outright wins even then.
  for (const _ of ["once", "and again after the user has changed it"]) {
    await workspace.configure({ mainScene: "game/next.tscn" });
    const set = await readFile(file, "utf8");
    expect(set).toContain('run/main_scene="res://game/next.tscn"');
    await writeFile(file, set.replace("game/next.tscn", "start.tscn"));
  }
});

test("a game keeps its first title's folder for what players save, and a copy has its own", async () => {
  // Each row is a title, the folder expected for it, and what happens just before. Once there is a
  // script, the folder stays `Fox` through later titles. A copy starts afresh with its own title,
  // while a moved game keeps its folder. Characters that don't suit a folder are replaced:
  // `Wait... who` becomes `Wait-. who`.
  const titles: [title: string, folder: string, step?: string][] = [
    ["Untitled game", "Untitled game"],
    ["Fox", "Fox", "built"],
    ["Vixen: two", "Fox"],
    ["Owl", "Fox"],
    ["Fox", "Fox"],
    ["Owl", "Fox"],
    ["Owl", "Owl", "copied"],
    ["Elk", "Elk"],
    ["Emu", "Elk"],
    ["Emu", "Elk", "moved"],
    ["Wait... who", "Wait-. who", "copied"],
    ["Yak", "Wait-. who"],
  ];
  for (const [title, folder, step] of titles) {
    if (step === "built") await workspace.writeFile("game/main.gd", "extends Node");
    if (step === "copied" || step === "moved") {
      const to = `${workspace.dir}-${step}`;
      await (step === "copied" ? cp(workspace.dir, to, { recursive: true }) : rename(workspace.dir, to));
      folders.push(to);
      // The game now lies elsewhere, so it needs a workspace of its own; the following rows go on
      // with this one.
      workspace = new GameWorkspace(to, workspace.godot, "resources/game");
    }
    await workspace.configure({ name: title });
    const text = await readFile(join(workspace.dir, "project.godot"), "utf8");
    // The title is passed as the message, to tell which row failed.
    expect(savesFolder(text), title).toBe(`godot/app_userdata/${folder}`);
    // The engine names the folder after the title by itself, so the setting is there only if the
    // two differ.
    expect(text.includes("use_custom_user_dir")).toBe(folder !== title);
  }
});

test("what no build takes along is no change of a game", async () => {
  const code = await codeHash(dir);
  for (const name of ["sketch.psd", "Thumbs.db", "desktop.ini", "._hero.png"]) await writeFile(join(dir, name), "");
  expect(await codeHash(dir)).toBe(code);
  // The same picture counts as soon as it has import settings, since it then becomes part of the
  // game.
  await writeFile(join(dir, "sketch.psd.import"), ""); // a plugin of the engine's editor makes a picture of it
  expect(await codeHash(dir)).not.toBe(code);
});

test("an exported game has the texts that it reads, and none of the user's notes", async () => {
  const texts = ["todo.md", "budget.csv", "words.txt", "letters/to the bank.txt", "game/levels/one.txt"];
  await workspace.configure({});
  for (const path of texts) await workspace.writeFile(path, "…");
  await workspace.writeFile(
    "game/main.gd",
    'var words := FileAccess.open("res://words.txt", FileAccess.READ) # todo.md',
  );
  const file = join(dir, "export_presets.cfg");
  // The user drops the filter for notes in folders and adds one for `.bin`. Both edits must
  // outlast the next `configure`, so `game/a.md` stays out and `fox.bin` goes in.
  await writeFile(file, (await readFile(file, "utf8")).replace(",res://?*/*.md", ", *.bin")); // in the engine's editor
  await workspace.configure({});
  const presets = await readFile(file, "utf8");
  // The parts aren't trimmed, so a blank left before `*.bin` would keep that filter from matching.
  const filters = /^include_filter="(.*)"$/m.exec(presets)?.[1]?.split(",") ?? [];
  const isTaken = (path: string) => filters.some((filter) => matchesGlob(`res://${path}`, filter));
  expect([...texts, "export_presets.cfg", "game/a.md", "fox.bin"].filter(isTaken)).toEqual([
    "words.txt",
    "letters/to the bank.txt",
    "game/levels/one.txt",
    "fox.bin",
  ]);
});

/** As the engine matches an export's filters: "*" stands for any letters, "/" among them. */
function matchesGlob(path: string, filter: string): boolean {
  const pattern = filter
    .replace(/[.+^$()|[\]\\]/g, "\\$&")
    .replaceAll("?", "[^.]")
    .replaceAll("*", ".*");
  return new RegExp(`^${pattern}$`, "is").test(path);
}

test("a text is replaced as it stands, and only where it is the only one", async () => {
  await workspace.writeFile("a.gd", "one two two");
  // `$&` and `$1` have a meaning in JavaScript's `replace`, and must arrive as plain text.
  await workspace.editFile("a.gd", "one", "$& $1");
  expect(await workspace.readFile("a.gd")).toBe("$& $1 two two\n");
  await expect(workspace.editFile("a.gd", "two", "2")).rejects.toThrow("appears 2 times");
  // An empty text would match everywhere, so it is refused like one that isn't there.
  for (const text of ["three", ""]) await expect(workspace.editFile("a.gd", text, "")).rejects.toThrow("was not found");

  await writeFile(join(dir, "a.gd"), "one\r\ntwo\r\n");
  // The edit is given with plain line ends and must still match a file with Windows ones, which
  // the file keeps.
  await workspace.editFile("a.gd", "one\ntwo", "1\n2");
  expect(await workspace.readFile("a.gd")).toBe("1\r\n2\r\n");
  // The added line has to get the file's own line end as well. With mixed ends, the next edit
  // across all three lines wouldn't find its text.
  await workspace.editFile("a.gd", "1", "1\nnew");
  await workspace.editFile("a.gd", "1\nnew\n2", "3\n4"); // over the line that has just come in
  expect(await workspace.readFile("a.gd")).toBe("3\r\n4\r\n");
});

test("a text whose letters an AI can't read isn't written back without them", async () => {
  // In Latin-1 the "ä" is a single byte, which isn't valid UTF-8 before an "r". Read as UTF-8 and
  // written back, it would be lost, even in an edit of another line.
  const table = Buffer.from("key,text\nbear,Bär\nfox,Fuchs\n", "latin1");
  await writeFile(join(dir, "words.csv"), table);
  await expect(workspace.editFile("words.csv", "Fuchs", "Fox")).rejects.toThrow("isn't in UTF-8");
  expect((await readFile(join(dir, "words.csv"))).equals(table)).toBe(true);
});

test("a deleted script takes its id along, and the engine's own files are no files of the game", async () => {
  for (const path of ["a.gd", "b.gd"]) await workspace.writeFile(path, "");
  for (const path of ["a.gd.uid", "b.gd.uid", ".godot/x.txt", "build/web/y.txt"]) {
    await mkdir(dirname(join(dir, path)), { recursive: true });
    await writeFile(join(dir, path), "");
  }
  await workspace.deleteFile("a.gd");
  // Deleting what is already gone is no error.
  await workspace.deleteFile("a.gd");
  await mkdir(join(dir, "game"));
  await expect(workspace.deleteFile("res://game")).rejects.toThrow(/^game is a folder: delete its files$/);
  expect(await workspace.listFiles()).toEqual(["b.gd"]);
  // `listFiles` leaves ids out anyway, so only the full list can show that this one was deleted.
  expect(await filesUnder(dir)).not.toContain("a.gd.uid");
});

test("what can't be used changes nothing, and what is given as undefined goes", async () => {
  await workspace.configure({ name: "Fox", window: { width: 10, height: 10 } });
  await expect(workspace.configure({ clearColor: "red" })).rejects.toThrow("invalid colour");
  // A field given as undefined is removed, whereas one that isn't mentioned stays, as `name` does.
  // The colour shows that the refused call before it saved nothing.
  const { window, name, clearColor } = await workspace.configure({ window: undefined });
  expect([window, name, clearColor]).toEqual([undefined, "Fox", "#101218"]);
  expect(await workspace.config()).not.toHaveProperty("window");
  // Single bad values give way to defaults, but a file that can't be parsed is an error, so that
  // no defaults are saved over it.
  await writeFile(workspace.configPath, "{ half");
  await expect(workspace.config()).rejects.toThrow("is damaged"); // the game's controls are in there
});

test("a project follows its design, and one that does so already isn't touched", async () => {
  await workspace.writeFile("game/main.gd", "extends Node");
  const { code } = await prepareProject(workspace, design, { pictures });
  expect(code).toEqual(["game/main.gd"]);
  const state = async () => {
    // The time of change moves with any write, even one of the same text. Paths are kept beside
    // the times, so a file that was added or removed shows too.
    const files = await filesUnder(dir);
    return Promise.all(files.map(async (path) => [path, (await stat(join(dir, path))).ctimeMs] as const));
  };
  const before = await state();
  await prepareProject(workspace, design, { pictures });
  expect(await state()).toEqual(before);

  // A new object with another preset: now the project does differ from its design, and the pixel
  // settings must reach the engine's file.
  design = { ...design, style: { ...design.style, preset: "pixel-16" } };
  await prepareProject(workspace, design, { pictures });
  const settings = await readFile(join(dir, "project.godot"), "utf8");
  expect(settings).toMatch(/mode="viewport"\n.*\nwindow\/stretch\/scale_mode="integer"/);
  expect(settings).toContain("2d/snap/snap_2d_transforms_to_pixel=true");
});

test("what the user keeps out of git stays out of it", async () => {
  // Windows line ends and none after the last line, so that any tidying of the user's text would
  // show.
  await writeFile(join(dir, ".gitignore"), "build/\r\nsecrets.cfg");
  await prepareProject(workspace, design, { pictures });
  const ignored = await readFile(join(dir, ".gitignore"), "utf8");
  // The studio's lines go first and the user's follow unchanged. In git a later line overrules an
  // earlier one, so the user has the last word.
  expect(ignored).toMatch(/^\.godot\/\n\.plumora\/open\.json\n.*\nbuild\/\r\nsecrets\.cfg$/s);
});

test("an older game keeps its kit, save for what it names itself", async () => {
  await mkdir(join(dir, "kit", "autoload"), { recursive: true });
  for (const file of ["kit.gd", "autoload/db.gd", "autoload/audio.gd"]) await writeFile(join(dir, "kit", file), "");
  // A global class and an autoload can't share a name in Godot. The kit's `Audio` therefore gives
  // way, and only `Db` is loaded; `kit.gd` isn't in the autoload folder and isn't listed.
  await workspace.writeFile("game/audio.gd", "class_name Audio extends Node");
  const { kitAutoloads, settings } = await workspace.extras(await workspace.config());
  expect(kitAutoloads).toEqual([{ name: "Db", path: "res://kit/autoload/db.gd" }]);
  expect(settings?.at(-1)).toBe('layer_names/2d_physics/layer_10="projectile"');
});

test("the studio's own files are no game", () => {
  // `Data` is the studio's despite its capital, while `databank` only begins with the same letters
  // and belongs to the game.
  const paths = ["plumora/harness.gd", ".gitignore", "Data/a.json", "kit/kit.gd", "databank/a.gd"];
  expect(paths.filter(isGameCode)).toEqual(["kit/kit.gd", "databank/a.gd"]);
});
