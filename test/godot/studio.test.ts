/*
 * Drives the whole studio from its page, with a new user's folders for each test. The first test
 * puts a game's files on disk, then updates, exports and plays it through the page's own plumora
 * calls, and quits to see that the game's window stays. The second goes through the chat: a plan
 * of the partner's calls is laid down before each message is sent, and the message sets it off.
 * What the Play tab shows is then read from inside the game's frame.
 */
import { execFile } from "node:child_process";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { expect, test } from "vitest";
import { playsGame } from "../../src/main/bridge/projects.ts";
import { isRunning } from "../../src/main/is-running.ts";
import type { Step } from "../agent/install.ts";
import { installGodot } from "../engine/install.ts";
import { scene } from "../engine/project.ts";
import { clickOn, waitFor } from "../hands.ts";
import { newUser, startStudio } from "../studio.ts";
import { beginTalking, say } from "../talking.ts";

/** The programs that play a game now. */
async function players(dir: string): Promise<number[]> {
  // The empty titles in "pid=,args=" leave out the heading, and ww keeps long command lines whole,
  // so that the game's folder can be found in them. parseInt skips the spaces in front and stops
  // after the number: "  412 godot --path" gives 412.
  const { stdout } = await promisify(execFile)("ps", ["-axww", "-o", "pid=,args="]);
  return stdout
    .split("\n")
    .filter((line) => playsGame(line, dir))
    .map((line) => Number.parseInt(line, 10));
}

test("a game plays in the studio's window, in one of its own, and leaves as a program", async () => {
  await using user = await newUser();
  const base = join(user.userData, "..", "engine");
  // The engine has to be in place before the studio starts, which is told where it lies.
  await installGodot(base);
  const { page, quit } = await startStudio(user, { PLUMORA_GODOT_BASE: base, PATH: process.env.PATH });
  const id = await page.evaluate(async () => (await plumora.projects.create()).id);
  const dir = join(user.projects, id);
  for (const [path, text] of [
    ["scenes/main.tscn", scene("game/main.gd")],
    ["game/main.gd", "extends Node2D\n"],
  ] as const) {
    await mkdir(dirname(join(dir, path)), { recursive: true });
    await writeFile(join(dir, path), text);
  }
  // The function runs in the page and can't see the test's variables, so the id goes in as an
  // argument. The calls run one after another, each on what the last one left.
  const made = await page.evaluate(async (id) => {
    const status = await plumora.godot.status();
    const updated = await plumora.content.update(id);
    const exe = await plumora.project.exportExe(id);
    const mac = await plumora.project.exportMac(id);
    return { status, updated, exe, mac };
  }, id);
  expect(made).toEqual({
    status: { ready: true, installing: false },
    updated: { ok: true },
    exe: { ok: true, issues: [], path: join(dir, "build", "windows", "Untitled game.exe") },
    mac: { ok: false, issues: ["A Mac app can only be exported on a Mac."] },
  });

  // The listener is set before the frame is put on the page, so its first message can't be missed.
  // Messages from other windows are passed over by their source.
  const told = page.evaluate(`new Promise((resolve) => {
    const frame = document.createElement("iframe");
    frame.src = "/game/${id}/play/";
    addEventListener("message", ({ data, source }) => source === frame.contentWindow && resolve(data));
    document.body.append(frame);
  })`);
  expect(await told).toEqual({ type: "plumora:started", pause: true });

  expect(await page.evaluate((id) => plumora.project.playNative(id), id)).toEqual({ ok: true });
  // The studio quits before the players are looked for, so one that is found has outlived it.
  await quit();
  const [player] = await players(dir);
  expect(player && isRunning(player)).toBe(true); // it is the user's now
  // Nothing else ends this game any more, so the test has to.
  for (const pid of await players(dir)) process.kill(pid, "SIGKILL");
});

test("what the partner writes, plays and finishes in the chat is what the Play tab shows", async () => {
  await using user = await newUser();
  const { page, agents, quit } = await beginTalking(user, { builds: true });
  // The script writes its hero into the window of its frame, which tells from outside which
  // version of the code is running.
  const game = (hero: string) => `extends Node2D
func _ready() -> void:
	JavaScriptBridge.eval("window.hero = '${hero}'")
`;
  // The game is run before each finish. Extra input such as the controls goes into the
  // finish_request.
  const finish = (more = {}): Step[] => [
    { call: "run_game", input: { seconds: 1 } },
    { call: "finish_request", input: { summary: "A fox.", ...more } },
    { say: "Press Play." },
  ];
  // The first finish_request comes before any run, and the plan then goes on to a run and a second
  // one.
  await agents.plan(
    { call: "write_concept_section", input: { title: "Signature", body: "The fox never stops." } },
    { call: "write_concept_section", input: { title: "World and story", body: "None." } },
    { call: "write_file", input: { path: "res://scenes/main.tscn", content: scene("game/main.gd") } },
    { call: "write_file", input: { path: "res://game/main.gd", content: game("Fox") } },
    { call: "finish_request", input: { summary: "Too early." } },
    ...finish({ controls: "Arrow keys walk" }),
  );
  // Takes the last frame on the page for the game's. While that frame is being replaced evaluate
  // rejects, and the text given instead lets the poll try again.
  const shown = () =>
    page
      .frames()
      .at(-1)
      ?.evaluate("globalThis.hero")
      .catch(() => "on its way");
  await say(page, "A fox that runs");
  await clickOn(page, '::-p-xpath(//*[@role="tab"][contains(., "Play")])');
  await waitFor(page, "is building your game…");
  await page.waitForFunction("document.body.innerText.includes('Press Play.')");
  await waitFor(page, "Arrow keys walk");
  await expect.poll(shown).toBe("Fox");

  const edit = { path: "res://game/main.gd", find: "Fox", replace: "Vixen" };
  await agents.plan({ call: "edit_file", input: edit }, ...finish());
  await say(page, "Make it a vixen");
  await expect.poll(shown).toBe("Vixen"); // by itself, in the place of the old one
  // The second finish_request names no controls, so the ones from the first have to stay.
  await waitFor(page, "Arrow keys walk");

  // The reply is held back for half a second, long enough for "Changes in progress" to be read.
  // The controls have to stay on show meanwhile.
  await agents.plan({ call: "list_files" }, { say: "Two files.", wait: 500 });
  await say(page, "How many files has it?");
  await waitFor(page, "Changes in progress");
  await waitFor(page, "Arrow keys walk");
  await quit();
});
