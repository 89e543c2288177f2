import { randomUUID } from "node:crypto";
import type { ApprovalRequest } from "../../shared/chats.ts";
import type { RunRef } from "./agent-runs.ts";

/** Shorter than an AI agent waits for a tool call, so that it hears of the time-out. */
export const APPROVAL_WAIT_MS = 14 * 60_000;

export type ApprovalOutcome = "approved" | "declined" | "stopped" | "timeout";
/** What a piece of paid work brings into the game. */
export type Making = { count: number; noun: "picture" | "animation" | "sound" };
export type ApprovalAsk = Pick<ApprovalRequest, "title" | "lines" | "cents"> & {
  /** One picture where nothing is said. */
  makes?: Making;
};

type Pending = { request: ApprovalRequest; settle(outcome: ApprovalOutcome): void };

/** The paid art of all chats that waits for the user's answer. */
export class Approvals {
  readonly #onChange: (requests: ApprovalRequest[]) => void;
  /** By request id, in the order asked. */
  readonly #pending = new Map<string, Pending>();

  constructor(onChange: (requests: ApprovalRequest[]) => void) {
    this.#onChange = onChange;
  }

  list(): ApprovalRequest[] {
    return [...this.#pending.values()].map(({ request }) => request);
  }

  ask({ projectId, threadId }: RunRef, ask: ApprovalAsk, signal?: AbortSignal): Promise<ApprovalOutcome> {
    if (signal?.aborted) return Promise.resolve("stopped");
    const { title, lines, cents } = ask;
    const id = randomUUID();
    return new Promise((resolve) => {
      const settle = (outcome: ApprovalOutcome) => {
        if (!this.#pending.delete(id)) return;
        clearTimeout(timer);
        signal?.removeEventListener("abort", stop);
        this.#onChange(this.list());
        resolve(outcome);
      };
      const stop = () => settle("stopped");
      const timer = setTimeout(() => settle("timeout"), APPROVAL_WAIT_MS);
      signal?.addEventListener("abort", stop);
      this.#pending.set(id, { request: { id, projectId, threadId, title, lines, cents }, settle });
      this.#onChange(this.list());
    });
  }

  answer(id: string, approved: boolean): void {
    this.#pending.get(id)?.settle(approved ? "approved" : "declined");
  }

  answerAll(approved: boolean): void {
    for (const id of [...this.#pending.keys()]) this.answer(id, approved);
  }
}
