/*
 * Drives an object's animation rows in a real browser with real keys and clicks, then compares the
 * stored animations with what the user should have got. One page serves the browser tests in turn,
 * so each first puts in its own animations, and those about picking a move also set whether own
 * moves are found. An action is followed by a wait on the page's state before the result is read,
 * because changes arrive there later than the key that caused them. The table at the end needs no
 * page: it calls the status function directly.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { clickOn } from "../../../test/hands.ts";
import { openStage, type Stage } from "../../../test/stage.ts";
import type { Design } from "../../shared/design/design.ts";
import type { Animation } from "../../shared/design/records/animation.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Camera } from "../../shared/design/records/style.ts";
import { presetFor } from "../../shared/moves/presets.ts";
import { statusOf } from "./animation-rows.tsx";

// Where the focus goes, what a held key does and what a scrolled list tells of the pointer only a browser knows.
let stage: Stage;
let page: Page;

beforeAll(async () => {
  stage = await openStage();
  page = stage.page;
  await stage.show("animations/testing/rows-stage.tsx");
});

// The question mark matters when opening the stage fails: this hook still runs then, with nothing
// to close.
afterAll(() => stage?.close());

/**
 * The string runs inside the page, where `stage` is a global of the page itself and not the
 * variable above. What comes back is a serialised copy.
 */
const animations = () => page.evaluate("stage.animations()") as Promise<Animation[]>;
const names = async () => (await animations()).map(({ name }) => name);
const focused = () => page.evaluate("document.activeElement.ariaLabel ?? document.activeElement.innerText");
/**
 * While a list is open the focus stays in the search field, which only points to the chosen option
 * by its id. So the option is looked up through that attribute instead of being the focused
 * element.
 */
const selected = () =>
  page.evaluate(`document.getElementById(document.activeElement.getAttribute("aria-activedescendant")).innerText`);

/**
 * The button that adds an animation sits in a `data-item` too, so the wait also ends when no
 * animations are given.
 */
async function show(...shown: Partial<Animation>[]): Promise<void> {
  await page.evaluate(`stage.show(${JSON.stringify(shown)})`);
  await page.waitForSelector("[data-item]");
}

/** The button under the rows. */
const ADD = "[data-item] > button";

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key as "Enter");
}

test("a move is found and added by keyboard, and a held key adds it once", async () => {
  await page.evaluate("stage.find(true)");
  await show();
  await page.focus(ADD);
  await press("Enter");
  await page.waitForSelector("[role=listbox]");
  // A look at the figure, or at one kind, leaves the focus where one types.
  await clickOn(page, "[role=dialog] canvas");
  await clickOn(page, "nav[aria-label=Kinds] button");
  // Typed without the accent, it still has to find "Étirement 12". The line break in the next
  // check ends the name there, so that a longer number such as 120 wouldn't pass.
  await page.keyboard.type("etirement 12");
  expect(await selected()).toContain("Étirement 12\n");
  await press("ArrowDown", "ArrowUp");
  for (let n = 0; n < 20; n++) await page.keyboard.down("Enter"); // from the second on, as a key that is held
  await page.keyboard.up("Enter");
  await page.waitForFunction("stage.animations().length > 0");
  // The array has to match in length as well, so a second animation added by the repeated Enter
  // would fail here.
  expect(await animations()).toMatchObject([{ name: "idle", move: "mine:33", loop: true }]);
  expect(await page.$("[role=listbox]")).toBeNull();
  expect(await focused()).toContain("move");
});

test("the list goes after the keys, not after a pointer that rests on it", async () => {
  await page.evaluate("stage.find(true)");
  await show({ name: "dance", move: "mine:1802", loop: true });
  await clickOn(page, "section button");
  await clickOn(page, "button[aria-label=Move]");
  const row = await page.waitForSelector("[role=option][aria-selected=true]");
  const box = await row?.boundingBox();
  expect(await selected()).toContain("Waltz 601");
  expect(box?.y).toBeGreaterThan(200); // in the middle of the list, though 1,800 moves stand above it
  expect(box?.y).toBeLessThan(480);

  // The pointer now rests over the list while the keys scroll rows along beneath it. Ten steps
  // down from Waltz 601 must end at 611, whichever row has come to lie under the pointer.
  await page.mouse.move(500, 300);
  for (let n = 0; n < 10; n++) await press("ArrowDown");
  await new Promise((rest) => setTimeout(rest, 200)); // longer than a pointer has to rest
  expect(await selected()).toContain("Waltz 611");
  const watched = () => page.$eval("strong", (move) => move.textContent);
  expect(await watched()).toBe("Waltz 611");
  // A pointer that really moves does take over the choice; typing afterwards takes it back.
  await page.mouse.move(500, 330);
  await page.waitForFunction(`document.querySelector("strong").innerText !== "Waltz 611"`);
  await page.keyboard.type("waltz 611");
  expect(await watched()).toBe("Waltz 611");
  await press("Enter");
  await page.waitForFunction(`stage.animations()[0].move !== "mine:1802"`);
  expect(await animations()).toMatchObject([{ name: "dance", move: "mine:1832" }]);
});

