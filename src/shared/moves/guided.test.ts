/*
 * Checks the frame counts of guided clips, how moves are packed into them, and the view the figure
 * is shown from.
 */
import { expect, test } from "vitest";
import { groupGuide, guideClipSeconds, guideView, pieceLength, sequenceSeconds } from "./guided.ts";
import type { LibraryMove } from "./library.ts";

/**
 * The frames can be empty because only their number counts here.
 */
function move(length: number, loop = false): LibraryMove {
  const frames = Array.from({ length }, () => []);
  return { name: `${length}`, about: "", loop, fps: 24, frames, face: frames };
}

test.each([
  ["a long loop plays once", move(60, true), 24, 74],
  ["a short loop plays twice", move(30, true), 24, 74],
  ["a loop of 1.5 s plays once", move(36, true), 24, 50],
  ["a one-shot plays once", move(20), 24, 34],
  ["the lead-in counts at the move's own rate", move(20), 30, 36],
])("%s", (_, one, fps, frames) => {
  // At 24 fps the lead-in and the return take 7 frames each, so 60 gives 74. At 30 fps it is 7 +
  // 20 + 9 = 36.
  expect(pieceLength(one, fps)).toBe(frames);
});

test("moves share clips in order, and later ones fill clips begun earlier", () => {
  const [idle, a, b, c, long] = [move(60, true), move(20), move(21), move(20), move(200)];
  // A clip has room for 120 - 12 = 108 frames. Idle fills 12 + 74 = 86, so a's 34 no longer fit; a
  // and b reach 81, and c would make 115.
  expect(groupGuide([idle, a, b, c])).toEqual([[idle], [a, b], [c]]);
  expect(groupGuide([a, long, b])).toEqual([[a, b], [long]]);
  // The first clip's 93 frames are raised to the five-second minimum; the long one has 12 + 214 +
  // 12 = 238.
  expect(guideClipSeconds([a, long, b])).toEqual([5, 238 / 24]);
  expect(guideClipSeconds([])).toEqual([]);
  expect(sequenceSeconds([])).toBe(5);
});

test.each([
  ["side", "up", { facing: "right", pitch: 0 }],
  ["top-down", "down", { facing: "front", pitch: 10 }],
  ["top-down", "up", { facing: "back", pitch: 10 }],
  ["isometric", "down", { facing: "front", pitch: 30, yaw: -45 }],
  ["isometric", "side", { facing: "right", pitch: 30 }],
  ["isometric", "up", { facing: "back", pitch: 30, yaw: 45 }],
  ["front", "side", { facing: "front", pitch: 0 }],
  [undefined, "down", { facing: "front", pitch: 0 }],
] as const)("a %s game's figure facing %s", (camera, facing, view) => {
  // The strict comparison also rejects a `yaw` key that is present but undefined.
  expect(guideView(camera, facing)).toStrictEqual(view);
});
