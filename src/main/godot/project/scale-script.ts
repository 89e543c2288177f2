/*
 * Turns a design's scale into what a game's project needs: settings for its config, and a GDScript
 * class of constants for its code. Both start from `scaleOf(design)`, so the viewport in the
 * settings and the one in the script agree. The script is built as text first and then written
 * through `writeOwn`, which keeps a copy of a version that the user has changed. Nothing is
 * remembered between calls.
 */
import type { Design } from "../../../shared/design/design.ts";
import { isPixelArt } from "../../../shared/look/styles.ts";
import { scaleOf } from "../../../shared/scale/resolve.ts";
import { formatCells, playerCells } from "../../../shared/scale/sizes.ts";
import type { GameConfig } from "./config.ts";
import { diskName, float } from "./values.ts";
import { writeOwn } from "./written.ts";

/** The settings of a game's project that follow from its design. */
export function scaleConfig(design: Design): Partial<GameConfig> {
  const { viewport, window } = scaleOf(design);
  const pixelArt = isPixelArt(design.style);
  // With "viewport" the engine renders at the small resolution and enlarges the finished picture,
  // so pixels stay even; "canvas_items" draws at the window's own resolution.
  return {
    name: diskName(design.title), // the engine keeps what the game saves in a folder of that name
    viewport,
    window: window ?? undefined, // given, so that an earlier one goes
    stretch: pixelArt ? "viewport" : "canvas_items",
    pixelArt,
  };
}

/** Gives a game's code the sizes and speeds that its design was made for. */
export async function syncScale(gameFolder: string, design: Design): Promise<void> {
  // If the same text lies there already, the file isn't written again.
  await writeOwn(gameFolder, (files) => files.write("plumora/scale.gd", scaleScript(design)));
}

export function scaleScript(design: Design): string {
  const { tile, viewport, zoom, view, player, movement } = scaleOf(design);
  // Heights, distances and the run speed are in cells and are multiplied by `tile` below. Gravity,
  // jump velocity and the time to the apex go in as they come; multiplying them too would break
  // the formulas in their comments.
  const { jumpHeight, jumpDistance, runSpeed, maxDrop, abilities, profiles } = movement;
  const height = playerCells(design);
  const body = [player.w * tile, Math.round(height * tile)].map(float).join(", ");
  // Each value is GDScript source and goes in as it stands. `float` matters because `:=` takes the
  // type from the value: a jump of 3 cells at 16 px gives 48, written as 48.0, or the constant
  // would be a whole number. It throws on a number that isn't finite, so no script is written
  // then.
  const constants: [name: string, value: string, about: string][] = [
    ["TILE", `${tile}`, "Game px per grid cell."],
    ["VIEWPORT", `Vector2i(${viewport.width}, ${viewport.height})`, "The render resolution in game px."],
    ["ZOOM", float(zoom), "The camera's zoom: viewport px per game px, for the game's Camera2D."],
    ["VIEW_CELLS", `Vector2(${float(view.cols)}, ${float(view.rows)})`, "Cells visible on screen."],
    [
      "PLAYER_SIZE",
      `Vector2(${body})`,
      `The player's body in px (${formatCells(player.w)} x ${formatCells(height)} cells).`,
    ],
    ["JUMP_HEIGHT", float(jumpHeight * tile), `Jump height in px (${jumpHeight} cells).`],
    ["JUMP_DISTANCE", float(jumpDistance * tile), `A running jump's distance in px (${jumpDistance} cells).`],
    ["RUN_SPEED", float(runSpeed * tile), `Run speed in px/s (${runSpeed} cells a second).`],
    ["TIME_TO_APEX", float(movement.timeToApex), "Seconds to the top of a jump."],
    ["GRAVITY", float(movement.gravity), "px/s², 2 * JUMP_HEIGHT / TIME_TO_APEX²."],
    ["JUMP_VELOCITY", float(movement.jumpVelocity), "px/s (negative is up), -2 * JUMP_HEIGHT / TIME_TO_APEX."],
    ["MAX_DROP", float(maxDrop * tile), `The longest fall that levels may ask for, in px (${maxDrop} cells).`],
    ["MOVE_MODE", `&"${movement.mode}"`, "platformer, topdown or free."],
    [
      "ABILITIES",
      list(
        abilities.map(({ key, kind, value, air, unlock }) => {
          // Unlike the constants above, this value isn't multiplied by `tile`: what it counts
          // depends on the ability's kind.
          const texts = `"key": ${quoted(key)}, "kind": ${quoted(kind)}, "value": ${float(value)}`;
          return `{${texts}, "air": ${air}, "unlock": ${quoted(unlock)}}`;
        }),
      ),
      'The abilities: key, kind, value (cells, jumps or cells/s), air, unlock (a condition; "" = always).',
    ],
    [
      "PROFILES",
      list(
        profiles.map(
          ({ id, abilities }) => `{"id": ${quoted(id)}, "abilities": [${abilities.map(quoted).join(", ")}]}`,
        ),
      ),
      "Named ability sets.",
    ],
  ];
  // A `##` line right above a constant is its documentation in Godot's editor, so each description
  // has to stay on one line. The class name lets scripts call `PlumoraScale.cells(2.0)` without
  // loading the file; with a tile of 16 that is 32.0.
  return `# Written by Plumora Engine from the design's scale. Don't edit; change the design.
class_name PlumoraScale
extends RefCounted
## The design's scale contract: one grid cell in px, the view, the player's body, movement and abilities.
## Lengths are game px and speeds px/s; ability values are in cells, as the design writes them.

${constants.map(([name, value, about]) => `## ${about}\nconst ${name} := ${value}`).join("\n")}


## n grid cells in game px.
static func cells(n: float) -> float:
	return n * TILE
`;
}

/**
 * Escapes quotes, backslashes and line breaks, so that a text from the design can't end the
 * GDScript string early.
 */
function quoted(text: string): string {
  return JSON.stringify(text);
}

/**
 * Puts each item on a line of its own with a comma after it, the last one too, which GDScript
 * allows.
 */
function list(items: readonly string[]): string {
  return items.length > 0 ? `[\n${items.map((item) => `\t${item},\n`).join("")}]` : "[]";
}
