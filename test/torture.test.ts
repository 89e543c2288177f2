import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { expect, test } from "vitest";

/** Each by itself, so that a second try is one. What a run tells when something was lost stands in its output. */
test.each([
  ["a game that is being edited survives kills at any moment", "--kills=5", /^kills: kills 5 lost 0 unreadable 0$/m],
  [
    "three computers that keep one game in step survive kills and lost answers",
    "--sync=12",
    /^sync: kills 12 steps \d{2,} lost 0 differing 0$/m,
  ],
  [
    "two computers that write in one games folder lose no word, in whatever order a drive brings its files",
    "--drive=200",
    /^drive: words \d{3} copies \d+ lost 0$/m,
  ],
  [
    "no picture that a game names is cleared away, and no other left, whenever the studio is killed",
    "--pictures=100",
    /^pictures: steps \d{3,} kills \d+ gone 0 left 0$/m,
  ],
])("%s", async (_, wanted, outcome) => {
  const run = promisify(execFile)(process.execPath, ["scripts/torture.mjs", wanted]);
  const { stdout } = await run.catch((error) => error); // it fails when something was lost
  expect(stdout).toMatch(outcome);
});
