import type { RunRef } from "../chats/agent-runs.ts";

/** Shorter than an AI agent waits for a tool call, so that it hears of the time-out. */
const QUESTION_WAIT_MS = 14 * 60_000;

export type QuestionOutcome = { answered: true; text: string } | { answered: false; why: "timeout" | "stopped" };

/** The questions that the chats' agents have asked, and whose answer they wait for: one a chat. */
export class Questions {
  readonly #waitMs: number;
  readonly #waiting = new Map<string, (outcome: QuestionOutcome) => void>();
  /** Nobody answered in time, and the chat's next message may still do. */
  readonly #late = new Set<string>();

  constructor(waitMs = QUESTION_WAIT_MS) {
    this.#waitMs = waitMs;
  }

  /** A newer question takes the place of one that still waits. */
  ask(chat: RunRef, signal?: AbortSignal): Promise<QuestionOutcome> {
    if (signal?.aborted) return Promise.resolve({ answered: false, why: "stopped" });
    const key = keyOf(chat);
    this.stop(chat);
    this.#late.delete(key);
    return new Promise((resolve) => {
      const settle = (outcome: QuestionOutcome) => {
        clearTimeout(timer);
        signal?.removeEventListener("abort", stop);
        this.#waiting.delete(key);
        resolve(outcome);
      };
      const stop = () => settle({ answered: false, why: "stopped" });
      const timer = setTimeout(() => {
        settle({ answered: false, why: "timeout" });
        this.#late.add(key);
      }, this.#waitMs);
      signal?.addEventListener("abort", stop);
      this.#waiting.set(key, settle);
    });
  }

  /** False when the chat's agent waits for no answer: the text is a message like any other. */
  answer(chat: RunRef, text: string): boolean {
    const settle = this.#waiting.get(keyOf(chat));
    settle?.({ answered: true, text });
    return settle !== undefined;
  }

  /** Whether only the user can take the chat on. */
  isWaiting(chat: RunRef): boolean {
    return this.#waiting.has(keyOf(chat)) || this.#late.has(keyOf(chat));
  }

  /** The user has written in the chat. */
  clear(chat: RunRef): void {
    this.#late.delete(keyOf(chat));
  }

  /** The chat's reply was stopped or is over. */
  stop(chat: RunRef): void {
    this.#waiting.get(keyOf(chat))?.({ answered: false, why: "stopped" });
  }
}

export function keyOf({ projectId, threadId }: RunRef): string {
  return `${projectId}/${threadId}`;
}
