/** How large things are and how the player moves, and the models that the art is made with. */
import { z } from "zod";
import { Ability, MoveMode, ScaleContract, ViewPreset } from "../design/records/scale-contract.ts";
import { type ArtModel, artModelId, artModelName, IMAGE_MODELS, modelBlurb, VIDEO_MODELS } from "../paid-models.ts";
import { DEFAULT_IMAGE_CENTS, IMAGE_CENTS, priceMark, videoCents } from "../planning/prices.ts";
import type { Fields } from "../record.ts";
import { activityChoice, activityCount, activityText } from "./activity.ts";
import { defineTool } from "./tool.ts";

/**
 * The enum holds the models' keys, the same text that modelLine prints first, so an AI can pass
 * back what it read in the description. Prices are looked up by id instead; the two aren't
 * interchangeable.
 */
const ART_MODEL = z.enum(IMAGE_MODELS.map(({ key }) => key));
const VIDEO_MODEL = z.enum(VIDEO_MODELS.map(({ key }) => key));

/**
 * The fields come from the Ability record, so its checks hold for input too. unwrap() takes off a
 * field's outer wrapper and optional() puts a plain one in its place: the caller may leave the
 * field out, and a default in the old wrapper wouldn't be filled in here. If the record drops a
 * wrapper, the matching unwrap() has to go as well.
 */
const ABILITY_INPUT = z.object({
  key: z.string().describe("snake_case: double_jump, dash, claw, dive"),
  kind: Ability.shape.kind.describe(
    "What it does to movement. slam: down and attack in the air, drops fast and hits around the landing (side view only). other: only a key in the world (breaks dive floors, lights dark rooms)",
  ),
  name: Ability.shape.name.unwrap().optional().describe("Display name"),
  value: Ability.shape.value.describe(
    "air_jump: extra jumps (1); dash, roll: cells (4); wall_jump: widest shaft in cells (4); glide: fall speed in cells/s (3); slam: blast radius in cells (2)",
  ),
  air: Ability.shape.air.unwrap().optional().describe("dash, roll: usable in the air (default true)"),
  unlock: Ability.shape.unlock
    .unwrap()
    .optional()
    .describe(
      'When the player has it. Empty: from the start; else a condition for the game\'s code to check, "has_claw >= 1", which something in the world must grant',
    ),
});

/**
 * set_scale checks its numbers with these schemas of the record. describe returns a copy in Zod,
 * so the texts added below don't change the record itself.
 */
const { player, movement, viewRows } = ScaleContract.shape;
const body = player.unwrap().shape;
const moves = movement.unwrap().shape;

/** "quorvel-2.0-high (Quorvel 2.0 High, The finest detail: about 7 cents an image)" */
function modelLine({ key, label, note }: ArtModel, cents: number, unit: string): string {
  // An empty blurb adds nothing, not even the comma, because && then yields the empty string
  // itself. An undefined one would be printed as a word, which served.test.ts refuses in a
  // description.
  const blurb = modelBlurb(note);
  return `${key} (${label}${blurb && `, ${blurb}`}: ${priceMark(cents)} ${unit})`;
}

/**
 * A model without an entry in IMAGE_CENTS gets the default price instead of failing at load. The
 * lines are built once, but servedTools passes the description through pricedText on each call, so
 * what priceMark wrote has to reach it unaltered.
 */
const imageModels = IMAGE_MODELS.map((model) =>
  modelLine(model, (IMAGE_CENTS[model.id] ?? DEFAULT_IMAGE_CENTS).key, "an image"),
);
/**
 * The price is for one clip, and an animation takes one for each direction: 3 animations in 4
 * directions make 12 clips.
 */
const videoModels = VIDEO_MODELS.map((model) => modelLine(model, videoCents(model.id), "a clip"));

/**
 * What this array uses while it is built, such as ABILITY_INPUT and the model lines, has to be
 * declared above it; scaleChanges can stand below, since function declarations are hoisted. The
 * jump rule in set_scale's text, worked out: a runSpeed of 8 and a timeToApex of 0.38 give 8 ×
 * 1.75 × 0.38 = 5.32 cells, so a gap of 6 is too wide.
 */
