/*
 * Drives the design, library and home pages as a user would, then checks what the game holds and
 * what the account's server was asked for. The tests have one studio in common, so requests are
 * counted from a mark taken within the same test. Except for the cover's test, each opens a new
 * game through openGameAt and acts on its page; where a change may arrive after the input, the
 * check is repeated until it holds. The partner's edits reach the same game from outside the
 * page's controls, sometimes while the user is in the middle of typing or dragging.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { expect, test, vi } from "vitest";
import { sound } from "../src/main/sound/testing/sounds.ts";
import { encodePcmWav } from "../src/main/sound/wav.ts";
import { figureOnKey, problem } from "./generation-server.ts";
import { click, clickOn, press, settled, tabTo, waitFor } from "./hands.ts";
import { comeHome, openNewGame, sharedStudioWithAccount } from "./shared-studio.ts";

const studio = sharedStudioWithAccount();

/** A new game on screen at one of its pages. */
async function openGameAt(tab: string, name: string) {
  const { page } = studio;
  const id = await openNewGame(page);
  await click(page, tab);
  await click(page, name);
  return {
    page,
    // Opens the project anew at each call, so a result is the state at that moment and doesn't
    // follow later changes. Call it again inside a wait, or the wait looks at the same old answer.
    design: async () => (await page.evaluate((id) => plumora.projects.open(id), id)).design,
    /** As the AI partner changes the game meanwhile. */
    partner: (edit: unknown) => page.evaluate(`plumora.project.edit("${id}", ${JSON.stringify(edit)})`),
  };
}

/** Opens a card's text for writing. */
async function write(page: Page, card: string, text: string): Promise<void> {
  // The text goes to whatever the click gave the focus to, and the field is left open afterwards.
  // Tests rely on that: they go on typing, or click elsewhere with the words just written.
  await clickOn(page, `section[aria-label="${card}"] [aria-label=Edit]`, { offset: { x: 10, y: 10 } });
  await page.keyboard.type(text);
}

/** Pastes pictures of a size, as from another program. */
function paste(page: Page, count: number): Promise<unknown> {
  // All the pictures come in one paste event, sent to the focused element or, without one, to the
  // body. Whoever wants the page itself to get them has to take the focus out of a field first.
  return page.evaluate(`(async () => {
    const clipboardData = new DataTransfer();
    const canvas = new OffscreenCanvas(64, 48);
    canvas.getContext("2d").fillRect(0, 0, 40, 40);
    for (let n = 0; n < ${count}; n++) {
      clipboardData.items.add(new File([await canvas.convertToBlob()], "image.png", { type: "image/png" }));
    }
    (document.activeElement ?? document.body).dispatchEvent(
      new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  })()`);
}

