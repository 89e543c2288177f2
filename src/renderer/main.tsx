import "./no-eval.ts";
import "./kit/base.css";

import { createRoot } from "react-dom/client";
import { App } from "./app/app.tsx";
import { beforeClose, beforeReload, mayClose } from "./app/closing.ts";
import { connectBridge } from "./bridge.ts";
import { PLATFORM } from "./window/platform.ts";
import { followSettings } from "./window/settings.ts";

declare global {
  /** The main process calls it before it closes the window. Tells what couldn't be saved, a sentence each. */
  var plumoraBeforeClose: () => Promise<string[]>;
  /** Shows the user what would be lost, for as long as they need. True when the window is to close all the same. */
  var plumoraCloseAnyway: (lost: string[]) => Promise<boolean>;
  /** The main process calls it before it loads the page anew. False when the page is to stay. */
  var plumoraBeforeReload: () => Promise<boolean>;
  /** The main process calls it before it closes the games, once all is saved. */
  var plumoraGoHome: () => void;
}

globalThis.plumora = connectBridge(`ws://${location.host}/bridge`, PLATFORM, () => {
  dispatchEvent(new Event("plumora:reconnected"));
});

/** What nobody caught: the main process reports it, as far as the user allows. */
function reportCrash(reason: unknown, place?: string): void {
  const isError = reason instanceof Error;
  // It can't be told when it is the connection itself that has failed.
  plumora.reports.crash(isError ? reason.message : String(reason), isError ? reason.stack : place).catch(() => {});
}
addEventListener("error", ({ error, message, filename, lineno }) => {
  reportCrash(error ?? (message || "error"), `${filename}:${lineno}`);
});
addEventListener("unhandledrejection", ({ reason }) => reportCrash(reason));

globalThis.plumoraBeforeClose = () => beforeClose();
globalThis.plumoraCloseAnyway = mayClose;
globalThis.plumoraBeforeReload = beforeReload;
plumora.onSettingsChanged(followSettings);
// Until home can be drawn the window shows what its page begins with.
await plumora.settings.get().then(followSettings, () => {}); // the app asks again, and says why
// What a page's own boundary caught is still an error that nobody expected.
createRoot(document.getElementById("root") as HTMLElement, { onCaughtError: reportError }).render(<App />);
