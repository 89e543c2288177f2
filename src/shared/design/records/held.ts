/*
 * Describes how an item is held from both sides: the grip on the item's sprite and the front hand
 * in each frame of the figure.
 */
import { z } from "zod";

export const HeldUse = z.enum(["swing", "thrust", "aim", "hold", "throw"]).describe("How a held item is used");
export type HeldUse = z.infer<typeof HeldUse>;

/**
 * Two points, the hand and the far end, give the item's direction and length as well as its
 * position.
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
 * With y pointing down, an angle of 90 is an arm hanging straight down.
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
