import { describe, expect, test } from "vitest";
import { Design } from "../design/design.ts";
import { BoardNode } from "../design/records/node.ts";
import { moveAnimationEdit, presetAnimationEdit } from "./add-animation.ts";
import { animationStrips, facingFromName } from "./drawing.ts";
import { emptyHandedIn, isEmptyHanded, markerInPrompt } from "./hands.ts";
import { registerOwnMoves } from "./library.ts";
import { animationEvents, animationHolds, isUseAnimation, jumpPartOf, presetFor } from "./presets.ts";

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

test.each([
  ["Attack_Left", "attack"],
  ["walk up", "walk"],
  ["idle-North", "idle"],
  ["attack_2", undefined],
  ["up", undefined],
])("%s is animated as %s", (name, preset) => {
  expect(presetFor(name)?.name).toBe(preset);
});

test.each([
  [" Jump_attack", "rise"],
  ["descend", "descent"],
  ["landslide", "landing"],
  ["high jump", undefined],
])("%s is a jump's %s", (name, part) => {
  expect(jumpPartOf(name)).toBe(part);
});

test.each([
  ["walk", 8, [], "step 0, step 5"],
  ["run", 8, [], "step 1, step 6"],
  ["attack", 2, [], "hit 0, hit_end 1"],
  ["shoot", 8, [], "release 4"],
  ["walk", 4, [{ frame: 9, type: "step" }], "step 0, step 2"],
  ["walk", 4, [{ frame: 3, type: "vfx" }], "vfx 3"],
  ["idle", 4, [], ""],
] as const)("%s of %i frames, events %j: %s", (name, frames, events, expected) => {
  const found = animationEvents({ name, frames, events: [...events] });
  expect(found.map((event) => `${event.type} ${event.frame}`).join(", ")).toBe(expected);
});

test.each([
  ["attack", 2, undefined, [2, 2]],
  ["attack", 3, undefined, [2, 2, 1]],
  ["attack", 6, undefined, [2, 1, 1, 2, 1, 1]],
  ["attack", 8, undefined, [2, 1, 1, 1, 1, 2, 1, 1]],
  ["attack", 4, [3, 1, 1, 1, 2], [3, 1, 1, 1]],
  ["idle", 4, undefined, undefined],
])("%s of %i frames with holds %j is held %j", (name, frames, holds, expected) => {
  expect(animationHolds({ name, frames, holds })).toEqual(expected);
});

test("a held item follows the arm when the animation or else its preset says so", () => {
  expect(isUseAnimation({ name: "attack", use: false })).toBe(false);
  expect(isUseAnimation({ name: "shoot_up" })).toBe(true);
  expect(isUseAnimation({ name: "walk" })).toBe(false);
});

test("long animations are drawn in two strips", () => {
  expect(animationStrips(0)).toEqual([{ from: 0, to: 1 }]);
  expect(animationStrips(8)).toEqual([{ from: 0, to: 8 }]);
  expect(animationStrips(9)).toEqual([
    { from: 0, to: 8 },
    { from: 8, to: 9 },
  ]);
});

test.each([
  ["up", "from behind"],
  ["Walk_Down", "facing the camera"],
  ["walk west", "facing left"],
  ["walk_side", "facing right"],
  ["backup", undefined],
])("%s is drawn %s", (name, words) => {
  expect(facingFromName(name)).toEqual(words && expect.stringContaining(words));
});

describe("hands", () => {
  test("a character is drawn empty-handed once the game has something to hold", () => {
    const [hero, sword] = [node(), node({ id: "n_sword1", key: "sword", kind: "item", held: "swing" })];
    const design = (...board: BoardNode[]) => Design.parse({ version: 3, board });
    expect(isEmptyHanded(hero)).toBe(true);
    expect(emptyHandedIn(design(hero), hero)).toBe(false);
    expect(emptyHandedIn(design(hero, sword), hero)).toBe(true);
    expect(emptyHandedIn(design(hero), node({ hands: "empty" }))).toBe(true);
  });

  test.each([
    { kind: "creature" },
    { hands: "drawn" },
    { hands: "empty", format: "background" },
    { hands: "empty", kind: "ui" },
  ])("%j has no empty hands", (fields) => {
    expect(isEmptyHanded(node(fields))).toBe(false);
  });

  test("the marker's colour is read from its own line of a prompt", () => {
    expect(markerInPrompt("A hero\nHand marker: in every frame, one small square of pure cyan #00ffff.")).toBe(
      "#00FFFF",
    );
    expect(markerInPrompt("Hand marker: none\nPalette: #00ffff")).toBeUndefined();
    expect(markerInPrompt(undefined)).toBeUndefined();
  });
});

describe("adding an animation", () => {
  test("a preset's comes with all it needs, worded for the object's hands", () => {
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
    expect(presetAnimationEdit(node({}, ...taken), presetFor("idle"))).toMatchObject({ name });
  });

  test.each([
    ["slash", [], "attack"],
    ["slash", ["attack"], "slash"],
    ["slash", ["attack", "slash"], "slash_2"],
    ["walk", ["Walk"], "walk_2"],
    ["my-pack:sprint", [], "run"],
    ["my-pack:sprint", ["Run"], "sprint_loop"],
  ])("%s beside %j is named %s", (move, taken, name) => {
    registerOwnMoves([
      {
        ...{ id: "my-pack:sprint", pack: "My pack", label: "Sprint Loop", about: "sprints", kind: "move" },
        ...{ loop: true, fps: 24, frames: 16, seconds: 0.67 },
      },
    ]);
    expect(moveAnimationEdit(node({}, ...taken), move)).toMatchObject({ nodeId: "n_hero01", name, move });
    registerOwnMoves([]);
  });

  test("a move's description and loop come from the move, when it is known", () => {
    expect(moveAnimationEdit(node(), "walk")).toMatchObject({ description: "walks", loop: true });
    expect(moveAnimationEdit(node(), "gone:walk")).not.toHaveProperty("description");
  });
});
