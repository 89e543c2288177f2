/*
 * Runs a real headless browser against a real local server in a temporary folder and watches the
 * studio's window from both sides: through its own `evaluate`, and through a second puppeteer
 * connection that plays the user. The setup opens one shared window, which the tests use in turn
 * until the one about saving closes it; later tests start browsers of their own. One of those
 * starts again on the shared profile, so the order of the tests matters. Opening links is mocked,
 * and faked timers stand in for long waits.
 */
import { execFile } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import puppeteer from "puppeteer-core";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { findBrowser } from "./browser.ts";
import { callWindow } from "./call-window.ts";
import { type Listening, listen } from "./listen.ts";
import { type LocalServer, startLocalServer } from "./local-server.ts";
import { openLink } from "./system.ts";
import { openWindow, type StudioWindow } from "./window.ts";

// The window guard imports the same module, so what it sends outside ends up in this mock and can
// be counted. It has to return a promise, because `openOutside` calls `catch` on the result.
vi.mock("./system.ts", () => ({ openLink: vi.fn(async () => {}) }));

/** A game that tries what only the studio's page may do, and tells the page around it how that went. */
const GAME = `<script>
  const tell = (result) => parent.postMessage(result, "*");
  const socket = new WebSocket(location.ancestorOrigins[0].replace("http", "ws") + "/bridge");
  socket.onopen = () => tell("reached the bridge");
  socket.onerror = () => tell("refused");
</script>`;

/** A game that keeps a save, tells what an earlier one had kept, and tries to answer for those that come after it. */
const SAVING_GAME = `<script>
  const before = localStorage.save ?? "nothing";
  localStorage.save = "a save";
  const tell = (worker) => parent.postMessage(before + ", " + worker, "*");
  navigator.serviceWorker.register("worker.js").then(() => tell("a worker"), () => tell("no worker"));
</script>`;

/**
 * Asks the page itself, which proves that it still runs scripts while its reload is pending: the
 * guard has answered the "leave?" dialog before it calls this. It is bound to the shared window,
 * so tests that run after that one has closed have to give an answer of their own.
 */
const mayReload = vi.fn(async () => (await window.evaluate("true")) === true);
const onClose = vi.fn();
const browser = findBrowser() as string;
/** How long the page takes to come, in milliseconds. */
let slow = 0;
let folder: string;
let profile: string;
let listening: Listening;
let server: LocalServer;
let window: StudioWindow;

/** Another program's hand in a window, as soon as its browser is up. */
const handIn = (profile: string) =>
  vi.waitFor(async () => {
    // The browser writes this file into its profile once its debugging port is open, with the port
    // on the first line. Until then reading fails, and `waitFor` tries again, for 30 seconds at
    // most.
    const [port] = (await readFile(join(profile, "DevToolsActivePort"), "utf8")).split("\n");
    const hand = await puppeteer.connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null });
    const [page] = await hand.pages();
    if (!page) throw new Error("no page yet");
    // Disconnecting lets go of the browser and leaves it running, where closing would end it.
    return { page, session: await page.createCDPSession(), disconnect: () => hand.disconnect() };
  }, 30_000);

beforeAll(async () => {
  // Must come before `openWindow`, whose look for a hanging page is a `setInterval`. Only that is
  // faked: the delays below and the waiting in the tests need a real `setTimeout`.
  vi.useFakeTimers({ toFake: ["setInterval"] });
  folder = await mkdtemp(join(tmpdir(), "window-"));
  await mkdir(join(folder, "build", "web"), { recursive: true });
  await writeFile(join(folder, "build", "web", "index.html"), GAME);
  await writeFile(join(folder, "build", "web", "saving.html"), SAVING_GAME);
  await writeFile(join(folder, "build", "web", "worker.js"), "");
  // The link has no address until a test gives it one. The picture comes from a game's address, so
  // a test can hold it back for ever while the page itself loads.
  await writeFile(join(folder, "index.html"), `<title>Studio</title><input><a>link</a><img src="/game/cover/play/">`);
  listening = await listen(join(folder, "address.json"));
  const { answerWith } = listening;
  // Wrapped before the local server is given `listening`, so an answer set through it from here on
  // can be delayed. `slow` is read at the time of the request, which lets a test change it while
  // the server runs.
  listening.answerWith = (answer) =>
    answerWith((request, response) => {
      setTimeout(() => answer(request, response), request.headers.host === "localhost" ? 0 : slow);
    });
  server = startLocalServer({
    listening,
    pageFolder: folder,
    gameFolder: () => folder,
    onUpgrade: (_, socket) => socket.destroy(),
  });
  // Made by hand so that the lock can lie in it before the browser first starts.
  profile = join(folder, "profile");
  await mkdir(profile);
  await symlink("another-computer-999999999", join(profile, "SingletonLock")); // as a browser leaves it that was killed
  const called = await callWindow({ browser, profile, listening, headless: true, debugPort: "0" });
  window = (await openWindow({ called, listening, server, mayReload, onClose })) as StudioWindow;
});
afterAll(async () => {
  // Harmless when a test has closed the window already: a failing close is swallowed, and `closed`
  // has resolved. The browser has to be gone before the folder is removed, because it writes to
  // its profile until it exits.
  await window.close();
  await server.close();
  await rm(folder, { recursive: true, maxRetries: 5 });
  vi.useRealTimers();
});
// Resets the counted calls but keeps the implementations, so "called once" means once within a
// test.
beforeEach(() => vi.clearAllMocks());

