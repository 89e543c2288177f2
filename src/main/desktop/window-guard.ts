import type { Browser, CDPSession, Target } from "puppeteer-core";
import { closePage } from "./launch.ts";
import { FIRST_ADDRESS } from "./listen.ts";
import { openLink } from "./system.ts";

/**
 * Runs beside the studio's page, in a world of its own that shares the document but no variables. It takes away what a
 * browser does and a studio doesn't. Its listeners come last, so the page can use the same clicks, keys and drops.
 */
const guardScript = (isMac: boolean) => `(() => {
  if (window !== top || location.href === "${FIRST_ADDRESS}") return; // that one has nothing to lose, and makes way

  // Without this the browser closes the window at once, and what is being typed is lost.
  addEventListener("beforeunload", (event) => event.preventDefault());

  // A link would replace the studio's page. Asked for as a window, it opens in the system's browser: see below.
  const followLink = (event) => {
    const link = event.composedPath().find((node) => node.localName === "a" && node.href);
    if (!link || event.defaultPrevented || link.hasAttribute("download")) return;
    if (link.href.startsWith(location.origin + "/") && link.target !== "_blank") return;
    event.preventDefault();
    open(link.href);
  };
  addEventListener("click", followLink);
  addEventListener("auxclick", followLink);

  // Ctrl+N, Ctrl+T, Ctrl+S, F1 … are the browser's. What stays is editing, finding, reloading, closing and the developer tools.
  // On a Mac also hiding and minimising, and whatever is held with Ctrl: that moves about in a text.
  addEventListener("keydown", (event) => {
    const isCommand = (event.metaKey || (event.ctrlKey && !${isMac})) && !event.altKey;
    const letter = /^[a-z]$/i.test(event.key) ? event.key : event.code.replace("Key", ""); // Greek keys count by their place
    const isBrowsers = /^[a-z]$/i.test(letter) ? !/[acfvxyzrwqi${isMac ? "hm" : ""}]/i.test(letter) : event.shiftKey && event.key === "Delete";
    if ((isCommand && isBrowsers) || event.key === "F1") event.preventDefault();
  });

  // The browser's menu is of use for text only.
  addEventListener("contextmenu", (event) => {
    const [target] = event.composedPath();
    const isText = target.isContentEditable || /^(input|textarea)$/.test(target.localName) || String(getSelection());
    if (!isText) event.preventDefault();
  });

  // A file that is dropped beside its place would open in the browser.
  for (const kind of ["dragover", "drop"]) {
    addEventListener(kind, (event) => {
      if (event.defaultPrevented || !event.dataTransfer.types.includes("Files")) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "none";
    });
  }
})()`;

export type GuardOptions = {
  /** Lets the page save what is being typed, before it loads anew. False when it stays, for what couldn't be saved. */
  mayReload(): Promise<boolean>;
  /** The user wants to close the window. It stays open until somebody closes it. */
  onClose(): void;
};

/**
 * Keeps the window on the studio's page, and lets that page save before it goes. Once the user has touched it, the guard script
 * has the browser ask "leave?" first, whatever would take the page away. The question is always answered here, and no is the
 * answer to all but a reload whose page has saved.
 */
export async function guardPage(session: CDPSession, studio: string, options: GuardOptions): Promise<void> {
  const { frameTree } = await session.send("Page.getFrameTree");
  const isTop = (frame: string) => frame === frameTree.frame.id;
  const isStudio = (address: string) => address.replace(/[?#].*/s, "") === `${studio}/`;
  /** Where a navigation leads that may still ask the page: its "leave?" doesn't say whether it asks for that or for closing. */
  let navigation: string | null = null;
  let saving = false;
  let saved = false;

  session.on("Page.frameRequestedNavigation", ({ frameId, url }) => {
    if (isTop(frameId)) navigation = url;
  });
  session.on("Page.frameStartedNavigating", ({ frameId, url, navigationType }) => {
    if (isTop(frameId) && navigationType !== "sameDocument") navigation = url;
  });

  session.on("Page.javascriptDialogOpening", async ({ type }) => {
    if (type !== "beforeunload") return; // the browser shows it, and the user answers
    const target = navigation;
    navigation = null;
    const isOurs = saved && target !== null;
    await answerDialog(session, isOurs);
    if (isOurs) return;
    if (target === null) return options.onClose();
    if (!isStudio(target)) return openOutside(target);
    if (saving) return;
    saving = true;
    const mayReload = await options.mayReload().finally(() => {
      saving = false;
    });
    if (!mayReload) return;
    saved = true;
    await session.send("Page.reload").catch(() => {}); // the window was closed meanwhile
  });
  session.on("Page.frameNavigated", ({ frame }) => {
    if (!isTop(frame.id)) return;
    saved = false;
    navigation = null; // the first page can be on its way before any request is paused
  });

  // Navigations that the page asks about nobody: those before the user's first click or key.
  session.on("Fetch.requestPaused", ({ requestId, frameId, request }) => {
    if (isTop(frameId)) navigation = null; // the page has been asked by now, and may stay all the same: it can be a download
    const leaves = isTop(frameId) && !isStudio(request.url) && request.url !== FIRST_ADDRESS;
    if (leaves) openOutside(request.url);
    const answer = leaves
      ? session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" })
      : session.send("Fetch.continueRequest", { requestId });
    answer.catch(() => {}); // the frame is gone
  });

  await Promise.all([
    session.send("Page.enable"),
    session.send("Fetch.enable", { patterns: [{ resourceType: "Document" }] }),
    session.send("Page.addScriptToEvaluateOnNewDocument", {
      source: guardScript(process.platform === "darwin"),
      worldName: "guard",
      runImmediately: true, // the page may be there already
    }),
  ]);
}

/**
 * Secure links open in the system's browser, all others are dropped. The page's policy lets neither it nor a game open a
 * window, but the browser still tells which address was wanted.
 */
export async function guardWindows(browser: Browser, studio: Target): Promise<void> {
  const guard = async (target: Target) => {
    const isTool = target.url().startsWith("devtools:");
    // Ctrl+N, Ctrl+H and the like, pressed where the guard script doesn't see them, in a game or before the page was there: a
    // browser's window in the studio's own profile.
    if (target.type() === "page" && target !== studio && !isTool) await closePage(target);
    else if (["page", "other"].includes(target.type())) await followWindows(target); // a game's frame is an "other"
  };
  browser.on("targetcreated", (target) => void guard(target));
  await Promise.all(browser.targets().map(guard));
}

async function followWindows(target: Target): Promise<void> {
  try {
    const session = await target.createCDPSession();
    session.on("Page.windowOpen", ({ url, userGesture }) => {
      if (userGesture) openOutside(url);
    });
    await session.send("Page.enable");
  } catch {
    // The frame is gone again, and wants no window any more.
  }
}

async function answerDialog(session: CDPSession, accept: boolean): Promise<void> {
  await session.send("Page.handleJavaScriptDialog", { accept }).catch(() => {
    // Another program answered first, or the page is gone.
  });
}

export function openOutside(address: string): void {
  openLink(address).catch((error: Error) => console.warn(`couldn't open ${address}: ${error.message}`));
}
