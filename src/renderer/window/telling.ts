import { createStore } from "zustand/vanilla";
import { because, plainError } from "./words.ts";

export type NoticeTone = "info" | "good" | "warn";

/** The one notice on screen. It is the window's: an edit can still be refused after its game was left. */
export const notices = createStore<{ text: string; tone: NoticeTone; at: number } | null>(() => null);

let clearing: ReturnType<typeof setTimeout> | undefined;

export function say(text: string, tone: NoticeTone = "info"): void {
  clearTimeout(clearing);
  notices.setState({ text, tone, at: Date.now() }, true);
  clearing = setTimeout(dismissNotice, tone === "warn" ? 9000 : 5000);
}

/** Says what didn't work, and why. */
export function sayWhy(what: string, error: unknown): void {
  say(because(what, plainError(error)), "warn");
}

const TOGETHER_MS = 1000;

/** For several things that were begun at once: what fails of them at the same time stands in one notice, a line each. */
export function failureTeller(): (text: string) => void {
  let failures: string[] = [];
  let lastAt = 0;
  return (text) => {
    const now = Date.now();
    failures = now - lastAt <= TOGETHER_MS ? [...failures, text] : [text];
    lastAt = now;
    say(failures.join("\n"), "warn");
  };
}

export function dismissNotice(): void {
  clearTimeout(clearing);
  notices.setState(null, true);
}

/** What the user is asked before something goes ahead. */
export type PlanAsk = {
  title: string;
  lines?: readonly string[];
  note?: string;
  /** The word on the button that says yes. */
  confirm: string;
  danger?: boolean;
  /** For questions that come in the middle of typing: an Enter that was on its way must not be the yes. */
  startsOnCancel?: boolean;
};

type Question = { ask: PlanAsk; answer(yes: boolean): void };

/** The one question on screen. */
export const questions = createStore<Question | null>(() => null);

/** A newer question takes the place of the one on screen, and that is a no to the older. */
export function confirm(ask: PlanAsk): Promise<boolean> {
  withdrawQuestion();
  return new Promise((resolve) => {
    const question: Question = {
      ask,
      answer(yes) {
        resolve(yes); // to its own asker, whatever is on screen by now
        if (questions.getState() === question) questions.setState(null, true);
      },
    };
    questions.setState(question, true);
  });
}

/** A page that goes takes its question along, and that is a no. */
export function withdrawQuestion(): void {
  questions.getState()?.answer(false);
}
