/**
 * The code that the AI partner is taught, put together as the skills say and played in the real engine. The folder beside
 * this file has only what every game writes for itself.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { parseRunOutput } from "../src/main/godot/markers.ts";
import { designGuide, getGuide, SKILLS } from "../src/shared/guide/guide.ts";
import { GUIDE_TOPICS } from "../src/shared/guide/names.ts";
import { isRecord } from "../src/shared/record.ts";
import { RIG_TOOLS, TOOL_CATALOG } from "../src/shared/tools/catalog.ts";
import { servedTools } from "../src/shared/tools/served.ts";
import { type Project, scene } from "./engine/project.ts";
import { compile, runGame } from "./engine/run.ts";
import { GARDEN, GARDEN_DESIGN, GARDEN_SCENARIO, TAUGHT_DESIGN, TAUGHT_SCENARIO } from "./taught-files.ts";
import { taughtGame } from "./taught-project.ts";

/** Plays a scenario in which nothing may fail. */
async function played(game: Project, scenario: { steps: readonly object[]; start?: object }, args: string[] = []) {
  const flags = ["--plumora-seconds=60", "--plumora-scenario=/userfs/scenario.json"];
  const { lines, errors } = await runGame(game, {
    args: [...args, "--fixed-fps", "60", "--", ...flags],
    files: { "/userfs/scenario.json": Buffer.from(JSON.stringify(scenario)) },
  });
  expect(errors.filter((line) => /^ERROR: (?!Pages in use)/.test(line))).toEqual([]); // that one is the engine's goodbye
  const { expects, timeouts, result, facts } = parseRunOutput(lines.join("\n"));
  const { length } = scenario.steps;
  expect({ failed: expects.filter(({ ok }) => !ok), timeouts, result }).toEqual({
    failed: [],
    timeouts: [],
    result: { steps: length, of: length },
  });
  return facts;
}

test("a game made of what the partner is taught runs, is played and is won", async () => {
  const { files: game } = await taughtGame();
  expect((await compile(game)).errors.join("\n")).toBe("");

  const facts = await played(game, { ...TAUGHT_SCENARIO, start: { state: { coins: 5 } } }, ["--headless"]);
  expect(facts?.levels).toMatchObject([{ key: "cave" }]);
  expect(facts?.sound).toMatchObject({ played: { cave_music: {} }, silent: [{ key: "jump" }] });
});

test("seen from above, the floor lies under everybody, and who stands lower covers who stands higher", async () => {
  const { files } = await taughtGame(GARDEN_DESIGN);
  const { "game/level.gd": level, "game/main.gd": main, ...game } = files;
  const ours = {
    "game/level.gd": `${level}`
      .replace('FLOOR := ""', 'FLOOR := "grass"')
      .replace("BACKDROP: Array[String] = []", 'BACKDROP: Array[String] = ["lawn"]')
      .replace(/OBJECTS := .*/, 'OBJECTS := {"T": "tree"}'),
    "game/main.gd": `${main}`.replace("game/player.gd", "game/topdown_player.gd"),
    "game/levels/garden.txt": GARDEN,
  };
  await played({ ...game, ...ours }, GARDEN_SCENARIO);
});

/** Strikes upward once it stands there, and tells how far to the side those are whom it hits. */
const FIGHTER = `
	var strike := Strike.create(sprite, Rect2(0, -20, 130, 40), 1 << 3)
	var struck := []
	strike.hit.connect(func(bat: Node2D) -> void: struck.append(roundi(bat.position.x - position.x)))
	strike.rotation = -PI / 2
	add_child(strike)
	strike.start.call_deferred("attack_up")
	var harness := get_node("/root/PlumoraHarness")
	harness.probe("struck", func() -> Array: return struck)
	harness.probe("shows", func() -> String: return sprite.animation)
`;

const BAT = `extends CharacterBody2D

func _ready() -> void:
	collision_layer = 1 << 3
	var shape := CollisionShape2D.new()
	shape.shape = CircleShape2D.new()
	add_child(shape)
`;

