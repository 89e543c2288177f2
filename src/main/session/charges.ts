import { AsyncLocalStorage } from "node:async_hooks";
import type { Design } from "../../shared/design/design.ts";
import type { ModelRole } from "../../shared/paid-models.ts";
import { centsOfJob } from "../../shared/planning/estimate.ts";
import { subjectOf } from "../../shared/planning/generating.ts";
import { aboutPrice, formatCents, isDearer } from "../../shared/planning/prices.ts";

export type Models = Record<ModelRole, string>;

/** What one piece of work has cost so far, in US dollars, and the models and the design that it was priced with. */
export type Charges = { usd: number; models?: Models; design?: Design };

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

/** Why a job isn't paid for: whoever asked for it has agreed to less than it costs by now. */
export function whyTooDear(now: Design, keys: readonly string[]): string | null {
  const { design, models } = working.getStore() ?? {};
  if (!design) return null;
  const isNew = keys.some((key) => subjectOf(design, key)?.id === undefined);
  const agreed = isNew ? { ...now, style: design.style } : design; // what came later had no price but the style's
  const priceIn = (one: Design) => centsOfJob(one, keys, models?.image, models?.video);
  const cents = priceIn(now);
  if (!isDearer(formatCents(cents), formatCents(priceIn(agreed)))) return null;
  return `it was changed meanwhile, and would cost ${aboutPrice(cents)} now: nothing was paid; make it again for the new price`;
}

/** Adds to what the work that is going on has cost. */
export function charge(usd: number): void {
  const charges = working.getStore();
  if (charges && usd > 0) charges.usd += usd;
}
