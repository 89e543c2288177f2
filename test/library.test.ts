/*
 * Drives the library and its object pages in a browser by keys, mouse, touch and script, and
 * checks the outcome on screen and in the stored project. The tests share one studio, so each
 * starts from a game of its own: openLibrary makes it and returns a function that reads its state
 * anew, while the read-only test adds a prepared game. Edits passed to plumora.project.edit bypass
 * the page's fields and stand for changes that come from elsewhere, such as the design partner.
 * Saving and drawing end later than the press that began them, so expectations poll, with DRAWN as
 * the patience for pictures and clips.
 */
import { rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ElementHandle } from "puppeteer-core";
import sharp from "sharp";
import { expect, test, vi } from "vitest";
import { dataPath } from "../src/main/games/game-folder.ts";
import type { NewNode } from "../src/shared/edits/nodes.ts";
import type { ProjectState } from "../src/shared/games.ts";
import { click, clickOn, press, settled, tabTo, waitFor } from "./hands.ts";
import { addGame, openGame, openNewGame, sharedStudioWithAccount } from "./shared-studio.ts";

/** A clip is filmed, cut and drawn: that takes minutes on a computer with other things to do. */
const DRAWN = { timeout: 180_000, interval: 200 };

const studio = sharedStudioWithAccount();

/** A new game on screen, with some objects in its library; gives what asks how it is. */
async function openLibrary(...objects: NewNode[]): Promise<() => Promise<ProjectState>> {
  const { page } = studio;
  const id = await openNewGame(
    page,
    { type: "style.set", preset: "painted", camera: "side" },
    ...objects.map((node) => ({ type: "node.add", node }) as const),
  );
  await press(page, "Control+2");
  // Opens the project again on each call, so a caller that polls sees later changes. The id goes
  // in as an argument because the inner function runs in the page, where this closure's variables
  // don't exist.
  return () => page.evaluate((id) => plumora.projects.open(id), id);
}

// The stages build on each other: the clip is asked for once the redrawn picture is there, and the
// numbers once the sheet is. A stage that starts too early would find its button missing or
// another one in its place.
test("a hero is made by keyboard alone: named, described, drawn, animated, tuned and sized", async () => {
  const { page } = studio;
  const state = await openLibrary();
  // Undefined until the first object is stored, hence the optional chaining wherever it is used.
  const hero = async () => (await state()).design.board[0];

  await tabTo(page, "New");
  await press(page, "Enter");
  await press(page, "Enter"); // the player
  await page.keyboard.type("Mira"); // without waiting for her page
  await press(page, "Enter");
  await waitFor(page, "Concept sheet");
  await vi.waitFor(async () => expect((await hero())?.name).toBe("Mira"));

  // Four is the number of tab stops from where naming her left the focus to her description. A
  // control added between the two would send the words elsewhere.
  for (let n = 0; n < 4; n++) await press(page, "Tab");
  await page.keyboard.type("A keeper in a long coat");
  // Pressed right after the last key: the words are saved first.
  await page.evaluate(() => {
    // The label is matched up to the dot, whatever price follows it. Focusing by script takes one
    // step, where tabbing there would give the words time to be saved before the press.
    const isDraw = ({ textContent }: Element) => textContent?.startsWith("Draw concept·");
    [...document.querySelectorAll<HTMLElement>("[data-section=concept] button")].find(isDraw)?.focus();
  });
  await press(page, "Enter");
  await vi.waitFor(async () => expect((await hero())?.image?.sprite).toBeDefined(), DRAWN);
  expect((await hero())?.image?.prompt).toContain("A keeper in a long coat");

  // The words that a press saves put the picture out of date, and what says so doesn't push the button from under it.
  const first = (await hero())?.image?.id;
  // The caret has to land behind the words that are there already, since the prompt is expected to
  // contain "coat Red".
  await clickOn(page, "[data-section=brief] textarea");
  await page.keyboard.type(" Red");
  const redraw = await page.evaluateHandle(() =>
    [...document.querySelectorAll("[data-section=concept] button")].find((one) =>
      one.textContent?.startsWith("Redraw"),
    ),
  );
  // The mouse button stays down for 150 ms, time enough for the save to change the page between
  // press and release. A browser counts a click on the button only if both land on it, so a button
  // that moved or was replaced would miss it.
  await (redraw as ElementHandle<Element>).click({ delay: 150 });
  // Redrawing moves the former picture to the front of versions. Its id turning up there shows
  // that the new one has taken over, so the prompt read next is the new picture's.
  await vi.waitFor(async () => expect((await hero())?.versions[0]?.id).toBe(first), DRAWN);
  expect((await hero())?.image?.prompt).toContain("coat Red");

  await tabTo(page, "idle · needed");
  await press(page, "Enter");
  await waitFor(page, "Animate 1");
  // The focus has to be inside the new animation's article, or someone at the keyboard would have
  // to look for it.
  expect(await page.evaluate(() => document.activeElement?.closest("article")?.ariaLabel)).toBe("idle");
  await tabTo(page, "Animate 1· ~15 credits");
  await press(page, "Enter");
  // The mannequin is out of sight meanwhile: without a graphics card it takes much of what the clip needs.
  await page.$eval("[data-section=brief]", (brief) => brief.scrollIntoView());
  await vi.waitFor(async () => expect((await hero())?.animations[0]?.sheet).toBeDefined(), DRAWN);
  await tabTo(page, "Add numbers· free");
  await press(page, "Enter");
  await page.waitForSelector("[aria-label=Value]");
  await page.focus("[aria-label=Value]");
  await press(page, "Control+a");
  // A decimal comma is refused with a hint, read neither as 1.5 nor as 15. The field is then
  // focused and selected again, so that 12 replaces the refused text instead of being added to it.
  await page.keyboard.type("1,5");
  await press(page, "Enter");
  await waitFor(page, "write it like 1.5 or 1000");
  await page.focus("[aria-label=Value]");
  await press(page, "Control+a");
  await page.keyboard.type("12");
  await press(page, "Enter");
  // One reading of the state serves both expectations: the number is stored under its key, and
  // adding it left idle as the sole animation.
  await vi.waitFor(async () => {
    const { design } = await state();
    expect(design.mechanics[0]?.numbers[0]).toMatchObject({ key: "max_hp", value: 12 });
    expect(design.board[0]?.animations.map(({ name }) => name)).toEqual(["idle"]);
  });
  await tabTo(page, "Body height");
  await page.keyboard.type("3");
  await press(page, "Enter");
  // The height is kept in the style's scale for the player, not on the hero's own entry, so this
  // looks outside the board.
  await vi.waitFor(async () => expect((await state()).design.style.scale.player.h).toBe(3));
});

