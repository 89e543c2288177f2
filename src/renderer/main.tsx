import "./no-eval.ts";
import "./kit/base.css";

import { createRoot } from "react-dom/client";
import type { Bridge } from "../shared/bridge.ts";
import { App } from "./app/app.tsx";
import { connectBridge } from "./bridge.ts";
import { PLATFORM } from "./kit/platform.ts";
import { saveAll } from "./state/before-close.ts";

declare global {
  /** The way to the main process. It is there before anything is drawn. */
  var plumora: Bridge;
  /** The main process calls it before it closes the window. */
  var plumoraBeforeClose: () => Promise<void>;
}

globalThis.plumora = connectBridge(`ws://${location.host}/bridge`, PLATFORM);
globalThis.plumoraBeforeClose = saveAll;
createRoot(document.getElementById("root") as HTMLElement).render(<App />);
