/*
 * Defines the record of one object on the board: its identity, its look, its size in the game, its
 * pictures and how it animates. Most choices are optional without a default, and there unset has a
 * meaning of its own, which often depends on `kind` or on the game's style. Parsing leaves such a
 * field undefined, and the code that reads the record has to work out the fallback. Text and lists
 * mostly default to empty instead, so they can be read without a check.
 */
import { z } from "zod";
import { Animation } from "./animation.ts";
import { ImageRef } from "./image.ts";
import { AssetFormat, FileKey, Hex, Key, NodeKind, SpriteStyle } from "./primitives.ts";
import { Rig } from "./rig.ts";
import { BackdropLayerSpec, Grip, HeldUse, LightSpec, TerrainSpec } from "./traits.ts";

/** Each field overrides the game's style for one object. */
export const LocalStyle = z
  .object({
    preset: SpriteStyle.optional().describe("Its own sprite style; unset: the game's"),
    direction: z
      .string()
      .default("")
      .describe("Notes on its look (markdown), used instead of the game's notes; empty: the game's"),
    palette: z.array(Hex).optional().describe("Its own colours; unset: the game's"),
    references: z
      .array(ImageRef)
      .default([])
      .describe("Its own style references, used instead of the game's; none: the game's"),
  })
  .describe("An object's own style");
/**
 * Two kinds of fallback meet here. `preset` and `palette` are undefined when the game's are to be
 * used, while `direction` and `references` are there after parsing, and being empty is what means
 * the game's. An empty `palette` array is therefore not the same as an unset one.
 */
export type LocalStyle = z.infer<typeof LocalStyle>;

/**
 * Only `id`, `key` and `name` are required: with just those, `kind` becomes "other", both texts
 * become "" and the three lists become []. Fields are checked one by one, so a field meant for
 * tiles also parses on a character, and `size` and `cells` can both be set. `versions` and
 * `sheetVersions` refuse a ninth picture, and the whole record with it; `kept` cuts its result to
 * the same 8, so the two limits have to change together.
 */
export const BoardNode = z
  .object({
    id: z.string().describe("Id"),
    key: FileKey.describe("Stable file and code handle, set from the name when added; renames don't change it"),
    name: z.string().min(1).max(60).describe("Name"),
    kind: NodeKind.default("other").describe(
      "What kind of thing it is: character, creature, item, prop, tile, environment, vehicle, ui, effect or other",
    ),
    description: z.string().default("").describe("How it plays: what it is and does in the game, in words"),
    imagePrompt: z.string().default("").describe("What the sprite shows; falls back to the description"),
    format: AssetFormat.optional().describe(
      "Unset: a background for environments, a tile for tiles, a sprite for everything else",
    ),
    size: z.int().min(4).max(2048).optional().describe("UI: on-screen height in screen px; other objects use cells"),
    cells: z.number().min(0.25).max(24).optional().describe("On-screen height in grid cells; wins over size"),
    footprint: z
      .object({
        w: z.int().min(1).max(16).describe("Cells wide"),
        h: z.int().min(1).max(16).describe("Cells tall"),
      })
      .optional()
      .describe("Grid pieces: cells wide and tall"),
    solid: z.boolean().optional().describe("Blocks movement in levels"),
    tiling: z
      .enum(["floor", "piece", "marking"])
      .optional()
      .describe(
        "Tiles: floor fills the ground layer; piece is placed like a block; marking is paint on the floor, drawn as the paint alone",
      ),
    animations: z.array(Animation).default([]).describe("Animations"),
    image: ImageRef.optional().describe("The object's image"),
    hands: z
      .enum(["empty", "drawn"])
      .optional()
      .describe('Unset = "empty" for characters, "drawn" for everything else'),
    held: HeldUse.optional().describe("This item is held in the hand and used this way"),
    grip: Grip.optional().describe("Where the item is held"),
    backdrop: BackdropLayerSpec.optional().describe("Backgrounds: its depth in a backdrop set"),
    terrain: TerrainSpec.optional().describe("Tiles: an autotiled (blob47) material texture"),
    light: LightSpec.optional().describe("Every placement of this object emits this light"),
    rig: Rig.optional().describe(
      "Characters and creatures with a rig are drawn as separate parts and animated by posing them",
    ),
    animateBy: z
      .enum(["rig", "frames", "video"])
      .optional()
      .describe(
        "How it animates: a cut-out rig of parts, drawn frames, or frames cut from video clips. Unset: rigs for side-view characters and creatures outside pixel art",
      ),
    humanoid: z
      .boolean()
      .optional()
      .describe(
        "A person's body (upright, two arms, two legs), so its moves are made from the mocap library; false: any other, with moves from video clips. Unset: characters have one, creatures don't",
      ),
    style: LocalStyle.optional().describe("Its own style (local); unset: drawn in the game's style (global)"),
    versions: z.array(ImageRef).max(8).default([]).describe("Its earlier concepts, newest first, kept to go back to"),
    sheet: ImageRef.optional().describe(
      "Characters and creatures: its concept sheet (front, three-quarter, side and back views); the sprite and animations follow it",
    ),
    sheetVersions: z.array(ImageRef).max(8).default([]).describe("Its earlier concept sheets, newest first"),
    from: z
      .object({
        kind: z.enum(["character", "lore"]).describe("A character or a world entry of the Story tab"),
        key: Key.describe("Its key"),
        image: ImageRef.optional().describe("The concept art it's drawn after"),
      })
      .optional()
      .describe("What it was sent to the Library from (the Story tab): its art is drawn after that concept art"),
  })
  .describe("An object on the board");
/**
 * `key` and `from.key` follow different rules: the first may start with a digit and run to 80
 * characters, the second starts with a letter and ends at 48.
 */
export type BoardNode = z.infer<typeof BoardNode>;
