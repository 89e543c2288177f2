import type { z } from "zod";
import { type Fields, isRecord, recordOf } from "../record.ts";
import { Design, SCHEMA_REV } from "./design.ts";
import { LISTS, revalidate, settleDesign } from "./frozen.ts";
import { slugKey } from "./keys.ts";
import type { LoreKind } from "./records/story.ts";
import { linkConcepts } from "./shared-pictures.ts";

/** Where in the design, as field names and list positions joined by "."; empty when it is about the whole file. */
export type LoadIssue = { path: string; message: string };

export type LoadedDesign = {
  design: Design;
  /** A newer studio made it: saving it here would lose what that studio added. */
  readOnly: boolean;
};

export class DesignLoadError extends Error {
  override readonly name = "DesignLoadError";
  readonly path: string;
  readonly issues: readonly LoadIssue[];

  constructor(path: string, issues: readonly LoadIssue[]) {
    const list = issues.map((issue) => (issue.path ? `${issue.path}: ${issue.message}` : issue.message));
    super(`${path} can't be read: ${list.join("; ")}`);
    this.path = path;
    this.issues = issues;
  }
}

/** The design of a new game. */
export function emptyDesign(): Design {
  return settleDesign(Design.parse({ version: 3 }));
}

/** The design in a design file's text; `path` is the file's, for messages. Throws a DesignLoadError. */
export function loadDesignText(text: string, options: { path: string }): LoadedDesign {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (error) {
    throw new DesignLoadError(options.path, [{ path: "", message: `not valid JSON (${(error as Error).message})` }]);
  }
  return loadDesignValue(value, options);
}

/** As loadDesignText, for a value already parsed. */
export function loadDesignValue(value: unknown, { path }: { path: string }): LoadedDesign {
  const version = numberIn(value, "version");
  if (version > 3) {
    const message = `version ${version} was made by a newer Plumora Engine`;
    throw new DesignLoadError(path, [{ path: "version", message }]);
  }
  if (version < 3) {
    const message = `made by an earlier version of Plumora Engine (version ${version}), which this one doesn't open`;
    throw new DesignLoadError(path, [{ path: "version", message }]);
  }

  const revision = numberIn(value, "schemaRev");
  const readOnly = revision > SCHEMA_REV;
  const result = Design.safeParse(migrateDesignInput(value));
  if (!result.success) {
    const issues = result.error.issues.map(loadIssue);
    const message = `made by a newer Plumora Engine (schemaRev ${revision}); update the app`;
    throw new DesignLoadError(path, readOnly ? [{ path: "schemaRev", message }, ...issues] : issues);
  }
  const lists = Object.fromEntries(LISTS.map((list) => [list, withOwnIds<{ id: string }>(result.data[list])]));
  const design = settleDesign({ ...result.data, ...lists });
  if (readOnly) return { design, readOnly };
  const linked = revalidate(linkConcepts(design), design);
  return { design: linked.ok ? linked.design : design, readOnly };
}

/** A file edited by hand can hold one id twice. An edit of the one entity would change or remove the other too. */
function withOwnIds<T extends { id: string }>(list: T[]): T[] {
  const taken = new Set(list.map(({ id }) => id));
  if (taken.size === list.length) return list;
  const seen = new Set<string>();
  return list.map((entity) => {
    let { id } = entity;
    for (let n = 2; seen.has(id) || (id !== entity.id && taken.has(id)); n++) id = `${entity.id}_${n}`;
    seen.add(id);
    return { ...entity, id };
  });
}

/** A number counts at its value, anything else as 0. */
function numberIn(value: unknown, field: "version" | "schemaRev"): number {
  const found = recordOf(value)[field];
  return typeof found === "number" ? found : 0;
}

function loadIssue({ path, message }: z.core.$ZodIssue): LoadIssue {
  return { path: path.join("."), message };
}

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
function migrateDesignInput(input: unknown): unknown {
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
