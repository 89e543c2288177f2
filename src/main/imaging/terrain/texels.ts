import { clamp } from "../../../shared/numbers.ts";
import { BLOB_BITS, reduceBlob } from "../../../shared/pictures/terrain-tiles.ts";

/** Ground is seen from the side, or from above. */
export type TerrainView = "side" | "top";

/** How wide the parts of a tile's edge are, in texels. */
export type TerrainMetrics = {
  tile: number;
  /** The outline. */
  band: number;
  /** The shade above the outline at the bottom. */
  lip: number;
  /** The strip that lies on the surface, such as grass. */
  cap: number;
  /** The rounding of outer corners. */
  radius: number;
};

export function terrainMetrics(tile: number): TerrainMetrics {
  return {
    tile,
    band: Math.max(1, Math.floor(tile / 8)),
    lip: tile >= 32 ? 2 : 1,
    cap: Math.max(2, Math.round(0.35 * tile)),
    radius: tile / 4,
  };
}

/** What a texel of a tile is, by its place and by what is around the tile. */
export type BlobTexel = {
  /** How far it is from the nearest open edge: 0 at the edge itself. */
  depth: number;
  /** The same for edges that face down. */
  bottom: number;
  /** The texel of the surface strip that lies over it. */
  cap: { row: number; col: number } | null;
  /** How much of it is inside a rounded corner. */
  cover: number;
};

const { N, NE, E, SE, S, SW, W, NW } = BLOB_BITS;

const CORNERS = [
  { corner: NW, upright: N, across: W },
  { corner: NE, upright: N, across: E },
  { corner: SW, upright: S, across: W },
  { corner: SE, upright: S, across: E },
] as const;

type TexelOptions = { metrics: TerrainMetrics; view: TerrainView; smooth: boolean };

/** A corner whose two sides are open is an outer one. An inner one has both, but not the cell between them. */
export function blobPixel(x: number, y: number, mask: number, { metrics, view, smooth }: TexelOptions): BlobTexel {
  const { tile, cap, radius } = metrics;
  const around = reduceBlob(mask);
  const isOpen = (bit: number) => (around & bit) === 0;
  const away: Readonly<Record<number, number>> = { [N]: y, [S]: tile - 1 - y, [W]: x, [E]: tile - 1 - x };
  const texel: BlobTexel = { depth: Number.POSITIVE_INFINITY, bottom: Number.POSITIVE_INFINITY, cap: null, cover: 1 };

  const reach = (depth: number, facesDown: boolean) => {
    texel.depth = Math.min(texel.depth, depth);
    if (facesDown) texel.bottom = Math.min(texel.bottom, depth);
  };
  const lay = (row: number, col: number) => {
    if (row < Math.min(cap, texel.cap?.row ?? cap)) texel.cap = { row, col };
  };
  for (const side of [N, S, W, E]) {
    if (!isOpen(side)) continue;
    reach(away[side]!, side === S);
    if (view === "top" || side === N) lay(away[side]!, side === N || side === S ? x : y);
  }
  for (const { corner, upright, across } of CORNERS) {
    const [down, aside] = [away[upright]!, away[across]!];
    if (isOpen(upright) && isOpen(across)) {
      if (down + 0.5 >= radius || aside + 0.5 >= radius) continue;
      const inside = radius - Math.hypot(down + 0.5 - radius, aside + 0.5 - radius);
      texel.cover = Math.min(texel.cover, smooth ? clamp(inside + 0.5, 0, 1) : inside >= 0 ? 1 : 0);
      reach(Math.max(0, Math.floor(inside)), upright === S);
    } else if (!isOpen(upright) && !isOpen(across) && isOpen(corner)) {
      reach(Math.max(down, aside), upright === S && down >= aside);
      // The strip runs in from the neighbour, and ends on the diagonal.
      if (aside <= down && (view === "top" || upright === N)) lay(down, x);
      else if (view === "top") lay(aside, y);
    }
  }
  return texel;
}
