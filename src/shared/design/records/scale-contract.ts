/*
 * Defines the numbers that tie a game's world together: the size of a cell, how much of the world
 * is seen, and how big the player is and how it moves. Distances are in cells, so they hold when
 * `tile`, the px per cell, changes. Most numbers may be left unset, and parsing doesn't fill them
 * in.
 */
import { z } from "zod";
import { CondSrc, Key } from "./primitives.ts";

export const ViewPreset = z
  .enum(["close", "medium", "wide", "vast"])
  .describe("How much world the screen shows: close 20x11, medium 30x17, wide 40x22, vast 60x34 cells");
export type ViewPreset = z.infer<typeof ViewPreset>;

export const MoveMode = z.enum(["platformer", "topdown", "free"]).describe("How the player moves");
export type MoveMode = z.infer<typeof MoveMode>;

export const AbilityKind = z
  .enum(["air_jump", "dash", "wall_jump", "wall_cling", "roll", "swim", "glide", "ledge_grab", "slam", "other"])
  .describe(
    "What an ability does to movement; slam = down + attack in the air drops fast and hits around the landing (side view only); other = a key-only ability (breaks dive floors, lights dark rooms)",
  );
export type AbilityKind = z.infer<typeof AbilityKind>;

/**
 * The numbers in brackets in the description of `value` aren't applied by parsing: a dash without
 * a value keeps it undefined. `air` and `unlock` are filled in, the latter by the default that
 * comes with CondSrc.
 */
export const Ability = z
  .object({
    key: Key.describe('Ability key, e.g. "claw", "dash", "double_jump", "dive"'),
    kind: AbilityKind,
    name: z.string().max(40).default("").describe("Display name"),
    value: z
      .number()
      .min(0)
      .max(40)
      .optional()
      .describe(
        "air_jump: extra jumps (1); dash/roll: cells (4); wall_jump: widest shaft in cells (4); glide: fall speed in cells/s (3); slam: blast radius in cells (2)",
      ),
    air: z.boolean().default(true).describe("dash/roll: usable in the air"),
    unlock: CondSrc.describe('When it is available: "" = always; else a Cond, e.g. "$has_claw"'),
  })
  .describe("A movement ability");
export type Ability = z.infer<typeof Ability>;

const PlayerSize = z.object({
  object: z.string().optional().describe("Board id of the player; unset = the first character"),
  w: z.number().min(0.25).max(8).optional().describe("Player body (hitbox) width in cells"),
  h: z.number().min(0.25).max(12).optional().describe("Player body (hitbox) height in cells"),
});

/**
 * The entries are the `key` of abilities, not their `kind`; parsing doesn't look them up.
 */
const AbilityProfile = z.object({
  id: Key.describe("Profile id"),
  abilities: z.array(Key).max(16).describe("Ability keys in this set"),
});

/**
 * Gravity and jump velocity have no field, as they follow from two others under constant gravity.
 * A jump of 4 cells that takes 0.4 s to the top needs 2 * 4 / 0.16 = 50 cells/s² and starts at 2 *
 * 4 / 0.4 = 20 cells/s.
 */
const Movement = z.object({
  mode: MoveMode.optional().describe("unset: side camera = platformer, else topdown"),
  jumpHeight: z.number().min(0.5).max(40).optional().describe("Jump height in cells"),
  jumpDistance: z.number().min(0.5).max(60).optional().describe("Running jump distance in cells, same-height landing"),
  runSpeed: z.number().min(0.5).max(60).optional().describe("Run speed in cells per second"),
  timeToApex: z.number().min(0.1).max(2).optional().describe("Seconds to the top of a jump"),
  maxDrop: z.number().min(1).max(200).optional().describe("Cells a validator allows falling"),
  abilities: z
    .array(Ability)
    .max(16)
    .default([])
    .describe("Abilities: the one source for validators, the world solver and controllers"),
  profiles: z.array(AbilityProfile).max(8).default([]).describe("Named ability sets for checks"),
});

/**
 * `{}` parses to an empty `player` and a `movement` with empty `abilities` and `profiles`, so both
 * lists can be looped over without a check. That depends on prefault, which parses its {}.
 */
export const ScaleContract = z
  .object({
    view: ViewPreset.optional().describe("How much world the screen shows; unset = the camera's default"),
    viewRows: z.number().min(6).max(80).optional().describe("Custom rows visible; wins over view"),
    tile: z.int().min(8).max(128).optional().describe("Game px per cell; pixel styles default to their texel size"),
    player: PlayerSize.prefault({}).describe("The player's size"),
    movement: Movement.prefault({}).describe("Movement numbers"),
  })
  .describe("The scale contract: tile size, view, player size, movement and abilities");
export type ScaleContract = z.infer<typeof ScaleContract>;

/** A mechanic's own numbers may not use these keys, or the game would hold two values for one thing. */
export const SCALE_OWNED_KEYS: readonly string[] = [
  "jump_height",
  "jump_distance",
  "run_speed",
  "time_to_apex",
  "max_drop",
  "gravity",
  "jump_velocity",
  "air_jumps",
  "dash_cells",
];