test("a world is written from nothing, drawn, pinned and sent to the game, while the partner writes along", async () => {
  const { page, design, partner } = await openGameAt("Design", "Story");
  await click(page, "New character");
  await page.waitForFunction(`document.activeElement.value === "New character"`);
  await page.keyboard.type("Mira");
  await press(page, "Enter");

  // The click right after the typing pays for the new words.
  const before = studio.server.received.length;
  await write(page, "Appearance", "a brass lantern");
  await click(page, "Generate concept");
  await waitFor(page, "Draw again");
  // A list has to match in length too, so this also says that exactly one picture was asked for.
  expect(studio.server.received.slice(before).filter(({ route }) => route === "POST /images")).toMatchObject([
    { body: { prompt: expect.stringContaining("a brass lantern") } },
  ]);

  // Two pictures of the user's own: the second is there before the first one is added.
  await page.evaluate(`(async () => {
    const canvas = new OffscreenCanvas(64, 48);
    canvas.getContext("2d").fillRect(0, 0, 40, 40);
    const picture = await canvas.convertToBlob();
    for (const name of ["front.png", "back.png"]) {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File([picture], name, { type: "image/png" }));
      document.querySelector("section[aria-label='Concept art'] img").dispatchEvent(
        new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
    }
  })()`);
  await vi.waitFor(async () => expect((await design()).characters[0]?.concepts).toHaveLength(2));

  await write(page, "Who they are", "She stays");
  // The partner sends the whole character back, with the bio as it was stored halfway through the
  // sentence. The words typed after that must still win in the bio, while the partner's looks
  // stay.
  const [mira] = (await design()).characters;
  await partner({ type: "character.upsert", character: { ...mira, looks: "a silver lantern" } });
  await page.keyboard.type(" when everyone leaves.");
  await click(page, "Send to Library");
  await waitFor(page, "Mira is in the Library");
  const { characters, board } = await design();
  expect(characters).toMatchObject([{ bio: "She stays when everyone leaves.", looks: "a silver lantern" }]);
  // The key still comes from the name the character was made with, though it has been called Mira
  // since: renaming doesn't change it.
  expect(board).toMatchObject([{ name: "Mira", from: { kind: "character", key: "new_character" } }]);

  await page.hover('nav section[aria-label="Maps"] button');
  await click(page, "New map");
  await page.waitForFunction(`document.activeElement.value === "New map"`);
  await write(page, "Map style", "inked on parchment");
  await click(page, "Draw a map");
  await click(page, "Pin an element");
  await page.keyboard.type("mira");
  await press(page, "Enter");
  await click(page, "Put it in the middle");
  const pin = await page.waitForSelector("[title^='Mira: drag']");
  // Undefined as long as there is no map or pin, which fails the check and makes a wait try again.
  const pinAt = async () => (await design()).lore[0]?.pins[0];
  await press(page, "ArrowRight"); // without looking for it first
  // One arrow press is a hundredth of the map: 0.5 becomes 0.51. The check allows less than 0.005
  // either way, so a pin still at 0.5 doesn't pass.
  await vi.waitFor(async () => expect((await pinAt())?.x).toBeCloseTo(0.51));
  // What is selected, as all is by Ctrl+A beside a conversation, isn't dragged in the pin's place.
  await page.evaluate(
    `document.querySelector("header").insertAdjacentHTML("beforeend", "<p class=selectable>Hello</p>")`,
  );
  await press(page, "Control+a");
  const { x = 0, y = 0 } = (await (await pin?.$("span"))?.clickablePoint()) ?? {};
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 60, y + 1, { steps: 3 });
  await page.mouse.up();
  // More than the arrow's 0.51 by a clear margin, so only the drag can have brought it here.
  await vi.waitFor(async () => expect((await pinAt())?.x).toBeGreaterThan(0.55));
  // One digit allows 0.05 either way, room for the single pixel that the pointer went down.
  expect((await pinAt())?.y).toBeCloseTo(0.5, 1); // it went with the pointer, not under it
  // A hand that isn't steady opens it all the same.
  await page.mouse.down();
  // The pointer is still at x + 60, y + 1 from the drag, so this moves it one pixel each way
  // between press and release: a click, not another drag.
  await page.mouse.move(x + 61, y + 2);
  await page.mouse.up();
  await waitFor(page, "Pinned on this map");

  for (const key of ["harbour", "lighthouse"]) {
    await partner({ type: "lore.upsert", entry: { key, name: key, kind: "location" } });
  }
  await waitFor(page, "lighthouse");
  await page.focus("[placeholder='Find in your world']");
  // Has to find "New map" by its beginning, whatever the accent.
  await page.keyboard.type("Néw m");
  await press(page, "Enter");
  await page.waitForSelector("section[aria-label=Map]");
  await click(page, "Pin an element");
  await page.waitForSelector("[placeholder='Find an element']:focus");
  // Puts the whole word in at once, without a key press for each letter, which leaves the list the
  // least time.
  await page.keyboard.sendCharacter("lighthouse"); // Enter comes before the list has followed
  await press(page, "Enter");
  await waitFor(page, "Click where lighthouse is");
});

