import { type ChildProcess, execFile } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { promisify } from "node:util";
import type { Browser, ConnectionTransport, Target } from "puppeteer-core";
import { browserEnvironment, endBrowser, withUsual } from "./call-window.ts";
import { FIRST_ADDRESS } from "./listen.ts";

/**
 * Starts a browser that this process alone steers, over a pipe: no port is open that another program could use. It ends
 * when this process does.
 */
export async function launchBrowser(browser: string, args: string[], headless: boolean): Promise<Browser> {
  const { default: puppeteer } = await import("puppeteer-core"); // a tenth of a second, which start-up can use better
  const started = await puppeteer.launch({
    executablePath: browser,
    pipe: true,
    defaultViewport: null,
    // Its own defaults are for tests: they say "controlled by automated test software" and keep hidden pages busy.
    ignoreDefaultArgs: true,
    args: ["--remote-debugging-pipe", ...withUsual(args, headless)],
    env: browserEnvironment(),
    handleSIGINT: false, // the studio saves first
    handleSIGTERM: false,
    handleSIGHUP: false,
  });
  handOnLinks(started, browser);
  return started;
}

/** A page without an address for so long won't get one by itself: at first none has. */
const STOPPED_MS = 1000;
/** A browser that opens no window for so long has none to open. */
const WINDOW_LIMIT_MS = 60_000;

/** Takes a browser in hand that `callWindow` has started, and gives its window's page. One that fails is ended. */
export async function steer(program: ChildProcess): Promise<Target> {
  // Its part for steering alone: the other, which finds and starts browsers, takes longer to load than all of the studio.
  const steering = import("puppeteer-core/internal/puppeteer-core-browser.js");
  const { default: puppeteer } = (await steering) as unknown as typeof import("puppeteer-core");
  if (program.pid === undefined || program.exitCode !== null || program.signalCode !== null) {
    throw new Error("The browser ended at once.");
  }
  // The page's questions wait for the user, who may be away for hours: no answer is ever too late.
  const connecting = puppeteer.connect({ transport: pipesOf(program), defaultViewport: null, protocolTimeout: 0 });
  const opening = connecting.then(async (browser) => {
    // Ctrl+N, pressed in the empty window, has opened one of the browser's own.
    const isWindow = (target: Target) => target.type() === "page" && /^(http|about):/.test(target.url());
    const coming = browser.waitForTarget(isWindow, { timeout: 0 });
    const isStopped = await Promise.race([coming.then(() => false), wait(STOPPED_MS, true)]);
    if (isStopped) await sendOn(browser);
    const target = await coming;
    handOnLinks(browser, program.spawnfile); // not before: the window's own page has an address of the web, too
    return target;
  });
  const failing = new Promise<never>((_, failed) => {
    program.once("exit", () => failed(new Error("The browser ended at once.")));
    setTimeout(() => failed(new Error("The browser opened no window.")), WINDOW_LIMIT_MS).unref();
  });
  return Promise.race([opening, failing]).catch((error) => {
    endBrowser(program); // or it keeps the profile from the next one
    throw error;
  });
}

/**
 * Escape, pressed while the window waits for its page, leaves that without any address. Puppeteer tells of no such page, so it
 * gets its address again.
 */
async function sendOn(browser: Browser): Promise<void> {
  const session = await browser.target().createCDPSession();
  const { targetInfos } = await session.send("Target.getTargets");
  const stopped = targetInfos.find(({ type, url }) => type === "page" && url === "");
  if (!stopped) return;
  const { sessionId } = await session.send("Target.attachToTarget", { targetId: stopped.targetId, flatten: true });
  await session.connection()?.session(sessionId)?.send("Page.navigate", { url: FIRST_ADDRESS });
}

/** Messages go over the browser's two last pipes, each with a zero byte behind it. */
function pipesOf(program: ChildProcess): ConnectionTransport {
  const [, , , commands, answers] = program.stdio as [null, null, null, Writable, Readable];
  const transport: ConnectionTransport = {
    send: (message) => void commands.write(`${message}\0`),
    close: () => commands.destroy(),
  };
  let unfinished = "";
  answers.setEncoding("utf8").on("data", (text: string) => {
    const messages = (unfinished + text).split("\0");
    unfinished = messages.pop() ?? "";
    for (const message of messages) setImmediate(() => transport.onmessage?.(message));
  });
  program.once("close", () => transport.onclose?.());
  return transport;
}

function handOnLinks(started: Browser, browser: string): void {
  const app = process.platform === "darwin" && /^.+?\.app(?=\/)/.exec(browser)?.[0];
  if (app) started.on("targetcreated", (target) => void handOn(target, app));
}

/**
 * macOS brings a link from another program to whichever browser runs, and that can be one of the studio's. Its page opens in
 * the user's own: started as "new", the app doesn't ask for one that runs already.
 */
async function handOn(target: Target, app: string): Promise<void> {
  if (target.type() !== "page" || target.opener() || !/^https?:/.test(target.url())) return;
  const opening = promisify(execFile)("open", ["-n", "-a", app, "--args", new URL(target.url()).href]);
  await opening.catch((error: Error) => console.warn(`couldn't open ${target.url()} with ${app}: ${error.message}`));
  await closePage(target);
}

export async function closePage(target: Target): Promise<void> {
  const page = await target.page().catch(() => null);
  await page?.close().catch(() => {}); // it has closed by itself
}
