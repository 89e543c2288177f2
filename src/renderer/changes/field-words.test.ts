import { expect, test } from "vitest";
import { changeWords } from "./field-words.ts";

test.each([
  ["node:n_1", "cells, imagePrompt, size", "height on screen, what it looks like"],
  ["sound:s_1", "file, source", "audio"],
  ["lore:l_1", "added", "added"],
  ["title:title", "name, kind → kind", "name, kind → kind"],
])("of %s, “%s” is told as “%s”", (key, summary, words) => {
  expect(changeWords({ key, summary })).toBe(words);
});
