import { createHash } from "node:crypto";
import { snakeCase } from "../../shared/design/keys.ts";
import { type GameListing, isProjectId } from "../../shared/games.ts";

/*
 * Whoever copies a game's folder gets names such as "game-1 (copy)", which are no game's id. The studio doesn't rename such a
 * folder unasked, since it may still be copied or brought by a cloud drive: home lists it and says what to do.
 */

const ID_MAX = 64;

/** The names that a user or a file manager may have given to a game's folder. Those that the studio gives while it copies aren't. */
export function misnamedAmong(names: readonly string[]): string[] {
  return names.filter((name) => !/^\.|\.part$/.test(name) && !isProjectId(name));
}

/** What home calls the game by: the name itself must not get into paths and addresses. */
export function standInId(name: string): string {
  return `misnamed-${createHash("sha256").update(name).digest("hex").slice(0, 16)}`;
}

/** How home lists a game in a folder of that name. */
export function misnamedListing(found: GameListing, name: string, names: readonly string[]): GameListing {
  const { id, title, updatedAt } = found;
  return {
    id,
    title: title === id ? name : title,
    updatedAt,
    hasGame: false,
    misnamed: true,
    error: `The studio can't open a game whose folder is called “${name}”. Rename the folder to “${freeId(name, names)}”.`,
  };
}

function freeId(name: string, names: readonly string[]): string {
  // Some systems take "Lighthouse" and "lighthouse" for one name.
  const taken = new Set(names.filter((other) => other !== name).map((other) => other.toLowerCase()));
  const plain = name.normalize("NFKD").replace(/\p{M}/gu, "");
  const id = snakeCase(plain).replaceAll("_", "-") || "game";
  for (let n = 1; ; n++) {
    const suffix = n === 1 ? "" : `-${n}`;
    const free = id.slice(0, ID_MAX - suffix.length) + suffix;
    if (!taken.has(free)) return free;
  }
}
