import { mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Design } from "../../../shared/design/design.ts";
import { loadDesignValue } from "../../../shared/design/load.ts";
import { decodePng, encodePng } from "../../imaging/files.ts";
import { picturesHere as pictures } from "../../imaging/testing/pictures-here.ts";
import { fromRects } from "../../imaging/testing/small-pictures.ts";
import { soundAt } from "../../sound/testing/sounds.ts";
import { encodePcmWav, wavInfo } from "../../sound/wav.ts";
import { contentHash } from "../project/content-hash.ts";
import { filesUnder } from "../project/files.ts";
import { syncScale } from "../project/scale-script.ts";
import { notedTogether, noteWritten } from "../project/written.ts";
import { syncAssets } from "./art.ts";
import { syncData } from "./data.ts";
import { soundPreview, syncSounds } from "./sounds.ts";

const AT = "2026-03-01T10:00:00Z";
let dir: string;

beforeEach(async () => {
  dir = await mkdtemp(join(tmpdir(), "export-"));
});

afterEach(() => rm(dir, { recursive: true, force: true }));

async function put(path: string, content: string | Uint8Array): Promise<void> {
  await mkdir(dirname(join(dir, path)), { recursive: true });
  await writeFile(join(dir, path), content);
}

/** Stores a picture that is green, with a red stripe on top. */
async function paint(name: string, width: number, height: number): Promise<void> {
  const picture = fromRects(width, height, [0, 0, width, height, "G"], [0, 0, width, 2, "R"]);
  await put(`.plumora/images/${name}.png`, await encodePng(picture));
}

function designOf(fields: object): Design {
  return loadDesignValue({ version: 3, schemaRev: 4, ...fields }, { path: "test" }).design;
}

function object(key: string, fields: object = {}) {
  const image = { id: key, source: "uploaded", createdAt: AT };
  return { id: `n_${key}`, key, name: key, kind: "prop", image, ...fields };
}

async function assetsOf(design: Design): Promise<string[]> {
  await syncAssets(dir, design, pictures);
  return filesUnder(join(dir, "assets"));
}

async function changeTimes(): Promise<Record<string, number>> {
  const files = await filesUnder(dir);
  const times = files.map(async (path) => [path, (await stat(join(dir, path))).ctimeMs]);
  return Object.fromEntries(await Promise.all(times));
}

test("art is written when it changes, removed with its object, and otherwise left alone", async () => {
  await paint("fox.cut", 20, 20);
  await paint("owl", 20, 20);
  await put("assets/mine.png", "a picture of the user's");
  const design = designOf({ board: [object("fox"), object("owl"), object("not_drawn")] });
  const ofFox = ["fox.lit.tres", "fox.normal.png", "fox.png"];
  const ofOwl = ["owl.lit.tres", "owl.normal.png", "owl.png"];
  expect(await assetsOf(design)).toEqual([...ofFox, "mine.png", ...ofOwl]);

  const before = await changeTimes();
  await syncAssets(dir, design, pictures);
  expect(await changeTimes()).toEqual(before);

  await rm(join(dir, "assets/owl.png"));
  await paint("fox.cut", 30, 30);
  await syncAssets(dir, design, pictures);
  expect(await decodePng(await readFile(join(dir, "assets/fox.png")))).toMatchObject({ width: 30 });
  expect((await changeTimes())["assets/owl.normal.png"]).toBe(before["assets/owl.normal.png"]);

  await put("assets/fox.png.import", "");
  expect(await assetsOf(designOf({ board: [object("owl")] }))).toEqual(["mine.png", ...ofOwl]);
  const kept = await readdir(join(dir, ".plumora/cache/light"));
  expect(kept).toHaveLength(2); // the owl without its painted light, and its normal map

  await put(".plumora/images/owl.png", "no picture");
  await expect(syncAssets(dir, design, pictures)).rejects.toThrow(/"owl".*not a PNG/);
  await rm(join(dir, ".plumora/images/owl.png"));
  await symlink(resolve("docs/studio.webp"), join(dir, ".plumora/images/owl.png"));
  await expect(syncAssets(dir, design, pictures)).rejects.toThrow(/"owl".*leads out of the game/);
});

