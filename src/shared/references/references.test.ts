/*
 * Follows the built-in game study along the path that a reference takes: found by name or id, told
 * as Markdown, and turned into edits that change a design. The tests share that study, its former
 * id and name, and one empty design; variants are spread copies. Edits go through `applyEdit` as
 * one batch, after which the tests compare the new design as well as the `applied` lines that say
 * what was set.
 */
import { expect, test } from "vitest";
import { emptyDesign } from "../design/load.ts";
import { applyEdit } from "../edits/apply.ts";
import { referenceEdits, referenceMovementEdits } from "./edits.ts";
import type { GameReference } from "./reference.ts";
import {
  boardOf,
  directionOf,
  followedReference,
  REFERENCE_LOOK,
  REFERENCES,
  referenceGaps,
  referenceLookAt,
  referenceOf,
} from "./references.ts";
import { partText, referenceText } from "./text.ts";

/**
 * The cast to a tuple of one gives `study` a type without undefined. The tests on old ids and old
 * notes also need its `was` to be there.
 */
const [study] = REFERENCES as [GameReference];
const was = study.was as { id: string; name: string };
const game = emptyDesign();

/**
 * Applies a reference's edits as one batch and throws when they are refused, so a test that gets a
 * result knows that the edits went through.
 */
function inGame(design = game, ref = study) {
  const { edits, applied } = referenceEdits(design, ref);
  const result = applyEdit(design, { type: "batch", edits });
  if (!result.ok) throw new Error(result.error);
  return { design: result.design, applied };
}

test("an AI names a reference by its id or name; a game follows it by its id, old or new", () => {
  // The double space matches no name, but a run of white space becomes one hyphen, which makes it
  // the id.
  for (const name of [" ACTION Roguelite 1 ", "action  roguelite 1", "ACTION-ROGUELITE-1"]) {
    expect(referenceOf(name)).toBe(study);
  }
  // An underscore doesn't become a hyphen, and a blank finds nothing. The former id is refused
  // here, while a game that has it stored can still follow it.
  for (const name of ["action_roguelite_1", " ", was.id]) expect(referenceOf(name)).toBeUndefined();
  for (const reference of [" Action-Roguelite-1 ", was.id.toUpperCase()]) {
    expect(followedReference({ reference })).toBe(study);
  }
  for (const reference of [study.name, "", undefined]) expect(followedReference({ reference })).toBeUndefined();
});

test("what a game is really called reaches no AI and no picture prompt", () => {
  const old = `Calm. Like ${was.name}: dark. Like ${was.name}: bright. ${REFERENCE_LOOK} so.`;
  const notes = directionOf({ direction: ` ${old} `, reference: was.id });
  expect(notes).toBe(`Calm. ${REFERENCE_LOOK} dark. ${REFERENCE_LOOK} bright. ${REFERENCE_LOOK} so.`);
  expect(directionOf({ direction: ` ${old} ` })).toBe(old);
  // "Calm. " takes 6 characters, so the earliest mark begins at 6. A mark at the very start gives
  // 0, which is a find, unlike -1.
  expect(referenceLookAt(old, study)).toBe(6);
  expect(referenceLookAt(`${REFERENCE_LOOK} so.`, study)).toBe(0);
  expect(referenceLookAt("Calm.", study)).toBe(-1);
  expect(referenceText(study).toLowerCase()).not.toContain(was.name.toLowerCase());
});

test("pictures of the retired reference boards are told by their prompt", () => {
  // In order: a match, a capital letter before the slash, nothing after the slash, no prefix, no
  // prompt at all.
  const prompts = ["reference:action-1/hall.png", "reference:Action/hall.png", "reference:a/", "a hall", undefined];
  expect(prompts.map(boardOf)).toEqual(["retired", null, null, null, null]);
});

test("the built-in study is whole", () => {
  const colours = study.look.palette.flatMap(({ colors }) => colors);
  expect(new Set(colours).size).toBe(18);
  expect(study.ui.colors).toHaveLength(10);
  expect(referenceGaps(study)).toHaveLength(11);
  // No part is called "nothing", so this gives the head alone, with which the full text has to
  // begin.
  const { head, parts } = { head: referenceText(study, ["nothing"]), parts: referenceText(study) };
  expect(parts.startsWith(head)).toBe(true);
  expect(parts.match(/^## .*/gm)).toEqual([
    "## Look",
    "## Camera",
    "## Movement",
    "## Combat",
    "## HUD",
    "## UI",
    "## Screens",
    "## The loop",
    "## Systems",
    "## Levels",
    "## What the engine can't do yet (11 of 45)",
  ]);
  expect(parts).toContain(
    '(for the game\'s own code): {"darkness":1,"ambient":"#4a7f96","fog":"#12283a","particles":"none","light_angle":-45,"shadow":"#12283a","silhouette":0.85}\n',
  );
  expect(parts).toContain("The player sits at 34% across and 52% down while running.\n- ");
  expect(parts).toContain("jump_cut 2.7× (inferred: ");
  expect(parts).toMatch(/- Roll \(roll, 2\.4 ph \(inferred: [^)]+\)\): /);
  expect(referenceText(study, ["flow", "look"]).indexOf("## The loop")).toBeLessThan(
    referenceText(study, ["flow", "look"]).indexOf("## Look"),
  );
});

