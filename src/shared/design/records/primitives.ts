import { z } from "zod";

export const Hex = z
  .string()
  .regex(/^#[0-9a-fA-F]{6}$/, "a hex colour like #7ac74f")
  .describe("A hex colour like #7ac74f");

/** Names what lives only in the design and the game's code. */
export const Key = z
  .string()
  .regex(/^[a-z][a-z0-9_]{0,47}$/, "lowercase snake_case, e.g. red_vial")
  .describe("A stable lowercase snake_case handle, e.g. red_vial");

/** Names what becomes a file name or an identifier in the game project. */
export const FileKey = z
  .string()
  .regex(/^[a-z0-9][a-z0-9_]{0,79}$/, "lowercase snake_case file name, e.g. crossroads_07")
  .describe("A lowercase snake_case file handle, e.g. crossroads_07");

/** An expression of the game's condition language; the studio never evaluates it. */
export const CondSrc = z.string().max(2000).default("").describe("A Cond expression; empty means always true");

/** What happens then, as calls in the game's own words; the studio never runs it. */
export const EffectsSrc = z.string().max(4000).default("").describe("Effects in call syntax; empty means none");

export const Origin = z.enum(["user", "ai"]).default("user").describe("Who made it: the user or the AI");
export type Origin = z.infer<typeof Origin>;

/** Carries no unit of its own: each field that uses it says whether it counts game px or fractions of a picture. */
export const Point = z.object({ x: z.number().describe("X"), y: z.number().describe("Y") }).describe("A point");
export type Point = z.infer<typeof Point>;

export const Size = z
  .object({ width: z.int().describe("Width in px"), height: z.int().describe("Height in px") })
  .describe("A size in px");
export type Size = z.infer<typeof Size>;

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

/** For a record or a tool that gives an object's placements a behaviour. None has such a field yet. */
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
