/*
 * Checks the menu colours derived from a palette, each case listing just what differs from the
 * default set.
 */
import { expect, test } from "vitest";
import { uiColors } from "./ui-colors.ts";

/**
 * Panel, border and muted are mixes of background and text. Panel's red is 21 + (242 - 21) × 0.08
 * = 38.68, rounded to 39, or 27 in hex.
 */
const DEFAULTS = {
  background: "#15131c",
  panel: "#27252c",
  border: "#464348",
  text: "#f2eee6",
  muted: "#9e9b99",
  accent: "#f5a524",
  good: "#5fd38d",
  bad: "#ef5b5b",
};

// The greys sit on either side of the 0.25 limit: #3f3f3f has luminance 63/255 = 0.247, #404040
// has 64/255 = 0.251.
test.each([
  ["no palette", [], {}],
  ["no entry that is a six-digit colour", ["#abc", "red", "", "#15131cff"], {}],
  [
    "dark and light colours, in capitals",
    ["#202030", "#C04040", "#E8E0D0", "#40A060"],
    {
      background: "#202030",
      text: "#e8e0d0",
      accent: "#c04040",
      panel: "#302f3d",
      border: "#4c4a53",
      muted: "#9c9793",
    },
  ],
  ["one dark colour", ["#3f3f3f"], { background: "#3f3f3f", panel: "#4d4d4c", border: "#666664", muted: "#aeaca7" }],
  ["one colour too light for a background", ["#404040"], { accent: "#404040" }],
  ["colours too close to read on each other", ["#404040", "#606060"], { accent: "#404040" }],
  [
    "a colour there twice: only the one taken is gone",
    ["#000000", "#000000", "#ffffff"],
    {
      background: "#000000",
      panel: "#141414",
      border: "#383838",
      text: "#ffffff",
      muted: "#9e9e9e",
      accent: "#000000",
    },
  ],
])("%s", (_palette, palette, expected) => {
  expect(uiColors(palette)).toEqual({ ...DEFAULTS, ...expected });
});
