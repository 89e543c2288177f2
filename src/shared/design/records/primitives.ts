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

export const Origin = z.enum(["user", "ai"]).default("user").describe("Who made it: the user or the AI");
export type Origin = z.infer<typeof Origin>;

/** Carries no unit of its own: each field that uses it says whether it counts game px or fractions of a picture. */
export const Point = z.object({ x: z.number().describe("X"), y: z.number().describe("Y") }).describe("A point");
export type Point = z.infer<typeof Point>;

export const Size = z
  .object({ width: z.int().describe("Width in px"), height: z.int().describe("Height in px") })
  .describe("A size in px");
export type Size = z.infer<typeof Size>;