test("pictures are pasted on the moodboard, moved, noted and taken off; what lies over it keeps its keys to itself", async () => {
  const { page, design, partner } = await openGameAt("Design", "Style");
  const pins = async () => (await design()).style.moodboard;
  await waitFor(page, "Drop pictures you like here");
  // With no field in focus, the paste goes to the body and so to the board.
  await page.evaluate("document.activeElement.blur()");
  await paste(page, 2);
  await waitFor(page, "2 pictures selected");

  const [under, over] = await pins();
  const { x, y, width, height } = (await (await page.$("[data-pin]:nth-of-type(2)"))?.boundingBox()) ?? {
    ...{ x: 0, y: 0, width: 0, height: 0 },
  };
  // The second picture, at its middle. The button goes down at this same point below, so the drag
  // begins on the picture that is now selected alone.
  await page.mouse.click(x + width / 2, y + height / 2); // of two that are selected, the one
  await waitFor(page, "a picture selected");
  await page.mouse.down();
  await page.mouse.move(x + width / 2 + 100, y + height / 2, { steps: 4 });
  // Comes while the mouse button is down, and carries the place from before the drag. The note
  // must be kept, and the old place must not undo the move.
  await partner({ type: "mood.pin", pins: [{ ...over, note: "the partner's" }] });
  await page.mouse.up();
  for (const key of ["ArrowLeft", "ArrowLeft", "ArrowLeft"]) await press(page, key);
  // 100 to the right by the mouse, then three arrow presses of 1 to the left: 100 - 3 = 97.
  const there = { ...over, x: (over?.x ?? 0) + 97 };
  await vi.waitFor(async () => expect(await pins()).toEqual([under, { ...there, note: "the partner's" }]));

  await press(page, "Enter");
  await press(page, "Control+a");
  await page.keyboard.type("not this");
  await press(page, "Escape");
  await press(page, "Enter");
  await press(page, "Control+a");
  await page.keyboard.type("the light");
  // Checked with the field still open, before the Enter below: the note is stored while it is
  // written.
  await vi.waitFor(async () => expect(await pins()).toEqual([under, { ...there, note: "the light" }])); // nothing is left to lose
  await press(page, "Enter");

  await press(page, "Space");
  await page.waitForSelector("[role=dialog]");
  await press(page, "Delete");
  await paste(page, 1);
  await press(page, "Escape");
  await page.waitForSelector("[role=dialog]", { hidden: true });
  // One picture would mean that Delete went through the dialog to the board, three that the paste
  // did.
  expect(await pins()).toHaveLength(2);
  await press(page, "Delete");
  await waitFor(page, "Took a picture off the board");
  expect(await pins()).toEqual([under]);
});

test("pictures of the user's library come onto the moodboard without a mouse, and one that is taken off comes back", async () => {
  // The library is written straight into the user's folder, before the page that shows it is
  // opened: an index of games, and for each game a folder with its pictures and their labels.
  const library = join(studio.user.userData, "library");
  await mkdir(join(library, "harbor"), { recursive: true });
  await writeFile(join(library, "index.json"), '{ "games": [{ "id": "harbor", "title": "Harbor" }] }');
  await writeFile(join(library, "harbor", "labels.json"), '{ "categories": { "ui": ["menu.png", "map.png"] } }');
  for (const name of ["menu.png", "map.png"]) await writeFile(join(library, "harbor", name), await figureOnKey(40, 90));
  const { page, design } = await openGameAt("Design", "Style");
  const pins = async () => (await design()).style.moodboard;
  await click(page, "From library");
  await waitFor(page, "menu");
  for (const name of ["map", "menu"]) {
    // The button's name is the game's title and the picture's run together, as in "Harbormap".
    await tabTo(page, `Harbor${name}`);
    await press(page, "Enter");
  }
  await tabTo(page, "Use 2");
  await press(page, "Enter");
  await waitFor(page, "2 pictures selected");

  const [first, second] = await pins();
  // Both pictures are selected at first. From here on the keys act on the second alone, as the
  // last check shows: the first one stays where it was.
  await press(page, "PageDown");
  await press(page, "Shift+ArrowRight");
  await press(page, "Delete");
  await waitFor(page, "Took a picture off the board");
  await press(page, "Control+z");
  await vi.waitFor(async () => expect(await pins()).toHaveLength(2));
  // Undo takes back the removal only. The step of 20 made before it remains, and the picture
  // returns to its old position in the list.
  expect(await pins()).toEqual([first, { ...second, x: (second?.x ?? 0) + 20 }]);
});

