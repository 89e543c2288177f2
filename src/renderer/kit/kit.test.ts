/*
 * Drives text fields, forms and overlays in a browser page and checks what is shown, what has the
 * focus and what is handed over for saving. One page is shared by all tests. Each group loads a
 * stage module into it and then works from two sides: mouse and keyboard go through `page`, while
 * strings evaluated on the global `stage` set values, make saves fail and read back what was
 * recorded. The text fields and overlays load their stage once and put up a scene in each test;
 * the forms load theirs anew with each `show`. As page, focus and held keys are shared, the tests
 * depend on running one after another and on releasing what they press.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { clickOn } from "../../../test/hands.ts";
import { openStage, type Stage } from "../../../test/stage.ts";

// Focus, Escape and input methods are the browser's: only the real one shows whether the kit gets along with them.
let opened: Stage;
/**
 * Filled in by `beforeAll`, so the helpers below may only read it when they are called, not while
 * the tests are being declared.
 */
let page: Page;

beforeAll(async () => {
  opened = await openStage();
  page = opened.page;
});

// If opening the stage has failed, `opened` is still undefined; the `?.` keeps this hook from
// adding a second error to the real one.
afterAll(() => opened?.close());

/** Opens an empty page with one of the modules beside it, which sets up `stage`. */
const setStage = (name: string) => opened.show(`kit/testing/${name}.tsx`);

/**
 * The expression is put behind `stage.` and run as source text in the page, so a property, a call
 * and an assignment such as `problem = undefined` all work, and a promise is waited for. What
 * comes back is a serialized copy, and its type is only claimed by the caller, not checked.
 */
const stage = <Answer>(expression: string) => page.evaluate(`stage.${expression}`) as Promise<Answer>;

