import "./no-eval.ts";

import { createRoot } from "react-dom/client";
import type { Bridge } from "../shared/bridge.ts";
import { App } from "./app/app.tsx";
import { saveAll } from "./app/before-close.ts";
import { connectBridge } from "./bridge.ts";
import "./kit/base.css";

declare global {
  /** The way to the main process. It is there before anything is drawn. */
  var plumora: Bridge;
  /** The main process calls it before it closes the window. */
  var plumoraBeforeClose: () => Promise<void>;
}

function platform(): string {
  if (/mac/i.test(navigator.platform)) return "darwin";
  return /^win/i.test(navigator.platform) ? "win32" : "linux";
}

globalThis.plumora = connectBridge(`ws://${location.host}/bridge`, platform());
globalThis.plumoraBeforeClose = saveAll;
createRoot(document.getElementById("root") as HTMLElement).render(<App />);
