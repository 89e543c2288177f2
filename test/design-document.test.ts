/*
 * Works in the game document through key presses, clicks and paste events, and compares what
 * stands on the page with what a writer would expect. Most tests make a game with given sections
 * through openDocument, put the caret into a line and then read the lines or parts back. Changes
 * by others go through the page's plumora interface instead of the keyboard, so they meet the
 * editor from outside while it is in use. The first test also reads the saved design file, once
 * its studio has ended.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { expect, test } from "vitest";
import { click, clickOn, openTab, press, settled, waitFor } from "./hands.ts";
import { comeHome, openNewGame, sharedStudio } from "./shared-studio.ts";
import { newUser, startStudio } from "./studio.ts";

/**
 * For the tests after the first, which closes its window and so starts a studio of its own. What
 * one test leaves behind, such as the window's size, is still there for the next.
 */
const studio = sharedStudio(startStudio);

/** A new game with a document, opened as a user opens it. */
async function openDocument(page: Page, sections: { title: string; body: string }[]): Promise<string> {
  // The heading shows that the document is drawn, so at least one section needs a title.
  const id = await openNewGame(page, { type: "concept.set", sections });
  await page.waitForSelector("[contenteditable] h1");
  return id;
}

/** Each line of the document as the user sees it. */
const lines = (page: Page) =>
  page.evaluate(`[...document.querySelectorAll("[contenteditable] > section > *")].map((line) => line.textContent)`);

/**
 * The event goes to the element with the focus, so the caret has to be placed first. A browser
 * inserts nothing by itself for an event made by a script: what appears is the editor's work.
 * JSON.stringify keeps quotes and line breaks whole inside the source text.
 */