test("own moves that are found while a menu is open don't take it away", async () => {
  await page.evaluate("stage.find(false)");
  await show();
  await clickOn(page, ADD);
  await page.waitForSelector("::-p-text(Fighting)");
  // The own moves turn up while the built-in menu is open. Punch must still be there to click, so
  // the menu can't be swapped for the searchable list at this point.
  await page.evaluate("stage.find(true)");
  await clickOn(page, "button::-p-text(Punch)");
  await page.waitForFunction("stage.animations().length > 0");
  expect(await animations()).toMatchObject([{ name: "attack", move: "punch", loop: false }]);
});

// Three cases of words: none at all, the user's own, and the preset's text for that name. Only the
// user's own survive the new move; the preset's text counts as undescribed and is replaced.
test("an animation of another move loops as that does, and keeps the user's own words", async () => {
  await page.evaluate("stage.find(false)");
  await show(
    { name: "block", move: "guard", loop: true },
    { name: "walk", description: "Limps on the left leg" },
    { name: "idle", description: presetFor("idle")?.description ?? "" },
  );
  for (const [row, move] of [
    ["block", "roll"],
    ["walk", "jog"],
    ["idle", "slash"],
  ]) {
    await clickOn(page, `section[aria-label=${row}] button`);
    await page.select("select[aria-label=Move]", move as string);
    // Each change has to arrive before the next row is touched.
    await page.waitForFunction(`stage.animations().some(({ move }) => move === "${move}")`);
  }
  expect(await animations()).toMatchObject([
    { move: "roll", loop: false, description: expect.stringContaining("roll") },
    { move: "jog", loop: true, description: "Limps on the left leg" },
    { move: "slash", loop: false, description: expect.stringContaining("swings") },
  ]);
});

test("removing by keyboard goes on to the next row, and from the last to what adds one", async () => {
  await show({ name: "walk" }, { name: "wall_slide" });
  await page.focus(`[aria-label="Remove walk"]`);
  await press("Enter");
  await page.waitForFunction("stage.animations().length === 1");
  // The focused button has gone with its row, so the focus must be handed on or the keyboard user
  // would lose their place.
  expect(await focused()).toBe("Remove wall slide");
  await press("Enter");
  await page.waitForFunction("stage.animations().length === 0");
  expect(await focused()).toContain("move");
});

test("two animations don't get one name", async () => {
  await show({ name: "walk" }, { name: "walk_2" });
  await clickOn(page, `section[aria-label="walk 2"] button`);
  await clickOn(page, "input", { count: 3 });
  // "Walk" is read as `walk`, which the other row has already, so neither name may change.
  await page.keyboard.type("Walk");
  await press("Enter");
  await page.waitForSelector("::-p-text(It has walk already)");
  expect(await names()).toEqual(["walk", "walk_2"]);
});

/**
 * Eight frames make the valid steps 0 to 7, which the table below relies on.
 */
const sheet = { id: "img_1", frames: 8, frameWidth: 8, frameHeight: 8, createdAt: "", rows: 1, video: true } as const;

test.each([
  ["", [], "default: 2"],
  ["0", [0], ""],
  ["3.6", [4], ""],
  ["7", [7], ""],
  ["8", [1], "0 to 7"],
  ["x", [1], "write it like"],
])('a blow on step "%s"', async (typed, hits, said) => {
  // The blow starts on step 1, so a refused entry such as 8 or x shows as an unchanged 1, while
  // 3.6 is rounded to 4.
  await show({ name: "attack", loop: false, events: [{ frame: 1, type: "hit" }], sheet });
  await clickOn(page, "section button");
  const field = await page.waitForSelector("::-p-aria(Hit lands on step)");
  await field?.click({ count: 3 });
  await press("Backspace");
  await page.keyboard.type(typed);
  await press("Enter");
  await page.waitForFunction(
    `JSON.stringify(stage.animations()[0].events.map(({ frame }) => frame)) === '${JSON.stringify(hits)}'`,
  );
  // A placeholder isn't part of the page's inner text, so it is appended to be searched along with
  // it.
  const shown = `document.body.innerText + document.querySelector("[placeholder^=default]")?.placeholder`;
  await page.waitForFunction(`(${shown}).includes(${JSON.stringify(said)})`);
});

