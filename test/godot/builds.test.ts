/*
 * Takes games from the first file to the export, with an engine that all tests here share. Most
 * tests call the studio's tools as an AI app does and compare its answers with the session's
 * state, its log and the files on disk. The others hold the build itself, to control who works on
 * it and when it falls silent. In both, the usual way is to write files, play the game and then
 * finish, and many tests leave out or disturb one of these steps. State, timers and folders belong
 * to a test, so each closes what it opened.
 */
import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { readdir, readFile, rm, utimes, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { promisify } from "node:util";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { smallStudio } from "../../src/main/handlers/testing/small-studio.ts";
import { emptyDesign } from "../../src/shared/design/load.ts";
import type { ToolName } from "../../src/shared/tools/catalog.ts";
import { scene } from "../engine/project.ts";
import { Games } from "./games.ts";

let games: Games;
beforeAll(async () => {
  games = await Games.open();
});

afterAll(() => games.close());

// A test that fails between its fake and its real timers would otherwise leave the next ones
// waiting for a clock that stands still.
afterEach(() => {
  vi.useRealTimers();
});

/**
 * The direct way in, without tools. Tests that use it close the session themselves at the end.
 */
const opened = () => games.openGame({ ...emptyDesign(), title: "Fox" });

const MAIN = `extends Node2D
var hp := 3
func _ready() -> void:
	get_node("/root/PlumoraHarness").probe("hp", func() -> int: return hp)
	get_node("/root/PlumoraHarness").on_state(func(_values: Dictionary) -> void: pass)
func _unhandled_input(event: InputEvent) -> void:
	if event.is_action_pressed("ui_accept"):
		hp -= 1
`;

const CHAT = { projectId: "fox", threadId: "main" };
/**
 * The same name can stand for two agents: with `run` it is the one that replies in this chat,
 * without it an app of its own. `rest(CHAT)` speaks for the first alone.
 */
const PARTNER = { name: "Claude", run: CHAT };

/**
 * Does without tools what writing a game takes: getting the workspace, which also starts or
 * resumes the build, then the settings and files, and marking the code as written once everything
 * is there.
 */
async function write({ build }: Awaited<ReturnType<typeof opened>>, files: Record<string, string>): Promise<void> {
  const workspace = await build.ensureExternalWorkspace(PARTNER);
  await workspace.configure({ clearColor: "#8fd3f5" });
  for (const [path, text] of Object.entries(files)) await workspace.writeFile(path, text);
  await build.markCodeWritten();
}

/** A game without a Story, whose tools an AI app calls. */
async function toolsOfFox() {
  const [pitch, world] = ["Signature", "World and story"].map((title, n) => ({ id: `c_${n}`, title, body: "None." }));
  const fox = { ...emptyDesign(), title: "Fox", concept: [pitch, world] } as ReturnType<typeof emptyDesign>;
  const studio = await smallStudio({ fox }, { godot: games.godot });
  const session = await studio.deps.sessions.session("fox");
  /** What the AI reads. */
  const ask = async (tool: ToolName, input: object = {}) => {
    // Success and failure come back as one text, so that an expectation can match either, and a
    // refusal can't be mistaken for a result.
    const output = await studio.call(tool, input, { name: "Claude" });
    return output.ok ? `${output.text}` : `Failed: ${output.error}`;
  };
  const log = () => session.build.log.map(({ text }) => text);
  // Lets `await using` close the studio even when an expectation fails.
  return { studio, session, ask, log, [Symbol.asyncDispose]: () => studio[Symbol.asyncDispose]() };
}

const FINISHED =
  "Finished: the game is checked, exported and playable in the Play tab. Tell the user in a few short lines what you made and how you checked it.";

test("an AI app writes a game, plays it and finishes it, and the window follows", async () => {
  await using fox = await toolsOfFox();
  const { studio, session, ask, log } = fox;
  // Any first tool call starts the build, even one that only lists files.
  expect(await ask("list_files")).toContain("\nproject.godot");
  expect(session.build).toMatchObject({ state: "building", hasCode: false, hasWebBuild: false });
  expect(log()).toEqual([
    "Claude is building the game (connected through MCP). Preparing the project",
    "Claude is building from the design with 0 art assets",
  ]);
  // Without code there is nothing to check or export: the request ends, and the build is idle
  // again instead of failed.
  expect(await ask("finish_request", { summary: "Nothing yet" })).toMatch(/^Finished\. /);
  expect(session.build).toMatchObject({ state: "idle", hasWebBuild: false });

  await ask("write_file", { path: "res://scenes/main.tscn", content: scene("game/main.gd") });
  await ask("write_file", { path: "game/main.gd", content: `${MAIN}oops` });
  await ask("configure_project", { clearColor: "#8fd3f5", input: [{ action: "hurt", keys: ["H"] }] });
  expect(session.build).toMatchObject({ state: "building", hasCode: true });
  // Of several reasons the first line counts here. The game is broken too, but as long as nobody
  // has played it, that is what the AI is told; after the playtest it is the parse error.
  expect(await ask("finish_request", { summary: "A fox" })).toMatch(/^Failed: Not finished yet:\n.*haven't played it/);
  expect(await ask("check_game")).toMatch(/^1 error:\n.*main\.gd:9: Parse Error/);
  // A text that occurs more than once is refused rather than replaced in the first place or
  // everywhere.
  expect(await ask("edit_file", { path: "game/main.gd", find: "hp", replace: "life" })).toMatch(/appears 4 times/);

  // Pressing "hurt" changes nothing, as the script doesn't handle it; ui_accept brings hp from 3
  // to 2. While the script doesn't compile, there is no probe, so the wait runs into its timeout,
  // which the log below counts.
  const steps = [
    { do: "press", action: "hurt" },
    { do: "press", action: "ui_accept" },
    { do: "wait_until", expr: "hp == 2", timeout: 1 },
    { do: "shot", label: "hurt" },
  ];
  await ask("run_game", { seconds: 2, scenario: { steps } });
  expect(await ask("finish_request", { summary: "A fox" })).toMatch(/^Failed: Not finished yet:\n.*Parse Error/);
  expect(session.build.state).toBe("building");

  expect(await ask("edit_file", { path: "game/main.gd", find: "oops\n", replace: "" })).toBe("Edited game/main.gd.");
  expect(await ask("check_game")).toBe("No errors.");
  // The check must fail, as hp is 3. The scripts are fine now, and still a failed expectation of
  // the last playtest keeps the request from being finished.
  await ask("run_game", { seconds: 1, scenario: { steps: [{ do: "expect", expr: "hp == 9", label: "a shield" }] } });
  expect(await ask("finish_request", { summary: "A fox" })).toMatch(/^Failed: Not finished yet:\n.*breaks the game/);
  // A playtest with a "problem" in its findings can still be good enough: its scenario passes, and
  // the finish below goes through.
  const run = await studio.call("run_game", { seconds: 90, scenario: { steps } }, { name: "Claude" });
  expect(run).toMatchObject({
    text: expect.stringMatching(/^Playtest · 1 problem\n- The picture is flat.*\nPassed: .*the screen at 16:9, 16:10/),
    data: { seed: 1, findings: [{ kind: "problem" }], scenario: { ok: true, finished: true, timeouts: [] } },
    images: [
      { label: expect.stringMatching(/^screenshot at [\d.]+s$/) },
      {},
      { label: "the end of the run in windows of 16:10 and 21:9" },
    ],
  });
  // The window's entry has two pictures where the AI got three.
  expect(session.build.log.at(-1)).toMatchObject({
    ok: true,
    shots: ["/game/fox/shots/3.png", "/game/fox/shots/4.png"],
  });
  // Leaves out the two opening entries from above. Failed edits and refused finishes are entries
  // as well, so the user sees each attempt; reading a file isn't one. "0/0 checks" stands for
  // scenarios without an `expect` step.
  expect(log().slice(2)).toEqual([
    "Wrote res://scenes/main.tscn (7 lines)",
    "Wrote game/main.gd (9 lines)",
    "Project settings, 1 input actions",
    "Checked: 1 error",
    "Edited game/main.gd (failed: game/main.gd: the text to replace appears 4 times; include more surrounding lines)",
    "Played 2s (seed 1): 1 error, 0/0 checks passed, 1 timed out",
    "Final check",
    "The game doesn't compile yet (1 error).",
    "Edited game/main.gd",
    "Checked: no errors",
    "Played 1s (seed 1): no errors, 0/1 checks passed",
    "Final check",
    "The last playtest found a problem that breaks the game.",
    "Played 90s (seed 1): no errors, 0/0 checks passed",
  ]);

  const done = { summary: "A fox", controls: "Enter", checked: "It gets hurt." };
  expect(await ask("finish_request", done)).toBe(FINISHED);
  const built = { state: "ok", version: 1, hasWebBuild: true, summary: "A fox", controls: "Enter" };
  expect(session.build).toMatchObject(built);
  // Exactly one commit: the refused finishes before it have left none.
  const { stdout } = await promisify(execFile)("git", ["log", "--format=%s %an"], { cwd: session.dir });
  expect(stdout).toBe('Build "Fox" Plumora Engine\n');

  const { content } = studio.deps.builds.of(session);
  expect(content.slice.contentChanged).toBe(false);
  // A new thing on the board is content that the exported game lacks. Updating it exports again
  // and raises the version from 1 to 2, without an AI taking part.
  await session.edit({ type: "node.add", node: { name: "Box", kind: "prop" } });
  expect(content.slice.contentChanged).toBe(true);
  await content.update();
  expect([content.slice, session.build.version]).toEqual([
    { contentChanged: false, contentUpdate: { state: "idle" } },
    2,
  ]);
  const box = session.design.board[0]?.id ?? "";
  // A description isn't part of what the game is given, so changing it asks for no new export.
  await session.edit({ type: "node.update", id: box, patch: { description: "It creaks." } });
  expect(content.slice.contentChanged).toBe(false);
});

test("what an AI app changes by several calls at once is all there", async () => {
  await using fox = await toolsOfFox();
  const { ask } = fox;
  const path = "game/main.gd";
  await ask("write_file", { path, content: "var hp := 1\nvar speed := 1\n" });
  // Each pair changes the same file. If two calls read it before either had written, the later one
  // would write back the old text in the other's place and one change would be lost.
  await Promise.all([
    ask("edit_file", { path, find: "hp := 1", replace: "hp := 3" }),
    ask("edit_file", { path, find: "speed := 1", replace: "speed := 9" }),
    ask("configure_project", { input: [{ action: "hurt", keys: ["H"] }] }),
    ask("configure_project", { clearColor: "#ffffff" }),
  ]);
  expect(await ask("read_file", { path })).toBe("var hp := 3\nvar speed := 9\n");
  // The input action and the colour come from separate calls, and both have to be in the settings.
  expect(await ask("read_file", { path: "project.godot" })).toMatch(/^hurt=[\s\S]*clear_color=Color\(1, 1, 1, 1\)/m);
});

test("what an AI writes in other letters can be read as soon as it plays the game", async () => {
  await using fox = await toolsOfFox();
  await fox.ask("write_file", { path: "game/hud.gd", content: 'extends Label\nfunc _ready() -> void:\n\ttext = "♥"' });
  // Nothing has been played yet: writing the sign is enough to bring its font into the project,
  // and so is an edit, as with the Japanese text below.
  expect(await fox.ask("list_files")).toContain("letters/signs.woff2");
  await fox.ask("edit_file", { path: "game/hud.gd", find: "♥", replace: "りんご" });
  expect(await fox.ask("list_files")).toContain("letters/japanese.woff2");
});

test("an AI can call a file by its full path, and writes nowhere else", async () => {
  await using fox = await toolsOfFox();
  const { ask, session } = fox;
  const write = (path: string) => ask("write_file", { path, content: "var hp := 1\n" });
  // A path inside the project's folder is cut down to the project's own form. One that merely
  // starts with a slash is taken from the project's root, and one beside the folder is refused.
  expect(await write(join(session.dir, "game", "main.gd"))).toBe("Wrote game/main.gd.");
  expect(await write("/game/main.gd")).toMatch(/^Wrote/);
  expect(await write(join(dirname(session.dir), "main.gd"))).toContain("outside the project");
  // Both spellings wrote the same file, and the refused one left nothing behind.
  expect((await ask("list_files")).match(/main\.gd/g)).toHaveLength(1);
});

test("no AI replaces what the user or another AI wrote in a file since it saw it", async () => {
  await using fox = await toolsOfFox();
  const { ask, session, studio } = fox;
  const path = "game/main.gd";
  const changed = /^Failed: game\/main\.gd: it has been changed since you last saw it/;
  const write = (content: string) => ask("write_file", { path, content });
  // What an AI wrote itself counts as seen, so it may write again without reading.
  expect([await write("var hp := 1\n"), await write("var hp := 2\n")]).toEqual(Array(2).fill(`Wrote ${path}.`));
  // Written past the tools, as the user's own editor does.
  await writeFile(join(session.dir, path), "var hp := 2\nvar mine := true\n");
  for (const tried of [write("var hp := 3\n"), ask("delete_file", { path })]) expect(await tried).toMatch(changed);
  // An edit needs no fresh look, as it replaces only the text it names and keeps the user's line.
  // It doesn't count as a look at the rest either, so the full write after it is still refused.
  await ask("edit_file", { path: `res://${path}`, find: "hp := 2", replace: "hp := 3" });
  expect(await write("var hp := 4\n")).toMatch(changed);
  expect(await ask("read_file", { path: `res://${path}` })).toBe("var hp := 3\nvar mine := true\n");
  // What Claude has seen doesn't count for Codex.
  const other = await studio.call("write_file", { path, content: "" }, { name: "Codex" });
  expect(other).toMatchObject({ ok: false, error: expect.stringContaining("you never did") });
  expect(await write("var hp := 4\nvar mine := true\n")).toBe(`Wrote ${path}.`);
  expect(await ask("write_file", { path: "icon.png", content: "" })).toContain("managed by Plumora Engine");

  // Only the time of the file changes, not its text. The comparison must go by the content, or a
  // synced folder would lock the AI out.
  await utimes(join(session.dir, path), 1, 1); // as cloud drives and git do
  expect(await write("var hp := 5\n")).toBe(`Wrote ${path}.`);
  // What an AI has seen has to outlive the session, which is opened anew by the next call.
  await studio.deps.sessions.close("fox"); // the AI's conversation goes on after that
  expect(await write("var hp := 6\n")).toBe(`Wrote ${path}.`);
  // A file that can't be read as text could never have been seen, so deleting it is allowed
  // without that.
  await writeFile(join(session.dir, "game", "old.png"), "a picture, which no AI reads");
  for (const gone of [path, "game/old.png"]) expect(await ask("delete_file", { path: gone })).toBe(`Deleted ${gone}.`);

  // In one chat each AI has a conversation of its own.
  const inChat = (name: string, tool: string, input = {}) => studio.call(tool, { path, ...input }, { name, run: CHAT });
  await inChat("Claude", "read_file");
  await writeFile(join(session.dir, path), "var mine := false\n");
  // Codex has now seen the user's new text and Claude hasn't. Although both act in the same chat,
  // this look must not open the file to Claude.
  await inChat("Codex", "read_file");
  expect(await inChat("Claude", "write_file", { content: "" })).toMatchObject({ ok: false });
});

test("what the user writes by hand is offered and exported like all else, and a build that is gone is made again", async () => {
  await using fox = await toolsOfFox();
  const { session, ask, studio } = fox;
  const { content, project } = studio.deps.builds.of(session);
  await ask("write_file", { path: "scenes/main.tscn", content: scene("game/main.gd") });
  await ask("write_file", { path: "game/main.gd", content: MAIN });
  await ask("run_game", { seconds: 1 });
  expect(await ask("finish_request", { summary: "A fox" })).toBe(FINISHED);
  expect(content.slice.contentChanged).toBe(false);

  const pack = join(session.dir, "build", "web", "index.pck");
  // Changes made on disk are noticed when the session is refreshed, so each change by hand below
  // is followed by this.
  const comeBack = async () => (await studio.deps.sessions.refreshed("fox")).state();
  const byHand = async (text: string) => {
    await writeFile(join(session.dir, "game", "main.gd"), `${MAIN}# ${text}\n`);
    await comeBack();
    // The comparison goes on after the state has been given back, hence the polling.
    await expect.poll(() => content.slice.contentChanged).toBe(true);
  };
  await byHand("Ann was here");
  await content.update();
  expect(content.slice.contentChanged).toBe(false);
  // Scripts lie in the pack as plain text, so a comment in one shows which version was exported.
  expect(await readFile(pack, "utf8")).toContain("Ann was here");

  await byHand("Bob too");
  // Any tool call starts a build again. It ends with an export of the user's change, although
  // nobody has played the game since.
  await ask("list_files");
  expect(await ask("finish_request", { summary: "Bob's" })).toBe(FINISHED);
  expect(await readFile(pack, "utf8")).toContain("Bob too");

  // The user has cleaned up: the export is gone, and so is the data that the game reads. `ready`
  // writes the data again, while the export needs a finished build.
  for (const folder of ["build", "data"]) await rm(join(session.dir, folder), { recursive: true });
  await comeBack();
  await expect.poll(() => session.build.hasWebBuild).toBe(false);
  await project.ready();
  expect(existsSync(join(session.dir, "data", "objects.json"))).toBe(true);
  await ask("list_files");
  expect(await ask("finish_request", { summary: "Again" })).toBe(FINISHED);
});

test("what a build wrote is still to be exported after it has stopped", async () => {
  const game = await opened();
  await write(game, { "scenes/main.tscn": scene("game/main.gd"), "game/main.gd": MAIN });
  // Only the timeouts are faked, and before the log entry: a timer that was set earlier would be a
  // real one and wouldn't follow the jump of 20 minutes.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  game.build.logExternal({ kind: "info", text: "Thinking" });
  vi.advanceTimersByTime(20 * 60_000);
  // Real time has to be back before the engine runs again, as it waits for real processes.
  vi.useRealTimers();
  expect(game.session.build).toMatchObject({ state: "stopped" });
  expect(game.session.build.log.at(-1)?.text).toBe("No word from Claude for 20 minutes, so the build stopped.");
  // The stop hasn't lost the files, but they still need to be played before they can be finished.
  // After the run the same call succeeds, without anything being written again.
  expect(await game.build.finishExternalBuild({ summary: "A fox" })).toMatchObject({ ok: false });
  await game.build.runExternal({ seconds: 1 });
  expect(await game.build.finishExternalBuild({ summary: "A fox" })).toEqual({ ok: true });
  expect(existsSync(join(game.dir, "build", "web", "index.html"))).toBe(true);
  await game.session.close();
});

test("a request that ends before its build does leaves nothing building, and the next one finishes it", async () => {
  const game = await opened();
  await write(game, { "scenes/main.tscn": scene("game/main.gd"), "game/main.gd": MAIN });
  await game.build.runExternal({ seconds: 1 }, PARTNER);
  // The reply ended without finishing. Code has been written, so the build is stopped and not
  // idle, and the partner's next call takes it up again.
  game.build.rest(CHAT);
  expect(game.session.build.state).toBe("stopped");
  await game.build.ensureExternalWorkspace(PARTNER);
  expect(game.session.build.state).toBe("building");
  game.build.rest(CHAT);
  // The user's own repository, with a program that the studio doesn't start.
  const git = (...args: string[]) => promisify(execFile)("git", args, { cwd: game.dir });
  await git("init", "--quiet");
  // A filter is a command that git runs when files are added. The studio then makes no commit and
  // says so in the log, but the build itself still counts as done.
  await git("config", "filter.own.clean", "cat");
  expect(await game.build.finishExternalBuild({ summary: "A fox" }, PARTNER)).toEqual({ ok: true });
  expect(game.session.build).toMatchObject({ state: "ok", hasWebBuild: true });
  const said = game.session.build.log.map(({ text }) => text).join("\n");
  expect(said).toMatch(/This version isn't in the game's repository: .* names programs that git would start/);
  await game.session.close();
});

test("what one agent ends goes on for another of the same name, and a build's end costs no picture", async () => {
  const game = await opened();
  // Not awaited, so that the chat's agent rests and finishes while the app's workspace is still
  // being prepared. Neither may end what the app has begun, as the writes below show.
  const app = game.build.ensureExternalWorkspace({ name: PARTNER.name });
  game.build.rest(CHAT);
  expect(await game.build.finishExternalBuild({ summary: "" }, PARTNER)).toEqual({ ok: true });
  const workspace = await app;
  await workspace.writeFile("scenes/main.tscn", scene("game/main.gd"));
  await workspace.writeFile("game/main.gd", MAIN);
  await game.build.markCodeWritten();
  game.build.rest(CHAT);
  expect(game.session.build.state).toBe("building");
  const run = game.build.runExternal({ seconds: 2, screenshots: [0.5, 1] }, { name: PARTNER.name });
  // Time for the run to get under way, so that stopping the build falls into the middle of it.
  await wait(300);
  game.build.stopBuild();
  // Two pictures were asked for and one more comes with them. Comparing paths also shows that none
  // has been written over another.
  expect(new Set((await run).screenshots.map(({ path }) => path)).size).toBe(3);

  await game.build.ensureExternalWorkspace({ name: PARTNER.name });
  // Now the app hasn't been heard of for six minutes. Only the clock is moved, as `rest` compares
  // times; with the real one the build would go on, as it did above.
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 6 * 60_000);
  game.build.rest(CHAT);
  clock.mockRestore();
  expect(game.session.build.state).toBe("stopped"); // the app has gone without a word
  await game.session.close();
});

test("a build that its reply has left ends once whoever else looked at it is silent, and an app alone keeps it", async () => {
  const game = await opened();
  const app = { name: "Codex" };
  await game.build.ensureExternalWorkspace(app);
  await game.build.ensureExternalWorkspace(PARTNER);
  // The clock is faked along with the timers here: how long the app has been silent and when to
  // look again have to move together.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  const minutes = (count: number) => vi.advanceTimersByTime(count * 60_000);
  minutes(2);
  game.build.rest(CHAT);
  expect(game.session.build.state).toBe("building"); // the app may well go on
  // The app has now been silent for eight minutes, and the build ends without another call. No
  // code was written, so it is idle, not stopped.
  minutes(6);
  expect(game.session.build.state).toBe("idle");

  await game.build.ensureExternalWorkspace(app);
  await game.build.ensureExternalWorkspace(PARTNER);
  game.build.rest(CHAT);
  // A call from the app after the chat has rested makes it the one who keeps the build. 15 minutes
  // of silence are fine for it then, below the 20 after which a build stops.
  await game.build.ensureExternalWorkspace(app);
  minutes(15);
  expect(game.session.build.state).toBe("building");
  vi.useRealTimers();
  await game.session.close();
});

test("a game is played move by move, and a later play comes back to where it got to", async () => {
  await using fox = await toolsOfFox();
  const { studio, session, ask } = fox;
  const { live } = studio.deps.builds.of(session);
  expect(await ask("play_start")).toMatch(/^Failed: The game hasn't been built yet/);
  expect(await ask("play_stop")).toBe("Nothing was being played.");
  await ask("write_file", { path: "scenes/main.tscn", content: scene("game/main.gd") });
  await ask("write_file", { path: "game/main.gd", content: MAIN });
  await ask("configure_project", { input: [{ action: "hurt", keys: ["H", "J"] }] });
  expect(await ask("play_look")).toMatch(/^Failed: Nothing is being played/);
  expect(await ask("play_start", { from: "last" })).toBe("Failed: There's no earlier session to come back to.");

  // Not awaited, so the second start comes while this one is still going on. The older start is
  // the one that fails.
  const first = live.startLive({ seed: 5 });
  const second = ask("play_start", { seed: 6, from: "", state: [{ key: "gold", value: "5" }] }); // whoever asks again wants this one
  await expect(first).rejects.toThrow("Another play was started");
  const started = await second;
  // The session's name is needed further down, to come back to it after later sessions have taken
  // its place as the last.
  const [, id = ""] =
    /^Playing session ([\w-]+)\.\n\nThe game's input actions: hurt \(H, J\)\.\n\n/.exec(started) ?? [];
  expect(started).toContain("hp=3");

  // A blank `on` counts as not given. Further down an empty one beside `at` does no harm.
  expect(await ask("play_do", { do: "click", on: " " })).toMatch(/^Failed: play_do click: say what/);
  expect(await ask("play_do", { do: "wait" })).toMatch(/^Failed: play_do wait: say how long/);
  const hurt = await studio.call("play_do", { do: "press", action: "ui_accept" });
  expect(hurt).toMatchObject({
    text: expect.stringMatching(/^Did: pressed ui_accept, then .*hp=2/s),
    images: [{ label: "the game's screen", max: 1280 }],
  });
  expect(await studio.call("play_do", { do: "wait", seconds: 2, picture: false })).toMatchObject({
    text: expect.stringMatching(/^Waited 2\.00 s\./),
    images: [],
  });
  expect(await ask("play_do", { do: "key", key: "Enter", until: "hp == 1" })).toContain("hp=1");
  expect(await ask("play_do", { do: "click", at: [10, 10], on: "" })).toMatch(/^Did: clicked \[10, 10\]/);
  // Stopping has to wait for a move that is already under way and count it. The six moves are the
  // state set at the start, the press, the wait, the key, the click and this one; the two refused
  // calls don't count.
  const last = live.moveLive({ key: "A" }, { frames: 6 });
  await wait(0); // it is on its way to the game
  expect(await ask("play_stop")).toMatch(
    new RegExp(`^Stopped session ${id}: 6 moves over \\d\\.\\d s of game time\\..*\\nNo script errors\\.\\n`),
  );

  await last;

  // Coming back means playing the recorded moves again with the same seed, and comparing: hp goes
  // from 3 to 1 as before.
  expect(await ask("play_start", { from: "last" })).toMatch(
    /^Playing session .* Played 6 moves of the earlier session .*, and it played out exactly as before\.\n.*hp=1/s,
  );
  // Now the first press takes 2 away. That is move 2, and hp is 1 after it where the recording had
  // 2, so the replay has to say from which move on the game differs.
  await ask("edit_file", { path: "game/main.gd", find: "hp -= 1", replace: "hp -= 2" });
  expect(await ask("play_start", { from: id, moves: 2 })).toMatch(
    /Played 2 moves .*, but the game played out differently from move 2 on .*hp=1/s,
  );

  await studio.deps.sessions.close("fox");
  expect(await readdir(join(session.dir, ".plumora", "play"))).toHaveLength(4);
  // Closing the session has ended the live play as well.
  await expect(live.lookLive()).rejects.toThrow("Nothing is being played");
});

test("a game's code can't have the AI see other pictures of the user's", async () => {
  await using fox = await toolsOfFox();
  const path = join(process.cwd(), "resources", "icon.png");
  // A report in the form that the studio reads from a game's output, but with a picture from
  // outside the game. The script below prints such lines itself, one for a screenshot and one for
  // live play.
  const look = { picture: [1, 1], moving: [], things: [], shot: path };
  const script = `extends Node2D
func _ready() -> void:
	print('PLUMORA_SHOT ${JSON.stringify({ name: "mine", t: 0, path })}')
func _input(_event: InputEvent) -> void:
	print('PLUMORA_LIVE ${JSON.stringify({ n: -1, look })}')
`;
  await fox.ask("write_file", { path: "scenes/main.tscn", content: scene("game/main.gd") });
  await fox.ask("write_file", { path: "game/main.gd", content: script });
  const run = await fox.studio.call("run_game", { seconds: 1, screenshots: [0.5] });
  // The three pictures are those that the run took; the printed path has added none.
  expect(run).toMatchObject({ images: [{ label: "screenshot at 0.5s" }, { label: "screenshot at 1s" }, {}] });
  await fox.ask("play_start");
  const played = await fox.studio.call("play_do", { do: "key", key: "A" });
  // The printed report is taken for the text, as its size of 1×1 shows, yet the picture it points
  // to isn't handed on.
  expect(played).toMatchObject({ text: expect.stringContaining("The picture is 1×1"), images: [] });
});

test("a game that hangs ends with the call that plays it, and doesn't keep its folder from being closed", async () => {
  await using fox = await toolsOfFox();
  // The loop never gives the frame back, so the game can't answer a request to quit and has to be
  // ended from outside.
  const hangs = "extends Node2D\nfunc _process(_delta: float) -> void:\n\twhile true: pass\n";
  await fox.ask("write_file", { path: "scenes/main.tscn", content: scene("game/main.gd") });
  await fox.ask("write_file", { path: "game/main.gd", content: hangs });
  const stop = new AbortController();
  // Closing comes second, since the first round needs the project open afterwards. It also has no
  // signal: the closing alone has to end the call.
  const ends: [why: string, signal: AbortSignal | undefined, end: () => unknown][] = [
    ["Stopped.", stop.signal, () => stop.abort(new Error("Stopped."))],
    ["The game was closed.", undefined, () => fox.studio.deps.sessions.close("fox")],
  ];
  for (const [why, signal, end] of ends) {
    const played = fox.studio.call("run_game", { seconds: 1 }, { name: "Claude" }, signal);
    // Long enough for the game to start and be stuck in its loop before it is ended.
    await wait(3000);
    const since = Date.now();
    await end();
    expect(await played).toMatchObject({ ok: false, error: why });
    // Shows that the call ended by being stopped and didn't wait for the run's own time limit.
    expect(Date.now() - since).toBeLessThan(15_000); // a run has longer
  }
});
