/*
 * Builds the process module, has a separate Node.js process play the studio that starts an
 * endlessly looping game with it, kills that studio and waits until the game is gone too.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, onTestFinished, test } from "vitest";
import { isRunning } from "./is-running.ts";

test("a game stuck in a loop ends with a studio that is killed", async () => {
  const scripts = pathToFileURL(join(process.cwd(), "scripts", "setup.mjs")).href;
  const { buildProgram } = await import(/* @vite-ignore */ scripts);
  const program = pathToFileURL(join(await buildProgram(["src/main/godot/runs/process.ts"]), "process.js")).href;
  const studio = `import { startGodot } from "${program}";
    const game = "console.log(process.pid); for (;;);";
    startGodot(process.execPath, ["-e", game], { onLine: (line) => console.log(line) });`;
  const child = spawn(process.execPath, ["--input-type=module", "-e", studio], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  // The game prints its own pid before it loops and the studio passes the line on, so both are
  // running from here.
  const pid = Number((await once(child.stdout, "data"))[0]);
  // Ends the loop even when an expectation fails first.
  onTestFinished(() => void (isRunning(pid) && process.kill(pid, "SIGKILL")));
  expect(isRunning(pid)).toBe(true);
  child.kill("SIGKILL");
  await expect.poll(() => isRunning(pid)).toBe(false);
});
