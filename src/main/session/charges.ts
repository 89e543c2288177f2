import { AsyncLocalStorage } from "node:async_hooks";
import type { ModelRole } from "../../shared/paid-models.ts";

export type Models = Record<ModelRole, string>;

/** What one piece of work has cost so far, in US dollars, and the models that it was priced with. */
export type Charges = { usd: number; models?: Models };

/** It follows a piece of work through every promise and timer that it starts, also past the answer to who asked for it. */
const working = new AsyncLocalStorage<Charges>();

export function withCharges<Result>(charges: Charges, work: () => Result): Result {
  return working.run(charges, work);
}

export function currentCharges(): Charges | undefined {
  return working.getStore();
}

/** The models to work with. Whoever agrees to a price gets what it is for, though others are picked meanwhile. */
export function modelsFor({ models }: { models: Models }): Models {
  return working.getStore()?.models ?? models;
}

/** Adds to what the work that is going on has cost. */
export function charge(usd: number): void {
  const charges = working.getStore();
  if (charges && usd > 0) charges.usd += usd;
}
