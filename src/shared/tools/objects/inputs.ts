/** What the object tools take: an object's own fields and its animations, each without the defaults of the design. */
import { z } from "zod";
import { videoOnly } from "../../brief/animation-methods.ts";
import { Animation, AnimEvent, MOTION_MOVES } from "../../design/records/animation.ts";
import { BoardNode } from "../../design/records/node.ts";
import { AssetFormat, Hex, NodeKind, SpriteStyle } from "../../design/records/primitives.ts";
import { BackdropLayerSpec, LightSpec, TerrainSpec } from "../../design/records/traits.ts";
import { DEFAULT_ARTIST_CENTS, priceMark } from "../../planning/prices.ts";
import { TOLD_ELSEWHERE } from "../tool.ts";

const Colour = Hex.describe("#rrggbb");

/** Stands in the description of the tools that cut an object's concept up. */
export const CONCEPT_FIRST = `An object without a concept, or with one that can't be cut (no plain background, or a top-down character without its three views), gets a concept drawn first: one more image, ${priceMark(DEFAULT_ARTIST_CENTS.key)}; the one it replaces is kept as a version. Say so, with both prices, before you start.`;

const TILING =
  "Tiles: floor covers the ground and repeats; piece is set down like a block; marking (bay lines, arrows, lettering) too, but as paint only, over the floor";
const HOW_IT_PLAYS =
  "How it plays: what it is and does, in plain words (player: movement, attacks, controls; enemy: movement, fighting; item: its use). Its mechanics follow from this";
const LOOKS_LIKE = "Looks like: one or two plain sentences on the concept: silhouette, key features, colours";
const ANIMATE_BY = videoOnly()
  ? "Only video for now: a clip an animation, priced by view_object"
  : 'rig: a cut-out rig, one image of parts, after which every move is free (a top-down character\'s faces front, side and back); frames: drawn frames; video: cut from clips, one an animation, the most natural but dearer (view_object has the price). Cleared, characters and creatures go by rig unless the game is pixel art or they have drawn frames from above; add_stage and remove_stage with "rig" do the same and tell what is lost';

export const ANIMATION_INPUT = z.object({
  name: Animation.shape.name.describe("idle, walk, attack, use, walk_up…"),
  description: z
    .string()
    .optional()
    .describe(
      "One short, physical sentence of what the body does on the spot, never about the held item. Idles keep the feet planted, with small motion; walks and runs stay in place at an even pace; attacks and hurts are one move. No bounce or hop in idles and walks, no camera motion, effects, other characters, or props the body doesn't hold. Left out, a common name gets its own",
    ),
  userWording: z
    .boolean()
    .optional()
    .describe("Only when the user dictated exactly this description: it then passes the check of its words"),
  frames: Animation.shape.frames.unwrap().optional().describe("How many frames; above 8 they're drawn as two strips"),
  fps: Animation.shape.fps.unwrap().optional(),
  loop: Animation.shape.loop
    .unwrap()
    .optional()
    .describe(
      "true for cycles (idle, walk), false for what plays once (attack, death); left out, a new one's name tells",
    ),
  events: z
    .array(AnimEvent)
    .max(15)
    .optional()
    .describe(
      "What happens on which frame: hit on the impact and hit_end after it, step on each footfall, release as a shot leaves. Replaces the stored list",
    ),
  use: z
    .boolean()
    .optional()
    .describe("An item-use animation: the held item follows the arm. One serves all held items"),
  holds: Animation.shape.holds.describe("How long each frame lasts, times its length: 3 lingers on the anticipation"),
  move: z
    .enum(MOTION_MOVES)
    .optional()
    .describe(
      "Characters: the built-in move that its clip follows, fitted to the body (a boxer's attack might be punch). Left out: the one its name says (attack is a sword slash), or the move it has. The user's own moves are picked in the app",
    ),
});

/** Left out, each keeps its default, or its value in a change. */
const OBJECT_FIELDS = {
  cells: BoardNode.shape.cells.describe(
    "Height in cells (ground tiles): player 2 to 3, top-down 1.5 to 2; items up to 1; enemies measured against the player. Default by kind; tiles go by footprint",
  ),
  size: BoardNode.shape.size.describe("UI only: height in screen px"),
  hands: BoardNode.shape.hands.describe(
    "Characters. empty (default): the game puts held items in the hand; drawn: one fixed item is part of the art",
  ),
  held: BoardNode.shape.held.describe("Items carried in the hand: how they're used"),
  grip: z
    .object({ x: z.number(), y: z.number(), tipX: z.number(), tipY: z.number() })
    .optional()
    .describe("Held items: hand (x, y) and far end (blade tip, muzzle), px on the sprite; normally detected"),
  backdrop: z
    .object({
      depth: BackdropLayerSpec.shape.depth.describe("under: top-down; stage: front view"),
      scroll: BackdropLayerSpec.shape.scroll.describe("Parallax factor"),
      y: BackdropLayerSpec.shape.y.describe("Shift, in screen heights"),
      autoscroll: BackdropLayerSpec.shape.autoscroll.describe("Drift, px/s"),
    })
    .optional()
    .describe("Backgrounds: its layer in a backdrop set; no ground or props in the picture"),
  terrain: z
    .object({
      layout: TerrainSpec.shape.layout.unwrap().optional(),
      cap: TerrainSpec.shape.cap.describe("Detail on exposed tops and edges: short grass, a few flowers"),
    })
    .optional()
    .describe("Tiles: an autotiled ground"),
  light: z
    .object({
      color: Colour.optional(),
      radius: LightSpec.shape.radius.unwrap().optional().describe("Cells"),
      energy: LightSpec.shape.energy.unwrap().optional(),
      flicker: LightSpec.shape.flicker.unwrap().optional(),
      shadow: z.boolean().optional(),
    })
    .optional()
    .describe("The light it gives off"),
  style: z
    .object({
      preset: z.enum(SpriteStyle.options).optional(),
      direction: z.string().max(2000).optional().describe("Notes on its look, in place of the game's"),
      palette: z.array(Colour).max(16).optional(),
    })
    .optional()
    .describe("A style of its own over the game's (a flat UI element, a boss's palette); shows once redrawn"),
  animateBy: BoardNode.shape.animateBy.describe(ANIMATE_BY),
  humanoid: BoardNode.shape.humanoid.describe(
    "Creatures need it, and a hero who's a dog. true: a person's shape, upright with two legs and two arms (zombie, knight), with motion-captured moves; false: any other (drone, slime, dog)",
  ),
};

export const OBJECT_INPUT = z.object({
  name: z.string().min(1).max(60),
  kind: z.enum(NodeKind.options),
  description: z.string().describe(HOW_IT_PLAYS),
  imagePrompt: z.string().describe(LOOKS_LIKE),
  format: z.enum(AssetFormat.options).optional(),
  footprint: z
    .object({ w: z.int().min(1).max(16), h: z.int().min(1).max(16) })
    .optional()
    .describe("Tiles: cells covered (2x2 floor, 1x3 wall)"),
  solid: z.boolean().optional().describe("Blocks the way"),
  tiling: BoardNode.shape.tiling.describe(TILING),
  ...OBJECT_FIELDS,
  animations: z
    .array(ANIMATION_INPUT)
    .max(16)
    .optional()
    .meta({ description: "As in set_animation", ...TOLD_ELSEWHERE }),
});

/** What a change of an object may take away. */
export const CLEARABLE = [
  "size",
  "cells",
  "hands",
  "held",
  "grip",
  "backdrop",
  "terrain",
  "light",
  "style",
  "footprint",
  "tiling",
  "format",
  "animateBy",
] as const;
