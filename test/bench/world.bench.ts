/*
 * Writes a world of 2000 lore entries and one map, opens it in a running studio and reports how
 * long common actions take on it. The steps of bench share one page and build on each other: a tab
 * has to be open and its content there before something in it is typed into or dragged. Frames are
 * timed by functions that run inside the browser while the mouse is moved from here, and middle
 * turns their lists into the numbers reported. The pins of the map and of the moodboard are built
 * from the same indexes as the entries and the image files, so these have to stay in step.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import sharp from "sharp";
import { dataPath } from "../../src/main/games/game-folder.ts";
import { loadDesignValue } from "../../src/shared/design/load.ts";
import { type Folders, newUser, startStudio } from "../studio.ts";
import { addGame } from "./generated-game.ts";
import { busy, middle, type Report } from "./measure.ts";

/**
 * Not to go below PINS: map pin i leads to the key place_i, which exists for i under this number.
 */
const ENTRIES = 2000;
/** As many as a board and a map hold. */
const PINS = 200;

/** The pages of a world that has grown for years: its story, its map and its moodboard. */
export async function bench(report: Report): Promise<void> {
  // The user is disposed of when the function is left, also by an error, so it has to outlive the
  // studio that works on its folders.
  await using user = await newUser();
  await addWorld(user);
  const studio = await startStudio(user);
  const { page } = studio;
  await page.locator("[data-game=world]").click({ count: 2 });
  await page.waitForSelector("nav [role=tab], [role=tablist]");

  // The time covers the click, the tab becoming selected and the first entry being on the page.
  const since = performance.now();
  await openTab(page, "Story");
  await page.waitForSelector("nav [data-item]");
  report("story.open", performance.now() - since, "ms");
  await page.click("[placeholder='Find in your world']");
  const words = "tavern by the sea";
  await page.keyboard.type("a", { delay: 60 }); // the first key makes the texts ready
  await page.keyboard.press("Backspace");
  // The phrase has 17 characters, so what busy gives for the whole of it is divided by 17 to get
  // the cost of one key.
  report("story.search.key", (await busy(page, () => page.keyboard.type(words, { delay: 60 }))) / words.length, "ms");
  await page.keyboard.press("Escape");

  // A click from inside the page works on a button that is covered or out of view. Without the
  // button nothing happens here, and the wait in the next step runs out.
  await page.evaluate(() => document.querySelector<HTMLElement>("section[aria-label=Maps] button")?.click());
  await page.locator("section[aria-label=Maps] [data-item] button").click();
  await page.waitForSelector("[title^='Place']");
  // The colon ends the number, or "Place 70" would match as well.
  report("map.drag.frame", await frameTime(page, "[title^='Place 7:']"), "ms");

  await openTab(page, "Style");
  await page.waitForSelector("[data-pin] img");
  // Pictures that are still loading would add their own work to the frames measured next.
  await page.waitForNetworkIdle();
  report("moodboard.drag.frame", await frameTime(page, "[data-pin=pin_7]"), "ms");
  report("moodboard.pan.frame", await frameTime(page, "[aria-label=Moodboard]"), "ms");
  report("moodboard.zoom.frame", middle(await page.evaluate(zoom)), "ms");
  await studio.quit();
}

async function openTab(page: Page, name: string): Promise<void> {
  // Source text for the page, used once to click and then to ask for the state. The name goes into
  // it as it is, so it can't hold a double quote. A label may go on after the name.
  const tab = `[...document.querySelectorAll("[role=tab]")].find((tab) => tab.innerText.startsWith("${name}"))`;
  await page.evaluate(`${tab}.click()`);
  await page.waitForFunction(`${tab}.ariaSelected === "true"`);
}

