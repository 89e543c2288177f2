import { createStore } from "zustand/vanilla";
import type { PlanAsk } from "../kit/overlays/confirm-dialog.tsx";

type Question = { ask: PlanAsk; answer(yes: boolean): void };

/** The one question on screen. */
export const questions = createStore<Question | null>(() => null);

/** A newer question takes the place of the one on screen, and that is a no to the older. */
export function confirm(ask: PlanAsk): Promise<boolean> {
  questions.getState()?.answer(false);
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
