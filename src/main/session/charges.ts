import { AsyncLocalStorage } from "node:async_hooks";

/** What one piece of work has cost so far, in US dollars. */
export type Charges = { usd: number };

/** It follows a piece of work through every promise and timer that it starts, also past the answer to who asked for it. */
const working = new AsyncLocalStorage<Charges>();

export function withCharges<Result>(charges: Charges, work: () => Result): Result {
  return working.run(charges, work);
}

export function currentCharges(): Charges | undefined {
  return working.getStore();
}

/** Adds to what the work that is going on has cost. */
export function charge(usd: number): void {
  const charges = working.getStore();
  if (charges && usd > 0) charges.usd += usd;
}
