/*
 * Describes where a background sits in a layered backdrop and how it moves, as schemas with the
 * types derived from them.
 */
import { z } from "zod";

export const BackdropDepth = z
  .enum(["sky", "far", "mid", "near", "front", "under", "stage"])
  .describe("A backdrop layer's depth");
export type BackdropDepth = z.infer<typeof BackdropDepth>;

/**
 * Only the depth is required; an omitted `scroll` stays undefined, leaving the default per depth
 * to the reader.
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
