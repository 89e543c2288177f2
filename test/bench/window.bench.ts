import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "puppeteer-core";
import { findBrowser } from "../../src/main/desktop/browser.ts";
import { AS_ROOT } from "../../src/main/desktop/call-window.ts";
import { type Folders, newUser, runStudio, startStudio, studioPage } from "../studio.ts";
import { addGame, generatedGame } from "./generated-game.ts";
import { busy, middle, type Report } from "./measure.ts";

const GAMES = 300;
/** A browser's helpers go after it, and would slow down whatever starts meanwhile. */
const GONE_MS = 500;

/** The studio as its user feels it: how soon the window is there, and how long its page is held up. */
export async function bench(report: Report): Promise<void> {
  delete process.env.NODE_EXTRA_CA_CERTS; // a user's Node has no such file to read first
  await using user = await newUser();
  const small = generatedGame(20);
  for (let n = 0; n < GAMES; n++) await addGame(user, `game-${n}`, { ...small, title: `Game ${n}` });
  await addGame(user, "large", generatedGame(2000));
  await addGame(user, "usual", generatedGame(1000));

  // In turns with a browser that shows nothing: the machine's own share of it.
  const nothing = createServer((_, response) => response.setHeader("content-type", "text/html").end("<p>Nothing"));
  await once(nothing.listen(0, "127.0.0.1"), "listening");
  const address = `http://127.0.0.1:${(nothing.address() as AddressInfo).port}/`;
  const starts: number[] = [];
  const bare: number[] = [];
  const homes: number[] = [];
  for (let round = 0; round < 6; round++) {
    bare.push(await untilBare(user, address));
    const since = Date.now();
    const studio = await startStudio(user);
    starts.push((await seenAt(studio.page)) - since);
    homes.push(await untilShown(studio.page, `Game ${GAMES - 1}`));
    await studio.quit();
  }
  nothing.close();
  report("start.window.cold", starts.shift() as number, "ms");
  report("start.window.warm", middle(starts), "ms");
  report("start.window.bare-browser", middle(bare.slice(1)), "ms");
  report("start.browser-called", await untilBrowser(user), "ms");
  report(`home.${GAMES}-unseen`, homes.shift() as number, "ms");
  report(`home.${GAMES}`, middle(homes), "ms");

  const studio = await startStudio(user);
  const { page } = studio;
  report("bridge.call", await page.evaluate(callTime), "ms");
  report("state.5mb.page-held", await page.evaluate(longestHold), "ms");
  await page.evaluate(async () => void (await plumora.projects.open("usual")));
  const pushes = await busy(page, () => page.evaluate(editOften));
  report("state.changed.page-busy", pushes / 50, "ms");
  report("type.key.page-busy", await keyTime(page), "ms");
  await studio.quit();
}

/** When the browser had first drawn something of its page. */
async function seenAt(page: Page): Promise<number> {
  const drawn = await page.waitForFunction(() => {
    const [paint] = performance.getEntriesByName("first-contentful-paint");
    return paint && performance.timeOrigin + paint.startTime;
  });
  return (await drawn.jsonValue()) as number;
}

/** A browser that is given nothing but a page to show, until that can be seen. */
async function untilBare({ userData }: Folders, address: string): Promise<number> {
  const profile = join(userData, "bare", "window");
  await rm(join(profile, "DevToolsActivePort"), { force: true });
  const args = ["--headless=new", "--no-first-run", `--user-data-dir=${profile}`, `--app=${address}`, ...AS_ROOT];
  const since = Date.now();
  const program = spawn(findBrowser() ?? "", ["--remote-debugging-port=0", ...args], { stdio: "ignore" });
  const page = await studioPage({ userData: join(userData, "bare") }, { process: program, output: () => "" }, address);
  const time = (await seenAt(page)) - since;
  program.kill("SIGKILL");
  await once(program, "exit");
  await wait(GONE_MS);
  return time;
}

/** From the program's start, Node's own included, until all is ready for the window and its browser is called. */
async function untilBrowser(user: Folders): Promise<number> {
  const browser = join(user.userData, "browser");
  await writeFile(browser, `#!/bin/sh\ntouch "${browser}-called"\nexec sleep 5\n`, { mode: 0o755 });
  const since = performance.now();
  const studio = runStudio(user, { PLUMORA_BROWSER: browser });
  while (!existsSync(`${browser}-called`)) await wait(1);
  const time = performance.now() - since;
  studio.process.kill("SIGKILL");
  await studio.ended;
  return time;
}

/** Runs in the page: the whole way of a call with a small answer, there and back. */
async function callTime(): Promise<number> {
  const calls = 500;
  const since = performance.now();
  for (let n = 0; n < calls; n++) await plumora.projects.close();
  return (performance.now() - since) / calls;
}

/** Runs in the page: how long at most it can do nothing else while a game of 5 MB arrives. */
async function longestHold(): Promise<number> {
  let longest = 0;
  let last = performance.now();
  const { port1, port2 } = new MessageChannel();
  port1.addEventListener("message", () => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
    port2.postMessage(null);
  });
  port1.start();
  port2.postMessage(null);
  await plumora.projects.open("large");
  await new Promise((wake) => setTimeout(wake));
  port1.close();
  return longest;
}

async function editOften(): Promise<void> {
  for (let n = 0; n < 50; n++) {
    await plumora.project.edit("usual", { type: "node.update", id: `n_${n}`, patch: { description: `${n}` } });
  }
}

/** The page's own time for a key that is typed in the title of the game on screen. */
async function keyTime(page: Page): Promise<number> {
  await page.click("[data-games=tiles] [data-game=usual]", { count: 2 });
  await page.locator("header input").click();
  const title = "The Keeper of the Last Light ";
  const type = () => page.keyboard.type(title, { delay: 20 }); // time for each key to be drawn, as with people
  await type(); // the first keys compile
  return (await busy(page, type)) / title.length;
}

/** From the page's own start to the moment when a game's name is on the screen. */
async function untilShown(page: Page, name: string): Promise<number> {
  const isThere = `document.body.textContent.includes(${JSON.stringify(name)}) && performance.now()`;
  const shown = await page.waitForFunction(isThere, { polling: "mutation" });
  return (await shown.jsonValue()) as number;
}
