import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { AttentionGroup } from "../../shared/planning/attention.ts";
import { LIBRARY_GROUPS, type LibraryFilter, type LibraryGroupId } from "../../shared/planning/library.ts";
import { readStored, writeStored } from "../window/stored.ts";

/** What the Library shows of a game. */
export type Prefs = { filter: LibraryFilter; kind: LibraryGroupId | null; search: string };

export const DEFAULT_PREFS: Prefs = { filter: "all", kind: null, search: "" };
const FILTER_IDS: readonly LibraryFilter[] = ["all", "attention", "notDrawn", "aiChanged"];
const SEARCH_MAX = 120;

const keyOf = (gameId: string) => `plumora.blueprints.library.${gameId}`;

/** Stored preferences, field by field as far as they can be read. */
export function parsePrefs(stored: string | null): Prefs {
  let found: Partial<Record<keyof Prefs, unknown>> | null = null;
  try {
    found = JSON.parse(stored ?? "null");
  } catch {
    // as nothing stored
  }
  const { filter, kind, search } = found ?? {};
  return {
    filter: FILTER_IDS.find((id) => id === filter) ?? "all",
    kind: LIBRARY_GROUPS.find(({ id }) => id === kind)?.id ?? null,
    search: typeof search === "string" ? search.slice(0, SEARCH_MAX) : "",
  };
}

/** By game. The Library of a game that isn't on screen can be told what to show, too. */
const known = createStore<Readonly<Record<string, Prefs>>>(() => ({}));

const prefsOf = (gameId: string) => known.getState()[gameId] ?? parsePrefs(readStored(keyOf(gameId)));

export function usePrefs(gameId: string): [Prefs, (changes: Partial<Prefs>) => void] {
  const prefs = useStore(known, (all) => all[gameId]);
  return [prefs ?? prefsOf(gameId), (changes) => change(gameId, changes)];
}

function change(gameId: string, changes: Partial<Prefs>): void {
  const prefs = { ...prefsOf(gameId), ...changes };
  known.setState({ [gameId]: prefs });
  writeStored(keyOf(gameId), JSON.stringify(prefs));
}

/** How far each game's Library is scrolled, for as long as the window is open. */
export const scrolledTo = new Map<string, number>();

/** The object of each game that was open last: whoever comes back to the Library goes on from its card. */
export const openedLast = new Map<string, string>();

/** The kind of need that was asked for, until the Library has brought it into view. */
export const askedNeed = new Map<string, AttentionGroup>();

/** Has the Library show everything that needs something, from one kind of need on. Whoever calls it goes there. */
export function showToDo(gameId: string, group: AttentionGroup): void {
  scrolledTo.delete(gameId);
  askedNeed.set(gameId, group);
  change(gameId, { ...DEFAULT_PREFS, filter: "attention" });
}
