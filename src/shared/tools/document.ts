/** What the game is: its title, its concept document, its look and its mechanics. */
import { z } from "zod";
import { Hex, SpriteStyle } from "../design/records/primitives.ts";
import { ArtBible, Camera, Style } from "../design/records/style.ts";
import { HeadingCase, PanelStyle, UiFont, UiTheme } from "../design/records/ui-theme.ts";
import { CAMERAS, SPRITE_STYLES } from "../look/styles.ts";
import type { Fields } from "../record.ts";
import { activityChoice, activityQuote, activityText } from "./activity.ts";
import { defineTool } from "./tool.ts";

/** A row that breaks the rules in the tool's description is refused when the mechanic is written. */
const MECHANIC_NUMBER_INPUT = z.object({
  key: z.string().describe("snake_case, such as max_health or coin_value"),
  number: z.number().optional().describe("Its value, a number"),
  text: z.string().max(200).optional().describe("Its value, a text"),
  flag: z.boolean().optional().describe("Its value, true or false"),
  unit: z.string().max(20).optional().describe("Its unit: hp, s, cells, %"),
  note: z.string().max(200).optional().describe("What it tunes"),
});

/**
 * The set_style tool takes this as its ui field and lays it over the stored look, so a missing
 * field means "keep" and can't also mean "reset". That is why clear exists: it lists the fields to
 * put back to their defaults. Its allowed names come from UiTheme.keyof(), so a field added to
 * UiTheme becomes clearable without an edit here, but it can't be set through this tool until it
 * gets a line of its own above clear. The length cap equals the number of theme fields, enough to
 * reset them all in one call.
 */
const UI_INPUT = z.object({
  body: UiFont.optional().describe(
    "The font of all text: inter (clean sans), dosis (rounded condensed), alegreya (book serif), cinzel (roman capitals, best for headings), tiny5 (pixels), patrick-hand (handwriting), grenze-gotisch (medieval blackletter)",
  ),
  heading: UiFont.optional().describe("The font of titles, headings and the title menu; unset: the body font"),
  headingCase: HeadingCase.optional().describe("Headings as written, or upper: in capitals"),
  panel: PanelStyle.optional().describe(
    "flat, framed (a thin frame with corner pieces), ornate (a double border with ornaments), pixel (hard pixel edges), wood (warm grained boards)",
  ),
  roundness: UiTheme.shape.roundness.describe("Corners, from square to fully round"),
  border: UiTheme.shape.border.describe("Border width, UI pixels"),
  frame: Hex.optional().describe("Colour of frames and ornaments: #b5673f is copper; unset: from the palette"),
  clear: z
    .array(z.enum(UiTheme.keyof().options))
    .max(UiTheme.keyof().options.length)
    .optional()
    .describe("Fields to set back to their defaults (the engine's plain font, flat panels)"),
});

/**
 * The array has no ToolSpec[] annotation because catalog.ts derives ToolName and ToolInput from
 * the element types of the joined catalog; widening it here would lose the literal names and
 * schemas that those types look up. The order matters too, since the catalog spreads this list as
 * it stands. Both removal tools carry the effect "destructive", the other four "write".
 */
