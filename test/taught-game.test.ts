/**
 * The code that the AI partner is taught, put together as the skills say and played in the real engine. The folder beside
 * this file has only what every game writes for itself, and stand-ins for what the studio puts into a project.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { uiThemeData } from "../src/shared/design/records/ui-theme.ts";
import { designGuide, getGuide, SKILLS } from "../src/shared/guide/guide.ts";
import { GUIDE_TOPICS } from "../src/shared/guide/names.ts";
import { uiColors } from "../src/shared/look/ui-colors.ts";
import { isRecord } from "../src/shared/record.ts";
import { RUN_GAME_INPUT } from "../src/shared/tools/build.ts";
import { servedTools } from "../src/shared/tools/served.ts";
import { readProject } from "./engine/project.ts";
import { compile, runGame } from "./engine/run.ts";

const TAUGHT_DATA: Record<string, string> = {
  "levels-in-godot": "game/levels/cave.txt",
  dialogue: "game/dialogue/mira.json",
};

/** Every example of the skills as the file that it is. */
function taughtFiles(): Record<string, string> {
  const examples = SKILLS.flatMap(({ name, body }) =>
    [...body.matchAll(/(?:^ {4}.*\n|^\n(?= {4}))+/gm)].map(([lines]) => {
      const text = `${lines.replace(/^ {4}/gm, "").trim()}\n`;
      return [/^# res:\/\/(\S+)/.exec(text)?.[1] ?? TAUGHT_DATA[name] ?? `nowhere/${name}`, text];
    }),
  );
  return Object.fromEntries(examples);
}

const picture = (width: number, height: number) =>
  `[gd_resource type="PlaceholderTexture2D" format=3]\n\n[resource]\nsize = Vector2(${width}, ${height})\n`;

/** As the studio lists an object. */
function object(kind: string, display_height: number, fields = {}) {
  const nothing = { png: null, lit: null, frames: null, rig: null, grip: null, held: null, terrain: null };
  return { kind, display_height, cells: display_height / 43, ...nothing, ...fields };
}

/** The masks in which each corner lies between two edges: 47. */
const MASKS = [...Array(256).keys()].filter((mask) => {
  const corners = [
    [2, 1 + 4],
    [8, 4 + 16],
    [32, 16 + 64],
    [128, 64 + 1],
  ] as const;
  return corners.every(([corner, edges]) => !(mask & corner) || (mask & edges) === edges);
});

const DATA = {
  "data/objects.json": {
    hero: object("character", 108),
    rock: object("tile", 43, {
      terrain: { atlas: "res://assets/rock.terrain.tres", layout: "res://assets/rock.terrain.json", tile: 86 },
    }),
    plank: object("tile", 43),
    chest: object("prop", 43, { png: "res://assets/chest.tres" }),
    cave_rat: object("creature", 20, { png: "res://assets/cave_rat.still.tres", frames: "res://assets/cave_rat.tres" }),
    sword: object("item", 30, {
      png: "res://assets/sword.tres",
      held: "swing",
      grip: { x: 10, y: 50, tip_x: 10, tip_y: 0, angle: -90, use: "swing" },
    }),
  },
  "data/tuning.json": { player_health: { max_hp: 3 } },
  "data/theme.json": { palette: [], ...uiColors([]), ui: uiThemeData({ body: "tiny5", frame: "#b5673f" }) },
  "data/sounds.json": {
    jump: { path: null, kind: "sfx", volume_db: 0, pitch_var: 0.08, loop: false },
    cave_music: { path: "res://assets/sounds/cave_music.tres", kind: "music", volume_db: -6, pitch_var: 0, loop: true },
  },
  "assets/rock.terrain.json": {
    tile: 86,
    cells: Object.fromEntries(MASKS.map((mask, n) => [mask, [n % 8, Math.floor(n / 8)]])),
    interior: [7, 5],
  },
};

const ASSETS = {
  "assets/rock.terrain.tres": picture(8 * 86, 6 * 86),
  "assets/chest.tres": picture(80, 86),
  "assets/cave_rat.still.tres": picture(60, 40),
  "assets/sword.tres": picture(20, 60),
  "assets/fonts/tiny5/tiny5-400.woff2": '[gd_resource type="FontFile" format=3]\n\n[resource]\n',
  "assets/sounds/cave_music.tres": '[gd_resource type="AudioStreamMP3" format=3]\n\n[resource]\n',
  "assets/cave_rat.tres": `[gd_resource type="SpriteFrames" format=3]

[sub_resource type="PlaceholderTexture2D" id="1"]
size = Vector2(80, 60)

[resource]
animations = [{ "frames": [{ "duration": 1.0, "texture": SubResource("1") }], "loop": true, "name": &"idle", "speed": 5.0 }]
metadata/sockets = { "hand": { "idle": PackedVector3Array(20, -10, 45) } }
metadata/use_animations = PackedStringArray("idle")
metadata/ground = 6
`,
};

const SCENARIO = RUN_GAME_INPUT.shape.scenario.unwrap().parse({
  steps: [
    { do: "expect", expr: "title_size == 24 and player_hp == 3 and music_loops and seen('music_cave_music')" },
    { do: "expect", expr: "ground_masks == 47" },
    { do: "press", action: "ui_accept", hold: 0.1 },
    { do: "wait_until", expr: "player_cell == 1", timeout: 1 },
    { do: "press", action: "move_right", hold: 2 },
    { do: "wait_until", expr: "player_cell == 6", timeout: 1 },
    { do: "expect", expr: "sword_tip == Vector2(28, 13)" },
    { do: "press", action: "jump", hold: 0.4 },
    { do: "wait_until", expr: "player_cell == 11 and seen('silent_jump')", timeout: 1 },
    { do: "press", action: "jump", hold: 0.4 },
    { do: "wait_until", expr: "seen('talk_started')", timeout: 1 },
    ...[1, 2, 3].flatMap(() => [
      { do: "press", action: "ui_accept", hold: 0.1 },
      { do: "wait", seconds: 0.3 },
    ]),
    { do: "expect", expr: "seen('talk_ended') and seen('won') and coins == 2" },
    { do: "press", action: "move_down", hold: 0.5 },
    { do: "wait_until", expr: "gardener.y > 43 and gardener_view == 'down'", timeout: 1 },
  ],
});

async function taughtGame() {
  const exported = Object.entries(DATA).map(([path, data]) => [path, JSON.stringify(data)]);
  const written = Object.fromEntries(await readProject(join(import.meta.dirname, "taught-game")));
  return { ...written, ...taughtFiles(), ...Object.fromEntries(exported), ...ASSETS };
}

test("a game made of what the partner is taught runs, is played and is won", async () => {
  const game = await taughtGame();
  expect((await compile(game)).errors.join("\n")).toBe("");

  const { lines } = await runGame(game, {
    args: ["--headless", "--fixed-fps", "60"],
    saved: { "scenario.json": Buffer.from(JSON.stringify(SCENARIO.steps)) },
  });
  const checks = SCENARIO.steps.flatMap((step) => (step.expr ? [`ok: ${step.expr}`] : []));
  expect(lines.filter((line) => /^(ok|failed): /.test(line))).toEqual(checks);
});

/** A schema's field names and choices. */
function toolNames(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap((one) => (typeof one === "string" ? [one] : toolNames(one)));
  return isRecord(value) ? Object.entries(value).flatMap(([name, below]) => [name, ...toolNames(below)]) : [];
}

const ASK_ENGINE = `extends Node

func _ready() -> void:
	var known := {}
	for type in ClassDB.get_class_list():
		known[type] = true
		for members: Array in [
			ClassDB.class_get_method_list(type, true),
			ClassDB.class_get_property_list(type, true),
			ClassDB.class_get_signal_list(type, true),
		]:
			for member: Dictionary in members:
				known[member.name] = true
		for constant in ClassDB.class_get_integer_constant_list(type, true):
			known[constant] = true
	for key in OS.get_cmdline_user_args():
		if not key in known:
			print("unknown ", key)
	get_tree().quit()
`;

const ONE_NODE = `[gd_scene format=3]

[ext_resource type="Script" path="res://main.gd" id="1"]

[node name="Main" type="Node"]
script = ExtResource("1")
`;

/** Names that the texts make up as examples, and a few that no list of the engine's has. */
const MADE_UP = `OpenAI ElevenLabs OpenRouter snake_case door_creak rat_bite ui_click ui_move _on_hit PLUMORA_LOG walk_side
  walk_up walk_down frame_height player_hp enemy_died run_seed room_index linear_to_db health_changed canvas_item attack_damage
  attack_cooldown`;

test("what the partner's texts name exists: tools and their fields, files of the game, the engine's classes and members", async () => {
  const tools = servedTools({ chat: true });
  const game = await taughtGame();
  const known = new Set([...tools.flatMap(({ name, inputSchema }) => [name, ...toolNames(inputSchema)])]);
  for (const [word] of Object.values(game).join("\n").matchAll(/\w+/g)) known.add(word);

  const texts = [designGuide(), ...GUIDE_TOPICS.map(getGuide), ...SKILLS.map(({ body }) => body)];
  const told = [...texts, ...tools.map(({ description }) => description)].join("\n").replace(/^ {4}.*$/gm, "");
  const written = new Set(told.match(/(?<!\w)_?(?:[A-Za-z]\w*_\w+|[A-Z]?[a-z]+\w*[A-Z]\w*)/g)); // like_this or likeThis
  const { lines } = await runGame(
    { "main.gd": ASK_ENGINE, "main.tscn": ONE_NODE },
    { scene: "res://main.tscn", args: ["--headless", "--", ...[...written].filter((name) => !known.has(name))] },
  );
  const unknown = lines.flatMap((line) => /^unknown (.*)/.exec(line)?.[1] ?? []);
  expect(unknown.filter((name) => !MADE_UP.split(/\s+/).includes(name))).toEqual([]);

  const paths = new Set(told.match(/(?<=res:\/\/)[\w./-]+(?![\w./<-])/g));
  const files = Object.keys(game);
  expect([...paths].filter((path) => !files.some((file) => file.startsWith(path)))).toEqual(["kit/"]); // older games
});
