import { createStore } from "zustand/vanilla";
import type { NoticeTone } from "../kit/overlays/notice.tsx";

/** The one notice on screen. It is the window's: an edit can still be refused after its game was left. */
export const notices = createStore<{ text: string; tone: NoticeTone; at: number } | null>(() => null);

let clearing: ReturnType<typeof setTimeout> | undefined;

export function say(text: string, tone: NoticeTone = "info"): void {
  clearTimeout(clearing);
  notices.setState({ text, tone, at: Date.now() }, true);
  clearing = setTimeout(dismissNotice, tone === "warn" ? 9000 : 5000);
}

export function dismissNotice(): void {
  clearTimeout(clearing);
  notices.setState(null, true);
}
