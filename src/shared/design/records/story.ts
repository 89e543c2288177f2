/*
 * Describes the story side of a design: characters and world entries, the panels on their pages
 * and the pins on a map. Both records share one Panel union, and a panel or pin points at another
 * record through an ElementRef rather than holding it. The parent field gives a place in the world
 * by key alone. The schemas check shape and limits and fill defaults; whether a referenced key
 * exists is not checked here.
 */
import { z } from "zod";
import { ImageRef } from "./image.ts";
import { Hex, Key, Origin } from "./primitives.ts";

/**
 * The kind travels with the key because a key alone doesn't say whether to look among characters
 * or world entries.
 */
export const ElementRef = z
  .object({
    kind: z.enum(["character", "lore"]).describe("A character or a world entry"),
    key: Key.describe("Its key"),
  })
  .describe("A character or world entry");
export type ElementRef = z.infer<typeof ElementRef>;

/**
 * A plain object of schemas, not a schema itself, so it can be spread into each panel type. The id
 * is required; a missing heading becomes empty.
 */
const panelFields = {
  id: z.string().describe("Id"),
  title: z.string().max(60).default("").describe("Its heading"),
};

export const TextPanel = z
  .object({
    ...panelFields,
    kind: z.literal("text").describe("Text"),
    body: z.string().max(8000).default("").describe("Markdown"),
  })
  .describe("A text panel");
export type TextPanel = z.infer<typeof TextPanel>;

const FieldsRow = z
  .object({
    label: z.string().max(40).describe("Label"),
    value: z.string().max(400).default("").describe("Value"),
  })
  .describe("A field");

export const FieldsPanel = z
  .object({
    ...panelFields,
    kind: z.literal("fields").describe("Details: labelled fields"),
    rows: z.array(FieldsRow).max(40).default([]).describe("Its fields"),
  })
  .describe("A details panel");
export type FieldsPanel = z.infer<typeof FieldsPanel>;

/**
 * A link runs one way: its label says what the target is to the page's owner, and nothing here
 * adds a link back.
 */
const PanelLink = z
  .object({
    to: ElementRef.describe("What it links to"),
    label: z.string().max(40).default("").describe('What it is to this one: "Rival", "Founder", "Holy city"'),
  })
  .describe("A link");

export const LinksPanel = z
  .object({
    ...panelFields,
    kind: z.literal("links").describe("Links to other elements"),
    links: z.array(PanelLink).max(60).default([]).describe("Its links"),
  })
  .describe("A links panel");
export type LinksPanel = z.infer<typeof LinksPanel>;

/**
 * A value of 50 is midway; with low "shy" and high "bold", 80 leans toward bold.
 */
const TraitBar = z
  .object({
    low: z.string().max(30).describe("The word at 0"),
    high: z.string().max(30).describe("The word at 100"),
    value: z.number().min(0).max(100).default(50).describe("Where it sits, 0 to 100"),
  })
  .describe("A trait");

export const BarsPanel = z
  .object({
    ...panelFields,
    kind: z.literal("bars").describe("Traits: each a slider between two words"),
    bars: z.array(TraitBar).max(20).default([]).describe("Its traits"),
  })
  .describe("A traits panel");
export type BarsPanel = z.infer<typeof BarsPanel>;

/**
 * The kind picks the one schema to check against, so an unknown kind fails outright. Keys foreign
 * to that schema are dropped: a "text" panel given rows parses without them. A new panel type
 * needs its own kind literal and a place in this list.
 */
export const Panel = z
  .discriminatedUnion("kind", [TextPanel, FieldsPanel, LinksPanel, BarsPanel])
  .describe("A panel on a Story page");
export type Panel = z.infer<typeof Panel>;

/**
 * parent is a bare Key, unlike a link's ElementRef, since it can only mean a world entry. Lists
 * over their limit fail the parse instead of being cut: when concepts already holds 8, the oldest
 * must leave the end before a newer one goes in front.
 */
