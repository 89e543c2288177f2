/** Drawing, animating, cutting and attaching the art of objects, and painting the ground. */
import { z } from "zod";
import { videoOnly } from "../../brief/animation-methods.ts";
import { GUIDE_MIN_SECONDS } from "../../moves/guided.ts";
import {
  DEFAULT_ARTIST_CENTS,
  DEFAULT_VIDEO_CENTS,
  GUIDED_CENTS_PER_SECOND,
  priceMark,
  VIDEO_TAKES,
} from "../../planning/prices.ts";
import { activityCount, activityList, activityText, made } from "../activity.ts";
import { defineTool } from "../tool.ts";
import { CONCEPT_FIRST } from "./inputs.ts";

/**
 * These four phrases are built once at load and dropped into the middle or the end of sentences
 * below, so they carry no full stop.
 */
const picturePrice = `${priceMark(DEFAULT_ARTIST_CENTS.key)} with the default artist`;
/**
 * Strips of animation frames are priced from the low entry, whole pictures from the key entry;
 * mixing the two up would misstate the cost in the descriptions that agents read before asking the
 * user.
 */
const stripPrice = `${priceMark(DEFAULT_ARTIST_CENTS.low)} with the default artist`;
/**
 * The number of takes is multiplied in before formatting, so the figure covers a whole clip with
 * all its takes. If there were 2 takes at 30 cents, priceMark would get 60.
 */
const clipPrice = `${priceMark(VIDEO_TAKES * DEFAULT_VIDEO_CENTS)} a clip with the default video model`;
/**
 * This is the price of a clip of GUIDE_MIN_SECONDS; at the same rate a longer one comes to more.
 * At 4 seconds and 10 cents a second, for example, it would be the mark for 40 cents.
 */
const guidedPrice = priceMark(GUIDE_MIN_SECONDS * GUIDED_CENTS_PER_SECOND);

/**
 * A fragment, not a sentence: both versions of the generate_animations description put it after a
 * colon and add the full stop. "The ones named" refers to the tool's names input, and the second
 * half tells what happens when that is left out.
 */
const ANIMATIONS =
  "the ones named (remade in every direction when they exist), or else every direction not made yet of all its animations";
/**
 * Kept as an array so that both versions of the description can spread it into their list of
 * sentences, which is then joined with spaces.
 */
const FROM_CLIPS = [
  `Common moves of characters and humanoid creatures (idle, walk, attack) are guided: one clip for all directions, ${guidedPrice}. Others take a clip a direction (three from above), ${clipPrice}; a minute or two each.`,
  "Clips are cut into smooth frames: an idle loops through its first pose, an attack lands on a hit event, and every animation begins and ends on the same pose. A clip that comes back motionless is thrown away: the animation fails and can be made again.",
];

/**
 * The description of generate_animations depends on videoOnly(), which is called once while this
 * array is built. A later change of that setting would not reach the text until the module is
 * loaded again. When it returns false, an extra paragraph on drawn strips and rigs is included.
 */
