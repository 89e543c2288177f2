import type { Point } from "./raster.ts";

/**
 * The tiles of a ground that meets something else at any of its sides. Which tile stands in a cell follows from the eight
 * cells around it: one bit each for those of the same ground. A corner only shows where both sides beside it are there,
 * which leaves 47 different tiles.
 */
export const BLOB_BITS = { N: 1, NE: 2, E: 4, SE: 8, S: 16, SW: 32, W: 64, NW: 128 } as const;

const { N, NE, E, SE, S, SW, W, NW } = BLOB_BITS;

const CORNERS = [
  [NE, N | E],
  [SE, E | S],
  [SW, S | W],
  [NW, W | N],
] as const;

/** The mask without the corners that don't show. */
export function reduceBlob(mask: number): number {
  return CORNERS.reduce((left, [corner, sides]) => ((mask & sides) === sides ? left : left & ~corner), mask);
}

/** The 47 masks, in the order in which their tiles stand in an atlas. */
export const BLOB47: readonly number[] = [...new Set(Array.from({ length: 256 }, (_, mask) => reduceBlob(mask)))].sort(
  (a, b) => a - b,
);

const SLOTS = Uint8Array.from({ length: 256 }, (_, mask) => BLOB47.indexOf(reduceBlob(mask)));

/** An atlas slot from 0 to 46, for any mask of neighbours. */
export function blobIndex(mask: number): number {
  return SLOTS[mask]!;
}

/** The size of an atlas in tiles. One slot is left over for a second tile of the inside. */
export const TERRAIN_ATLAS = { columns: 8, rows: 6 } as const;

export function blobAtlasCoord(slot: number): Point {
  return { x: slot % TERRAIN_ATLAS.columns, y: Math.floor(slot / TERRAIN_ATLAS.columns) };
}

/** An island that shows how a terrain looks in a game: "#" where it is. */
export const TERRAIN_SAMPLE: readonly string[] = [
  "..........#.",
  ".##.....###.",
  ".####..####.",
  "######.###..",
  "###..######.",
  "############",
  "#####..#####",
];

const NEIGHBOURS = [
  [N, 0, -1],
  [NE, 1, -1],
  [E, 1, 0],
  [SE, 1, 1],
  [S, 0, 1],
  [SW, -1, 1],
  [W, -1, 0],
  [NW, -1, -1],
] as const;

/** The neighbours of a cell that are of the same ground. */
export function blobMask(isSame: (column: number, row: number) => boolean, column: number, row: number): number {
  return NEIGHBOURS.reduce((mask, [bit, dx, dy]) => (isSame(column + dx, row + dy) ? mask | bit : mask), 0);
}
