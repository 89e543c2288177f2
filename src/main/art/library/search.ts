/** Finds art in the library by plain words, as an artist looks up references. */
import { type Entry, type Library, QUIET, titleOf, wordsOf } from "./library.ts";

export type Hit = { entry: Entry; score: number };

type SearchOptions = { game?: string; category?: string; limit?: number };

const DEFAULT_LIMIT = 12;
const MOST_HITS = 24;

/** Words that narrow a search to a category. */
const CATEGORY_WORDS: Readonly<Record<string, string>> = {
  ui: "ui|menu|menus|hud|button|buttons|inventory|interface|icon|icons|dialog|dialogue|font",
  player: "player|hero|protagonist|main character",
  characters: "character|characters|npc|npcs",
  enemies: "enemy|enemies|monster|monsters|mob|mobs",
  bosses: "boss|bosses",
  portraits: "portrait|portraits|face|faces",
  items: "item|items|pickup|pickups|weapon|weapons|potion|potions",
  props: "prop|props|furniture|decor|decoration",
  scenery: "scenery|foliage|plant|plants|tree|trees",
  tiles: "tile|tiles|tileset|ground|terrain|platform|platforms",
  backgrounds: "background|backgrounds|bg|backdrop|parallax|sky",
  effects: "effect|effects|vfx|fx|particle|particles|explosion|slash|impact",
  cards: "card|cards",
  rooms: "room|rooms|layout|layouts|map|maps",
};

/** Moves by the names that animators give them. */
const SYNONYMS: Readonly<Record<string, readonly string[]>> = {
  attack: ["atk", "attack", "slash", "strike", "hit"],
  hurt: ["hurt", "hit", "stun", "damage"],
  death: ["death", "die", "dead", "dying"],
  jump: ["jump", "leap"],
  run: ["run", "running", "sprint"],
  dash: ["dash", "roll", "dodge"],
  idle: ["idle", "stand", "breath"],
};
const MOVES = new Set([...Object.keys(SYNONYMS), ...Object.values(SYNONYMS).flat()]);

/** What people say around what they look for. */
const ASKING = new Set(
  "pose poses frame frames animation animations anim sheet sprite sprites art style like from in with for some show me".split(
    " ",
  ),
);

function whole(words: string): RegExp {
  return new RegExp(`(?<![a-z0-9])(?:${words})(?![a-z0-9])`);
}

const patterns = new WeakMap<Library, { id: string; pattern: RegExp }[]>();

/** How people write the names of the library's games: with or without the spaces, or as initials where these tell them apart. */
function gameNames(library: Library): { id: string; pattern: RegExp }[] {
  const known = patterns.get(library);
  if (known) return known;
  const taken = new Set(Object.values(CATEGORY_WORDS).flatMap((words) => words.split("|")));
  const named = library.games.map(({ id, title }) => {
    const words = title.toLowerCase().match(/[a-z0-9]+/g) ?? [];
    return { id, words, initials: words.map((word) => word.charAt(0)).join("") };
  });
  const made = named.flatMap(({ id, words, initials }) => {
    if (words.length === 0) return [];
    const isClear = initials.length > 1 && !taken.has(initials);
    const isOwn = isClear && named.filter((other) => other.initials === initials).length === 1;
    return [{ id, pattern: whole([words.join("[^a-z0-9]*"), ...(isOwn ? [initials] : [])].join("|")) }];
  });
  patterns.set(library, made);
  return made;
}

/** Every word that stands for this one, itself among them. */
function alternatives(term: string): Set<string> {
  const keys = Object.keys(SYNONYMS).filter((key) => SYNONYMS[key]?.includes(term));
  return new Set([term, ...(SYNONYMS[term] ?? []), ...keys]);
}

