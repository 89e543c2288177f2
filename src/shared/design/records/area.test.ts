/*
 * Checks how an area's optional settings become a main light and haze strengths, including the
 * fallbacks and the clamping of values that never passed the schema.
 */
import { expect, test } from "vitest";
import { areaLight, hazeOf, lighten } from "./area.ts";

const daylight = { color: "#fff1dc", angle: 0, energy: 0.5, elevation: 0.15 };

// Each expected light lists only what differs from daylight. Black lightened by 0.55 gives 255 ×
// 0.55 = 140.25 per channel, rounded to 140, which is 8c.
test.each([
  ["a missing area", undefined, daylight],
  ["a dark area takes its ambient colour, lightened", { darkness: 0.5, ambient: "#000000" }, { color: "#8c8c8c" }],
  ["a lit area ignores its ambient colour", { darkness: 0, ambient: "#000000" }, daylight],
  ["its own light comes first", { darkness: 1, ambient: "#000000", light: "#AABBCC" }, { color: "#aabbcc" }],
  [
    "values read back from a running game are held to their range",
    { light_angle: 120, light_energy: 9 },
    { angle: 90, energy: 2 },
  ],
])("main light: %s", (_, area, light) => {
  expect(areaLight(area)).toEqual({ ...daylight, ...light });
});

test("an area has no main light when its energy is 0 or when it is cel-shaded", () => {
  expect(areaLight({ light_energy: 0 })).toBeNull();
  expect(areaLight({ light_energy: 2, shadow: "#102030" })).toBeNull();
});

test("lightening moves each channel toward white, and answers what is no colour with daylight", () => {
  // Spaces and a missing "#" are accepted. The first channel is 0x20 = 32, and 32 + 223 × 0.55 =
  // 154.65 rounds to 155, or 9b.
  expect(lighten(" 204080 ", 0.55)).toBe("#9ba9c6");
  expect(lighten("#000000", 0)).toBe("#000000");
  // The three-digit form doesn't count as a colour here, so the daylight fallback comes back
  // unlightened.
  expect(lighten("#fff", 0.5)).toBe("#fff1dc");
});

test.each([
  ["no fog to fade into", { haze: 0.5 }, { sky: 0, far: 0, near: 0, decor: 0, back: 0 }],
  ["fog alone fades the decor only", { fog: "#223344" }, { sky: 0, far: 0, near: 0, decor: 1, back: 0 }],
  ["a haze of 0 fades nothing", { fog: "#223344", haze: 0 }, { sky: 0, far: 0, near: 0, decor: 0, back: 0 }],
  ["full haze", { fog: "#223344", haze: 1 }, { sky: 0, far: 0.6, near: 0.16, decor: 2, back: 0.2 }],
])("haze: %s", (_, area, expected) => {
  const { backdrop, decor, back } = hazeOf(area);
  // `backdrop` is a function and can't be compared by value, so it is sampled at three depths.
  expect({ sky: backdrop("sky"), far: backdrop("far"), near: backdrop("near"), decor, back }).toEqual(expected);
});
