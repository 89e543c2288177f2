import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { beforeAll, expect, test } from "vitest";

let told: string;

beforeAll(async () => {
  const wanted = { kills: 5, sync: 12, drive: 200, pictures: 100 };
  const flags = Object.entries(wanted).map(([name, count]) => `--${name}=${count}`);
  const run = promisify(execFile)(process.execPath, ["scripts/torture.mjs", ...flags]);
  told = (await run.catch((error) => error)).stdout; // it fails when something was lost, and says what
}, 240_000);

test.each([
  ["a game that is being edited survives kills at any moment", /^kills: kills 5 lost 0 unreadable 0$/m],
  [
    "three computers that keep one game in step survive kills and lost answers",
    /^sync: kills 12 steps \d{2,} lost 0 differing 0$/m,
  ],
  [
    "two computers that write in one games folder lose no word, in whatever order a drive brings its files",
    /^drive: words \d{3} copies \d+ lost 0$/m,
  ],
  [
    "no picture that a game names is cleared away, and no other left, whenever the studio is killed",
    /^pictures: steps \d{3,} kills \d+ gone 0 left 0$/m,
  ],
])("%s", (_, outcome) => expect(told).toMatch(outcome));
