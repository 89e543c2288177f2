/*
 * Describes the look of a game: the settings images are drawn by, a moodboard of placed pictures,
 * and snapshots, each a trial look with its own pictures. Style is the root that gathers the
 * others. It parses from an empty object: lists and plain settings get defaults, while choices
 * still open, such as preset and camera, stay unset. Snapshot repeats some of Style's fields, so a
 * trial look can be kept beside the one in use.
 */
import { z } from "zod";
import { ImageRef } from "./image.ts";
import { Hex, SpriteStyle } from "./primitives.ts";
import { ScaleContract } from "./scale-contract.ts";
import { UiTheme } from "./ui-theme.ts";

export const Camera = z.enum(["top-down", "side", "isometric", "front"]).describe("How the game sees its world");
export type Camera = z.infer<typeof Camera>;

/**
 * Each text falls back to an empty string, so an empty object gives a bible of three blank texts,
 * which is not the same as an unset bible in Style.
 */
export const ArtBible = z.object({
  line: z
    .string()
    .max(240)
    .default("")
    .describe('Outlines and line weight, e.g. "dark brown outlines, 2 px, thinner on inner details"'),
  shading: z
    .string()
    .max(240)
    .default("")
    .describe('How forms are shaded, e.g. "two flat tones per colour, no gradients"'),
  proportions: z
    .string()
    .max(240)
    .default("")
    .describe('Body proportions and shapes, e.g. "heads a third of the body, chunky hands and boots"'),
});
export type ArtBible = z.infer<typeof ArtBible>;

/**
 * Only the width is stored; the height comes from the picture's proportions, so a 480 by 240
 * picture at the default w of 240 is 120 high. x and y have no limits, so a pin may sit at a
 * negative position.
 */
export const MoodPin = z
  .object({
    id: z.string().describe("Id"),
    image: ImageRef.describe("The picture"),
    x: z.number().default(0).describe("Board x"),
    y: z.number().default(0).describe("Board y"),
    w: z.number().min(24).max(4000).default(240).describe("Width on the board (its height follows the picture)"),
    note: z.string().max(200).default("").describe("What the user likes about it"),
    source: z.string().max(200).optional().describe("Where it came from: a library game, a file, a link"),
    frame: z
      .boolean()
      .optional()
      .describe(
        "This game's own screenshot of play (generate_style_frame): every picture is drawn to fit it; the newest one leads",
      ),
  })
  .describe("A picture on the moodboard");
export type MoodPin = z.infer<typeof MoodPin>;

/**
 * "as const" keeps the literal names, which SnapshotShot's enum needs for its type; without it
 * kind would be typed as any string.
 */
export const SNAPSHOT_SHOTS = ["title", "level", "cast", "ui", "moment"] as const;

export const SnapshotShot = z
  .object({
    kind: z.enum(SNAPSHOT_SHOTS).describe("What it shows"),
    caption: z.string().max(200).default("").describe("What it shows, in a line (the level, the moment)"),
    image: ImageRef.optional().describe("The picture; unset while it's being drawn or when it failed"),
  })
  .describe("One picture of a snapshot");
export type SnapshotShot = z.infer<typeof SnapshotShot>;

/**
 * These limits are tighter than Style's own: palette stops at 16 colours and references at 8,
 * where Style sets no cap. A style with 17 colours can't be copied into a snapshot as it is,
 * because the parse fails.
 */
export const Snapshot = z
  .object({
    id: z.string().describe("Id"),
    name: z.string().min(1).max(60).describe('The look\'s name, e.g. "Candlelit painted"'),
    preset: SpriteStyle.optional().describe("The sprite style it's drawn in"),
    direction: z.string().max(2000).default("").describe("Notes on the look (what makes it this look)"),
    palette: z.array(Hex).max(16).default([]).describe("Palette colours"),
    references: z.array(ImageRef).max(8).default([]).describe("Pictures it was drawn after (library images, uploads)"),
    shots: z.array(SnapshotShot).max(6).default([]).describe("Its pictures"),
    createdAt: z.string().describe("When it was made"),
  })
  .describe("A snapshot: what the game could look like in one look, as a few illustrative pictures");
export type Snapshot = z.infer<typeof Snapshot>;

/**
 * prefault sends the empty object through ScaleContract, which fills its nested defaults; default
 * would hand {} back unparsed, without player and movement. fit has no default because unset and 0
 * differ: with the game's screenshot on the moodboard, unset counts as 0.5 while 0 leaves pieces
 * as drawn. snapshot is a bare string, not checked against the entries of snapshots, and a 13th
 * snapshot fails the whole parse.
 */
export const Style = z
  .object({
    preset: SpriteStyle.optional().describe("The look every sprite is drawn in; unset until the user picks one"),
    camera: Camera.optional().describe(
      "How the game sees its world (the angle sprites are drawn from); unset until the user picks one",
    ),
    direction: z.string().default("").describe("Notes on the look every generated image follows (markdown)"),
    palette: z.array(Hex).default([]).describe("Palette colours"),
    references: z.array(ImageRef).default([]).describe("Style reference images"),
    quality: z.enum(["high", "draft"]).default("high").describe("high: detailed art; draft: quick and cheap"),
    scale: ScaleContract.prefault({}).describe("The scale contract: tile size, view, player size and movement numbers"),
    backdropReferences: z.boolean().default(false).describe("Attach style references to backdrop prompts"),
    reference: z
      .string()
      .max(60)
      .optional()
      .describe('The game reference this game follows, by its id, e.g. "action-roguelite-1"'),
    ui: UiTheme.optional().describe("The UI look: fonts and panel style for menus, HUD and dialogue"),
    bible: ArtBible.optional().describe("The art bible: line, shading and proportions every picture is drawn with"),
    moodboard: z
      .array(MoodPin)
      .max(200)
      .default([])
      .describe("The moodboard: pictures the user likes for the game's vibe, placed freely"),
    snapshots: z
      .array(Snapshot)
      .max(12)
      .default([])
      .describe("Looks tried as snapshots: pictures of what the game could look like"),
    snapshot: z
      .string()
      .optional()
      .describe("The snapshot in use: its look and pictures steer every image (its pictures are style references)"),
    fit: z
      .number()
      .min(0)
      .max(1)
      .optional()
      .describe(
        "How far the game's objects, tiles and painted ground are pulled toward the colours and values of its screenshot (the moodboard's look), so pieces drawn one at a time sit in one scene: 0 as drawn, 1 all the way; characters and items get less. Unset: 0.5 when the moodboard has the game's screenshot, else 0. Pixel art is never fitted",
      ),
  })
  .describe("The game's look");
export type Style = z.infer<typeof Style>;
