import { clamp, upperMedian } from "../../../shared/numbers.ts";
import { type Raster, SOLID } from "../../../shared/pictures/raster.ts";

/** How a standing figure is built: each a share of its height. */
type BuildMeasures = {
  head: number;
  neck: number;
  shoulder: number;
  hip: number;
  hipHeight: number;
  limb: number;
  torso: number;
};

export const ADULT_BUILD: BuildMeasures = {
  head: 0.13,
  neck: 0.04,
  shoulder: 0.11,
  hip: 0.055,
  hipHeight: 0.53,
  limb: 0.045,
  torso: 0.1,
};

/** Solid pixels side by side in a row, the last included. */
type Run = { first: number; last: number };

/** A body is stout when it is wider than this share of its height. */
const STOUT = 0.55;
/** How much of the height must be so wide: arms that are held out are wider than any body, but not as thick. */
const STOUT_ROWS = 0.1;
/** A body that is nowhere so wide, in shares of its height, is slender: its legs or its waist may pass for a neck. */
const SLENDER = 0.4;
/** Where the shoulders begin below a neck, in shares of the height. */
const NECK_LENGTH = 0.1;
/** No head is so many times as high as it is wide in most of its rows. */
const LONGEST_HEAD = 1.7;
/** What is so many times as high as it is wide is a head also on narrower shoulders: a hooded child's. */
const ROUND_HEAD = 1.3;
/** A third of the way down, a head has this share of its full width. What gets wider below that has its shoulders on. */
const FULL_HEAD = 0.6;
/** Nothing but held-out arms makes a slender figure wider at its shoulders. */
const ARMS_OUT = 0.45;
/** How far from the figure's middle the gap between its legs may lie, in shares of its height. */
const MIDDLE_SLACK = 0.05;

/** The build of the figure in a picture, by its outline. Wherever its arms are, they don't count as legs or belly. */
export function measureBuild(picture: Raster): BuildMeasures {
  const rows = runsOf(picture);
  const top = rows.findIndex((runs) => runs.length > 0);
  if (top < 0) return ADULT_BUILD;
  const bottom = rows.findLastIndex((runs) => runs.length > 0);
  const height = bottom - top + 1;
  const middle = middleOf(rows.slice(top, bottom + 1));
  /** How wide the body is in a row: the run that crosses the figure's middle, or else all of them. */
  const bodyWidth = (row: number) => {
    const runs = rows[row] ?? [];
    const crossing = runs.find(({ first, last }) => first <= middle && last >= middle);
    return crossing ? crossing.last - crossing.first + 1 : widthOf(runs);
  };

  const widths = Array.from({ length: height }, (_, i) => bodyWidth(top + i));
  const breadth = (widths.toSorted((a, b) => b - a)[Math.floor(STOUT_ROWS * height)] ?? 0) / height;
  const stout = breadth > STOUT;
  const outline = rows.slice(top, bottom + 1).map(widthOf);
  // Where the arms part from a straight tunic, the body alone gets narrower.
  const isNarrower = (row: number) => outline[row]! < 0.85 * Math.max(...outline.slice(0, row));
  const found = breadth > SLENDER ? headOf(outline) : headOf(widths, (own, row) => isNarrower(row) && isHead(own, row));
  const head = found ?? (stout ? 0.36 : 0.13);
  const { split, limb } = legsOf(rows, top, bottom, middle);
  const hipHeight = stout
    ? clamp((bottom - split + 1) / height + 0.06, 0.16, 0.4)
    : clamp((bottom - split + 1) / height + 0.05, 0.4, 0.56);

  let shoulderRow = Math.min(bottom, top + Math.round(height * (head + 0.06)));
  const hipRow = Math.max(top, bottom - Math.round(height * hipHeight));
  while (!stout && shoulderRow < hipRow && bodyWidth(shoulderRow) > ARMS_OUT * height) shoulderRow++;
  const shoulder = bodyWidth(shoulderRow) / height;
  return {
    head,
    neck: stout ? 0.01 : 0.035,
    shoulder: clamp(shoulder * 0.4, 0.06, 0.3),
    hip: clamp((bodyWidth(hipRow) / height) * 0.22, 0.03, 0.18),
    hipHeight,
    limb: clamp(limb, 0.025, 0.12),
    torso: clamp(shoulder * 0.45, 0.05, 0.35),
  };
}

