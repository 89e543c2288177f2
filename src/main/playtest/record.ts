import { z } from "zod";
import type { ScenarioResult } from "../godot/runs/scenario.ts";
import type { LabStats } from "../imaging/light/look.ts";
import type { Exposure } from "../imaging/measures/screenshot.ts";
import type { Seam } from "../imaging/measures/seams.ts";
import type { HeardReport } from "../sound/listen.ts";

/**
 * What a play-test knows about one run. The harness inside the game reports the facts, on lines that the game's own code
 * may print as well: so each part is checked by itself, and what doesn't fit counts as not reported. A fact that is absent
 * gives no finding. Times are in seconds of the run, places on the screen in pixels of its picture, places in a level in
 * pixels of the game, colours "#rrggbb".
 */

function reported<T extends z.ZodType>(schema: T) {
  return schema.optional().catch(undefined);
}

/** A list without the entries that don't fit. */
function listOf<T extends z.ZodType>(schema: T) {
  const entries = (list: unknown[]) =>
    list.map((entry) => schema.safeParse(entry)).flatMap(({ success, data }) => (success ? [data as z.infer<T>] : []));
  return reported(z.array(z.unknown()).transform(entries));
}

const count = z.int().nonnegative();
const Point = z.tuple([z.number(), z.number()]);
const Size = Point;
const Rect = z.tuple([z.number(), z.number(), z.number(), z.number()]);

const Dip = z.object({
  from: z.number(),
  to: z.number(),
  /** Playback speed, 1 being normal. */
  pitch: z.number(),
  db: z.number(),
  /** The game's time scale meanwhile. */
  world: z.number(),
});

const Track = z.object({
  key: z.string(),
  from: z.number(),
  to: z.number().optional(),
  length: z.number(),
  /** The length of its loop, 0 when it has none. */
  loop: z.number().optional(),
  /** How often it came round in the run, and how many seconds apart. */
  loops: count.optional(),
  loop_every: z.number().optional(),
  dips: listOf(Dip),
});

const Sound = z.object({
  tracks: listOf(Track),
  silent: listOf(z.object({ key: z.string(), why: z.string() })),
  buses: listOf(z.object({ bus: z.string(), peak: z.number(), over: count })),
  played: z.record(z.string(), z.object({ first: z.number(), last: z.number() })).optional(),
});
export type SoundFacts = z.infer<typeof Sound>;

const Placed = z.object({ object: z.string(), id: z.string() });

const AreaFacts = z.object({
  darkness: reported(z.number()),
  ambient: reported(z.string()),
  light: reported(z.string()),
  light_angle: reported(z.number()),
  light_energy: reported(z.number()),
  shadow: reported(z.string()),
  haze: reported(z.number()),
  fog: reported(z.string()),
  vignette: reported(z.number()),
  grade: reported(
    z.object({ tint: z.string().optional(), saturation: z.number().optional(), contrast: z.number().optional() }),
  ),
});
export type AreaFacts = z.infer<typeof AreaFacts>;

const LightFacts = z.object({
  area_node: z.boolean().optional(),
  area: reported(AreaFacts),
  /** The path of a CanvasModulate that is the game's own. */
  foreign_modulate: reported(z.string()),
  darkness: reported(z.object({ on: z.boolean(), color: z.string().optional() })),
  /** What is wanted at all: `light` and `post` are false when they aren't. */
  render: reported(
    z.object({ light: z.boolean().optional(), post: z.boolean().optional(), glow: z.number().optional() }),
  ),
  main: reported(
    z.object({
      on: z.boolean().optional(),
      color: z.string().optional(),
      energy: z.number().optional(),
      angle: z.number().optional(),
      mask: z.int().optional(),
    }),
  ),
  look: reported(
    z.object({
      tint: z.string().optional(),
      saturation: z.number().optional(),
      contrast: z.number().optional(),
      vignette: z.number().optional(),
      glow: z.number().optional(),
    }),
  ),
  haze: listOf(z.object({ depth: z.string(), amount: z.number() })),
  contact_shadows: reported(z.object({ without: count, without_list: listOf(Placed) })),
});
export type LightFacts = z.infer<typeof LightFacts>;

