/*
 * Runs exported art, data and sounds in the real engine and compares what a game script prints
 * there with expected numbers. A design is drawn into a folder, toldOf syncs its assets, sounds
 * and data and lays a small project around them, and runGame plays it. The script prints JSON
 * pairs of a name and a finding, which come back as one record that the tests compare. The rig
 * test also holds the engine's transforms against those that sampleRig computes for the same pose.
 * The last test skips the export folder and feeds spriteFramesResource straight into a project.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { syncAssets } from "../../src/main/godot/export/art.ts";
import { syncData } from "../../src/main/godot/export/data.ts";
import { spriteFramesResource } from "../../src/main/godot/export/resource-text.ts";
import { syncSounds } from "../../src/main/godot/export/sounds.ts";
import { scaleScript } from "../../src/main/godot/project/scale-script.ts";
import { encodePng } from "../../src/main/imaging/files.ts";
import { FIGURES, GROUND, SEA, walker } from "../../src/main/imaging/testing/drawn-pictures.ts";
import { picturesHere as pictures } from "../../src/main/imaging/testing/pictures-here.ts";
import { fromRects } from "../../src/main/imaging/testing/small-pictures.ts";
import type { Design } from "../../src/shared/design/design.ts";
import { sampleRig } from "../../src/shared/rig/pose.ts";
import { readProject, scene } from "../engine/project.ts";
import { runGame } from "../engine/run.ts";
import { taughtFiles } from "../taught-files.ts";
import { drawnGame, riggedHero } from "./drawn-game.ts";

/**
 * The tests share this folder but write into subfolders of their own (smooth, pixels, posed), so
 * the files of one design never end up in another's project.
 */
const folder = await mkdtemp(join(tmpdir(), "exports-"));
afterAll(() => rm(folder, { recursive: true }));

/** Shows every object as game code does, its feet on one line, and tells what the engine has found. */
const GALLERY = `extends Node2D

const FEET := 600
const ROOM := 182

func _ready() -> void:
	get_viewport().transparent_bg = true
	var shown := {}
	for key: String in Art.objects:
		if Art.objects[key].kind != "environment":
			shown[key] = Art.sprite(key)
			shown[key].position = Vector2((shown.size() - 0.5) * ROOM, FEET)
			add_child(shown[key])
	await get_tree().process_frame
	await RenderingServer.frame_post_draw
	var picture := get_viewport().get_texture().get_image()
	for key: String in shown:
		var seen := picture.get_region(Rect2i(shown[key].position.x - ROOM / 2, 0, ROOM, 720)).get_used_rect()
		tell(key, [seen.size.y, seen.end.y - FEET])
		if shown[key] is AnimatedSprite2D:
			var frames: SpriteFrames = shown[key].sprite_frames
			tell(key + " moves", Array(frames.get_animation_names()).map(func(move: String) -> Array:
				return [move, frames.get_frame_count(move), frames.get_frame_texture(move, 0).atlas is CanvasTexture]))
			tell(key + " knows", Array(frames.get_meta_list()))
	for key: String in Art.read("res://data/sounds.json"):
		var stream: AudioStreamWAV = load("res://assets/sounds/%s.wav" % key)
		tell(key, [snappedf(stream.get_length(), 0.1), stream.loop_mode])
	show_lit()
	await get_tree().process_frame
	await RenderingServer.frame_post_draw
	get_viewport().get_texture().get_image().save_png("user://gallery.png")
	get_tree().quit()

func tell(about: String, what: Variant) -> void:
	print(JSON.stringify([about, what]))

func show_lit() -> void:
	var dark := CanvasModulate.new()
	dark.color = Color(0.4, 0.4, 0.5)
	add_child(dark)
	var light := PointLight2D.new()
	light.texture = GradientTexture2D.new()
	light.texture.gradient = Gradient.new()
	light.texture.gradient.colors = [Color.WHITE, Color.BLACK]
	light.texture.fill = GradientTexture2D.FILL_RADIAL
	light.texture.fill_from = Vector2(0.5, 0.5)
	light.texture_scale = 20
	light.height = 60
	light.position = Vector2(320, 400)
	add_child(light)
`;

