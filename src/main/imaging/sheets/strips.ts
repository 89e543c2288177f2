import type { HandFrame } from "../../../shared/design/records/traits.ts";
import { crop, opaqueBox, type Point, type Raster } from "../../../shared/pictures/raster.ts";
import { type CutOptions, removeBackground } from "../cutout/background.ts";
import { centreLine, handFrames } from "../hands/hand-frames.ts";
import { takeMarkers } from "../hands/marker.ts";
import { areaScale, bestShift, bodyShift, bottomWidth, feetLine, maskOf, matchScale } from "./align.ts";
import {
  type CutSpec,
  compose,
  type FrameSheet,
  mapPoint,
  type ScaledFrame,
  scaleFrame,
  sheetCells,
} from "./compose.ts";
import { cutTouching } from "./cut-pieces.ts";
import { paletteOf } from "./palette.ts";
import { sliceFrames } from "./slice-frames.ts";

export type StripOptions = CutOptions & {
  /** Whether every frame shows the figure in the same size, as a walk does. Small differences are then evened out. */
  steady?: boolean;
  loop?: boolean;
  facing?: number;
};

export type StripSheet = FrameSheet & {
  /** The frame that is most like the object's own picture. */
  neutral: number;
  /** How many pictures the frames were drawn in. */
  rows: number;
  hands?: HandFrame[];
};

/** Outlines this high tell which frame is like the object's picture. */
const LIKENESS = 64;

/** A later strip whose likest frame is this much less like the picture than the first's shows no neutral pose. */
const NO_NEUTRAL = 0.75;

type Frame = {
  picture: Raster;
  hand: Point | null;
  /** How large the frame's strip has to become. */
  scale: number;
  /** The frame of its strip that others are measured against. */
  reference: Raster;
};

/**
 * A drawn animation as a sheet: the frames cut out of one or two strips, in the size of the object's sprite and with its
 * colours, its body in the middle of every cell and its feet on one line. Null when a strip has no backdrop or no figure.
 */
export function processStrips(
  strips: readonly Raster[],
  counts: readonly number[],
  base: Raster,
  spec: CutSpec,
  options: StripOptions = {},
): StripSheet | null {
  const { marker, steady = false, loop = steady, facing } = options;
  const cut = cutStrips(strips, counts, base, options);
  if (!cut) return null;
  const { frames, neutral } = cut;
  const palette = spec.pixel ? paletteOf(base, 256) : undefined;
  const scaled = frames.map((frame) => scaleFrame(frame.picture, sizeOf(frame, steady), spec, palette));
  const sheet = compose(
    scaled.map(({ raster }) => raster),
    anchorsOf(scaled, neutral, spec.anchor),
    spec.anchor,
  );
  const { offsets, ...composed } = sheet;
  const result = { ...composed, neutral, rows: strips.length };
  if (marker === undefined) return result;
  const hands = frames.map(({ hand }, i) => {
    if (!hand) return null;
    const { x, y } = mapPoint(hand, scaled[i]!);
    return { x: x + offsets[i]!.x, y: y + offsets[i]!.y };
  });
  return { ...result, hands: handFrames(sheetCells(sheet), hands, neutral, { loop, facing }) };
}

function cutStrips(
  strips: readonly Raster[],
  counts: readonly number[],
  base: Raster,
  options: StripOptions,
): { frames: Frame[]; neutral: number } | null {
  const baseMask = maskOf(base, LIKENESS / base.height);
  const heightOf = (picture: Raster) => opaqueBox(picture)?.h ?? picture.height; // soft edges are enlarged with the frames
  const frames: Frame[] = [];
  let neutral = 0;
  let [mostLike, firstLike] = [-1, 0];
  for (const [s, strip] of strips.entries()) {
    const cutOut = removeBackground(strip, options);
    const boxes = cutOut ? sliceFrames(cutOut, counts[s] ?? 1, { mayBeMore: true }) : [];
    if (!cutOut || boxes.length === 0) return null;
    const taken = takeMarkers(cutTouching(cutOut, boxes), options.marker);
    const likeness = taken.map(({ raster }) => bestShift(maskOf(raster, LIKENESS / raster.height), baseMask, 20).iou);
    const like = Math.max(...likeness);
    if (like > mostLike) {
      mostLike = like;
      neutral = frames.length + likeness.indexOf(like);
    }
    let reference = taken[likeness.indexOf(like)]!.raster;
    let scale = heightOf(base) / heightOf(reference);
    const last = frames.at(-1);
    if (!last) {
      firstLike = like;
    } else if (like < NO_NEUTRAL * firstLike) {
      reference = taken[0]!.raster;
      scale = last.scale * areaScale(reference, last.picture);
    }
    frames.push(...taken.map(({ raster, hand }) => ({ picture: raster, hand, scale, reference })));
  }
  return { frames, neutral };
}

function sizeOf({ picture, scale, reference }: Frame, steady: boolean): number {
  return steady && picture !== reference ? scale * matchScale(picture, reference) : scale;
}

/** The point of every frame that comes to lie on the same place of its cell. */
function anchorsOf(frames: readonly ScaledFrame[], neutral: number, kind: CutSpec["anchor"]): Point[] {
  const pictures = frames.map(({ raster }) => raster);
  if (kind === "center") return pictures.map(({ width, height }) => ({ x: width / 2, y: height / 2 }));
  const reference = pictures[neutral]!;
  const middle = centreLine(reference);
  const footWidth = bottomWidth(reference);
  return pictures.map((picture) => {
    const y = feetLine(picture, footWidth);
    if (picture === reference) return { x: middle, y };
    const standing = y === picture.height ? picture : crop(picture, { x: 0, y: 0, w: picture.width, h: y });
    return { x: middle - bodyShift(standing, reference), y };
  });
}