test("seen from above, an attack shows and lands ahead, also when it is drawn from one side alone", async () => {
  const hero = TAUGHT_DESIGN.board.find(({ key }) => key === "cave_rat");
  const board = GARDEN_DESIGN.board.map((object) =>
    object.key === "hero" && hero ? { ...object, image: hero.image, animations: hero.animations } : object,
  );
  const { files } = await taughtGame({ ...GARDEN_DESIGN, board });
  const { "game/level.gd": level, "game/main.gd": main, "game/topdown_player.gd": player, ...game } = files;
  const ours = {
    "game/level.gd": `${level}`.replace(/OBJECTS := .*/, 'OBJECTS := {"B": "plank"}'),
    "game/main.gd": `${main}`.replace("game/player.gd", "game/topdown_player.gd"),
    "game/topdown_player.gd": `${player}`.replace("\tadd_child(sprite)\n", (line) => line + FIGHTER.slice(1)),
    "game/things/plank.gd": BAT,
    "game/levels/garden.txt": GARDEN.replace("#.......T..........#", "#..BBB.............#").replaceAll("T", "."),
  };
  const steps = [
    { do: "wait", seconds: 0.1 },
    { do: "expect", expr: "shows == 'attack'" },
    { do: "wait", seconds: 0.6 },
    { do: "expect", expr: "shows == 'idle' and struck == [0]" },
  ];
  await played({ ...game, ...ours }, { start: { level: "garden" }, steps }, ["--headless"]);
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

/** The sentences in which the tools answer, as they are written in the source. */
async function answers(): Promise<string[]> {
  const rooms = ["handlers", "mcp", "partner", "godot/builds"].map((room) =>
    join(import.meta.dirname, "..", "src", "main", room),
  );
  const files = await Promise.all(rooms.map((room) => readdir(room, { recursive: true, withFileTypes: true })));
  const sources = files.flat().filter(({ name }) => name.endsWith(".ts") && !name.endsWith(".test.ts"));
  const texts = await Promise.all(sources.map(({ parentPath, name }) => readFile(join(parentPath, name), "utf8")));
  const hidden = TOOL_CATALOG.filter(({ surfaces }) => surfaces.length === 0);
  const quoted = texts.flatMap((text) => {
    const own = hidden.filter(({ name }) => text.includes(`async ${name}(`)); // these may name each other
    const told = own.reduce((left, { name }) => left.replaceAll(name, ""), text);
    return told.match(/"(?:[^"\\\n]|\\.)*"|`(?:[^`\\]|\\.)*`/g) ?? [];
  });
  return quoted.filter((text) => text.includes(" ")).map((text) => text.replace(/\$\{[^}]*\}|\\n/g, " "));
}

/** Names that the texts make up as examples, and a few that no list of the engine's has. */
const MADE_UP = `OpenAI ElevenLabs OpenRouter snake_case door_creak rat_bite ui_click ui_move _on_hit PLUMORA_LOG walk_side
  walk_up walk_down frame_height player_hp enemy_died run_seed room_index linear_to_db health_changed canvas_item attack_damage
  attack_cooldown img_ab12cd has_claw`;

test("what the partner's texts name exists: tools and their fields, files of the game, the engine's classes and members", async () => {
  const tools = servedTools({ chat: true });
  const { files: game } = await taughtGame();
  const known = new Set([...tools.flatMap(({ name, inputSchema }) => [name, ...toolNames(inputSchema)])]);
  for (const [word] of Object.values(game).join("\n").matchAll(/\w+/g)) known.add(word);

  const texts = [designGuide(), ...GUIDE_TOPICS.map(getGuide), ...SKILLS.map(({ body }) => body)];
  for (const name of [...RIG_TOOLS, "read_more"]) known.add(name); // told of where there are rigs and long answers
  const told = [...texts, ...tools.map(({ description }) => description), ...(await answers())]
    .join("\n")
    .replace(/^ {4}.*$/gm, "");
  const written = new Set(told.match(/(?<!\w)_?(?:[A-Za-z]\w*_\w+|[A-Z]?[a-z]+\w*[A-Z]\w*)/g)); // like_this or likeThis
  const { lines } = await runGame(
    { "main.gd": ASK_ENGINE, "main.tscn": scene("main.gd", "Node") },
    { scene: "res://main.tscn", args: ["--headless", "--", ...[...written].filter((name) => !known.has(name))] },
  );
  const unknown = lines.flatMap((line) => /^unknown (.*)/.exec(line)?.[1] ?? []);
  expect(unknown.filter((name) => !MADE_UP.split(/\s+/).includes(name))).toEqual([]);

  const paths = new Set(told.match(/(?<=res:\/\/)[\w./-]+(?![\w./<-])/g));
  const files = Object.keys(game);
  expect([...paths].filter((path) => !files.some((file) => file.startsWith(path)))).toEqual(["kit/"]); // older games
});