const paste = (page: Page, text: string, type = "text/plain") =>
  page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.setData("${type}", ${JSON.stringify(text)});
    document.activeElement.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  }`);

test("a document is written in while others change it, and nothing is lost when the window closes on it", async () => {
  await using user = await newUser();
  const { page, ended } = await startStudio(user);
  const id = await openDocument(page, [
    { title: "Gameplay", body: "Run." },
    { title: "Audio", body: "Drums." },
  ]);
  // Void drops the answer of the edit, so nothing has to be carried from the page back to the
  // test.
  const others = async (title: string, body: string) => {
    const edit = { type: "section.upsert", title, body } as const;
    await page.evaluate(async (id, edit) => void (await plumora.project.edit(id, edit)), id, edit);
  };

  await clickOn(page, "[contenteditable] > section:last-child p");
  await press(page, "Control+End");
  // The sentence is left unfinished so that the change from others comes in the middle of it.
  // Typing then goes on both before and after that change shows.
  await page.keyboard.type("\n# Levels\nTen, ");
  await others("Gameplay", "Run and **jump**.");
  await page.keyboard.type("each harder.");
  await waitFor(page, "Run and jump.");
  await page.keyboard.type(" No two alike.");
  const written = ["Gameplay", "Run and jump.", "Audio", "Drums.", "Levels", "Ten, each harder. No two alike."];
  expect(await lines(page)).toEqual(written);

  // A text from elsewhere comes in as what its signs mean, and one step takes it back.
  await paste(page, "# Controls\n\n- run\n- **jump**");
  // A list is one child of its section, so its items "run" and "jump" are read as one line,
  // "runjump". The empty line comes after the list.
  expect(await lines(page)).toEqual([...written, "Controls", "runjump", ""]);
  await press(page, "Control+z");
  expect(await lines(page)).toEqual(written);

  // An input method has its word on the page for as long as it likes, whatever comes from others.
  const devtools = await page.createCDPSession();
  // The second call replaces the word of the first. Neither commits it; insertText does that
  // further down, after the change from others has come.
  await devtools.send("Input.imeSetComposition", { text: "とう", selectionStart: 2, selectionEnd: 2 });
  await devtools.send("Input.imeSetComposition", { text: "灯台", selectionStart: 2, selectionEnd: 2 });
  await others("Audio", "Bells.");
  await new Promise((over) => setTimeout(over, 1200)); // longer than the pause after which the document is saved
  await devtools.send("Input.insertText", { text: "灯台" });
  // The change may wait for the end of the composition, so it is looked for after the word is
  // committed.
  await waitFor(page, "Bells.");
  await page.keyboard.type("!");
  // With runBeforeUnload the page's own handlers get their turn, as when a user closes the window,
  // and the call doesn't wait for the closing. The "!" typed just before has had no pause in which
  // to be saved.
  await page.close({ runBeforeUnload: true });
  expect(await ended).toBe(0);

  // Read after the program has ended, when nothing writes to the file any more. Unlike the page,
  // the file keeps the signs, as in "**jump**".
  const { concept } = JSON.parse(await readFile(join(user.projects, id, ".plumora", "design.json"), "utf8"));
  expect(concept.map(({ title, body }: Record<string, string>) => `${title}: ${body}`)).toEqual([
    "Gameplay: Run and **jump**.",
    "Audio: Bells.",
    "Levels: Ten, each harder. No two alike.灯台!",
  ]);
});

test("a new game gets its name and then an outline, and the next words stand under its first heading", async () => {
  const { page } = studio;
  await comeHome(page);
  await press(page, "Control+n");
  // Keys go to whatever has the focus, so typing has to wait for the field.
  await page.waitForSelector('[aria-label="The game\'s title"]:focus');
  await page.keyboard.type("Moon Farm");
  await press(page, "Enter");
  await clickOn(page, "::-p-text(Start from a GDD outline)");
  await page.waitForSelector("[contenteditable]:focus");
  await page.keyboard.type("Plants sing.");
  // The third line is the next heading, which proves that the words stand directly between the
  // two.
  expect(((await lines(page)) as string[]).slice(0, 3)).toEqual(["The game", "Plants sing.", "Signature"]);

  // Leaving for another tab and coming back makes the document appear anew, and with it the
  // question of where the focus goes.
  for (const tab of ["Story", "Game document"]) await openTab(page, tab);
  await page.waitForSelector("[contenteditable] h1");
  // Or the next key would take the place of the game's name.
  expect(await page.evaluate(() => document.activeElement?.ariaLabel)).not.toBe("The game's title");
});

test("parts are cut and joined under the writer's hands as if there were only lines", async () => {
  const { page } = studio;
  await openDocument(page, [
    { title: "One", body: "a\n\nb" },
    { title: "Two", body: "c\n\n- l" },
  ]);
  // One text for each part, with tag and content of each line: "h1:Two p:c ul:l p:" is a heading,
  // a paragraph, a list and an empty paragraph.
  const parts = () =>
    page.evaluate(`[...document.querySelectorAll("[contenteditable] > section")].map((part) =>
      [...part.children].map((line) => line.tagName.toLowerCase() + ":" + line.textContent).join(" "))`);
  const start = await parts();
  const lineAt = (text: string) => clickOn(page, `::-p-xpath(//section/*[.="${text}"])`);

  // A part begins at its heading. Backspace at the start of "Two" makes that a paragraph, so its
  // lines join part One; a second Backspace joins it to "b" as "bTwo". The other way round,
  // Control+Alt+1 makes "b" a heading, and a third part begins there.
  const tries: [line: string, keys: string[], expected: string[]][] = [
    ["Two", ["Home", "Backspace"], ["h1:One p:a p:b p:Two p:c ul:l p:"]],
    ["Two", ["Home", "Backspace", "Backspace"], ["h1:One p:a p:bTwo p:c ul:l p:"]],
    ["b", ["End", "Delete"], ["h1:One p:a p:bTwo p:c ul:l p:"]],
    ["a", ["End", "Enter", "Enter", "x"], ["h1:One p:a p: p:x p:b", "h1:Two p:c ul:l p:"]],
    ["b", ["Control+Alt+1"], ["h1:One p:a", "h1:b", "h1:Two p:c ul:l p:"]],
    ["c", ["Control+a", "Delete", "x"], ["p:x"]],
  ];
  for (const [line, keys, expected] of tries) {
    await lineAt(line);
    for (const key of keys) await press(page, key);
    expect(await parts(), `${keys} at ${line}`).toEqual(expected);
    // There is one undo for each key, though keys such as Home change nothing. The undos left over
    // must not go back beyond the document as it was opened.
    for (const _ of keys) await press(page, "Control+z");
    expect(await parts()).toEqual(start);
  }

  // All lines of a text from elsewhere stay in the cell where they come.
  await lineAt("c");
  await paste(page, "|Key|Does|\n|-|-|\n|E|?|");
  await clickOn(page, "::-p-xpath(//td[.='E'])");
  await paste(page, "run\n\njump\n\n- high");
  // Paragraphs and a list item become plain text behind the "E" of one cell. The heading row isn't
  // counted, as its cells are th.
  expect(await page.$$eval("td", (cells) => cells.map((cell) => cell.textContent))).toEqual(["Erunjumphigh", "?"]);
});