// A finished row keeps its place until one presses elsewhere. Pressing the first place draws
// Sword, and the second place still holds Chest, where a list that closed up at once would have
// put Plank. The press at (5, 300) then lets the finished rows go, six buttons become four, and
// the same two places now draw Plank and Rope.
test("in the list of what is to do, two presses in a row pay for the two things that were pressed", async () => {
  const { page } = studio;
  const names = ["Sword", "Chest", "Plank", "Rope", "Lamp", "Bell"];
  const state = await openLibrary(...names.map((name) => ({ name, kind: "prop" }) as const));
  const areMade = (count: number) =>
    vi.waitFor(async () => {
      // Names are compared in board order, not just counted: after two presses it must be Sword
      // and Chest. Drawing the wrong object would give the right number and still fail.
      const made = (await state()).design.board.filter(({ image }) => image);
      expect(made.map(({ name }) => name)).toEqual(names.slice(0, count));
    }, DRAWN);
  await click(page, "6 to do");
  await click(page, "Not drawn");
  await waitFor(page, "Draw 6");
  await settled(page);
  const draws = "[data-need=notDrawn] [data-item] button[data-variant=secondary]";
  // A DOMRect doesn't come out of the page with its numbers, so toJSON turns it into a plain
  // object first.
  const places = await page.$$eval(draws, (all) => all.map((button) => button.getBoundingClientRect().toJSON()));
  // Points 20 px right and 10 px down from a button's corner, measured once. They are reused after
  // rows have gone, which works because the remaining rows move up into the same places.
  const [first, second] = places.map(({ x, y }) => [x + 20, y + 10] as const) as [[number, number], [number, number]];

  // The list is drawn anew under a mouse that rests there.
  await page.mouse.move(...first);
  await page.focus('[aria-label^="Search objects"]');
  await page.keyboard.type("prop");
  await settled(page);
  let made = 0;
  // First the mouse, then a finger; bind keeps each method attached to its device when it is
  // called through pressAt. The count runs to 2 with the mouse and to 4 with the finger, which
  // leaves Lamp and Bell.
  for (const pressAt of [page.mouse.click.bind(page.mouse), page.touchscreen.tap.bind(page.touchscreen)]) {
    await pressAt(...first);
    await areMade(++made);
    await pressAt(...second);
    await areMade(++made);
    await pressAt(5, 300);
    await page.waitForFunction(`document.querySelectorAll("${draws}").length === ${names.length - made}`);
  }

  // The focus that a screen reader brings there stays, wherever the mouse goes. What a click has left there doesn't.
  const focused = () => page.evaluate(`document.activeElement.closest("[data-item]")?.innerText`);
  await page.focus("[title='Open Lamp']");
  await page.mouse.move(600, 5);
  await settled(page);
  expect(await focused()).toContain("Lamp");
  // Escape closes the dialog and hands the focus back to the button that opened it. That focus
  // came from a click, so moving the mouse away must drop it, and the document then reports its
  // body as the active element.
  await click(page, "Draw 2");
  await page.waitForSelector("[role=dialog]");
  await settled(page);
  await press(page, "Escape");
  await page.waitForFunction(`document.activeElement.innerText.startsWith("Draw 2")`);
  await page.mouse.move(5, 300);
  await page.waitForFunction("document.activeElement === document.body");

  // By keyboard one stays at what was pressed, where a second press pays for nothing.
  await page.focus('[aria-label^="Search objects"]');
  await tabTo(page, "Open Lamp");
  await press(page, "Tab");
  await press(page, "Enter");
  await areMade(5);
  await waitFor(page, "Done");
  // Done stands where the draw button was and still has the focus, so this Enter lands on it. The
  // empty generating list shows that it started no further drawing.
  await press(page, "Enter");
  expect(await focused()).toContain("Lamp\nDone");
  await expect.poll(async () => (await state()).generating).toEqual([]);
  await tabTo(page, "Open Bell");
  await press(page, "Tab");
  await press(page, "Enter");
  await areMade(6);
  await waitFor(page, "NOT DRAWN · 0");
  expect(await focused()).toContain("Bell");

  const bell = (await state()).design.board.find(({ name }) => name === "Bell")?.id;
  // Bell is removed behind the page's back while its row has the focus. The row has to say so, not
  // vanish from under whoever stands on it.
  await page.evaluate(`plumora.project.edit("${(await state()).id}", { type: "node.remove", id: "${bell}" })`);
  await waitFor(page, "Removed");
});

