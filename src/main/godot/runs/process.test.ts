/*
 * Checks what `runGodot` tells of a run that had to be stopped, with Node itself in the engine's
 * place and a short script as its work. In both tests the time limit ends the run, so each script
 * goes on until it is stopped.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { expect, test, vi } from "vitest";
import { runGodot } from "./process.ts";

test("a run whose time is up was slow when the game still told of itself, and hung otherwise", async () => {
  const outcome = async (line: string) => {
    const script = `setInterval(() => console.log(${JSON.stringify(line)}), 20)`;
    const { timedOut, slow } = await runGodot(process.execPath, ["--eval", script], { timeoutMs: 1000 });
    return { timedOut, slow };
  };
  expect(await outcome('PLUMORA_ALIVE {"t":1}')).toEqual({ timedOut: true, slow: true });
  expect(await outcome("the game's own words")).toEqual({ timedOut: true, slow: false });
});

test.skipIf(process.platform === "win32")("a run that was ended has no exit code, on Windows either", async () => {
  const folder = await mkdtemp(join(tmpdir(), "windows-"));
  const ended = join(folder, "ended");
  // This `taskkill` comes first on the path and ends nothing: it only makes a file. The script
  // sees that file and exits with 1, a code that must come out as null because the run was killed.
  await writeFile(join(folder, "taskkill"), `#!/bin/sh\n: >"${ended}"\n`, { mode: 0o755 });
  vi.stubEnv("PATH", `${folder}${delimiter}${process.env.PATH}`);
  const platform = vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  const script = `setInterval(() => require("fs").existsSync(${JSON.stringify(ended)}) && process.exit(1), 20)`;
  const { exitCode, timedOut } = await runGodot(process.execPath, ["--eval", script], { timeoutMs: 200 });
  platform.mockRestore();
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true });
  expect({ exitCode, timedOut }).toEqual({ exitCode: null, timedOut: true });
});
