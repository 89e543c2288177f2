import { createHash } from "node:crypto";
import { type Box, bounds, crop, type Point, type Raster } from "../../shared/pictures/raster.ts";
import { type CutOptions, removeBackground, removeKey } from "./cutout/background.ts";
import { drawnOnCard, figuresIn } from "./cutout/checks.ts";
import { decodePng, encodePng, THUMB, thumbnail } from "./files.ts";
import { takeMarkersOut } from "./hands/marker.ts";
import type { CutSpec } from "./sheets/compose.ts";
import { cutPieces } from "./sheets/cut-pieces.ts";
import { framesOf, sizedToGuide, stripOf } from "./sheets/frame-pictures.ts";
import type { PixelArt } from "./sheets/palette.ts";
import type { Aspects } from "./sheets/piece-order.ts";
import { sliceRows } from "./sheets/slice-pieces.ts";
import { processSpriteWithHand, processTurnaround } from "./sheets/sprites.ts";
import { processStrips, type StripOptions, type StripSheet } from "./sheets/strips.ts";
import { cutTile, processFull, processTile, type TileOptions } from "./sheets/tiles.ts";

/** A picture ready for the game, as a file. */
export type Prepared = {
  png: Uint8Array;
  width: number;
  height: number;
  hand?: Point;
  /** Changes with the pixels, so that a window doesn't show an older picture of the same size. */
  rev: string;
};

async function prepared(raster: Raster, hand?: Point): Promise<Prepared> {
  const { width, height, data } = raster;
  const rev = createHash("sha1").update(data).digest("hex").slice(0, 8);
  return { png: await encodePng(raster), width, height, ...(hand && { hand }), rev };
}

type FigureRequest = CutOptions & {
  spec: CutSpec;
  /** The drawing shows front, side and back, of which each becomes a sprite. */
  views?: boolean;
};

export type PreparedFigure = {
  /** What speaks for drawing it again: it stands on a card, or isn't alone. */
  onCard: boolean;
  /** The figures at least half as tall as the tallest, and those a quarter as tall. */
  figures: number;
  smallFigures: number;
  sprite: Prepared;
  side?: Prepared;
  up?: Prepared;
  /** The whole drawn figure, small, without backdrop and marker. */
  thumb: Uint8Array;
};

/**
 * All that the game and the window need of a drawn figure. Cutting it out takes longest, so it is done once for all of it.
 * Null when there is nothing to cut out.
 */
export async function prepareFigure(png: Uint8Array, request: FigureRequest): Promise<PreparedFigure | null> {
  const { spec, views, ...options } = request;
  const cutOut = removeBackground(await decodePng(png), options);
  if (!cutOut) return null;
  const turnaround = views ? processTurnaround(cutOut, spec, options) : null;
  const single = turnaround ? null : processSpriteWithHand(cutOut, spec, options);
  const front = turnaround ? { sprite: turnaround.down, hand: turnaround.hands?.down } : single;
  if (!front) return null;
  const clean = options.marker === undefined ? cutOut : takeMarkersOut(cutOut, options.marker, turnaround ? 3 : 1);
  return {
    onCard: drawnOnCard(cutOut),
    figures: figuresIn(cutOut),
    smallFigures: figuresIn(cutOut, 0.25),
    sprite: await prepared(front.sprite, front.hand),
    ...(turnaround && {
      side: await prepared(turnaround.side, turnaround.hands?.side),
      up: await prepared(turnaround.up, turnaround.hands?.up),
    }),
    thumb: await thumbnail(await encodePng(crop(clean, bounds(clean) as Box), 1), THUMB),
  };
}

/** A drawn tile in its size in the game. */
export async function prepareTile(
  png: Uint8Array,
  width: number,
  height: number,
  options: TileOptions,
): Promise<Prepared> {
  const piece = cutTile(await decodePng(png), options);
  return prepared(processTile(piece, width, height, options));
}

/** A drawn background in its size in the game. One that lets others show behind it was drawn on the key. */
export async function prepareBackground(
  png: Uint8Array,
  width: number,
  height: number,
  pixel?: PixelArt,
  onKey = false,
): Promise<Prepared> {
  const picture = await decodePng(png);
  return prepared(processFull(onKey ? removeKey(picture) : picture, width, height, pixel));
}

/** A drawn animation as a frame sheet; null when its frames can't be found. */
export async function prepareStrips(
  strips: readonly Uint8Array[],
  counts: readonly number[],
  base: Uint8Array,
  spec: CutSpec,
  options: StripOptions,
): Promise<(Omit<StripSheet, "sheet"> & { png: Uint8Array }) | null> {
  const pictures = await Promise.all(strips.map(decodePng));
  const result = processStrips(pictures, counts, await decodePng(base), spec, options);
  if (!result) return null;
  const { sheet, ...facts } = result;
  return { ...facts, png: await encodePng(sheet) };
}

/** How far a piece's picture reaches beyond it. */
const PIECE_MARGIN = 4;

type PiecesRequest = CutOptions & {
  /** How many pieces stand in each row; a single number when the rows are unknown. */
  rows: readonly number[];
  aspects?: readonly Aspects[];
};

/** A piece of a sheet, cut out with some room around it, and how large it is itself. */
export type CutPiece = { png: Uint8Array; width: number; height: number };

/** The pieces of a drawn sheet, in the order in which they were asked for; null when some are missing. */
export async function preparePieces(png: Uint8Array, request: PiecesRequest): Promise<CutPiece[] | null> {
  const { rows, aspects, ...options } = request;
  const cutOut = removeBackground(await decodePng(png), options);
  const boxes = cutOut && sliceRows(cutOut, rows, aspects);
  if (!boxes) return null;
  const pieces = await Promise.all(cutPieces(cutOut, boxes, PIECE_MARGIN).map((piece) => encodePng(piece)));
  return boxes.map(({ w, h }, i) => ({ png: pieces[i] as Uint8Array, width: w, height: h }));
}

/** The frames of a drawn strip, each cut out; null when they aren't as many as were asked for. */
export async function cutFrames(strip: Uint8Array, count: number, options?: CutOptions): Promise<Uint8Array[] | null> {
  const frames = framesOf(await decodePng(strip), count, options);
  return frames && Promise.all(frames.map((frame) => encodePng(frame)));
}

/** Figures that were drawn one by one, as the strips that they would have been drawn in. */
export async function layStrips(
  pngs: readonly Uint8Array[],
  posePngs: readonly (Uint8Array | null)[],
  counts: readonly number[],
): Promise<Uint8Array[]> {
  const poses = await Promise.all(posePngs.map((png) => png && decodePng(png)));
  const figures = sizedToGuide(await Promise.all(pngs.map(decodePng)), poses);
  return Promise.all(counts.map((count) => encodePng(stripOf(figures.splice(0, count)))));
}
