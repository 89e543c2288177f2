/*
 * Runs the code for Windows, macOS and snaps on whatever system is here, by mocking
 * `process.platform` and putting small shell scripts in the place of programs. Some scripts pass
 * their arguments on to the real browser, others only write them down for the test to read. Each
 * test has its own temporary folder for programs and profiles, and the browser is closed before
 * that folder goes. The last tests are plain calculations of profile paths and window places.
 */
import { once } from "node:events";
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import puppeteer, { type Browser } from "puppeteer-core";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { findBrowser, windowProfile } from "./browser.ts";
import { callWindow } from "./call-window.ts";
import { launchBrowser } from "./launch.ts";
import { FIRST_ADDRESS, listen } from "./listen.ts";
import { startLocalServer } from "./local-server.ts";
import { fitted, openWindow, type StudioWindow } from "./window.ts";

/** The window's browser as other systems have it. What they do is copied by small programs around the one that is here. */
let folder: string;
let browser: Browser | undefined;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "systems-"));
});
afterEach(async () => {
  await browser?.close();
  browser = undefined;
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  // Tries again on errors such as ENOTEMPTY, which an ending browser can cause while it still
  // writes to its profile.
  await rm(folder, { recursive: true, maxRetries: 5 });
});

/**
 * Changes only what this process reads from `process.platform`. Programs it starts see the real
 * system, and `join` goes on using the real system's separator.
 */
const as = (system: NodeJS.Platform) => vi.spyOn(process, "platform", "get").mockReturnValue(system);

async function program(path: string, script: string): Promise<string> {
  await mkdir(join(path, ".."), { recursive: true });
  await writeFile(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return path;
}

test.skipIf(process.platform === "win32")(
  "on Windows a browser that an administrator starts stays in hand",
  async () => {
    // Has to come before `as("win32")`, or the search would look in the places of Windows.
    const real = findBrowser();
    // Without the flag this ends at once with code 0 and leaves no browser to connect to. With it,
    // `exec` turns the script into the real browser under the same process number.
    const startsAgain = `case "$*" in *--do-not-de-elevate*) exec "${real}" "$@" ;; esac\nexit 0`;
    const path = await program(join(folder, "browser"), startsAgain);
    as("win32");
    browser = await launchBrowser(path, ["about:blank", `--user-data-dir=${join(folder, "profile")}`], true);
    expect(await browser.pages()).toHaveLength(1);
  },
);

test.skipIf(process.platform === "win32")("on a Mac the window keeps neither its keys nor others' links", async () => {
  const app = join(folder, "Some Browser.app");
  const path = await program(
    join(app, "Contents", "MacOS", "Some Browser"),
    `exec "${findBrowser()}" "$@" --no-startup-window`,
  );
  const opened = join(folder, "opened");
  // Writes under another name and then renames, so that whoever waits for `opened` never reads
  // half a list.
  await program(join(folder, "open"), `printf '%s\\n' "$@" > "${opened}.part"; mv "${opened}.part" "${opened}"`);
  await writeFile(join(folder, "index.html"), "<title>Studio</title>");
  const listening = await listen(join(folder, "address.json"));
  const server = startLocalServer({
    listening,
    pageFolder: folder,
    gameFolder: () => folder,
    onUpgrade: (_, socket) => socket.destroy(),
  });
  vi.stubEnv("PATH", `${folder}${delimiter}${process.env.PATH}`);
  as("darwin");
  const profile = join(folder, "profile");
  const guard = { mayReload: async () => true, onClose() {} };
  // With port 0 the browser picks a free one and writes it to DevToolsActivePort in its profile,
  // where it is read below.
  const called = await callWindow({ browser: path, profile, listening, headless: true, debugPort: "0" });
  // Awaited only further down: the browser was started without a window, and the test itself
  // creates one first.
  const opening = openWindow({ called, listening, server, ...guard });
  // The file is missing until the browser is up. Each failed read or connection is simply tried
  // again, for up to 30 seconds.
  const mail = await vi.waitFor(async () => {
    const [port] = (await readFile(join(profile, "DevToolsActivePort"), "utf8")).split("\n");
    return puppeteer.connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null });
  }, 30_000);
  const session = await mail.target().createCDPSession();
  await wait(500); // on a Mac the first window can come once the browser is in hand
  await session.send("Target.createTarget", { url: FIRST_ADDRESS });
  const window = (await opening) as StudioWindow;

  // Gives back those of the keys that the page keeps for itself: `dispatchEvent` returns false
  // where a listener called `preventDefault`. So "snhmc" gives "sn" when only S and N are taken.
  const taken = (held: "ctrlKey" | "metaKey", keys: string) =>
    window.evaluate(`[..."${keys}"].filter((key) => {
      const options = { key, code: "Key" + key.toUpperCase(), ${held}: true, bubbles: true, cancelable: true };
      return !document.body.dispatchEvent(new KeyboardEvent("keydown", options));
    }).join("")`);
  expect(await taken("metaKey", "snhmc")).toBe("sn"); // ⌘H and ⌘M are the system's
  expect(await taken("ctrlKey", "edknp")).toBe(""); // and these move about in a text

  // Nothing has to answer there: what counts is that the address arrives whole, with its "&", at
  // the `open` script.
  const address = "http://127.0.0.1:9/sign-in?code=a&b=c";
  await session.send("Target.createTarget", { url: address });
  await vi.waitFor(async () => {
    expect(await readFile(opened, "utf8")).toBe(`-n\n-a\n${app}\n--args\n${address}\n`);
    // The link's own tab has to be gone, too, which leaves the studio's window as the one page.
    expect(await mail.pages()).toHaveLength(1);
  }, 10_000);
  // Only lets go of the connection; `close` would end the browser before the window is closed the
  // usual way.
  await mail.disconnect();
  await window.close();
  await window.closed;
  await server.close();
});