test("what the user has put or painted where the studio writes is kept as a copy, and nothing else is", async () => {
  await paint("fox", 20, 20);
  await put(".plumora/sounds/tone.wav", encodePcmWav(soundAt(8000, 0.1, () => 0.1)));
  const own = ["assets/fox.png", "assets/sounds/bell.wav"];
  for (const path of own) await put(path, "the user's");
  const bell = { id: "bell", key: "bell", name: "Bell", source: "uploaded", file: ".plumora/sounds/tone.wav" };
  const design = designOf({ board: [object("fox")], sounds: [bell] });
  const sync = async (now = design) => {
    const assets = await syncAssets(dir, now, pictures);
    await syncData(dir, now, { assets, sounds: await syncSounds(dir, now, pictures) });
  };
  for (const size of [20, 30]) {
    await paint("fox", size, size); // the studio's own earlier picture isn't kept
    await sync();
  }
  const copies = () => filesUnder(join(dir, ".plumora", "kept"));
  expect(await copies()).toEqual(own);

  const studios = await readFile(join(dir, "assets/fox.png"));
  await utimes(join(dir, "assets/fox.png"), 0, 0); // as git and cloud drives do
  const changed = [...own, "assets/fox.normal.png", "data/tuning.json", "icon.png"];
  for (const path of changed) await put(path, `the user's ${path}`);
  await sync(); // written over
  expect(await readFile(join(dir, "assets/fox.png"))).toEqual(studios);
  for (const path of changed) await put(path, `the user's ${path}`);
  await sync(designOf({ board: [] })); // removed, and the same copies do
  expect(await copies()).toEqual(["assets/fox-2.png", "assets/sounds/bell-2.wav", ...changed].toSorted());
  for (const path of own) expect(await readFile(join(dir, ".plumora/kept", path), "utf8")).toBe("the user's");
});

test("what a failed export or an earlier studio has written isn't taken for the user's, and theirs is kept", async () => {
  const board = [object("ant"), object("bee"), object("wasp")];
  await paint("ant", 20, 20);
  await paint("bee", 20, 20);
  await put(".plumora/images/wasp.png", "no picture");
  await expect(syncAssets(dir, designOf({ board }), pictures)).rejects.toThrow('"wasp"');
  for (const key of ["ant", "bee", "wasp"]) await paint(key, 30, 30);
  const design = designOf({ board });
  await syncScale(dir, design);
  const assets = await syncAssets(dir, design, pictures);
  await syncData(dir, design, { assets, sounds: [] });
  await rm(join(dir, ".plumora/written.json")); // earlier studios had none
  const theirs = ["assets/wasp.png", "data/tuning.json", "icon.png", "plumora/scale.gd"];
  for (const path of theirs) await put(path, "the user's");
  for (const key of ["ant", "bee", "wasp"]) await paint(key, 40, 40);
  await syncScale(dir, design);
  await syncData(dir, { ...design, title: "Ants" }, { assets: await syncAssets(dir, design, pictures), sounds: [] });
  expect(await filesUnder(join(dir, ".plumora", "kept"))).toEqual(theirs);
});

test("what a studio has written for a while is known also when it is killed before the end", async () => {
  await notedTogether(dir, async () => {
    vi.setSystemTime(Date.now() + 5000);
    await noteWritten(dir, { "assets/fox.png": "print" });
    vi.useRealTimers();
    expect(await readFile(join(dir, ".plumora/written.json"), "utf8")).toContain("assets/fox.png");
  });
});

test("a list of files that came with a game removes nothing outside the studio's own folders", async () => {
  const inside = ["assets/old.png", "assets/sounds/old.wav", "data/old.json"];
  const outside = ["letter.txt", "data/letter.txt", "assets/letter.txt", "game/letter.txt"];
  const names = [
    "../letter.txt",
    "assets/../letter.txt",
    "data/../letter.txt",
    "game/letter.txt",
    join(dir, "letter.txt"),
  ];
  for (const path of [...inside, ...outside]) await put(path, "");
  const files = (own: string) => [own, ...names];
  await put(
    ".plumora/assets.json",
    JSON.stringify([{ files: files("assets/old.png") }, { path: "res://data/letter.txt" }]),
  );
  const prints = Object.fromEntries(
    [...files("assets/sounds/old.wav"), "assets/letter.txt"].map((path) => [path, "x"]),
  );
  await put(".plumora/sounds.json", JSON.stringify({ format: 1, files: prints }));
  await put(".plumora/data.json", JSON.stringify({ files: [...files("data/old.json"), "assets/letter.txt", 7] }));
  const design = designOf({});
  const [assets, sounds] = [await syncAssets(dir, design, pictures), await syncSounds(dir, design, pictures)];
  await syncData(dir, design, { assets, sounds });
  const left = await filesUnder(dir);
  expect([...inside, ...outside].filter((path) => left.includes(path))).toEqual(outside);
});

