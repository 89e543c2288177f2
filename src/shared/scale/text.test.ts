/*
 * Fixes the exact wording of the scale texts, from the full report down to single phrases for the
 * screen, an object and an ability. Designs and nodes are parsed first, then the text functions
 * resolve the scale and round it for display. The expected strings therefore also pin the
 * rounding, so a change to a default size or speed shows up here as well.
 */
import { expect, test } from "vitest";
import { Design } from "../design/design.ts";
import { BoardNode } from "../design/records/node.ts";
import { scaleReport } from "./report.ts";
import { resolveScale } from "./resolve.ts";
import { abilityText, scaleParagraph, screenText, sizeText } from "./text.ts";

const hero = { id: "n_hero", key: "hero", name: "Mira", kind: "character", cells: 2 };
const heart = { id: "n_heart", key: "heart", name: "Heart", kind: "ui" };
const coin = { id: "n_coin", key: "coin", name: "Coin", kind: "item" };

function game(rest: object): Design {
  return Design.parse({ version: 3, ...rest });
}

test("an empty game", () => {
  // 720 / 64 = 11.25 rows are shown as 11.3, and 112 of 720 px as 16%.
  expect(scaleReport(game({}))).toBe(
    "One grid cell is 64 px. The screen shows 20 × 11.3 cells (1280 × 720 game px). The player is 1 × 1.75 cells (64 × 112 px, 16% of the screen height). Moves top-down, 5 cells a second.\n\nSizes: no sprites on the board yet.",
  );
});

test("a platformer with objects, abilities and warnings", () => {
  const movement = {
    abilities: [
      { key: "double", kind: "air_jump", value: 2 },
      { key: "wings", kind: "glide" },
    ],
    profiles: [
      { id: "start", abilities: [] },
      { id: "late", abilities: ["double", "wings"] },
    ],
  };
  // The board lists the hero last, but the report puts the player first and moves ui objects to
  // their own section. Mira's own 2 cells set her size, while the jump of 4 cells still follows
  // the scale's player height: 1.6 × 2.5.
  const design = game({ style: { camera: "side", scale: { movement } }, board: [heart, coin, hero] });
  expect(scaleReport(design, [{ level: "warn", code: "rows", text: "Too few rows." }])).toBe(
    [
      "One grid cell is 43 px. The screen shows 29.8 × 16.7 cells (1280 × 720 game px). The player (Mira) is 1 × 2 cells (43 × 86 px, 12% of the screen height). Jumps 4 cells high and 6 far; runs 8 cells a second; falls of up to 15 cells are fine.",
      "Abilities: double (2 extra jumps, from the start); wings (glides, falling 3 cells a second, from the start).",
      "Ability sets: start = none; late = double, wings.",
      "",
      "Sizes (on-screen height):",
      "- Mira (player, character, id n_hero): 2 cells, 86 px, 12% of the screen",
      "- Coin (item, id n_coin): 1 cells, 43 px, 6% of the screen",
      "",
      "UI (screen space):",
      "- Heart (id n_heart): 72 px, 10% of the screen",
      "",
      "Warnings:",
      "- Too few rows.",
    ].join("\n"),
  );
  // The reach is 8 × 0.38 × 1.75 = 5.32 cells. It is mentioned when it falls more than a cell
  // short of the jump distance: 12 here, but not the default 6 above.
  const short = game({ style: { camera: "side", scale: { movement: { jumpDistance: 12 } } } });
  expect(scaleParagraph(short)).toContain(" 12 far (in truth 5.32, by run speed and time to the top); runs 8 cells");
  const free = game({ style: { scale: { movement: { mode: "free", runSpeed: 2.345 } } } });
  expect(scaleParagraph(free)).toMatch(/Moves freely, 2\.35 cells a second\.$/);
});

test("the screen names its window or its camera's zoom", () => {
  // 16.875 rows of 16 px ask for 270 px, and 1080 / 270 gives the 4×.
  expect(screenText(resolveScale({ preset: "pixel-16", camera: "side" }))).toBe(
    "30 × 16.9 cells (480 × 270 game px, shown at 4× in a 1920 × 1080 window)",
  );
  expect(screenText(resolveScale(game({ style: { camera: "side", scale: { tile: 48 } } }).style))).toBe(
    "30 × 16.9 cells (1280 × 720 game px, the camera zoomed 0.89× on 48 px cells)",
  );
});

// A ui object without cells is measured against the viewport; giving it cells adds them to the
// phrase and measures it against the visible world. In the zoomed game the hero is 96 / 810, so
// 12%; against 720 it would be 13%.
test.each([
  [{}, heart, "72 px tall (10% of the screen)"],
  [{}, { ...heart, cells: 1 }, "64 px tall (1 cells, 9% of the screen)"],
  // The camera is zoomed: the screen shows 810 px of the world, and 720 px of UI.
  [{ camera: "side", scale: { tile: 48 } }, hero, "96 px tall (2 cells, 12% of the screen)"],
  [{ camera: "side", scale: { tile: 48 } }, heart, "72 px tall (10% of the screen)"],
])("in a game with %j, the size of %j", (style, object, text) => {
  expect(sizeText(game({ style }).style, BoardNode.parse(object))).toBe(text);
});

// The ground note belongs to dash and roll. Spaces around an unlock are trimmed, and an extra jump
// is singular at 1.
test.each([
  [{ kind: "air_jump", value: 1 }, "1 extra jump, from the start"],
  [{ kind: "dash", value: 4, air: false, unlock: " $has_claw " }, "4 cells, on the ground, unlocked by $has_claw"],
  [{ kind: "roll", value: 2.5 }, "a 2.5-cell roll, from the start"],
  [{ kind: "wall_jump", value: 4 }, "wall jumps up shafts up to 4 cells wide, from the start"],
  [
    { kind: "slam", value: 2 },
    "a ground slam: down + attack in the air, hitting 2 cells around the landing, from the start",
  ],
  [{ kind: "other" }, "a key ability, from the start"],
] as const)("the ability %j", (ability, text) => {
  // The case is spread last, so its fields replace these defaults; "other" keeps the value 0,
  // which its text leaves out.
  expect(abilityText({ key: "move", value: 0, air: true, unlock: "", ...ability })).toBe(`move (${text})`);
});