describe("text fields", () => {
  beforeAll(() => setStage("field-stage"));

  // Holds each attempt to save in order, refused ones included. The exact lists in the tests count
  // from the last `show`.
  const saved = () => stage<string[]>("saved");
  // While a field is open this is its value, otherwise the text of the whole page. The `??`
  // matters for an emptied field: its "" has to count as the answer and not lead on to the page's
  // text.
  const text = () =>
    page.$eval("body", (body) => body.querySelector<HTMLInputElement>("input, textarea")?.value ?? body.textContent);
  const leave = () => page.mouse.click(1000, 600);
  const pause = () => stage("pause()");

  // A MarkdownField shows finished text until it is clicked. Its first click goes to the element
  // around the Edit button and brings out the textarea that the second click needs.
  async function enter(name: string): Promise<void> {
    if (name === "MarkdownField") await clickOn(page, "div:has(> [aria-label=Edit])");
    await clickOn(page, "input, textarea");
  }

  /** Ends with the caret after the text "old". */
  async function goInto(name: string): Promise<void> {
    // The name goes into source text between quotes, so it has to be a plain word.
    await stage(`show("${name}")`);
    await enter(name);
    // A click leaves the caret wherever the pointer fell. End reaches only the end of the line,
    // which is enough for a text of one line.
    await page.keyboard.press("End");
  }

  // The name picks the scene to show, the way in through `enter` and the expected merge in
  // `saves`. A kind of field added here has to fit all three.
  describe.each(["TextInput", "TextBox", "TextArea", "InlineText", "MarkdownField"])("%s", (name) => {
    beforeEach(() => goInto(name));
    /** What is saved of the user's text where others have written theirs: a field of several lines keeps both. */
    const saves = (mine: string) => (["TextInput", "InlineText"].includes(name) ? mine : `${mine}\n\ntheirs`);

    test("what comes from outside takes no typed word, and is saved with it when the field is left", async () => {
      await stage('setValue("first")');
      expect(await text()).toBe("first"); // nothing was typed yet
      // The value from outside may have left the caret elsewhere, so it is put at the end before
      // typing goes on.
      await page.keyboard.press("End");
      await page.keyboard.type(" mine");
      // Three texts now meet: "first" as the start, "first mine" from the user and "theirs" from
      // outside. The one-line fields save "first mine", the others "first mine\n\ntheirs".
      await stage('setValue("theirs")');
      expect(await text()).toBe("first mine");
      await leave();
      expect(await saved()).toEqual([saves("first mine")]);
      expect(await text()).toContain("first mine");
    });

    test("what doesn't differ from the start isn't saved", async () => {
      await page.keyboard.type("x");
      await stage('setValue("theirs")');
      // The field has been typed into, yet holds "old" again, the text it started from. What
      // counts is the difference and not the typing, so nothing is saved and the value from
      // outside may show.
      await page.keyboard.press("Backspace");
      await leave();
      expect(await saved()).toEqual([]);
      expect(await text()).toContain("theirs");
    });

    test("Escape saves nothing, unless it belongs to the input method", async () => {
      const devtools = await page.createCDPSession();
      // Key presses alone start no composition, so it is set through the DevTools protocol. While
      // "は" is still being composed, Escape and Enter belong to the input method: the field must
      // neither drop its text nor be left.
      await devtools.send("Input.imeSetComposition", { text: "は", selectionStart: 1, selectionEnd: 1 });
      await page.keyboard.press("Escape");
      await page.keyboard.press("Enter");
      expect(await text()).toContain("oldは");
      expect(await saved()).toEqual([]);
      // This commits the composed text. The next Escape is therefore the field's own and takes the
      // text back to "old".
      await devtools.send("Input.insertText", { text: "は" });
      await page.keyboard.press("Escape");
      expect(await text()).toContain("old");
      expect(await text()).not.toContain("は");
      // Leaving the field and removing it are both occasions to save. Neither may bring back what
      // Escape has dropped.
      await leave();
      await stage("takeAway()");
      expect(await saved()).toEqual([]);
    });

    test("a field taken away while it is typed into saves", async () => {
      await page.keyboard.type("er");
      // No click elsewhere comes first, so the removal itself has to set off the save.
      await stage("takeAway()");
      expect(await saved()).toEqual(["older"]);
    });

    test("a refused text stays with the reason, until it is saved or given up", async () => {
      // The problem is worded as a validator would put it, with a path in front. The field is
      // expected to turn `<=500 characters` into a sentence for the user and leave the path out.
      await stage('problem = "entry.looks: Too big: expected string to have <=500 characters"');
      await page.keyboard.type("er");
      await leave();
      const alert = await page.waitForSelector("[role=alert]");
      expect(await alert?.evaluate((element) => element.textContent)).toBe("Not saved: at most 500 characters fit");
      await stage('setValue("theirs")');
      expect(await text()).toContain("older");
      await stage("problem = undefined");
      // Going in and out without typing has to try the refused text again. `saved` then holds both
      // attempts: "older", which was refused, and the one that went through, which in a field of
      // several lines includes "theirs".
      await enter(name);
      await leave();
      await page.waitForFunction(() => !document.querySelector("[role=alert]"));
      expect(await saved()).toEqual(["older", saves("older")]);
    });
  });

  // `line` is what a plain Enter adds to the text, and is empty for the fields that Enter leaves.
  // `seen` lists the keys that get through to the stage: none from TextInput and TextBox, but
  // those typed in InlineText and MarkdownField, down to the ones that leave the field.
  test.each([
    { name: "TextInput", line: "", leaveKey: "Enter", seen: [] },
    { name: "InlineText", line: "", leaveKey: "Enter", seen: ["e", "r", " ", "Enter"] },
    { name: "TextBox", line: "\n", leaveKey: "Control+Enter", seen: [] },
    {
      name: "MarkdownField",
      line: "\n",
      leaveKey: "Control+Enter",
      seen: ["e", "r", " ", "Enter", "Control", "Enter"],
      next: "Edit", // the text that can be opened again
    },
  ])("$name: $leaveKey leaves the field, and Tab goes on from there", async ({ name, line, leaveKey, seen, next }) => {
    await goInto(name);
    // Keys pressed on the way in, such as End, may already be recorded and would stand in front of
    // `seen`.
    await stage("keys.splice(0)");
    await page.keyboard.type("er ");
    if (line) await page.keyboard.press("Enter");
    // Typing alone saves nothing, and in the fields of several lines a plain Enter is typing too.
    expect(await saved()).toEqual([]);
    if (leaveKey.startsWith("Control")) await page.keyboard.down("Control");
    await page.keyboard.press("Enter");
    await page.keyboard.up("Control");
    expect(await saved()).toEqual([line ? `older ${line}` : "older"]); // only one-line fields trim
    expect(await stage("keys")).toEqual(seen);
    await page.keyboard.press("Tab");
    // After a MarkdownField has closed, its own Edit button is the next stop. From the others Tab
    // leads to the control behind the field.
    expect(await page.evaluate("document.activeElement.ariaLabel")).toBe(next ?? "After");
  });

  test("writing begins at the place that was clicked, and a link is followed instead", async () => {
    const text = "# Sea\n\n- a **grey** sea\n- [ships](https://a.b/c) *never* come";
    /** Clicks just before the word, or just after it. */
    async function click(word: string, after: boolean): Promise<void> {
      // The place is worked out inside the page from the text node that equals `word`, so `word`
      // has to be the whole of one rendered node, as "a " is in front of the bold "grey". The
      // click falls at half its height, one pixel inside its left or right edge.
      const [x = 0, y = 0] = await page.evaluate(
        (word, after) => {
          const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
          while (nodes.nextNode()?.nodeValue !== word);
          const place = document.createRange();
          place.selectNode(nodes.currentNode);
          const { left, right, top, bottom } = place.getBoundingClientRect();
          return [after ? right - 1 : left + 1, (top + bottom) / 2];
        },
        word,
        after,
      );
      await page.mouse.click(x, y);
    }

    await stage('show("MarkdownField")');
    // `JSON.stringify` makes a valid literal of the text, whose line breaks would otherwise break
    // the evaluated source.
    await stage(`setValue(${JSON.stringify(text)})`);
    // As the studio's window does, which opens links outside.
    await page.evaluate(
      'addEventListener("click", (event) => { event.preventDefault(); clicked = event.target.localName })',
    );
    // The link itself gets this click, and no textarea appears: the text stays closed.
    await click("ships", true);
    expect([await page.evaluate("clicked"), await page.$("textarea")]).toEqual(["a", null]);

    // The third entry is what the source must have right before the caret. The rendered text shows
    // no marks, so the place has to be translated: a click before "Sea" belongs behind "# ", and
    // one after "grey" before the closing asterisks.
    for (const [word, after, before] of [
      ["Sea", false, "# "],
      ["grey", true, "a **grey"],
      ["a ", false, "\n- "],
      ["never", true, "*never"],
    ] as const) {
      await click(word, after);
      const start = await page.$eval("textarea", (area) => area.value.slice(0, area.selectionStart));
      expect(start.endsWith(before), `${word}: ${start}`).toBe(true);
      // Closes the textarea again, so that the next round clicks into rendered text.
      await page.keyboard.press("Escape");
    }
  });

  test("what somebody else wrote meanwhile is at hand, and so is the user's own text", async () => {
    await goInto("TextInput");
    await page.keyboard.type("er");
    await stage('setValue("theirs")');
    await leave();
    // Each swap saves the text on offer and puts the replaced one on offer in its stead. That is
    // why a second swap leads from "theirs" back to "older".
    const swap = () => clickOn(page, "::-p-aria(Use that one)");
    await swap();
    await expect.poll(saved).toEqual(["older", "theirs"]);
    await swap();
    await expect.poll(saved).toEqual(["older", "theirs", "older"]);
    expect(await text()).toContain("older");
  });

  test("whoever rests in a text goes on there once others have written around it", async () => {
    await goInto("TextArea");
    await stage('setValue("She sings of whales.")');
    await page.keyboard.press("Home");
    // "She sings" has nine characters, so the caret ends up right behind it, before " of whales."
    for (let n = 0; n < "She sings".length; n++) await page.keyboard.press("ArrowRight");
    // Keeping the caret at offset 9 would put the typing behind "Everybody", and the earlier "she
    // sings." is a near match. The right place can only be found by the text around the caret.
    await stage('setValue("Everybody knows: she sings. She sings of whales and ships.")');
    await page.keyboard.type(", badly,");
    expect(await text()).toBe("Everybody knows: she sings. She sings, badly, of whales and ships.");
  });

  test("what a pause has saved is at hand when somebody else writes over it under the user's hands", async () => {
    await goInto("TextArea");
    await page.keyboard.type("er");
    await pause();
    expect(await saved()).toEqual(["older"]);
    // First the saved text comes back as the stored value, then somebody replaces it. As the user
    // has nothing unsaved at that moment, "theirs" takes over the open field and the "!" is typed
    // behind it.
    await stage('setValue("older")');
    await stage('setValue("theirs")');
    await page.keyboard.type("!");
    // The click does two things in turn: leaving the field saves "theirs!", and the button then
    // saves the user's earlier "older".
    await clickOn(page, "::-p-aria(Use that one)");
    await expect.poll(saved).toEqual(["older", "theirs!", "older"]);
  });

  test.each(["TextInput", "MarkdownField"])("%s: what Escape threw away is in the undo of the field", async (name) => {
    await goInto(name);
    await page.keyboard.type("er and wiser");
    await page.keyboard.press("Escape");
    expect(await text()).toContain("old");
    await enter(name);
    // A single undo has to bring back the whole of what Escape dropped, and leaving the field then
    // saves it like typed text.
    await page.keyboard.down("Control");
    await page.keyboard.press("z");
    await page.keyboard.up("Control");
    await leave();
    expect(await saved()).toEqual(["older and wiser"]);
  });

  test("a long text is saved in a pause, and Escape brings back the one before it all the same", async () => {
    await goInto("TextArea");
    await page.keyboard.type("er ");
    await pause();
    expect(await saved()).toEqual(["older "]);
    // The trimmed value differs from the field's "older " only by the blank. It must not take that
    // away, or the next word would be joined on as "olderstill".
    await stage('setValue("older")'); // whoever stored it has trimmed it
    await page.keyboard.type("still");
    expect(await text()).toBe("older still");
    // The pause has already stored "older ", so dropping the typed text isn't enough here: "old"
    // has to be saved once more to undo it.
    await page.keyboard.press("Escape");
    await expect.poll(saved).toEqual(["older ", "old"]);

    await stage('problem = "the disk is full"');
    await clickOn(page, "textarea");
    await page.keyboard.type("est");
    await pause();
    await page.waitForSelector("[role=alert]");
    // The refused "oldest" was the third attempt. A second pause without new typing must not add a
    // fourth.
    await pause();
    expect(await saved()).toHaveLength(3); // the same text isn't tried again and again
  });

  test.each(["TextInput", "InlineText"])("%s: a pause saves, and takes no blank from under the caret", async (name) => {
    await goInto(name);
    await page.keyboard.type("er ");
    await pause();
    // The saved text is trimmed while the field keeps its blank, so that "still" can follow it.
    // Only leaving the field trims what is shown.
    expect(await saved()).toEqual(["older"]);
    await page.keyboard.type("still ");
    expect(await text()).toBe("older still ");
    await leave();
    expect([await text(), await saved()]).toEqual(["older still", ["older", "older still"]]);
  });

  test("a text that arrived although its call failed counts as saved", async () => {
    await goInto("TextInput");
    await stage('problem = "the studio stopped answering"');
    await page.keyboard.type("er");
    await leave();
    await page.waitForSelector("[role=alert]");
    // The stored value now equals what the field holds, so the failed save has in fact arrived.
    // The alert goes and nothing counts as unsaved, which is why the next value from outside may
    // replace the text.
    await stage('setValue("older")');
    expect(await page.$("[role=alert]")).toBeNull();
    await stage('setValue("theirs")');
    expect(await text()).toContain("theirs");
  });

  test("a title can't be emptied, a field that isn't required can", async () => {
    for (const name of ["InlineText", "TextInput"]) {
      await goInto(name);
      for (let i = 0; i < 3; i++) await page.keyboard.press("Backspace");
      await leave();
      // Three Backspaces remove all of "old". InlineText falls back to it and saves nothing,
      // whereas TextInput saves the empty text.
      expect([await text(), await saved()]).toEqual(name === "InlineText" ? ["old", []] : ["", [""]]);
    }
  });
});

