/*
 * Breaks into conversations in different ways and looks at what is still there: the studio is
 * killed or quit, the page is loaded anew, the user goes to another view, or the connection is
 * switched off. Each test plans what the partner will do, sends a message, and interrupts at a
 * moment that it knows from a text on the page. Long waits in a plan keep a reply unfinished for
 * that long. The next studio gets the same folders and the same agents' environment, so what it
 * shows must have been kept outside the one before.
 */
import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "puppeteer-core";
import { describe, expect, test } from "vitest";
import type { Agents } from "./agent/install.ts";
import { clickOn, press, settled, tabTo, waitFor } from "./hands.ts";
import { type Folders, newUser, type Studio, startStudio } from "./studio.ts";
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

/** The next studio, with the game open again that one had when it was killed. */
async function afterKill({ process, ended }: Pick<Studio, "process" | "ended">, user: Folders, agents: Agents) {
  // SIGKILL gives the studio no chance to save on its way out, so what comes back had been written
  // before.
  process.kill("SIGKILL");
  // The next studio uses the same folders, so the old one has to be gone first.
  await ended;
  const next = await startStudio(user, agents.env);
  await tabTo(next.page, "Open");
  await press(next.page, "Enter");
  return next;
}

describe.skipIf(process.platform === "win32")("a conversation that is interrupted", () => {
  test("an idea becomes a document that both write in, and nothing is missing when the studio is killed", async () => {
    await using user = await newUser();
    const { page, agents, ...first } = await beginTalking(user);
    // The second section is held back for two seconds, which gives the user time to begin a
    // section of their own before it lands.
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
    // Two files were dropped and one picture arrives: the one that only claimed to be a picture
    // was left out.
    expect(await agents.heard()).toMatchObject([{ pictures: 1 }]);
    await tabTo(page, "From above"); // from the composer round to the card
    await press(page, "Space");
    await tabTo(page, "Send answers");
    await press(page, "Enter");

    await waitFor(page, "Now you.");
    await clickOn(page, "[contenteditable] > section:last-child");
    await press(page, "Control+End");
    // Stops in the middle of a sentence on purpose. The partner's section lands now, and the rest
    // is typed after it.
    await page.keyboard.type("\n# Sound\nWaves, ");
    await waitFor(page, "An island a night.");
    await page.keyboard.type("and a horn.");
    await isOver(page);
    // "Waves, and a horn." has to be one line, so the partner's section neither moved the cursor
    // nor split the text. Both lists are sorted because the order of the sections isn't what is
    // checked.
    expect((await lines(page)).sort()).toEqual(
      ["An island a night.", "Levels", "Seen from above.", "Sound", "The game", "Waves, and a horn."].sort(),
    );

    // Of what the partner has written one part is kept, and one taken back.
    await waitFor(page, "2 changes · 2 pending");
    await clickOn(page, button("The game", "Keep"));
    await waitFor(page, "2 changes · 1 pending");
    await clickOn(page, button("Levels", "Undo"));
    await waitFor(page, "Kept 1 · undid 1");
    // Polled, because the document can follow a moment after the count of changes.
    await expect.poll(() => lines(page)).not.toContain("Levels");

    // The second part would take a minute, so the studio is killed in the middle of this reply.
    await agents.plan({ say: "So far so good, ", pace: 10, goesOn: true }, { say: "and never said.", wait: 60_000 });
    await say(page, "Go on");
    await waitFor(page, "So far so good,");
    // Typed but not sent: a draft has to survive the kill as well.
    await page.keyboard.type("Half a mess");
    const second = await afterKill(first, user, agents);
    await waitFor(second.page, "So far so good,");
    await waitFor(second.page, "Kept 1 · undid 1");
    expect(await composer(second.page)).toBe("Half a mess");
    // What was undone stays undone: "Levels" and its line don't come back, while the kept section
    // and the user's own do.
    expect((await lines(second.page)).sort()).toEqual(
      ["Seen from above.", "Sound", "The game", "Waves, and a horn."].sort(),
    );
    await second.quit();
  });

  test("a page that is loaded anew leaves a running reply its work, and a question outlives the studio", async () => {
    await using user = await newUser();
    const { page, agents, ...first } = await beginTalking(user);
    // The plan ends with the question, so the reply is still running and waits for an answer when
    // the page goes.
    await agents.plan(
      section("The game", "Seen from above."),
      { call: "checkpoint", input: { title: "Its first part" } },
      { call: "ask_user", input: { questions: [CAMERA] } },
    );
    await say(page, "The last lighthouse");
    await waitFor(page, CAMERA.question);
    // Only the page starts anew; the studio's process and the reply in it go on.
    await page.reload();
    await waitFor(page, "Recent");
    await tabTo(page, "Open");
    await press(page, "Enter");
    await waitFor(page, CAMERA.question);
    // Puts the click in the chat and outside the document, so the undo keys are pressed from
    // there.
    await clickOn(page, "[role=log]");
    await press(page, "Control+z");
    // There is no text to wait for when nothing should happen, so an undo gets half a second in
    // which it would show.
    await wait(500);
    expect(await lines(page)).toContain("Seen from above.");
    const second = await afterKill(first, user, agents);
    await waitFor(second.page, "Stopped before it finished.");
    // The reply that asked is gone with its studio, so the answer starts a new one, which needs
    // its own plan.
    await agents.plan({ say: "From above, then." });
    await clickOn(second.page, `::-p-xpath(//button[contains(., "From above")])`);
    await clickOn(second.page, "::-p-text(Send answers)");
    await waitFor(second.page, "From above, then.");
    // The answer reaches the partner together with what it answers, since the new reply has to
    // make sense of it.
    expect((await heard(agents)).at(-1)).toBe("Camera: From above");

    // A failure over the login has to offer the way to the settings, not just its message.
    await agents.plan({ fail: "Please run /login" });
    await say(second.page, "Go on");
    await clickOn(second.page, "::-p-text(Open settings)");
    await second.page.waitForSelector("[role=dialog][aria-label=Settings]");
    await second.quit();
  });

  test("who looks elsewhere is told what waits for them, and finds what they had begun and what went wrong", async () => {
    await using user = await newUser();
    const { page, agents, ...first } = await beginTalking(user);
    const leave = async () => {
      await clickOn(page, "[title='All games']");
      await waitFor(page, "Recent");
    };
    // Takes the page as an argument because it serves the second studio too, while leave() knows
    // only the first one's page.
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
    // What is typed into a field is its value and not part of the page's innerText, so waitFor
    // can't see it.
    await page.waitForFunction(
      "document.querySelector('[aria-label^=\"Your own words\"]')?.value === 'like an old map'",
    );
    await clickOn(page, "::-p-text(Send answers)");
    await waitFor(page, "Written.");

    // The user cuts everybody off, and nobody goes on trying.
    await agents.plan({ say: "So far so good, ", goesOn: true }, { say: "and never said.", wait: 60_000 });
    await say(page, "Go on");
    await waitFor(page, "So far so good,");
    await press(page, "Control+,");
    await waitFor(page, "they stop while it's off");
    await clickOn(page, "::-p-text(Let AI apps on this computer connect)");
    // Reads textContent, which holds a text even where it isn't shown, as the settings are open
    // now.
    await page.waitForFunction(
      "document.querySelector('[role=log]').textContent.includes('Stopped before it finished.')",
    );
    // Waits until the switch is off and no longer busy, so that the count below is taken after the
    // cut is complete. The >>> reaches into shadow roots.
    await page.waitForSelector(
      "::-p-xpath(//label[contains(., 'Let AI apps')]) >>> input:not(:checked, [aria-busy=true])",
    );
    // One for the first message and one for "Go on". A third would mean that something had tried
    // again.
    expect(await agents.heard()).toHaveLength(2);
    await settled(page); // what it says has changed the page around it
    await clickOn(page, "::-p-text(Let AI apps on this computer connect)");
    // The connection has to be good again before the next message is sent.
    await page.waitForSelector("[role=status] [data-state=good]");
    await clickOn(page, "::-p-xpath(//button[.='Done'])");

    await agents.plan({ fail: "You've hit your limit.", wait: 1000 });
    await say(page, "Go on");
    await leave();
    // Longer than the one second before the failure, so it strikes while the user is away from the
    // game.
    await wait(2000);
    await comeBack(page);
    await waitFor(page, "You've hit your limit.");
    await first.quit();
    // The first studio quits in good order this time, and the next one still has to tell what went
    // wrong.
    const second = await startStudio(user, agents.env);
    await comeBack(second.page);
    await waitFor(second.page, "You've hit your limit.");

    // However often a new chat is asked for, there is one that is empty.
    const focused = () => second.page.evaluate("document.activeElement.ariaLabel");
    // The second round asks for a new chat while the first one is still empty, and the composer
    // has to get the focus both times.
    for (let times = 0; times < 2; times++) {
      await second.page.focus("[aria-label=Assistant] header button");
      await press(second.page, "Enter");
      await tabTo(second.page, "New chat");
      await press(second.page, "Enter");
      await expect.poll(focused).toBe(COMPOSER);
    }
    const chats = "plumora.projects.list().then(([game]) => plumora.threads.list(game.id))";
    const ids = (await second.page.evaluate(chats)) as { id: string }[];
    // Asked for twice, yet one id begins with "t_": the empty chat is used again.
    expect(ids.filter(({ id }) => id.startsWith("t_"))).toHaveLength(1);
    await second.quit();
  });
});
