import type { GameListing } from "../../shared/games.ts";
import { latestFirst } from "../../shared/latest-first.ts";
import { searchFor } from "../../shared/search.ts";
import { counted } from "../window/words.ts";

export function titleOf(game: { title: string }): string {
  return game.title.trim() || "Untitled game";
}

export function contentsOf({ objects, pitch }: Pick<GameListing, "objects" | "pitch">): string {
  return objects ? counted(objects, "object") : pitch ? "No objects yet" : "Nothing designed yet";
}

/** Why a game can't be opened, in a word. */
export function damageOf({ misnamed }: Pick<GameListing, "misnamed">): string {
  return misnamed ? "Folder to be renamed" : "Can't be read";
}

export type Sort = "recent" | "name";

/** Made when games are first put in the order of their names: most starts don't, and would wait for it. */
let collator: Intl.Collator | undefined;

function byName(a: GameListing, b: GameListing): number {
  collator ??= new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });
  return collator.compare(titleOf(a), titleOf(b)) || latestFirst(a, b);
}

/** The games whose title holds the searched text, in the chosen order. */
export function shownGames(games: readonly GameListing[], query: string, sort: Sort): GameListing[] {
  const isWanted = searchFor(query);
  return games.filter((game) => isWanted(titleOf(game))).sort(sort === "name" ? byName : latestFirst);
}

export type Library = { shown: GameListing[]; archived: GameListing[] };

export function libraryOf(games: readonly GameListing[], query: string, sort: Sort): Library {
  const found = shownGames(games, query, sort);
  return { shown: found.filter((game) => !game.archived), archived: found.filter((game) => game.archived) };
}

/** The game to go on with when one leaves the list: the next one, or else the one before it. */
export function afterRemoving(list: readonly GameListing[], removed: string): GameListing | undefined {
  const at = list.findIndex(({ id }) => id === removed);
  if (at < 0) return list[0];
  return list[at + 1] ?? list[at - 1];
}

/** The selected game's id after the games, the search or the lists on screen have changed. */
export function keepSelection(
  current: string | null,
  games: readonly GameListing[],
  listed: readonly GameListing[],
  query: string,
): string | null {
  if (listed.some(({ id }) => id === current)) return current;
  if (query.trim()) return listed[0]?.id ?? current;
  const latest = [...games].sort(latestFirst);
  const kept = latest.find(({ archived }) => !archived) ?? latest.find(({ id }) => id === current) ?? latest[0];
  return kept?.id ?? null;
}
