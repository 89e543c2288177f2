import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { expect, test } from "vitest";

test("a game that is being edited survives kills at any moment", async () => {
  const run = promisify(execFile)(process.execPath, ["scripts/torture.mjs", "--kills", "5"]);
  expect((await run).stdout.trim().split("\n").at(-1)).toBe("kills 5 lost 0 unreadable 0");
});