test("lists and tables from Word come in as such", async () => {
  const { page } = studio;
  await openDocument(page, [{ title: "One", body: "a" }]);
  await clickOn(page, "::-p-xpath(//section/p[.='a'])");
  await press(page, "End");
  await press(page, "Enter");
  // Word writes list items as paragraphs: the style holds the level, and a span marked Ignore
  // holds the marker. The marker tells the kind of list and must not end up in the text.
  const item = (level: number, marker: string, text: string) =>
    `<p style='text-indent:-18pt;mso-list:l0 level${level} lfo1'><span><span style='mso-list:Ignore'>${marker}<span>&nbsp; </span></span></span>${text}</p>`;
  const cells = "<td><p>Sword</p><p>long</p></td><td><p>10</p></td><td><ul><li>b</li><li>c</li></ul></td>";
  const items = [item(1, "·", "Wolf"), item(2, "o", "Alpha"), item(1, "·", "Bear"), item(1, "1.", "Boss")];
  await paste(page, `<table><tr>${cells}</tr></table>${items.join("\n")}`, "text/html");
  const shown = await page.evaluate(`[...document.querySelectorAll("[contenteditable] :is(td, th, li)")].map((one) =>
    one.parentElement.localName + " " + one.innerText.replace(/\\s+/g, " ").trim())`);
  // "Wolf Alpha" is there because an item's text includes the list nested in it. The list inside
  // the third cell has become lines of that cell, or "ul b" would be among these.
  expect(shown).toEqual(["tr Sword long", "tr 10", "tr b c", "ul Wolf Alpha", "ul Alpha", "ul Bear", "ol Boss"]);

  // With Caps Lock the browser tells of a small letter: there is nothing to redo, and nothing is undone.
  await page.evaluate(`document.activeElement.dispatchEvent(
    new KeyboardEvent("keydown", { key: "z", code: "KeyZ", keyCode: 90, ctrlKey: true, shiftKey: true, bubbles: true, cancelable: true }))`);
  // Wolf, Alpha, Bear and Boss: an undo would have taken the paste back and these with it.
  expect(await page.$$("[contenteditable] li")).toHaveLength(4);
});

test("a double click on the toolbar draws one line", async () => {
  const { page } = studio;
  await openDocument(page, [{ title: "Gameplay", body: "Run." }]);
  await page.click("[contenteditable] p");
  // Both clicks reach the button, and the second must not add a line of its own.
  await page.click("[aria-label=Divider]", { count: 2, delay: 30 });
  expect(await page.$$eval("[contenteditable] hr", (lines) => lines.length)).toBe(1);
});