/** Shows a game in a frame of the page, and gives what it tells. */
const play = (address: string) =>
  window.evaluate(`new Promise((resolve) => {
    addEventListener("message", ({ data }) => resolve(data), { once: true });
    const frame = document.createElement("iframe");
    frame.src = "${address}";
    document.body.append(frame);
  })`);

test("a game in the page's frame can't reach the bridge", async () => {
  expect(await play("/game/g1/play/")).toBe("refused");
});

test("a game finds its save again, and no worker of an earlier build", async () => {
  const address = "/game/g2/play/saving.html";
  expect(await play(address)).toBe("nothing, no worker");
  // Clears only service workers under the frame's storage key. The save lies under the same key
  // and has to survive, as the next line checks.
  await window.dropWorkers(server.gameOrigin("g2"));
  expect(await play(address)).toBe("a save, no worker");
});

test.each([
  ["a browser's command", { key: "s", code: "KeyS", ctrlKey: true }, true],
  ["it on a Russian keyboard", { key: "ы", code: "KeyS", ctrlKey: true }, true],
  ["it on a Greek one", { key: "σ", code: "KeyS", ctrlKey: true }, true],
  ["copying on a Russian one", { key: "с", code: "KeyC", ctrlKey: true }, false],
  ["a letter", { key: "s", code: "KeyS" }, false],
])("of the keys, %s is taken from the browser: %s", async (_, key, taken) => {
  const event = JSON.stringify({ ...key, bubbles: true, cancelable: true });
  // `dispatchEvent` gives false when a listener prevented the event, hence the negation. With "ы"
  // the guard falls back on the code: "KeyS" becomes "S", which isn't among the letters left to
  // the browser, so it is taken; "KeyC" becomes "C" and is left alone.
  expect(await window.evaluate(`!document.body.dispatchEvent(new KeyboardEvent("keydown", ${event}))`)).toBe(taken);
});

test.skipIf(process.platform === "win32")("other users can't read the page's address from its processes", async () => {
  const { stdout } = await promisify(execFile)("ps", ["-axww", "-o", "args="]);
  // The profile's path shows that the browser's arguments are in the list at all. Without it the
  // next check would also pass on an empty one.
  expect(stdout).toContain(folder);
  expect(stdout).not.toContain(new URL(server.studio).hostname);
});

test.each([
  ["a link", `Object.assign(document.querySelector("a"), { href: "https://example.com/a" }).click()`],
  ["a link to a new window", `Object.assign(document.querySelector("a"), { target: "_blank" }).click()`],
  ["a script that leaves", `location.href = "https://example.com/a"`],
  ["a script that opens a window", `open("https://example.com/a")`],
  ["a path at which there is no page", `location.href = "/a"`], // it isn't a secure link, so it is dropped there
])("%s is left to the system's browser, and the page stays", async (_, script) => {
  // The timeout lets `evaluate` return before the page tries to leave. The second case clicks the
  // link with the address that the first one set, which works because the page is never loaded
  // anew in between.
  await window.evaluate(`document.querySelector("input").value = "typed"; setTimeout(() => { ${script} })`);
  // Exactly once, because the guard has two places that send an address outside: the refused
  // "leave?" question and the paused request.
  await vi.waitFor(() => expect(openLink).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/^http.*\/a$/)));
  expect(await window.evaluate(`document.title + " " + document.querySelector("input").value`)).toBe("Studio typed");
  expect(mayReload).not.toHaveBeenCalled();
});

test.skipIf(process.platform === "win32")("a browser that can't show a window says why", async () => {
  const browser = join(folder, "browser");
  const words = ["[1:2:ERROR:dbus/bus.cc:4] No bus", "[1:1:ERROR:ui/env.cc:7] Missing X server"];
  // Stands in for a browser that fails at both starts. Its exit code of 1 keeps `takeInHand` from
  // taking it for a window the user closed, so the second failure is reported with the last line
  // written, without its prefix.
  await writeFile(browser, `#!/bin/sh\nprintf '%s\\n' '${words.join("' '")}' >&2\nexit 1\n`, { mode: 0o755 });
  const profile = join(folder, "another profile");
  const called = await callWindow({ browser, profile, listening, headless: true, debugPort: "0" });
  const opening = openWindow({ called, listening, server, mayReload, onClose });
  await expect(opening).rejects.toThrow(/^Missing X server$/);
});