export const ART_TOOLS = [
  defineTool({
    name: "set_scale",
    title: "Set the scale",
    description: [
      "Sets the scale: how much of the world one screen shows, the player's size in cells, the movement numbers and the abilities. Fields left out keep their values.",
      "Views: close, 20 × 11 cells (rooms, top-down adventures); medium, 30 × 17 (platformers, exploration platformers); wide, 40 × 22; vast, 60 × 34 (sandboxes, screens full of enemies).",
      "A running jump carries runSpeed × 1.75 × timeToApex cells: measure gaps by that.",
      "abilities is always the complete list and replaces the one in place. Whatever holds the player back is an ability with an unlock condition. The game's code has all of it in PlumoraScale: jumpDistance, maxDrop, unlock and profiles do nothing unless it reads them.",
      "Returns the resulting scale and any warnings.",
    ].join(" "),
    input: z.object({
      view: ViewPreset.optional().describe("How much of the world one screen shows"),
      viewRows: viewRows.describe("Rows of cells on screen; wins over view"),
      player: z
        .object({
          object: z.string().optional().describe("The player's object, by id or name (default: the first character)"),
          w: body.w.describe("Body width in cells (side view: usually 1)"),
          h: body.h.describe(
            "Body height in cells, and the height characters are drawn at (side view: usually 2 to 3; top-down: 1.5 to 2)",
          ),
        })
        .optional()
        .describe("The player's body"),
      jumpHeight: moves.jumpHeight.describe("Cells"),
      jumpDistance: moves.jumpDistance.describe("Cells a running jump is meant to cover"),
      runSpeed: moves.runSpeed.describe("Cells a second"),
      timeToApex: moves.timeToApex.describe("Seconds to the top of a jump (default 0.38): longer is floatier"),
      maxDrop: moves.maxDrop.describe("The deepest fall that levels may ask for (default 15)"),
      mode: MoveMode.optional().describe("How the player moves (default: from the camera)"),
      abilities: z.array(ABILITY_INPUT).max(16).optional().describe("All movement abilities"),
      profiles: z
        .array(
          z.object({
            id: z.string().describe("snake_case"),
            abilities: z.array(z.string()).max(16).describe("The keys of its abilities"),
          }),
        )
        .max(8)
        .optional()
        .describe("Named ability sets"),
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "palette",
      label(input) {
        const changes = scaleChanges(input);
        // An input of viewRows 17 and an empty abilities list gives "Style · scale · 17 rows, 0
        // abilities". The fixed wording covers a call with nothing to name, so no separator is
        // left hanging.
        return changes.length > 0 ? `Style · scale · ${changes.join(", ")}` : "Style · scale set";
      },
      detail: ({ view }) => activityChoice(view, ViewPreset.options),
    },
  }),
  defineTool({
    name: "set_art_models",
    title: "Switch the art models",
    description: [
      "Switches the models that the game's art is made with, as the pickers beside Draw and Animate do: the artist (sprites, tiles, concept sheets, animation frames, level concepts), the background painter (full-screen backgrounds, title art) and the animator (animations made from video clips). Roles left out stay as they are; with none given it tells which models are in use.",
      `Image models: ${imageModels.join("; ")}.`,
      `Video models (a clip an animation a direction): ${videoModels.join("; ")}.`,
      "These are Plumora's own models: Quorvel draws, Drivane animates. Call them by these names and no other.",
      "The choice is the user's: switch only when asked, and say the new price per image before you draw with it. Art already drawn keeps its look until it's redrawn, and a redraw keeps the old picture as an earlier version. Returns the models before and after.",
    ].join(" "),
    input: z.object({
      artist: ART_MODEL.optional().describe("Sprites, tiles, concept sheets, animation frames, level concepts"),
      painter: ART_MODEL.optional().describe("Full-screen backgrounds and title art"),
      animator: VIDEO_MODEL.optional().describe("Animations made from video clips"),
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "desktop",
    activity: {
      tab: "blueprints",
      icon: "palette",
      label(input) {
        // The roles come out in this order whatever the order in the input. flatMap lets a role
        // that wasn't given vanish as an empty array, where map would leave a gap in the joined
        // text.
        const picks = (["artist", "painter", "animator"] as const).flatMap((role) => {
          const model = activityText(input[role]);
          return model ? [`${role} ${artModelName(artModelId(model))}`] : [];
        });
        // With no model given the tool only tells which ones are in use; the empty array then
        // keeps join from adding a separator at the end.
        return ["Style · art models", ...(picks.length > 0 ? [picks.join(", ")] : [])].join(" · ");
      },
    },
  }),
  defineTool({
    name: "view_scale",
    title: "View the scale",
    description:
      "Shows the scale: one cell in pixels, the screen in cells, the player, the movement numbers and abilities, every sprite's height on the screen in cells and per cent (the player first), the sizes of the UI, and size warnings. With it comes a picture of them all in a line.",
    input: z.object({}),
    surfaces: ["mcp"],
    effect: "read",
    impl: "desktop",
    activity: { tab: "blueprints", icon: "eye", label: () => "Objects · looked at the sizes" },
  }),
];

/**
 * Renaming viewRows and player keeps them from shadowing the module's constants of those names.
 * What isn't picked out stays in input for the movement check.
 */
function scaleChanges({ view, viewRows: rows, player: size, abilities, profiles, ...input }: Fields): string[] {
  const preset = activityChoice(view, ViewPreset.options);
  // However many of these are set, they yield the word movement once. The names have to match
  // set_scale's input, and a new movement field goes unmentioned until it is listed here.
  const numbers = ["jumpHeight", "jumpDistance", "runSpeed", "timeToApex", "maxDrop", "mode"];
  // The filter keeps strings alone, so false and undefined drop out. An empty string would pass
  // and leave a bare comma, so the helpers have to answer with something else when there is
  // nothing to say.
  return [
    preset && `${preset} view`,
    typeof rows === "number" && `${rows} rows`,
    size !== undefined && "player size",
    numbers.some((name) => input[name] !== undefined) && "movement",
    Array.isArray(abilities) && `${abilities.length} ${abilities.length === 1 ? "ability" : "abilities"}`,
    activityCount(profiles, "ability set"),
  ].filter((part) => typeof part === "string");
}
