/** Reading the open game, and the history of its changes. */
import { z } from "zod";
import { activityQuote, activityText } from "./activity.ts";
import { defineTool } from "./tool.ts";

/**
 * Each tool here reads only. impl is agent for get_design, get_entity and find, and desktop for
 * the object's art, the selection and the style pictures. served.test.ts holds each description to
 * under 2000 characters and wants its first sentence to stand alone: a capital first, over 20
 * characters, and a full stop that isn't an abbreviation's, since summaryOf cuts at the first one
 * followed by a space. A tool that a text names must itself be served, or the test fails.
 */
export const READ_TOOLS = [
  defineTool({
    name: "get_design",
    title: "Get the design",
    description:
      "Gives the open game's design: its concept, style and mechanics, its story and sounds, and every object with its id and whether it has art. Pick sections to read only those: overview, style, objects, mechanics, story, audio.",
    input: z.object({
      sections: z.array(z.string()).max(12).optional().describe("Left out: all"),
      detail: z
        .enum(["full", "summary", "index"])
        .optional()
        .describe("How much of each section (default full); style and objects always come whole: use find"),
    }),
    surfaces: ["mcp"],
    effect: "read",
    impl: "agent",
    activity: { tab: "blueprints", icon: "eye", label: () => "Read the design" },
  }),
  defineTool({
    name: "get_entity",
    title: "Get one thing",
    description:
      "Gives one thing of the design in full, by its key, id or name: an object, a mechanic, a concept section, a character, a world entry (lore) or a sound. An object comes with its blueprint first: its role, each stage with its state, what needs attention with the price and the tool of each fix, and its earlier concepts.",
    input: z.object({
      ref: z.string().min(1).describe("Its key, id or name"),
      include: z
        .array(z.enum(["art"]))
        .max(1)
        .optional()
        .describe("art: with the details of an object's images"),
    }),
    surfaces: ["mcp"],
    effect: "read",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "eye",
      // No space stands before the placeholder, so activityQuote has to bring its own, or the
      // words run together. The quote is what the caller typed, whether key, id or name; nothing
      // looks it up first.
      label: ({ ref }) => `Looked at${activityQuote(ref)}`,
      // The include choice isn't carried along, so a look with the art details leaves the same
      // entry as one without.
      detail: ({ ref }) => activityText(ref),
    },
  }),
  defineTool({
    name: "find",
    title: "Find in the design",
    description:
      "Searches the names, keys and descriptions of everything in the design. Returns up to 20 matches, a line each: key · what it is · its first line.",
    input: z.object({
      query: z.string().min(1).max(80),
      kinds: z
        .array(z.string())
        .max(16)
        .optional()
        .describe("Only these kinds: object, mechanic, section, character, lore, sound"),
    }),
    surfaces: ["mcp"],
    effect: "read",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "eye",
      // A search narrowed by kinds reads the same as one over everything, because only the query
      // reaches the label.
      label: ({ query }) => `Searched for${activityQuote(query)}`,
      detail: ({ query }) => activityText(query),
    },
  }),
  defineTool({
    name: "view_object",
    title: "View an object",
    description:
      "Shows an object's art: its sprite (a top-down character's side and back views too) and its first animation, or the poses of its rig when it has one. With it comes the object's blueprint: its role, each stage with its state, what needs attention with the price and the tool of each fix, and what uses the object.",
    input: z.object({ id: z.string() }),
    surfaces: ["mcp"],
    effect: "read",
    impl: "desktop",
    activity: { tab: "blueprints", icon: "eye", label: () => "Objects · looked at the art" },
  }),
  defineTool({
    name: "get_selection",
    title: "What the user has selected",
    description:
      'Tells what the user has open and selected in the studio\'s window right now: the tab, the open level, and the selected things, such as an object and the part of its blueprint they picked ("Knight · Concept"). The words "this" and "here" in their messages mean these. Free.',
    input: z.object({}),
    surfaces: ["mcp"],
    effect: "read",
    impl: "desktop",
    activity: { tab: "blueprints", icon: "eye", label: () => "Looked at what you selected" },
  }),
  defineTool({
    name: "view_style",
    title: "View the style references",
    description:
      "Shows the pictures that steer every image: the style references, the game's screenshot and the moodboard with the user's notes. Also tells the style's settings, and which art models are in use at what price.",
    input: z.object({}),
    surfaces: ["mcp"],
    effect: "read",
    impl: "desktop",
    activity: { tab: "blueprints", icon: "eye", label: () => "Style · looked at the references" },
  }),
];

/**
 * The effects differ: checkpoint writes, list_changes reads, revert_change is destructive.
 * annotationsOf in served.ts has a hint for read and one for destructive, while write sets none,
 * so a wrong effect here misinforms the AI's program. The tools also hand values on: list_changes
 * gives the ids and keys that revert_change takes as changeset and keys, so their form has to
 * agree. The default of 10 sets stands only in the text of limit; the schema lets it arrive
 * undefined, and the implementation has to supply it.
 */
export const CHANGES_TOOLS = [
  defineTool({
    name: "checkpoint",
    title: "Name your changes",
    description:
      'Names your current set of changes and closes it: the user sees it as one named step, such as "Add a cave network", that they can undo. Use it whenever a turn does more than one thing. What you edit afterwards begins a new set.',
    input: z.object({
      title: z.string().min(1).max(80).describe("What you changed, in a short name: Add the forest levels"),
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "history",
      // title is required and holds 1 to 80 characters, so a call that passes the schema has
      // something to quote, unlike the optional query of search_library.
      label: ({ title }) => `Named the changes${activityQuote(title)}`,
      detail: ({ title }) => activityText(title),
    },
  }),
  defineTool({
    name: "list_changes",
    title: "List recent changes",
    description:
      "Lists the newest changes to the design, newest first. For each set: who made it (you, the user, another assistant or an AI app), its id, what it changed, and which of its changes still wait for the user's review.",
    input: z.object({
      limit: z.int().min(1).max(30).optional().describe("How many sets (default 10)"),
      pending: z.boolean().optional().describe("Only sets with changes that the user hasn't reviewed"),
    }),
    surfaces: ["mcp"],
    effect: "read",
    impl: "agent",
    activity: { tab: "blueprints", icon: "history", label: () => "Read the change history" },
  }),
  defineTool({
    name: "revert_change",
    title: "Undo an AI change",
    description:
      "Undoes a set of changes that an AI made, by its id from list_changes, or only some of its things, by their keys. What has changed since is left as it is, and the reply says so. The user can undo anything in the app without you.",
    input: z.object({
      changeset: z.string().min(1).describe("The set's id, such as cs_k3j9a"),
      keys: z
        .array(z.string())
        .max(60)
        .optional()
        .describe("Only these things, by the keys in list_changes; left out: all"),
    }),
    surfaces: ["mcp"],
    effect: "destructive",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "history",
      // The wording is the same whether keys was left out, which undoes the whole set, or named
      // only a few things.
      label: () => "Undid a change",
      // The id, such as cs_k3j9a, ties this entry to the set in list_changes that was undone,
      // which the fixed label can't do.
      detail: ({ changeset }) => activityText(changeset),
    },
  }),
];
