import { setTimeout as wait } from "node:timers/promises";
import type { CDPSession } from "puppeteer-core";
import type { CalledWindow } from "./call-window.ts";
import { steer } from "./launch.ts";
import { FIRST_ADDRESS, type Listening } from "./listen.ts";
import type { LocalServer } from "./local-server.ts";
import { type GuardOptions, guardPage, guardWindows } from "./window-guard.ts";

export type StudioWindow = {
  /** False when the user sees no window: it runs headless. */
  visible: boolean;
  /** Brings the window to the front, also when it is minimised. */
  show(): Promise<void>;
  /** Runs a script in the studio's page and waits for what it promises. */
  evaluate(script: string): Promise<unknown>;
  /** Drops what a game's pages have left to answer in place of its next build. */
  dropWorkers(origin: string): Promise<void>;
  /** Closes the window without asking its page to save. */
  close(): Promise<void>;
  /** Resolves once the window and its browser are gone, whoever ended them. */
  closed: Promise<void>;
};

export type WindowOptions = GuardOptions & {
  server: Pick<LocalServer, "studio">;
  listening: Pick<Listening, "cookie" | "lastingCookie" | "wasAsked">;
  /** The window's browser, which starts up meanwhile. */
  called: CalledWindow;
};

/** How far a window may reach beyond the screen: on Windows, one that fills half of it has edges that nobody sees. */
const EDGE = 16;
const LAUNCH_AGAIN_MS = 1000;
const CRASH_PAUSE_MS = 3000;
const LOADED_LOOK_MS = 20;
/** By then a browser that is known has left its first, empty page. Counted, not timed: a busy computer is slow at both. */
const BY_ITSELF_LOOKS = 150;
const LOOK_MS = 3000;
/** As long as browsers keep a cookie. */
const KNOWN_S = 400 * 24 * 3600;
/** Looks without an answer. Counted, not timed: a computer that slept for a night is no page that hangs. */
const HANGS_AFTER = 5;

/**
 * Opens the studio's one window: a browser without tabs and address bar, and with a profile of its own. Null when the user has
 * closed it before it was in hand.
 */
export async function openWindow(options: WindowOptions): Promise<StudioWindow | null> {
  const { studio } = options.server;
  const { called, listening } = options;
  const { headless } = called;
  if (headless) console.log("The studio runs without a visible window (headless).");
  const taken = await takeInHand(called, listening);
  if (!taken) return null;
  const { program, target } = taken;
  const closed = new Promise<void>((resolve) => {
    if (program.exitCode !== null || program.signalCode !== null) resolve();
    else program.once("exit", () => resolve());
  });
  const browser = target.browser();
  const close = async () => {
    await browser.close().catch(() => {}); // it has ended by itself
    await closed; // until then it writes what the page has stored
  };
  // On macOS a browser lives on after its last window, and everywhere while its developer tools are open.
  browser.on("targetdestroyed", (gone) => gone === target && void close());
  const session = await target.createCDPSession();
  const loading = Promise.all([guardWindows(browser, target), guardPage(session, studio, options), revivePage(session)])
    .then(() => pageLoaded(session, studio, listening.cookie))
    .catch(async (error) => {
      if (browser.targets().includes(target)) throw error;
      await close(); // the user didn't wait for the page
    });
  await Promise.race([loading, closed]);
  const expires = Date.now() / 1000 + KNOWN_S;
  await setCookie(session, listening.lastingCookie, FIRST_ADDRESS, expires).catch(() => {}); // it only makes the next start quicker
  if (!headless) await fitToScreen(session).catch(() => {}); // some desktops alone place their windows

  return {
    visible: !headless,
    async show() {
      const { windowId, bounds } = await session.send("Browser.getWindowForTarget");
      if (bounds.windowState === "minimized") {
        await session.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
      }
      await session.send("Page.bringToFront");
    },
    async evaluate(expression) {
      const { result, exceptionDetails } = await session.send("Runtime.evaluate", {
        ...{ expression, awaitPromise: true, returnByValue: true, userGesture: true },
      });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value;
    },
    async dropWorkers(origin) {
      // A frame's storage is kept under its own origin and the site of the page around it.
      const storageKey = `${origin}/^0${studio.replace("studio.", "")}`;
      await session.send("Storage.clearDataForStorageKey", { storageKey, storageTypes: "service_workers" });
    },
    close,
    closed,
  };
}

