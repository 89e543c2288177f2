/*
 * Plays small web pages as built games in a running studio, and checks who has the keyboard: the
 * game, or whoever writes, pauses or goes elsewhere. openBuilt puts such a page where a project's
 * web build lies and opens the project; the page then tells of itself by messages or by its title.
 * Three of the tests share one studio, each with a project id of its own, while the one about
 * updating starts another with an engine.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "puppeteer-core";
import { expect, test } from "vitest";
import { installGodot } from "./engine/install.ts";
import { scene } from "./engine/project.ts";
import { click, clickOn, openTab, press, settled, waitFor } from "./hands.ts";
import { addGame, openGame, sharedStudio } from "./shared-studio.ts";
import { newUser, startStudio } from "./studio.ts";

/** Takes the keyboard as soon as it runs and hears it on its canvas alone, as the engine's web builds do. Counts its frames. */
const GREEDY = `<!doctype html><html><head></head><body><div id="status">Loading</div><canvas tabindex="0"></canvas><script>
  let frames = 0;
  let keys = 0;
  document.querySelector("canvas").addEventListener("keydown", () => keys++);
  setTimeout(() => document.querySelector("canvas").focus(), 200);
  setTimeout(() => document.getElementById("status").remove(), 400);
  (function draw() { frames++; requestAnimationFrame(draw); })();
  setInterval(() => parent.postMessage({ frames, keys }, "*"), 30);
</script></body></html>`;

/** Keeps a save, says what it found, and calls for the next part of the window all the time. */
const SAVING = `<head></head><script>
  document.title = localStorage.save ?? "no save";
  localStorage.save = "a save";
  setInterval(() => parent.postMessage({ type: "plumora:leave" }, "*"), 50);
</script>`;

const studio = sharedStudio(startStudio);

/** A game on screen that was built earlier. */
async function openBuilt(id: string, html: string, { page, user } = studio): Promise<Page> {
  // The build has to be on disk before the project is opened, since it stands for one that was
  // made earlier.
  await addGame(user, id);
  const build = join(user.projects, id, "build", "web");
  await mkdir(build, { recursive: true });
  await writeFile(join(build, "index.html"), html);
  await openGame(page, id);
  await page.waitForSelector("[contenteditable]");
  return page;
}

test("a game plays in the window, stands still when asked, and gives the keyboard to whoever writes or leaves", async () => {
  const page = await openBuilt("greedy", GREEDY);
  // Keeps only the latest report. One with frames at 0 is passed over, since 0 counts as false.
  await page.evaluate(`addEventListener("message", ({ data }) => { if (data.frames) globalThis.game = data; })`);
  const told = () => page.evaluate("game") as Promise<{ frames: number; keys: number }>;
  expect(await page.$("iframe")).toBeNull(); // nobody has asked for it yet

  await openTab(page, "Play");
  await waitFor(page, "Loading the game…");
  await clickOn(page, "header input"); // someone renames the game while it loads
  await page.waitForFunction("!document.body.innerText.includes('Loading the game')");
  await page.keyboard.type("Dusk");
  // The game tries to take the focus 200 ms after it starts, yet none of the letters typed into
  // the name may have reached its canvas.
  expect((await told()).keys).toBe(0);

  // The same count twice, 150 ms apart, means that no new frame was told of. A running game
  // reports every 30 ms, so several reports fit in between; the first wait lets the click before
  // it take effect.
  const still = async () => {
    await wait(150);
    const { frames } = await told();
    await wait(150);
    return (await told()).frames === frames;
  };
  await expect.poll(still).toBe(false);
  await clickOn(page, "::-p-text(Pause)");
  await waitFor(page, "Paused: click to resume");
  await expect.poll(still).toBe(true);
  await clickOn(page, "::-p-text(Paused: click to resume)");
  await expect.poll(still).toBe(false);

  // While the focus is inside the game, the outer page's activeElement is the iframe itself.
  const focus = () => page.evaluate("document.activeElement.title || document.activeElement.localName");
  await expect.poll(focus).toBe("iframe");
  await page.keyboard.press("F6"); // no other key leads out of a game
  await expect.poll(focus).toContain("open the setup check"); // in the line under the game
  await page.keyboard.press("F6");
  expect(await focus()).toBe("All games");
  await page.keyboard.press("F6");
  expect(await focus()).toContain("Design"); // the rail's first step

  await openTab(page, "Design");
  await expect.poll(still).toBe(true);

  await openTab(page, "Play");
  await expect.poll(() => page.$("iframe[data-keys]")).not.toBeNull();
  await click(page, "Stop");
  await click(page, "Play");
  await waitFor(page, "Loading the game…");
  // Someone goes on by keyboard while it loads, and at that moment it takes the keys.
  await page.evaluate(`for (const to of ["header input", "[aria-label=More]", "iframe"])
    document.querySelector(to).focus()`);
  await page.waitForFunction("!document.body.innerText.includes('Loading the game')");
  await settled(page);
  // The script above gave the focus to the name, then to More and last to the game; the one before
  // the game has to hold it again.
  expect(await focus()).toBe("More");

  for (const from of ["More", "Game preview"]) {
    await openTab(page, "Play");
    await page.waitForSelector("iframe");
    await page.focus(`[aria-label="${from}"], [title="${from}"]`);
    // A click by script doesn't move the focus by itself, so the studio has to take it out of the
    // old place and into the editor.
    await page.evaluate(`document.querySelector("nav [role=tab]").click()`); // as its key does
    await expect.poll(focus, { message: from }).toContain("Write what the game is");
  }
});

