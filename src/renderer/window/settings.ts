import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import { priceBy } from "../../shared/planning/prices.ts";
import type { WindowSettings } from "../../shared/window-settings.ts";

/** The user's settings as the main process told them last; null until it has, for the first milliseconds. */
export const settings = createStore<WindowSettings | null>(() => null);

/** Takes in new settings. Prices follow them first: whoever is drawn for the news already shows the new ones. */
export function followSettings(news: WindowSettings): void {
  priceBy(news);
  settings.setState(news, true);
}

/**
 * The settings, for everything that is on screen: nothing is before they are there. Prices follow them, so whoever shows one is
 * drawn anew with them; a game's pages all are.
 */
export function useSettings(): WindowSettings {
  const known = useStore(settings);
  if (!known) throw new Error("The settings aren't there yet.");
  return known;
}
