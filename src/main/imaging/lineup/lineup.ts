import type { Rgb } from "../../../shared/pictures/colours.ts";
import { crop, filledRaster, type Raster } from "../../../shared/pictures/raster.ts";
import { BLOB47, blobAtlasCoord, TERRAIN_ATLAS } from "../../../shared/pictures/terrain-tiles.ts";
import { decodePng, encodePng } from "../files.ts";
import { layOver, scaleImage } from "../resize.ts";

/** An object's picture for the lineup, and its size in the game. */
export type PieceArt = {
  png: Uint8Array;
  /** The picture is a terrain's atlas, of which one tile is shown. */
  isAtlas: boolean;
  width: number;
  height: number;
};

/** By object id. Objects without a picture are missing. */
export type ArtLookup = Readonly<Record<string, PieceArt>>;

type Place = { x: number; y: number; width: number; height: number };

/** The colour is for what has no picture. */
type LineupItem = Place & { nodeId: string; colour: Rgb };

/** A ground line with a grid and a ruler above it, and the ground below. */
type LineupRow = { top: number; ground: number; bottom: number };

/** Where everything stands in the lineup, in its own pixels. */
export type LineupLayout = {
  /** Lineup pixels per game pixel. */
  zoom: number;
  cell: number;
  width: number;
  height: number;
  /** One, unless the picture would become so long that an AI model sees it shrunk. */
  rows: LineupRow[];
  /** The screen's, which stands in the first row. */
  frame: Place;
  items: LineupItem[];
  isPixelArt: boolean;
};

const BACKGROUND: Rgb = [22, 24, 31];
const GRID: Rgb = [34, 37, 46];
const FRAME: Rgb = [139, 124, 255];
const GROUND: Rgb = [74, 79, 92];
const RULER: Rgb = [154, 160, 173];

export const RULER_WIDTH = 24;

/** Closer lines would be a grey area. */
const LEAST_GRID = 4;

/**
 * One picture of every sprite at its size in the game, on ground lines, with the frame of the screen, a grid of cells and a
 * ruler. As a PNG.
 */
export async function renderLineup(layout: LineupLayout, art: ArtLookup): Promise<Uint8Array> {
  const { width, height, frame, rows } = layout;
  const picture = filledRaster(width, height, BACKGROUND);
  for (const row of rows) drawGrid(picture, row, layout);
  fillRect(picture, frame.x, frame.y, frame.width, frame.height, FRAME, 0.06);
  fillRect(picture, frame.x, frame.y, frame.width, 1, FRAME);
  fillRect(picture, frame.x, frame.y, 1, frame.height, FRAME);
  fillRect(picture, frame.x + frame.width - 1, frame.y, 1, frame.height, FRAME);
  for (const row of rows) drawGround(picture, row, layout.cell);
  for (const item of layout.items) await drawItem(picture, item, art, layout.isPixelArt);
  return encodePng(picture);
}

function drawGrid(picture: Raster, { top, ground }: LineupRow, { cell, frame }: LineupLayout): void {
  const { width } = picture;
  if (cell < LEAST_GRID) return;
  for (let x = frame.x; x < width; x += cell) fillRect(picture, x, top, 1, ground - top, GRID);
  for (let y = ground; y >= top; y -= cell) fillRect(picture, frame.x, y, width - frame.x, 1, GRID);
}

function drawGround(picture: Raster, { top, ground, bottom }: LineupRow, cell: number): void {
  for (let tick = 0; ground - tick * cell >= top; tick++) {
    const isLong = tick % 5 === 0;
    const [x, length] = isLong ? [4, RULER_WIDTH - 6] : [12, RULER_WIDTH - 14];
    fillRect(picture, x, ground - tick * cell, length, 1, RULER, isLong || cell >= LEAST_GRID ? 1 : 0.5);
  }
  fillRect(picture, 0, ground, picture.width, bottom - ground, GROUND);
}

async function drawItem(picture: Raster, item: LineupItem, art: ArtLookup, isPixelArt: boolean): Promise<void> {
  const { nodeId, x, y, width, height, colour } = item;
  const own = art[nodeId];
  const image = own && (await decodePng(own.png).catch(() => null)); // one broken file shouldn't hide all the others
  if (!image) return silhouette(picture, x, y, width, height, colour);
  layOver(picture, scaleImage(own.isAtlas ? interiorTile(image) : image, width, height, isPixelArt), x, y);
}

/** The tile of a terrain's atlas that has the same ground all around it. */
function interiorTile(atlas: Raster): Raster {
  const size = Math.floor(atlas.width / TERRAIN_ATLAS.columns);
  const { x, y } = blobAtlasCoord(BLOB47.length - 1);
  return crop(atlas, { x: x * size, y: y * size, w: size, h: size });
}

/** Paints a rectangle over an opaque picture, in place. What lies outside is left out. */
function fillRect(picture: Raster, x: number, y: number, w: number, h: number, colour: Rgb, alpha = 1): void {
  const [right, bottom] = [Math.min(picture.width, Math.floor(x + w)), Math.min(picture.height, Math.floor(y + h))];
  for (let row = Math.max(0, Math.floor(y)); row < bottom; row++) {
    for (let column = Math.max(0, Math.floor(x)); column < right; column++) {
      const at = (row * picture.width + column) * 4;
      for (let c = 0; c < 3; c++) {
        picture.data[at + c] = Math.round(colour[c]! * alpha + picture.data[at + c]! * (1 - alpha));
      }
      picture.data[at + 3] = 255;
    }
  }
}

/** Stands in for a picture that isn't drawn yet: a figure with a round top. */
function silhouette(picture: Raster, x: number, y: number, w: number, h: number, colour: Rgb): void {
  const radius = Math.min(w, h) / 2.5;
  const outline = colour.map((channel) => Math.round(0.55 * channel)) as unknown as Rgb;
  for (let row = 0; row < h; row++) {
    for (let column = 0; column < w; column++) {
      const across = Math.max(0, radius - column, column - (w - 1 - radius));
      const distance = Math.hypot(across, Math.max(0, radius - row));
      if (distance > radius) continue;
      const isBorder = column === 0 || row === 0 || column === w - 1 || row === h - 1;
      const isOutline = distance > radius - 1 || isBorder;
      fillRect(picture, x + column, y + row, 1, 1, isOutline ? outline : colour, isOutline ? 1 : 0.85);
    }
  }
}
