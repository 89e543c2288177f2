import { expect, test } from "vitest";
import { editedAgo } from "./words.ts";

const now = new Date(2026, 5, 15, 12, 0, 0);
const ago = (seconds: number) => new Date(now.getTime() - seconds * 1000).toISOString();
const DAY = 86_400;

test.each([
  ["not a time", ""],
  [ago(-30), "just now"],
  [ago(59.9), "just now"],
  [ago(60), "1 min ago"],
  [ago(3599), "59 min ago"],
  [ago(3600), "1 h ago"],
  [ago(DAY), "yesterday"],
  [ago(2 * DAY - 1), "yesterday"],
  [ago(7 * DAY - 1), "6 days ago"],
  [ago(7 * DAY), new Date(2026, 5, 8).toLocaleDateString(undefined, { month: "short", day: "numeric" })],
  [
    ago(365 * DAY),
    new Date(2025, 5, 15).toLocaleDateString(undefined, { month: "short", day: "numeric", year: "numeric" }),
  ],
])("a game changed at %s was edited “%s”", (time, words) => {
  expect(editedAgo(time, now)).toBe(words);
});
