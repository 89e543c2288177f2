/*
 * Checks that Style fills its nested defaults from an empty object.
 */
import { expect, test } from "vitest";
import { Style } from "./style.ts";

// toEqual ignores keys whose value is undefined.
test("an empty style comes out whole, the scale contract and its lists included", () => {
  expect(Style.parse({})).toEqual({
    direction: "",
    palette: [],
    references: [],
    quality: "high",
    scale: { player: {}, movement: { abilities: [], profiles: [] } },
    backdropReferences: false,
    moodboard: [],
    snapshots: [],
  });
});