test("sounds are described, made, heard and tuned; a failure says why, and costs no recording", async () => {
  const { page, design } = await openGameAt("Library", "Sounds");
  await click(page, "Effect");
  await page.waitForSelector("textarea:focus");
  await page.keyboard.type("a heavy door slams");
  // Holds for one request: the first click is refused, and the same button pressed again gets its
  // sound.
  studio.server.next("POST /sounds", problem(400, { message: "That can't be made." }));
  await click(page, "Make it");
  await page.waitForSelector("section[aria-label=Sound] [role=alert]");
  await click(page, "Make it");
  await waitFor(page, "Make another take");
  await click(page, "Play Effect");

  await click(page, "Add all 12");
  await click(page, "Jump");
  const recording = join(studio.user.userData, "jump.wav");
  await writeFile(recording, encodePcmWav(sound(0.2, (t) => Math.sin(3000 * t))));
  // The wait has to begin before the click, or the chooser could open unnoticed.
  const [chooser] = await Promise.all([page.waitForFileChooser(), click(page, "Upload a file")]);
  await chooser.accept([recording]);
  await waitFor(page, "using the wav file");
  const asked = studio.server.count("POST /sounds");
  // The 12 added and the first effect make 13. That effect has its recording and Jump has the
  // uploaded file, so 11 are left to make.
  await click(page, "Make 11");
  const silent = async () => (await design()).sounds.filter(({ source }) => source === "none");
  await vi.waitFor(async () => expect([(await design()).sounds.length, await silent()]).toEqual([13, []]), 15_000);
  expect(studio.server.count("POST /sounds")).toBe(asked + 11);
  await click(page, "Effect");
  await click(page, "Remove sound");
  await waitFor(page, "Remove the sound");
  await press(page, "Control+z");
  await press(page, "Escape");
  const words = await page.$eval("section[aria-label=Sound] textarea", (field) => (field as HTMLTextAreaElement).value);
  expect(words).toBe("a heavy door slams"); // a question is no field: its keys take nothing from those under it
  await page.focus("[aria-label=Volume]");
  await press(page, "ArrowLeft");
  await vi.waitFor(async () => expect((await design()).sounds[0]?.volume).toBe(-0.5));
});