test("cards stay where they are when they are selected, and only Escape on the page lets them go", async () => {
  const { page } = studio;
  await openLibrary(...["Wolf", "Hare", "Owl"].map((name) => ({ name, kind: "creature" }) as const));
  await page.setViewport({ width: 1100, height: 680 });
  // Matches the start of the label, as more text may follow the name.
  const place = async (name: string) => (await page.waitForSelector(`[aria-label^="${name}"]`))?.boundingBox();
  const selected = () => page.$$eval("[data-card] [aria-pressed=true]", (cards) => cards.length);
  // Measured before anything is selected, so that a selection bar pushing the cards about would
  // show up as a difference in the comparison below.
  const before = [await place("Wolf"), await place("Owl")];
  await page.keyboard.down("Control");
  await clickOn(page, '[aria-label^="Wolf"]');
  await page.keyboard.up("Control");
  await page.keyboard.down("Shift");
  // Control picks Wolf alone; Shift then extends from there to Owl and takes in Hare between them,
  // which makes the three.
  await clickOn(page, '[aria-label^="Owl"]');
  await page.keyboard.up("Shift");
  await waitFor(page, "3 selected");
  expect([await place("Wolf"), await place("Owl")]).toEqual(before);

  await clickOn(page, '[aria-label="The game\'s title"]');
  // Escape in the title field and Escape in the open New menu are both used up where they are
  // pressed, so the three stay selected. The third one meets neither and clears the selection.
  await press(page, "Escape");
  await tabTo(page, "New");
  await press(page, "Enter");
  await press(page, "Escape");
  expect(await selected()).toBe(3);
  await press(page, "Escape");
  expect(await selected()).toBe(0);

  // By keyboard one goes on from the next card, wherever one was deleted.
  const focused = (name: string) =>
    page.waitForFunction(`document.activeElement.ariaLabel?.startsWith("${name}")`, { polling: 20 });
  await page.focus('[aria-label^="Wolf"]');
  await press(page, "Enter");
  await (await page.waitForSelector("[aria-label=More]"))?.focus();
  // Enter opens the menu, ArrowUp goes from its first entry round to the last, which is the one
  // that deletes, and Enter chooses it. Waiting after each key lets the menu take the focus before
  // the next key comes.
  for (const key of ["Enter", "ArrowUp", "Enter"]) {
    await press(page, key);
    await settled(page);
  }
  await waitFor(page, "Delete Wolf?");
  await press(page, "Enter");
  // Hare came after Wolf and takes the focus. Once Owl is deleted too, no card follows it, so the
  // focus goes back to Hare, the one that is left.
  await focused("Hare");
  await press(page, "Shift+ArrowRight");
  await (await page.waitForSelector("[role=toolbar] ::-p-text(Delete)"))?.focus();
  await press(page, "Enter");
  await waitFor(page, "Delete Owl?");
  await settled(page);
  await press(page, "Enter");
  await focused("Hare");
});

