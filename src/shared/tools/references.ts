/** What the AI partner studies before it designs: the user's library of game art, the game wiki, the game references. */
import { z } from "zod";
import { REFERENCE_PARTS } from "../references/references.ts";
import { activityQuote, activityText } from "./activity.ts";
import { defineTool } from "./tool.ts";

/**
 * as const keeps the entries as literal types, so z.enum both types the category field and refuses
 * other spellings: enemies passes, enemy doesn't, and atlas pages needs its space. The field has
 * no describe text, so these words are all that its schema tells an AI about the choice.
 */
const LIBRARY_CATEGORIES = [
  "player",
  "characters",
  "enemies",
  "bosses",
  "portraits",
  "items",
  "props",
  "scenery",
  "tiles",
  "backgrounds",
  "rooms",
  "effects",
  "ui",
  "cards",
  "atlas pages",
  "cosmetics",
  "3d materials",
  "other",
] as const;

/**
 * get_reference and apply_reference share this schema, so one edit changes the text of both. It
 * checks only that the string isn't empty; whether such a reference exists has to be found out
 * when the tool runs.
 */
const REFERENCE = z.string().min(1).describe("The reference's id or name, such as action-roguelite-1");

/**
 * The tools form three chains in which a later step takes what an earlier one returned: ids from
 * search_library go to use_library_images, a page path from search_wiki to read_wiki, and a name
 * from list_references to get_reference or apply_reference. Only use_library_images and
 * apply_reference write. Long descriptions are arrays joined with one space, so each element has
 * to end its own sentence, and the first one has to say what the tool does, because summaryOf
 * stops there. The enum and the cap of parts both follow REFERENCE_PARTS.
 */
