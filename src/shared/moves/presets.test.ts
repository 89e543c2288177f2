/*
 * Checks what an animation gets from its name alone when it doesn't say it itself: preset, events,
 * holds, jump part and facing. Most cases rescale a preset to another number of frames, where the
 * first frame stays first and the last stays last. What the animation brings along goes before the
 * preset.
 */
import { expect, test } from "vitest";
import {
  animationEvents,
  animationHolds,
  animationStrips,
  facingFromName,
  isUseAnimation,
  jumpPartOf,
  presetFor,
} from "./presets.ts";

// One facing word is removed, and only after a separator, so a bare "up" stays whole; a number
// isn't removed.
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

// Walk's second step is at frame 2 of 4; over 8 frames that is 2 * 7 / 3, rounded to 5. An own
// event at frame 9 of 4 is dropped, which lets the preset's events in.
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

// Attack's preset holds frames 0 and 2 twice as long. At 3 frames the latter moves to 1, and the
// preset's ordinary holds don't overwrite it.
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

// "backup" has no separator before "up", so it names no facing.
test.each([
  ["up", "from behind"],
  ["Walk_Down", "facing the camera"],
  ["walk west", "facing left"],
  ["walk_side", "facing right"],
  ["backup", undefined],
])("%s is drawn %s", (name, words) => {
  expect(facingFromName(name)).toEqual(words && expect.stringContaining(words));
});
