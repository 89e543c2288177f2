/*
 * Holds small schemas for item grips, hand positions, lights, terrain atlases and backdrop layers.
 * Units differ between them: sprite pixels for grips and hands, cells for lights and shafts, and a
 * fraction of the screen for a backdrop's offset. Apart from the terrain pair, where a spec may
 * hold its sheet, they don't build on one another's records.
 */
import { z } from "zod";
import { Hex } from "./primitives.ts";

export const HeldUse = z.enum(["swing", "thrust", "aim", "hold", "throw"]).describe("How a held item is used");
export type HeldUse = z.infer<typeof HeldUse>;

/**
 * The two points together give the item's direction and reach: a hand at 4, 20 and a tip at 20, 20
 * make a level item 16 px long, pointing right. Both belong to the processed sprite, so they no
 * longer fit once that picture is cropped or scaled.
 */
export const Grip = z
  .object({
    x: z.number().describe("Hand position on the processed item sprite, px"),
    y: z.number().describe("Hand position on the processed item sprite, px"),
    tipX: z.number().describe("Far end (blade tip, muzzle), px"),
    tipY: z.number().describe("Far end (blade tip, muzzle), px"),
    source: z.enum(["auto", "user"]).describe("Detected or set by the user"),
  })
  .describe("Where an item is held");
export type Grip = z.infer<typeof Grip>;

/**
 * With y pointing down, angles grow clockwise on screen: a hand 10 px right of the shoulder and 10
 * px below it is at 45, and straight down is 90.
 */
export const HandFrame = z
  .object({
    x: z.number().describe("Front hand x in the processed frame, px"),
    y: z.number().describe("Front hand y in the processed frame, px"),
    angle: z.number().describe("Arm direction, shoulder to hand, degrees (y down)"),
    source: z.enum(["marker", "estimated", "user"]).describe("How it was found"),
  })
  .describe("The front hand in one animation frame");
export type HandFrame = z.infer<typeof HandFrame>;

/**
 * Each field has a default, so {} is a complete, steady light without shadows. An energy of 0 is
 * accepted and is not the same as unset, which gives 1.
 */
export const LightSpec = z
  .object({
    color: Hex.default("#ffd9a0").describe("Light colour"),
    radius: z.number().min(0.5).max(40).default(4).describe("Radius in cells"),
    energy: z.number().min(0).max(4).default(1).describe("Brightness"),
    flicker: z.number().min(0).max(1).default(0).describe("Flicker amount, 0-1"),
    shadow: z.boolean().default(false).describe("Casts shadows"),
  })
  .describe("A light");
export type LightSpec = z.infer<typeof LightSpec>;

/**
 * Only the start point must be given. The default width of 3 spreads to 4.8 cells at the far end.
 * The lean stops at 80 either way, so a beam always points somewhat downward.
 */
export const LightShaft = z
  .object({
    x: z.number().describe("Where the beam starts (the window or gap), cells from the level's left"),
    y: z.number().describe("Where the beam starts, cells from the level's top"),
    angle: z.number().min(-80).max(80).default(25).describe("Lean in degrees from straight down; positive leans right"),
    length: z.number().min(1).max(60).default(10).describe("How far it reaches, cells"),
    width: z.number().min(0.25).max(20).default(3).describe("Width at the start, cells; it widens to 1.6 times that"),
    color: Hex.default("#ffe7a3").describe("Light colour"),
    strength: z.number().min(0).max(1).default(0.35).describe("Brightness, 0-1"),
  })
  .describe("A light shaft");
export type LightShaft = z.infer<typeof LightShaft>;

const AtlasLayout = z.enum(["blob47", "corners16"]);

export const TerrainSheetRef = z
  .object({
    id: z.string().describe("images/<id>.terrain.png: 8 columns x 6 rows of tiles"),
    tile: z.int().describe("Texel size of one tile in the atlas"),
    layout: AtlasLayout.describe("Atlas layout"),
    source: z.enum(["synth", "drawn"]).describe("Synthesised from one image, or drawn"),
    createdAt: z.string().describe("When it was made"),
    painted: z
      .boolean()
      .optional()
      .describe(
        "Drawn for painted terrain: its strip is the top seen a little from above, with the walk line across its middle",
      ),
    look: z
      .literal("blend")
      .optional()
      .describe(
        "How its edges are cut: blend (a top-down floor's ragged edge over the ground beside it, no outline); unset, outlined",
      ),
  })
  .describe("An autotile atlas");
export type TerrainSheetRef = z.infer<typeof TerrainSheetRef>;

/**
 * A sheet carries its own layout beside this one, and the schema doesn't compare the two.
 */
export const TerrainSpec = z
  .object({
    layout: AtlasLayout.default("blob47").describe("Autotile layout; corners16 arrives in M2"),
    cap: z
      .string()
      .max(200)
      .optional()
      .describe('Surface detail on exposed tops and edges, e.g. "short grass with a few flowers"'),
    sheet: TerrainSheetRef.optional().describe("The made atlas"),
  })
  .describe("An autotiled (blob47) material texture");
export type TerrainSpec = z.infer<typeof TerrainSpec>;

export const BackdropDepth = z
  .enum(["sky", "far", "mid", "near", "front", "under", "stage"])
  .describe("A backdrop layer's depth");
export type BackdropDepth = z.infer<typeof BackdropDepth>;

/**
 * scroll is left unset rather than defaulted here, since its fallback depends on depth; 0 is a
 * value of its own. A y of 0.25 on a screen 720 px high is an offset of 180 px.
 */
export const BackdropLayerSpec = z
  .object({
    depth: BackdropDepth,
    scroll: z.number().min(0).max(2).optional().describe("Parallax factor; default per depth"),
    y: z.number().min(-1).max(1).optional().describe("Vertical offset, fraction of the screen height"),
    autoscroll: z.number().min(-200).max(200).optional().describe("Drift in px/s"),
  })
  .describe("This background's place in a backdrop set");
export type BackdropLayerSpec = z.infer<typeof BackdropLayerSpec>;
