import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "puppeteer-core";
import { describe, expect, test } from "vitest";
import type { ApprovalRequest } from "../src/shared/chats.ts";
import type { Agents } from "./agent/install.ts";
import { press, tabTo, waitFor } from "./hands.ts";
import { newUser, startStudio } from "./studio.ts";
import { beginTalking, say } from "./talking.ts";

declare global {
  var answers: string[];
  var askForArt: (requests: ApprovalRequest[]) => void;
}

const COMPOSER = "Message to the Design partner";
const composer = (page: Page) =>
  page.$eval(`[aria-label="${COMPOSER}"]`, (field) => (field as HTMLTextAreaElement).value);
/** The document, a line a block. */
const lines = (page: Page) =>
  page.$$eval("[contenteditable] > section > *", (blocks) => blocks.map((block) => block.textContent));
const isOver = (page: Page) => page.waitForFunction("!document.querySelector('[aria-label=Stop]')");
const heard = async (agents: Agents) => (await agents.heard()).map(({ text }) => text.split("\n\n").slice(1).join());

const section = (title: string, body: string, more = {}) => ({
  call: "write_concept_section",
  input: { title, body },
  ...more,
});
/** A button in the row of a list that tells of something. */
const button = (row: string, name: string) =>
  `::-p-xpath(//li[contains(., "${row}")]//button[starts-with(@aria-label, "${name}") or contains(., "${name}")])`;
const END = [{ call: "finish_request", input: { summary: "Written." } }, { say: "Written." }];
/** Runs in the page: drops a picture on the chat, and a file that only says it is one. */
const DROP = `(async () => {
  const canvas = new OffscreenCanvas(40, 30);
  canvas.getContext("2d").fillRect(0, 0, 40, 30);
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(new File(["not a picture"], "photo.heic", { type: "image/heic" }));
  dataTransfer.items.add(new File([await canvas.convertToBlob()], "sea.png", { type: "image/png" }));
  const chat = document.querySelector("[role=log]");
  for (const type of ["dragover", "drop"]) {
    chat.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }));
  }
})()`;
const CAMERA = {
  header: "Camera",
  question: "How does the player see the island?",
  options: [{ label: "From the side" }, { label: "From above" }],
};

