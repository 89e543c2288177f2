/** Shorter than an AI agent waits for a tool call, so that it hears of the time-out. */
const QUESTION_WAIT_MS = 14 * 60_000;

export type QuestionOutcome = { answered: true; text: string } | { answered: false; why: "timeout" | "stopped" };

/** What a chat's agent asks the user during a reply, and waits for: one question at a time. */
export class Questions {
  #settle: ((outcome: QuestionOutcome) => void) | undefined;
  /** Nobody answered in time, and the user's next message may still do. */
  #isLate = false;

  /** A newer question takes the place of one that still waits. */
  ask(signal: AbortSignal): Promise<QuestionOutcome> {
    this.#settle?.({ answered: false, why: "stopped" });
    if (signal.aborted) return Promise.resolve({ answered: false, why: "stopped" });
    this.#isLate = false;
    return new Promise((resolve) => {
      const settle = (outcome: QuestionOutcome) => {
        clearTimeout(timer);
        signal.removeEventListener("abort", stop);
        this.#settle = undefined;
        resolve(outcome);
      };
      const stop = () => settle({ answered: false, why: "stopped" });
      const timer = setTimeout(() => {
        settle({ answered: false, why: "timeout" });
        this.#isLate = true;
      }, QUESTION_WAIT_MS);
      signal.addEventListener("abort", stop);
      this.#settle = settle;
    });
  }

  /** False when the agent waits for no answer: the text is a message like any other. */
  answer(text: string): boolean {
    const settle = this.#settle;
    settle?.({ answered: true, text });
    return settle !== undefined;
  }

  /** Whether only the user can take the chat on. */
  get areOpen(): boolean {
    return this.#settle !== undefined || this.#isLate;
  }

  /** The user has said something. */
  clear(): void {
    this.#isLate = false;
  }
}