/** The window's page and its browser. One that ends at once or hangs gets a successor, once. */
async function takeInHand({ program, again, lastWords }: CalledWindow, { wasAsked }: Pick<Listening, "wasAsked">) {
  try {
    return { program, target: await steer(program) };
  } catch {
    await wait(LAUNCH_AGAIN_MS); // on Windows a browser that a killed studio left takes the new window along into its end
  }
  if (program.exitCode === 0 && wasAsked()) return null; // one that breaks down or never had a window ends otherwise
  const next = again();
  try {
    return { program: next, target: await steer(next) };
  } catch (error) {
    throw new Error((await lastWords()) ?? (error as Error).message);
  }
}

/**
 * The first address leads a browser on that it knows: the page is on its way before anyone could tell the browser to load it.
 * Any other is led on from here, and one that doesn't get there by itself: Escape, pressed while it waits, leaves it nowhere.
 */
async function pageLoaded(session: CDPSession, studio: string, cookie: Listening["cookie"]): Promise<void> {
  // Not its pictures: they can take long, and until there is a window nothing is saved when it closes.
  const expression = `location.origin === "${studio}"
    ? performance.getEntriesByType("navigation")[0].domContentLoadedEventEnd > 0 && "loaded"
    : location.protocol === "about:" ? "nowhere" : "elsewhere"`;
  let isLed = false;
  for (let looks = 1; !session.detached; looks++, await wait(LOADED_LOOK_MS)) {
    // It fails when the page makes way for the next one meanwhile.
    const answer = await session.send("Runtime.evaluate", { expression }).catch(() => null);
    const place = answer?.result.value;
    if (place === "loaded") break;
    const isLost = place === "elsewhere" || (place === "nowhere" && looks > BY_ITSELF_LOOKS);
    if (!isLost || isLed) continue;
    await setCookie(session, cookie, studio);
    const { errorText } = await session.send("Page.navigate", { url: `${studio}/` });
    isLed = !errorText;
  }
  // Or "back" would lead to the first address. It can fail while another program looks at the page, and is worth no window.
  await session.send("Page.resetNavigationHistory").catch(() => {});
}

/** One that no script can read, and that no other site's page brings along. Without an end it ends with the browser. */
async function setCookie(
  session: CDPSession,
  cookie: Listening["cookie"],
  url: string,
  expires?: number,
): Promise<void> {
  await session.send("Network.setCookie", { ...cookie, url, expires, httpOnly: true, sameSite: "Strict" });
}

/** A window can be larger than the screen: a new one on a small laptop, or one that was left on a monitor that is gone. */
async function fitToScreen(session: CDPSession): Promise<void> {
  const { windowId, bounds } = await session.send("Browser.getWindowForTarget");
  const expression =
    "({ left: screen.availLeft, top: screen.availTop, width: screen.availWidth, height: screen.availHeight })";
  const { result } = await session.send("Runtime.evaluate", { expression, returnByValue: true });
  const fitting = fitted(bounds as Place, result.value);
  if (bounds.windowState === "normal" && fitting) {
    await session.send("Browser.setWindowBounds", { windowId, bounds: fitting });
  }
}

type Place = { left: number; top: number; width: number; height: number };

/** The place nearest to the window's on which all of it can be seen, or null when it has one. */
export function fitted(window: Place, screen: Place): Place | null {
  const along = (start: "left" | "top", size: "width" | "height") => {
    const length = Math.min(window[size], screen[size]);
    const at = Math.min(Math.max(window[start], screen[start]), screen[start] + screen[size] - length);
    const beyond = Math.max(screen[start] - window[start], window[start] + window[size] - screen[start] - screen[size]);
    return { length, at, beyond };
  };
  const [x, y] = [along("left", "width"), along("top", "height")];
  if (Math.max(x.beyond, y.beyond) <= EDGE) return null;
  return { left: x.at, top: y.at, width: x.length, height: y.length };
}

/**
 * Loads the page anew when it has crashed, and makes it crash when it hangs: the browser lets a page that is steered hang
 * for ever, and its window then can't even be closed.
 */
async function revivePage(session: CDPSession): Promise<void> {
  let unanswered = 0;
  setInterval(() => {
    if (unanswered === 0) {
      const answered = () => {
        unanswered = 0;
      };
      session.send("Runtime.evaluate", { expression: "0" }).then(answered, answered);
    }
    if (++unanswered === HANGS_AFTER) session.send("Page.crash").catch(() => {}); // the window is gone
  }, LOOK_MS).unref();

  let last = 0;
  session.on("Inspector.targetCrashed", async () => {
    unanswered = 0;
    // A page that breaks as soon as it has loaded mustn't keep the machine busy.
    if (Date.now() - last < CRASH_PAUSE_MS) await wait(CRASH_PAUSE_MS);
    last = Date.now();
    await session.send("Page.reload").catch(() => {}); // the window was closed meanwhile
  });
  await session.send("Inspector.enable");
}
