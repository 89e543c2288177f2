/*
 * Drives the form stage in a real browser page and checks what reaches the page's global `door`,
 * the record being edited. The stage is opened once and its page is shared, so changes to `door`
 * carry over from test to test. The tests must run in order: the last one works on the row that
 * the one before it leaves open.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { clickOn } from "../../../test/hands.ts";
import { openStage, type Stage } from "../../../test/stage.ts";

let stage: Stage;
let page: Page;

beforeAll(async () => {
  stage = await openStage({ height: 1400 });
  page = stage.page;
  await stage.show("forms/testing/form-stage.tsx");
  await page.waitForSelector("select");
});

// The stage is still undefined if opening it failed, hence the optional call.
afterAll(() => stage?.close());

/**
 * The string is evaluated inside the page and the result is a copy, so it has to be called again
 * after each change.
 */
const door = () => page.evaluate("door") as Promise<Record<string, unknown>>;

async function write(label: string, text: string): Promise<void> {
  // Three clicks select the text that is there, so typing replaces it.
  await clickOn(page, `input::-p-aria(${label})`, { count: 3 });
  await page.keyboard.type(text);
}

test("what can't be is said while it is typed, and what is gone can still be seen", async () => {
  await write("Name", "A name that is too long");
  await page.waitForSelector("::-p-text(at most 12 characters)");
  // Escape gives up the draft of 23 characters, and the record must still have its old name.
  await page.keyboard.press("Escape");
  expect(await door()).toMatchObject({ name: "Old gate", look: "glass" });
  const shown = await page.$$eval("select", (all) => all.map(({ selectedOptions: [option] }) => option?.text));
  expect(shown).toContain("glass (missing)");
});

/** What the system's colour well does while the pointer moves in it. */
const pickColour = `(well, colour) => {
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value").set.call(well, colour);
  well.dispatchEvent(new Event("input", { bubbles: true }));
}`;

test("a colour is handed on once the pointer rests, and the well stays open", async () => {
  const well = await page.$("input[type=color]");
  // All three colours are set in one run of page code, with no rest between them. The prototype's
  // setter is used because React overlooks an input event whose value was set through the
  // element's own property. `seen` is left undeclared to become a global that can be read
  // afterwards.
  await page.evaluate(`{
    const well = document.querySelector("input[type=color]");
    seen = ["#111111", "#222222", "#333333"].map((colour) => {
      (${pickColour})(well, colour);
      return door.glow ?? null;
    });
  }`);
  await page.waitForFunction("door.glow === '#333333'");
  expect(await page.evaluate("seen")).toEqual([null, null, null]);
  // The handle was taken before the change, so this fails if a new drawing replaced the input.
  expect(await well?.evaluate((input) => input.isConnected)).toBe(true);
});

test("each of two rows that are removed at once is gone, and the others stay as they were", async () => {
  for (const at of ["0.2", "0.5", "0.9"]) {
    await clickOn(page, "fieldset button::-p-text(Add)");
    // Typing goes to whatever has the focus, so the new row's required input must have it first.
    await page.waitForFunction("document.activeElement.placeholder === 'required'");
    await page.keyboard.type(at);
    await page.keyboard.press("Enter");
    await page.waitForFunction(`door.bolts?.at(-1).at === ${at}`);
  }
  // Both clicks happen in one run, before the rows can be numbered anew. Rows 1 and 2 are 0.2 and
  // 0.5, which leaves 0.9; with new numbers in between, the second click would hit 0.9 instead.
  await page.evaluate(() => {
    for (const n of [1, 2]) document.querySelector<HTMLElement>(`[aria-label="Remove row ${n}"]`)?.click();
  });
  await page.waitForFunction("door.bolts.length === 1");
  expect((await door()).bolts).toEqual([{ at: 0.9 }]);
  expect(await page.$eval("fieldset input", ({ value }) => value)).toBe("0.9");
});

// Closing the row removes its inputs while the colour is still waiting for the pointer to rest, so
// the pending value must be handed on at that moment.
test("a colour that was picked just before its row is closed counts", async () => {
  await page.evaluate(`{
    (${pickColour})(document.querySelector("fieldset input[type=color]"), "#444444");
    document.querySelector("fieldset button[aria-expanded=true]").click();
  }`);
  await page.waitForFunction("door.bolts[0].tint === '#444444'");
});
