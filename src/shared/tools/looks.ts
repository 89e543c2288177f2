/**
 * A game's look before its art is drawn: the moodboard, and snapshots, which show the game in one look each. Nobody is
 * offered the snapshot tools any more, but older games hold snapshots, and old chats show calls of these tools.
 */
import { z } from "zod";
import { Hex, SpriteStyle } from "../design/records/primitives.ts";
import { SNAPSHOT_SHOTS } from "../design/records/style.ts";
import { DEFAULT_ARTIST_CENTS, priceMark } from "../planning/prices.ts";
import { activityChoice, activityQuote } from "./activity.ts";
import { defineTool } from "./tool.ts";

/**
 * Worked out once, when the module loads, and put into the descriptions of both make_snapshot and
 * redraw_snapshot. It is the price of a single image, so make_snapshot says "Each costs" before
 * it: a call that leaves out shots asks for three pictures and costs three times this. The phrase
 * has no full stop of its own, because both descriptions go on or end the sentence themselves.
 */
const PICTURE_PRICE = `${priceMark(DEFAULT_ARTIST_CENTS.key)} with the default artist`;

/**
 * An empty surfaces list is what withdraws a tool here: specsFor("mcp") finds no "mcp" in it, so
 * MCP_SPECS leaves it out, while BY_NAME is built from the whole catalog and still holds it.
 * Deleting such an entry would change how old chats read: activityLabel would find no spec for
 * make_snapshot and show "make snapshot", the name with its underscores replaced. Of the tools in
 * this list, pin_to_moodboard is the one still offered. Its notes are matched by position across
 * two lists: with two library ids and one image, the third note belongs to the image.
 */