/** What a script says of a design's art and sounds in the engine, by what it is about. */
async function toldOf(dir: string, design: Design, script: string): Promise<Record<string, unknown>> {
  // Assets and sounds come first because syncData is handed the results of both.
  const assets = await syncAssets(dir, design, pictures);
  const sounds = await syncSounds(dir, design, pictures);
  await syncData(dir, design, { assets, sounds });
  // The order of the keys decides who wins: a project.godot found in the folder replaces the plain
  // one above it, while the scripts and the scene below replace files of the same path. The 1280
  // by 720 window matters to GALLERY, which cuts its columns 720 high and sets the feet at y 600.
  const game = {
    "project.godot": "config_version=5\n[display]\nwindow/size/viewport_width=1280\nwindow/size/viewport_height=720\n",
    ...Object.fromEntries(await readProject(dir)),
    "game/art.gd": taughtFiles()["game/art.gd"] as string,
    "plumora/scale.gd": scaleScript(design),
    "main.gd": script,
    "main.tscn": scene("main.gd"),
  };
  const { lines, errors, saved } = await runGame(game, { scene: "res://main.tscn" });
  // Checked before the lines are parsed, so a script error shows up as itself and not as a missing
  // name in the record.
  expect(errors).toEqual([]);
  // GALLERY saves a picture and POSER doesn't, hence the test. The preset in the name keeps the
  // cartoon and the pixel gallery apart.
  if (saved["gallery.png"]) await writeFile(`test/.artifacts/gallery-${design.style.preset}.png`, saved["gallery.png"]); // to look at
  // Lines that begin with a bracket are the scripts' own JSON pairs, and other output of the
  // engine is dropped. If a name were told twice, the later finding would win.
  return Object.fromEntries(lines.filter((line) => line.startsWith("[")).map((line) => JSON.parse(line)));
}

/**
 * Four phases a quarter of a step apart, which the engine must show again as a move "walk" of four
 * frames.
 */
const WALK = { Walk: { poses: [0, 0.25, 0.5, 0.75].map(walker) } };

test("drawn objects stand in the engine at their size, move, and can be lit", async () => {
  const dir = join(folder, "smooth");
  // The gallery gives each shown object a column 182 wide, so seven fit into 1280. Six are shown
  // here, because it skips the sea as an environment.
  const design = await drawnGame(
    dir,
    { preset: "cartoon", camera: "side" },
    [
      { key: "hero", kind: "character", svg: FIGURES["hero with a marker"], moves: WALK },
      { key: "ghost", kind: "creature", svg: FIGURES.ghost },
      { key: "tree", kind: "prop", cells: 5, svg: FIGURES.tree },
      { key: "ground", kind: "tile", svg: GROUND },
      { key: "sea", kind: "environment", svg: SEA },
      { key: "flower", kind: "effect", svg: FIGURES["pink flower"] },
      { key: "sword", kind: "item", held: "swing" },
    ],
    { sounds: { blip: "sfx", tune: "music" } },
  );
  // The pairs of objects are the height seen and how far the lowest pixel lies below the line of
  // the feet. The tree's 215 is five times the ground tile's 43, as its 5 cells ask. The flower
  // hangs 32 of its 65 pixels below the line, so an effect is centred on its position where the
  // others stand on it. For sounds it is the length in seconds and the loop mode, 0 for none and 1
  // for forward. Since toEqual allows no further names, a "ghost moves" would fail: a still object
  // must not be an AnimatedSprite2D.
  expect(await toldOf(dir, design, GALLERY)).toEqual({
    hero: [108, 0],
    "hero moves": [
      ["idle", 1, true],
      ["walk", 4, true],
    ],
    "hero knows": ["sockets", "events"],
    ghost: [65, 0],
    tree: [215, 0],
    ground: [43, 0],
    flower: [65, 32],
    sword: [43, 0],
    blip: [0.5, 0],
    tune: [0.5, 1],
  });
});

/** Poses a rig by its file alone, as the partner is told to. */
const POSER = `extends Node2D

var rig := Art.read("res://assets/knight.rig.json")

func _ready() -> void:
	print(JSON.stringify(["bodies", rig.parts.filter(func(part: Dictionary) -> bool: return load(part.png) is Texture2D).size()]))
	for name: String in ["torso", "head"]:
		var place := place_of(name)
		print(JSON.stringify([name, [place.x.x, place.x.y, place.y.x, place.y.y, place.origin.x, place.origin.y]]))
	get_tree().quit()

func place_of(name: String) -> Transform2D:
	var part: Dictionary = rig.parts.filter(func(one: Dictionary) -> bool: return one.name == name)[0]
	var poses: Array = rig.anims.back().keys[0].poses.filter(func(one: Dictionary) -> bool: return one.part == name)
	var pose: Dictionary = poses[0] if poses else {}
	var r := deg_to_rad(pose.get("r", 0) + part.get("turn", 0))
	var at := Vector2(part.at[0] + pose.get("x", 0), part.at[1] + pose.get("y", 0))
	var sy: float = pose.get("sy", 1)
	var slant := tan(deg_to_rad(pose.get("skew", 0)))
	var own := Transform2D(Vector2(pose.get("sx", 1), 0).rotated(r), Vector2(slant * sy, sy).rotated(r), at)
	return place_of(part.parent) * own if part.has("parent") else own
`;

