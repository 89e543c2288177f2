/*
 * Checks two sorts of light: one with a radius, whose fields all have defaults, so `{}` parses to
 * a complete light, and a slanted beam. A number outside its range is refused, not clamped.
 */
import { z } from "zod";
import { Hex } from "./primitives.ts";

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
 * `x` and `y` have no default, so a shaft must say where it starts. The angle stops at 80 degrees
 * either way, which keeps the beam pointing downwards. The default width of 3 cells widens to 4.8.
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