describe.skipIf(process.platform === "win32")("talking with the partner", () => {
  test("an idea becomes a document that both write in, and nothing is missing when the studio is killed", async () => {
    await using user = await newUser();
    const { page, agents, ...first } = await beginTalking(user);
    await agents.plan(
      { say: "One thing first. ", goesOn: true },
      { call: "ask_user", input: { questions: [CAMERA] } },
      section("The game", "Seen from above."),
      { say: "Now you.", goesOn: true },
      section("Levels", "An island a night.", { wait: 2000 }),
      ...END,
    );
    await page.evaluate(DROP);
    await waitFor(page, "“photo.heic” couldn't be added");
    await page.waitForSelector("[alt='Picture to send']");
    await say(page, "The last lighthouse");
    await waitFor(page, CAMERA.question);
    expect(await agents.heard()).toMatchObject([{ pictures: 1 }]);
    await tabTo(page, "From above"); // from the composer round to the card
    await press(page, "Space");
    await tabTo(page, "Send answers");
    await press(page, "Enter");

    await waitFor(page, "Now you.");
    await page.click("[contenteditable] > section:last-child");
    await press(page, "Control+End");
    await page.keyboard.type("\n# Sound\nWaves, ");
    await waitFor(page, "An island a night.");
    await page.keyboard.type("and a horn.");
    await isOver(page);
    expect((await lines(page)).sort()).toEqual(
      ["An island a night.", "Levels", "Seen from above.", "Sound", "The game", "Waves, and a horn."].sort(),
    );

    // Of what the partner has written one part is kept, and one taken back.
    await waitFor(page, "2 changes · 2 pending");
    await page.click(button("The game", "Keep"));
    await waitFor(page, "2 changes · 1 pending");
    await page.click(button("Levels", "Undo"));
    await waitFor(page, "Kept 1 · undid 1");
    expect(await lines(page)).not.toContain("Levels");

    await agents.plan({ say: "So far so good, ", pace: 10, goesOn: true }, { say: "and never said.", wait: 60_000 });
    await say(page, "Go on");
    await waitFor(page, "So far so good,");
    await page.keyboard.type("Half a mess");
    first.process.kill("SIGKILL");
    await first.ended;

    const second = await startStudio(user, agents.env);
    await tabTo(second.page, "Open");
    await press(second.page, "Enter");
    await waitFor(second.page, "So far so good,");
    await waitFor(second.page, "Kept 1 · undid 1");
    expect(await composer(second.page)).toBe("Half a mess");
    expect((await lines(second.page)).sort()).toEqual(
      ["Seen from above.", "Sound", "The game", "Waves, and a horn."].sort(),
    );
    await second.quit();
  });

  test("a page that is loaded anew leaves a running reply its work, and a question outlives the studio", async () => {
    await using user = await newUser();
    const { page, agents, ...first } = await beginTalking(user);
    await agents.plan(
      section("The game", "Seen from above."),
      { call: "checkpoint", input: { title: "Its first part" } },
      { call: "ask_user", input: { questions: [CAMERA] } },
    );
    await say(page, "The last lighthouse");
    await waitFor(page, CAMERA.question);
    await page.reload();
    await waitFor(page, "Recent");
    await tabTo(page, "Open");
    await press(page, "Enter");
    await waitFor(page, CAMERA.question);
    await page.click("[role=log]");
    await press(page, "Control+z");
    await wait(500);
    expect(await lines(page)).toContain("Seen from above.");
    first.process.kill("SIGKILL");
    await first.ended;

    const second = await startStudio(user, agents.env);
    await tabTo(second.page, "Open");
    await press(second.page, "Enter");
    await waitFor(second.page, "Stopped before it finished.");
    await agents.plan({ say: "From above, then." });
    await second.page.click(`::-p-xpath(//button[contains(., "From above")])`);
    await second.page.click("::-p-text(Send answers)");
    await waitFor(second.page, "From above, then.");
    expect((await heard(agents)).at(-1)).toBe("Camera: From above");

    await agents.plan({ fail: "Please run /login" });
    await say(second.page, "Go on");
    await second.page.locator("::-p-text(Open settings)").click();
    await second.page.waitForSelector("[role=dialog][aria-label=Settings]");
    await second.quit();
  });

  test("one press takes back one thing, and never what the user has kept", async () => {
    await using user = await newUser();
    const { page, agents, quit } = await beginTalking(user);
    await agents.plan(section("The game", "One."), section("Levels", "Two."), ...END);
    await say(page, "Begin");
    await waitFor(page, "2 changes · 2 pending");
    await page.click("::-p-xpath(//section/p[.='One.'])");
    await press(page, "End");
    await page.keyboard.type(" And mine.");
    await page.click(`[aria-label="${COMPOSER}"]`); // what was typed is saved
    await page.evaluate(`plumoraBeforeClose()`);
    await page.click(button("The game", "Undo"));
    await waitFor(page, "Restore anyway");
    await page.click(button("The game", "Keep"));
    await page.waitForFunction("!document.body.innerText.includes('Restore anyway')");

    await agents.plan(section("Levels", "Three."), ...END);
    await say(page, "Go on");
    await waitFor(page, "1 change · 1 pending");
    await page.click("::-p-xpath(//div[contains(., 'changed “Levels”')]/button[contains(., 'Undo')])", { count: 2 });
    await waitFor(page, "undid 1");
    await wait(500);
    expect(await lines(page)).toEqual(["The game", "One. And mine.", "Levels", "Two."]);

    // The document says itself what the partner has changed, and takes back one part of it, also while the user writes.
    await agents.plan(section("The game", "Four."), section("Sound", "Five."), ...END);
    await say(page, "And on");
    await waitFor(page, "2 changes · 2 pending");
    const marked = () => page.$$eval("[data-pending] > h1", (titles) => titles.map((title) => title.textContent));
    await page.click("::-p-xpath(//section/p[.='Five.'])");
    await press(page, "End");
    await page.keyboard.type(" And mine.");
    expect(await marked()).toEqual(["The game", "Levels", "Sound"]);
    await page.hover("::-p-xpath(//section/h1[.='The game'])");
    await page.click("::-p-xpath(//div[p[.='Changed by Design partner']]//button[contains(., 'Undo')])");
    await expect.poll(marked).toEqual(["Levels", "Sound"]);
    const left = ["The game", "One. And mine.", "Levels", "Two.", "Sound", "Five. And mine."];
    await expect.poll(() => lines(page)).toEqual(left);
    await quit();
  });

  test("a reply is one thing: a card that tells each thing once, and takes all of it back", async () => {
    await using user = await newUser();
    const { page, agents, quit } = await beginTalking(user);
    await agents.plan(section("The game", "One."), section("Levels", "Two."), section("Sound", "Three."), ...END);
    await say(page, "Begin");
    await waitFor(page, "3 changes · 3 pending");
    await page.click("::-p-text(Keep all)");
    await waitFor(page, "Kept 3");
    const before = await lines(page);

    const remove = (title: string) => ({ call: "remove_concept_section", input: { title } });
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
    expect(rows).toEqual([
      "Concept section · The gametext",
      "Concept section · Enemiesadded",
      "Concept section · Storyadded, removed",
      "Concept section · Levelstext, removed",
    ]);
    await page.click("::-p-text(Undo all)");
    await waitFor(page, "undid 4");
    await expect.poll(() => lines(page)).toEqual(before);
    expect(await page.evaluate("document.body.innerText.includes('Restore anyway')")).toBe(false);
    await page.click("::-p-xpath(//section[contains(., 'undid 4')]//button[contains(., 'Redo')])");
    await waitFor(page, "Kept 4");
    await expect.poll(() => lines(page)).toEqual(["The game", "Five.", "Sound", "Three.", "Enemies", "New."]);
    await quit();
  });

  test("nothing is sent by a key that belongs to an input method, nor twice by one that is held or clicked again", async () => {
    await using user = await newUser();
    const { page, agents, quit } = await beginTalking(user);
    const devtools = await page.createCDPSession();
    /** Writes as one does in Japanese: Enter takes the word, and only the next one sends. */
    async function compose(): Promise<void> {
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
    expect((await composer(page)).trim()).toBe("灯台");
    await press(page, "Enter");
    await waitFor(page, CAMERA.question);

    await press(page, "Control+k");
    await page.waitForSelector("[role=combobox]");
    await compose();
    expect(await page.$("[role=combobox]")).not.toBeNull();
    await press(page, "Escape");

    await page.click("[aria-label^='Your own words']");
    await compose();
    expect(await page.$("[aria-label^='Your own words']")).not.toBeNull();
    await page.click("::-p-text(Send answers)", { count: 2 });
    await isOver(page);
    expect(await heard(agents)).toEqual(["灯台"]); // the answer went to the question
    await waitFor(page, "Camera: 灯台");
    const side = await page.$eval(
      "[role=log] strong",
      (word) => getComputedStyle(word.closest("[dir]") as Element).direction,
    );
    expect(side).toBe("rtl");

    await quit();
  });

  test("Ctrl+Z takes back what was typed last, also while that is still on its way", async () => {
    await using user = await newUser();
    const { page, quit } = await startStudio(user);
    await waitFor(page, "Make your first game");
    await page.evaluate(() => {
      const { edit } = plumora.project;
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
    await wait(3500); // so that the next name is a step of its own
    await page.click('header [aria-label="The game\'s title"]', { count: 3 });
    await page.keyboard.type("Dawn");
    await page.click("[aria-label='Hide the assistant (Ctrl+\\\\)']");
    await press(page, "Control+z");
    await becomes("Dusk");
    await press(page, "Control+Shift+Z");
    await becomes("Dawn");
    await quit();
  });

  test("art is paid for once, and only what was pressed", async () => {
    await using user = await newUser();
    const { page, quit } = await startStudio(user);
    await waitFor(page, "Make your first game");
    // Whatever asks for art is played by the test: the answers are heard at the page's bridge.
    await page.evaluate(() => {
      globalThis.answers = [];
      plumora.approvals.answer = async (id, isApproved) => void answers.push(`${id} ${isApproved}`);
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
    await press(page, "Control+n");
    await page.waitForSelector("[aria-label=Assistant]");
    await page.click("[contenteditable]");
    await page.keyboard.type("Wolves.");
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
    await page.click(button("sound", "Approve"), { count: 2, delay: 30 });
    await wait(1200);
    expect(await page.evaluate(() => answers)).toEqual([]);
    await page.click(button("sound", "Approve"), { count: 2, delay: 30 });
    await page.click(button("clip", "Approve")); // which has moved to where the other one was
    await wait(600);
    expect(await page.evaluate(() => answers)).toEqual(["sound true"]);
    await page.focus(button("sprite", "Approve"));
    for (let repeats = 0; repeats < 20; repeats++) await page.keyboard.down("Enter");
    await page.keyboard.up("Enter");
    await wait(100);
    expect(await page.evaluate(() => answers)).toEqual(["sound true", "sprite true"]);
    await quit();
  });

  test("who looks elsewhere is told what waits for them, and finds what they had begun and what went wrong", async () => {
    await using user = await newUser();
    const { page, agents, ...first } = await beginTalking(user);
    const leave = async () => {
      await page.click("[title='All games']");
      await waitFor(page, "Recent");
    };
    const comeBack = async (page: Page) => {
      await tabTo(page, "Open");
      await press(page, "Enter");
    };
    await agents.plan({ call: "ask_user", input: { questions: [CAMERA] } }, ...END);
    await say(page, "The last lighthouse");
    await page.locator("[aria-label^='Your own words']").fill("like an old map");
    await leave();
    await waitFor(page, "Waits for you");
    await comeBack(page);
    await page.waitForFunction(
      "document.querySelector('[aria-label^=\"Your own words\"]')?.value === 'like an old map'",
    );
    await page.click("::-p-text(Send answers)");
    await waitFor(page, "Written.");

    // The user cuts everybody off, and nobody goes on trying.
    await agents.plan({ say: "So far so good, ", goesOn: true }, { say: "and never said.", wait: 60_000 });
    await say(page, "Go on");
    await waitFor(page, "So far so good,");
    await press(page, "Control+,");
    await waitFor(page, "they stop while it's off");
    await page.click("::-p-text(Let AI apps on this computer connect)");
    await page.waitForFunction(
      "document.querySelector('[role=log]').textContent.includes('Stopped before it finished.')",
    );
    await page.waitForSelector("::-p-xpath(//label[contains(., 'Let AI apps')]) >>> input:enabled:not(:checked)");
    expect(await agents.heard()).toHaveLength(2);
    await page.click("::-p-text(Let AI apps on this computer connect)");
    await page.waitForSelector("[role=status] [data-state=good]");
    await page.click("::-p-xpath(//button[.='Done'])");

    await agents.plan({ fail: "You've hit your limit.", wait: 1000 });
    await say(page, "Go on");
    await leave();
    await wait(2000);
    await comeBack(page);
    await waitFor(page, "You've hit your limit.");
    await first.quit();
    const second = await startStudio(user, agents.env);
    await comeBack(second.page);
    await waitFor(second.page, "You've hit your limit.");

    // However often a new chat is asked for, there is one that is empty.
    const focused = () => second.page.evaluate("document.activeElement.ariaLabel");
    for (let times = 0; times < 2; times++) {
      await second.page.focus("[aria-label=Assistant] header button");
      await press(second.page, "Enter");
      await tabTo(second.page, "New chat");
      await press(second.page, "Enter");
      await expect.poll(focused).toBe(COMPOSER);
    }
    const chats = "plumora.projects.list().then(([game]) => plumora.threads.list(game.id))";
    const ids = (await second.page.evaluate(chats)) as { id: string }[];
    expect(ids.filter(({ id }) => id.startsWith("t_"))).toHaveLength(1);
    await second.quit();
  });

  test("a reply goes on whatever the user looks at, and only follows them to its end while they are there", async () => {
    await using user = await newUser();
    const { page, agents, quit } = await beginTalking(user);
    const many = Array.from({ length: 40 }, (_, n) => `Part ${n}.`).join("\n\n");
    await agents.plan(
      { say: many, pace: 2, goesOn: true },
      { say: " More and more words. ".repeat(150), pace: 10 },
      { say: "Red." },
    );
    await say(page, "Tell me everything");
    await waitFor(page, "Part 39.");
    const place = () => page.$eval("[role=log]", (log) => log.scrollHeight - log.scrollTop - log.clientHeight);
    await expect.poll(place).toBeLessThan(40);
    const { x, y } = await page.$eval("[role=log]", (log) => {
      const { x, y } = log.getBoundingClientRect();
      return { x: x + 40, y: y + 200 };
    });
    await page.mouse.move(x, y);
    await page.mouse.wheel({ deltaY: -400 });
    await wait(300);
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
    await page.waitForSelector("[aria-label=Stop]");
    await isOver(page);
    await waitFor(page, "Red.");

    const height = () => page.$eval("[role=log]", (log) => log.clientHeight);
    const before = await height();
    await page.locator("button::-p-text(Style)").click();
    await page.waitForSelector("[aria-label='Remove Style']"); // what "this" means now
    expect(await height()).toBe(before);

    await press(page, "Control+\\"); // folded away, and still there for what a page asks
    const ask = `dispatchEvent(new CustomEvent("plumora:ask", { detail: { text: "And the sea?" }, cancelable: true }))`;
    await agents.plan({ say: "Wide." });
    expect(await page.evaluate(ask)).toBe(false);
    await waitFor(page, "Wide.");
    await quit();
  });
});
