import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { launch, type Page } from "puppeteer-core";
import { createServer } from "vite";
import { findBrowser, noBrowser } from "../src/main/desktop/browser.ts";
import { AS_ROOT } from "../src/main/desktop/call-window.ts";

export type Stage = {
  page: Page;
  /** Opens an empty page with this module of the window's beside it, such as "rig/testing/rig-stage.tsx". */
  show(module: string): Promise<void>;
  close(): Promise<void>;
};

/** A part of the window's page by itself, in a real browser. */
export async function openStage({ width = 1100, height = 680, args = [] as string[] } = {}): Promise<Stage> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error(noBrowser());
  const cacheDir = await mkdtemp(join(tmpdir(), "stage-")); // servers that prepare packages in one folder disturb each other
  const server = await createServer({
    cacheDir,
    logLevel: "error",
    server: { host: "127.0.0.1", port: 0, hmr: false, watch: null },
  });
  await server.listen();
  const browser = await launch({ executablePath, args: [...AS_ROOT, ...args], timeout: 60_000 });
  const page = await browser.newPage();
  page.setDefaultTimeout(30_000);
  await page.setViewport({ width, height });
  return {
    page,
    async show(module) {
      await page.goto(`${server.resolvedUrls?.local[0]}kit/testing/stage.html`);
      await page.evaluate(`import("/${module}")`);
    },
    async close() {
      await browser.close();
      await server.close();
      await rm(cacheDir, { recursive: true, force: true });
    },
  };
}
