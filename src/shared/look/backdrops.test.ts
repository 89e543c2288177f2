import { expect, test } from "vitest";
import { backdropDepthOf } from "./backdrops.ts";

test.each([
  ["front", "stage"],
  ["isometric", "under"],
  ["side", "sky"],
  [undefined, "sky"], // although sizes treat a game without a camera as seen from above
] as const)("with the camera %s, a background lies at %s unless it says otherwise", (camera, depth) => {
  expect(backdropDepthOf({ camera }, {})).toBe(depth);
  expect(backdropDepthOf({ camera }, { backdrop: { depth: "near" } })).toBe("near");
});
