import type { Camera } from "../../../shared/design/records/style.ts";
import { isPixelArt } from "../../../shared/look/styles.ts";
import type { ScaledStyle } from "../../../shared/scale/resolve.ts";
import { tileSize } from "../../../shared/scale/sizes.ts";
import type { PicturePool } from "../pool.ts";
import type { TerrainBlend, TerrainOptions } from "./atlas.ts";
import type { MadeTerrain } from "./jobs.ts";
import type { TerrainView } from "./texels.ts";

export function terrainView({ camera }: { camera?: Camera }): TerrainView {
  return camera === "side" || camera === "front" ? "side" : "top";
}

/** The side of an atlas's tiles. Smooth art is drawn at twice the game's size. */
export function terrainTileSize(style: ScaledStyle): number {
  return Math.max(8, Math.min(128, Math.round(tileSize(style) * (isPixelArt(style) ? 1 : 2))));
}

export type TerrainJob = { node: { id: string }; blend?: TerrainBlend };

type TerrainRun<Job extends TerrainJob> = Omit<TerrainOptions, "blend"> & {
  jobs: readonly Job[];
  tile: number;
  /** How many are drawn at once. */
  concurrency?: number;
  prompt(job: Job): string | Promise<string>;
  /** Gives the drawing as a PNG. */
  draw(job: Job, prompt: string): Promise<Uint8Array>;
  save(job: Job, made: MadeTerrain & { prompt: string; source: Uint8Array }): Promise<void>;
};

export type TerrainResult = { id: string } & ({ ok: true; warnings?: string[] } | { ok: false; error: string });

/** Draws several terrains, some at a time, and hands each over as soon as it is cut. One that fails stops no other. */
export async function generateTerrainSet<Job extends TerrainJob>(
  pictures: Pick<PicturePool, "run">,
  { jobs, tile, view, pixel, concurrency = 4, prompt, draw, save }: TerrainRun<Job>,
): Promise<TerrainResult[]> {
  const one = async (job: Job): Promise<TerrainResult> => {
    const { id } = job.node;
    try {
      const words = await prompt(job);
      const source = await draw(job, words);
      const made = await pictures.run("makeTerrain", source, tile, { view, pixel, blend: job.blend });
      await save(job, { ...made, prompt: words, source });
      return { id, ok: true, ...(made.warnings.length > 0 && { warnings: made.warnings }) };
    } catch (error) {
      return { id, ok: false, error: (error as Error).message };
    }
  };
  const results: TerrainResult[] = [];
  const size = Math.max(1, concurrency);
  for (let first = 0; first < jobs.length; first += size) {
    results.push(...(await Promise.all(jobs.slice(first, first + size).map(one))));
  }
  return results;
}
