/*
 * Cuts the example files out of the skills that the partner is taught, and holds what it takes to
 * play them: two designs, a level, two scenarios, pictures and a sound. The scenarios are parsed
 * by the run-game tool's own schema while the module loads, so a malformed one stops a test before
 * a game starts. Image ids in the designs and names in the table of pictures belong together: the
 * id `rat` is drawn as `rat.cut` and `rat.sheet`. `writeTaughtArt` turns that table into files
 * under a project's folder; the rest is plain data.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { encodePng } from "../src/main/imaging/files.ts";
import { fromRects } from "../src/main/imaging/testing/small-pictures.ts";
import { loadDesignValue } from "../src/shared/design/load.ts";
import { SKILLS } from "../src/shared/guide/guide.ts";
import { RUN_GAME_INPUT } from "../src/shared/tools/build.ts";

const TAUGHT_DATA: Record<string, string> = {
  "levels-in-godot": "game/levels/cave.txt",
  dialogue: "game/dialogue/mira.json",
};

/** Every example of the code that the AI partner is taught, as the file that it is. */
export function taughtFiles(): Record<string, string> {
  // An example is a run of lines indented by four spaces. An empty line belongs to it only if an
  // indented one follows, so the gap before the next paragraph ends the run.
  const examples = SKILLS.flatMap(({ name, body }) =>
    [...body.matchAll(/(?:^ {4}.*\n|^\n(?= {4}))+/gm)].map(([lines]) => {
      // Only the first four spaces go, which leaves the code's own indentation. The run may begin
      // with the empty line above the example, and `trim` has to drop that, as the path below is
      // looked for at the very start of the text.
      const text = `${lines.replace(/^ {4}/gm, "").trim()}\n`;
      return [/^# res:\/\/(\S+)/.exec(text)?.[1] ?? TAUGHT_DATA[name] ?? `nowhere/${name}`, text];
    }),
  );
  // If two examples name the same path, the later one wins.
  return Object.fromEntries(examples);
}

/**
 * The actions that a project must define. Others that the scenarios press, such as `ui_accept`,
 * are built into Godot.
 */
const KEYS = { move_left: "A", move_right: "D", move_up: "W", move_down: "S", jump: "Space", pause: "Escape" };

/** What that code needs of its project. */
export const TAUGHT_SETTINGS = {
  input: Object.entries(KEYS).map(([action, key]) => ({ action, keys: [key] })),
  autoloads: ["Save", "Audio", "Dialogue"].map((name) => ({ name, path: `res://game/${name.toLowerCase()}.gd` })),
};

/**
 * One fixed time for whatever is dated, so that the designs are the same in each run.
 */
const AT = "2026-03-01T10:00:00Z";

/** An object that is so many game px tall. */
function object(key: string, kind: string, height: number, fields: object = {}) {
  // 43 game px are one cell: the hero's 108 make about 2.5 cells, a plank's 43 make 1. `fields`
  // comes last and can therefore replace any of the others, as the tree does with `cells`.
  return { id: `n_${key}`, key, name: key, kind, cells: height / 43, ...fields };
}

/**
 * Wrapped in `image`, so that it can be spread straight into an object's fields.
 */
function image(id: string) {
  return { image: { id, source: "uploaded", createdAt: AT } };
}

/**
 * Shared by both of the rat's animations. Each spreads it first and then sets its own id, and the
 * bite its five frames. The frame's size has to agree with the table of pictures: 80 by 60 for
 * `rat.sheet`, five times that width for `bite.sheet`.
 */
const RAT_SHEET = { frames: 1, frameWidth: 80, frameHeight: 60, feet: 54, createdAt: AT };

/** What the game is made of, as far as it is drawn. */
export const { design: TAUGHT_DESIGN } = loadDesignValue(
  {
    version: 3,
    schemaRev: 4,
    style: { camera: "side", ui: { body: "tiny5", frame: "#b5673f" } },
    board: [
      object("hero", "character", 108),
      object("rock", "tile", 43, {
        ...image("rock"),
        terrain: { sheet: { id: "rock", tile: 86, layout: "blob47", source: "synth", createdAt: AT } },
      }),
      object("plank", "tile", 43),
      object("chest", "prop", 43, image("chest")),
      object("cave_rat", "creature", 20, {
        ...image("rat"),
        hands: "empty",
        animations: [
          {
            ...{ id: "a_1", name: "Idle", use: true },
            sheet: { ...RAT_SHEET, id: "rat", hands: [{ x: 60, y: 44, angle: 45, source: "user" }] },
          },
          {
            ...{ id: "a_2", name: "Bite", use: true, fps: 10, loop: false, events: [{ frame: 2, type: "hit" }] },
            sheet: { ...RAT_SHEET, id: "bite", frames: 5 },
          },
        ],
      }),
      object("sword", "item", 30, {
        ...{ ...image("sword"), held: "swing" },
        grip: { x: 10, y: 50, tipX: 10, tipY: 0, source: "user" },
      }),
      object("bow", "item", 30, { held: "aim" }),
    ],
    mechanics: [{ id: "m_1", name: "Player health", numbers: [{ key: "max_hp", value: 3 }] }],
    sounds: [
      { id: "snd_1", key: "jump", name: "Jump" },
      {
        ...{ id: "snd_2", key: "cave_music", name: "Cave", kind: "music", volume: -6 },
        ...{ source: "uploaded", file: ".plumora/sounds/cave.mp3" },
      },
    ],
  },
  { path: "the taught game" },
);

/** The same seen from above, with a floor whose picture covers two by two cells. */
export const { design: GARDEN_DESIGN } = loadDesignValue(
  {
    version: 3,
    schemaRev: 4,
    style: { camera: "top-down" },
    board: [
      object("hero", "character", 86, image("hero")),
      object("rock", "tile", 43, { solid: true }),
      object("plank", "tile", 43),
      object("grass", "tile", 43, { ...image("grass"), footprint: { w: 2, h: 2 }, tiling: "floor" }),
      object("lawn", "environment", 43, { ...image("lawn"), format: "background" }),
      object("tree", "prop", 129, { ...image("tree"), cells: 3, solid: true }),
    ],
  },
  { path: "the garden" },
);

/**
 * The hero `P` stands right above one tree, in column 4, and a good way below the other, in column
 * 8. That gives the scenario a tree that covers him and one that he covers. Another test swaps the
 * row of the upper tree for one with bats by its exact text, so a change to that row must be made
 * there too.
 */
export const GARDEN = `
####################
#.......T..........#
#..................#
#...P..............#
#...T..............#
#..................#
#..................#
#..................#
#..................#
#..................#
####################`;

/** Past a tree that stands before the hero, which can't be walked through, to one behind them. */
export const GARDEN_SCENARIO = RUN_GAME_INPUT.shape.scenario.unwrap().parse({
  start: { level: "garden" },
  steps: [
    { do: "wait", seconds: 0.1 },
    { do: "expect", expr: "in_front == 'tree'" },
    { do: "expect", expr: "floor == ['3ca046', 'ffffff', '28283c', 'ff00ff', 'aa00aa']" },
    { do: "press", action: "move_down", hold: 0.2 },
    { do: "wait", seconds: 0.3 },
    { do: "expect", expr: "hero_y < 4.2" },
    { do: "press", action: "move_right", hold: 3 },
    { do: "wait_until", expr: "player_cell == 8", timeout: 3 },
    { do: "expect", expr: "in_front == 'hero'" },
  ],
});

/**
 * Sizes follow the designs: `rock.terrain` has room for 8 by 6 tiles of 86 px. The hero is the
 * only one in "R", since the running test finds him on the screen by looking for pure red.
 */
const PICTURES: Record<string, [width: number, height: number, colour?: string]> = {
  "hero.cut": [80, 160, "R"],
  "tree.cut": [120, 180, "B"],
  lawn: [320, 180, "S"],
  "rock.cut": [86, 86],
  "rock.terrain": [8 * 86, 6 * 86],
  "chest.cut": [80, 86],
  "rat.cut": [60, 40],
  "rat.sheet": [80, 60],
  "bite.sheet": [5 * 80, 60],
  "sword.cut": [20, 60],
};

/** A second of nothing: frames of an MP3 file with all their data zero. */
const SILENCE = Buffer.concat(Array(39).fill(Buffer.concat([Buffer.from([0xff, 0xfb, 0x90, 0]), Buffer.alloc(413)])));

/** Puts the design's pictures and sounds where the studio keeps them. */
export async function writeTaughtArt(folder: string): Promise<void> {
  // `recursive` also makes `.plumora` itself, and doesn't mind folders that are there already.
  for (const name of ["images", "sounds"]) await mkdir(join(folder, ".plumora", name), { recursive: true });
  // Each picture is one rectangle that fills it from edge to edge, in "G" where the table names no
  // colour.
  const drawn = Object.entries(PICTURES).map(([name, [width, height, colour = "G"]]) => {
    return [name, fromRects(width, height, [0, 0, width, height, colour])] as const;
  });
  // The grass covers two by two cells, so each 40 px quarter falls on a cell of its own. With a
  // different colour in each, the garden's scenario can tell from the floor's colours whether the
  // quarters lie in their right places.
  const quarters = fromRects(
    80,
    80,
    [0, 0, 40, 40, "G"],
    [40, 0, 40, 40, "W"],
    [0, 40, 40, 40, "#"],
    [40, 40, 40, 40, "K"],
  );
  for (const [name, picture] of [...drawn, ["grass.cut", quarters] as const]) {
    await writeFile(join(folder, ".plumora", "images", `${name}.png`), await encodePng(picture));
  }
  // The path that the design gives for `cave_music`. The sound `jump` gets no file, and the first
  // game test counts on it being silent.
  await writeFile(join(folder, ".plumora", "sounds", "cave.mp3"), SILENCE);
}

/** Plays it from its title to its end. */
export const TAUGHT_SCENARIO = RUN_GAME_INPUT.shape.scenario.unwrap().parse({
  steps: [
    { do: "expect", expr: "title_size == 24 and player_hp == 3 and music_loops" },
    { do: "expect", expr: "ground_masks == 47" },
    { do: "expect", expr: "rules == [false, true, false]" },
    { do: "press", action: "ui_accept", hold: 0.1 },
    { do: "wait_until", expr: "player_cell == 1", timeout: 1 },
    { do: "press", action: "move_right", hold: 3 },
    { do: "wait_until", expr: "player_cell == 6", timeout: 1 },
    { do: "expect", expr: "sword_tip == Vector2(28, 13)" },
    { do: "press", action: "jump", hold: 0.4 },
    { do: "wait_until", expr: "player_cell == 11", timeout: 1 },
    { do: "wait_until", expr: "seen('bitten')", timeout: 1 },
    { do: "expect", expr: "rat_shows == 'bite'" },
    { do: "wait_until", expr: "rat_shows == 'idle' and count('bitten') == 1", timeout: 1 },
    { do: "press", action: "jump", hold: 0.4 },
    { do: "wait_until", expr: "seen('talk_started')", timeout: 1 },
    // Resume, which has the focus, gives back the talk and not the world. Until then the talk hears nothing.
    { do: "press", action: "pause", hold: 0.1 },
    { do: "wait", seconds: 0.2 },
    ...[1, 2, 3].flatMap(() => [
      { do: "press", action: "ui_select", hold: 0.1 },
      { do: "wait", seconds: 0.2 },
    ]),
    { do: "press", action: "ui_accept", hold: 0.1 },
    { do: "wait", seconds: 0.2 },
    { do: "expect", expr: "stands_still and not seen('talk_ended')" },
    ...[1, 2, 3].flatMap(() => [
      { do: "press", action: "ui_accept", hold: 0.1 },
      { do: "wait", seconds: 0.3 },
    ]),
    { do: "expect", expr: "seen('talk_ended') and seen('won') and coins == 2" },
    { do: "press", action: "move_down", hold: 0.5 },
    { do: "wait_until", expr: "gardener.y > 43 and gardener_view == 'down'", timeout: 1 },
  ],
});