test("the line that the user is in stays in its place when others make the document a long one", async () => {
  const { page } = studio;
  // The window is shared between tests, and its size decides which parts are out of sight.
  await page.setViewport({ width: 1480, height: 920 });
  // Long enough with one more part that the browser leaves out what nobody sees. How high those are, is a guess.
  const body = `${"Run over hills. ".repeat(37)}\n\n`.repeat(3);
  const id = await openDocument(
    page,
    Array.from({ length: 30 }, (_, n) => ({ title: `Part ${n + 1}`, body })),
  );
  const line = "[contenteditable] > section:nth-child(20) p:nth-of-type(2)";
  // A smooth scroll would still be under way when the place is measured.
  await page.$eval(line, (line) => line.scrollIntoView({ block: "center", behavior: "instant" }));
  await settled(page);
  await clickOn(page, line);
  // Found through the caret and not through the selector above: with a new part in front, the
  // twentieth section is another one.
  const place = () => page.evaluate(() => getSelection()?.focusNode?.parentElement?.getBoundingClientRect().top ?? 0);
  const before = await place();
  const known = await page.$$eval("[contenteditable] h1", (all) => all.map((one) => one.dataset.section ?? ""));
  const more = { title: "More", body: `${"Run over hills. ".repeat(41)}\n\n`.repeat(20) };
  // The long part goes first and the others follow by their ids alone. Everything below it would
  // move down by its height if the scroll position weren't adjusted.
  const edit = { type: "concept.set", sections: [more, ...known.map((id) => ({ id }))], known } as const;
  await page.evaluate(async (id, edit) => void (await plumora.project.edit(id, edit)), id, edit);
  await page.waitForSelector("[contenteditable] > section[data-far]");
  await new Promise((over) => setTimeout(over, 300)); // the browser leaves parts out some frames later
  expect(Math.abs((await place()) - before)).toBeLessThan(3);
});

test("whoever looks into the mechanics comes back to where the document was", async () => {
  const { page } = studio;
  await page.setViewport({ width: 1480, height: 920 });
  // Long enough that the browser leaves out what nobody sees, and can only guess how high it is.
  const sections = Array.from({ length: 30 }, (_, n) => ({
    title: `Part ${n + 1}`,
    body: `${"Run. ".repeat(90)}\n\n`.repeat(6),
  }));
  await openDocument(page, sections);
  const place = () =>
    page.evaluate(() => {
      // The last heading above the 500 pixel mark names the part in view, and its rounded top
      // tells how far that part is scrolled. Both have to match for the place to be the same.
      const headings = [...document.querySelectorAll("[contenteditable] h1")];
      const heading = headings.findLast((heading) => heading.getBoundingClientRect().top < 500);
      return [heading?.textContent, Math.round(heading?.getBoundingClientRect().top ?? 0)];
    });
  await click(page, "Part 20");
  await expect.poll(async () => (await place())[0]).toBe("Part 20");
  await settled(page);
  const between = "[contenteditable] > section:nth-child(22) p"; // the middle of a part, which nothing leads to
  await page.$eval(between, (line) => line.scrollIntoView({ block: "center", behavior: "instant" }));
  await settled(page); // it is as high as it really is
  const before = await place();
  await page.focus("nav[aria-label=Contents] > button:last-child"); // "Mechanics", below the contents
  await press(page, "Enter");
  await waitFor(page, "The game's rules and systems");
  await press(page, "Enter"); // the way back has the focus
  await page.waitForSelector("[contenteditable] h1");
  // The heading can be there before the scroll position is restored, so the place is asked for
  // until it fits.
  await expect.poll(place).toEqual(before);
  expect(await page.evaluate("document.activeElement.textContent")).toContain("Mechanics");

  // Going through the tabs is no way back in this sense: the document then starts at its first
  // part.
  await click(page, "Style");
  await click(page, "Game document");
  await expect.poll(async () => (await place())[0]).toBe("Part 1");
});
