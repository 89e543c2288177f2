import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Agents, installAgents } from "../../../test/agent/install.ts";
import { isRunning } from "../is-running.ts";
import { findEngine } from "./agents.ts";
import { geminiSignedIn } from "./gemini.ts";
import { geminiSignInScript } from "./gemini-sign-in.ts";
import { cancelSignIn, signIn } from "./sign-in.ts";

let home: string;
let agents: Agents;

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), "home-"));
  agents = await installAgents(home);
  for (const [name, value] of Object.entries({ ...agents.env, HOME: home })) vi.stubEnv(name, value);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(home, { recursive: true });
});

test.skipIf(process.platform === "win32")("a sign-in ends well, badly, or when the user has had enough", async () => {
  const begin = (engine: "claude" | "codex" = "claude") => signIn(engine, () => true, home);
  expect(await begin()).toEqual({ ok: true, status: expect.objectContaining({ engine: "claude", signedIn: true }) });
  // signIn believes a status of signed in over the exit code, so the failures below can only show
  // once the agents are signed out.
  await agents.signOut();
  await agents.plan({ die: 1, words: "The code was wrong." });
  expect(await begin("codex")).toMatchObject({ ok: false, error: "The code was wrong.", status: { signedIn: false } });

  await agents.plan({ wait: 60_000, say: "" }, { wait: 60_000, say: "" });
  // Each call runs up to its first await at once, so the first has stored its controller by the
  // time the second aborts it. Neither result carries an error: being stopped isn't one.
  const [first, second] = [begin(), begin()]; // the second takes the place of the first
  expect(await first).toEqual({ ok: false, status: expect.anything() });
  setTimeout(cancelSignIn, 300);
  expect(await second).toEqual({ ok: false, status: expect.anything() });
  vi.stubEnv("PATH", "/nowhere");
  expect(await begin()).toMatchObject({
    ok: false,
    error: "Claude Code isn't installed yet.",
    status: { installed: false },
  });
});

test.skipIf(process.platform === "win32")(
  "the browser that a sign-in has opened stays when it is cancelled",
  async () => {
    const claude = findEngine("claude") ?? "";
    const browser = join(home, "browser");
    // The sleep plays the browser: a background child whose process id goes into a file, while the
    // script itself waits as a sign-in under way would.
    const login = `if [ "$2" = login ]; then sleep 60 & echo $! > "${browser}"; wait; fi`;
    // Writing through the link would change the program that it points to, so the link has to go
    // first.
    await rm(claude); // a link to the stand-in for all three
    await writeFile(claude, `#!/bin/sh\n${login}\nexit 1\n`, { mode: 0o755 });
    const signingIn = signIn("claude", () => true, home);
    // Reading throws until the script has made the file, and that is what has waitFor try again.
    const pid = await vi.waitFor(async () => Number((await readFile(browser, "utf8")).trim() || Number.NaN), 10_000);
    cancelSignIn();
    expect(await signingIn).toMatchObject({ ok: false });
    expect(isRunning(pid)).toBe(true);
    // Left alone, the sleep would outlive the test for up to a minute.
    process.kill(pid);
  },
);

test.skipIf(process.platform === "win32")("no folder's name runs as a command while Gemini CLI signs in", async () => {
  // The single quote would end the quoted text in the script if it weren't escaped, and each of
  // the two command substitutions behind it would then create the file "ran".
  vi.stubEnv("PATH", `${process.env.PATH}:/a'$(touch ${home}/ran)\`touch ${home}/ran\``);
  await writeFile(join(home, "it's"), '#!/bin/sh\necho "$PATH"\n', { mode: 0o755 });
  const script = geminiSignInScript(join(home, "it's"));
  expect(execFileSync("/bin/sh", ["-c", script], { encoding: "utf8" })).toContain(":/a'$(touch");
  expect(await readdir(home)).not.toContain("ran");
});

test.each([
  ["a key in the environment", { GEMINI_API_KEY: "k" }, {}, { signedIn: true, who: "an API key" }],
  ["blanks in the environment", { GEMINI_API_KEY: " " }, {}, { signedIn: false }],
  ["a key", {}, { security: { auth: { selectedType: "gemini-api-key" } } }, { signedIn: true, who: "an API key" }],
  [
    "an account, as older versions wrote it",
    {},
    { selectedAuthType: "oauth-personal" },
    { signedIn: true, who: "a@b.c" },
  ],
  ["another way", {}, { security: { auth: { selectedType: "vertex-ai" } } }, { signedIn: true }],
])("Gemini CLI is signed in with %s", async (_, env, settings, expected) => {
  await mkdir(join(home, ".gemini"));
  await writeFile(join(home, ".gemini", "settings.json"), JSON.stringify(settings));
  // This file is there in every case, so the vertex-ai row also shows that the account's name is
  // given for oauth-personal only.
  await writeFile(join(home, ".gemini", "google_accounts.json"), '{ "active": "a@b.c" }');
  expect(await geminiSignedIn(env, home)).toEqual(expected);
});
