import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { expect, test } from "vitest";
import { waitFor } from "./hands.ts";
import { newUser, startStudio } from "./studio.ts";

/** Takes the keyboard as soon as it runs, as games in the engine's web builds do, and counts its frames. */
const GAME = `<!doctype html><html><head></head><body><div id="status">Loading</div><canvas tabindex="0"></canvas><script>
  let frames = 0;
  let keys = 0;
  addEventListener("keydown", () => keys++);
  setTimeout(() => document.querySelector("canvas").focus(), 200);
  setTimeout(() => document.getElementById("status").remove(), 400);
  (function draw() { frames++; requestAnimationFrame(draw); })();
  setInterval(() => parent.postMessage({ frames, keys }, "*"), 30);
</script></body></html>`;

const tab = (page: Page, name: string) => page.locator(`::-p-xpath(//*[@role="tab"][contains(., "${name}")])`).click();
const told = (page: Page) => page.evaluate("game") as Promise<{ frames: number; keys: number }>;
const pause = (ms: number) => new Promise((over) => setTimeout(over, ms));

test("a game plays in the window, stands still when asked, and gives the keyboard to whoever writes or leaves", async () => {
  await using user = await newUser();
  const { page, quit } = await startStudio(user);
  const { id, dir } = await page.evaluate(() => plumora.projects.create());
  await mkdir(join(dir, "build", "web"), { recursive: true });
  await writeFile(join(dir, "build", "web", "index.html"), GAME);
  await quit();

  const again = await startStudio(user);
  const window = again.page;
  await window.evaluate(`addEventListener("message", ({ data }) => { if (data.frames) globalThis.game = data; })`);
  await window.locator(`[data-games=tiles] [data-game=${id}]`).click({ count: 2 });
  await window.waitForSelector("[contenteditable]");
  expect(await window.$("iframe")).toBeNull(); // nobody has asked for it yet

  await tab(window, "Play");
  await waitFor(window, "Loading the game…");
  await window.click("header input"); // someone renames the game while it loads
  await window.waitForFunction("!document.body.innerText.includes('Loading the game')");
  await window.keyboard.type("Dusk");
  expect((await told(window)).keys).toBe(0);

  const still = async () => {
    await pause(150);
    const { frames } = await told(window);
    await pause(150);
    return (await told(window)).frames === frames;
  };
  expect(await still()).toBe(false);
  await window.locator("::-p-text(Pause)").click();
  await waitFor(window, "Paused: click to resume");
  await expect.poll(still).toBe(true);
  await window.locator("::-p-text(Paused: click to resume)").click();
  expect(await still()).toBe(false);

  const focus = () => window.evaluate("document.activeElement.title || document.activeElement.localName");
  await expect.poll(focus).toBe("iframe");
  await window.keyboard.press("F6"); // no other key leads out of a game
  await expect.poll(focus).toContain("open the setup check"); // in the line under the game
  await window.keyboard.press("F6");
  expect(await focus()).toBe("All games");
  await window.keyboard.press("F6");
  expect(await focus()).toContain("Design"); // the rail's first step

  await tab(window, "Design");
  await expect.poll(still).toBe(true);
  await again.quit();
});
