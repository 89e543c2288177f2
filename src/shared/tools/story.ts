/** The game's world on the Story tab: its characters, and everything else in it. Sounds are read and removed here too. */
import { z } from "zod";
import { CONTENT_KINDS } from "../design/design.ts";
import { Hex } from "../design/records/primitives.ts";
import { Character, ElementRef, LoreEntry, LoreKind } from "../design/records/story.ts";
import { STORY_MODULES } from "../design/story-modules.ts";
import { activityChoice, activityQuote, activityText } from "./activity.ts";
import { defineTool } from "./tool.ts";

/**
 * Shared by characters and world entries. There is no lower limit, so an empty string passes; each
 * tool adds optional() itself, because a name is needed only when something new is created.
 */
const Name = z.string().max(80);
/**
 * Only the length is checked here: a reference to an object that doesn't exist passes the schema.
 * A character takes one of these, a world entry up to 16.
 */
const NodeRef = z.string().max(80).describe("An object's name or id");

/** A panel is found by its title, and what is given of it is laid over the one that is there. */
const PanelWrite = z.object({
  title: z.string().min(1).max(60).describe("The panel with this title is changed, or added when there is none"),
  kind: z
    .enum(["text", "fields", "links", "bars"])
    .optional()
    .describe(
      "A new panel's kind; left out, its content tells. text: paragraphs; fields: labelled details; links: to characters and world entries; bars: traits, each a slider between two words",
    ),
  body: z.string().max(8000).optional().describe("text: its markdown, replacing the old"),
  rows: z
    .array(z.object({ label: z.string().min(1).max(40), value: z.string().max(400) }))
    .max(40)
    .optional()
    .describe("fields: rows set by label; other rows stay"),
  links: z
    .array(
      z.object({
        to: ElementRef,
        label: z.string().max(40).optional().describe('How the two are linked: "Mother", "Rival", "Founder"'),
      }),
    )
    .max(60)
    .optional()
    .describe("links: the whole list"),
  bars: z
    .array(
      z.object({
        low: z.string().min(1).max(30),
        high: z.string().min(1).max(30),
        value: z.number().min(0).max(100).describe("0 is all low, 100 all high"),
      }),
    )
    .max(20)
    .optional()
    .describe("bars: set by their two words; other bars stay"),
});

/**
 * A plain object of schemas rather than a z.object, so that it can be spread into the inputs of
 * write_character and write_lore. Both fields therefore sit at the top level of a call, beside key
 * and name. A title to remove may have 60 characters, the same limit as in PanelWrite, so any
 * title written through it can also be removed.
 */
const PANELS = {
  panels: z.array(PanelWrite).max(24).optional().describe("Panels to write, by title"),
  removePanels: z.array(z.string().max(60)).max(24).optional().describe("Titles of panels to remove"),
};

/**
 * Goes into write_lore's description, so a module added to STORY_MODULES is offered to the AI
 * without a change here. Characters are dropped because write_character handles them. Each module
 * shows its first four types: one of kind "place" with the types a, b, c, d and e becomes "place
 * (a, b, c, d…)".
 */
const MODULE_LIST = STORY_MODULES.filter(({ kind }) => kind !== "character")
  .map(({ kind, types }) => `${kind} (${types.slice(0, 4).join(", ")}…)`)
  .join(", ");

/**
 * The two write tools both create and change, with key deciding which, so key is their only
 * required field. What a new entry needs besides, such as a name, stands in the descriptions and
 * isn't enforced by the schema: a call with just a key and a bio passes it. remove_content and
 * read_content work across all of CONTENT_KINDS, which is why their key may have 80 characters
 * where a character's or world entry's has 48: sound keys can be that long.
 */
