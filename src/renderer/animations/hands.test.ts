/*
 * Checks how `shoulderFrom` finds a shoulder from hand lines and how `placedHands` fills a sheet
 * around one placed hand.
 */
import { expect, test } from "vitest";
import type { HandFrame } from "../../shared/design/records/traits.ts";
import { placedHands, shoulderFrom } from "./hands.ts";

const hand = (x: number, y: number, angle: number, source: HandFrame["source"] = "marker") => ({ x, y, angle, source });

// A hand at (10, 0) with angle 90 gives the line x = 10, and (0, 10) with angle 0 gives y = 10.
// Parallel lines have no single crossing, so the fallback is 40 / 2 and 0.3 * 60.
test.each<[string, HandFrame[], { x: number; y: number }]>([
  ["where the arms meet", [hand(10, 0, 90), hand(0, 10, 0)], { x: 10, y: 10 }],
  ["whatever the user has placed", [hand(10, 0, 90), hand(0, 10, 0), hand(3, 3, 45, "user")], { x: 10, y: 10 }],
  ["at its usual place for arms side by side", [hand(10, 0, 90), hand(4, 0, 90)], { x: 20, y: 18 }],
])("a shoulder is %s", (_, hands, { x, y }) => {
  const found = shoulderFrom(hands, 40, 60);
  expect(found.x).toBeCloseTo(x);
  expect(found.y).toBeCloseTo(y);
});

test("placing one hand guesses those that no frame had", () => {
  const sheet = { frames: 2, frameWidth: 40, frameHeight: 60 };
  expect(placedHands(sheet, 1, { x: 30, y: 28.001 })).toEqual([
    { x: 20, y: 30, angle: 0, source: "estimated" },
    { x: 30, y: 28, angle: 45, source: "user" },
  ]);
});