const LevelFacts = z.object({
  key: z.string(),
  t: z.number(),
  /** Pixels of the game in one cell. */
  tile: reported(z.number().positive()),
  bounds: reported(Rect),
  /** `limits` are left, top, right and bottom; from 9,000,000 on there is none. */
  camera: reported(
    z.object({
      limits: Rect,
      view: Size,
      /** It never moved since the level began, and shows nothing outside it. */
      still: z.boolean().optional(),
    }),
  ),
  placements: reported(
    z.object({
      asked: count,
      missing: count,
      missing_list: listOf(Placed),
      outside: count.optional(),
      outside_list: listOf(Placed.extend({ at: Point })),
    }),
  ),
  /** Where the player starts, and how many solid cells overlap their body there. */
  spawn: reported(z.object({ inside: count, at: Point })),
  /** The harness measures no `holes` and no `light` yet: their findings wait for one that does. */
  holes: reported(z.object({ count, materials: z.record(z.string(), z.unknown()).optional(), at: listOf(Point) })),
  /** Pixels from the bottom of a drawn picture down to the ground: below 0 it is sunk into it. */
  grounding: listOf(Placed.extend({ gap: z.number(), layer: z.string().optional() })),
  light: reported(LightFacts),
});
export type LevelFacts = z.infer<typeof LevelFacts>;

export const RunFacts = z.object({
  /** `slow` frames took longer than 32 ms. */
  frames: reported(z.object({ count, slow: count, worst_ms: z.number() })),
  sound: reported(Sound),
  levels: listOf(LevelFacts),
  /** The player's highest jump. Absent when they never jumped. */
  jump: reported(z.object({ rise: z.number() })),
});
export type RunFacts = z.infer<typeof RunFacts>;

/** One thing drawn on the screen. */
const PieceFacts = z.object({
  name: z.string(),
  id: z.string().optional(),
  object: z.string().optional(),
  role: z.string(),
  layer: z.string().optional(),
  /** The res:// path of its picture file. */
  tex: z.string(),
  rect: Rect,
  /** Higher is drawn later, on top. */
  order: z.number(),
  turned: z.boolean().optional(),
  /** The part of its picture that is drawn. */
  region: Rect.optional(),
  flip_h: z.boolean().optional(),
  flip_v: z.boolean().optional(),
  /** Its number in the probe picture. */
  probe: count.optional(),
  /** Whether it is drawn with its light map. */
  lit: z.boolean().optional(),
  mask: z.int().optional(),
  blend: z.string().optional(),
});
export type PieceFacts = z.infer<typeof PieceFacts>;

/** Drawn from a picture file. The shadows and the glow that a game makes itself belong to its things, but aren't them. */
export function isPicture({ tex }: Pick<PieceFacts, "tex">): boolean {
  return /\.(?:png|jpe?g|webp|svg)$/i.test(tex);
}

const Control = z.object({
  path: z.string(),
  class: z.string(),
  text: z.string().optional(),
  rect: Rect,
  /** The share of it outside the screen. */
  out: z.number().optional(),
  /** The size that its text needs, when it doesn't fit. */
  cut: Size.optional(),
  /** The letters that its font can't write. */
  lacks: z.string().optional(),
});

/** Whether a control is there to be read, and nothing else. */
export function isLabel({ class: type }: Pick<z.infer<typeof Control>, "class">): boolean {
  return type === "Label" || type === "RichTextLabel";
}

const Edges = z.object({
  painted: listOf(
    z.object({
      material: z.string(),
      from: z.number(),
      to: z.number(),
      edge: z.number(),
      cap: z.tuple([z.number(), z.number()]).optional(),
      cap_png: z.string().optional(),
    }),
  ),
  backdrop: listOf(z.object({ depth: z.string(), boxes: listOf(Rect), repeat: z.number().optional() })),
  /** `rows` and `columns` are the lines of the grid that have tiles on both sides. */
  tiles: reported(
    z.object({
      origin: Point,
      size: Size,
      box: Rect.optional(),
      rows: z.array(z.number()).optional(),
      columns: z.array(z.number()).optional(),
      tex: z.string().optional(),
    }),
  ),
});

