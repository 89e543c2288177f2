/*
 * Checks the split of an animation into strips and the facing words read from its name.
 */
import { expect, test } from "vitest";
import { animationStrips, facingFromName } from "./drawing.ts";

test("long animations are drawn in two strips", () => {
  // Even zero frames give one strip of one frame.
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
  // "backup" has no separator before "up", so the expected value stays undefined.
  expect(facingFromName(name)).toEqual(words && expect.stringContaining(words));
});