export const DRAWING_TOOLS = [
  defineTool({
    name: "generate_object_images",
    title: "Draw objects",
    description: [
      "Draws or redraws the concepts of the given objects, each in the style that applies to it (the game's or its own).",
      "Up to eight share one image; an object with its own style, a top-down character (a sheet of front, side and back) and a background take one each.",
      `An image costs ${picturePrice}; view_object and get_entity tell each object's own price.`,
      "A redraw keeps the old concept as a version.",
      "Only when the user asks for it or agrees; inside the app no more than 8 in one turn unless they asked for more.",
      "Over MCP the call returns within a minute, and wait_for_art collects what is still being drawn.",
    ].join(" "),
    input: z.object({
      ids: z.array(z.string()).min(1).max(40).describe("The objects"),
      withoutReferences: z
        .boolean()
        .optional()
        .describe(
          "Go ahead with a large first batch although the style has no references and nothing is drawn in it yet: only when the user wants exactly that",
        ),
    }),
    surfaces: ["mcp"],
    effect: "costs",
    impl: "desktop",
    activity: {
      tab: "blueprints",
      icon: "image",
      // The count comes from the output and not from the ids, because up to eight objects can
      // share one image: a request for three objects may end in a single picture. The output can
      // be undefined, as activityLabel takes it as optional.
      label: (_, output) => `Objects · ${made(output, "image")}`,
      // The detail counts what was asked for, in objects, next to the label's count of what was
      // made, in images, so the two numbers may rightly differ.
      detail: ({ ids }) => activityCount(ids, "object"),
      running: "Making images…",
    },
  }),
  defineTool({
    name: "draw_concept_sheet",
    title: "Draw a concept sheet",
    description: [
      "Draws or redraws a character's or creature's concept sheet: a model sheet from the front, three-quarter, side and back in the game's look, so that the user sees it before any sprite exists.",
      "Its concept (generate_object_images), turnaround and animations are then all drawn from the sheet, so that they match.",
      "A redraw keeps the old sheet as a version.",
      "For characters and creatures drawn as sprites only.",
      `One image, ${picturePrice}.`,
      "When the user asks for it or agrees, or just before a character's first sprite: show them the sheet first (view_object has it).",
    ].join(" "),
    input: z.object({ object: z.string().describe("The character or creature, by id or name") }),
    surfaces: ["mcp"],
    effect: "costs",
    impl: "desktop",
    activity: {
      tab: "blueprints",
      icon: "image",
      // Fixed wording, because the object may be given by id or by name and the input doesn't tell
      // which.
      label: () => "Objects · drew a concept sheet",
      running: "Drawing a concept sheet…",
    },
  }),
  defineTool({
    name: "generate_animations",
    title: "Animate an object",
    description: [
      ...(videoOnly()
        ? [`Makes an object's animations from its concept, each out of a video clip: ${ANIMATIONS}.`, ...FROM_CLIPS]
        : [
            `Makes an object's animations from its concept: ${ANIMATIONS}.`,
            `Frames are drawn in strips of up to 8, one a direction, ${stripPrice}. An object with a rig (view_object tells) has its rig's parts drawn instead: one image, ${picturePrice}. An object that animates by video gets clips.`,
            ...FROM_CLIPS,
          ]),
      CONCEPT_FIRST,
      "view_object and get_entity tell the real prices.",
      "Only when the user asks for it or agrees.",
    ].join(" "),
    input: z.object({
      objectId: z.string().describe("The object's id"),
      names: z.array(z.string()).max(16).optional().describe("The animations to make"),
    }),
    surfaces: ["mcp"],
    effect: "costs",
    impl: "desktop",
    activity: {
      tab: "blueprints",
      icon: "clapper",
      // Read from the result, since a call without names makes whatever is not made yet, and its
      // input says nothing of how many that is.
      label: (_, output) => `Objects · ${made(output, "animation")}`,
      running: "Making animations…",
    },
  }),
];

/**
 * Separate from DRAWING_TOOLS because the catalog places the rig tools between the two lists;
 * merging them would change the order in which agents are told of the tools.
 */
