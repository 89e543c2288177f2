import { expect, test } from "vitest";
import { currentHeading } from "./contents.tsx";
import { cleanLook, DEFAULT_LOOK, SIZE_MAX } from "./look.ts";

test("a kept look is valid, whatever was kept", () => {
  const mine = { font: "gothic", size: 18, spacing: "airy", width: "wide", page: "sepia", contents: false };
  expect(cleanLook(mine)).toEqual(mine);
  const odd = { ...mine, font: "comic", size: 17.6, page: 3, contents: "yes" };
  expect(cleanLook(odd)).toEqual({ ...mine, font: "app", size: 18, page: "app", contents: true });
  expect(cleanLook({ size: 900 }).size).toBe(SIZE_MAX);
  for (const kept of [null, "serif", undefined, 12]) expect(cleanLook(kept)).toEqual(DEFAULT_LOOK);
});

test.each([
  ["before the first", [200, 600], false, 0],
  ["under the second", [-400, 60, 900], false, 1],
  ["at the end of the page, where the last is in view", [-900, 20, 500], true, 2],
  ["at the end, where it is not", [-900, 20, 700], true, 1],
])("the heading that the reader is in: %s", (_, distances, atBottom, expected) => {
  expect(currentHeading(distances, 88, 600, atBottom)).toBe(expected);
});