test("a rig becomes frames in pixel art, and elsewhere a body that the game poses as the studio does", async () => {
  // The array is the module's own, shared with the code under test, so a push here is seen there
  // too. The cast lets a plain string be added to it.
  const { ANIMATION_METHODS } = await import("../../src/shared/brief/animation-methods.ts");
  const methods = ANIMATION_METHODS as string[];
  methods.push("rig");
  try {
    const pixels = join(folder, "pixels");
    const knight = { key: "knight", kind: "character", svg: FIGURES.hero } as const;
    // With the pixel preset the rig has to arrive as ordinary frames, so GALLERY can look at it as
    // at any animated sprite.
    const drawn = await drawnGame(pixels, { preset: "pixel-16", camera: "side" }, [
      { ...knight, rig: await riggedHero(pixels, 108) },
    ]);
    const told = await toldOf(pixels, drawn, GALLERY);
    // Matched loosely, since the rig may bring other moves besides the walk of 11 frames.
    expect(told).toMatchObject({ knight: [41, 1], "knight moves": expect.arrayContaining([["walk", 11, true]]) });
    expect(told["knight knows"]).toEqual(["events", "use_animations", "paces", "ground", "hands"]);

    const smooth = join(folder, "posed");
    const hero = await riggedHero(smooth, 108);
    // Turn, uneven scale, skew and shift are set together, so a wrong order of these steps would
    // show. Leaving turn and parents aside, the x axis is 1.2 turned by 10 degrees, about (1.18,
    // 0.21), and the y axis about (0.17, 0.94). The head gets no pose of its own, so whatever the
    // slant does to it must come through its parents.
    const poses = [{ part: "torso", r: 10, sx: 1.2, sy: 0.9, skew: 20, x: 3 }];
    const slant = {
      name: "slant",
      length: 1,
      loop: true,
      events: [],
      keys: [{ t: 0, ease: "linear" as const, poses }],
    };
    // The slant has to stay last, because POSER takes the pose from the last animation's first
    // key.
    const rig = { ...hero, anims: [...hero.anims, slant] };
    const posed = await toldOf(
      smooth,
      await drawnGame(smooth, { preset: "cartoon", camera: "side" }, [{ ...knight, rig }]),
      POSER,
    );
    // Time 0 is the moment of that first key. The matrix is compared by index with POSER's list,
    // which gives the x axis, the y axis and then the origin.
    const places = new Map(sampleRig(rig, "slant", 0).map(({ name, m }) => [name, m]));
    for (const name of ["torso", "head"]) {
      // A part that sampleRig didn't return counts as zeros here, and the largest of the six
      // differences decides. A small tolerance is needed because the engine's vectors have less
      // precision than JavaScript's numbers.
      const off = (posed[name] as number[]).map((value, i) => Math.abs(value - (places.get(name)?.[i] ?? 0)));
      expect(Math.max(...off), name).toBeLessThan(0.01);
    }
    // POSER counts the parts whose picture loads as a texture, so one lost picture makes the
    // numbers differ.
    expect(posed.bodies).toBe(rig.parts.length);
  } finally {
    // Taken back even when an expectation fails, or later tests in this process would still find
    // "rig" in the list. It removes the last entry, so nothing else may be pushed in between.
    methods.pop();
  }
});

test("frames in several pictures are one animation", async () => {
  const region = { x: 1, y: 0, w: 2, h: 3 };
  // Both frames use the same region, so the sheet alone tells them apart. The first names none and
  // is expected from the first picture.
  const frames = [region, { ...region, sheet: 1 }];
  const sheets = ["a", "b"].map((name) => ({ path: `res://${name}.png`, normal: `res://${name}.png` }));
  const picture = await encodePng(fromRects(4, 4, [0, 0, 4, 4, "R"]));
  const { lines } = await runGame(
    {
      "main.tscn": scene("main.gd"),
      "main.gd": `extends Node2D

func _ready() -> void:
	var frames: SpriteFrames = load("res://frames.tres")
	for i in frames.get_frame_count("walk 2"):
		var shown: AtlasTexture = frames.get_frame_texture("walk 2", i)
		print("shows ", shown.atlas.diffuse_texture.resource_path, shown.region, frames.get_frame_duration("walk 2", i))
	get_tree().quit()
`,
      "frames.tres": spriteFramesResource(sheets, [
        { name: "walk 2", fps: 8, loop: true, frames, durations: [0, 2.5] },
      ]),
      "a.png": picture,
      "b.png": picture,
    },
    { scene: "res://main.tscn", args: ["--headless"] },
  );
  // The duration 0 comes out as 1.0, the engine's normal length of a frame, while 2.5 is kept.
  expect(lines.filter((line) => line.startsWith("shows"))).toEqual([
    "shows res://a.png[P: (1.0, 0.0), S: (2.0, 3.0)]1.0",
    "shows res://b.png[P: (1.0, 0.0), S: (2.0, 3.0)]2.5",
  ]);
});
