/** The hands of someone at the window's page: what they wait to read, and how they get about without a mouse. */
import type { ClickOptions, ElementHandle, JSHandle, Page } from "puppeteer-core";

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

/** Moves by Tab until what has the focus is called `name`, as someone without a mouse does, who sees that it is there. */
export async function tabTo(page: Page, name: string): Promise<void> {
  const namesOf = `(({ ariaLabel, textContent, title, labels }) =>
    [ariaLabel, textContent, title, labels?.[0]?.innerText.split("\\n")[0]].map((known) => known?.trim()))`;
  const reached = "button, a, input, textarea, select, [tabindex], [contenteditable]";
  const isThere = `[...document.querySelectorAll("${reached}")].some((one) => ${namesOf}(one).includes(${JSON.stringify(name)}))`;
  await page.waitForFunction(isThere, { polling: 20 });
  const tried: unknown[] = [];
  for (let n = 0; n < 40; n++) {
    const names = (await page.evaluate(`${namesOf}(document.activeElement)`)) as string[];
    if (names.includes(name)) return;
    tried.push(names);
    await page.keyboard.press("Tab");
  }
  throw new Error(`Tab never came to "${name}", but to ${JSON.stringify(tried)}`);
}

/** Clicks the newest button or tab whose name begins so. */
export function click(page: Page, name: string): Promise<void> {
  const named = `[...document.querySelectorAll("button")].findLast((button) =>
    button.offsetParent && !button.disabled && (button.ariaLabel ?? button.innerText).trim().startsWith(${JSON.stringify(name)}))`;
  return clickFound(page, () => page.waitForFunction(named, { polling: 20 }), name);
}

/** Clicks what a selector finds. */
export function clickOn(page: Page, selector: string, options?: ClickOptions): Promise<void> {
  return clickFound(page, () => page.waitForSelector(selector), selector, options);
}

export function openTab(page: Page, name: string): Promise<void> {
  return clickOn(page, `::-p-xpath(//*[@role="tab"][contains(., "${name}")])`);
}

/**
 * Looks for something until it stands still and can be hit, and only then clicks, once. What was found can be drawn anew or
 * go before the click, so it is looked up again each time.
 */
async function clickFound(
  page: Page,
  find: () => Promise<JSHandle | null>,
  name: string,
  options: ClickOptions = {},
): Promise<void> {
  for (const since = Date.now(); Date.now() - since < page.getDefaultTimeout(); ) {
    const found = (await find()) as ElementHandle<Element>;
    const place = await found.evaluate(placeToHit, options.offset).catch(() => null); // gone with its page
    if (place) return page.mouse.click(place.x, place.y, options);
  }
  throw new Error(`"${name}" is there, but something lies over it, or it never stands still`);
}

/** Runs in the page: the middle of a thing, unless it moves, has gone or lies beneath another. */
async function placeToHit(thing: Element, offset?: { x: number; y: number }) {
  const look = () => {
    const { left, top, right, bottom } = thing.getClientRects()[0] ?? new DOMRect();
    const [x, y] = [Math.max(left, 0), Math.max(top, 0)];
    if (offset) return { x: x + offset.x, y: y + offset.y };
    return { x: (x + Math.min(right, innerWidth)) / 2, y: (y + Math.min(bottom, innerHeight)) / 2 };
  };
  (thing as Element & { scrollIntoViewIfNeeded(): void }).scrollIntoViewIfNeeded();
  const before = look();
  await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)));
  const now = look();
  let hears = thing.closest("button, label, a") ?? thing;
  while (hears.parentElement && getComputedStyle(hears).pointerEvents === "none") hears = hears.parentElement;
  const isHit = hears.contains(document.elementFromPoint(now.x, now.y));
  return thing.isConnected && isHit && now.x === before.x && now.y === before.y ? now : null;
}

export async function press(page: Page, keys: string): Promise<void> {
  const held = keys.split("+");
  const last = held.pop() as "Enter";
  for (const key of held) await page.keyboard.down(key as "Control");
  await page.keyboard.press(last);
  for (const key of held) await page.keyboard.up(key as "Control");
}