/** Exactly what a request for a guided clip says of a build. */
export function buildMeasures({ head, neck, shoulder, hip, hipHeight, limb, torso }: BuildMeasures): BuildMeasures {
  return { head, neck, shoulder, hip, hipHeight, limb, torso };
}

function runsOf({ width, height, data }: Raster): Run[][] {
  return Array.from({ length: height }, (_, y) => {
    const runs: Run[] = [];
    let first = -1;
    for (let x = 0; x <= width; x++) {
      const solid = x < width && data[(y * width + x) * 4 + 3]! >= SOLID;
      if (solid && first < 0) first = x;
      if (!solid && first >= 0) {
        runs.push({ first, last: x - 1 });
        first = -1;
      }
    }
    return runs;
  });
}

function widthOf(runs: readonly Run[]): number {
  return runs.length === 0 ? 0 : runs.at(-1)!.last - runs[0]!.first + 1;
}

/** The column that the figure stands about, whatever one arm does. */
function middleOf(rows: readonly Run[][]): number {
  const centres = rows.filter((runs) => runs.length > 0).map((runs) => (runs[0]!.first + runs.at(-1)!.last) / 2);
  return upperMedian(centres);
}

/** The head's share, down to the narrowest place below something wider; nothing for a figure without a neck. */
function headOf(widths: readonly number[], isNeck: typeof isHead = () => true): number | undefined {
  const height = widths.length;
  let widest = 0;
  let neck: { row: number; width: number } | undefined;
  for (const [row, width] of widths.slice(0, Math.round(0.6 * height) + 1).entries()) {
    const isNarrow = row >= 0.12 * height && width < 0.85 * widest;
    if (isNarrow && (!neck || width < neck.width) && isNeck(widths, row)) neck = { row, width };
    widest = Math.max(widest, width);
  }
  return neck && clamp(neck.row / height, 0.1, 0.5);
}

/** Whether a slender figure's rows down to there are a head. With its neck covered, its waist or its legs are narrower. */
function isHead(widths: readonly number[], row: number): boolean {
  const above = widths.slice(0, row).sort((a, b) => a - b);
  const [usual, widest] = [above[row >> 1]!, above.at(-1)!];
  if (row > LONGEST_HEAD * usual || widths[Math.round(row / 3)]! < FULL_HEAD * widest) return false;
  const below = widths.slice(row, row + Math.round(NECK_LENGTH * widths.length) + 1);
  return row < ROUND_HEAD * usual || widths[row]! < 0.85 * Math.max(...below);
}

/** The row up to which the legs stand apart, and how thick one is halfway down. */
function legsOf(rows: readonly Run[][], top: number, bottom: number, middle: number): { split: number; limb: number } {
  const height = bottom - top + 1;
  const least = Math.max(1, Math.round(0.02 * height));
  const slack = MIDDLE_SLACK * height;
  /** The runs on both sides of a gap at the figure's middle. */
  const legsIn = (row: number): [Run, Run] | undefined => {
    const runs = rows[row] ?? [];
    const right = runs.findIndex(({ first }, i) => {
      const left = runs[i - 1];
      return left && first - left.last - 1 >= least && left.last < middle + slack && first > middle - slack;
    });
    return right > 0 ? [runs[right - 1]!, runs[right]!] : undefined;
  };
  let split = bottom;
  for (let row = bottom; row > top + 0.4 * height; row--) {
    if (legsIn(row)) split = row;
    else if (bottom - row > 0.05 * height) break; // feet and shadows may touch
  }
  const legs = legsIn(Math.round((split + bottom) / 2));
  const limb = legs ? Math.max(...legs.map(({ first, last }) => last - first + 1)) / height : 0.05;
  return { split, limb };
}
