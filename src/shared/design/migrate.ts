import { type Fields, isRecord } from "../record.ts";
import { slugKey } from "./keys.ts";
import type { LoreKind } from "./records/story.ts";

const FORM_KINDS: ReadonlyMap<unknown, LoreKind> = new Map([
  ["creature", "creature"],
  ["place", "location"],
  ["thing", "item"],
] as const);

/** What the type word of an old "idea" entry makes it. */
const IDEA_MODULES: ReadonlyMap<string, LoreKind> = new Map(
  Object.entries({
    faction: ["faction", "guild", "order", "army", "clan", "gang", "company", "council", "kingdom"],
    culture: ["culture", "people", "tribe", "nation", "tradition"],
    religion: ["religion", "faith", "cult", "church", "pantheon", "god", "deity"],
    philosophy: ["philosophy", "ideology"],
    magic: ["magic", "magic system", "spell", "technology", "power"],
    event: ["event", "era", "battle", "war", "founding", "disaster"],
  }).flatMap(([kind, words]) => words.map((word) => [word, kind as LoreKind] as const)),
);

/**
 * A design as any earlier revision stored it, in today's shapes. Fields that no record lists any more stay, since
 * validation drops them, and so does what isn't a record or a list where one should be: validation names it.
 */
export function migrateDesignInput(input: unknown): unknown {
  if (!isRecord(input)) return input;
  const { places, ...design } = input;
  const { board, lore = [], sounds } = design;
  if (![places, board, design.lore, sounds].some(Array.isArray)) return input;

  let newKeys = new Map<unknown, string>();
  if (Array.isArray(places) && Array.isArray(lore)) {
    newKeys = clashingKeys(places, lore);
    design.lore = [...lore, ...eachRecord(places, (place) => placeAsEntry(place, newKeys))];
  }
  if (Array.isArray(design.lore)) design.lore = eachRecord(design.lore, formAsKind);
  if (Array.isArray(board)) design.board = eachRecord(board, (node) => fromPlace(node, newKeys));
  if (Array.isArray(sounds)) design.sounds = eachRecord(sounds, soundAsNow);
  return design;
}

/** Places had keys of their own: one that a world entry has already becomes the next free key. */
function clashingKeys(places: unknown[], lore: unknown[]): Map<unknown, string> {
  const entryKeys = new Set(keysOf(lore));
  const taken = new Set([...entryKeys, ...keysOf(places)]);
  const newKeys = new Map<unknown, string>();
  for (const key of keysOf(places)) {
    if (!entryKeys.has(key) || newKeys.has(key)) continue;
    const free = slugKey(key, taken, "key");
    taken.add(free);
    newKeys.set(key, free);
  }
  return newKeys;
}

function placeAsEntry(place: Fields, newKeys: ReadonlyMap<unknown, string>): Fields {
  const type = place.kind === "city" ? "City" : place.kind === "shop" ? "Shop" : "Place";
  return { ...place, key: newKeys.get(place.key) ?? place.key, kind: "location", type };
}

/** World entries had a form, and those of the form "idea" a type word, where they have a kind now. */
function formAsKind(entry: Fields): Fields {
  if (!("form" in entry) || "kind" in entry) return entry;
  const type = typeof entry.type === "string" ? entry.type.trim().toLowerCase() : "";
  return { ...entry, kind: FORM_KINDS.get(entry.form) ?? IDEA_MODULES.get(type) ?? "lore" };
}

function fromPlace(node: Fields, newKeys: ReadonlyMap<unknown, string>): Fields {
  if (!isRecord(node.from) || node.from.kind !== "place") return node;
  return { ...node, from: { ...node.from, kind: "lore", key: newKeys.get(node.from.key) ?? node.from.key } };
}

/** Sounds could once be synthesised from a preset, and lay in the data folder of the product's former name. */
function soundAsNow(sound: Fields): Fields {
  const now = { ...sound };
  if (now.source === "zzfx") now.source = "none";
  if (typeof now.file === "string") now.file = now.file.replace(/^\.tessaly\//, ".plumora/");
  return now;
}

function keysOf(list: unknown[]): string[] {
  return list.flatMap((entry) => (isRecord(entry) && typeof entry.key === "string" ? [entry.key] : []));
}

function eachRecord(list: unknown[], change: (record: Fields) => Fields): unknown[] {
  return list.map((entry) => (isRecord(entry) ? change(entry) : entry));
}
