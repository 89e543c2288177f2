import { expect, test } from "vitest";
import { searchFor } from "./search.ts";

test.each([
  ["osling", "Ösling", true],
  ["Ösling", "osling", true],
  ["lodz", "Łódź", true],
  ["strasse", "Straße", true],
  [" the  LAST ", "The\nlast light", true],
  ["קצה", "קָצֶה", true],
  ["が", "がか", true],
  ["  ", "anything", true],
  ["light last", "Last light", false],
])("%s in %s: %s", (typed, text, found) => {
  expect(searchFor(typed)(undefined, text)).toBe(found);
});
