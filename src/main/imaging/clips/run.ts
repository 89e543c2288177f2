import type { HandFrame } from "../../../shared/design/records/traits.ts";
import type { Palette } from "../../../shared/pictures/colours.ts";
import { type Box, crop, type Raster } from "../../../shared/pictures/raster.ts";
import { decodePng, encodePng } from "../files.ts";
import { sharp } from "../sharp.ts";
import { type CutKind, cutClip, cutMotion, MIN_CUT_MOTION, onTheSpot } from "./cut.ts";
import { type ClipFrame, figureBox, range } from "./frames.ts";
import { alignLag, figureHeight } from "./guide.ts";
import { clipScore, standingShare } from "./judge.ts";
import { type Keying, keyFrame, keyingOf } from "./keying.ts";
import { sheetHands, type VideoSheet, videoSheet } from "./sheet.ts";

/** Some frames of a film, the last one not included. */
export type FrameRange = { start: number; end: number };

export type WantedClip = {
  /** Which of the figures side by side, from the left. */
  part: number;
  how: CutKind;
  fps?: number;
  /** How long one stride should take. */
  cycleSeconds?: number;
  /** The standing figure's height in the sheet. */
  height: number;
  palette?: Palette;
  loop: boolean;
  /** The figure as the film should show it, as a PNG: then the clip gets a score. */
  figure?: Uint8Array;
  /** The whole film when there is none. With a guide it counts in the guide's frames. */
  range?: FrameRange;
};

export type ClipCutRequest = {
  /** The film's frames as PNG files. The first one shows the figure as it was sent. */
  pngs: readonly Uint8Array[];
  /** How many figures stand side by side. */
  parts?: number;
  /** The object's cut-out picture, which tells the figure's own colours from the backdrop. */
  concept?: Uint8Array;
  /** The colour of the marker on the figure's hand. It is painted out in any case. */
  marker?: string;
  /** Whether the hand's places are wanted. */
  record?: boolean;
  /** How tall each figure is in every frame of the plan that the film follows. */
  guide?: { heights: Readonly<Record<number, readonly number[]>> };
  wanted: readonly WantedClip[];
};

export type MadeClip = {
  /** The clip's first frame as the film shows it, as a PNG. */
  first: Uint8Array;
  sheet: Pick<VideoSheet, "frames" | "frameWidth" | "frameHeight" | "feet" | "order" | "impact"> & { png: Uint8Array };
  hands: HandFrame[] | null;
  /** Whether the figure moves enough to call it an animation. */
  moves: boolean;
  /** How much of its height the figure keeps. */
  standingShare: number;
  score?: number;
};

export type ClipCutResult = {
  part: number;
  /** The frames that were cut: those asked for, and as much later as the film is behind its guide. */
  range?: FrameRange;
  /** Null when no figure was found. */
  made: MadeClip | null;
};

/** Cuts animations out of a film. */
export async function cutClipParts(request: ClipCutRequest): Promise<ClipCutResult[]> {
  try {
    return await cutAll(request);
  } catch (error) {
    throw new Error(`cutting the clip failed: ${(error as Error).message}`, { cause: error });
  }
}

async function cutAll(request: ClipCutRequest): Promise<ClipCutResult[]> {
  const { pngs, wanted } = request;
  if (pngs.length === 0) return wanted.map(({ part }) => ({ part, made: null }));
  const ranges = await rangesOf(request);
  const figures = await keyFigures(request, ranges);
  const results: ClipCutResult[] = [];
  for (const [i, clip] of wanted.entries()) {
    const cut = ranges[i]!;
    const frames = figures.get(clip.part)!;
    results.push({
      part: clip.part,
      ...(clip.range && { range: cut }),
      made: await makeClip(request, clip, cut, frames),
    });
  }
  return results;
}

/** The frames of each wanted clip, in the film's own count. */
async function rangesOf({ pngs, parts = 1, guide, wanted }: ClipCutRequest): Promise<FrameRange[]> {
  const count = pngs.length;
  const lags = new Map<number, number>();
  if (guide) {
    const heights = new Map(wanted.map(({ part }) => [part, [] as number[]]));
    await eachFrame(pngs, range(0, count), (picture) => {
      for (const [part, list] of heights) list.push(figureHeight(pieceOf(picture, part, parts)));
    });
    for (const [part, list] of heights) lags.set(part, alignLag(guide.heights[part] ?? [], list, wanted[0]?.fps ?? 24));
  }
  return wanted.map((clip) => {
    if (!clip.range) return { start: 0, end: count };
    const lag = lags.get(clip.part) ?? 0;
    return {
      start: Math.max(0, Math.min(count - 1, clip.range.start + lag)),
      end: Math.max(1, Math.min(count, clip.range.end + lag)),
    };
  });
}