export const DESIGN_TOOLS = [
  defineTool({
    name: "rename_game",
    title: "Rename the game",
    description: "Sets the game's working title.",
    input: z.object({ title: z.string().min(1).max(60) }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "file",
      // activityLabel hands this function whatever the AI sent, turned into a record but not
      // parsed by the input schema, so title may be missing or of another type. The helper takes
      // the raw value for that reason. It is joined on without a space, so any separator has to
      // come from activityQuote.
      label: ({ title }) => `Named the game${activityQuote(title)}`,
      detail: ({ title }) => activityText(title),
    },
  }),
  defineTool({
    name: "write_concept_section",
    title: "Write a concept section",
    description:
      "Creates a section of the Game document (the concept), or replaces the one with the same title. The body is markdown: short, concrete, in plain words.",
    input: z.object({
      title: z.string().min(1).max(80),
      body: z.string(),
      after: z.string().optional().describe("The title of the section that a new one goes after"),
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "file",
      // The wording is "wrote" because the tool either creates or replaces a section, and the
      // input alone doesn't tell which of the two happened.
      label: ({ title }) => `Concept · wrote${activityQuote(title)}`,
      detail: ({ title }) => activityText(title),
    },
  }),
  defineTool({
    name: "remove_concept_section",
    title: "Remove a concept section",
    description: "Removes the concept section with this title.",
    input: z.object({ title: z.string() }),
    surfaces: ["mcp"],
    effect: "destructive",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "file",
      // The title here has no minimum length in the schema, unlike that of write_concept_section,
      // so even a validated call can carry an empty one.
      label: ({ title }) => `Concept · removed${activityQuote(title)}`,
      detail: ({ title }) => activityText(title),
    },
  }),
  defineTool({
    name: "set_style",
    title: "Set the style",
    description: [
      `Sets any of these: the sprite style (preset: ${SpriteStyle.options.join(", ")}), the camera (${Camera.options.join(", ")}), notes on the look, the palette, the image quality (high, or draft for cheaper tests), how strongly pieces are matched to the game's screenshot (fit), the art bible (line, shading, proportions), which every picture follows and which you write from the game's screenshot, and the UI look (ui: fonts, heading case and panels of all menus, the HUD, prompts and dialogue boxes; their colours are the palette's).`,
      "Fields left out keep their values.",
      "The scale (view, player size, movement, abilities) is set with set_scale.",
    ].join(" "),
    input: z.object({
      preset: SpriteStyle.optional(),
      camera: Camera.optional(),
      notes: z.string().optional().describe("One to three short sentences about how the sprites look"),
      palette: z.array(Hex).max(12).optional(),
      quality: Style.shape.quality.unwrap().optional(),
      fit: Style.shape.fit.describe(
        "How far every piece (objects, tiles, painted ground; characters and items less) is drawn toward the screenshot's colours and values, so that pieces drawn apart sit in one scene: 0 as drawn, 1 fully, 0.5 once there is a screenshot. Raise it when pieces look stuck on, lower it when they lose their colour. Not for pixel art",
      ),
      line: ArtBible.shape.line
        .unwrap()
        .optional()
        .describe(
          'Outlines and line weight as the screenshot draws them: "dark brown outlines, 2 px, thinner on inner details"; "" clears it',
        ),
      shading: ArtBible.shape.shading
        .unwrap()
        .optional()
        .describe('How forms are shaded: "two flat tones per colour, no gradients"; "" clears it'),
      proportions: ArtBible.shape.proportions
        .unwrap()
        .optional()
        .describe('Body proportions and shapes: "heads a third of the body, chunky hands and boots"; "" clears it'),
      reference: z
        .string()
        .refine((text) => text === "", 'only "": apply_reference follows one')
        .optional()
        .describe('"" ends following a game reference'),
      ui: UI_INPUT.optional().describe(
        "The UI look, laid over the current one. Pick fonts and panels that fit the genre and the art style",
      ),
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "palette",
      // styleChanges names just some of the fields that the tool accepts. A call with nothing but
      // fit: 0.5 gives an empty list, join returns "", and the label falls back to "Style ·
      // updated".
      label: (input) => `Style · ${styleChanges(input).join(", ") || "updated"}`,
    },
  }),
  defineTool({
    name: "write_mechanic",
    title: "Write a mechanic",
    description: [
      "Creates a mechanic, or replaces the one with the same name.",
      "The description is markdown: its controls, rules and numbers.",
      "numbers are the values that the game reads and that can be tuned (exported to res://data/tuning.json): each has a snake_case key and exactly one of number, text or flag, and the list you pass replaces the stored one.",
      "object ties the mechanic to one object and makes them that object's own numbers (the player's max_hp, attack_damage, attack_cooldown), shown in the Mechanics of its blueprint.",
      "Movement numbers (jump height and distance, run speed, time to the top of a jump, gravity, air jumps, dash) belong to set_scale.",
    ].join(" "),
    input: z.object({
      name: z.string().min(1).max(80),
      description: z.string(),
      numbers: z.array(MECHANIC_NUMBER_INPUT).max(64).optional().describe("All its tunable values"),
      object: z
        .string()
        .max(80)
        .optional()
        .describe('The object whose own numbers these are, by name or id; "" unties it'),
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "workflow",
      // Only the name is shown. The numbers list can hold up to 64 entries and replaces the stored
      // one as a whole, so counting it would not tell how many values changed.
      label: ({ name }) => `Mechanics · wrote${activityQuote(name)}`,
      detail: ({ name }) => activityText(name),
    },
  }),
  defineTool({
    name: "remove_mechanic",
    title: "Remove a mechanic",
    description: "Removes the mechanic with this name.",
    input: z.object({ name: z.string() }),
    surfaces: ["mcp"],
    effect: "destructive",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "workflow",
      // As in write_mechanic, the mechanic is identified by name and not by an id, so the label
      // can be built from the input without looking anything up.
      label: ({ name }) => `Mechanics · removed${activityQuote(name)}`,
      detail: ({ name }) => activityText(name),
    },
  }),
];

/**
 * Turns a raw set_style input into short phrases for its label. Their order is fixed by the
 * returned array, not by the order of fields in the call. The fields fit and reference are not
 * read, so they add no phrase.
 */
function styleChanges({ preset, camera, notes, palette, quality, line, shading, proportions, ui }: Fields): string[] {
  // The value must be narrowed to a known option before it is used as a key below: an unknown
  // preset would make SPRITE_STYLES[style] undefined, reading its label would throw, and
  // activityLabel would show the bare tool title instead.
  const style = activityChoice(preset, SpriteStyle.options);
  const view = activityChoice(camera, Camera.options);
  // The quality schema is wrapped in the style record, so unwrap() is needed to reach the enum
  // that has the options. The tool's input unwraps it in the same way.
  const level = activityChoice(quality, Style.shape.quality.unwrap().options);
  // Tests for presence, not truthiness. An empty palette or a line of "" is a real change, since
  // "" clears that part of the art bible, so both must count as given.
  const given = (...fields: unknown[]) => fields.some((field) => field !== undefined);
  // Parts that don't apply come out as undefined or false, and the typeof filter drops them. For {
  // quality: "draft", palette: [], line: "" } the result is "palette", "draft quality" and "art
  // bible", which the label joins with commas. Line, shading and proportions share one phrase, so
  // changing all three still says "art bible" once.
  return [
    style && SPRITE_STYLES[style].label.toLowerCase(),
    view && `${CAMERAS[view].label.toLowerCase()} camera`,
    activityText(notes) && "notes",
    given(palette) && "palette",
    level && `${level} quality`,
    given(line, shading, proportions) && "art bible",
    given(ui) && "UI look",
  ].filter((part) => typeof part === "string");
}