export const CONTENT_TOOLS = [
  defineTool({
    name: "write_character",
    title: "Write a character",
    description: [
      "Creates a character of the story, or changes the one with this key; fields left out keep their values.",
      "object is the Library object that plays the character in the game.",
      "On the Story tab a character is a page of panels. A new one starts with Details (Role, Age, Species, Occupation, Goal), Personality (bars), Relationships (links) and Backstory; panels writes them by title.",
      "Story and game are one world: every character object has a character here, tied by object (the player character is played by the player), and every character is in the game unless storyOnly (a narrator, someone only spoken of).",
      "many marks a type of person that the game has many of (customers, guards).",
    ].join(" "),
    input: z.object({
      key: z.string().max(48).describe("snake_case"),
      name: Name.optional().describe("Display name; a new character needs one"),
      object: NodeRef.optional(),
      role: Character.shape.role.unwrap().optional(),
      color: Hex.optional().describe("The name's colour, #rrggbb"),
      bio: z
        .string()
        .max(4000)
        .optional()
        .describe("Who they are and how they talk, so that lines written for them stay consistent"),
      looks: z
        .string()
        .max(2000)
        .optional()
        .describe("Build, face, clothes, colours, what they carry: their concept art is drawn from it"),
      parent: z
        .string()
        .max(48)
        .optional()
        .describe('Where they live or belong: a world entry\'s key (write_lore); "" removes it'),
      many: z.boolean().optional().describe("A type of person (customers, guards), not one"),
      storyOnly: z.boolean().optional().describe("Never in the game: a narrator, someone only talked about"),
      ...PANELS,
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "file",
      // A change often leaves the name out, so the key takes its place: a call with key "mira" and
      // only a bio is labelled by mira. The fallback is || on the finished quotes, because an
      // empty quote has to give way too, which ?? wouldn't do.
      label: ({ name, key }) => `Story · wrote${activityQuote(name) || activityQuote(key)}`,
      // Uses the key even when a name was sent: the key is what picks the character, while the
      // name can be missing or be the very thing that changes.
      detail: ({ key }) => activityText(key),
    },
  }),
  defineTool({
    name: "write_lore",
    title: "Write a world entry",
    description: [
      "Builds the world on the Story tab: writes one element of it, anything but characters (write_character), or changes the one with this key; fields left out keep their values.",
      `kind is its module: ${MODULE_LIST}.`,
      "type is the user's own word for it: a kingdom, a tavern, a thieves' guild, a dragon, a relic.",
      'parent nests it in the entry it\'s part of: a shop in its city, a city in its kingdom, a guild in its city, a map in what it maps; "" takes it out.',
      "description is its overview; looks is what its concept art is drawn from, after the moodboard, so be concrete.",
      "Each element is a page of panels. A new one starts with its module's (a religion's Details, Deities, Beliefs, Rituals and holidays, Holy places): write what you know into them, by title, not all into description.",
      "when puts an event on the timeline.",
      "The user sends a creature's or character's art to the Library as its object, a location's as the pieces it's built from, an item's as its object; the rest stays world knowledge.",
      "Story and game are one world: creature, vehicle and item objects have entries too, tied by objects (several views of one thing share an entry), and every entry is in the game unless storyOnly.",
    ].join(" "),
    input: z.object({
      key: z.string().max(48).describe("snake_case"),
      name: Name.optional().describe("Display name; a new entry needs one"),
      kind: LoreKind.optional().describe("Its module; a new entry needs one"),
      type: LoreEntry.shape.type.unwrap().optional().describe("The user's word for what it is"),
      parent: z.string().max(48).optional().describe('The key of the entry it\'s part of; "" removes it'),
      description: z.string().max(4000).optional().describe("Its overview"),
      looks: z.string().max(2000).optional().describe("What its concept art is drawn from"),
      when: z
        .object({
          label: z.string().max(60).optional().describe('As the world says it: "Year 312", "The Long Winter"'),
          order: z.number().optional().describe("Sorts the timeline: earlier is lower"),
        })
        .optional()
        .describe("An event's place on the timeline"),
      objects: z
        .array(NodeRef)
        .max(16)
        .optional()
        .describe("The Library objects that are this creature, vehicle or item, or a location's pieces"),
      storyOnly: z.boolean().optional().describe("Only in the story, never in the game"),
      ...PANELS,
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "file",
      // When both are sent the name wins, since it is what the user sees on the Story tab; the key
      // serves for changes that don't touch the name.
      label: ({ name, key }) => `Story · wrote${activityQuote(name) || activityQuote(key)}`,
      // The key identifies the entry across later calls, also after it has been renamed.
      detail: ({ key }) => activityText(key),
    },
  }),
  defineTool({
    name: "remove_content",
    title: "Remove content",
    description:
      "Removes a character, a world entry (lore) or a sound, by its key. Whatever still refers to it is reported as a problem afterwards.",
    input: z.object({ kind: z.enum(CONTENT_KINDS), key: z.string().max(80) }),
    surfaces: ["mcp"],
    effect: "destructive",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "file",
      // kind may be something outside CONTENT_KINDS here, so "content" stands in when
      // activityChoice finds no match. That word is always present and has its blank in the
      // template, whereas the key's quote may be empty and has to bring its own. Sounds are
      // removed through this tool too and get the same "Story" prefix.
      label: ({ kind, key }) =>
        `Story · removed ${activityChoice(kind, CONTENT_KINDS) ?? "content"}${activityQuote(key)}`,
      // Removal goes by key alone, so there is no name in the input that could be shown instead.
      detail: ({ key }) => activityText(key),
    },
  }),
  defineTool({
    name: "read_content",
    title: "Read content",
    description:
      "Reads the story's characters, its world entries (lore) or the sounds: without a key all of one kind, with a key one as JSON.",
    input: z.object({ kind: z.enum(CONTENT_KINDS), key: z.string().max(80).optional() }),
    surfaces: ["mcp"],
    effect: "read",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "eye",
      // key is optional here: without it the call reads everything of one kind, and the label ends
      // after the kind.
      label: ({ kind, key }) => `Read ${activityChoice(kind, CONTENT_KINDS) ?? "content"}${activityQuote(key)}`,
      // The key is tried first because it is the more exact of the two; the kind follows when the
      // whole kind was read. If neither can be used the result is undefined, which detail may
      // return.
      detail: ({ kind, key }) => activityText(key) ?? activityChoice(kind, CONTENT_KINDS),
    },
  }),
];