export const REFERENCE_TOOLS = [
  defineTool({
    name: "search_library",
    title: "Search the game art library",
    description: [
      "Searches the user's game art library, if they keep one: art from games they own (sprites, animations, tiles, backgrounds, effects, UI), by game and category.",
      'Look things up whenever words fall short, as an artist pulls references: "jump poses", "pause menu", "forest background", "boss attack".',
      "Returns up to 24 matches with their ids on one numbered sheet: animations as four of their frames, sprites with normal maps lit through them, rooms as collision maps (rock, air, ladders, platforms, doors, ways into the next rooms).",
      "Without a query it tells what the library holds.",
      "Free.",
      "It is private reference, for study only: make the game's own art, turn picks into style references with use_library_images, and never put library art into a game.",
    ].join(" "),
    input: z.object({
      query: z
        .string()
        .max(200)
        .optional()
        .describe("What to find, in plain words; a game or category named in it narrows the search"),
      game: z.string().optional().describe("Only this game, by its id in the library"),
      category: z.enum(LIBRARY_CATEGORIES).optional(),
      limit: z.int().min(1).max(24).optional().describe("How many matches (default 12)"),
    }),
    surfaces: ["mcp"],
    effect: "read",
    impl: "desktop",
    activity: {
      tab: "blueprints",
      icon: "eye",
      // query is optional: without it the tool tells what the library holds. The label then
      // depends on activityQuote giving an empty string for a missing value, which leaves "Looked
      // up in the library". The game and category filters don't show.
      label: ({ query }) => `Looked up${activityQuote(query)} in the library`,
      // With no query this passes undefined on, so activityText has to accept a missing value.
      detail: ({ query }) => activityText(query),
    },
  }),
  defineTool({
    name: "search_wiki",
    title: "Search the game wiki",
    description: [
      'Searches Plumora\'s game wiki: how shipped games are built and play, each filed under its genre and a number ("Action roguelite 1") and never named.',
      "It has exact movement, jump and gravity numbers, melee timing and combos, damage formulas, enemy behaviour (sight, navigation, attacks), level generation and room templates, bosses, progression, story, and each game's full lists of weapons, enemies, items and rooms.",
      'Search it before you design or code a system, and whenever the user wants a game of one of its genres: "roll invulnerability", "wall jump", "room templates", "boss phases".',
      "Returns the best sections with their page, a snippet and their length; read_wiki gives one whole.",
      "Free.",
      "If the reply says there is no wiki, go on without it.",
      "Name a game as the wiki does, by genre and number.",
      "Turn what you find into this game's own numbers and rules; never copy the names, texts or art of the games studied.",
    ].join(" "),
    input: z.object({
      query: z.string().min(2).max(200).describe("What to find, in plain words"),
      limit: z.int().min(1).max(20).optional().describe("How many sections (default 8)"),
    }),
    surfaces: ["mcp"],
    effect: "read",
    impl: "desktop",
    activity: {
      tab: "blueprints",
      icon: "eye",
      // Here the query is required and has at least 2 characters, so a single letter is refused by
      // the schema. The closing words tell this lookup from one in the art library.
      label: ({ query }) => `Looked up${activityQuote(query)} in the game wiki`,
      detail: ({ query }) => activityText(query),
    },
  }),
  defineTool({
    name: "read_wiki",
    title: "Read the game wiki",
    description:
      'Gives a page of the game wiki, or one section of it with the sections below. search_wiki finds them. Name the page by its path as search_wiki gave it ("genres/action-roguelite/1/combat.md") and the section by its heading ("Roll"). Without a section you get the whole page, a long one in parts. Free.',
    input: z.object({
      page: z.string().min(1).max(300).describe("The page's path, such as genres/action-roguelite/1/combat.md"),
      section: z.string().max(300).optional().describe("A heading on that page; left out: the whole page"),
    }),
    surfaces: ["mcp"],
    effect: "read",
    impl: "desktop",
    activity: {
      tab: "blueprints",
      icon: "eye",
      // The section wins, and the page stands in when there is none: section "Roll" is quoted by
      // its heading, while a call with only a page quotes the path. This needs activityQuote to
      // return an empty string for a missing section. The operator has to be || because an empty
      // string isn't nullish: ?? would keep it, and the page would never be named.
      label: ({ page, section }) => `Read${activityQuote(section) || activityQuote(page)} in the game wiki`,
      // The page goes here even when the label shows a section, because a heading such as "Roll"
      // doesn't tell which page it stands on.
      detail: ({ page }) => activityText(page),
    },
  }),
  defineTool({
    name: "use_library_images",
    title: "Use library art as style references",
    description:
      "Makes pictures of the game art library style references of the game, or of one object alone (objectId): art drawn from then on follows them. An animation becomes one picture of its frames in a row, so that its poses show. At most 8 pictures. Free; only the image model sees them, and they never ship with the game.",
    input: z.object({
      ids: z.array(z.string()).min(1).max(8).describe("Ids from search_library"),
      objectId: z.string().optional().describe("The object whose own references they become, instead of the game's"),
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "desktop",
    activity: { tab: "blueprints", icon: "palette", label: () => "Style · added references from the library" },
  }),
  defineTool({
    name: "list_references",
    title: "List game references",
    description:
      "Lists the game references that Plumora holds, each named by genre and number as in the game wiki (Action roguelite 1). For each: its genre, the wiki pages it was drawn from, and how many of its features the engine can't do yet. Free.",
    input: z.object({}),
    surfaces: ["mcp"],
    effect: "read",
    impl: "agent",
    activity: { tab: "blueprints", icon: "eye", label: () => "Looked at the game references" },
  }),
  defineTool({
    name: "get_reference",
    title: "Get a game reference",
    description: [
      "Gives one game reference's direction, for a user who wants a game like it: the feel that makes it what it is, its look (art direction, palette, light, depth, pixel scale), camera, movement numbers, combat, HUD, UI, screens, game loop, systems, level structure, and its gaps: what it does that this game's code must build.",
      "All numbers are exact, or worked out from exact ones.",
      'Lengths are in player heights ("ph"); apply_reference turns them into this game\'s cells.',
      "It names the wiki pages behind it, which read_wiki gives.",
      "Free.",
    ].join(" "),
    input: z.object({
      ref: REFERENCE,
      parts: z
        .array(z.enum(REFERENCE_PARTS))
        .max(REFERENCE_PARTS.length)
        .optional()
        .describe("Only these parts (the summary always comes); left out: all"),
    }),
    surfaces: ["mcp"],
    effect: "read",
    impl: "desktop",
    activity: {
      tab: "blueprints",
      icon: "eye",
      // parts doesn't show, so studying one part reads like studying the whole reference.
      label: ({ ref }) => `Studied${activityQuote(ref)}`,
      detail: ({ ref }) => activityText(ref),
    },
  }),
  defineTool({
    name: "apply_reference",
    title: "Apply a game reference",
    description: [
      "Gives the open game a reference's look and feel in one step: sprite style, camera, art direction (added after the game's own) and palette, scale (tile size, the player's height, rows on screen) and movement (run, jump, and abilities such as a double jump, a roll or a ledge grab), all in this game's cells.",
      "Returns what was set, and the features that the game's code must still build (systems, HUD, camera, game feel); get_reference and read_wiki tell how the reference does them.",
      "Use it early, right after the concept; the values are defaults that the user tunes later.",
      'When the user wants "its movement, my art", pass only: movement.',
      "Free, and can be undone.",
    ].join(" "),
    input: z.object({
      ref: REFERENCE,
      only: z
        .enum(["movement"])
        .optional()
        .describe(
          "Only its movement (run, jump, time to the top of a jump, abilities, the controller's feel), in this game's cells; player height, tile, style, scale and camera stay the game's",
        ),
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "palette",
      // The label doesn't depend on only: a call for movement alone is announced in the same words
      // as one that also sets style, camera, palette and scale.
      label: ({ ref }) => `Made it like${activityQuote(ref)}`,
      detail: ({ ref }) => activityText(ref),
    },
  }),
];