/** The figures of the wanted parts, by part and then by frame. Frames without a figure are left out. */
async function keyFigures(
  { pngs, parts = 1, concept, marker, wanted }: ClipCutRequest,
  ranges: readonly FrameRange[],
): Promise<Map<number, ClipFrame[]>> {
  const figures = new Map(wanted.map(({ part }) => [part, [] as ClipFrame[]]));
  const keyings = new Map<number, Keying>();
  const own = concept ? await decodePng(concept) : null;
  const isNeeded = (time: number, part?: number) =>
    time === 0 ||
    ranges.some(({ start, end }, i) => time >= start && time < end && (part ?? wanted[i]!.part) === wanted[i]!.part);
  const times = range(0, pngs.length).filter((time) => isNeeded(time));
  await eachFrame(pngs, times, (picture, time) => {
    for (const [part, frames] of figures) {
      if (!isNeeded(time, part)) continue;
      const piece = pieceOf(picture, part, parts);
      if (time === 0) keyings.set(part, keyingOf(piece, own, marker));
      const frame = keyFrame(piece, time, keyings.get(part)!);
      if (frame) frames.push(frame);
    }
  });
  return figures;
}

async function makeClip(
  { pngs, parts = 1, record }: ClipCutRequest,
  clip: WantedClip,
  { start, end }: FrameRange,
  figures: readonly ClipFrame[],
): Promise<MadeClip | null> {
  const { how, height, palette, loop, fps, cycleSeconds } = clip;
  const part = figures.filter(({ time }) => time >= start && time < end);
  if (part.length < 2) return null;
  const stance = figures.find(figureBox) ?? figures[0]!; // a film may fade in
  const size = await sizeOf(pngs[0]!, clip.part, parts);
  const cut = cutClip(part, size, how, { fps, cycleSeconds, stance, isRound: clip.range !== undefined });
  const frames = onTheSpot(part, cut);
  const whole = videoSheet(frames, cut, height, { palette, stance });
  if (!whole) return null;
  const { sheet, frames: count, frameWidth, frameHeight, feet, order, impact } = whole;
  return {
    first: await firstPicture(pngs[start]!, clip.part, parts),
    sheet: {
      png: await encodePng(sheet),
      frames: count,
      frameWidth,
      frameHeight,
      feet,
      order,
      ...(impact !== undefined && { impact }),
    },
    hands: record ? sheetHands(whole, frames, loop) : null,
    moves: cutMotion(frames, cut) >= MIN_CUT_MOTION,
    standingShare: standingShare(whole, height),
    ...(clip.figure && { score: clipScore(frames, cut, await decodePng(clip.figure)).score }),
  };
}

/** The column of a film's frame in which one of several figures stands. */
function columnOf(width: number, part: number, parts: number): Pick<Box, "x" | "w"> {
  const x = Math.round((width * part) / parts);
  return { x, w: Math.round((width * (part + 1)) / parts) - x };
}

function pieceOf(picture: Raster, part: number, parts: number): Raster {
  return parts <= 1 ? picture : crop(picture, { ...columnOf(picture.width, part, parts), y: 0, h: picture.height });
}

async function sizeOf(png: Uint8Array, part: number, parts: number): Promise<{ width: number; height: number }> {
  const { width, height } = await sharp(png).metadata();
  return { width: columnOf(width, part, parts).w, height };
}

async function firstPicture(png: Uint8Array, part: number, parts: number): Promise<Uint8Array> {
  return parts <= 1 ? png : encodePng(pieceOf(await decodePng(png), part, parts));
}

/** How many frames are read ahead, on other threads, while one is worked on. */
const AHEAD = 3;

/** Reads the frames at these times one after the other. A film's frames together would fill the memory. */
async function eachFrame(
  pngs: readonly Uint8Array[],
  times: readonly number[],
  visit: (picture: Raster, time: number) => void,
): Promise<void> {
  const reading: Promise<Raster>[] = [];
  for (const [i, time] of times.entries()) {
    while (reading.length <= AHEAD && i + reading.length < times.length) {
      const next = decodePng(pngs[times[i + reading.length]!]!);
      next.catch(() => {}); // it is told when its turn comes
      reading.push(next);
    }
    visit(await reading.shift()!, time);
  }
}
