import { createStore } from "zustand/vanilla";

/** The dialogs that belong to no page. Each can be open by itself; the plans lie over the others. */
type Dialogs = { settings: boolean; setup: boolean; plans: PlansTab | null };
export type PlansTab = "plans" | "credits";

export const dialogs = createStore<Dialogs>(() => ({ settings: false, setup: false, plans: null }));

/** From anywhere: a chat that can't start, a button for paid art, a shortcut. */
export function openSettings(): void {
  dialogs.setState({ settings: true, setup: false });
}

export function openSetup(): void {
  dialogs.setState({ setup: true, settings: false });
}

const PLANS_EVENT = "plumora:plans";

/** Shows what the account's server sells. */
export function openPlans(tab: PlansTab = "plans"): void {
  dispatchEvent(new CustomEvent(PLANS_EVENT, { detail: tab }));
}

/** Gives back what stops the listening. */
export function onOpenPlans(open: (tab: PlansTab) => void): () => void {
  const listener = (event: Event) => open((event as CustomEvent).detail === "credits" ? "credits" : "plans");
  addEventListener(PLANS_EVENT, listener);
  return () => removeEventListener(PLANS_EVENT, listener);
}