/** What was on the screen at one moment. */
export const ScreenFacts = z.object({
  /** The moment's name: "end", "aspect_…" for another shape of the window, "t" and the time, or a scenario's own. */
  shot: z.string(),
  t: z.number(),
  window: Size,
  image: reported(Size),
  bars: reported(z.object({ left: z.number(), right: z.number(), top: z.number(), bottom: z.number() })),
  aspect: reported(z.string()),
  controls: listOf(Control),
  pieces: listOf(PieceFacts),
  /** Whether the game stands still, asks something, has its camera on the way to the player, or fades out or in. */
  doing: reported(
    z.object({ paused: z.boolean(), menu: z.boolean(), coming: z.boolean(), fading: z.boolean().optional() }),
  ),
  /** The player is below the level. */
  fallen: reported(z.boolean()),
  scene: reported(
    z.object({
      scene: z.string(),
      lights: reported(z.object({ placed: count, max: count })),
      counts: reported(z.object({ lights: count, lights_on: count })),
      draw_calls: count.optional(),
    }),
  ),
  ui: listOf(Rect),
  edges: reported(Edges),
});
export type ScreenFacts = z.infer<typeof ScreenFacts>;

export type PieceMeasure = Pick<PieceFacts, "name" | "id" | "object" | "role" | "layer" | "tex"> & {
  /** How it differs from what surrounds it: in lightness, in colour, and in both. */
  around: { dL: number; dC: number; dE: number };
};

export type Cover = Pick<PieceFacts, "name" | "id" | "object" | "role" | "layer" | "rect"> & { share: number };

/** Whether a picture shows the game's world as it is played, so that its light and its player can be judged by it. */
export function isPlay({ doing }: ScreenFacts): boolean {
  return !doing?.paused && !doing?.menu && !doing?.fading;
}

/** What a screenshot shows. */
export type ShotMeasure = {
  shot: string;
  size: [width: number, height: number];
  exposure: Exposure;
  /** The share of it that is clearly lighter or darker than its ground, texts and buttons aside. */
  marks: number;
  play: LabStats | null;
  seams: Seam[];
  /** Lines like them, also shorter ones: the joints of a wall are as long as its stones are piled. */
  lines?: Seam[];
  pieces: PieceMeasure[];
  /** What covers the player, by the share of them that it hides. */
  player?: { name: string; around: PieceMeasure["around"]; rect: PieceFacts["rect"]; covered: Cover[] };
};

export type TextureMeasure = {
  tex: string;
  /** The pixels of its outline, and how many are tinted by the magenta that it was drawn on. */
  fringe: { count: number; edge: number };
  clear: number;
};

/** The design, as far as the findings ask for it. */
export type PlaytestDesign = {
  objects: Map<string, { name: string; kind: string; stands: boolean; lit: boolean }>;
  /** By the res:// path of each exported picture. `block` is a tile that is to be seen as one. */
  assets: Map<string, { kind: string; litPath?: string; fitted: boolean; cutout: boolean; block?: boolean }>;
  /** The height in pixels of the jumps that the levels are built for; 0 where nobody jumps. */
  jump: number;
  platformer: boolean;
};

export type ReplayCheck =
  | { same: true; hashes: number }
  | { same: false; hashes: number; from: number; parts: ("nodes" | "state" | "count")[]; nodes?: string[] };

/** How a run ended that didn't reach its end. */
export type RunEnding = {
  how: "crashed" | "hung" | "slow" | "quit" | "cut";
  at?: number;
  signal?: number;
  backtrace?: { fn: string; file: string; line: number }[];
};

export type Playtest = {
  facts?: RunFacts;
  screens: ScreenFacts[];
  finished: boolean;
  /** How long it was asked to run. */
  seconds: number;
  errors: string[];
  /** What came of the steps that it was played by. */
  scenario?: Pick<ScenarioResult, "finished" | "expects" | "timeouts" | "startProblem">;
  ended?: RunEnding;
  heard?: HeardReport;
  pictures?: ShotMeasure[];
  textures?: TextureMeasure[];
  design?: PlaytestDesign;
  /** The style frame's measure. */
  frame?: { play: LabStats | null };
  replay?: ReplayCheck;
  /** How the second run of a replay check ended, when it never came to its end. */
  replayEnded?: RunEnding;
};