test("the user's own picture takes the place of the former one, a file that is none is named, and so is a lost one", async () => {
  const { page } = studio;
  const state = await openLibrary({ name: "Lamp", kind: "prop" });
  await clickOn(page, '[aria-label^="Lamp"]');
  const upload = async (name: string, content: Buffer) => {
    const file = join(studio.user.projects, name);
    await writeFile(file, content);
    const button = "[data-section=concept] header button:enabled";
    // Waiting for the chooser has to begin before the click that opens it, or the event could pass
    // unheard. Hence both run together and the click isn't awaited first.
    const [chooser] = await Promise.all([page.waitForFileChooser(), clickOn(page, button)]);
    await chooser.accept([file]);
  };
  // The name ends like a picture's but the content is plain text, so the refusal has to come from
  // reading the file.
  await upload("phone.jpg", Buffer.from("no picture"));
  await waitFor(page, "phone.jpg can't be read as a picture: use PNG, JPEG or WebP.");
  const colour = { r: 200, g: 90, b: 30 };
  // A coloured block of 40 by 70 in the middle of a white ground of 90 by 120, which leaves 25 px
  // of white on all four sides.
  const picture = sharp({ create: { width: 90, height: 120, channels: 3, background: "#fff" } }).composite([
    { input: { create: { width: 40, height: 70, channels: 3, background: colour } } },
  ]);
  await upload("lamp.png", await picture.png().toBuffer());
  await vi.waitFor(async () => expect((await state()).design.board[0]?.image?.source).toBe("uploaded"));
  await page.waitForSelector("[data-section=concept] [title='Look at it closely']");

  // Where a held thing is gripped: ten steps are ten, however fast the keys come.
  const lamp = async () => (await state()).design.board[0];
  const held = { type: "node.update", id: (await lamp())?.id, patch: { held: "hold" } };
  await page.evaluate(`plumora.project.edit("${(await state()).id}", ${JSON.stringify(held)})`);
  // The third fold is picked by its place, so a fold added before it would shift the index.
  await page.$$eval("[data-section=details] [aria-expanded]", (folds) => (folds[2] as HTMLElement).click());
  await page.waitForSelector("[data-handle=grip]");
  await page.focus("[data-handle=grip]");
  await press(page, "ArrowUp");
  await vi.waitFor(async () => expect((await lamp())?.grip).toBeDefined());
  // The first key gives the lamp a grip, and its height is the start for the count. Ten more keys
  // must end 10 lower; if each key went on from the last saved value, quick ones would overwrite
  // each other and fewer steps would remain.
  const from = (await lamp())?.grip?.y ?? 0;
  for (let n = 0; n < 10; n++) await press(page, "ArrowUp");
  await vi.waitFor(async () => expect((await lamp())?.grip?.y).toBeCloseTo(from - 10));

  const { id } = await state();
  await rm(join(dataPath(join(studio.user.projects, id)), "images"), { recursive: true });
  // With the folder gone, the reload makes the page ask for the picture again instead of showing
  // the one it had. The double click then opens the game from home.
  await page.reload();
  await clickOn(page, `[data-game="${id}"]`, { count: 2 });
  await waitFor(page, "This picture's file is gone. Re-cut its art from the menu above, or redraw it below.");
});

