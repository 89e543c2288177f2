import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { expect, test } from "vitest";

test("a game that is being edited survives kills at any moment", async () => {
  const run = promisify(execFile)(process.execPath, ["scripts/torture.mjs", "--kills", "5"]);
  expect((await run).stdout.trim().split("\n").at(-1)).toBe("kills 5 lost 0 unreadable 0");
});

test("three computers that keep one game in step survive kills and lost answers", async () => {
  const run = promisify(execFile)(process.execPath, ["scripts/torture.mjs", "--sync", "12"]);
  expect((await run).stdout.trim().split("\n").at(-1)).toMatch(/^kills 12 steps \d{2,} lost 0 differing 0$/);
});

test("two computers that write in one games folder lose no word, in whatever order a drive brings its files", async () => {
  const run = promisify(execFile)(process.execPath, ["scripts/torture.mjs", "--drive", "200"]);
  expect((await run).stdout.trim().split("\n").at(-1)).toMatch(/^words \d{3} in copies \d+ lost 0$/);
});

test("no picture that a game names is cleared away, and no other left, whenever the studio is killed", async () => {
  const run = promisify(execFile)(process.execPath, ["scripts/torture.mjs", "--pictures", "100"]);
  expect((await run).stdout.trim().split("\n").at(-1)).toMatch(/^steps \d{3,} kills \d+ gone 0 left 0$/);
});
