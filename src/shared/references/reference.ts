/**
 * A study of one published game of a genre: how it looks, moves, fights and reads, in numbers where they could be
 * counted. It is named by its genre and a number, never by the game. Fields stand in the order in which they are read.
 */
import { z } from "zod";
import { AreaProps } from "../design/records/area.ts";
import { Key, SpriteStyle } from "../design/records/primitives.ts";
import { AbilityKind } from "../design/records/scale-contract.ts";
import { Camera } from "../design/records/style.ts";
import { UiTheme } from "../design/records/ui-theme.ts";

const Colour = z.string().regex(/^#[0-9a-f]{6}$/, "a lower-case colour like #7ac74f");
const Texts = z.array(z.string());
const Flag = z.boolean().optional();

export const Measure = z.object({
  value: z.number(),
  /** "ph" is player heights, "ph/s" those a second, "frames" are counted at 60 a second. */
  unit: z.string(),
  /** Exact as the source gives it, or worked out from exact numbers. */
  how: z.enum(["exact", "inferred"]),
  note: z.string().default(""),
});
export type Measure = z.infer<typeof Measure>;

const HudAnchor = z.enum(["top_left", "top", "top_right", "bottom_left", "bottom", "bottom_right"]);
const Anchored = z.object({ anchor: HudAnchor });

const Look = z.object({
  /** Art direction that a picture prompt can follow without naming the game. */
  direction: z.string(),
  preset: SpriteStyle,
  pixel: z
    .object({ screenHeight: z.number(), playerHeight: z.number(), tile: z.number(), onTop: z.string() })
    .nullable(),
  palette: z.array(z.object({ role: z.string(), colors: z.array(Colour).min(1) })),
  lighting: Texts,
  depth: Texts,
  characters: z.string(),
  enemies: z.string(),
  terrain: z.string(),
  props: z.string(),
  effects: Texts,
  illustrations: z.string().default(""),
  backgrounds: z.string().default(""),
  areas: Texts.default([]),
  area: AreaProps.pick({
    darkness: true,
    ambient: true,
    fog: true,
    grade: true,
    vignette: true,
    mist: true,
    mist_height: true,
    particles: true,
    particles_color: true,
    light: true,
    light_angle: true,
    light_energy: true,
    shadow: true,
    silhouette: true,
  }).optional(),
});

const Movement = z.object({
  run: Measure,
  jumpHeight: Measure,
  jumpDistance: Measure,
  timeToApex: Measure.optional(),
  abilities: z.array(z.object({ kind: AbilityKind, name: z.string(), note: z.string(), value: Measure.optional() })),
  /** Tuning numbers under the keys that a game's movement code reads: seconds, multipliers or player heights. */
  feel: z
    .array(
      z.object({
        key: Key,
        value: z.number(),
        unit: z.enum(["s", "x", "ph"]),
        how: z.enum(["exact", "inferred"]),
        note: z.string().default(""),
      }),
    )
    .default([]),
  notes: Texts,
});

const Juice = z.object({
  hitstop: z.number().min(0).max(0.5).optional(),
  shake: z.number().min(0).max(3).optional(),
  flashes: Flag,
  numbers: z.enum(["off", "enemies", "all"]).optional(),
  bars: Flag,
  gore: z.number().min(0).max(3).optional(),
  blood: Colour.optional(),
  kill_flash: Flag,
  slash_arcs: Flag,
  afterimages: Flag,
  camera_smoothing: z.number().min(0).max(20).optional(),
  look_ahead: z.number().min(0).max(6).optional(),
  fall_look: z.number().min(0).max(10).optional(),
  fall_speed: z.number().min(0).max(60).optional(),
  combat_lean: z.number().min(0).max(1).optional(),
  combat_cells: z.number().min(0).max(20).optional(),
  poi: z.number().min(0).max(1).optional(),
  wall_lean: z.number().min(0).max(1).optional(),
  land_dust: Flag,
  step_puffs: Flag,
});

const Combat = z.object({
  loop: z.string(),
  weapons: Texts,
  feedback: z.array(z.object({ what: z.string(), note: z.string(), timing: Measure.optional() })),
  enemies: Texts,
  juice: Juice,
});

const Hud = z.object({
  style: z.string(),
  elements: z.array(z.object({ what: z.string(), where: z.string(), look: z.string() })),
  widgets: z.object({
    health: z.object({
      anchor: HudAnchor,
      numbers: z.boolean().default(false),
      color: Colour.optional(),
      width: z.number().min(2).max(60).optional(),
    }),
    currencies: Anchored,
    timer: Anchored.nullable(),
    minimap: Anchored.nullable(),
    loadout: Anchored.optional(),
  }),
});

const Ui = z.object({
  fonts: z.object({ headings: z.string(), body: z.string(), keys: z.string() }).optional(),
  panels: z.string(),
  colors: z.array(z.object({ role: z.string(), color: Colour })),
  prompts: z.string().optional(),
  theme: UiTheme.optional(),
});

/** One feature of the game, and how far a game's own code gets with what the engine brings. */
export const Support = z.object({
  feature: z.string(),
  area: z.enum(["look", "camera", "movement", "combat", "hud", "screens", "world", "systems"]),
  status: z.enum(["supported", "partial", "missing"]),
  how: z.string(),
});
export type Support = z.infer<typeof Support>;

export const GameReference = z.object({
  id: z.string().regex(/^[a-z][a-z0-9-]*$/),
  name: z.string(),
  genre: z.string(),
  angle: Camera,
  wiki: z.string().regex(/^genres\/[a-z0-9-]+\/\d+$/),
  /** What it was called before. Games that stored the old id still follow it; nobody is shown the old name. */
  was: z.object({ id: z.string(), name: z.string() }).optional(),
  source: z.object({ pages: Texts.min(1), notes: z.string().default("") }),
  summary: z.string(),
  pillars: Texts.min(1),
  look: Look,
  camera: z.object({
    /** In player heights; null where no player moves through a world. */
    width: Measure.nullable(),
    height: Measure.nullable(),
    /** Where the running player is seen, as fractions of the screen from the left and the top. */
    playerAt: z.object({ x: z.number(), y: z.number() }).nullable(),
    notes: Texts,
  }),
  movement: Movement.nullable(),
  combat: Combat,
  hud: Hud,
  ui: Ui,
  screens: z.array(z.object({ id: z.string(), name: z.string(), layout: z.string() })),
  flow: Texts,
  levelTypes: z.array(z.string().max(40)).max(8).optional(),
  systems: z.array(z.object({ name: z.string(), what: z.string() })),
  levels: z.object({ structure: z.string(), traversal: Texts, rooms: Texts }),
  support: z.array(Support),
});
export type GameReference = z.infer<typeof GameReference>;