test("a page that hangs is loaded anew", async () => {
  await window.evaluate(`document.querySelector("input").value = "typed"; setTimeout(() => { for (;;); })`);
  // Five looks of 3000 ms each, run in one go: the first sends the question, and the fifth brings
  // the count to `HANGS_AFTER` and crashes the page. The crash then leads to the reload.
  vi.advanceTimersByTime(15_000);
  const typed = () => window.evaluate(`document.querySelector("input").value`).catch(() => null); // it has just crashed
  await vi.waitFor(async () => expect(await typed()).toBe(""));
});

test("the page is asked to save before it loads anew, and the window closes when the studio lets it", async () => {
  const reload = `document.querySelector("input").value = "typed"; setTimeout(() => location.reload())`;
  mayReload.mockResolvedValueOnce(false);
  await window.evaluate(reload);
  await vi.waitFor(() => expect(mayReload).toHaveBeenCalledOnce());
  await window.evaluate("new Promise((resolve) => setTimeout(resolve, 500))"); // a page that went on loading would be new by now
  expect(await window.evaluate(`document.querySelector("input").value`)).toBe("typed");

  const isNew = () =>
    window.evaluate(`document.readyState === "complete" && document.querySelector("input").value === ""`);
  await window.evaluate(reload);
  await vi.waitFor(async () => expect(await isNew()).toBe(true));
  // Two and not three: the reload that the guard starts after a yes makes the browser ask "leave?"
  // once more, and that is accepted without asking `mayReload` again.
  expect(mayReload).toHaveBeenCalledTimes(2);

  // From outside the page, as by the browser's own key, and while the page is too busy to answer at once.
  const { page, session, disconnect } = await handIn(profile);
  await page.type("input", "typed");
  await window.evaluate(`setTimeout(() => { for (const since = Date.now(); Date.now() - since < 1000; ); })`);
  await session.send("Page.reload");
  await vi.waitFor(async () => expect(await isNew()).toBe(true), 10_000);
  expect(mayReload).toHaveBeenCalledTimes(3);
  // Closing and reloading raise the same dialog. The guard tells them apart by whether a
  // navigation was announced before it, and a busy page mustn't upset that order.
  expect(onClose).not.toHaveBeenCalled();
  await page.type("input", "typed");
  await disconnect();

  // No navigation goes with this one, so it counts as the user's wish to close. The dialog is
  // still answered with no, which is why the title can be read afterwards.
  await window.evaluate(`setTimeout(() => close())`);
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce());
  expect(await window.evaluate("document.title")).toBe("Studio");
  await window.close();
  await window.closed;
});

test("from its second start on the browser comes to the page by itself, and back to it", async () => {
  slow = 1000; // so that the browser waits for the page when it begins to be steered
  const start = async () => {
    const called = await callWindow({ browser, profile, listening, headless: true, debugPort: "0" });
    return (await openWindow({ called, listening, server, mayReload, onClose })) as StudioWindow;
  };
  let second = await start();
  // Title, query and length of the history in one string. "Studio1" has no query, so `pageLoaded`
  // had to navigate there; something like "Studio?abc1" means that the browser was led there by
  // the first address. The final 1 shows that the history was reset.
  const look = () => second.evaluate("document.title + location.search + history.length").catch(() => null);
  if ((await look()) === "Studio1") {
    await second.close(); // on a busy computer the browser was once brought there, as at a first start
    second = await start();
  }
  slow = 0;
  const led = await look();
  expect(led).toMatch(/^Studio\?\w+1$/);
  await second.evaluate("setTimeout(() => close())");
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce());
  mayReload.mockResolvedValueOnce(true);
  await second.evaluate("globalThis.isOld = true; setTimeout(() => location.reload())");
  // While the page is being replaced the script can fail, which counts as still old. Only a new
  // document has no `isOld`.
  await vi.waitFor(async () => expect(await second.evaluate("globalThis.isOld").catch(() => true)).toBeUndefined());
  expect(await look()).toBe(led);
  await second.close();
});