export function searchLibrary(library: Library, query: string, options: SearchOptions = {}): Hit[] {
  let text = ` ${query.toLowerCase()} `;
  const games = new Set(options.game ? [options.game] : []);
  for (const { id, pattern } of gameNames(library)) {
    if (!pattern.test(text)) continue;
    games.add(id);
    text = text.replace(pattern, " ");
  }
  const categories = new Set(options.category ? [options.category] : []);
  let unnamed = text; // without the words that name a category
  for (const [category, words] of Object.entries(CATEGORY_WORDS)) {
    if (!whole(words).test(text)) continue;
    categories.add(category);
    unnamed = unnamed.replace(new RegExp(whole(words), "g"), " ");
  }
  const found = find(library, text, games, categories);
  // Few files have "monster" in their name: then the category itself was meant.
  const { hits, terms } = found.hits.length > 0 ? found : find(library, unnamed, games, categories);
  const limit = Math.min(MOST_HITS, Math.max(1, options.limit ?? DEFAULT_LIMIT));
  return terms.length > 0 ? varied(hits, limit) : spread(hits, limit);
}

/** Whatever has one of the words, the best first; without any, all of the games and categories. */
function find(
  library: Library,
  text: string,
  games: ReadonlySet<string>,
  categories: ReadonlySet<string>,
): { hits: Hit[]; terms: string[] } {
  const terms = wordsOf(text).filter((word) => !ASKING.has(word));
  const wanted = terms.map((term) => [...alternatives(term)]);
  const isMove = terms.some((term) => MOVES.has(term));

  const hits = library.entries.flatMap((entry): Hit[] => {
    if (games.size > 0 && !games.has(entry.game)) return [];
    const bests = wanted.map((words) => bestMatch(library, entry, words));
    const matched = bests.filter((best) => best > 0).length;
    if (terms.length > 0 && matched === 0) return [];
    let score = terms.length > 0 ? (bests.reduce((sum, best) => sum + best, 0) * matched) / terms.length : 0;
    if (categories.size > 0) {
      if (categories.has(entry.category)) score += 1.5;
      else if (terms.length === 0) return [];
      else score *= 0.35;
    } else if (QUIET.has(entry.category)) score *= 0.4;
    else if (isMove && entry.category === "player") score += 1;
    return [{ entry, score: score + Math.min(0.5, entry.files.length / 40) }];
  });
  hits.sort((a, b) => b.score - a.score || (a.entry.id < b.entry.id ? -1 : 1));
  return { hits, terms };
}

/** How well the best of some words fits an entry: rare words and those of its own name count for more. */
function bestMatch({ entries, df }: Library, { tokens, own }: Entry, words: readonly string[]): number {
  let best = 0;
  for (const word of words) {
    const rarity = Math.log(1 + entries.length / (1 + (df.get(word) ?? 0)));
    for (const token of tokens) {
      const fit =
        token === word
          ? 1
          : word.length >= 3 && token.startsWith(word)
            ? 0.75
            : token.length >= 4 && word.startsWith(token)
              ? 0.5
              : 0;
      best = Math.max(best, fit * rarity * (own.has(token) ? 1 : 0.4));
    }
  }
  return best;
}

/** Who only looks around sees something of every folder. */
function spread(hits: readonly Hit[], limit: number): Hit[] {
  if (hits.length <= 3 * limit) return hits.slice(0, limit);
  const seen = new Set<string>();
  const folderOf = ({ entry: { game, name } }: Hit) =>
    `${game}:${name.includes("/") ? name.slice(0, name.lastIndexOf("/")) : name.split(/[_\- ]/)[0]}`;
  return hits.filter((hit) => !seen.has(folderOf(hit)) && seen.add(folderOf(hit))).slice(0, limit);
}

/** Not more than two of the same thing, unless there is too little else. */
function varied(hits: readonly Hit[], limit: number): Hit[] {
  const counts = new Map<string, number>();
  const few = hits.filter(({ entry: { game, category, own } }) => {
    const key = [game, category, ...own].join(" ");
    counts.set(key, (counts.get(key) ?? 0) + 1);
    return (counts.get(key) ?? 0) <= 2;
  });
  return (few.length >= Math.min(limit, hits.length) ? few : hits).slice(0, limit);
}

/** The most frames that a sheet shows of an animation. */
export const FRAMES_SHOWN = 4;

/** One line for the AI about what the sheet shows under a number. */
export function describeHit(library: Library, { entry }: Hit, position: number): string {
  const { id, game, category, name, files } = entry;
  const frames = files.length > 1 ? ` (${files.length} frames, ${Math.min(files.length, FRAMES_SHOWN)} shown)` : "";
  return `${position + 1}. ${titleOf(library, game)} · ${category} · ${name}${frames} [${id}]`;
}
