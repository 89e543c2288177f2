import type { Rgb } from "../../../shared/pictures/colours.ts";
import { cellSpan } from "../../../shared/pictures/pixel-art.ts";
import { filledRaster, paste, type Raster } from "../../../shared/pictures/raster.ts";
import { blobAtlasCoord, blobIndex, blobMask, TERRAIN_SAMPLE } from "../../../shared/pictures/terrain-tiles.ts";

type SampleOptions = {
  /** "#" for every cell of the terrain. */
  rows?: readonly string[];
  /** Transparent without one. */
  background?: Rgb;
  /** The side of a cell in the picture; by itself that of a tile in the atlas. */
  cell?: number;
  /** Pixel art, whose pixels aren't mixed. */
  pixel?: boolean;
};

export type TerrainAtlas = { atlas: Raster; tile: number };

/** An island of terrain, every cell with the tile that its neighbours ask for. */
export function terrainSample({ atlas, tile }: TerrainAtlas, options: SampleOptions = {}): Raster {
  const { rows = TERRAIN_SAMPLE, background, pixel = false } = options;
  const cell = Math.max(1, Math.round(options.cell ?? tile));
  const columns = Math.max(0, ...rows.map((row) => row.length));
  const out = filledRaster(columns * cell, rows.length * cell, background);
  const spans = Array.from({ length: cell }, (_, k) => spanOf(k, cell, tile, pixel));
  const isTerrain = (column: number, row: number) => rows[row]?.[column] === "#";
  for (let row = 0; row < rows.length; row++) {
    for (let column = 0; column < columns; column++) {
      if (!isTerrain(column, row)) continue;
      const slot = blobAtlasCoord(blobIndex(blobMask(isTerrain, column, row)));
      for (const [y, down] of spans.entries()) {
        for (const [x, across] of spans.entries()) {
          const texel = atlasTexel(
            atlas,
            slot.x * tile + across.from,
            slot.y * tile + down.from,
            across.size,
            down.size,
          );
          const at = ((row * cell + y) * out.width + column * cell + x) * 4;
          if (!background) out.data.set(texel, at);
          else for (let c = 0; c < 3; c++) out.data[at + c] = over(texel[c]!, out.data[at + c]!, texel[3] / 255);
        }
      }
    }
  }
  return out;
}

function over(colour: number, ground: number, alpha: number): number {
  return Math.round(ground * (1 - alpha) + colour * alpha);
}

/** The texels that one pixel of a cell shows along one side. */
function spanOf(k: number, cell: number, tile: number, pixel: boolean): { from: number; size: number } {
  if (pixel || cell >= tile) return { from: Math.min(tile - 1, Math.floor(((k + 0.5) * tile) / cell)), size: 1 };
  const [from, to] = cellSpan(k, cell, tile);
  return { from, size: to - from };
}

/** The mean of some texels. What is clear adds no colour. */
function atlasTexel(atlas: Raster, left: number, top: number, w: number, h: number): [number, number, number, number] {
  const sums = [0, 0, 0, 0] as [number, number, number, number];
  for (let y = top; y < top + h; y++) {
    for (let x = left; x < left + w; x++) {
      const at = (y * atlas.width + x) * 4;
      const alpha = atlas.data[at + 3]!;
      for (let c = 0; c < 3; c++) sums[c]! += atlas.data[at + c]! * alpha;
      sums[3] += alpha;
    }
  }
  const [red, green, blue, alpha] = sums;
  if (alpha === 0) return [0, 0, 0, 0];
  return [Math.round(red / alpha), Math.round(green / alpha), Math.round(blue / alpha), Math.round(alpha / (w * h))];
}

const GROUND: Rgb = [38, 42, 58];

/** The islands of several terrains side by side; null when there are none. */
export function terrainPreview(
  sets: readonly TerrainAtlas[],
  { background = GROUND, cell, pixel }: Omit<SampleOptions, "rows"> = {},
): Raster | null {
  const [first] = sets;
  if (!first) return null;
  const gap = Math.max(1, Math.round(cell ?? first.tile));
  const islands = sets.map((set) => terrainSample(set, { background, cell, pixel }));
  const columns = Math.min(2, islands.length);
  const rows = Math.ceil(islands.length / columns);
  const [w, h] = [Math.max(...islands.map(({ width }) => width)), Math.max(...islands.map(({ height }) => height))];
  const out = filledRaster(columns * (w + gap) + gap, rows * (h + gap) + gap, background);
  islands.forEach((island, k) => {
    paste(out, island, gap + (k % columns) * (w + gap), gap + Math.floor(k / columns) * (h + gap));
  });
  return out;
}