test("every animation can be played by a name of its own, and long ones fill several pictures", async () => {
  await paint("owl.cut", 2, 40);
  await paint("a.sheet", 4, 5000);
  const sheet = { id: "a", frames: 2, frameWidth: 2, frameHeight: 5000, createdAt: AT };
  const animation = (name: string, fields: object = {}) => ({ id: name, name, fps: 5, sheet, ...fields });
  const owl = object("owl", {
    kind: "creature",
    animations: [
      animation("Attack!", { loop: true, sheet: { ...sheet, loop: false, order: [1, 0, 1, 9] }, holds: [1, 2.5] }),
      animation("attack"),
      animation("Атака", { use: true, events: [{ frame: 1, type: "sound", name: "hoot" }] }),
    ],
  });
  const [record] = await syncAssets(dir, designOf({ board: [owl] }), pictures);
  expect(record?.frames).toMatchObject({
    animations: [
      { name: "idle", frames: 1 },
      { name: "attack", frames: 3, loop: false, holds: [1, 2.5] },
      { name: "attack_2", frames: 2 },
      { name: "asset", frames: 2 },
    ],
    useAnimations: ["attack_2", "asset"],
  });
  const text = await readFile(join(dir, "assets/owl.tres"), "utf8");
  expect(text.match(/path="[^"]*"/g)).toHaveLength(8);
  expect(text).toContain('path="res://assets/owl.frames_4.normal.png" id="8_normal"');
  expect(text.match(/"duration": [\d.]+/g)?.slice(1, 4)).toEqual([
    '"duration": 2.5',
    '"duration": 1.0',
    '"duration": 2.5',
  ]);
  expect(text).toMatch(/metadata\/events = {[\s\S]*"asset": \[{\s*"frame": 1,\s*"type": "sound",\s*"name": "hoot"/);
  const settings = join(dir, "assets/owl.frames_2.png.import");
  expect(await readFile(settings, "utf8")).toContain("compress/mode=1");
  await writeFile(settings, "[params]\n\ncompress/mode=0\nmipmaps/limit=-1\n");
  await syncAssets(dir, designOf({ board: [owl] }), pictures);
  expect(await readFile(settings, "utf8")).toBe("[params]\n\ncompress/mode=1\nmipmaps/limit=-1\n");
  await syncAssets(dir, designOf({ style: { preset: "pixel-8" }, board: [owl] }), pictures);
  expect(await readFile(settings, "utf8")).toContain("compress/mode=0"); // no loss in pixel art
});

test("the game's look colours what stands in the scene, and tells the window that the game is behind", async () => {
  await paint("owl.cut", 20, 20);
  await put(".plumora/images/shot.png", await encodePng(fromRects(60, 60, [0, 0, 60, 30, "B"], [0, 30, 60, 30, "#"])));
  const pin = { id: "p_1", frame: true, image: { id: "shot", source: "uploaded", createdAt: AT } };
  const board = [object("owl"), object("spark", { kind: "effect" }), object("sky", { kind: "environment" })];
  for (const key of ["spark", "sky"]) await paint(key, 20, 20);
  const styled = (style: object) => designOf({ board, style: { preset: "flat", ...style } });
  const shown = async (design: Design) => {
    await syncAssets(dir, design, pictures);
    return Promise.all(
      ["owl", "spark", "sky"].map(async (key) =>
        (await decodePng(await readFile(join(dir, `assets/${key}.png`)))).data.slice(-4, -1).join(),
      ),
    );
  };
  const plain = await shown(styled({}));
  const fitted = await shown(styled({ moodboard: [pin] }));
  expect(fitted.map((colour, i) => colour === plain[i])).toEqual([false, true, true]);
  const more = styled({ moodboard: [pin], fit: 1 });
  expect((await shown(more))[0]).not.toBe(fitted[0]);
  const renamed = { ...more, title: "Vixen" }; // which the exported game calls itself
  expect(new Set([styled({}), styled({ moodboard: [pin] }), more, renamed].map(contentHash)).size).toBe(4);
  await put(".plumora/images/shot.png", "no picture");
  expect(await shown(more)).toEqual(plain);
  const unreadable = { ...pin, image: { ...pin.image, id: "no/id" } };
  expect(await shown(styled({ moodboard: [unreadable] }))).toEqual(plain);
});

test.each([
  ["of a hero in pixel art, enlarged by whole pixels", "pixel-16", ["chest", "hero"], [80, 128]],
  ["of any other object", "flat", ["chest"], [40, 20]],
  ["a plain shape", "flat", [], [128, 128]],
])("the game's icon is %s", async (_, preset, keys, [width, height]) => {
  await paint("chest.cut", 40, 20);
  await paint("hero.cut", 20, 32);
  const board = keys.map((key) => object(key, key === "hero" ? { kind: "character" } : {}));
  await syncAssets(dir, designOf({ style: { preset }, board }), pictures);
  expect(await decodePng(await readFile(join(dir, "icon.png")))).toMatchObject({ width, height });
});

test("sounds lie under their keys, loop as they are meant to, and say why they can't be used", async () => {
  const tone = encodePcmWav(soundAt(8000, 0.1, () => 0.1));
  await put(".plumora/sounds/tone.wav", tone);
  await put(
    ".plumora/sounds/opus.ogg",
    Buffer.concat([Buffer.from("OggS"), Buffer.alloc(23), Buffer.from("OpusHead")]),
  );
  await put("assets/sounds/mine.wav", "");
  const sound = (key: string, fields: object = {}) => ({
    id: key,
    key,
    name: key,
    source: "uploaded",
    file: ".plumora/sounds/tone.wav",
    ...fields,
  });
  const design = designOf({
    sounds: [
      sound("hit"),
      sound("theme", { kind: "music" }),
      sound("lost", { file: ".plumora/sounds/lost.wav" }),
      sound("film", { file: ".plumora/sounds/opus.ogg" }),
      sound("planned", { source: "none" }),
      sound("sly", { file: ".plumora/sounds/../design.json" }),
    ],
  });
  const records = await syncSounds(dir, design, pictures);
  expect(records.map(({ path, loop, error }) => [path, loop, error])).toEqual([
    ["res://assets/sounds/hit.wav", false, undefined],
    ["res://assets/sounds/theme.wav", true, undefined],
    [null, false, "the file .plumora/sounds/lost.wav is missing"],
    [null, false, expect.stringContaining("is Ogg Opus")],
    [null, false, undefined],
    [null, false, undefined],
  ]);
  const loops = async () => {
    const files = ["hit", "theme"].map((key) => readFile(join(dir, `assets/sounds/${key}.wav`)));
    return (await Promise.all(files)).map((file) => wavInfo(file)?.loop !== undefined);
  };
  expect(await loops()).toEqual([false, true]);

  await put("assets/sounds/hit.wav.import", "[params]\n\ncompress/mode=2\n");
  await rm(join(dir, "assets/sounds/theme.wav"));
  const changed = { ...design, sounds: design.sounds.map((one) => (one.key === "hit" ? { ...one, loop: true } : one)) };
  await syncSounds(dir, changed, pictures);
  expect(await loops()).toEqual([true, true]);
  const before = await changeTimes();
  expect(before).not.toHaveProperty(["assets/sounds/hit.wav.import"]);
  await syncSounds(dir, changed, pictures);
  expect(await changeTimes()).toEqual(before);

  await syncSounds(dir, designOf({ sounds: [sound("strike", { id: "hit" })] }), pictures);
  expect(await filesUnder(join(dir, "assets/sounds"))).toEqual(["mine.wav", "strike.wav"]);

  expect(await soundPreview(dir, design, "hit")).toMatchObject({ ok: true, kind: "wav", bytes: Buffer.from(tone) });
  expect(await soundPreview(dir, design, "planned")).toMatchObject({
    error: expect.stringContaining("has no audio yet"),
  });
});

test("the game's data has what is set, and null for what isn't there yet", async () => {
  const grip = { x: 2, y: 10, tipX: 2, tipY: 0, source: "user" };
  const design = designOf({
    board: [{ ...object("sword", { kind: "item", held: "swing", grip, cells: 1 }), image: undefined }],
    characters: [
      { id: "ch_1", key: "mira", name: "Mira", object: "n_gone" },
      { id: "ch_2", key: "blade", name: "Blade", object: "n_sword" },
    ],
    mechanics: [
      { id: "m_1", name: "Fight" },
      { id: "m_2", name: "fight!", numbers: [{ key: "damage", value: 3, unit: "hp" }] },
    ],
    sounds: [{ id: "snd_1", key: "ui_click", name: "Click", volume: -6 }],
  });
  const { counts, hash } = await syncData(dir, design, { assets: [], sounds: [] });
  expect(counts).toEqual({ characters: 2, tuning: 1, objects: 1, sounds: 1 });
  const data = async (name: string) => JSON.parse(await readFile(join(dir, `data/${name}.json`), "utf8"));
  const handle = { x: 2, y: 10, tip_x: 2, tip_y: 0, angle: -90, use: "swing" };
  expect(await data("objects")).toMatchObject({
    sword: { png: null, terrain: null, grip: handle, character: "blade" },
  });
  expect(await data("characters")).toMatchObject({ mira: { object: "n_gone" }, blade: { object: "sword" } });
  expect(await data("tuning")).toEqual({ fight_2: { damage: 3 } });
  expect(await data("sounds")).toMatchObject({ ui_click: { path: null, kind: "ui", volume: 0.5012, loop: false } });
  expect(await data("theme")).toMatchObject({ palette: [], accent: "#f5a524" });
  expect(await data("manifest")).toMatchObject({ format: 1, content_hash: hash });
});