test("what was undone comes back from the history, also over what was changed since", async () => {
  const { page } = studio;
  const state = await openLibrary({ name: "Lamp", kind: "prop" }, { name: "Owl", kind: "creature" });
  const { id, design } = await state();
  const lamp = async () => (await state()).design.board[0];
  const change = async (patch: object) => {
    const edit = JSON.stringify({ type: "node.update", id: design.board[0]?.id, patch });
    await page.evaluate(`plumora.project.edit("${id}", ${edit})`);
  };
  // The description goes from empty to Brass and back to empty, which leaves one entry in the
  // history that can be redone.
  await change({ description: "Brass" });
  await press(page, "Control+z");
  await vi.waitFor(async () => expect((await lamp())?.description).toBe(""));
  await clickOn(page, '[aria-label="History"]');
  await (await page.waitForSelector('[aria-label^="Redo "]'))?.focus();
  // A second press before the first is answered asks for nothing more.
  for (const [next, told] of [
    ["Undo", "Redid"],
    ["Redo", "Undid"],
  ]) {
    // Both clicks happen in one script, before the page can hear an answer. If both counted, the
    // second would reverse the first or fail, and the label or the message would be wrong. The
    // first round ends with Brass redone, the second with it undone again.
    await page.evaluate(`for (const _ of "12") document.activeElement.click()`);
    await page.waitForFunction(`document.activeElement.ariaLabel?.startsWith("${next} ")`);
    await page.evaluate(`plumora.changes.redo("${id}", "none")`); // answered after whatever was asked before
    await waitFor(page, `${told} “`);
  }
  // Another edit now lies on top of the undone one, so Enter on Redo asks before it restores. The
  // second Enter agrees.
  await change({ cells: 3 });
  await press(page, "Enter");
  await waitFor(page, "Restore anyway");
  await settled(page);
  await press(page, "Enter");
  await vi.waitFor(async () => expect((await lamp())?.description).toBe("Brass"));
  await page.waitForFunction(`document.activeElement.ariaLabel?.startsWith("Undo ")`); // what was pressed, and is the other now
  await press(page, "Tab"); // to the next one
  expect(await page.evaluate(`document.activeElement.closest("[role=dialog]")?.textContent`)).toContain("History");
});

test("an animation named by keyboard is added, and its menu doesn't open again", async () => {
  const { page } = studio;
  const state = await openLibrary({ name: "Blob", kind: "creature" });
  await clickOn(page, '[aria-label^="Blob"]');
  await clickOn(page, "[data-section=animations] ::-p-text(Animation):is(button)");
  await page.locator('[aria-label="The new state\'s name"]').fill("Big Jump");
  await press(page, "Enter");
  await page.waitForSelector('[aria-label="big jump"]');
  await settled(page);
  // Looked for after the page has settled, since a menu reopened by the same Enter would show up a
  // moment late.
  expect(await page.$$("[role=dialog], [role=menu]")).toEqual([]);
  // Typed as Big Jump, shown as big jump, stored as big_jump.
  expect((await state()).design.board[0]?.animations.map(({ name }) => name)).toEqual(["big_jump"]);
});

test("what an animation does can be written to its end, also when the words name a move", async () => {
  const { page } = studio;
  const state = await openLibrary({ name: "Clerk", kind: "character" });
  const { id, design } = await state();
  const ledger = { type: "animation.upsert", nodeId: design.board[0]?.id, name: "ledger" };
  // Added without a description or a move, so the words typed below are the first thing that says
  // what it does.
  await page.evaluate(`plumora.project.edit("${id}", ${JSON.stringify(ledger)})`);
  await clickOn(page, '[aria-label^="Clerk"]');
  const written = async () => (await state()).design.board[0]?.animations[0]?.description;
  await clickOn(page, "[data-section=animations] textarea");
  await page.keyboard.type("walks round the table");
  await vi.waitFor(async () => expect(await written()).toBe("walks round the table"));
  await page.waitForSelector("[data-section=animations] [title^='Walk:']");
  // Typed without clicking the field again. The suggestion of a walk that has just appeared
  // mustn't take the focus or replace the text, or these words would be lost.
  await page.keyboard.type(" and shuts the book");
  await vi.waitFor(async () => expect(await written()).toBe("walks round the table and shuts the book"));
});

test("Enter adds the move whose name was typed, not one that it is also said of", async () => {
  const { page } = studio;
  const state = await openLibrary({ name: "Mira", kind: "character" });
  await clickOn(page, '[aria-label^="Mira"]');
  await clickOn(page, "[data-section=animations] ::-p-text(Animation):is(button)");
  await page.waitForSelector('[aria-label="Search animations"]');
  // Nothing focuses the search field here: opening the menu has to do that.
  await page.keyboard.type("idle");
  await press(page, "Enter");
  await vi.waitFor(async () =>
    expect((await state()).design.board[0]?.animations.map(({ move }) => move)).toEqual(["idle"]),
  );
});

