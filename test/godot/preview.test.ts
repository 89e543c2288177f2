/*
 * Exports a game for the web, serves it from a local server and opens it in a browser inside a
 * page of its own. The page collects the game's messages and can ask it to pause or resume. The
 * game writes its frame count and longest step into its window, and the test reads them there to
 * see whether it runs or stands still.
 */
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { extname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Browser } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { findBrowser } from "../../src/main/desktop/browser.ts";
import { launchBrowser } from "../../src/main/desktop/launch.ts";
import { Games } from "./games.ts";

let games: Games;
let browser: Browser;

beforeAll(async () => {
  games = await Games.open();
  // The browser's profile lies in the games' folder and is removed along with it.
  const profile = `--user-data-dir=${join(games.folder, "browser")}`;
  browser = await launchBrowser(findBrowser() ?? "", [profile, "--enable-unsafe-swiftshader", "about:blank"], true);
});

afterAll(async () => {
  // The browser goes first, because its profile lies in the folder that games.close deletes.
  await browser.close();
  await games.close();
});

/** Tells its page how often it has drawn, and the longest step that its clock has made. */
const TICKS = `extends Node2D
var longest := 0.0
func _process(delta: float) -> void:
	if Engine.get_process_frames() > 30: longest = maxf(longest, delta)
	JavaScriptBridge.eval("window.game = { frames: %d, longest: %f }" % [Engine.get_process_frames(), longest])
`;

const AROUND = `<iframe src="/index.html"></iframe><script>
  const told = [];
  addEventListener("message", ({ data }) => told.push(data));
  const ask = (type) => frames[0].postMessage({ type }, "*");
</script>`;

const TYPES: Record<string, string> = { ".html": "text/html", ".js": "text/javascript", ".wasm": "application/wasm" };

test("a web build tells the page around it when it plays, and stands still while it is asked to", async () => {
  const game = await games.make(TICKS);
  expect(await game.exportWeb()).toEqual({ ok: true, issues: [] });
  const server = createServer(async (request, response) => {
    const url = request.url ?? "";
    // A file that can't be read becomes null and is answered with 404, so a stray request of the
    // browser doesn't break the server.
    const file = url === "/" ? AROUND : await readFile(join(game.dir, "build", "web", url)).catch(() => null);
    // The bare "/" has no extension and so falls back to the HTML type.
    response.writeHead(file ? 200 : 404, { "content-type": TYPES[extname(url || "x.html") || ".html"] ?? "image/png" });
    // Port 0 lets the system choose a free one, which is known once the server listens.
    response.end(file);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const page = await browser.newPage();
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  await expect.poll(() => page.evaluate("told")).toEqual([{ type: "plumora:started", pause: true }]);

  // The frame comes from the same server as the page, so the page may read its variables.
  const state = () => page.evaluate("frames[0].game") as Promise<{ frames: number; longest: number }>;
  // TICKS ignores the steps of its first 30 frames, when loading makes them long. Waiting for more
  // than 40 makes sure that some have been measured.
  await expect.poll(async () => (await state()).frames).toBeGreaterThan(40);
  await page.evaluate('ask("plumora:pause")');
  // Gives the pause time to take effect before the numbers are noted.
  await wait(1000);
  const paused = await state();
  await wait(3000);
  expect(await state()).toEqual(paused);
  await page.evaluate('ask("plumora:resume")');
  await expect.poll(async () => (await state()).frames).toBeGreaterThan(paused.frames + 10);
  // The game stood for about four seconds, so a clock that had counted the pause would show a
  // longer step than this.
  expect((await state()).longest).toBeLessThan(3); // the pause is no part of the game's time
  server.close();
  // close alone waits for open connections, and the browser may keep some alive.
  server.closeAllConnections();
});
