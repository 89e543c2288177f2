/*
 * Covers the three ways a theme is read: as data for the game, as a check for whether it sets
 * anything, and as words. Zeroes are tried in each, since 0 is a real setting and must not pass
 * for unset.
 */
import { expect, test } from "vitest";
import { type UiTheme, uiThemeData, uiThemeOf, uiThemeText } from "./ui-theme.ts";

test("the game's data names every field, set or not", () => {
  // Comparing the JSON text also pins the order of the keys, which toEqual ignores.
  expect(JSON.stringify(uiThemeData({}))).toBe(
    '{"body":null,"heading":null,"heading_case":"","panel":"flat","roundness":null,"border":null,"frame":null}',
  );
  // The capitals in frame show that the data form lowers them.
  const theme: UiTheme = { heading: "tiny5", headingCase: "as-written", roundness: 0, border: 0, frame: "#B87333" };
  expect(uiThemeData(theme)).toEqual({
    body: null,
    heading: { id: "tiny5", file: "res://assets/fonts/tiny5/tiny5-400.woff2", scale: 1, grid: 8 },
    heading_case: "as_written",
    panel: "flat",
    roundness: 0,
    border: 0,
    frame: "#b87333",
  });
});

test("a theme that sets nothing is none", () => {
  expect([uiThemeOf({}), uiThemeOf({ ui: {} }), uiThemeOf({ ui: { body: undefined } })]).toEqual([null, null, null]);
  expect(uiThemeOf({ ui: { border: 0 } })).toEqual({ border: 0 });
});

/**
 * 0.004 rounds to 0% yet isn't "square", which is kept for 0 itself. A heading font equal to the
 * body font goes unsaid, but its case is still told.
 */
const words: [UiTheme | undefined, string][] = [
  [undefined, ""],
  [{}, ""],
  [
    {
      body: "inter",
      heading: "cinzel",
      headingCase: "upper",
      panel: "ornate",
      roundness: 0.25,
      border: 2,
      frame: "#b87333",
    },
    "Inter (clean sans) text, Cinzel (roman capitals) headings in capitals, ornate panels, corners 25% round, 2 px borders, #b87333 frames",
  ],
  [{ body: "alegreya", heading: "alegreya" }, "Alegreya (book serif) text"],
  [
    { body: "alegreya", heading: "alegreya", headingCase: "as-written" },
    "Alegreya (book serif) text, headings as written",
  ],
  [{ heading: "dosis" }, "Dosis (rounded condensed) headings"],
  [{ panel: "wood", roundness: 0, border: 0 }, "wooden panels, corners square, 0 px borders"],
  [{ roundness: 0.004 }, "corners 0% round"],
  [{ roundness: 1 }, "corners round"],
];
test.each(words)("%j in words", (theme, text) => {
  expect(uiThemeText(theme)).toBe(text);
});