export const PICTURE_TOOLS = [
  defineTool({
    name: "recut_art",
    title: "Cut art again",
    description:
      "Cuts objects' sprites, tiles and animation frames again, free, from the pictures and clips they have: what is new in the studio may give a cleaner background, a better cut or a new size. It takes the objects given, or every object with art. Nothing is redrawn. Use it when the user finds the edges of the art or an animation's timing off, and before any redraw.",
    input: z.object({
      ids: z.array(z.string()).max(200).optional().describe("The objects; left out: every one with art"),
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "desktop",
    activity: {
      tab: "blueprints",
      icon: "image",
      // No count is given: leaving out ids means every object with art, so the input can't tell
      // how many were cut.
      label: () => "Objects · cut the art again",
      running: "Cutting art again…",
    },
  }),
  defineTool({
    name: "generate_style_frame",
    title: "Draw the game's screenshot",
    description: [
      "Paints one moment of play at the game's own scale, as the finished game would look, after the moodboard, and pins it at the top of the moodboard as the game's look.",
      "All sprites, tiles, grounds and backgrounds drawn later are painted to match its light, colours and brushwork, so that they read as one place and not as pasted pictures.",
      "A side view is built in depth (far sky and land, scenery behind the play area, the strip of ground the characters stand on, a dark foreground), in one light, without a HUD.",
      "Draw it once the style, camera and scale are set and the moodboard has pictures, before the objects, and again when the user wants another look: the newest leads, and the user can remove one on the Style tab.",
      `One image, ${picturePrice}, only when the user asks for it or agrees.`,
    ].join(" "),
    input: z.object({
      prompt: z
        .string()
        .describe(
          'The moment to show: "the hero rests by a campfire in a night forest"; blank: the first level with the hero and an enemy. Never a size or zoom (pixels, a screen size, "tiny figure", "zoomed out"): it is drawn at the game\'s own scale, and a prompt with one is refused',
        ),
    }),
    surfaces: ["mcp"],
    effect: "costs",
    impl: "desktop",
    activity: {
      tab: "blueprints",
      icon: "paint",
      // Filed under "Style" and not "Objects", since the result is pinned to the moodboard and
      // sets the look that later art is matched to.
      label: () => "Style · drew the game's screenshot",
      running: "Drawing the game's screenshot…",
    },
  }),
  defineTool({
    name: "attach_image",
    title: "Use an attached image",
    description:
      "Makes a picture that the user attached in the chat, or any that the game already holds (an object's image id from view_object or get_entity), an object's image or a style reference. When a sheet gave two objects each other's art (view_object shows it), swap their image ids with this: free, without a redraw.",
    input: z.object({
      imageId: z.string().describe("The picture"),
      objectId: z.string().optional().describe("The object that gets it"),
      asStyleReference: z.boolean().optional().describe("Make it a style reference instead"),
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "image",
      // The flag wins over the object: with both given, the label speaks of a reference. The
      // strict comparison with true keeps unparsed values such as the text "false" from counting
      // as a yes. Without a usable objectId the label also speaks of a reference, whatever the
      // flag says, so "Objects" appears just when an object is named and the flag isn't true.
      label: ({ objectId, asStyleReference }) =>
        asStyleReference === true || !activityText(objectId)
          ? "Style · added your image as a reference"
          : "Objects · used your image",
    },
  }),
];

/**
 * A list of its own because the catalog puts it after the audio tools, well behind the other art
 * tools.
 */
export const TERRAIN_TOOLS = [
  defineTool({
    name: "generate_terrain_art",
    title: "Generate terrain art",
    description: [
      "Makes autotile art for tile objects, the ground of the game (rock, dirt, grass, the body of a wall): one image each, with a seamless fill and a strip of the surface, from which a sheet of the 47 blob tiles is built, with outlined edges, rounded outer corners, notched inner corners, and the cap on exposed tops (side view) or along the edges (from above).",
      "Seen from above, a natural floor (grass, dirt, moss: neither solid nor built) gets ragged edges that fade into the ground around it, without an outline or surface strip.",
      'The sheet is written as "res://assets/<key>.terrain.png", with "<key>.terrain.json" beside it telling which of the 47 tiles sits where, so that the game\'s code can autotile from them.',
      'cap is the surface detail ("grass with a few flowers", "a crust of snow", "moss with dripping roots"); it is stored on each tile object, update_object sets it too (terrain.cap), and redrawing a tile replaces its sheet.',
      `It costs money, ${priceMark(DEFAULT_ARTIST_CENTS.key)} a tile with the default artist: ask the user first.`,
    ].join(" "),
    input: z.object({
      tiles: z.array(z.string()).min(1).max(8).describe("The tile objects, by id or name"),
      cap: z
        .string()
        .max(200)
        .optional()
        .describe(
          "The surface detail on exposed tops (side view) or edges (from above; not a natural floor's) of all these tiles; left out: each tile's own",
        ),
    }),
    surfaces: ["mcp"],
    effect: "costs",
    impl: "desktop",
    activity: {
      tab: "blueprints",
      icon: "image",
      // Written with a body so that the names are worked out once and then both tested and
      // printed. When there are none, the whole " for …" part is dropped and the label stays
      // "Objects · terrain art".
      label({ tiles }) {
        const names = tilesText(tiles);
        return `Objects · terrain art${names ? ` for ${names}` : ""}`;
      },
      // The cap is a fallback for when tilesText returns undefined: a call with just cap "a crust
      // of snow" gets its detail from that text.
      detail: ({ tiles, cap }) => tilesText(tiles) ?? activityText(cap),
      running: "Drawing terrain art…",
    },
  }),
];

/**
 * Shared by label and detail so that both list the tiles with the same limit. It takes unknown
 * because the call's input has not been parsed when a chat is shown, and returns undefined when
 * there is nothing to list, which both callers handle.
 */
function tilesText(tiles: unknown): string | undefined {
  return activityList(tiles, 24);
}
