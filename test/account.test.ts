/*
 * Runs the studio in puppeteer pages against an account server started by the test, from signing
 * in to a game shared by two users' folders. The window is worked by keyboard through `press`,
 * while steps that aren't about the window go through `plumora` inside the page. The browser's
 * part is played by `fetch`, with the address that the studio wanted to open. What happens in the
 * studio takes its own time, so most steps wait for a text or poll before the next one.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { expect, test } from "vitest";
import { type AccountServer, startAccountServer } from "./account/server.ts";
import { waitFor } from "./hands.ts";
import { type Folders, newUser, startStudio } from "./studio.ts";

/** Moves by Tab to what is called so, and presses it. */
async function press(page: Page, name: string): Promise<void> {
  // A string, so it runs in the page as it stands. The three are ways a control can carry its
  // name, and the beginning of any of them is enough for a match.
  const focused = "[document.activeElement.ariaLabel, document.activeElement.innerText, document.activeElement.title]";
  for (let n = 0; n < 60; n++) {
    const names = (await page.evaluate(focused)) as (string | null)[];
    // The focused element is looked at before Tab is pressed, so the search goes on from wherever
    // the last step left the focus.
    if (names.some((known) => known?.trim().startsWith(name))) return page.keyboard.press("Enter");
    await page.keyboard.press("Tab");
  }
  throw new Error(`Tab never came to "${name}"`);
}

async function startSignedOut(user: Folders, server: AccountServer) {
  // The file lies beside the user's data folder, so each user has one of their own. Until it
  // exists `opened` gives an empty text, which lets a poll go on instead of failing.
  const pages = join(user.userData, "..", "opened");
  const studio = await startStudio(user, { PLUMORA_ACCOUNT_SERVER: server.url, PLUMORA_OPEN_URLS: pages });
  /** The last page that the studio has opened in the user's browser. */
  const opened = async () => (await readFile(pages, "utf8").catch(() => "")).trim().split("\n").at(-1) ?? "";
  return { ...studio, opened };
}

test("who has no program that opens web pages signs in on the one that the window names", async () => {
  await using server = await startAccountServer();
  await using user = await newUser();
  const { page, quit } = await startStudio(user, { PLUMORA_ACCOUNT_SERVER: server.url, BROWSER: "false", DISPLAY: "" });
  await press(page, "Not signed in");
  await press(page, "Sign in");
  await press(page, "Not signed in");
  await waitFor(page, "No program here opens web pages.");
  const address = await page.$eval("code", (code) => code.textContent);
  // With `as` in the address the connect page answers with a redirect to the studio's callback,
  // and `fetch` follows it. That is how the code gets back without a browser.
  await fetch(`${address}&as=plan`);
  await waitFor(page, "pia@example.com");
  await quit();
});

test("one account keeps a game on two computers, whatever happens to them", async () => {
  await using server = await startAccountServer();
  await using ann = await newUser();
  const one = await startSignedOut(ann, server);
  await press(one.page, "Not signed in");
  await press(one.page, "Sign in");
  await expect.poll(one.opened).toContain("/connect?");
  await press(one.page, "Not signed in");
  await press(one.page, "Cancel");
  await press(one.page, "Not signed in");
  await press(one.page, "Settings");
  await waitFor(one.page, "Signing in was cancelled.");
  await press(one.page, "Sign in");
  // Two sign-ins leave two lines, and the line break after the second makes three parts. Without
  // this wait `opened` could still give the address of the sign-in that was cancelled.
  await expect
    .poll(async () => (await readFile(join(ann.userData, "..", "opened"), "utf8")).split("\n").length)
    .toBe(3);
  await fetch(`${await one.opened()}&as=plan`);
  await waitFor(one.page, "pia@example.com");
  await waitFor(one.page, "Pro plan");
  await press(one.page, "Done");

  await one.page.evaluate(async () => {
    const { id } = await plumora.projects.create();
    await plumora.project.edit(id, { type: "rename", title: "Last Light" });
    await plumora.projects.close();
    dispatchEvent(new Event("focus"));
  });
  await waitFor(one.page, "Last Light");
  await press(one.page, "More");
  await press(one.page, "Keep in your account");
  await one.page.waitForSelector("[aria-label='Kept in your account']");

  await using ben = await newUser();
  const two = await startSignedOut(ben, server);
  // Reads the number out of the visible text; 0 stands for a text that isn't there. The backslash
  // is doubled because the expression is itself a string.
  const toFix = () => two.page.evaluate("Number(/Setup: (\\d+) to fix/.exec(document.body.innerText)?.[1] ?? 0)");
  // The count has to be on the screen before it is kept, or the comparison after signing in would
  // start from 0.
  await expect.poll(toFix).toBeGreaterThan(0);
  const signedOut = Number(await toFix());
  // `void` keeps `evaluate` from waiting for the sign-in, which can't end before the `fetch`
  // further down.
  await two.page.evaluate(() => void plumora.account.signIn());
  await expect.poll(two.opened).toContain("/connect?");
  await fetch(`${await two.opened()}&as=plan`);
  await expect.poll(toFix).toBe(signedOut - 1);
  await press(two.page, "Last Light"); // in the account, and soon here
  await two.page.waitForSelector("h1 textarea, h1 input, header input");
  // The function runs in the page and can't see the test's variables, so the title is handed over
  // as an argument.
  const rename = (page: Page, title: string) =>
    page.evaluate(async (title) => {
      const [game] = await plumora.projects.list();
      await plumora.project.edit(game?.id ?? "", { type: "rename", title });
    }, title);
  await rename(two.page, "First Light");
  server.trouble.delayMs = 500;
  // The process may be killed only once the server has got the request with the one change;
  // earlier, nothing would have been interrupted.
  await expect.poll(() => server.received.at(-1)?.body?.changes).toHaveLength(1);
  two.process.kill("SIGKILL"); // in the middle of telling the account
  // The next start uses the same folders, so the killed process must be gone first.
  await two.ended;
  server.trouble.delayMs = 0;

  const again = await startStudio(ben, { PLUMORA_ACCOUNT_SERVER: server.url });
  const titleOf = (page: Page) =>
    page.evaluate(async () => {
      const [game] = await plumora.projects.list();
      return (await plumora.projects.open(game?.id ?? "")).design.title;
    });
  // Asked once, without polling: the new title must have outlived the kill on this computer. The
  // other computer learns of it through the account, so there it is polled.
  expect(await titleOf(again.page)).toBe("First Light");
  await one.quit();
  const back = await startStudio(ann, { PLUMORA_ACCOUNT_SERVER: server.url });
  await expect.poll(() => titleOf(back.page)).toBe("First Light");
  await Promise.all([again.quit(), back.quit()]);
});