async function addWorld(folders: Folders): Promise<void> {
  const images = join(dataPath(join(folders.projects, "world")), "images");
  const all = Array.from({ length: ENTRIES }, (_, i) => i);
  const some = all.slice(0, PINS);
  const picture = (id: string) => ({ id, source: "uploaded", createdAt: "2026-03-01T10:00:00Z" });
  // Pins stand in rows of 20. Pin 25 is in column 5 of row 1: at 1400, 220 on the moodboard, and
  // at 5.5 / 20 = 0.275 and 1.5 / 10 = 0.15 on the map, where places are shares of its size. Entry
  // 27 has place_20 as its parent, while entries that ten divides have none.
  const value = {
    version: 3,
    title: "Last Light",
    style: {
      moodboard: some.map((i) => ({
        id: `pin_${i}`,
        image: picture(`img_${i}`),
        x: (i % 20) * 280,
        y: Math.floor(i / 20) * 220,
        w: 260,
        note: i % 3 ? "" : "The light",
      })),
    },
    lore: [
      ...all.map((i) => ({
        id: `lo_${i}`,
        key: `place_${i}`,
        name: `Place ${i}`,
        kind: "location",
        description: "A tavern by the sea, where nobody asks who pays. ".repeat(20),
        ...(i % 10 ? { parent: `place_${i - (i % 10)}` } : {}),
      })),
      {
        id: "lo_map",
        key: "map",
        name: "The Coast",
        kind: "map",
        concept: picture("img_0"),
        pins: some.map((i) => ({
          id: `pin_${i}`,
          x: ((i % 20) + 0.5) / 20,
          y: (Math.floor(i / 20) + 0.5) / 10,
          to: { kind: "lore", key: `place_${i}` },
        })),
      },
    ],
  };
  await addGame(folders, "world", loadDesignValue(value, { path: "generated" }).design);
  const sized = (width: number, height: number) =>
    sharp({ create: { width, height, channels: 3, background: "#4a6d8c" } })
      .png()
      .toBuffer();
  // Both sizes are encoded once and written for each pin, which spares 398 encodings.
  const [whole, thumb] = await Promise.all([sized(1600, 1200), sized(320, 240)]);
  await mkdir(images, { recursive: true });
  for (const i of some) {
    await writeFile(join(images, `img_${i}.png`), whole);
    await writeFile(join(images, `img_${i}.thumb.png`), thumb);
  }
}

/** How long a frame takes, in the middle, while something is dragged about. */
async function frameTime(page: Page, dragged: string): Promise<number> {
  // The point is 4 pixels in from the element's top left corner, not in its middle.
  const { x, y } = (await (await page.waitForSelector(dragged))?.clickablePoint({ x: 4, y: 4 })) ?? { x: 0, y: 0 };
  await page.mouse.move(x, y);
  await page.mouse.down();
  // Not awaited yet: the frames have to be counted while the mouse moves below.
  const frames = page.evaluate(watchFrames);
  // The pointer goes right in steps of 3 pixels up to 87, then jumps back and starts again, so it
  // keeps moving without leaving the neighbourhood.
  for (let n = 0; n < 90; n++) await page.mouse.move(x + 3 * (n % 30), y + (n % 20));
  await page.mouse.up();
  return middle(await frames);
}

/**
 * Runs in the browser from its source text, so it can't use anything declared outside itself. The
 * first frame gives just the starting time; the 60 after it give the differences.
 */
async function watchFrames(): Promise<number[]> {
  const frames: number[] = [];
  let last = await new Promise<number>(requestAnimationFrame);
  for (let n = 0; n < 60; n++) {
    const now = await new Promise<number>(requestAnimationFrame);
    frames.push(now - last);
    last = now;
  }
  return frames;
}

async function zoom(): Promise<number[]> {
  const board = document.querySelector("[aria-label=Moodboard]");
  const frames: number[] = [];
  let last = await new Promise<number>(requestAnimationFrame);
  for (let n = 0; n < 120; n++) {
    // 30 steps one way and 30 back, twice over, so the deltas add up to zero. A wheel event with
    // ctrlKey is how browsers tell of a pinch.
    const deltaY = n % 60 < 30 ? 20 : -20;
    const wheel = { deltaY, ctrlKey: true, clientX: 800, clientY: 400, bubbles: true, cancelable: true };
    board?.dispatchEvent(new WheelEvent("wheel", wheel));
    const now = await new Promise<number>(requestAnimationFrame);
    frames.push(now - last);
    last = now;
  }
  return frames;
}
