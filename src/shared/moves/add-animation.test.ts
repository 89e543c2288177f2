/*
 * Checks the edits that add an animation from a preset or from a move: which name they pick and
 * which fields they carry.
 */
import { expect, test } from "vitest";
import { BoardNode } from "../design/records/node.ts";
import { moveAnimationEdit, presetAnimationEdit } from "./add-animation.ts";
import { registerOwnMoves } from "./library.ts";
import { presetFor } from "./presets.ts";

// Runs on load, before the tests, because the own-move cases look this id up in the library's
// registry.
registerOwnMoves([
  {
    id: "my-pack:sprint",
    pack: "My pack",
    label: "Sprint Loop",
    about: "sprints",
    kind: "move",
    loop: true,
    fps: 24,
    frames: 16,
    seconds: 0.67,
  },
]);

/**
 * Animations are given by name alone; the ids come from their position.
 */
function node(fields: Record<string, unknown> = {}, ...animations: string[]): BoardNode {
  return BoardNode.parse({
    id: "n_hero01",
    key: "hero",
    name: "Hero",
    kind: "character",
    animations: animations.map((name, i) => ({ id: `a_${i}`, name })),
    ...fields,
  });
}

test("a preset's animation comes with all it needs, worded for the object's hands", () => {
  const attack = presetFor("attack");
  expect(presetAnimationEdit(node(), attack)).toEqual({
    type: "animation.upsert",
    nodeId: "n_hero01",
    name: "attack",
    description: attack?.bodyOnly,
    frames: 4,
    fps: 12,
    loop: false,
    holds: [2, 1, 2, 1],
    use: true,
  });
  // A creature's hands default to drawn, so it gets the full description where the character above
  // gets the body-only one.
  expect(presetAnimationEdit(node({ kind: "creature" }), attack)).toMatchObject({ description: attack?.description });
  expect(presetAnimationEdit(node())).toEqual({
    type: "animation.upsert",
    nodeId: "n_hero01",
    name: "new_animation",
  });
});

// An upsert of a name that is taken, in whatever letter case, would change that animation in place of adding one.
test.each([
  [["idle", "idle_2"], "idle_3"],
  [["Idle"], "idle_2"],
])("idle beside %j is named %s", (taken, name) => {
  // The preset's name is both first choice and base, so a clash goes straight to numbering, which
  // starts at 2.
  expect(presetAnimationEdit(node({}, ...taken), presetFor("idle"))).toMatchObject({ name });
});

// The role is tried first, then the move's own name, then numbers: slash becomes attack, then
// slash, then slash_2. An own move works alike, with its slug as the base.
test.each([
  ["slash", [], "attack"],
  ["slash", ["attack"], "slash"],
  ["slash", ["attack", "slash"], "slash_2"],
  ["walk", ["Walk"], "walk_2"],
  ["my-pack:sprint", [], "run"],
  ["my-pack:sprint", ["Run"], "sprint_loop"],
])("%s beside %j is named %s", (move, taken, name) => {
  expect(moveAnimationEdit(node({}, ...taken), move)).toMatchObject({ nodeId: "n_hero01", name, move });
});

test("a move's description and loop come from the move, when it is known", () => {
  expect(moveAnimationEdit(node(), "walk")).toMatchObject({ description: "walks", loop: true });
  // An unknown move still gives an edit with its name and move id; the description and loop keys
  // are left out.
  expect(moveAnimationEdit(node(), "gone:walk")).not.toHaveProperty("description");
});
