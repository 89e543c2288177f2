/*
 * Puts the studio's server into each app's settings, inside a temporary home folder, and takes it
 * out again, watching the reported state, the letters of the file and its permissions. A second
 * test checks that a refused change leaves the file alone. The environment points the apps at that
 * folder, so it is set before each test and put back before the folder is deleted.
 */
import { chmod, mkdir, mkdtemp, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installAgents } from "../../../../test/agent/install.ts";
import { AI_APPS, type AiAppId } from "../../../shared/ai-apps.ts";
import { addToApp, appStates, removeFromApp } from "./outside-apps.ts";

const connection = { url: "http://127.0.0.1:47831/mcp", token: "new" };
let home: string;

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), "home-"));
  const { env } = await installAgents(home);
  // A blank CLAUDE_CONFIG_DIR counts as not set, so Claude Code's file is looked for in HOME.
  // CODEX_HOME names its folder itself, hence no dot in the path below.
  const variables = { ...env, HOME: home, CODEX_HOME: join(home, "codex"), CLAUDE_CONFIG_DIR: " " };
  for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(home, { recursive: true });
});

/**
 * Each holds something easily lost on the way: an empty server list, a byte order mark before a
 * note, a note and an indent of four.
 */
const FILES: Record<AiAppId, [path: string, settings: string]> = {
  claudeCode: [".claude.json", '{\n  "numStartups": 7,\n  "mcpServers": {}\n}'],
  codex: ["codex/config.toml", '\uFEFF# mine\nmodel = "x"\n'],
  gemini: [".gemini/settings.json", '{\n    // mine\n    "ui": {"theme": "dark"}\n}\n'],
};

test.skipIf(process.platform === "win32").each(AI_APPS)(
  "%s gets the studio's tools and loses them without a trace",
  async (app) => {
    const [path, settings] = FILES[app];
    const file = join(home, path);
    const copy = `${file}.before-plumora`;
    const modeOf = async (path: string) => ((await stat(path)).mode & 0o777).toString(8);
    const stateOf = async () => (await appStates(connection))[app];
    expect(await stateOf()).toBe("none");
    expect(await addToApp(app, { ...connection, token: "old" })).toEqual({ ok: true });
    // The address is the same but the token isn't, which makes it stale.
    expect([await modeOf(file), await stateOf()]).toEqual(["600", "stale"]);

    await rm(file);
    await writeFile(file, settings, { mode: 0o640 });
    expect(await addToApp(app, connection)).toEqual({ ok: true });
    // Only the owner's bits are kept: 0o640 & 0o700 is 0o600.
    expect([await stateOf(), await modeOf(file), await modeOf(copy)]).toEqual(["current", "600", "600"]);
    expect(await readFile(copy, "utf8")).toBe(settings);
    for (const left of [file, copy]) await chmod(left, 0o644); // by an earlier version
    // Asking for the state is what narrows the modes, so it stands first in the list.
    expect([await stateOf(), await modeOf(file), await modeOf(copy)]).toEqual(["current", "600", "600"]);
    expect(await removeFromApp(app)).toEqual({ ok: true });
    expect([await stateOf(), await readFile(file, "utf8")]).toEqual(["none", settings]);
    await expect(stat(copy)).rejects.toThrow("ENOENT");

    // What can't be read isn't taken for empty.
    await rm(file);
    // Reading a folder fails, but not as a missing file does.
    await mkdir(join(file, "kept"), { recursive: true });
    expect(await addToApp(app, connection)).toMatchObject({ ok: false });
    expect(await stateOf()).toBe("none");
  },
);

test.skipIf(process.platform === "win32")("settings with a mistake in them stay as they are", async () => {
  await writeFile(join(home, ".claude.json"), '{ "a": ');
  expect(await addToApp("claudeCode", connection)).toMatchObject({ ok: false });
  expect(await readFile(join(home, ".claude.json"), "utf8")).toBe('{ "a": ');
  // The program is looked for before the settings are read, so the broken file plays no part here.
  vi.stubEnv("PATH", "/nowhere");
  const error = "Claude Code isn't installed on this computer.";
  expect(await addToApp("claudeCode", connection)).toEqual({ ok: false, error });
});