test("a light that is still being set when the window closes is kept, with what the partner has changed of it", async () => {
  const { page } = studio;
  const state = await openLibrary({ name: "Lamp", kind: "prop" });
  await clickOn(page, '[aria-label^="Lamp"]');
  await page.waitForSelector("[data-section=details]");
  await page.$$eval("[data-section=details] [aria-expanded]", (folds) => (folds[2] as HTMLElement).click());
  const light = async () => (await state()).design.board[0]?.light;
  await page.evaluate(() => {
    const labels = [...document.querySelectorAll<HTMLElement>("[data-section=details] label")];
    labels.find(({ textContent }) => textContent === "Gives off light")?.click();
  });
  // Switching the light on fills in a radius of 4 and an energy of 1, from which the slider
  // starts.
  await vi.waitFor(async () => expect(await light()).toMatchObject({ radius: 4, energy: 1 }));
  const radius = await page.$("[data-section=details] input[max='40']");
  await radius?.evaluate((slider) => slider.scrollIntoView({ block: "center" }));
  await radius?.focus();
  for (let n = 0; n < 10; n++) await press(page, "ArrowRight"); // faster than each is saved
  // Ten keys lead from 4 to 9, half a unit each. A key that started from the last saved radius
  // would end lower.
  await vi.waitFor(async () => expect((await light())?.radius).toBe(9));
  const { id, design, history } = await state();
  const [lamp] = design.board;
  // At once, since a moment later it would be saved anyway.
  await radius?.evaluate((slider) =>
    slider.addEventListener("input", () => {
      // The timer lets the page's own handlers for this input run first and then leaves for home,
      // while the newest radius is still waiting to be saved.
      if ((slider as HTMLInputElement).valueAsNumber > 38) setTimeout("plumoraGoHome()");
    }),
  );
  const box = await radius?.boundingBox();
  if (!box) throw new Error("no slider");
  await page.mouse.move(box.x + 20, box.y + box.height / 2);
  await page.mouse.down();
  // Sent while the mouse button is down, and carrying the whole light with its older radius.
  // Colour and radius thus change from two sides: the drag must win for the radius without putting
  // the former colour back.
  const blue = { type: "node.update", id: lamp?.id, patch: { light: { ...lamp?.light, color: "#3060ff" } } };
  await page.evaluate(`plumora.project.edit("${id}", ${JSON.stringify(blue)})`);
  await page.mouse.move(box.x + box.width - 1, box.y + box.height / 2, { steps: 20 });
  await vi.waitFor(async () => expect((await light())?.radius).toBeGreaterThan(38));
  expect((await light())?.color).toBe("#3060ff");
  // The press, the values passed on the way and the colour together may add one entry at most, so
  // a drag doesn't bury the history under its steps.
  expect((await state()).history.length).toBeLessThanOrEqual(history.length + 1);
});

test("in a game that can only be read, nothing on an object's page looks as if it changed something", async () => {
  const { page } = studio;
  const sword = { id: "n_sword", key: "sword", name: "Sword", kind: "creature", held: "swing", animateBy: "video" };
  const board = [{ ...sword, animations: [{ id: "a_swing", name: "swing" }] }];
  await addGame(studio.user, "newer", { version: 3, schemaRev: 99, board });
  await openGame(page, "newer");
  await press(page, "Control+2");
  await clickOn(page, '[aria-label^="Sword"]');
  await page.waitForSelector("[data-section=details]");
  // Opens whatever is folded, since controls inside a closed fold might not be on the page to be
  // counted.
  await page.$$eval("[data-section] [aria-expanded=false]", (folds) => {
    for (const fold of folds) (fold as HTMLElement).click();
  });
  await waitFor(page, "Drawn in");
  // Buttons in groups and fields that accept typing are what would look changeable. Those still
  // enabled are listed by name, so a failure tells which one it is.
  const choices = ":is([role=group] button, input:not([readonly]), textarea:not([readonly]))";
  expect(
    await page.$$eval(`[data-section] ${choices}:enabled`, (all) =>
      all.map(({ ariaLabel, textContent }) => ariaLabel ?? textContent),
    ),
  ).toEqual(["cells", "px"]); // in which its height is read
});
