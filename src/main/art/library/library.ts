/** The user's own library of game art: a folder that Plumora only reads, sorted by game and category. */
import { stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { recordOf } from "../../../shared/record.ts";
import { readText } from "../../games/files.ts";

/** One picture, or an animation's frames. */
export type Entry = {
  /** The game's id and the name that its frames share: "harbor:hero/walk". */
  id: string;
  game: string;
  category: string;
  name: string;
  /** In the order of the frames, from the game's folder. */
  files: readonly string[];
  /** The words of the last part of the name, which say more than the folders around it. */
  own: ReadonlySet<string>;
  tokens: ReadonlySet<string>;
};

type LibraryGame = {
  id: string;
  title: string;
  camera?: string;
  art: string;
  images: number;
  categories: [name: string, count: number][];
};

export type Library = {
  dir: string;
  games: LibraryGame[];
  entries: Entry[];
  /** How many entries have each word. */
  df: ReadonlyMap<string, number>;
};

export function libraryDir(env = process.env): string {
  return env.PLUMORA_LIBRARY_DIR?.trim() || join(homedir(), "plumora-refs");
}

const NOISE = new Set("raw sprites sprite texture2ds textures png spr img the and of a".split(" "));

export function wordsOf(text: string): string[] {
  const words = text
    .normalize() // a Mac's file names hold "ä" as two characters
    .replace(/([a-z])([A-Z])/g, "$1 $2")
    .toLowerCase()
    .split(/[^\p{L}\p{M}\p{N}]+/u);
  return words.filter((word) => !/^(\p{N}*|[a-z])$/u.test(word) && !NOISE.has(word));
}

/** Which animation a file belongs to, and its place in it: "walk_03.png" is a frame of "walk". */
function sequenceOf(path: string): { key: string; frame: number } {
  let key = path.replace(/\.[a-z0-9]+$/i, "");
  let frame = 0;
  const part = /-=-(\d+)-=-$/.exec(key);
  if (part) {
    frame = Number(part[1]);
    key = key.slice(0, part.index);
  }
  const number = /[_\- ]?(\d+)$/.exec(key);
  if (number && number.index > 0) {
    frame += Number(number[1]) * 1000;
    key = key.slice(0, number.index);
  }
  return { key: key.replace(/\/$/, ""), frame };
}

let cached: { dir: string; changed: number; library: Library } | null = null;

/** The library as it is now; null when there is none. */
export async function library(dir = libraryDir()): Promise<Library | null> {
  const changed = (await stat(join(dir, "index.json")).catch(() => null))?.mtimeMs;
  if (changed === undefined) return null;
  if (cached?.dir === dir && cached.changed === changed) return cached.library;
  const loaded = await loadLibrary(dir);
  if (loaded) cached = { dir, changed, library: loaded };
  return loaded;
}

async function loadLibrary(dir: string): Promise<Library | null> {
  const { games: listed } = recordOf(await readParsed(join(dir, "index.json")));
  if (!Array.isArray(listed)) return null;
  const games = listed.flatMap((raw) => gameOf(raw) ?? []);
  const entries: Entry[] = [];
  for (const game of games) {
    const { categories } = recordOf(await readParsed(join(dir, game.id, "labels.json")));
    for (const [category, paths] of Object.entries(recordOf(categories))) {
      if (Array.isArray(paths)) entries.push(...entriesOf(game, category, paths));
    }
  }
  const df = new Map<string, number>();
  for (const { tokens } of entries) for (const token of tokens) df.set(token, (df.get(token) ?? 0) + 1);
  return { dir, games, entries, df };
}

/** What can't be read counts as empty: the rest of the library is still of use. */
async function readParsed(path: string): Promise<unknown> {
  try {
    return JSON.parse((await readText(path)) ?? "null");
  } catch {
    return null;
  }
}

function gameOf(raw: unknown): LibraryGame | null {
  const { id, title, camera, art, images, by_category } = recordOf(raw);
  if (typeof id !== "string" || !isInside(id)) return null;
  const counts = Object.entries(recordOf(by_category));
  return {
    id,
    title: typeof title === "string" && title ? title : id,
    ...(typeof camera === "string" && camera && { camera }),
    art: typeof art === "string" ? art : "",
    images: Number(images) || 0,
    categories: counts.map(([name, count]) => [name, Number(count) || 0]),
  };
}

/** A path that leads out of the library is none of its own. */
function isInside(path: string): boolean {
  return !/^([\\/]|[a-z]:)/i.test(path) && !path.split(/[\\/]/).includes("..");
}

function entriesOf(game: LibraryGame, category: string, paths: readonly unknown[]): Entry[] {
  const runs = new Map<string, { path: string; frame: number }[]>();
  for (const path of paths) {
    if (typeof path !== "string" || !/\.png$/i.test(path) || !isInside(path)) continue;
    const { key, frame } = sequenceOf(path);
    runs.set(key, [...(runs.get(key) ?? []), { path, frame }]);
  }
  return [...runs].map(([key, frames]) => {
    const name = key.replace(/^raw\//, "").replace(/^(?:sprites|texture2ds)\//i, "");
    return {
      id: `${game.id}:${key}`,
      game: game.id,
      category,
      name,
      files: frames.toSorted((a, b) => a.frame - b.frame).map(({ path }) => path),
      own: new Set(wordsOf(name.split("/").at(-1) ?? "")),
      tokens: new Set([...wordsOf(name), ...wordsOf(category), ...wordsOf(game.title), game.id]),
    };
  });
}

/** Quiet categories are played down unless someone asks for them. */
export const QUIET: ReadonlySet<string> = new Set(["cosmetics", "atlas pages", "3d materials", "other"]);

const MOST_CATEGORIES = 6;

export function libraryOverview({ games }: Library): string {
  const lines = games.map(({ id, title, camera, art, images, categories }) => {
    const loud = categories.filter(([name]) => !QUIET.has(name)).slice(0, MOST_CATEGORIES);
    const counts = loud.map(([name, count]) => `${name} ${count}`).join(", ");
    return `- ${title} (${id}${camera ? `, ${camera}` : ""}): ${art} ${images.toLocaleString("en-US")} images: ${counts}`;
  });
  return lines.join("\n");
}

export function titleOf({ games }: Library, game: string): string {
  return games.find(({ id }) => id === game)?.title ?? game;
}
