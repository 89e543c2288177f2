/*
 * Pins exact values, and the wrapping of inputs to 32 bits.
 */
import { expect, test } from "vitest";
import { hash3, squirrel } from "./noise.ts";

test("noise takes any integers", () => {
  expect(squirrel(0, 0)).toBe(436901570);
  expect(hash3(1, 2, 3, 0)).toBe(1737912668);
  expect(squirrel(-1, -1)).toBe(squirrel(4294967295, 4294967295));
  // -2.5 is first cut to -2, which wraps to 4294967294.
  expect(hash3(-1, -2.5, 7, 3)).toBe(hash3(4294967295, 4294967294, 7, 3));
});