describe("forms", () => {
  const ABILITIES = [
    { key: "dash", value: 4, air: true },
    { key: "swim", value: 0, air: false },
  ];
  /** On a new page: what the test before has under way there, such as a save that comes late, ends with it. */
  async function show(game = {}): Promise<void> {
    await setStage("form-stage");
    // `game` overrides the defaults. `JSON.stringify` leaves out what is undefined, so `height:
    // undefined` gives a game without a height.
    await stage(`show(${JSON.stringify({ story: "One.", abilities: ABILITIES, ...game })})`);
  }
  const game = () => stage<{ story: string; height?: number; abilities: typeof ABILITIES }>("game");
  const alerts = () => page.$$eval("[role=alert]", (alerts) => alerts.map((alert) => alert.textContent));
  const focus = () => page.evaluate(() => document.activeElement?.ariaLabel);

  async function press(name: string): Promise<void> {
    await page.waitForSelector(`::-p-aria(${name})`); // a field that was left makes way for it a moment after the click
    await clickOn(page, `::-p-aria(${name})`);
  }

  async function type(field: string, text: string): Promise<void> {
    // Three clicks select what the field holds, so the typing replaces it.
    await clickOn(page, field, { count: 3 });
    await page.keyboard.type(text);
  }

  test("nobody pays more than the button said: where what was written is dearer, it waits for another press", async () => {
    await show();
    await press("Edit");
    // Opened by its button, the area has the focus and the caret at its end: "One." becomes "One.
    // Of gold."
    await page.keyboard.type(" Of gold.");
    // Leaving the area saves the longer story, and the price rises from ~4¢ to ~$1.20 under the
    // pointer. Neither click of the pair may pay, because both were aimed at the lower price.
    await clickOn(page, "::-p-aria(Draw · ~4¢)", { count: 2, delay: 20 });
    const dearer = await page.waitForSelector("::-p-aria(Draw · ~$1.20)");
    await page.waitForSelector("::-p-text(press “Draw” again)");
    expect(await stage("paid")).toEqual([]);
    await dearer?.click();
    await expect.poll(() => stage("paid")).toMatchObject([{ story: "One. Of gold." }]);
  });

  test("the first press after writing counts, pays once, and waits for what was written", async () => {
    await show();
    await press("Edit");
    await page.keyboard.type(" Two."); // the area is higher than the text that takes its place
    await clickOn(page, "::-p-aria(Draw · ~4¢)", { count: 2, delay: 20 });
    await expect.poll(() => stage("paid")).toMatchObject([{ story: "One. Two." }]);
    await page.focus("::-p-aria(Draw · ~4¢)"); // the second click can fall beside it, where it was before
    // Calling `down` again without `up` sends repeats of a held key. All five together may pay
    // only once, which makes two payments with the one before.
    for (let n = 0; n < 5; n++) await page.keyboard.down("Enter"); // held down
    await page.keyboard.up("Enter");
    await expect.poll(() => stage("paid")).toHaveLength(2);
    // A button that is disabled while it has the focus would lose it. So it has to stay enabled,
    // yet refuse to pay, until the focus really moves on.
    await stage('busy = "It is being made"');
    await stage("redraw()");
    const held = await page.waitForSelector("button:focus");
    // Sent by hand, the event leaves `document.activeElement` on the button, just as when the
    // whole window loses the focus. The button has to tell this from a Tab that leads away.
    await held?.evaluate((button) => button.dispatchEvent(new FocusEvent("focusout", { bubbles: true })));
    expect(await held?.evaluate((button) => (button as HTMLButtonElement).disabled)).toBe(false); // only the window was left
    await page.keyboard.press("Enter"); // can't pay, and keeps the focus for what comes next
    await page.keyboard.press("Tab");
    expect(await held?.evaluate((button) => (button as HTMLButtonElement).disabled)).toBe(true);
    expect(await focus()).toBe("Height");
    await stage("busy = undefined");
    await stage("redraw()");
    await page.focus("[aria-label=Edit]");
    for (let n = 0; n < 2; n++) await page.keyboard.down("Tab"); // held down, it leads on past the button
    await page.keyboard.up("Tab");
    expect(await focus()).toBe("Height");

    await stage('problem = "the game is read-only"');
    await type("[aria-label=Height]", "2");
    // The press has to wait for the height first. As that save is refused, nothing is paid and the
    // notice names the text that is stuck.
    await press("Draw · ~4¢");
    const notice = await page.waitForSelector("[role=status] > *");
    expect(await notice?.evaluate((element) => element.textContent)).toBe(
      "“Draw” didn't start: “2” isn't saved: the game is read-only.",
    );
    expect(await stage("paid")).toHaveLength(2);
    expect(await stage("saveAll()")).toEqual(["“2” isn't saved: the game is read-only."]);
    await page.focus("[aria-label=Height]");
    // Dismissing the notice removes the button that has the focus. It has to go back to where it
    // came from, which is why Height is focused first.
    await page.focus("[aria-label=Dismiss]");
    await page.keyboard.press("Enter");
    await expect.poll(focus).toBe("Height");
  });

  test.each([
    {
      menu: "menu, opened by key",
      // Shift+F10 is the keyboard's way to the context menu, which takes over the keys until it is
      // closed.
      async open() {
        await page.focus("[aria-label=Height]");
        await page.keyboard.down("Shift");
        await page.keyboard.press("F10");
        await page.keyboard.up("Shift");
      },
    },
    {
      menu: "dropdown, closed by key",
      async open() {
        await clickOn(page, "[aria-label=Height]");
        // Only on a real screen the list has a window of its own, which keeps the release to itself.
        await page.$eval(":focus", (field) => field.dispatchEvent(new PointerEvent("pointerdown")));
      },
    },
  ])("after the browser's own $menu, a field that is left still says why it isn't saved", async ({ open }) => {
    await show();
    await open();
    await page.keyboard.press("Escape");
    await page.focus("[aria-label=Height]");
    await page.keyboard.type("25");
    await page.keyboard.press("Tab");
    await expect.poll(alerts).toEqual(["Not saved: 0.25 to 24 cells"]);
  });

  test("the second click of a double click doesn't reach what has moved to the place of the first", async () => {
    await show();
    await press("Edit");
    await page.keyboard.type("\n\n\n"); // the text that takes the area's place has no such lines
    const button = await page.$("::-p-aria(Draw · ~4¢)");
    // The point is taken while the area is still tall. Once the shorter text has replaced it, the
    // button has moved and something else lies there.
    const { x = 0, y = 0 } = (await button?.clickablePoint()) ?? {};
    await page.evaluate('heard = []; document.body.addEventListener("click", ({ detail }) => heard.push(detail))');
    await page.mouse.click(x, y);
    await page.waitForFunction(() => !document.querySelector("textarea"));
    // `clickCount: 2` sends one click marked as the second of a pair. It must not reach the body,
    // so `heard` stays at one entry, while the unmarked click after it gets through.
    await page.mouse.click(x, y, { clickCount: 2 });
    expect(await page.evaluate("heard")).toEqual([1]);
    await page.mouse.click(x, y);
    expect(await page.evaluate("heard")).toEqual([1, 1]);
    await expect.poll(() => stage("paid")).toHaveLength(1); // or the next test hears of it
  });

  test("a press counts although a line comes or goes above the button with it", async () => {
    // The 50 ms between press and release leave the page time to shift the button in the middle of
    // the click.
    const draw = () => clickOn(page, "::-p-aria(Draw · ~4¢)", { delay: 50 });
    await show();
    await press("Edit");
    await page.keyboard.type(" Two.");
    await stage('game = { ...stage.game, story: "Theirs." }');
    await stage("redraw()");
    await draw();
    await expect.poll(() => stage("paid")).toMatchObject([{ story: "One. Two." }]);

    await stage('problem = "the game is read-only"');
    await press("Edit");
    await page.keyboard.type(" Three.");
    await page.keyboard.press("Tab");
    await expect.poll(alerts).toHaveLength(1);
    // The save that the next press sets off will succeed, so the alert above the button vanishes
    // during the click.
    await stage("problem = undefined");
    await press("Edit");
    await draw();
    // The list has to match in length too; `{}` accepts the first payment as it is.
    await expect.poll(() => stage("paid")).toMatchObject([{}, { story: "One. Two. Three." }]);
  });

  // `height` is what the game holds afterwards. Left out, it is the 2 from before, as a refused
  // text must change nothing. No height at all is written as null, because undefined would fall
  // back to that 2.
  test.each([
    { typed: "2.6", height: 2.6 },
    { typed: "24.5", problem: "0.25 to 24 cells" },
    { typed: "1,5", problem: "write it like 1.5 or 1000" },
    { typed: "１２.５", height: 12.5 },
    { typed: "", height: null },
    { typed: "", keys: ["ArrowUp", "ArrowUp"], height: 3.5 },
  ])("a number: $typed $keys", async ({ typed, keys = [], height = 2, problem }) => {
    // The row with arrow keys starts without a height: two presses on the empty field have to end
    // at 3.5.
    await show({ height: keys.length > 0 ? undefined : 2 });
    await clickOn(page, "[aria-label=Height]", { count: 3 });
    await page.keyboard.press("Backspace");
    await page.keyboard.type(typed);
    for (const key of keys) await page.keyboard.press(key as "ArrowUp");
    await page.keyboard.press("Enter");
    await expect.poll(alerts).toEqual(problem ? [`Not saved: ${problem}`] : []);
    await expect.poll(async () => (await game()).height ?? null).toBe(height);
    if (!problem) return;
    await expect.poll(focus).toBe("Height"); // to put it right
    await show();
    expect(await stage("saveAll()")).toEqual([]); // what can't be saved any more holds up nothing
  });

  test("changes of a row build on each other, also when it is renamed on the way", async () => {
    await show();
    // Key, tick and value are changed without waiting for the saves in between. None may start
    // from an outdated row: "dash", 4 and true have to end as "blink", 7 and false, all in the
    // same row.
    await type("[aria-label=Key]", "blink");
    await press("In air");
    await type("[aria-label=Value]", "7");
    await page.keyboard.press("Tab");
    await expect
      .poll(async () => (await game()).abilities)
      .toEqual([{ key: "blink", value: 7, air: false }, ABILITIES[1]]);
    expect(await focus()).toBe("In air"); // the row is still the same one
  });

  test("a new row is written where it stands and saved once it is complete; the focus stays in the list", async () => {
    await show();
    await press("Add");
    await expect.poll(focus).toBe("Key");
    // A row without a key exists only on the screen; the game still has its two.
    expect((await game()).abilities).toHaveLength(2);
    await page.keyboard.type("glide");
    await page.keyboard.press("Tab");
    // Only the key was typed. The 1 and the tick come with the new row.
    await expect.poll(async () => (await game()).abilities[2]).toEqual({ key: "glide", value: 1, air: true });
    expect(await focus()).toBe("Value");

    await page.focus("[aria-label='Remove row 1']");
    await page.keyboard.press("Enter");
    await expect.poll(async () => (await game()).abilities.map(({ key }) => key)).toEqual(["swim", "glide"]);
    // The next row has moved up and is now number 1, so the same label means another button. Once
    // the list is empty, the focus falls to Add.
    await expect.poll(focus).toBe("Remove row 1");
    await page.keyboard.press("Enter");
    await expect.poll(async () => (await game()).abilities.map(({ key }) => key)).toEqual(["glide"]);
    await expect.poll(focus).toBe("Remove row 1");
    await page.keyboard.press("Enter");
    await page.waitForFunction(`document.activeElement.textContent === "Add"`); // nothing is left to remove
  });

  test("a key that is held down goes on where it was pressed, and does nothing where the focus has moved on", async () => {
    // If the key is already down, all three are repeats; otherwise the first is a real press. The
    // key is up afterwards.
    const repeat = async (key: "Enter" | "Space") => {
      for (let n = 0; n < 3; n++) await page.keyboard.down(key);
      await page.keyboard.up(key);
    };
    await show();
    await page.focus("[aria-label='Remove row 1']");
    await page.keyboard.down("Enter");
    await expect.poll(async () => (await game()).abilities).toEqual([ABILITIES[1]]);
    // Enter is still down from the removal, so only repeats arrive here, on the button of the row
    // that moved up. They must not remove it as well.
    await repeat("Enter");
    await stage("saveAll()");
    expect((await game()).abilities).toEqual([ABILITIES[1]]);

    const written = () => page.$eval("textarea", ({ value }) => value);
    await page.focus("[aria-label=Edit]");
    await page.keyboard.down("Enter");
    await page.waitForSelector("textarea:focus");
    await repeat("Enter");
    expect(await written()).toBe("One.");
    // Pressed anew inside the area, the same keys do write: three line breaks, then three blanks.
    for (const key of ["Enter", "Space"] as const) await repeat(key);
    expect(await written()).toBe("One.\n\n\n   ");
  });

  test("a new row that is filled in, or removed, faster than it is saved is there once, or not at all", async () => {
    await show();
    // With answers this late, the value is typed while the row itself is still being saved.
    await stage("answerMs = 400");
    await press("Add");
    await page.keyboard.type("glide");
    await page.keyboard.press("Tab");
    await page.keyboard.type("7"); // over the 1, which Tab has selected
    await page.keyboard.press("Tab");
    await stage("saveAll()");
    expect((await game()).abilities.slice(2)).toEqual([{ key: "glide", value: 7, air: true }]);

    await press("Add");
    await page.keyboard.type("slam");
    await page.keyboard.press("Enter");
    // "slam" is on its way to the game when it is removed. Its late answer must not bring the row
    // back.
    await press("Remove row 4");
    await stage("saveAll()");
    await expect.poll(async () => (await game()).abilities.map(({ key }) => key)).toEqual(["dash", "swim", "glide"]);
  });

  test("a box in a row that can't be ticked says why", async () => {
    await show();
    await stage('problem = "the game is read-only"');
    await press("In air");
    await expect.poll(alerts).toEqual(["Not saved: the game is read-only"]);
    await stage("problem = undefined");
    await press("In air");
    // The tick was true from the start and the refused press left it so; this second press makes
    // it false.
    await expect.poll(async () => (await game()).abilities[0]?.air).toBe(false);
    expect(await alerts()).toEqual([]);
  });

  test("a name for something new counts when its field is left, once, and a refused one stays", async () => {
    const keys = async () => (await game()).abilities.map(({ key }) => key).slice(2);
    await show();
    await press("Add by name");
    await page.keyboard.type("glide");
    await page.keyboard.press("Enter");
    // Enter has already sent the name, and leaving the field would send it again. Only one "glide"
    // may arrive.
    await clickOn(page, "[aria-label=Height]"); // before the answer is there
    await expect.poll(keys).toEqual(["glide"]);

    await press("Add by name");
    await page.keyboard.type("slam");
    await clickOn(page, "[aria-label=Height]");
    await expect.poll(keys).toEqual(["glide", "slam"]);
    // The answer arrives after the click, and mustn't pull the focus away from where the user
    // went.
    expect(await focus()).toBe("Height");
    await page.waitForSelector("input[placeholder=wall_jump]", { hidden: true });

    await press("Add by name");
    await page.keyboard.type("hover");
    await stage('problem = "the game is read-only"');
    // Nobody has left the field yet, so `saveAll` has to include what is still being typed and
    // report its refusal.
    expect(await stage("saveAll()")).toEqual(["“hover” isn't saved: the game is read-only."]);
    await expect.poll(alerts).toEqual(["Not saved: the game is read-only"]);
    expect(await page.$eval("input[placeholder=wall_jump]", (field) => field.value)).toBe("hover");
  });

  test("what breaks in a section leaves the page alone, and can be tried again", async () => {
    await show();
    await stage("broken = true");
    await stage("redraw()");
    expect(await alerts()).toEqual([expect.stringContaining("no such picture")]);
    expect(await page.$("[aria-label=Height]")).not.toBeNull();
    await stage("broken = false");
    await stage("redraw()");
    // Drawing again once the cause is gone doesn't restore the section by itself: the button is
    // still there to be pressed.
    await press("Try again");
    expect(await page.$eval("[aria-label=Fragile]", (section) => section.textContent)).toContain("whole");
  });
});