test("the first change to a strip makes what its animation has by default the user's own", async () => {
  await page.evaluate(`stage.show([{ name: "attack", loop: false }], true)`);
  const hold = await page.waitForSelector("li:nth-child(2) button[title^='How long']");
  await hold?.click();
  await page.waitForFunction("stage.animations()[0].holds");
  // List items count from 1 and stored frames from 0: the second item is frame 1, and one step
  // right puts the hit on frame 2.
  await page.focus("li:nth-child(2) [aria-label='Remove event']");
  await press("ArrowRight");
  await page.waitForFunction("stage.animations()[0].events.length > 0");
  // This label counts from 1 as well, so the sound is stored on frame 0. It is added last but
  // stands first, since events are kept in the order of their frames.
  await clickOn(page, "[aria-label='Add an event on frame 1']");
  await page.select("select", "sound");
  await page.keyboard.type(" swoosh ");
  await press("Enter");
  await page.waitForFunction("stage.animations()[0].events.length === 3");
  expect(await animations()).toMatchObject([
    {
      holds: [2, 2, 2, 1],
      events: [
        { frame: 0, type: "sound", name: "swoosh" },
        { frame: 2, type: "hit" },
        { frame: 3, type: "hit_end" },
      ],
    },
  ]);

  await page.evaluate(() => {
    // One transfer object serves both events, so what the drag start puts in is there for the
    // drop.
    const dataTransfer = new DataTransfer();
    const drag = (type: string, on: string) =>
      document.querySelector(on)?.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }));
    drag("dragstart", "[draggable=true]");
    drag("drop", "li:nth-child(4)");
  });
  await page.waitForFunction("stage.animations()[0].events[0].frame === 2");
  expect((await animations())[0]?.events.map(({ frame, type }) => `${frame} ${type}`)).toEqual([
    "2 hit",
    "3 sound",
    "3 hit_end",
  ]);
});

// All clicks happen in one go inside the page, before any save can come back. Two clicks take the
// first frame from 2 to 4; if both started from the value on show, one of them would be lost.
test("changes to a strip that come faster than they are saved all count", async () => {
  await page.evaluate(`stage.show([{ name: "attack", frames: 4 }], true)`);
  await page.waitForSelector("li [aria-label='Remove event']");
  await page.evaluate(() => {
    const holds = [...document.querySelectorAll("button")].filter((button) => button.textContent?.startsWith("×"));
    for (const frame of [0, 0, 1]) holds[frame]?.click();
    document.querySelector<HTMLElement>("li:nth-child(2) [aria-label='Remove event']")?.click();
  });
  await page.waitForFunction("stage.animations()[0].events.length === 1");
  expect(await animations()).toMatchObject([{ holds: [4, 2, 2, 1], events: [{ frame: 3, type: "hit_end" }] }]);
});

/**
 * The base names the picture that the frames were made from. "old" differs from the object's image
 * "new", hence "from an earlier concept".
 */
const made = (base: string) => ({ ...sheet, base });
// Steps are counted by the order and not by the sheet: 0, 1, 2, 1 are four steps out of eight
// frames. Seen top-down there are three facings, so two sheets leave one to go.
test.each<[string, Partial<Animation>, Camera, string]>([
  ["", {}, "side", "not drawn yet"],
  ["with its order", { sheet: { ...sheet, order: [0, 1, 2, 1] } }, "side", "from video, 4 steps"],
  [
    "of an old picture",
    { sheet: made("old"), side: made("old") },
    "top-down",
    "↓ → drawn, 1 to go · from an earlier concept",
  ],
])("how far an animation is %s", (_, frames, camera, text) => {
  const object = { kind: "character", image: { id: "new" } } as BoardNode;
  expect(statusOf({ style: { camera } } as Design, { object, animation: frames as Animation }, false).text).toBe(text);
});
