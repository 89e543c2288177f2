import { decodePng, encodePng } from "../files.ts";
import { synthesizeTerrain, type TerrainOptions } from "./atlas.ts";
import { type TerrainAtlas, terrainPreview } from "./islands.ts";

/** All that a game keeps of a terrain's drawing, as PNG files. */
type MadeTerrain = {
  atlas: Uint8Array;
  tile: number;
  /** The inside as one tile, and as it was drawn. */
  interior: Uint8Array;
  drawnInterior: Uint8Array;
  warnings: string[];
};

export async function makeTerrain(png: Uint8Array, tileSize: number, options: TerrainOptions): Promise<MadeTerrain> {
  const { tile, warnings, ...made } = synthesizeTerrain(await decodePng(png), tileSize, options);
  const [atlas, interior, drawnInterior] = await Promise.all([
    encodePng(made.atlas),
    encodePng(made.interior),
    encodePng(made.drawnInterior),
  ]);
  return { atlas, tile, interior, drawnInterior, warnings };
}

/** An island of each terrain, in one picture; null without any. */
export async function previewTerrain(
  atlases: readonly { png: Uint8Array; tile: number }[],
  options: { cell?: number; pixel?: boolean } = {},
): Promise<Uint8Array | null> {
  const sets = await Promise.all(
    atlases.map(async ({ png, tile }): Promise<TerrainAtlas> => ({ atlas: await decodePng(png), tile })),
  );
  const preview = terrainPreview(sets, options);
  return preview && encodePng(preview);
}
