/*
 * Walks through the studio's pages as a user would and checks what holds across them:
 * accessibility, keyboard focus, single presses, and drafts that outlive a reload or a restart.
 * Most tests share one studio and put a game in it before they open it. The last one starts a
 * studio twice for a user of its own, because it has to close the window in between. Focus and
 * stored state change a little after a key, so they are mostly polled, and settled comes before
 * checks that something did not happen.
 */
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import type { AxeResults } from "axe-core";
import { expect, test } from "vitest";
import { smallGame } from "../src/shared/edits/testing/small-game.ts";
import { click, clickOn, press, settled, tabTo, waitFor } from "./hands.ts";
import { addGame, comeHome, openGame, sharedStudio } from "./shared-studio.ts";
import { newUser, startStudio } from "./studio.ts";

const studio = sharedStudio(startStudio);

test("no page breaks a public accessibility rule, in a large window or a small one", async () => {
  const { page, user } = studio;
  const rules = await readFile(createRequire(import.meta.url).resolve("axe-core/axe.min.js"), "utf8");
  await addGame(user, "fox");
  await comeHome(page);
  // Defines axe in the page as it stands. The roads below are followed by clicks and keys without
  // loading the page again, so once is enough for both window sizes.
  await page.evaluate(rules);
  // Each road goes on from the page where the one before it ended, so the order counts: "a
  // character" needs the story open, and "sounds" needs the library.
  const roads: Record<string, string[]> = {
    home: [],
    "the document": ["Open", "Control+1", "Game document"],
    mechanics: ["Mechanics"],
    style: ["Style"],
    "the story": ["Story", "Characters"],
    "a character": ["New character"],
    "a map": ["Maps", "Chart"],
    objects: ["Control+2", "Objects"],
    "an object": ["Keeper, Player"],
    sounds: ["Objects", "Sounds"],
    "the history": ["History"],
  };
  const broken: string[] = [];
  for (const [width, height] of [
    [1480, 920],
    [1100, 680],
  ] as const) {
    await page.setViewport({ width, height });
    for (const [name, road] of Object.entries(roads)) {
      for (const step of road) {
        // A shortcut pressed while the game is still opening would be lost, so the tabs have to be
        // there first.
        if (step.startsWith("Control+")) await page.waitForSelector("nav [role=tab]");
        await (step.startsWith("Control+") ? press(page, step) : click(page, step));
      }
      await page.waitForSelector("h1");
      await settled(page);
      await page.screenshot({ path: `test/.artifacts/${name.replaceAll(" ", "-")}-${width}.png` });
      const { violations } = (await page.evaluate("axe.run()")) as AxeResults;
      // Collected over all pages and both sizes, so that one run names everything that is broken
      // along with its page and width.
      broken.push(
        ...violations.flatMap(({ id, nodes }) =>
          nodes.map(({ html }) => `${name} ${width}: ${id}: ${html.slice(0, 200)}`),
        ),
      );
    }
    await click(page, "Plumora"); // home
  }
  expect(broken).toEqual([]);
});

test("arrows lead through the steps and the tabs, and only Enter opens a page", async () => {
  const { page, user } = studio;
  await addGame(user, "fox");
  await openGame(page, "fox");
  await press(page, "Control+1");
  /** The tab with the focus, and those that are open. */
  const tabs = () =>
    page.evaluate(() => {
      // Takes the first run of words and leaves out a count behind it: "Objects3" becomes
      // "Objects".
      const name = (tab: Element | null) => /[A-Z][a-z ]+/.exec(tab?.textContent ?? "")?.[0];
      return [document.activeElement, ...document.querySelectorAll("[role=tab][aria-selected=true]")].map(name);
    });
  await page.focus("nav [role=tab]");
  // An arrow moves the focus and leaves the open tabs alone; Enter opens. From Design, which has
  // the focus but isn't open, Tab leads to Library, the open one.
  const ways: [key: string, focused: string, ...open: string[]][] = [
    ["ArrowDown", "Library", "Design", "Game document"],
    ["Enter", "Library", "Library", "Objects"],
    ["ArrowUp", "Design", "Library", "Objects"],
    ["Tab", "Library", "Library", "Objects"],
  ];
  for (const [key, ...expected] of ways) {
    await press(page, key);
    await expect.poll(tabs, { message: key }).toEqual(expected);
  }
  await tabTo(page, "Objects3");
  await press(page, "ArrowRight");
  expect(await tabs()).toEqual(["Sounds", "Library", "Objects"]);
  await press(page, "Space");
  await expect.poll(tabs).toEqual(["Sounds", "Library", "Sounds"]);
});

