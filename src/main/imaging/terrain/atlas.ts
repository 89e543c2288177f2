import { fnv1a } from "../../../shared/entities/canonical.ts";
import { hash3 } from "../../../shared/noise.ts";
import { clamp } from "../../../shared/numbers.ts";
import { nearestColour, type Palette, type Rgb } from "../../../shared/pictures/colours.ts";
import { blank, paste, type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import { BLOB47, blobAtlasCoord, TERRAIN_ATLAS } from "../../../shared/pictures/terrain-tiles.ts";
import type { PixelArt } from "../sheets/palette.ts";
import { outlineColour, type TerrainParts, terrainParts, terrainPieces } from "./parts.ts";
import { type BlobTexel, blobPixel, type TerrainMetrics, type TerrainView, terrainMetrics } from "./texels.ts";

/** The slot of a second tile for the inside, which makes large areas less even. */
const TERRAIN_VARIANT_SLOT = BLOB47.length;

/** How far the shade above a bottom outline goes towards the outline's colour. */
const LIP = 0.45;

/** Natural ground fades into what is beside it, in a ragged line that a seed gives. */
type TerrainBlend = { seed: number };

/** The same object always has the same ragged edges. */
export function terrainBlend(nodeId: string): TerrainBlend {
  return { seed: fnv1a(nodeId) };
}

/** What all tiles of an atlas are painted with. */
type TerrainInk = {
  metrics: TerrainMetrics;
  view: TerrainView;
  smooth: boolean;
  outline: Rgb;
  snap(colour: Rgb): Rgb;
  /** How deep the ragged edge cuts into each texel of a tile. */
  cut?: Float64Array;
};

export type TerrainOptions = {
  view?: TerrainView;
  pixel?: PixelArt;
  blend?: TerrainBlend;
};

export type TerrainSet = TerrainParts & {
  atlas: Raster;
  /** A tile's side in the atlas. */
  tile: number;
  /** The inside as it was drawn. */
  drawnInterior: Raster;
  warnings: string[];
};

/** A tile for every way in which ground can meet something else, made of one drawing. */
export function synthesizeTerrain(picture: Raster, tileSize: number, options: TerrainOptions = {}): TerrainSet {
  const { view = "side", pixel, blend } = options;
  const tile = Math.max(4, Math.round(tileSize));
  const pieces = terrainPieces(picture);
  const parts = terrainParts(pieces, tile, pixel);
  const atlas = composeTerrainAtlas(parts, view, blend);
  return { ...parts, atlas, tile, drawnInterior: pieces.interior, warnings: pieces.warnings };
}

export function composeTerrainAtlas(parts: TerrainParts, view: TerrainView, blend?: TerrainBlend): Raster {
  const tile = parts.interior.width;
  const metrics = terrainMetrics(tile);
  const ink: TerrainInk = {
    metrics: blend ? { ...metrics, radius: tile / 2 } : metrics,
    view,
    smooth: !parts.palette,
    outline: outlineColour(parts.interior),
    snap: snapper(parts.palette),
    ...(blend && { cut: blendCut(tile, blend.seed) }),
  };
  const atlas = blank(TERRAIN_ATLAS.columns * tile, TERRAIN_ATLAS.rows * tile);
  const put = (slot: number, picture: Raster) => {
    const { x, y } = blobAtlasCoord(slot);
    paste(atlas, picture, x * tile, y * tile);
  };
  for (const [slot, mask] of BLOB47.entries()) put(slot, composeTile(parts, mask, ink));
  put(TERRAIN_VARIANT_SLOT, composeVariant(parts.interior, ink));
  return atlas;
}

function snapper(palette: Palette | undefined): TerrainInk["snap"] {
  if (!palette) return (colour) => colour;
  const known = new Map<number, Rgb>();
  return (colour) => {
    const key = (colour[0] << 16) | (colour[1] << 8) | colour[2];
    let nearest = known.get(key);
    if (!nearest) {
      nearest = nearestColour(palette, colour);
      known.set(key, nearest);
    }
    return nearest;
  };
}

function mixed(from: Rgb, to: Rgb, share: number): Rgb {
  const at = (c: 0 | 1 | 2) => Math.round(from[c] + (to[c] - from[c]) * share);
  return [at(0), at(1), at(2)];
}

function colourAt({ width, data }: Raster, x: number, y: number): Rgb {
  const at = (y * width + x) * 4;
  return [data[at]!, data[at + 1]!, data[at + 2]!];
}

/** Every tile shows the texture at the same place, so they join; only their open edges are dressed. */
function composeTile({ interior, cap }: TerrainParts, mask: number, ink: TerrainInk): Raster {
  const { tile } = ink.metrics;
  const out = blank(tile, tile);
  for (let y = 0; y < tile; y++) {
    for (let x = 0; x < tile; x++) {
      const texel = blobPixel(x, y, mask, ink);
      const inside = colourAt(interior, x, y);
      const alpha = ink.cut ? blendAlpha(texel, ink.cut[y * tile + x]!, (x + y) % 2 === 1, ink.smooth) : texel.cover;
      if (alpha <= 0) continue;
      const colour = ink.cut ? inside : dressed(inside, texel, cap, ink);
      out.data.set([...colour, Math.round(255 * alpha)], (y * tile + x) * 4);
    }
  }
  return out;
}

/** A texel with what lies over it: the surface strip, the outline, or the shade above it. */
function dressed(inside: Rgb, texel: BlobTexel, cap: Raster | null, ink: TerrainInk): Rgb {
  let colour = inside;
  if (texel.cap && cap && texel.cap.row < cap.height) {
    const col = texel.cap.col % cap.width;
    const alpha = cap.data[(texel.cap.row * cap.width + col) * 4 + 3]!;
    const over = colourAt(cap, col, texel.cap.row);
    if (ink.smooth) colour = mixed(colour, over, alpha / 255);
    else if (alpha >= SOLID) colour = over;
  }
  const share = outlineShare(texel, ink);
  if (share === 1) return ink.outline;
  return share === 0 ? colour : ink.snap(mixed(colour, ink.outline, share));
}

function outlineShare({ depth, bottom }: BlobTexel, { metrics, view, smooth }: TerrainInk): number {
  const { band, lip } = metrics;
  if (depth < band) return smooth && band >= 4 && depth === band - 1 ? 0.5 : 1;
  return view === "side" && bottom < band + lip ? LIP : 0;
}

/** Beyond the ragged line there is nothing. Smooth art fades out before it, pixel art in a chequered row. */
function blendAlpha({ depth, cover }: BlobTexel, cut: number, isOdd: boolean, smooth: boolean): number {
  const inside = depth - cut;
  if (inside < 0) return 0;
  if (smooth) return cover * clamp(inside / 2, 0, 1);
  return inside < 1 && isOdd ? 0 : cover;
}

/** Waves of the ragged line: how many to a tile, and how much each counts. */
const OCTAVES = [
  [2, 0.55],
  [4, 0.3],
  [8, 0.15],
] as const;

/** How deep a ragged edge cuts in, for every texel of a tile. It repeats from tile to tile, so that edges meet. */
function blendCut(tile: number, seed: number): Float64Array {
  const reach = Math.max(2, Math.round(0.25 * tile));
  const smoothstep = (t: number) => t * t * (3 - 2 * t);
  const wave = (x: number, y: number, count: number) => {
    const [u, w] = [((x + 0.5) * count) / tile, ((y + 0.5) * count) / tile];
    const [i, j] = [Math.floor(u), Math.floor(w)];
    const at = (a: number, b: number) => hash3(a % count, b % count, count, seed) / 2 ** 32;
    const [across, down] = [smoothstep(u - i), smoothstep(w - j)];
    const upper = at(i, j) + (at(i + 1, j) - at(i, j)) * across;
    const lower = at(i, j + 1) + (at(i + 1, j + 1) - at(i, j + 1)) * across;
    return upper + (lower - upper) * down;
  };
  return Float64Array.from({ length: tile * tile }, (_, texel) => {
    const [x, y] = [texel % tile, Math.floor(texel / tile)];
    const value = OCTAVES.reduce((sum, [count, weight]) => sum + weight * wave(x, y, count), 0);
    return reach * clamp((value - 0.2) / 0.6, 0, 1);
  });
}

/** The inside once more, with its middle mirrored. It fades in, or light that falls from one side would show a square. */
function composeVariant(interior: Raster, { snap }: TerrainInk): Raster {
  const tile = interior.width;
  const rim = Math.floor(tile / 4);
  const fade = Math.max(1, rim / 2);
  const out = blank(tile, tile);
  for (let y = 0; y < tile; y++) {
    for (let x = 0; x < tile; x++) {
      const inside = Math.min(x, tile - 1 - x, y, tile - 1 - y) - rim;
      const share = inside < 0 ? 0 : clamp((inside + 1) / fade, 0, 1);
      const colour = mixed(colourAt(interior, x, y), colourAt(interior, tile - 1 - x, y), share);
      out.data.set([...(share === 0 ? colour : snap(colour)), 255], (y * tile + x) * 4);
    }
  }
  return out;
}