test("what the page has kept for two seconds is there again after the browser was killed", async () => {
  const open = async () => {
    const called = await callWindow({ browser, profile: join(folder, "killed"), listening, headless: true });
    return { called, window: (await openWindow({ called, listening, server, mayReload, onClose })) as StudioWindow };
  };
  const first = await open();
  await first.window.evaluate(`localStorage.message = "half a"; new Promise((resolve) => setTimeout(resolve, 2000))`);
  first.called.program.kill("SIGKILL");
  // The next browser uses the same profile, so this one has to be gone first. The server stays the
  // same, and with it the origin under which the message is stored.
  await once(first.called.program, "exit");
  const next = await open();
  expect(await next.window.evaluate("localStorage.message")).toBe("half a");
  await next.window.close();
});

test("a window that the user closes while it is empty stays closed", async () => {
  const profile = join(folder, "closed");
  // No local server is started on this one, so the window stays on its empty first page.
  const listening = await listen(join(folder, "address.json"));
  const called = await callWindow({ browser, profile, listening, headless: true, debugPort: "0" });
  // Has to be in place before `openWindow`, which takes `again` out of `called` at the start.
  const again = vi.spyOn(called, "again");
  const { page } = await handIn(profile);
  // Null is returned only for exit code 0 together with a first address that was asked for.
  // Closing any earlier would look like a failed start and bring a successor.
  await vi.waitFor(() => expect(listening.wasAsked()).toBe(true));
  const ended = once(called.program, "exit");
  await page.browser().close();
  await ended;
  expect(await openWindow({ called, listening, server, mayReload, onClose })).toBeNull();
  expect(again).not.toHaveBeenCalled();
  listening.server.close();
});

test.each(["Escape", "Ctrl+N", "a click"])(
  "%s while the window is still empty doesn't keep its page away",
  async (input) => {
    const listening = await listen(join(folder, "address.json"));
    const profile = join(folder, input);
    const called = await callWindow({ browser, profile, listening, headless: true, debugPort: "0" });
    const { page, session, disconnect } = await handIn(profile);
    // Leaves the page nowhere, so `pageLoaded` waits for more than 150 looks, 20 ms apart, before
    // it navigates: at least three seconds.
    if (input === "Escape") await session.send("Page.stopLoading");
    if (input === "Ctrl+N") await (await page.browser().newPage()).goto("chrome://version");
    // Started only after the input, or the page could arrive before the window is touched.
    const server = startLocalServer({
      listening,
      pageFolder: folder,
      gameFolder: () => folder,
      beforePlay: () => new Promise(() => {}), // nor does a picture that never comes
      onUpgrade: (_, socket) => socket.destroy(),
    });
    if (input === "a click") {
      await page.waitForSelector("[bgcolor]");
      await page.mouse.click(100, 100);
    }
    const touched = (await openWindow({ called, listening, server, mayReload, onClose })) as StudioWindow;
    expect(await touched.evaluate("document.title")).toBe("Studio");
    // The window that Ctrl+N brought was there before the guard, which therefore also goes through
    // the targets it finds and closes it.
    expect(await page.browser().pages()).toEqual([page]);
    await disconnect();
    await touched.close();
    await server.close();
  },
);

test.skipIf(process.platform === "win32")(
  "a browser that hangs is ended, and the next one waits for its user",
  async () => {
    const browser = join(folder, "hanging");
    // `mkdir` succeeds only the first time, so the first start sleeps and the second goes on to
    // the real browser. With `exec` the sleep keeps the process's id, and the kill hits it
    // directly.
    const hangsOnce = `mkdir "$0.tried" && exec sleep 1000`;
    await writeFile(browser, `#!/bin/sh\n${hangsOnce}\nexec "${findBrowser()}" "$@"\n`, { mode: 0o755 });
    const profile = join(folder, "hanging profile");
    vi.useFakeTimers({ toFake: ["setInterval", "setTimeout"] });
    const called = await callWindow({ browser, profile, listening, headless: true, debugPort: "0" });
    const opening = openWindow({ called, listening, server, mayReload, onClose });
    await vi.waitFor(() => {
      // Moves the faked clock on by a minute at each try, until the time limit for the first
      // browser has passed and it is killed.
      vi.advanceTimersByTime(60_000);
      expect(called.program.signalCode).toBe("SIGKILL");
    });
    vi.useRealTimers();
    const other = (await opening) as StudioWindow;

    // A question of the page's waits for the user, who may have gone to lunch.
    vi.useFakeTimers({ toFake: ["setTimeout"] });
    // Asked after `setTimeout` is faked, so a time limit set for this answer would strike during
    // the hour that passes next. The second `evaluate` shows that the session still works while
    // the first one waits.
    const answer = other.evaluate("new Promise((answer) => { globalThis.answer = answer; })");
    vi.advanceTimersByTime(3_600_000);
    await other.evaluate(`answer("stay")`);
    expect(await answer).toBe("stay");
    vi.useRealTimers();
    await other.close();
  },
);
