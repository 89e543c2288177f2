import { mkdir, mkdtemp, readFile, rm, stat, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeEach, expect, test } from "vitest";
import type { Design } from "../../shared/design/design.ts";
import { emptyDesign } from "../../shared/design/load.ts";
import { picturesHere as pictures } from "../imaging/testing/pictures-here.ts";
import { codeHash, filesUnder, isGameCode } from "./project/files.ts";
import { prepareProject } from "./project/prepare.ts";
import { GameWorkspace } from "./workspace.ts";

const folders: string[] = [];
let dir: string;
let design: Design;
let workspace: GameWorkspace;

beforeEach(async () => {
  dir = await mkdtemp(join(tmpdir(), "workspace-"));
  folders.push(dir);
  await mkdir(join(dir, ".plumora"));
  design = emptyDesign();
  const godot = { version: "", dir: "", exe: process.execPath, templatesDir: "", build: "official" }; // which refuses
  workspace = new GameWorkspace(dir, godot, "resources/game", { design: () => design });
});

afterAll(async () => {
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
  expect(await filesUnder(dir)).toEqual(refusal ? [] : [written]);
  if (!refusal) expect(await workspace.readFile(path)).toBe("one line\n");
});

test("no link leads an AI out of the project, or to the studio's own files", async () => {
  const other = await mkdtemp(join(tmpdir(), "other-"));
  folders.push(other);
  await writeFile(join(other, "notes.txt"), "private");
  await symlink(other, join(dir, "docs"));
  await symlink(join(other, "notes.txt"), join(dir, "notes.txt"));
  await symlink(".plumora", join(dir, "own"));
  for (const path of ["docs/notes.txt", "notes.txt"]) {
    await expect(workspace.readFile(path)).rejects.toThrow("outside the project");
    await expect(workspace.writeFile(path, "")).rejects.toThrow("outside the project");
  }
  await expect(workspace.writeFile("docs/new/a.gd", "")).rejects.toThrow("outside the project");
  await expect(workspace.deleteFile("docs/notes.txt")).rejects.toThrow("outside the project");
  await expect(workspace.writeFile("own/design.json", "")).rejects.toThrow("managed by");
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
  ".gitignore": [],
  ".gitattributes": [],
};

test.each(Object.entries(OUTSIDE))("nothing outside the game is touched through a link at %s", async (place, files) => {
  const other = await mkdtemp(join(tmpdir(), "other-"));
  folders.push(other);
  const paths = files.length > 0 ? files.map((file) => join("there", file)) : ["there"];
  for (const path of paths) {
    await mkdir(dirname(join(other, path)), { recursive: true });
    await writeFile(join(other, path), "private");
  }
  await mkdir(dirname(join(dir, place)), { recursive: true });
  await symlink(join(other, "there"), join(dir, place));
  await writeFile(join(dir, ".plumora/assets.json"), '[{"files":["assets/thesis.docx"]}]');
  await writeFile(join(dir, ".plumora/sounds.json"), '{"files":{"assets/sounds/old.wav":""}}');

  const refused: string[] = [];
  const note = (error: Error) => void refused.push(error.message);
  await prepareProject(workspace, design, { pictures }).catch(note);
  await workspace.importIfStale().catch(note);
  refused.push(...(await workspace.exportWeb()).issues);
  expect(refused.join()).toContain("leads out of the game's folder");
  expect(await filesUnder(other)).toEqual(paths.toSorted());
  for (const path of paths) expect(await readFile(join(other, path), "utf8")).toBe("private");
});

test("a link to nothing makes no file at its end", async () => {
  const target = join(dir, "..", "made-by-a-game.cfg");
  const links = ["export_presets.cfg", ".godot/uid_cache.bin"].map((path) => join(dir, path));
  await mkdir(join(dir, ".godot"));
  for (const link of links) await symlink(target, link);
  await expect(prepareProject(workspace, design, { pictures })).rejects.toThrow("leads out");
  await rm(links[0] as string);
  await expect(workspace.importIfStale()).rejects.toThrow("leads out"); // the engine would write there
  expect(await readFile(target, "utf8").catch(() => null)).toBeNull();
});

test("settings that were edited by hand lose what can't be used, and nothing else", async () => {
  const jump = { action: "jump", keys: ["Space"] };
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
  const linux = (n: number) => `[preset.${n}]\n\nname="Linux"\nplatform="Linux"\n\n[preset.${n}.options]\n\na/b="c"\n`;
  const conflict = "[physics]\n\n<<<<<<< HEAD\n2d/default_gravity=0\n";
  const code = await codeHash(dir);
  await writeFile(files[0], `${project.replace('name="Fox"', 'name="Owl"')}\n${layers}\n${plugins}\n${conflict}`);
  await writeFile(files[1], `${linux(0)}\n${presets.replace("[preset.0", "[preset.4")}`.replaceAll("\n", "\r\n"));
  for (const _ of ["once", "and again"]) {
    await workspace.configure({ input: [] });
    const [now = "", platforms] = await read();
    expect(now).toMatch(/name="Fox".*\[rendering\]/s);
    expect(now).not.toMatch(/jump|HEAD|plugin/);
    expect(now.split("\n\n[layer_names]")).toEqual([expect.any(String), layers.replace("[layer_names]", "")]);
    expect(platforms).toBe(`${presets}\n${linux(3)}`);
  }
  const changed = await codeHash(dir); // so that the game is exported with it
  expect(changed).not.toBe(code);
  await workspace.configure({ clearColor: "#8fd3f5" });
  expect(await codeHash(dir)).toBe(changed);
});

test("a text is replaced as it stands, and only where it is the only one", async () => {
  await workspace.writeFile("a.gd", "one two two");
  await workspace.editFile("a.gd", "one", "$& $1");
  expect(await workspace.readFile("a.gd")).toBe("$& $1 two two\n");
  await expect(workspace.editFile("a.gd", "two", "2")).rejects.toThrow("appears 2 times");
  for (const text of ["three", ""]) await expect(workspace.editFile("a.gd", text, "")).rejects.toThrow("was not found");

  await writeFile(join(dir, "a.gd"), "one\r\ntwo\r\n");
  await workspace.editFile("a.gd", "one\ntwo", "1\n2");
  expect(await workspace.readFile("a.gd")).toBe("1\r\n2\r\n");
  await workspace.editFile("a.gd", "1", "1\nnew");
  await workspace.editFile("a.gd", "1\nnew\n2", "3\n4"); // over the line that has just come in
  expect(await workspace.readFile("a.gd")).toBe("3\r\n4\r\n");
});

test("a text whose letters an AI can't read isn't written back without them", async () => {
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
  await workspace.deleteFile("a.gd");
  await mkdir(join(dir, "game"));
  await expect(workspace.deleteFile("res://game")).rejects.toThrow(/^game is a folder: delete its files$/);
  expect(await workspace.listFiles()).toEqual(["b.gd"]);
  expect(await filesUnder(dir)).not.toContain("a.gd.uid");
});

test("what can't be used changes nothing, and what is given as undefined goes", async () => {
  await workspace.configure({ name: "Fox", window: { width: 10, height: 10 } });
  await expect(workspace.configure({ clearColor: "red" })).rejects.toThrow("invalid colour");
  const { window, name, clearColor } = await workspace.configure({ window: undefined });
  expect([window, name, clearColor]).toEqual([undefined, "Fox", "#101218"]);
  expect(await workspace.config()).not.toHaveProperty("window");
  await writeFile(workspace.configPath, "{ half");
  await expect(workspace.config()).rejects.toThrow("is damaged"); // the game's controls are in there
});

test("a project follows its design, and one that does so already isn't touched", async () => {
  await workspace.writeFile("game/main.gd", "extends Node");
  const { code } = await prepareProject(workspace, design, { pictures });
  expect(code).toEqual(["game/main.gd"]);
  const state = async () => {
    const files = await filesUnder(dir);
    return Promise.all(files.map(async (path) => [path, (await stat(join(dir, path))).ctimeMs] as const));
  };
  const before = await state();
  await prepareProject(workspace, design, { pictures });
  expect(await state()).toEqual(before);

  design = { ...design, style: { ...design.style, preset: "pixel-16" } };
  await prepareProject(workspace, design, { pictures });
  const settings = await readFile(join(dir, "project.godot"), "utf8");
  expect(settings).toMatch(/mode="viewport"\n.*\nwindow\/stretch\/scale_mode="integer"/);
  expect(settings).toContain("2d/snap/snap_2d_transforms_to_pixel=true");
});

test("what the user keeps out of git stays out of it", async () => {
  await writeFile(join(dir, ".gitignore"), "build/\r\nsecrets.cfg");
  await prepareProject(workspace, design, { pictures });
  const ignored = await readFile(join(dir, ".gitignore"), "utf8");
  expect(ignored).toMatch(/^\.godot\/\n\.plumora\/open\.json\n.*\nbuild\/\r\nsecrets\.cfg$/s);
});

test("an older game keeps its kit, save for what it names itself", async () => {
  await mkdir(join(dir, "kit", "autoload"), { recursive: true });
  for (const file of ["kit.gd", "autoload/db.gd", "autoload/audio.gd"]) await writeFile(join(dir, "kit", file), "");
  await workspace.writeFile("game/audio.gd", "class_name Audio extends Node");
  const { kitAutoloads, settings } = await workspace.extras(await workspace.config());
  expect(kitAutoloads).toEqual([{ name: "Db", path: "res://kit/autoload/db.gd" }]);
  expect(settings?.at(-1)).toBe('layer_names/2d_physics/layer_10="projectile"');
});

test("the studio's own files are no game", () => {
  const paths = ["plumora/harness.gd", ".gitignore", "Data/a.json", "kit/kit.gd", "databank/a.gd"];
  expect(paths.filter(isGameCode)).toEqual(["kit/kit.gd", "databank/a.gd"]);
});
