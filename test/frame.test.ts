/*
 * Opens the studio's window on a project that was laid out on disk beforehand, and clicks through
 * it as a user would. The "web build" is a small page that shows its save in its title and keeps
 * posting messages to the window around it. This way the tests see what a broken page or a
 * restless game does to the rest of the studio, without building a game.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { expect, test } from "vitest";
import { smallGame } from "../src/shared/edits/testing/small-game.ts";
import { settled, waitFor } from "./hands.ts";
import { type Folders, newUser, startStudio } from "./studio.ts";

/**
 * The whole name has to fit, so "Open" doesn't hit a button with a longer text. The locator waits
 * until the button is there and can be clicked.
 */
const clickOn = (page: Page, name: string) => page.locator(`::-p-xpath(//button[normalize-space()="${name}"])`).click();

/** Keeps a save, says what it found, and calls for the next part of the window all the time. */
const GAME = `<head></head><script>
  document.title = localStorage.save ?? "no save";
  localStorage.save = "a save";
  setInterval(() => parent.postMessage({ type: "plumora:leave" }, "*"), 50);
</script>`;

/**
 * A design and an exported page are all that these tests lay out for a project. Both are written
 * before the studio starts.
 */
async function addGame({ projects }: Folders, id: string, design: object): Promise<void> {
  const write = async (folder: string, name: string, text: string) => {
    await mkdir(join(projects, id, folder), { recursive: true });
    await writeFile(join(projects, id, folder, name), text);
  };
  await write(".plumora", "design.json", JSON.stringify(design));
  await write(join("build", "web"), "index.html", GAME);
}

/** Opens the game from home and looks at it; gives what it says. */
async function play(page: Page): Promise<string> {
  await clickOn(page, "Open");
  await clickOn(page, "Play");
  // The game runs in a frame with an address of its own, which is how it is told from the studio's
  // page. Its title was set by its script while loading.
  const frame = await page.waitForFrame((frame) => /^http:..game\./.test(frame.url()));
  return frame.title();
}

test("a page that breaks leaves the rest of the studio, and the set-up's problems are told there too", async () => {
  await using user = await newUser();
  // Two thousand nested quotes in the first section's text are what breaks the page that shows it.
  const [section, ...others] = smallGame.concept;
  const concept = [{ ...section, body: `${">".repeat(2000)} deep` }, ...others];
  await addGame(user, "fox", { ...smallGame, concept });
  const { page, quit } = await startStudio(user);
  await clickOn(page, "Open");
  await waitFor(page, "This page can't be shown");
  await clickOn(page, "Style");
  await waitFor(page, "Moodboard");
  // The message has to go with the page that broke, not stay over the next one.
  expect(await page.evaluate("document.body.innerText")).not.toContain("can't be shown");
  await page.locator("footer ::-p-text(to fix)").click(); // games in a temporary folder are a problem
  await page.waitForSelector("[role=dialog]");
  await quit();
});

test("a game that isn't looked at leaves the keyboard alone, and finds its save again", async () => {
  await using user = await newUser();
  await addGame(user, "fox", smallGame);
  const { page, quit } = await startStudio(user);
  expect(await play(page)).toBe("no save");
  await clickOn(page, "Design");
  await settled(page);
  await page.click("[contenteditable]");
  // Typing takes about 21 × 20 ms, and the game posts every 50 ms, so several of its messages fall
  // between the letters. If one of them moved the focus, the rest of the text would be missing
  // below.
  for (const letter of "A keeper of the light") {
    await page.keyboard.type(letter);
    await new Promise((pass) => setTimeout(pass, 20));
  }
  await waitFor(page, "A keeper of the light");
  // The save lies in the browser's storage for the game's origin, so it is found again only if the
  // game gets the same origin after the reload.
  await page.reload();
  expect(await play(page)).toBe("a save");
  await quit();
});
