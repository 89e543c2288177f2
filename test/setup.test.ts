/*
 * Leaves the setup dialog in four ways, one after the other in the same studio, and counts the
 * calls that reach `plumora.setup.seen` through a wrapper laid over the bridge. After each way it
 * reads the running total, then opens the dialog again from the settings for the next one.
 */
import { expect, test } from "vitest";
import { clickOn, press, settled, tabTo, waitFor } from "./hands.ts";
import { newUser, startStudio } from "./studio.ts";

test("the setup opens by itself, and counts as seen once it was closed, not when it leads to the settings", async () => {
  await using user = await newUser();
  const { page, quit } = await startStudio(user, { PLUMORA_CHECKLIST: "1" });
  await waitFor(page, "What Plumora Engine needs on this computer.");
  await page.evaluate(() => {
    const { seen } = plumora.setup;
    Object.assign(globalThis, { timesSeen: 0 });
    plumora.setup.seen = () => {
      Object.assign(globalThis, { timesSeen: (globalThis as never as { timesSeen: number }).timesSeen + 1 });
      return seen();
    };
  });
  // Each number is the total so far, not what this way adds, so the rows only hold in this order:
  // 0 after the settings, then 1, 2, 3.
  const ways: [times: number, close: () => Promise<unknown>][] = [
    [0, () => clickOn(page, "::-p-text(Open Settings)")],
    [1, () => clickOn(page, "[role=dialog] ::-p-text(Done)")],
    [2, () => clickOn(page, "[role=dialog] [aria-label=Close]")],
    [3, () => page.mouse.click(5, 5)],
  ];
  for (const [times, close] of ways) {
    await settled(page);
    await close();
    await page.waitForFunction("!document.body.innerText.includes('Games folder')");
    expect(await page.evaluate("timesSeen")).toBe(times);
    // The first way has led to the settings already. The others have to open them by the shortcut.
    if (times > 0) await press(page, "Control+,");
    await tabTo(page, "Check setup…");
    await press(page, "Enter");
    await waitFor(page, "Games folder");
  }
  await quit();
});
