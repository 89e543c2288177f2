import { z } from "zod";

export const NodeKind = z
  .enum(["character", "creature", "item", "prop", "tile", "environment", "vehicle", "ui", "effect", "other"])
  .describe("What kind of thing an object is");
export type NodeKind = z.infer<typeof NodeKind>;

export const AssetFormat = z
  .enum(["sprite", "tile", "background"])
  .describe("What an object becomes: a cut-out sprite, a repeating tile, or a background");
export type AssetFormat = z.infer<typeof AssetFormat>;

/** Down is towards the camera, side is facing right (left is its mirror image), up is away from the camera. */
export const Facing = z.enum(["down", "side", "up"]).describe("Which way a sprite faces");
export type Facing = z.infer<typeof Facing>;

/** The order in which a directional object is drawn and exported. */
export const FACINGS: readonly Facing[] = Facing.options;

export const SpriteStyle = z
  .enum(["pixel-hd", "pixel-16", "pixel-8", "painted", "ink", "cartoon", "sketch", "flat", "custom"])
  .describe("The look every sprite is drawn in");
export type SpriteStyle = z.infer<typeof SpriteStyle>;

export const Behavior = z
  .enum([
    // world and story
    "none",
    "door",
    "sign",
    "talk",
    "save_point",
    "checkpoint",
    "switch",
    "trigger",
    // level objects
    "gate",
    "mover",
    "crumble",
    "hazard",
    "breakable",
    "grant",
    // economy and enemies
    "pickup",
    "chest",
    "shop",
    "enemy",
    // portals
    "travel",
    // reserved: the game does not act on it yet
    "spawner",
  ])
  .describe("What the game attaches to this object's placements");
export type Behavior = z.infer<typeof Behavior>;