export const Character = z
  .object({
    id: z.string().describe("Id"),
    key: Key.describe("Key"),
    name: z.string().min(1).max(60).describe("Name"),
    object: z.string().optional().describe("Board node id: its placements become this NPC"),
    many: z
      .boolean()
      .optional()
      .describe("A type of person the game has many of (customers, guards), not one named character"),
    storyOnly: z
      .boolean()
      .optional()
      .describe("Only in the story: no object in the game (a narrator, someone only talked about)"),
    color: Hex.optional().describe("Name colour"),
    role: z.enum(["npc", "merchant", "companion", "boss", "narrator", "player"]).default("npc").describe("Role"),
    bio: z.string().max(4000).default("").describe("Who they are"),
    parent: Key.optional().describe("Where they live or belong in the world: a world entry's key (a city, a guild)"),
    looks: z
      .string()
      .max(2000)
      .default("")
      .describe("What they look like: build, face, clothes, colours, what they carry"),
    panels: z
      .array(Panel)
      .max(24)
      .default([])
      .describe("Their Story page's panels after the overview and appearance, in order"),
    concept: ImageRef.optional().describe(
      "Their concept art (the Story tab): a model sheet drawn after the moodboard, which their sprite follows",
    ),
    concepts: z.array(ImageRef).max(8).default([]).describe("Their earlier concept art, newest first"),
    origin: Origin,
  })
  .describe("A character");
/**
 * The type after parsing: defaulted fields such as bio and panels are present, while optional ones
 * such as color may be undefined.
 */
export type Character = z.infer<typeof Character>;

export const LoreKind = z
  .enum([
    "creature",
    "location",
    "item",
    "faction",
    "culture",
    "religion",
    "philosophy",
    "magic",
    "map",
    "event",
    "lore",
  ])
  .describe("Its module: creature, location, item, faction, culture, religion, philosophy, magic, map, event or lore");
export type LoreKind = z.infer<typeof LoreKind>;

/**
 * Positions are fractions of the picture, so a pin keeps its spot at any size: x 0.5 and y 0.25 on
 * 1000 by 800 pixels is the point 500, 200.
 */
export const MapPin = z
  .object({
    id: z.string().describe("Id"),
    x: z.number().min(0).max(1).describe("Across the picture, 0 to 1"),
    y: z.number().min(0).max(1).describe("Down the picture, 0 to 1"),
    to: ElementRef.describe("What it marks"),
    label: z.string().max(40).default("").describe("Its label, when it isn't the element's name"),
  })
  .describe("A pin on a map");
export type MapPin = z.infer<typeof MapPin>;

/**
 * kind is one of the fixed modules, type free wording beside it. An undated entry has no when, yet
 * an empty object there is filled to a blank label and order 0. The label is never read for the
 * order: order 312 falls after 40 whatever the labels say. Pins are accepted on any kind, not just
 * "map".
 */
export const LoreEntry = z
  .object({
    id: z.string().describe("Id"),
    key: Key.describe("Key"),
    name: z.string().min(1).max(60).describe("Name"),
    kind: LoreKind.default("lore").describe("Its module"),
    type: z
      .string()
      .max(40)
      .default("")
      .describe(
        `The user's word for what it is ("Kingdom", "Tavern", "Pantheon", "Thieves' guild"); empty: its module's`,
      ),
    parent: Key.optional().describe(
      "The world entry it's part of: a tavern in its city, a city in its kingdom, a guild in its city",
    ),
    description: z
      .string()
      .max(4000)
      .default("")
      .describe("Its overview: what it is, who's there, what happened, how it fits the world"),
    looks: z.string().max(2000).default("").describe("Its appearance: what its concept art is drawn from"),
    panels: z.array(Panel).max(24).default([]).describe("Its panels after the overview and appearance, in order"),
    pins: z.array(MapPin).max(200).default([]).describe("A map's pins"),
    when: z
      .object({
        label: z
          .string()
          .max(60)
          .default("")
          .describe('When it happened, as the world says it: "Year 312 of the Second Age"'),
        order: z.number().default(0).describe("Where it falls on the timeline: earlier is smaller (a year works)"),
      })
      .optional()
      .describe("An event's date"),
    concept: ImageRef.optional().describe(
      "Its concept art (the Story tab), drawn after the moodboard; a map's picture",
    ),
    concepts: z.array(ImageRef).max(8).default([]).describe("Its earlier concept art, newest first"),
    storyOnly: z
      .boolean()
      .optional()
      .describe("Only in the story: no object in the game (a creature or thing only talked about)"),
    origin: Origin,
  })
  .describe("An element of the game's world");
export type LoreEntry = z.infer<typeof LoreEntry>;
