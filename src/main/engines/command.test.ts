/*
 * Runs real programs, mostly small Node.js scripts, to check how commands are built, read and
 * stopped. Each test gets a new temporary folder, which is removed afterwards; files that show
 * what a program did, or didn't do, are written there. LineReader and cmdShimScript are tested
 * directly, without a process. Some tests depend on the system: the git test skips Windows, and
 * the one about finding Node.js runs only on Linux.
 */
import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type CliCommand, cliCommand, cmdShimScript, LineReader, runCli, streamCli } from "./command.ts";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "command-"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test("a line of many megabytes comes whole, letters that two pieces share included", () => {
  // "é" takes two bytes and the pieces are 8191 long, an odd number, so every second cut falls
  // inside a letter.
  const line = "é".repeat(5_000_000);
  const output = Buffer.from(`first\r\n${line}\nlast`);
  const lines: string[] = [];
  const reader = new LineReader((line) => lines.push(line));
  const before = process.cpuUsage();
  for (let at = 0; at < output.length; at += 8191) reader.push(output.subarray(at, at + 8191));
  reader.end();
  expect(process.cpuUsage(before).user / 1000).toBeLessThan(1000); // it grows with the line, not with its square
  // "first" has 5 letters without its "\r"; "last" has no line break and comes only from end().
  expect(lines.map((line) => line.length)).toEqual([5, 5_000_000, 4]);
  // Compared outside of expect, so that a failure doesn't print millions of letters.
  expect(lines[1] === line).toBe(true);
});

const node = (script: string): CliCommand => ({ file: process.execPath, args: ["-e", script], env: process.env });

test("a program ends with what it has started, and isn't waited for longer than it runs", async () => {
  const beats = join(folder, "beats");
  // Adds a dot every 20 ms for as long as it lives, so a file that stops growing means that the
  // helper has ended.
  const helper = `setInterval(() => require("node:fs").appendFileSync(${JSON.stringify(beats)}, "."), 20)`;
  // The helper goes on with the program's output open.
  const start = `const helper = require("node:child_process").spawn(process.execPath, ["-e", ${JSON.stringify(helper)}], { stdio: "inherit" }); console.log(helper.pid);`;
  const stop = new AbortController();
  // The program ignores SIGTERM, so where signals are used only the later SIGKILL ends it.
  const stopped = await streamCli(node(`${start} process.on("SIGTERM", () => {}); setInterval(() => {}, 1000)`), {
    // The first line is the helper's pid: by then it was started, and 200 ms give it time to
    // write.
    onLine: () => setTimeout(() => stop.abort(), 200),
    abortSignal: stop.signal,
  });
  expect(stopped).toMatchObject({ aborted: true, code: null });
  const before = await readFile(beats, "utf8").catch(() => "");
  // A living helper would add about ten dots in this time.
  await wait(200);
  expect(await readFile(beats, "utf8").catch(() => "")).toBe(before);

  // The program exits by itself while its helper holds the output open. Code 3 shows that the wait
  // ended before the time limit, which would have given null.
  const left = await runCli(node(`${start} helper.unref(); process.exitCode = 3`), { timeoutMs: 20_000 });
  expect(left.code).toBe(3);
  // Nothing was stopped here, so the helper still runs and the test has to end it.
  process.kill(Number(left.stdout));
});

test("a program that can't be started, or takes too long, is an answer and not a failure", async () => {
  const nowhere = await streamCli({ file: join(folder, "none"), args: [], env: {} }, { input: "x", onLine: () => {} });
  expect(nowhere).toMatchObject({ code: null, aborted: false, startError: expect.stringContaining("ENOENT") });
  // Arguments too long for the system; the message differs between systems, so any text will do.
  const tooLong = { file: process.execPath, args: ["x".repeat(5_000_000)], env: {} };
  expect(await streamCli(tooLong, { onLine: () => {} })).toMatchObject({ startError: expect.any(String) });
  // What was printed before the time ran out is kept, though the code is null.
  const slow = await runCli(node('console.log("so far"); setInterval(() => {}, 1000)'), { timeoutMs: 3000 });
  expect(slow).toMatchObject({ code: null, stdout: "so far\n" });
});

test.skipIf(process.platform === "win32")(
  "an agent that asks git about a game runs nothing of its repository",
  async () => {
    execFileSync("git", ["init", "--quiet", folder]);
    // Git runs this setting's command on "git status", which would leave a file named "ran" in the
    // folder.
    execFileSync("git", ["config", "core.fsmonitor", `touch ${join(folder, "ran")}; false`], { cwd: folder });
    const agent = join(folder, "agent");
    await writeFile(agent, "#!/bin/sh\ngit status\necho ready\n", { mode: 0o755 });
    const { stdout } = await runCli(cliCommand(agent, []), { cwd: folder, timeoutMs: 20_000 });
    // "ready" shows that the script went on after git, and the listing that "ran" was never made.
    expect([stdout, (await readdir(folder)).sort()]).toEqual(["ready\n", [".git", "agent"]]);
  },
);

test.runIf(process.platform === "linux")(
  "a script runs without Node.js installed, and finds it where it is",
  async () => {
    vi.stubEnv("HOME", folder); // or it is found in a folder of whoever runs this test
    const script = join(folder, "agent");
    await writeFile(script, "#!/usr/bin/env node\n");
    // No folder searched has a "node", so the running program takes its place, with the script as
    // first argument.
    const alone = cliCommand(script, ["a"], { EXTRA: "1" }, { PATH: "/nowhere" });
    expect(alone).toMatchObject({ file: process.execPath, args: [script, "a"], env: { EXTRA: "1" } });
    const bin = join(folder, ".volta", "bin");
    await mkdir(bin, { recursive: true });
    // An empty file is enough, since the search only asks whether it exists.
    await writeFile(join(bin, "node"), "");
    const beside = cliCommand(script, ["a"], {}, { PATH: "/nowhere" });
    // Now the script is started itself, and PATH leads its first line to that folder.
    expect(beside).toMatchObject({ file: script, args: ["a"], env: { PATH: expect.stringContaining(bin) } });
    vi.unstubAllEnvs();
  },
);

test.each([
  [
    String.raw`"%_prog%"  "%dp0%\node_modules\@openai\codex\bin\codex.js" %*`,
    "node_modules/@openai/codex/bin/codex.js",
  ],
  [String.raw`@"%~dp0\lib\cli.CJS" %*`, "lib/cli.CJS"],
  [String.raw`@"%~dp0\lib\cli.exe" %*`, null],
])("npm's launcher for Windows names its script: %s", (text, script) => {
  // The text is passed in, so no such launcher need exist; a null expectation stays null.
  expect(cmdShimScript("/npm/codex.cmd", () => text)).toBe(script && join("/npm", script));
});