test("parts with little to say leave nothing behind", () => {
  const camera = { width: null, height: null, playerAt: null, notes: ["It stands still."] };
  const bare: GameReference = { ...study, movement: null, camera, support: [] };
  expect(referenceText(bare, ["movement"])).toBe(referenceText(bare, ["nothing"]));
  expect(partText(bare, "camera")).toBe("## Camera\n- It stands still.");
  // The empty list still takes up its line, hence the two line breaks.
  expect(partText(bare, "gaps")).toMatch(/\(0 of 0\)\n\nBuild/);
});

test("applied to a new game, it sets the look, the scale and the movement in cells, and says so", () => {
  const { design, applied } = inGame();
  expect(applied.slice(0, 3)).toEqual([
    "Style: pixel-hd, side view, its art direction and 18 colours.",
    "Scale: 24 px tiles, the player 2.3 cells tall, 15 rows on screen; run 10.1 cells/s, jumps 1.8 high and 5.3 far (0.23 s to the top); double jump, roll 5.5 cells, ledge grab.",
    "Feel (the Movement mechanic): coyote 0.12 s, accel_time 0.3 s, decel_time 0.1 s, jump_cut ×2.7, roll_time 0.4 s, roll_cooldown 0.37 s, ledge_grab 50 px, landing_lock_height 293 px, landing_lock 1 s.",
  ]);
  expect(design.style.direction).toBe(`${REFERENCE_LOOK} ${study.look.direction}`);
  expect(design.style.scale.movement.abilities.map(({ key, value }) => [key, value])).toEqual([
    ["double_jump", undefined],
    ["roll", 5.5],
    ["ledge_grab", undefined],
  ]);
  // Applying the study a second time must change nothing, so its look may not pile up in the
  // notes.
  expect(inGame(design).design).toEqual(design);
});

test("what the game has of its own stays: notes, abilities, numbers", () => {
  const abilities = [{ key: "tumble", kind: "roll" as const, name: "Tumble", air: false, unlock: "$boots", value: 2 }];
  const numbers = [
    { key: "roll_time", value: 9 },
    { key: "mood", value: "calm" },
  ];
  const own = applyEdit(game, {
    type: "batch",
    edits: [
      { type: "style.set", direction: "Calm." },
      { type: "style.scale", patch: { movement: { abilities } } },
      { type: "mechanic.upsert", name: "movement!", description: "Ours.", numbers },
    ],
  });
  if (!own.ok) throw new Error(own.error);
  const { style, mechanics } = inGame(own.design).design;
  expect(style.direction.startsWith(`Calm.\n\n${REFERENCE_LOOK} `)).toBe(true);
  // The roll is matched by its kind, not its key: the game's `tumble` gets 5.5 cells in place of
  // 2, keeps its key, name and unlock, and no second roll appears.
  expect(style.scale.movement.abilities[0]).toEqual({ ...abilities[0], value: 5.5 });
  expect(style.scale.movement.abilities.map(({ key }) => key)).toEqual(["tumble", "double_jump", "ledge_grab"]);
  expect(mechanics).toMatchObject([{ id: own.design.mechanics[0]?.id, name: "movement!", description: "Ours." }]);
  // `roll_time` goes from 9 to 0.4 in its old place, `mood` stays, and the numbers that the game
  // lacked come after them.
  expect(mechanics[0]?.numbers.slice(0, 3).map(({ key, value }) => [key, value])).toEqual([
    ["roll_time", 0.4],
    ["mood", "calm"],
    ["coyote", 0.12],
  ]);
});

test("the movement alone is in the game's own cells", () => {
  const side = applyEdit(game, { type: "style.set", camera: "side" });
  if (!side.ok) throw new Error(side.error);
  const { edits, applied } = referenceMovementEdits(side.design, study);
  expect(edits.map(({ type }) => type)).toEqual(["style.scale", "mechanic.upsert"]);
  expect(applied[0]).toMatch(
    /^Movement, in this game's cells \(the player 2\.5 cells tall, 43 px a cell\): run 11 cells\/s, jumps 2 high and 5\.8 far/,
  );
  // The player is about 24 × 2.3 = 55 px tall in the new game above and 43 × 2.5 = 107.5 px here,
  // so the same ledge grab of some 0.9 player heights is 50 px there and 97 px here.
  expect(applied[1]).toContain("ledge_grab 97 px, landing_lock_height 570 px");
  const still = referenceMovementEdits(game, { ...study, movement: null });
  expect(still).toEqual({
    edits: [],
    applied: ["Action roguelite 1 has no movement to take (the player doesn't move through a world)."],
  });
});

test("the rows that a pixel style can't show are told, and a game without a world takes the style alone", () => {
  // The sizes agree with each other: 240 / 16 = 15 rows, and the 7.5 player heights below, at 32
  // art pixels each, make 240 again.
  const pixel = { screenHeight: 240, playerHeight: 32, tile: 16, onTop: "" };
  const height = { value: 7.5, unit: "ph", how: "exact", note: "" } as const;
  const small = { ...study, look: { ...study.look, pixel }, camera: { ...study.camera, height } };
  expect(inGame(game, small).applied[1]).toContain(
    "15 rows on screen (the screen shows 13.5 at a whole-number scale);",
  );
  // A null screen height is enough to leave a single edit, although `cards` still has the study's
  // movement.
  const cards = { ...study, camera: { ...study.camera, height: null } };
  expect(referenceEdits(game, cards).edits).toHaveLength(1);
});
