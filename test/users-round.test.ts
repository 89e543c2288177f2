/*
 * Takes one user through two runs of the studio on the same folders. The first makes and writes a
 * game and is closed from its window; the second has to find that game again, then archives and
 * deletes it. Nearly everything goes by keyboard, so each step relies on the focus the step before
 * it left behind.
 */
import { readdir } from "node:fs/promises";
import { expect, test } from "vitest";
import { press, settled, tabTo, waitFor } from "./hands.ts";
import { newUser, startStudio } from "./studio.ts";

test("a user makes a game, names it, writes it, finds it again after a restart, archives and deletes it", async () => {
  await using user = await newUser();
  const first = await startStudio(user);
  await waitFor(first.page, "Make your first game");
  await settled(first.page);
  await press(first.page, "Control+n");
  await first.page.waitForSelector("h1 :focus"); // it begins with its name
  await first.page.keyboard.type("Last Light");
  await press(first.page, "Enter");

  await first.page.waitForSelector("[contenteditable]:focus"); // and the text comes next
  await first.page.keyboard.type("# Story\nA keeper stays when everyone leaves.");
  // The window's own close button, in the middle of writing.
  await first.page.close({ runBeforeUnload: true });
  // Awaited before the next start, so that the first run is over when the second opens the same
  // folders.
  expect(await first.ended).toBe(0);

  const { page, quit } = await startStudio(user);
  await waitFor(page, "Last Light");
  await press(page, "Control+f");
  await page.keyboard.type("dusk");
  await waitFor(page, "No games match");
  // Selects the old words so that typing replaces them: "dusklight" would find nothing.
  await press(page, "Control+a");
  await page.keyboard.type("light");
  await waitFor(page, "Last Light");
  await tabTo(page, "Open");
  await press(page, "Enter");
  await page.waitForSelector("[contenteditable] ::-p-text(A keeper stays when everyone leaves.)"); // home has it, too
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
  // Gone from the projects folder itself, not only from the list.
  expect(await readdir(user.projects)).toEqual([]);
  expect(await quit()).toBe(0);
});
