/*
 * Serves the mannequin stage with a Vite server of its own, opens it in a headless browser and
 * times 60 frames with twelve mannequins moving at once. Only the script's work for a frame is
 * measured, not the drawing that follows. The browser is closed before the server that feeds it.
 */
import { join } from "node:path";
import puppeteer from "puppeteer-core";
import type { createServer } from "vite";
import { findBrowser } from "../../src/main/desktop/browser.ts";
import { middle, type Report } from "./measure.ts";

const FRAMES = 60;

/** What a page full of moving mannequins costs: the page's own time for each frame. */
export async function bench(report: Report): Promise<void> {
  const vite = "vite"; // found when this runs: it can't be built into a program
  const make: typeof createServer = (await import(/* @vite-ignore */ vite)).createServer;
  const cacheDir = join(import.meta.dirname, "vite");
  // Port 0 takes any free port, so the address has to be read from resolvedUrls after listen. Hot
  // reload and file watching are off, so that nothing reloads the page in the middle of a
  // measurement.
  const server = await make({
    cacheDir,
    logLevel: "error",
    server: { host: "127.0.0.1", port: 0, hmr: false, watch: null },
  });
  await server.listen();
  const browser = await puppeteer.launch({
    executablePath: findBrowser() ?? "",
    args: ["--no-sandbox", "--enable-unsafe-swiftshader"],
  });
  const page = await browser.newPage();
  await page.setViewport({ width: 1480, height: 920 });
  await page.goto(`${server.resolvedUrls?.local[0]}moves/testing/stage.html`);
  await page.waitForFunction("window.stage");
  // Sent as a string, because stage exists only in the page and FRAMES only here, where its value
  // is written into the text. The pause of 60 ms lies outside the timed part. The first five
  // frames are dropped as a warm-up, which leaves 55 times for the median.
  const times = await page.evaluate(`(async () => {
    const moves = ["idle", "walk", "run", "roll", "slash", "jab", "cast", "hurt", "death", "jump", "push", "dance"];
    for (const [i, move] of moves.entries()) stage.attach({ move, pitch: 8 }, i % 2 ? 160 : 280, i % 2 ? 160 : 280);
    await stage.ready();
    const times = [];
    for (let n = 0; n < ${FRAMES}; n++) {
      const start = performance.now();
      stage.frames(1);
      times.push(performance.now() - start);
      await new Promise((wake) => setTimeout(wake, 60)); // the picture itself is drawn beside the page
    }
    return times.slice(5);
  })()`);
  report("mannequin.12.page", middle(times as number[]), "ms");
  await browser.close();
  await server.close();
}
