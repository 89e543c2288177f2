/*
 * Opens a game of 1,000 drawn objects in a real studio and times what a user does in its Library:
 * opening it, scrolling, filtering, searching, and going to an object and back. Times are taken
 * inside the page, so the way between this process and the browser is not in them. The steps build
 * on each other: each one leaves the page in the state where the next finds its cards or its text
 * field.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import sharp from "sharp";
import { dataPath } from "../../src/main/games/game-folder.ts";
import { type Folders, newUser, startStudio } from "../studio.ts";
import { addGame, generatedGame } from "./generated-game.ts";
import { middle, type Report } from "./measure.ts";

/**
 * Lives in the page, not in this process: keyTime fills it in one evaluate call and reads it in a
 * later one, and a global is what survives between them.
 */
declare global {
  var keyTimes: number[];
}

const OBJECTS = 1000;
const CARDS = "[data-card] button";

/** The Library of a large game, and its way to an object and back. */
export async function bench(report: Report): Promise<void> {
  await using user = await newUser();
  await addDrawnGame(user);
  const studio = await startStudio(user);
  const { page } = studio;
  await page.locator("[data-game=large]").click({ count: 2 });
  await page.waitForSelector("nav [role=tab]");
  report("library.open", await untilPainted(page, "nav [role=tab]:nth-of-type(2)", CARDS), "ms");

  const frames = await page.evaluate(scroll);
  report("library.scroll.frame", middle(frames), "ms");
  report("library.scroll.slowest-frame", Math.max(...frames), "ms");

  const filters: number[] = [];
  for (let n = 0; n < 10; n++) {
    // The two filters take turns, so that each click really changes the list. Clicking one that is
    // already pressed would find its mark at once and measure nothing.
    for (const id of ["notDrawn", "all"]) {
      filters.push(await untilPainted(page, `[data-filter=${id}]`, `[data-filter=${id}][aria-pressed=true]`));
    }
  }
  report("library.filter", middle(filters), "ms");

  await page.click("[aria-label^='Search objects']");
  report("library.search.key", await keyTime(page, "object 41"), "ms");
  await page.keyboard.press("Escape");
  // The cards have to be back after the search is closed, because the loop below clicks on them by
  // id.
  await page.waitForFunction(`document.querySelectorAll("${CARDS}").length > 10`);

  const opened: number[] = [];
  for (let n = 0; n < 10; n++) {
    // Opens n_10, n_20 and so on up to n_100. All of these indexes end in 0, so each object is of
    // the same kind and carries as much as the others.
    opened.push(await untilPainted(page, `[data-card=n_${n + 1}0] button`, "[data-section=details]"));
    // The last object stays open, because the typing below needs its brief.
    if (n === 9) break;
    await untilPainted(page, "[title='Back to every object']", CARDS);
  }
  report("object.open", middle(opened), "ms");
  await page.click("[data-section=brief] textarea");
  report("object.key", await keyTime(page, "a weathered lamp"), "ms");
  await studio.quit();
}

async function addDrawnGame(user: Folders): Promise<void> {
  const images = join(dataPath(join(user.projects, "large")), "images");
  const design = generatedGame(OBJECTS);
  const background = { r: 120, g: 80, b: 160, alpha: 0.8 };
  const picture = await sharp({ create: { width: 256, height: 256, channels: 4, background } })
    .png()
    .toBuffer();
  await addGame(user, "large", design);
  // Not recursive, so it relies on addGame having made the folder above it.
  await mkdir(images);
  // The same picture is written for each object, under the id that its image has in the design, so
  // that the Library has a file to load for every card.
  for (const { image } of design.board) await writeFile(join(images, `${image?.id}.thumb.png`), picture);
}

/** From a click until what it leads to has been painted. */
function untilPainted(page: Page, clicked: string, shown: string): Promise<number> {
  // The function is sent to the page as text and can't see variables from here, which is why both
  // selectors are passed as arguments.
  return page.evaluate(
    async (clicked, shown) => {
      const since = performance.now();
      document.querySelector<HTMLElement>(clicked)?.click();
      while (!document.querySelector(shown)) await new Promise((next) => setTimeout(next));
      // A frame callback runs before the frame is painted. The timeout set inside it fires
      // afterwards, so the time includes the painting.
      await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
      return performance.now() - since;
    },
    clicked,
    shown,
  );
}

/** Runs in the page: how long each frame takes while the wheel turns fast. */
async function scroll(): Promise<number[]> {
  // The element that scrolls is found from the first card, two levels up. A change in how the
  // cards are nested has to be followed here.
  const content = document.querySelector("[data-card]")?.parentElement?.parentElement;
  const frames: number[] = [];
  let last = await new Promise<number>(requestAnimationFrame);
  for (let n = 0; n < 240; n++) {
    // 240 steps of 120 pixels make 28,800 pixels in all, one step a frame.
    content?.scrollBy(0, 120);
    const now = await new Promise<number>(requestAnimationFrame);
    frames.push(now - last);
    last = now;
  }
  // Back to the top, so that the steps that follow start from the first cards again.
  content?.scrollTo(0, 0);
  return frames;
}

/** From the press of a key until the page has done what it does at once, so that the letter can be painted. */
async function keyTime(page: Page, text: string): Promise<number> {
  await page.evaluate(() => {
    let pressed = 0;
    globalThis.keyTimes = [];
    // Listens in the capture phase, so the clock starts before the page's own handlers for the
    // key. The input listener below stops it in a timeout, which can only run once the handlers of
    // that event are through.
    addEventListener("keydown", () => (pressed = performance.now()), { capture: true });
    addEventListener("input", () => setTimeout(() => keyTimes.push(performance.now() - pressed)));
  });
  await page.keyboard.type(text, { delay: 60 });
  return middle(await page.evaluate(() => keyTimes));
}