test("a button makes one thing a press, by double click, with a finger or with a key that is held down", async () => {
  const { page, user } = studio;
  await addGame(user, "fox");
  await openGame(page, "fox");
  // Adds sounds and objects together, so the same count serves whichever of the two a button
  // makes.
  const count = () =>
    page.evaluate(async () => {
      const { design } = await plumora.projects.open("fox");
      return design.sounds.length + design.board.length;
    });
  const ways: Record<string, (at: { x: number; y: number }) => Promise<void>> = {
    "double click": ({ x, y }) => page.mouse.click(x, y, { count: 2 }),
    async finger({ x, y }) {
      for (let n = 0; n < 2; n++) await page.touchscreen.tap(x, y);
    },
    async key() {
      // Five downs without an up between them are what a held key sends; the browser sees the
      // later ones as repeats.
      for (let n = 0; n < 5; n++) await page.keyboard.down("Enter");
      await page.keyboard.up("Enter");
    },
  };
  for (const [tab, name] of [
    ["Sounds", "Effect"],
    ["Sounds", "Add"],
    ["Objects", "New item"],
  ] as const) {
    for (const [way, act] of Object.entries(ways)) {
      await press(page, "Control+2");
      await click(page, tab);
      await settled(page);
      const before = await count();
      // The whole text has to match, so a longer label that contains the same word isn't taken for
      // this button.
      const button = await page.waitForSelector(`::-p-xpath(//main//button[normalize-space(.)="${name}"])`);
      await button?.scrollIntoView();
      await button?.focus();
      await act((await button?.clickablePoint()) ?? { x: 0, y: 0 });
      // Waits for the first new thing, then for the page to settle, and only then counts exactly.
      // Counting at once could miss a second one that is still on its way.
      await expect.poll(count, { message: `${name}, ${way}` }).toBeGreaterThan(before);
      await settled(page);
      expect(await count(), `${name}, ${way}`).toBe(before + 1);
    }
  }
});

test("whoever works by keyboard goes on from where each road has led them", async () => {
  const { page, user } = studio;
  await addGame(user, "fox");
  await comeHome(page);
  const focused = () =>
    page.evaluate(() => {
      const { ariaLabel, textContent, className } = document.activeElement as HTMLElement;
      // The label if there is one, then the content column, else the first run of letters, so that
      // prices and counts don't matter.
      return ariaLabel ?? (/content/.test(className) ? "the column" : textContent?.match(/[A-Za-z ]+/)?.[0]);
    });
  const goTo = async (name: string) => {
    await press(page, "Control+k");
    // Typing before the search field has the focus would send the name to the page behind it.
    await page.waitForSelector("[role=combobox]:focus");
    await page.keyboard.type(name);
    await press(page, "Enter");
  };
  const remove = async (button: string) => {
    await tabTo(page, button);
    await press(page, "Enter");
    await page.waitForSelector("[role=dialog]");
    // Confirms with the button that the dialog has focused by itself.
    await press(page, "Enter");
  };
  expect(await page.evaluate("document.activeElement.localName")).toBe("body"); // nobody has gone anywhere yet

  await tabTo(page, "Last Light");
  await press(page, "Enter");
  await expect.poll(focused).toBe("Game document");
  await goTo("Sounds");
  await expect.poll(focused).toBe("Sounds");

  await remove("Remove sound");
  // With one sound removed the focus goes to the next, and Enter opens it. When that is removed as
  // well, none is left, and the focus goes to the text that stands in for the list.
  await expect.poll(focused).toContain("Hum");
  await press(page, "Enter");
  await remove("Remove sound");
  await expect.poll(focused).toContain("The game plays each sound");

  await goTo("Story");
  await expect.poll(focused).toBe("Story");
  await tabTo(page, "Olin"); // among those who aren't in the game yet
  await press(page, "Enter");
  await expect.poll(focused).toBe("the column");
  await remove("Remove Olin");
  await expect.poll(focused).toBe("the column");

  await tabTo(page, "Open settings"); // in the chat
  // Hides the chat while the focus is inside it. The focus has to move to the button that brings
  // the chat back, not get lost with what was hidden.
  await press(page, "Control+\\");
  await expect.poll(focused).toContain("Show the assistant");
  await press(page, "Enter");
  await expect.poll(focused).toBe("Design partner"); // nobody can write there yet

  await page.focus("[title='All games']");
  await press(page, "Enter");
  await expect.poll(focused).toBe("Last Light");
});

test("home stays on screen until the studio's code is there to show the game", async () => {
  const { page, user } = studio;
  await addGame(user, "fox");
  // It waits for its styles, however near at hand the browser has both.
  const { identifier } = await page.evaluateOnNewDocument(() => {
    const listen = HTMLLinkElement.prototype.addEventListener;
    HTMLLinkElement.prototype.addEventListener = function (type: string, heard: EventListener) {
      // The load handler of the studio's stylesheet is kept as letIn instead of being registered,
      // so the page goes on waiting until the test calls it. Other listeners are registered as
      // usual; that call returns undefined, which Object.assign ignores.
      const isHeld = type === "load" && this.href.includes("/studio-");
      Object.assign(globalThis, isHeld ? { letIn: heard } : listen.call(this, type, heard));
    };
  });
  await comeHome(page);
  await tabTo(page, "Last Light");
  await press(page, "Enter");
  await page.evaluate(() => plumora.projects.open("fox")); // answered after the page's own request
  await settled(page);
  expect(await page.evaluate("document.body.innerText")).toContain("Opening…");
  await page.evaluate(`letIn(new Event("load"))`);
  await page.waitForFunction(`document.activeElement.textContent.startsWith("Game document")`);
  // The script would otherwise run in each document this page loads later, and the tests that
  // follow share the page.
  await page.removeScriptToEvaluateOnNewDocument(identifier);
});