export const LOOKS_TOOLS = [
  defineTool({
    name: "make_snapshot",
    title: "Make a snapshot",
    description: [
      "Makes a snapshot: a few pictures of what the game could look like in one look, for the user to choose from before any game art is drawn.",
      "Each picture is one image (shots): title (the title screen with its menu), level (a moment of play), cast (the hero with the main characters and enemies in a lineup), ui (a close look at a card, the HUD or a dialogue box), moment (a key scene); by default title, level and cast.",
      `Each costs ${PICTURE_PRICE}.`,
      'They are made from the design (concept, camera, cast, a level, the UI look) in the snapshot\'s own sprite style, notes and palette, and drawn after its references: "moodboard" (the first 8 pictures of the user\'s moodboard, from top to bottom), moodboard pin ids, search_library ids (from the game that theirs is like, for example) or "game" (the game\'s style references); with none, after words alone.',
      "Snapshot pictures never become game assets.",
      "Make two or three in different looks while the look isn't settled; use_snapshot makes one the game's look.",
      "Only when the user asks for it or agrees, since it costs.",
      "Over MCP the call returns within a minute; wait_for_art reports the rest.",
    ].join(" "),
    input: z.object({
      style: SpriteStyle.describe("The sprite style it's drawn in"),
      name: z
        .string()
        .max(60)
        .optional()
        .describe('What to call this look, such as "Candlelit painted"; default: the style\'s name'),
      notes: z
        .string()
        .max(2000)
        .optional()
        .describe("What makes this look, in a few sentences: outlines, shading, proportions, colour mood, era"),
      palette: z.array(Hex).max(12).optional().describe("The look's palette, if it has one"),
      shots: z
        .array(z.enum(SNAPSHOT_SHOTS))
        .min(1)
        .max(5)
        .optional()
        .describe("Which pictures (default title, level, cast)"),
      shows: z
        .array(z.string().max(200))
        .max(5)
        .optional()
        .describe(
          "What each picture shows, in the order of shots, such as the level or moment; blank: from the design",
        ),
      references: z
        .array(z.string())
        .max(8)
        .optional()
        .describe(
          'What to draw it after: ["moodboard"], moodboard pin ids, search_library ids, or ["game"] (its style references)',
        ),
    }),
    surfaces: [],
    effect: "costs",
    impl: "desktop",
    activity: {
      tab: "blueprints",
      icon: "image",
      // The name is optional in the schema, so the text before the quote has to read as a complete
      // phrase without it. The label doesn't fall back to the style, although the tool's
      // description gives the style's name as the default name of the look. The separate running
      // text is fixed and needs no input.
      label: ({ name }) => `Style · made a snapshot${activityQuote(name)}`,
      running: "Making the snapshot…",
    },
  }),
  defineTool({
    name: "redraw_snapshot",
    title: "Redraw a snapshot picture",
    description: `Draws one picture of a snapshot again, or adds one of a kind that it lacks (shot), showing something else if you say so (shows). One image, ${PICTURE_PRICE}. Only when the user asks for it or agrees.`,
    input: z.object({
      snapshot: z.string().describe("The snapshot's id or name (view_style lists them)"),
      shot: z.enum(SNAPSHOT_SHOTS),
      shows: z
        .string()
        .max(200)
        .optional()
        .describe('What it shows instead, such as "the boss fight on the frozen lake"'),
    }),
    surfaces: [],
    effect: "costs",
    impl: "desktop",
    activity: {
      tab: "blueprints",
      icon: "image",
      // The shot is checked against SNAPSHOT_SHOTS before it goes into the sentence, because a
      // stored call may hold any value there. With shot "cast" the label reads "Style · redrew a
      // snapshot's cast"; with a missing or unknown shot the ?? supplies "picture", so the
      // possessive still has a noun after it. Taking a shot out of SNAPSHOT_SHOTS would therefore
      // turn the labels of old calls that used it into the general wording. The snapshot's own id
      // or name is not shown, since the input accepts either and an id would mean little to the
      // user.
      label: ({ shot }) => `Style · redrew a snapshot's ${activityChoice(shot, SNAPSHOT_SHOTS) ?? "picture"}`,
      running: "Drawing…",
    },
  }),
  defineTool({
    name: "pin_to_moodboard",
    title: "Pin pictures to the moodboard",
    description: [
      "Adds pictures to the moodboard on the Style tab: a freeform board, not a node graph, of pictures with the vibe the user wants for the game.",
      "Nothing is generated and it's free.",
      'They come from the game art library (library: search_library ids, from games the user says they love, for example) or from this game (images: "img_" ids, such as pictures the user attached in the chat).',
      "New ones go after what is there; the user moves and resizes them and writes notes on them.",
      "Use it when the user wants help with the look or names games they like, with a small, careful selection of 4 to 12.",
      "generate_style_frame then draws the game's own screenshot after them, and every picture of the game is drawn to fit that.",
      "The moodboard is private reference, never part of the game; view_style shows what is on it.",
    ].join(" "),
    input: z.object({
      library: z.array(z.string()).max(24).optional().describe("Ids from search_library"),
      images: z.array(z.string()).max(24).optional().describe('Images of this game, by their "img_" ids'),
      notes: z
        .array(z.string().max(200))
        .max(24)
        .optional()
        .describe(
          'A note for each picture, library first, then images: what it shows or what to take from it ("the candlelit palette")',
        ),
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "desktop",
    activity: { tab: "blueprints", icon: "image", label: () => "Style · pinned pictures to the moodboard" },
  }),
  defineTool({
    name: "use_snapshot",
    title: "Use a snapshot's look",
    description: [
      "Makes a snapshot the game's look: its sprite style, notes and palette become the game's, and its pictures, then what they were drawn after, become the style references that every image follows from then on.",
      "The choice is the user's: use it when they pick one, or, told to just go ahead, on the one closest to the concept, and say which.",
      "Art drawn in another look keeps it until it's redrawn.",
      "Free.",
    ].join(" "),
    input: z.object({ snapshot: z.string().describe("The snapshot's id or name") }),
    surfaces: [],
    effect: "write",
    impl: "desktop",
    activity: { tab: "blueprints", icon: "palette", label: () => "Style · picked a look" },
  }),
];