test.runIf(process.platform === "linux").each([
  ["darwin", "HOME", "Applications/Google Chrome.app/Contents/MacOS/Google Chrome"],
  ["win32", "LOCALAPPDATA", "Google/Chrome/Application/chrome.exe"],
  ["win32", "PATH", "chromium.exe"],
] as const)("on %s a browser below %s is found", async (system, variable, path) => {
  // This and the empty PATH hide the browser that is installed here, or the search would find it
  // before the file is made.
  vi.stubEnv("PLUMORA_BROWSER", "");
  vi.stubEnv("PATH", "");
  // Has to follow the line that empties PATH, since in the last row PATH is the variable itself.
  vi.stubEnv(variable, folder);
  as(system);
  expect(findBrowser()).toBeNull();
  await program(join(folder, path), "");
  expect(findBrowser()).toBe(join(folder, path));
});

test("a browser that is a snap keeps its data where it may, apart for each data folder", () => {
  // Two data folders of one user: in a snap's folder, which they share, their profiles must still
  // differ.
  const [one, other] = ["/home/ann/.config/a", "/home/ann/.config/b"];
  expect(windowProfile("/usr/bin/chromium", one)).toBe(join(one, "window"));
  for (const [path, name] of [
    ["/snap/bin/chromium", "chromium"],
    ["/snap/bin/brave", "brave"],
    ["/snap/chromium/current/usr/lib/chromium-browser/chrome", "chromium"],
  ] as const) {
    expect(windowProfile(path, one)).toContain(join("snap", name, "common", "plumora-engine-"));
    expect(windowProfile(path, one)).not.toBe(windowProfile(path, other));
  }
});

test.runIf(process.platform === "linux")("a window comes in its usual size until its user's is known", async () => {
  // Stands for the browser: notes its arguments and ends, so no window ever opens and no profile
  // is written.
  const path = await program(join(folder, "browser"), `printf '%s\\n' "$@" > "${folder}/called"`);
  vi.stubEnv("DISPLAY", ":0");
  const profile = join(folder, "profile");
  const isGivenSize = async () => {
    const { program } = await callWindow({
      browser: path,
      profile,
      listening: { port: 1, expect() {} },
      headless: false,
    });
    await once(program, "exit");
    return (await readFile(join(folder, "called"), "utf8")).includes("--window-size=");
  };
  expect(await isGivenSize()).toBe(true);
  // The profile folder exists by now but holds no place for the window, so the folder alone must
  // not count as a known size.
  expect(await isGivenSize()).toBe(true); // the first window was killed, or an older studio's
  const placed = { browser: { app_window_placement: { "localhost_/plumora-engine": { left: 10 } } } };
  // Can be written without making "Default" first: `callWindow` has left that folder, as the
  // script makes none.
  await writeFile(join(profile, "Default", "Preferences"), JSON.stringify(placed));
  expect(await isGivenSize()).toBe(false);
});

/**
 * The part of the screen that windows can use. A window of 600 at left 900 would end at 1500, so
 * it moves to 1280 - 600 = 680; one of 800 at left 2000 moves to 480, and its top of 50 stays, as
 * 50 + 600 fits into 680.
 */
const laptop = { left: 0, top: 0, width: 1280, height: 680 };
// Null means that the window stays where it is. The last row reaches 7 pixels beyond the left and
// the lower edge, which is let pass, while 40 above the top is not.
test.each([
  ["larger than the screen", { left: 10, top: 10, width: 1480, height: 920 }, laptop],
  [
    "half beyond its edge",
    { left: 900, top: -40, width: 600, height: 400 },
    { left: 680, top: 0, width: 600, height: 400 },
  ],
  [
    "on a monitor that is gone",
    { left: 2000, top: 50, width: 800, height: 600 },
    { left: 480, top: 50, width: 800, height: 600 },
  ],
  ["where it can be seen", { left: 100, top: 50, width: 800, height: 600 }, null],
  ["in one half of the screen, with the edges that Windows hides", { left: -7, top: 0, width: 654, height: 687 }, null],
])("a window %s", (_, window, place) => expect(fitted(window, laptop)).toEqual(place));
