/*
 * Plays whole conversations in the window of one shared studio. A test first plans what the agent
 * will do, then speaks or acts as a user, and compares the page with what should be left. Where
 * the moment matters, it holds the agent back until a file appears, slows down the bridge or stops
 * the page's clock. The tests share the studio and its agent, so each begins from a reloaded page
 * with a game of its own.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { describe, expect, test } from "vitest";
import type { ApprovalRequest } from "../src/shared/chats.ts";
import { clickOn, press, tabTo, waitFor } from "./hands.ts";
import { comeHome, openNewGame, sharedStudio } from "./shared-studio.ts";
import {
  beginTalking,
  button,
  CAMERA,
  COMPOSER,
  composer,
  END,
  heard,
  isOver,
  lines,
  say,
  section,
} from "./talking.ts";

declare global {
  // Both live in the page, not in the test's process. The test about paid art sets them there, and
  // these types let the functions that it sends to the page use them.
  var answers: string[];
  var askForArt: (requests: ApprovalRequest[]) => void;
}

describe.skipIf(process.platform === "win32")("talking with the partner", () => {
  const studio = sharedStudio(beginTalking);

  /** A new game, of which nothing has been said yet. */
  async function beginAnew() {
    const { page, agents } = studio;
    // This reloads the page on its way, which also drops bridge functions that an earlier test has
    // replaced.
    await openNewGame(page);
    await waitFor(page, "What are you making?");
    return { page, agents };
  }

  test("one press takes back one thing, and never what the user has kept", async () => {
    const { page, agents } = await beginAnew();
    await agents.plan(section("The game", "One."), section("Levels", "Two."), ...END);
    await say(page, "Begin");
    await waitFor(page, "2 changes · 2 pending");
    await clickOn(page, "::-p-xpath(//section/p[.='One.'])");
    await press(page, "End");
    await page.keyboard.type(" And mine.");
    await clickOn(page, `[aria-label="${COMPOSER}"]`); // what was typed is saved
    // Waits until the page has saved, so that the user's words are part of the game before the
    // partner's change is to be undone.
    await page.evaluate(`plumoraBeforeClose()`);
    await clickOn(page, button("The game", "Undo"));
    // The section now holds the user's words on top of the partner's, so Undo asks before it
    // overwrites them. Keep leaves "One. And mine." in place.
    await waitFor(page, "Restore anyway");
    await clickOn(page, button("The game", "Keep"));
    await page.waitForFunction("!document.body.innerText.includes('Restore anyway')");

    await agents.plan(section("Levels", "Three."), ...END);
    await say(page, "Go on");
    await waitFor(page, "1 change · 1 pending");
    // Two quick clicks may take back only one step: "Levels" goes from "Three." to "Two.", and
    // nothing before that is touched.
    await clickOn(page, "::-p-xpath(//div[contains(., 'changed “Levels”')]/button[contains(., 'Undo')])", { count: 2 });
    await waitFor(page, "undid 1");
    await wait(500); // a second press would have taken back more by now
    await expect.poll(() => lines(page)).toEqual(["The game", "One. And mine.", "Levels", "Two."]);

    // The document says itself what the partner has changed, and takes back one part of it, also while the user writes.
    await agents.plan(section("The game", "Four."), section("Sound", "Five."), ...END);
    await say(page, "And on");
    await waitFor(page, "2 changes · 2 pending");
    const marked = () => page.$$eval("[data-pending] > h1", (titles) => titles.map((title) => title.textContent));
    await clickOn(page, "::-p-xpath(//section/p[.='Five.'])");
    await press(page, "End");
    await page.keyboard.type(" And mine.");
    // "Levels" is marked although this reply left it alone: its "Two." comes from the first reply
    // and was never kept.
    expect(await marked()).toEqual(["The game", "Levels", "Sound"]);
    await page.hover("::-p-xpath(//section/h1[.='The game'])");
    await clickOn(page, "::-p-xpath(//div[p[.='Changed by Design partner']]//button[contains(., 'Undo')])");
    await expect.poll(marked).toEqual(["Levels", "Sound"]);
    // Undo gives "The game" back the text from before this reply, with the user's words in it.
    // What the user is writing under "Sound" stays as well.
    const left = ["The game", "One. And mine.", "Levels", "Two.", "Sound", "Five. And mine."];
    await expect.poll(() => lines(page)).toEqual(left);
  });

  test("a reply is one thing: a card that tells each thing once, and takes all of it back", async () => {
    const { page, agents } = await beginAnew();
    await agents.plan(section("The game", "One."), section("Levels", "Two."), section("Sound", "Three."), ...END);
    await say(page, "Begin");
    await waitFor(page, "3 changes · 3 pending");
    await clickOn(page, "::-p-text(Keep all)");
    await waitFor(page, "Kept 3");
    // Taken once everything is kept, so it is the state to which undoing the whole next reply has
    // to return.
    const before = await lines(page);

    const remove = (title: string) => ({ call: "remove_concept_section", input: { title } });
    // Eleven changes that should come to four rows. "The game" is written twice and counts once.
    // "Draft" and "Scrap" come and go before the checkpoint and leave no row, while "Story" is
    // removed only after it and keeps one.
    await agents.plan(
      section("The game", "Four."),
      ...["Enemies", "Story", "Draft", "Scrap"].map((title) => section(title, "New.")),
      remove("Draft"),
      remove("Scrap"),
      { call: "checkpoint", input: { title: "A first part" } },
      section("The game", "Five."),
      section("Levels", "Six."),
      remove("Levels"),
      remove("Story"),
      ...END,
    );
    await say(page, "And now all of it");
    await waitFor(page, "4 changes · 4 pending");
    const rows = await page.$$eval("[role=log] li[data-item]", (items) => items.map((item) => item.textContent));
    // `textContent` puts no space between a title and its label, so "The gametext" is "The game"
    // followed by "text".
    expect(rows).toEqual([
      "Concept section · The gametext",
      "Concept section · Enemiesadded",
      "Concept section · Storyadded, removed",
      "Concept section · Levelstext, removed",
    ]);
    await clickOn(page, "::-p-text(Undo all)");
    await waitFor(page, "undid 4");
    await expect.poll(() => lines(page)).toEqual(before);
    // Nobody has changed anything since the reply, so taking it back needs no question.
    expect(await page.evaluate("document.body.innerText.includes('Restore anyway')")).toBe(false);
    await clickOn(page, "::-p-xpath(//section[contains(., 'undid 4')]//button[contains(., 'Redo')])");
    await waitFor(page, "Kept 4");
    // The reply's final state: "Levels" and "Story" are gone again, "Enemies" is new, and "Sound",
    // which the reply never touched, is as it was.
    await expect.poll(() => lines(page)).toEqual(["The game", "Five.", "Sound", "Three.", "Enemies", "New."]);
  });

  test("whoever writes about an object that the partner removes is led to no other one by their next keys", async () => {
    const { page, agents } = studio;
    const add = (name: string) => ({ type: "node.add", node: { name, kind: "prop" } }) as const;
    const game = await openNewGame(page, add("Lamp"), add("Bell"));
    const design = () => page.evaluate(async (id) => (await plumora.projects.open(id)).design, game);
    // The studio gives out the ids, so the lamp's is read from the stored game. It was added first
    // and stands first on the board.
    const [lamp] = (await design()).board;
    await press(page, "Control+2");
    await clickOn(page, "[aria-label^=Lamp]");
    const now = join(studio.user.userData, "now");
    // The removal waits for the file `now`, which is written only after the user's words about the
    // lamp are stored. So the object goes while its text field is in use.
    await agents.plan({ call: "remove_objects", input: { ids: [lamp?.id] }, until: now }, ...END);
    await say(page, "No lamps");
    await clickOn(page, "[data-section=brief] textarea");
    await page.keyboard.type("It swings");
    await expect.poll(async () => JSON.stringify(await design())).toContain("It swings");
    await writeFile(now, "");
    await waitFor(page, "Design partner removed Lamp");
    await page.waitForSelector("[aria-label^=Bell]");
    // These keys go to whatever has the focus after the removal. On the bell, they would act on an
    // object that the user never chose.
    await press(page, "Space");
    await press(page, "Enter");
    // `contains` is also true for the element itself, so this alone doesn't rule out a focused
    // bell. The check for a selection below completes it.
    expect(await page.evaluate("document.activeElement.contains(document.querySelector('[aria-label^=Bell]'))")).toBe(
      true,
    );
    expect(await page.$("[role=toolbar] ::-p-text(1 selected)")).toBeNull();
    await isOver(page);
  });

  test("nothing is sent by a key that belongs to an input method, nor twice by one that is held or clicked again", async () => {
    const { page, agents } = await beginAnew();
    // The agent has heard the earlier tests, too. Only what comes after this count belongs to this
    // one.
    const before = (await agents.heard()).length;
    const devtools = await page.createCDPSession();
    /** Writes as one does in Japanese: Enter takes the word, and only the next one sends. */
    async function compose(): Promise<void> {
      // Sent through the browser's protocol, because ordinary key presses can't open a
      // composition. Both selection ends are 4, which puts the caret behind the four characters.
      await devtools.send("Input.imeSetComposition", { text: "とうだい", selectionStart: 4, selectionEnd: 4 });
      await press(page, "Enter");
      await devtools.send("Input.insertText", { text: "灯台" });
    }
    await agents.plan(
      { call: "ask_user", input: { questions: [CAMERA] } },
      { say: "الجزيرة **صغيرة**", goesOn: true },
      ...END,
    );
    await page.focus(`[aria-label="${COMPOSER}"]`);
    await compose();
    // The words still stand in the field, so the Enter that ended the composition has sent
    // nothing.
    expect((await composer(page)).trim()).toBe("灯台");
    await press(page, "Enter");
    await waitFor(page, CAMERA.question);

    await press(page, "Control+k");
    await page.waitForSelector("[role=combobox]");
    await compose();
    // The same Enter must not choose an entry here, which would close the list.
    expect(await page.$("[role=combobox]")).not.toBeNull();
    await press(page, "Escape");

    await clickOn(page, "[aria-label^='Your own words']");
    await compose();
    expect(await page.$("[aria-label^='Your own words']")).not.toBeNull();
    await clickOn(page, "::-p-text(Send answers)", { count: 2 });
    await isOver(page);
    expect((await heard(agents)).slice(before)).toEqual(["灯台"]); // the answer went to the question
    await waitFor(page, "Camera: 灯台");
    // The answer in Arabic has to run from right to left. Its direction is read at the nearest
    // element around the bold word that has a `dir`.
    const side = await page.$eval(
      "[role=log] strong",
      (word) => getComputedStyle(word.closest("[dir]") as Element).direction,
    );
    expect(side).toBe("rtl");
  });

  test("Ctrl+Z takes back what was typed last, also while that is still on its way", async () => {
    const { page } = studio;
    await comeHome(page);
    await page.evaluate(() => {
      const { edit } = plumora.project;
      // Holds each edit back for 300 ms, so that the undo below is pressed while the new title is
      // still on its way.
      plumora.project.edit = async (...change) => {
        await new Promise((later) => setTimeout(later, 300));
        return edit(...change);
      };
    });
    await press(page, "Control+n");
    await page.waitForSelector("h1 :focus");
    const title = () =>
      page.$eval('header [aria-label="The game\'s title"]', (field) => (field as HTMLInputElement).value);
    const becomes = (name: string) => expect.poll(title).toBe(name);
    await page.keyboard.type("Dusk");
    await press(page, "Enter");
    // The wait below has to begin after the first name is stored, which the slowed edit delays.
    await expect.poll(() => page.evaluate(async () => (await plumora.projects.list())[0]?.title)).toBe("Dusk");
    await wait(3500); // so that the next name is a step of its own
    // Three clicks select the whole title, so "Dawn" replaces "Dusk" and isn't added to it.
    await clickOn(page, 'header [aria-label="The game\'s title"]', { count: 3 });
    await page.keyboard.type("Dawn");
    // Takes the focus out of the title, so that the next keys reach the game and not the field's
    // own undo. JavaScript makes two backslashes of the four, and the selector reads those as one.
    await clickOn(page, "[aria-label='Hide the assistant (Ctrl+\\\\)']");
    await press(page, "Control+z");
    await becomes("Dusk");
    await press(page, "Control+Shift+Z");
    await becomes("Dawn");
  });

  test("art is paid for once, and only what was pressed", async () => {
    const { page } = studio;
    await comeHome(page);
    // Whatever asks for art is played by the test: the answers are heard at the page's bridge.
    await page.evaluate(() => {
      globalThis.answers = [];
      plumora.approvals.answer = async (id, isApproved) => void answers.push(`${id} ${isApproved}`);
      // Replaced before the game opens, so that the assistant gives its listener to the test.
      // Calling `askForArt` then shows requests as if the studio had sent them.
      plumora.approvals.onChanged = (listener) => {
        globalThis.askForArt = listener;
        return () => {};
      };
      const { edit } = plumora.project;
      plumora.project.edit = async (...change) => {
        await new Promise((later) => setTimeout(later, 700));
        return edit(...change);
      };
    });
    // Between these two no time passes for the page: what comes at once does so on a busy computer, too.
    const stopClock = () =>
      page.evaluate(() => {
        // Lays a function of the page's own over the built-in one, which always gives the same
        // time. Deleting it uncovers the real clock again. Timers go on all the while.
        const now = performance.now();
        performance.now = () => now;
      });
    const startClock = () => page.evaluate(() => void Reflect.deleteProperty(performance, "now"));
    await press(page, "Control+n");
    await page.waitForSelector("[aria-label=Assistant]");
    await clickOn(page, "[contenteditable]");
    await page.keyboard.type("Wolves.");
    await stopClock();
    await page.evaluate(async () => {
      const [{ id: projectId = "" } = {}] = await plumora.projects.list();
      const ask = (id: string, cents: number) => ({
        id,
        projectId,
        threadId: "main",
        title: id,
        lines: ["A wolf"],
        cents,
      });
      askForArt([ask("sprite", 40), ask("clip", 250), ask("sound", 4)]);
    });
    await waitFor(page, "· ~$2.50");
    // Too soon: the cards have only just come. What was typed is still being saved, which a paid press waits for.
    await clickOn(page, button("sound", "Approve"), { count: 2, delay: 30 });
    await startClock();
    // Longer than the 700 ms by which an edit is held back: a press that was only waiting for the
    // save would have come through by now.
    await wait(1200);
    expect(await page.evaluate(() => answers)).toEqual([]);
    await stopClock();
    // Of these three clicks, only the first may pay. The second is a repeat, and the third meets a
    // card that has just moved under the pointer.
    await clickOn(page, button("sound", "Approve"), { count: 2, delay: 30 });
    await clickOn(page, button("clip", "Approve")); // which has moved to where the other one was
    await startClock();
    await wait(600);
    await expect.poll(() => page.evaluate(() => answers)).toEqual(["sound true"]);
    await page.focus(button("sprite", "Approve"));
    // Pressing down again without letting go is what a held key does: the browser gets one press
    // and 19 repeats, and only one answer may come of them.
    for (let repeats = 0; repeats < 20; repeats++) await page.keyboard.down("Enter");
    await page.keyboard.up("Enter");
    await wait(100);
    await expect.poll(() => page.evaluate(() => answers)).toEqual(["sound true", "sprite true"]);
  });

  test("the last words and the first question stay in sight, whatever comes behind them", async () => {
    const { page, agents } = await beginAnew();
    // A fixed, rather small window, so that twelve changes and the words after them don't depend
    // on the size of the screen. The last line gives the window its own size back.
    await page.setViewport({ width: 1100, height: 680 });
    const parts = Array.from({ length: 12 }, (_, n) => section(`Part ${n}`, "Something new."));
    const question = "Shall the fox be able to swim?";
    await agents.plan(...parts, { call: "finish_request", input: { summary: "Written." } }, { say: question });
    await say(page, "Write it all");
    await isOver(page);
    await page.waitForSelector("::-p-text(Part 11)");
    // Counts only words that are wholly inside the log. If it reaches from 100 to 600, a line from
    // 590 to 610 is not seen.
    const isSeen = (text: string) =>
      page.$eval(`[role=log] ::-p-text(${text})`, (words) => {
        const [log, at] = [words.closest("[role=log]") as Element, words.getBoundingClientRect()];
        const { top, bottom } = log.getBoundingClientRect();
        return at.top >= top && at.bottom <= bottom;
      });
    await expect.poll(() => isSeen(question)).toBe(true);
    await page.screenshot({ path: "test/.artifacts/chat-many-changes.png" });

    const more = parts.map((_, n) => section(`More ${n}`, "Something new."));
    await agents.plan(...more, { fail: "You've hit your limit." });
    await say(page, "Write more");
    await isOver(page);
    await page.waitForSelector("::-p-text(More 11)");
    await expect.poll(() => isSeen("You've hit your limit.")).toBe(true);

    const options = ["one", "two", "three"].map((label) => ({
      label,
      description: "What comes of it, in some words.",
    }));
    const questions = ["First", "Second", "Third", "Fourth"].map((name) => ({
      question: `${name} question?`,
      options,
    }));
    await agents.plan({ call: "ask_user", input: { questions } }, { say: "All right." });
    await say(page, "Ask me");
    await waitFor(page, "Fourth question?");
    // Four questions with their options take much room. The user has to begin with the first, so
    // the log may not simply go to its end.
    await expect.poll(() => isSeen("First question?")).toBe(true);
    await page.screenshot({ path: "test/.artifacts/chat-four-questions.png" });
    await page.setViewport(null);
  });

  test("a reply goes on whatever the user looks at, and only follows them to its end while they are there", async () => {
    const { page, agents } = await beginAnew();
    const many = Array.from({ length: 40 }, (_, n) => `Part ${n}.`).join("\n\n");
    const backAgain = join(studio.user.userData, "back-again");
    // The first three parts are one reply, and its last words wait for a file, so it can't end
    // before the user is back. "Red." is left for the message sent in the meantime.
    await agents.plan(
      { say: many, pace: 2, goesOn: true },
      { say: " More and more words. ".repeat(150), pace: 10, goesOn: true },
      { say: "That's all.", until: backAgain },
      { say: "Red." },
    );
    await say(page, "Tell me everything");
    await waitFor(page, "Part 39.");
    // How far the log is from its end: 2000 high, scrolled by 1500 and 500 in sight gives 0. Less
    // than 40 counts as following.
    const place = () => page.$eval("[role=log]", (log) => log.scrollHeight - log.scrollTop - log.clientHeight);
    await expect.poll(place).toBeLessThan(40);
    const { x, y } = await page.$eval("[role=log]", (log) => {
      const { x, y } = log.getBoundingClientRect();
      return { x: x + 40, y: y + 200 };
    });
    await page.mouse.move(x, y);
    await page.mouse.wheel({ deltaY: -400 });
    await wait(300);
    // Reads what lies under a fixed point of the window. If the log moved while more words arrive,
    // another paragraph would be there after the wait.
    const part = () => page.evaluate((x, y) => document.elementFromPoint(x, y)?.textContent, x, y);
    const read = await part();
    await wait(500);
    expect(await part()).toBe(read);

    await say(page, "And in red"); // which Claude takes in, and answers later
    await press(page, "Control+\\");
    await tabTo(page, "All games");
    await press(page, "Enter");
    await waitFor(page, "Recent");
    await page.reload();
    await waitFor(page, "Recent");
    await tabTo(page, "Open");
    await press(page, "Enter");
    await waitFor(page, "And in red");
    // The button to stop shows that the reply outlived both leaving the game and the reload. Only
    // now is it allowed to finish.
    await page.waitForSelector("[aria-label=Stop]");
    await writeFile(backAgain, "");
    await isOver(page);
    await waitFor(page, "Red.");

    const height = () => page.$eval("[role=log]", (log) => log.clientHeight);
    const before = await height();
    await clickOn(page, "button::-p-text(Style)");
    await page.waitForSelector("::-p-aria(Don't talk about Style)"); // what "this" means now
    // Naming what "this" means may take no height from the log, or the text would jump under the
    // reader.
    expect(await height()).toBe(before);

    await press(page, "Control+\\"); // folded away, and still there for what a page asks
    const ask = `dispatchEvent(new CustomEvent("plumora:ask", { detail: { text: "And the sea?" }, cancelable: true }))`;
    await agents.plan({ say: "Wide." });
    // `dispatchEvent` gives false when a listener has called `preventDefault`, so this shows that
    // the folded assistant has taken the question.
    expect(await page.evaluate(ask)).toBe(false);
    await waitFor(page, "Wide.");
  });
});
