/*
 * Describes the tile atlas made for a terrain material and the settings kept with it.
 */
import { z } from "zod";

/**
 * One enum serves both schemas, so a sheet and its spec accept the same layouts.
 */
const AtlasLayout = z.enum(["blob47", "corners16"]);

/**
 * A tile of 32 gives an atlas of 256 by 192 texels; the 48 cells hold blob47's 47 tiles with one
 * to spare.
 */
export const TerrainSheetRef = z
  .object({
    id: z.string().describe("images/<id>.terrain.png: 8 columns x 6 rows of tiles"),
    tile: z.int().describe("Texel size of one tile in the atlas"),
    layout: AtlasLayout.describe("Atlas layout"),
    source: z.enum(["synth", "drawn"]).describe("Synthesised from one image, or drawn"),
    createdAt: z.string().describe("When it was made"),
    painted: z
      .boolean()
      .optional()
      .describe(
        "Drawn for painted terrain: its strip is the top seen a little from above, with the walk line across its middle",
      ),
    look: z
      .literal("blend")
      .optional()
      .describe(
        "How its edges are cut: blend (a top-down floor's ragged edge over the ground beside it, no outline); unset, outlined",
      ),
  })
  .describe("An autotile atlas");
export type TerrainSheetRef = z.infer<typeof TerrainSheetRef>;

/**
 * Only layout has a default: an empty object parses to "blob47" with no cap and no sheet.
 */
export const TerrainSpec = z
  .object({
    layout: AtlasLayout.default("blob47").describe("Autotile layout; corners16 arrives in M2"),
    cap: z
      .string()
      .max(200)
      .optional()
      .describe('Surface detail on exposed tops and edges, e.g. "short grass with a few flowers"'),
    sheet: TerrainSheetRef.optional().describe("The made atlas"),
  })
  .describe("An autotiled (blob47) material texture");
export type TerrainSpec = z.infer<typeof TerrainSpec>;
