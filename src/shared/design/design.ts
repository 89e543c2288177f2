import { z } from "zod";
import { BoardNode } from "./records/node.ts";
import { Key } from "./records/primitives.ts";
import { Sound } from "./records/sound.ts";
import { Character, LoreEntry } from "./records/story.ts";
import { Style } from "./records/style.ts";

export const ConceptSection = z
  .object({
    id: z.string().describe("Id"),
    title: z.string().min(1).max(80).describe("Heading"),
    body: z.string().default("").describe("Markdown"),
  })
  .describe("One section of the concept document");
export type ConceptSection = z.infer<typeof ConceptSection>;

export const MechanicNumber = z
  .object({
    key: Key.describe("Key, exported to res://data/tuning.json"),
    value: z.union([z.number(), z.string(), z.boolean()]).describe("Value"),
    unit: z.string().max(20).default("").describe("Unit"),
    note: z.string().max(200).default("").describe("Note"),
  })
  .describe("A tuning number");
export type MechanicNumber = z.infer<typeof MechanicNumber>;

export const Mechanic = z
  .object({
    id: z.string().describe("Id"),
    name: z.string().min(1).max(80).describe("Name"),
    description: z.string().default("").describe("Markdown: controls, rules, numbers"),
    numbers: z.array(MechanicNumber).max(64).default([]).describe("Tuning numbers, exported as res://data/tuning.json"),
    // Stays behind when the object is removed, so readers must expect to find no object.
    object: z.string().optional().describe("Board node id: the object these numbers belong to"),
    key: Key.optional().describe("Its tuning key, where its name gives none that is free; stays until it's renamed"),
  })
  .describe("A mechanic");
export type Mechanic = z.infer<typeof Mechanic>;

/**
 * The revision that this studio writes. Revisions only add fields: a design of a higher one can be read,
 * but never written back, since what it added would be lost.
 */
export const SCHEMA_REV = 4;

/** The lists in which every entry has a `key` of its own. */
export const KEYED = ["board", "characters", "lore", "sounds"] as const;

type KeyedLists = { [List in (typeof KEYED)[number]]: readonly { key: string }[] };

type KeyIssue = { path: [list: (typeof KEYED)[number], index: number, field: "key"]; message: string };

/** Every entry whose key an earlier entry of the same list has. */
function uniqueKeys(design: KeyedLists): KeyIssue[] {
  const found: KeyIssue[] = [];
  for (const list of KEYED) {
    const seen = new Set<string>();
    for (const [index, { key }] of design[list].entries()) {
      if (seen.has(key)) found.push({ path: [list, index, "key"], message: `key "${key}" is used twice` });
      seen.add(key);
    }
  }
  return found;
}

export const Design = z
  .object({
    version: z.literal(3).describe("Schema version"),
    schemaRev: z.int().min(1).default(SCHEMA_REV).describe("Additive schema revision"),
    title: z.string().default("Untitled game").describe("Title"),
    concept: z.array(ConceptSection).default([]).describe("The concept document"),
    style: Style.prefault({}).describe("The game's look: preset, camera, palette, references and the scale contract"),
    board: z.array(BoardNode).default([]).describe("Objects"),
    mechanics: z.array(Mechanic).default([]).describe("Mechanics"),
    characters: z.array(Character).default([]).describe("Characters"),
    lore: z
      .array(LoreEntry)
      .default([])
      .describe("The world's entries (the Story tab): creatures, places, things and lore, anything but its characters"),
    sounds: z.array(Sound).default([]).describe("Sounds"),
  })
  .check((context) => {
    for (const issue of uniqueKeys(context.value))
      context.issues.push({ code: "custom", input: context.value, ...issue });
  })
  .describe("A game design");
export type Design = z.infer<typeof Design>;

/** The kinds of Story and sound content that are read and removed by key. */
export const CONTENT_KINDS = ["character", "sound", "lore"] as const;
export type ContentKind = (typeof CONTENT_KINDS)[number];

export const CONTENT_COLLECTION = {
  character: "characters",
  sound: "sounds",
  lore: "lore",
} as const satisfies Record<ContentKind, keyof Design>;