test("a page that breaks leaves the rest of the studio, and the set-up's problems are told there too", async () => {
  const { page, user } = studio;
  const [section, ...others] = smallGame.concept;
  // Two thousand quotation marks nest as many quotes in the first section, too deep for the page
  // to draw.
  await addGame(user, "deep", { ...smallGame, concept: [{ ...section, body: `${">".repeat(2000)} deep` }, ...others] });
  await openGame(page, "deep");
  await waitFor(page, "This page can't be shown");
  await click(page, "Style");
  await waitFor(page, "Moodboard");
  expect(await page.evaluate("document.body.innerText")).not.toContain("can't be shown");
  await clickOn(page, "footer ::-p-text(to fix)"); // games in a temporary folder are a problem
  await page.waitForSelector("[role=dialog]");
});

test("a problem report waits in the settings until it is sent or given up", async () => {
  const { page } = studio;
  await comeHome(page);
  const reported = async () => {
    await press(page, "Control+,");
    await clickOn(page, "::-p-text(Report a problem…)", { count: 2 }); // a button that can't be pressed yet comes in its place
    return page.$eval("[aria-label='What happened']", (field) => (field as HTMLTextAreaElement).value);
  };
  expect(await reported()).toBe("");
  await page.keyboard.type("The wolf is blue.");
  await click(page, "Done");
  // The words have to outlive the page, so the second look comes after a reload. Cancel is what
  // gives them up, and the third look finds the field empty.
  await page.reload();
  await waitFor(page, "New game");
  expect(await reported()).toBe("The wolf is blue.");
  await click(page, "Cancel");
  await click(page, "Done");
  expect(await reported()).toBe("");
  await click(page, "Done");
});

test("a text that doesn't fit waits in its field, also over a restart, and a mechanic can be read and changed", async () => {
  // Has a user of its own because both studios must find the same data; it is disposed of when the
  // test ends, also when it fails.
  await using user = await newUser();
  // 22 characters 273 times, less the last space, make 6,005: well over the 4,000 that fit.
  const long = "Nell keeps the light. ".repeat(273).trim();
  await addGame(user, "fox");
  const first = await startStudio(user);
  await click(first.page, "Open");
  await press(first.page, "Control+1");
  await click(first.page, "Story");
  await click(first.page, "New character");
  await first.page.waitForFunction(`document.activeElement.value === "New character"`);
  await first.page.keyboard.type("Nell");
  await press(first.page, "Enter"); // leads on to the overview
  // Puts the whole text in at once, without a key press for each character.
  await first.page.keyboard.sendCharacter(long);
  await click(first.page, "Style");
  await waitFor(first.page, "Moodboard");
  await first.page.close({ runBeforeUnload: true });
  expect(await first.ended).toBe(0); // nobody has to be asked whether it may be lost

  const { page, quit } = await startStudio(user);
  await click(page, "Open");
  await click(page, "Story");
  await waitFor(page, "Not saved: at most 4,000 characters fit");
  expect(await page.$eval("[aria-label='Who they are']", (card) => card.textContent)).toContain(long);
  await clickOn(page, "[aria-label='Who they are'] [aria-label=Edit]");
  await press(page, "Control+a");
  await page.keyboard.type("She keeps the light.");
  await press(page, "Control+Enter");
  await page.waitForFunction(`!document.querySelector("[role=alert]")`);
  // Once the shorter text is saved, the draft must be gone too, or it would come back at the next
  // start.
  expect(await page.evaluate(`Object.keys(localStorage).filter((key) => key.startsWith("plumora.draft."))`)).toEqual(
    [],
  );

  await page.focus("[aria-label=Role]");
  await page.keyboard.type("Keeper");
  await press(page, "Enter");
  expect(await page.evaluate("document.activeElement.ariaLabel")).toBe("Age");

  // The partner adds a rule of the game, which the user looks up and changes by keyboard.
  const rule = {
    type: "mechanic.upsert",
    name: "Thirst",
    description: "It grows.",
    numbers: [{ key: "rate", value: 2 }],
  };
  await page.evaluate(`plumora.project.edit("fox", ${JSON.stringify(rule)})`);
  await click(page, "Game document");
  await tabTo(page, "Mechanics 2");
  await press(page, "Enter");
  // Passes the first mechanic's value on the way to the second's. Going by name and in order is
  // what tells the two apart, and the check below reads the second.
  for (const name of ["Game document", "Value", "Key", "Value"]) await tabTo(page, name);
  await page.keyboard.type("5");
  await press(page, "Enter");
  const mechanics = () => page.evaluate(`plumora.projects.open("fox").then(({ design }) => design.mechanics[1])`);
  await expect.poll(mechanics).toMatchObject({ description: "It grows.", numbers: [{ key: "rate", value: 5 }] });
  await click(page, "Game document");
  await page.waitForSelector("[contenteditable] h1");
  await quit();
});