test("a world of hundreds that aren't in the game yet is crossed in a few steps, also in a narrow window", async () => {
  const { page, partner } = await openGameAt("Design", "Story");
  const entries = Array.from({ length: 200 }, (_, n) => ({ key: `beast_${n}`, name: `Beast ${n}`, kind: "creature" }));
  // One edit with all 200 in it, instead of 200 calls.
  await partner({ type: "batch", edits: entries.map((entry) => ({ type: "lore.upsert", entry })) });
  await click(page, "Creatures");
  await page.focus('[aria-label="The game and its story"] li button');
  await press(page, "ArrowRight");
  await press(page, "Enter"); // the first one is for the story only
  // The focus goes on to the same button of the next entry, so that a long list can be answered
  // key by key.
  await page.waitForFunction('document.activeElement.ariaLabel === "Story only: Beast 1"');
  await press(page, "Tab");
  expect(await page.evaluate("document.activeElement.innerText")).toMatch(/^Beast 0\s+Creature/); // its card

  // The list beside it is one stop of the Tab key.
  const ways: [key: string, name: string][] = [
    ["Tab", "Creatures 200"],
    ["Tab", "Modules"],
    ["Shift+Tab", "Creatures 200"],
    ["ArrowDown", "Beast 0 Creature"],
    ["ArrowUp", "Creatures 200"],
    ["ArrowUp", "Characters"],
    ["ArrowRight", "New character"],
  ];
  // The label if the element has one, otherwise its visible text with line breaks and runs of
  // spaces made into single spaces: a heading and its count read "Creatures 200".
  const focus = () =>
    page.evaluate(`(({ ariaLabel, innerText }) => ariaLabel ?? innerText.replace(/\\s+/g, " ").trim())
    (document.activeElement)`);
  await page.focus('[placeholder="Find in your world"]');
  // Each step starts where the one before it ended, so the order of the list matters. Tab goes
  // from the heading past all its entries to "Modules", while the arrows go in among them.
  for (const [key, name] of ways) {
    await press(page, key);
    expect(await focus(), key).toBe(name);
  }
  await page.focus('[aria-label="Locations"] button');
  await settled(page);
  await press(page, "ArrowUp"); // to the last, though the first is where one was before
  expect(await focus()).toBe("Beast 199 Creature");
  expect(await page.$eval("main h1", ({ textContent }) => textContent)).toBe("Creatures"); // no arrow has opened anything

  await page.setViewport({ width: 740, height: 680 });
  await page.waitForFunction(
    '[...document.querySelectorAll("[role=tab]")].every((tab) => tab.getBoundingClientRect().right <= innerWidth)',
  );
});

test("a game gets its cover on the home screen, and can have the one before back", async () => {
  const { page, server } = studio;
  const before = server.received.length;
  const id = await page.evaluate(async () => {
    const { id } = await plumora.projects.create();
    await plumora.projects.close();
    return id;
  });
  await comeHome(page);
  // Looks at the first game listed; that its cover contains the id shows it is the one made here.
  const cover = async () => {
    const [listed] = (await page.evaluate("plumora.projects.list()")) as { cover?: string }[];
    return listed?.cover;
  };
  const draw = async (button: string, idea: string) => {
    await clickOn(page, `::-p-text(${button})`);
    await page.waitForSelector("textarea");
    await page.keyboard.type(idea);
    await press(page, "Control+Enter");
    // The second time, a "New cover" button is there from the start. Without first seeing the
    // drawing begin, the next wait would be over at once.
    await waitFor(page, "Drawing cover…");
    await waitFor(page, "New cover");
  };
  await draw("Make cover", "A storm");
  const first = await cover();
  expect(first).toContain(id);
  await draw("New cover", "A calm sea");
  expect(await cover()).not.toBe(first);
  await clickOn(page, '[aria-label="More"]');
  await page.screenshot({ path: "test/.artifacts/home-menu.png" }); // to look at
  await clickOn(page, "::-p-text(Put back the earlier cover)");
  await vi.waitFor(async () => expect(await cover()).toBe(first));
  const asked = server.received
    .slice(before)
    .flatMap(({ route, body }) => (route === "POST /images" ? [body.prompt] : []));
  // Two requests in all: putting the earlier cover back draws nothing.
  expect(asked).toEqual([expect.stringContaining("A storm"), expect.stringContaining("A calm sea")]);
});

test("who signs out while the Sounds page is open sees its prices change", async () => {
  const { page } = await openGameAt("Library", "Sounds");
  await click(page, "Effect");
  const price = () => page.$eval("button::-p-text(Make it)", (button) => button.textContent);
  await expect.poll(price).toContain("credit");
  // The void keeps the promise from being returned, so the test doesn't wait for the signing out
  // to end.
  await page.evaluate(() => void plumora.account.signOut());
  await expect.poll(price).toContain("¢");
});
