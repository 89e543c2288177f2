import { readdir } from "node:fs/promises";
import type { Page } from "puppeteer-core";
import { expect, test } from "vitest";
import { newUser, startStudio } from "./studio.ts";

/** What the user reads in the window. */
function seen(page: Page): Promise<string> {
  return page.evaluate("document.body.innerText") as Promise<string>;
}

async function waitFor(page: Page, text: string): Promise<void> {
  await page.waitForFunction(`document.body.innerText.includes(${JSON.stringify(text)})`, { polling: 20 });
}

/** Moves by Tab until what has the focus is called `name`, as someone without a mouse does. */
async function tabTo(page: Page, name: string): Promise<void> {
  const focused =
    "[document.activeElement.ariaLabel, document.activeElement.textContent, document.activeElement.title]";
  const tried: unknown[] = [];
  for (let n = 0; n < 40; n++) {
    const names = (await page.evaluate(focused)) as string[];
    if (names.some((known) => known?.trim() === name)) return;
    tried.push(names);
    await page.keyboard.press("Tab");
  }
  throw new Error(`Tab never came to "${name}", but to ${JSON.stringify(tried)}`);
}

async function press(page: Page, keys: string): Promise<void> {
  const held = keys.split("+");
  const last = held.pop() as "Enter";
  for (const key of held) await page.keyboard.down(key as "Control");
  await page.keyboard.press(last);
  for (const key of held) await page.keyboard.up(key as "Control");
}

test("a user makes a game, names it, writes it, finds it again after a restart, archives and deletes it", async () => {
  await using user = await newUser();
  const first = await startStudio(user);
  await waitFor(first.page, "Make your first game");
  await press(first.page, "Control+n");
  await first.page.waitForSelector("h1 :focus"); // it begins with its name
  await first.page.keyboard.type("Last Light");
  await press(first.page, "Enter");

  await tabTo(first.page, "Add section");
  await press(first.page, "Enter");
  await first.page.keyboard.type("Story");
  await press(first.page, "Enter");
  await first.page.waitForSelector("section textarea:focus[placeholder]"); // and a new section with its text
  await first.page.keyboard.type("A keeper stays when everyone leaves.");
  // The window's own close button, in the middle of writing.
  await first.page.close({ runBeforeUnload: true });
  expect(await first.ended).toBe(0);

  const { page, quit } = await startStudio(user);
  await waitFor(page, "Last Light");
  await press(page, "Control+f");
  await page.keyboard.type("dusk");
  await waitFor(page, "No games match");
  await press(page, "Control+a");
  await page.keyboard.type("light");
  await waitFor(page, "Last Light");
  await tabTo(page, "Open");
  await press(page, "Enter");
  await waitFor(page, "Add section");
  expect(await seen(page)).toContain("A keeper stays when everyone leaves.");
  await tabTo(page, "All games");
  await press(page, "Enter");
  await waitFor(page, "Recent");

  const choose = async (action: string) => {
    await tabTo(page, "More");
    await press(page, "Enter");
    await tabTo(page, action);
    await press(page, "Enter");
  };
  await choose("Archive");
  await waitFor(page, "Every game is archived.");
  await choose("Delete game…");
  await waitFor(page, "Move “Last Light” to the Trash?");
  await press(page, "Enter"); // the question has the focus, not the menu's button behind it
  await waitFor(page, "Make your first game");
  expect(await readdir(user.projects)).toEqual([]);
  expect(await quit()).toBe(0);
});