describe("overlays", () => {
  beforeAll(() => setStage("overlay-stage"));

  const show = (scene: string, props = {}) => stage(`show("${scene}", ${JSON.stringify(props)})`);
  // An element without text, such as an input, gives "" and is named by its tag. This is where
  // "INPUT" in the expectations comes from.
  const focus = () => page.evaluate(() => document.activeElement?.textContent || document.activeElement?.tagName);
  // A panel without a label appears as null, which in these tests is the menu.
  const open = () => page.$$eval("[role=dialog], [role=menu]", (panels) => panels.map((panel) => panel.ariaLabel));
  const press = (name: string) => clickOn(page, `::-p-aria(${name})`);

  /** The panel's left, top and width, and its height, once it has come to rest. */
  async function box(panel: string): Promise<number[]> {
    // Measured during an animation, the box would still be on its way to its place.
    await page.waitForFunction(`!document.getAnimations().length && document.querySelector("${panel}")`);
    const { x, y, width, height } = await page.$eval(panel, (element) => element.getBoundingClientRect().toJSON());
    return [x, y, width, height];
  }

  // The panel's own frame adds 10 px to the height of its content.
  test.each([
    { say: "below, at the start", at: [300, 100], height: 190, box: [300, 126, 260, 200] },
    { say: "at the end", at: [300, 100], align: "end", width: 200, height: 90, box: [180, 126, 200, 100] },
    { say: "held 8 px inside the left edge", at: [20, 100], align: "end", height: 90, box: [8, 126, 260, 100] },
    { say: "held 8 px inside the right edge", at: [1000, 100], height: 90, box: [832, 126, 260, 100] },
    { say: "above, where there is more room", at: [300, 560], height: 290, box: [300, 254, 260, 300] },
    {
      say: "below, where neither side has room but below has more",
      at: [300, 200],
      height: 900,
      box: [300, 226, 260, 446],
    },
    { say: "no higher than 70% of the window", at: [300, 30], height: 900, box: [300, 56, 260, 476] },
  ])("a popover opens $say", async ({ at: [left, top], height, box: expected, align, width }) => {
    await show("Placed", { left, top, height, align, width });
    await press("Open");
    // The window is 1100 by 680 with 8 px kept free at its edges: 1100 - 8 - 260 = 832 for the
    // left, 680 - 8 - 226 = 446 for the height, and 70% of 680 is 476. Aligned at the end, the
    // panel's right edge, 180 + 200 = 380, is that of the control.
    expect(await box("[role=dialog]")).toEqual(expected);
  });

  test("a popover keeps its presses to itself, and goes as soon as the pointer is pressed elsewhere", async () => {
    await show("Placed", { left: 300, top: 100, height: 100 });
    await press("Open");
    expect(await stage("heard")).toEqual(["card"]); // the control itself is part of the card
    await clickOn(page, "[data-content]");
    expect(await stage("heard")).toEqual(["card"]);
    await page.mouse.move(900, 600);
    // Not released yet: the panel has to go on the press itself, without waiting for a click.
    await page.mouse.down();
    await page.waitForFunction(() => !document.querySelector("[role=dialog]"));
    await page.mouse.up();
  });

  test("Escape closes one thing at a time, and the focus goes back", async () => {
    const state = () => Promise.all([open(), focus()]);
    await show("Stacked");
    await press("First");
    await page.keyboard.type("er");
    await page.keyboard.press("Escape");
    expect([await open(), await stage("heard")]).toEqual([["First"], []]); // the key was the field's
    await Promise.all(Array.from({ length: 9 }, () => page.keyboard.press("Tab"))); // several in one frame
    await expect.poll(() => page.$("[role=dialog] :focus")).not.toBeNull();

    await press("More");
    await expect.poll(state).toEqual([["First", null], "Ask"]);
    await page.keyboard.press("Escape");
    await expect.poll(state).toEqual([["First"], "More"]);

    await press("More");
    await press("Ask");
    await expect.poll(state).toEqual([["First", "Second"], "INPUT"]);
    await page.keyboard.press("Escape"); // leaves the field, and with it the dialog's own keys
    await page.keyboard.press("Escape");
    // The second dialog was opened from a menu row that no longer exists, so the focus goes back
    // to the button that opened the menu.
    await expect.poll(state).toEqual([["First"], "More"]);

    await press("More");
    await press("Ask");
    await expect.poll(state).toEqual([["First", "Second"], "INPUT"]);
    await page.keyboard.press("Escape"); // the field's
    // The repeats may close only the second dialog. The first stays until Escape is pressed anew.
    for (let n = 0; n < 5; n++) await page.keyboard.down("Escape"); // held down
    await page.keyboard.up("Escape");
    await expect.poll(state).toEqual([["First"], "More"]);
    await page.keyboard.press("Escape");
    await expect.poll(state).toEqual([[], "First"]);
  });

  test.each([
    ["dialog", "Stacked", "First"],
    ["menu", "More", null],
  ])("a button that is double-clicked opens its %s, and doesn't close it again", async (_, scene, label) => {
    await show(scene);
    await clickOn(page, "button", { count: 2 });
    await expect.poll(open).toEqual([label]);
    await page.mouse.click(5, 600);
    await expect.poll(open).toEqual([]);
  });

  test("the second click of a double-clicked answer doesn't reach what lies beneath", async () => {
    await show("Questions");
    await page.evaluate(`document.body.addEventListener("click", ({ target }) => {
      if (!target.closest("[role=dialog], [role=alertdialog]")) stage.heard.push("beneath");
    })`);
    await stage(`ask({ title: "one", confirm: "Yes" })`);
    const yes = await page.waitForSelector("::-p-aria(Yes)");
    await yes?.click({ count: 2, delay: 30 });
    await expect.poll(open).toEqual([]);
    expect(await stage("heard")).toEqual(["one true"]);
    // An ordinary click has to get through again: only the rest of the double click is held back.
    await page.mouse.click(5, 600);
    expect(await stage("heard")).toEqual(["one true", "beneath"]);
  });

  test("a panel stays open when its last row, which has gone by the second click, is double-clicked", async () => {
    await show("Rows");
    await press("Open");
    const row = await page.waitForSelector("::-p-aria(two)");
    // The place is noted beforehand, because the row is gone by the second click.
    const { x = 0, y = 0 } = (await row?.clickablePoint()) ?? {};
    await page.evaluate("stage.heard = []");
    await page.mouse.click(x, y, { count: 2, delay: 30 });
    expect([await stage("heard"), (await open()).length]).toEqual([["two"], 1]);
    await page.mouse.click(x, y);
    await expect.poll(open).toEqual([]);
  });

  test("a yes never reaches a question that took the place of another", async () => {
    await show("Questions");
    const ask = (title: string) => stage(`ask({ title: "${title}", confirm: "Yes" })`);
    await ask("one");
    // The button is pressed for "one" and released over "two". That must not answer "two", and
    // "one", which was replaced, counts as a no.
    await page.locator("::-p-aria(Yes)").hover();
    await page.mouse.down();
    await ask("two");
    await page.mouse.up();
    expect(await stage("heard")).toEqual(["one false"]);

    await page.keyboard.down("Enter");
    await ask("three");
    // The first Enter said yes to "two". Its repeats arrive while "three" is open and must not
    // answer it; only a new press does.
    await page.keyboard.down("Enter"); // held down
    await page.keyboard.up("Enter");
    expect(await stage("heard")).toEqual(["one false", "two true"]);
    await page.keyboard.press("Enter");
    expect(await stage("heard")).toEqual(["one false", "two true", "three true"]);
  });

  test("a double click looks closer at a picture, and two quick presses on a button are only that", async () => {
    const src = await page.evaluate(() => {
      const canvas = Object.assign(document.createElement("canvas"), { width: 400, height: 300 });
      return canvas.toDataURL();
    });
    await show("Picture", { src });
    const scale = () => page.$eval("[role=dialog]", (viewer) => viewer.textContent?.match(/\d+%/)?.[0]);
    const picture = await page.waitForSelector("[role=dialog] img:not([hidden])");
    expect(await scale()).toBe("100%");
    await picture?.click({ count: 2 });
    expect(await scale()).toBe("200%");
    await clickOn(page, "[aria-label='Zoom in (+)']", { count: 2 });
    // 200% times 1.5 twice is 450%, so both clicks count as single steps and the pair isn't taken
    // for a double click on the picture.
    expect(await scale()).toBe("450%");
  });

  test("a menu opens in the corner, goes round by keyboard and says why a row can't be chosen", async () => {
    await show("Menu", { x: 1090, y: 670 });
    const [left = 0, top = 0, width = 0, height = 0] = await box("[role=menu]");
    // Opened at 1090, 670 the menu would run out of the window. It is moved until its corner is 8
    // px from both edges of the 1100 by 680 window.
    expect([left + width, top + height]).toEqual([1092, 672]);
    const rows = [await focus()];
    for (const key of ["ArrowUp", "ArrowDown", "ArrowDown"] as const) {
      await page.keyboard.press(key);
      rows.push(await focus());
    }
    expect(rows).toEqual(["Open", "Delete", "Open", "Delete"]);

    const tip = () =>
      page.waitForSelector("[role=tooltip]").then((element) => element?.evaluate((box) => box.textContent));
    await page.hover("[role=menuitem]:disabled");
    expect(await tip()).toBe("It isn't built yet");
    await page.hover("[role=menuitem]:enabled");
    // The tooltip of the row before may still be there, so the wait is for the new text and not
    // just for a tooltip.
    await page.waitForFunction(() => document.querySelector("[role=tooltip]")?.textContent === "Design it");
    // The row under the pointer has its title emptied, or the browser would add a tooltip of its
    // own. The row that was left has got its title back.
    expect(await page.$$eval("[title]", (rows) => rows.map((row) => row.getAttribute("title")))).toEqual([
      "It isn't built yet",
      "",
    ]);
    // A change of the window's size has to close the menu, whose place was worked out for the old
    // one.
    await page.setViewport({ width: 1000, height: 680 });
    await page.waitForFunction(() => !document.querySelector("[role=menu]"));
  });
});
