import { appendFile } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";
import { openUrlsFile } from "../app/environment.ts";
import { openPage as openInBrowser } from "../desktop/system.ts";
import { openWebWindow, type WebWindow } from "../desktop/web-window.ts";
import { isAboutCredits, paidAt } from "./account.ts";

/** Long enough to read that the payment went through. */
const THANKS_MS = 2500;

/** Opens a page of the account in the system's browser, or notes its address where a script wants to read it. */
export async function openPage(address: string): Promise<void> {
  const notes = openUrlsFile();
  if (notes === null) await openInBrowser(address);
  else await appendFile(notes, `${address}\n`);
}

/** The one window in which the account's pages are shown, signed in already. It closes by itself after a purchase. */
export class AccountWindow {
  #window: Promise<WebWindow> | null = null;
  /** What it shows. */
  #target = "";
  #asked = 0;
  readonly #options: { headless: boolean; onClosed(): void };

  constructor(options: { headless: boolean; onClosed(): void }) {
    this.#options = options;
  }

  /** False when `link`, which asks the account's server for the page's address, gives none. */
  async show(target: string, link: () => Promise<string | null>): Promise<boolean> {
    if (this.#window && this.#target === target) {
      await (await this.#window).focus();
      return true;
    }
    const asked = ++this.#asked;
    const address = await link();
    if (address === null) return false;
    if (asked !== this.#asked) return true; // the user has chosen something else meanwhile
    this.#target = target;
    this.#window ??= this.#open(isAboutCredits(target) ? "Buy credits" : "Your plan");
    const window = await this.#window;
    await window.load(address).catch(() => {}); // the window itself shows why a page didn't come
    await window.focus();
    return true;
  }

  /** For who signs out: its pages stay signed in while it is open, and the next user would pay for this one. */
  async close(): Promise<void> {
    this.#asked++;
    const window = await this.#window?.catch(() => null); // it didn't open
    await window?.close();
    await window?.closed;
  }

  async #open(title: string): Promise<WebWindow> {
    const gone = () => {
      this.#window = null;
    };
    const { headless, onClosed } = this.#options;
    const onAddress = async (address: string) => {
      if (!paidAt(address)) return;
      await wait(THANKS_MS, undefined, { ref: false });
      await window.close();
    };
    const window = await openWebWindow({ title, headless, onAddress }).catch((error) => {
      gone();
      throw error;
    });
    void window.closed.then(gone).then(onClosed);
    return window;
  }
}
