/** The hands of someone at the window's page: what they wait to read, and how they get about without a mouse. */
import type { ElementHandle, Page } from "puppeteer-core";

export async function waitFor(page: Page, text: string): Promise<void> {
  await page.waitForFunction(`document.body.innerText.includes(${JSON.stringify(text)})`, { polling: 20 });
}

/** Waits until what has just come stands still and hears: a slow page shows a button before it knows what to do with it. */
export async function settled(page: Page): Promise<void> {
  await page.evaluate(`new Promise((settle) => {
    const moves = ({ playState, effect }) =>
      playState === "running" && Number.isFinite(effect?.getComputedTiming().endTime);
    // The browser can put off an idle moment for ever while nothing at all happens on the page.
    const rest = () => requestIdleCallback(settle, { timeout: 1000 });
    const look = () => (document.getAnimations().some(moves) ? setTimeout(look, 20) : rest());
    requestAnimationFrame(look);
  })`);
}

/** Moves by Tab until what has the focus is called `name`, as someone without a mouse does. */
export async function tabTo(page: Page, name: string): Promise<void> {
  const focused = `(({ ariaLabel, textContent, title, labels }) =>
    [ariaLabel, textContent, title, labels?.[0]?.innerText.split("\\n")[0]])(document.activeElement)`;
  const tried: unknown[] = [];
  for (let n = 0; n < 40; n++) {
    const names = (await page.evaluate(focused)) as string[];
    if (names.some((known) => known?.trim() === name)) return;
    tried.push(names);
    await page.keyboard.press("Tab");
  }
  throw new Error(`Tab never came to "${name}", but to ${JSON.stringify(tried)}`);
}

/** Clicks the newest button or tab whose name begins so, as soon as it is there. */
export async function click(page: Page, name: string): Promise<void> {
  const named = `[...document.querySelectorAll("button")].findLast((button) =>
    button.offsetParent && !button.disabled && (button.ariaLabel ?? button.innerText).trim().startsWith(${JSON.stringify(name)}))`;
  const button = await page.waitForFunction(named, { polling: 20 });
  await (button as ElementHandle<Element>).click();
}

export async function openTab(page: Page, name: string): Promise<void> {
  await page.locator(`::-p-xpath(//*[@role="tab"][contains(., "${name}")])`).click();
}

export async function press(page: Page, keys: string): Promise<void> {
  const held = keys.split("+");
  const last = held.pop() as "Enter";
  for (const key of held) await page.keyboard.down(key as "Control");
  await page.keyboard.press(last);
  for (const key of held) await page.keyboard.up(key as "Control");
}
