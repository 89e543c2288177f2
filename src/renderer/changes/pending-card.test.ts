import { setTimeout as wait } from "node:timers/promises";
import { expect, test } from "vitest";
import { clickOn } from "../../../test/hands.ts";
import { openStage } from "../../../test/stage.ts";

test("what an AI has changed shows a card while the pointer is there, which keeps it or takes it back", async () => {
  const stage = await openStage();
  const { page } = stage;
  try {
    await stage.show("changes/testing/pending-stage.tsx");
    const run = (script: string) => page.evaluate(script);
    const card = () =>
      run(
        'document.querySelector("body > div:not([style*=\\"width: 150px\\"])")?.innerText.replace(/\\n+/g, " ") ?? null',
      );
    const press = (name: string) => clickOn(page, `::-p-xpath(//button[contains(., "${name}")])`);

    await page.waitForSelector("#m_1");
    await page.hover("#m_2");
    expect(await card()).toBeNull();
    await page.hover("#m_1");
    expect(await card()).toBe("Added by Codex Step new height It changed what you wrote. Keep Undo");
    // It is in the window, above what it belongs to, and the pointer has time to get there.
    const place = async () => {
      const { right, bottom } = (await run(
        'document.querySelector("button").closest("[style]").getBoundingClientRect().toJSON()',
      )) as DOMRect;
      return [right, bottom];
    };
    expect(await place()).toEqual([1100 - 8, 600 - 6]);
    await page.mouse.move(860, 560);
    await wait(300);
    expect(await card()).toContain("Keep");

    await run('stage.answer = { ok: false, conflicts: ["mechanic:m_1"] }');
    await press("Undo");
    await page.waitForFunction('document.body.innerText.includes("It changed after this. Restore anyway?")');
    await run("stage.answer = { ok: true, conflicts: [] }");
    await press("Restore anyway");
    await page.waitForFunction('!document.querySelector("button")');

    await run('stage.review("old")');
    await page.mouse.move(5, 5);
    await run('Object.assign(m_1.style, { top: "-50px", height: "900px" })'); // no room above it, nor below
    await page.hover("#m_1");
    expect(await card()).toContain("Added by Design partner");
    expect(await place()).toEqual([1100 - 8, 680 - 8]);
    await run('stage.review("new", "old")');
    await press("Keep");
    await page.waitForFunction('!document.querySelector("button")');
    const keys = ["mechanic:m_1"];
    expect(await run("stage.asked")).toEqual([
      ["undo", "light", "new", keys, { force: false }],
      ["undo", "light", "new", keys, { force: true }],
      ["keep", "light", "new", keys],
      ["keep", "light", "old", keys],
    ]);
  } finally {
    await stage.close();
  }
});
