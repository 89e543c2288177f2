/*
 * Pins down how past times, failed calls and quoted texts are worded for the user.
 */
import { expect, test } from "vitest";
import { ago, plainError, quoted } from "./words.ts";

/**
 * Months count from 0, so this is noon on June 15 in local time.
 */
const now = new Date(2026, 5, 15, 12, 0, 0);
/**
 * Negative seconds give a time ahead of `now`, which `ago` takes as 0 seconds old.
 */
const before = (seconds: number) => new Date(now.getTime() - seconds * 1000).toISOString();
const DAY = 86_400;

test.each([
  ["not a time", ""],
  [before(-30), "just now"],
  [before(59.9), "just now"],
  [before(60), "1 min ago"],
  [before(3599), "59 min ago"],
  [before(3600), "1 h ago"],
  [before(DAY), "yesterday"],
  [before(2 * DAY - 1), "yesterday"],
  [before(7 * DAY - 1), "6 days ago"],
  [before(7 * DAY), new Date(2026, 5, 8).toLocaleDateString(undefined, { month: "short", day: "numeric" })],
  [
    before(365 * DAY),
    new Date(2025, 5, 15).toLocaleDateString(undefined, { month: "short", day: "numeric", year: "numeric" }),
  ],
])("%s was “%s”", (time, words) => {
  expect(ago(time, now)).toBe(words);
});

test.each([
  ["Error invoking remote method 'project:edit': Error: no object with id n_4f2a", "that object is gone"],
  ["patch.player.object: no object with id n_4f2a", "that object is gone"],
  ["no animation a_1 on object n_4f2a", "that animation is gone"],
  ["no object takes that", "no object takes that"],
])("%s is told as “%s”", (error, words) => {
  expect(plainError(error)).toBe(words);
});

// An owl is one code point but two UTF-16 units: counted by `length`, 30 of them would be 60 and
// get cut at 40.
test("a long text is named by its first letters, and a whole one doesn't look cut", () => {
  expect([quoted("🦉".repeat(30)), quoted("🦉".repeat(41))]).toEqual([`“${"🦉".repeat(30)}”`, `“${"🦉".repeat(40)}…”`]);
});
