import type { Page } from "puppeteer-core";
import { findBrowser, noBrowser } from "../src/main/desktop/browser.ts";
import { launchBrowser } from "../src/main/desktop/launch.ts";

export type Stage = {
  page: Page;
  /** Opens an empty page with this module of the window's beside it, such as "rig/testing/rig-stage.tsx". */
  show(module: string): Promise<void>;
  close(): Promise<void>;
};

/** A part of the window's page by itself, in a real browser. All tests share its build: see `stage-pages.ts`. */
export async function openStage({ width = 1100, height = 680, args = [] as string[] } = {}): Promise<Stage> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error(noBrowser());
  // With the studio's own flags, and its first page, it has one process for pages: Puppeteer's would start four.
  const browser = await launchBrowser(executablePath, [...args, "about:blank"], true);
  const [page] = await browser.pages();
  if (!page) throw new Error("the browser opened no page");
  page.setDefaultTimeout(60_000);
  await page.setViewport({ width, height });
  return {
    page,
    async show(module) {
      const answer = await page.goto(`${process.env.STAGE_PAGES}?${module}`);
      if (!answer?.ok()) throw new Error(`the pages couldn't be built: ${await answer?.text()}`);
      await page.evaluate(`import("/${module}")`);
    },
    close: () => browser.close(),
  };
}
