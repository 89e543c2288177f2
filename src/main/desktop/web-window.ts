import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { findBrowser, noBrowser } from "./browser.ts";
import { hasDisplay } from "./call-window.ts";
import { closePage, launchBrowser } from "./launch.ts";
import { openOutside } from "./window-guard.ts";

export type WebWindow = {
  /** Brings it to the front. */
  focus(): Promise<void>;
  load(address: string): Promise<void>;
  close(): Promise<void>;
  closed: Promise<void>;
};

type WebWindowOptions = {
  /** What the window is called until its page says so. */
  title: string;
  headless: boolean;
  /** Hears every address that its page comes to. */
  onAddress(address: string): void;
};

const SIZE = "560,820";

/**
 * A small window for pages of the web, beside the studio's. Its browser is a process of its own that keeps nothing: what
 * the user signs in to there ends with the window.
 */
export async function openWebWindow({ title, headless, onAddress }: WebWindowOptions): Promise<WebWindow> {
  const program = findBrowser();
  if (!program) throw new Error(noBrowser());
  const profile = await mkdtemp(join(tmpdir(), "plumora-web-"));
  const first = `data:text/html,<title>${encodeURIComponent(title)}</title><body bgcolor=%23141518>`;
  const browser = await launchBrowser(
    program,
    [`--app=${first}`, "--incognito", `--user-data-dir=${profile}`, `--window-size=${SIZE}`],
    headless || !hasDisplay(),
  ).catch(async (error) => {
    await rm(profile, { recursive: true, force: true });
    throw error;
  });
  const closed = new Promise<void>((resolve) => browser.process()?.once("exit", () => resolve())).then(
    () => rm(profile, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 }).catch(() => {}), // the system clears it
  );
  const close = () => browser.close().catch(() => {}); // it has ended by itself
  const [page] = await browser.pages();
  if (!page) {
    await close();
    throw new Error("The browser opened no window.");
  }
  page.once("close", close); // on macOS a browser lives on after its last window
  page.on("framenavigated", (frame) => {
    if (frame === page.mainFrame()) onAddress(frame.url());
  });
  await keepToOneWindow(page);
  return {
    focus: () => page.bringToFront(),
    async load(address) {
      await page.goto(address, { waitUntil: "domcontentloaded" });
    },
    close,
    closed,
  };
}

/** What the page wants to open beside itself opens in the system's browser. */
async function keepToOneWindow(page: Page): Promise<void> {
  const session = await page.createCDPSession();
  session.on("Page.windowOpen", ({ url }) => openOutside(url));
  await session.send("Page.enable");
  page.browser().on("targetcreated", (target) => {
    if (target.type() === "page" && target !== page.target()) void closePage(target);
  });
}