test("whoever plays by keyboard alone has the game's first key, however they came to it", async () => {
  const page = await openBuilt("keys", GREEDY);
  // As on a busy computer, what was put off for a moment comes late: only after the game has started.
  await page.evaluate(`{
    const later = setTimeout;
    globalThis.setTimeout = (act, ms = 500, ...rest) => later(act, ms, ...rest);
  }`);
  await page.evaluate(`addEventListener("message", ({ data }) => { if (data.frames) globalThis.game = data; })`);
  const keys = () => page.evaluate("game.keys") as Promise<number>;
  const pressKeyOn = async (button: string) => {
    await (await page.waitForSelector(`::-p-xpath(//button[starts-with(normalize-space(.), "${button}")])`))?.focus();
    await press(page, "Enter");
  };
  // Each way goes on from where the one before it ended, so their order counts: the second Play is
  // pressed with the game already open, and Stop makes the next one start anew.
  const ways = [["Play"], ["Play"], ["Pause", "Resume"], ["Stop", "Play"], ["Library", "Play"]];
  for (const way of ways) {
    for (const button of way) await pressKeyOn(button);
    await page.waitForSelector("iframe[data-keys]");
    await page.waitForFunction("!document.body.innerText.includes('Loading the game')");
    // Waits for three messages from now on, about 90 ms, so that the count read next is one that
    // the running game has just sent.
    await page.evaluate(() => {
      let told = 0;
      return new Promise<void>((heard) => addEventListener("message", () => ++told === 3 && heard()));
    });
    // The count grows while a game runs and starts at 0 in a new one, so only the difference says
    // that this key was heard, and just once.
    const before = await keys();
    await press(page, "ArrowRight");
    await expect.poll(keys, { message: way.join() }).toBe(before + 1);
  }
});

test("whoever brings a game up to date by keyboard has its first key", async () => {
  await using user = await newUser();
  const engine = join(user.userData, "..", "engine");
  // The engine has to lie in its folder before the studio starts, since the studio is told of that
  // folder as it starts.
  await installGodot(engine);
  // Gathers what openBuilt takes as its third argument, so that it works on this studio and not on
  // the shared one.
  const updating = { user, ...(await startStudio(user, { PLUMORA_GODOT_BASE: engine })) };
  const { page } = updating;
  const code = { "game/main.gd": "extends Node2D\n", "scenes/main.tscn": scene("game/main.gd") };
  for (const [path, text] of Object.entries(code)) {
    // The ".." takes the file's name off again: for game/main.gd the folder update/game is made.
    await mkdir(join(user.projects, "update", path, ".."), { recursive: true });
    await writeFile(join(user.projects, "update", path), text);
  }
  await openBuilt("update", GREEDY, updating);
  await openTab(page, "Play");
  const address = () => page.$eval("iframe", ({ src }) => src);
  await page.waitForSelector("iframe");
  const before = await address();
  const rule = { type: "mechanic.upsert", name: "Thirst", description: "It grows.", numbers: [] };
  await page.evaluate(`plumora.project.edit("update", ${JSON.stringify(rule)})`);
  await (await page.waitForSelector("::-p-xpath(//button[starts-with(normalize-space(.), 'Update game')])"))?.focus();
  await press(page, "Enter");
  // A changed address is the sign that the frame shows the new build; a key pressed before that
  // could go to the old one.
  await expect.poll(address).not.toBe(before);
  await page.waitForFunction("!document.body.innerText.includes('Loading the game')");
  const game = await page.waitForFrame((frame) => /^http:..game\./.test(frame.url()));
  // Listens in the capture phase, so that the key is seen before it gets to the canvas, and leaves
  // it in the title for the test to read.
  await game.evaluate(`addEventListener("keydown", ({ key }) => { document.title = key; }, true)`);
  await press(page, "ArrowRight");
  await expect.poll(() => game.title()).toBe("ArrowRight");
  await updating.quit();
});

test("a game that isn't looked at leaves the keyboard alone, and finds its save again", async () => {
  const page = await openBuilt("saving", SAVING);
  /** Looks at the game, and gives what it says. */
  const play = async () => {
    await openTab(page, "Play");
    const frame = await page.waitForFrame((frame) => /^http:..game\./.test(frame.url()));
    return frame.title();
  };
  // SAVING looks for a save before it writes one, so the first visit finds none and a later one
  // finds what the first left.
  expect(await play()).toBe("no save");
  await openTab(page, "Design");
  await settled(page);
  await clickOn(page, "[contenteditable]");
  // The 21 letters take at least 420 ms, time for a game that still ran to call for the next part
  // of the window some 8 times and draw the focus away from the text.
  for (const letter of "A keeper of the light") {
    await page.keyboard.type(letter);
    await wait(20);
  }
  await waitFor(page, "A keeper of the light");
  await page.reload();
  await click(page, "Open");
  await page.waitForSelector("[contenteditable]");
  // The browser keeps localStorage by origin, so the save is found only if the game has the same
  // origin after the reload.
  expect(await play()).toBe("a save");
});
