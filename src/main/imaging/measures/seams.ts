import { round1 } from "../../../shared/numbers.ts";
import { luma } from "../../../shared/pictures/colours.ts";
import type { Raster } from "../../../shared/pictures/raster.ts";

/** A straight band that is lighter or darker than both its sides: where tiles meet, or a picture was cut off. */
export type Seam = {
  axis: "row" | "col";
  /** Its first and last row, or column. */
  from: number;
  to: number;
  /** How much lighter it is than the side nearer to it, in levels of 255; darker when below 0. */
  step: number;
  /** Where it begins and ends along its rows or columns. */
  along: [first: number, last: number];
};

type SeamOptions = {
  /** The least difference that counts. */
  step?: number;
  /** The least length, as a share of the line. */
  run?: number;
};

const THICKNESSES = [1, 2, 3, 4, 6, 8, 12];
const SEAM_STEP = 10;
const SEAM_RUN = 0.25;
/** Differences are smoothed over so many pixels along the line. */
const SMOOTHED = 5;

/** The seams of a screenshot, the most visible first. */
export function findSeams(screenshot: Raster, options: SeamOptions = {}): Seam[] {
  const { width, height } = screenshot;
  const field = lumaField(screenshot);
  const turned = new Int32Array(field.length);
  for (let y = 0; y < height; y++) for (let x = 0; x < width; x++) turned[x * height + y] = field[y * width + x]!;
  const seams: Seam[] = [
    ...linesOf(field, width, height, options).map((line) => ({ axis: "row" as const, ...line })),
    ...linesOf(turned, height, width, options).map((line) => ({ axis: "col" as const, ...line })),
  ];
  const weight = ({ step, along }: Seam) => Math.abs(step) * (along[1] - along[0]);
  return seams.sort((a, b) => weight(b) - weight(a));
}

/** Brightness in thousandths: whole numbers add up exactly, and faster. */
const UNIT = 1000;

function lumaField({ data }: Raster): Int32Array {
  const field = new Int32Array(data.length / 4);
  for (let i = 0; i < field.length; i++) {
    field[i] = Math.round(UNIT * luma(data[4 * i]!, data[4 * i + 1]!, data[4 * i + 2]!));
  }
  return field;
}

type Line = Omit<Seam, "axis">;

/** The seams that run along the rows of a field. */
function linesOf(field: Int32Array, width: number, height: number, options: SeamOptions): Line[] {
  const threshold = options.step ?? SEAM_STEP;
  const leastRun = Math.max(8, Math.round((options.run ?? SEAM_RUN) * width));
  const largestGap = Math.max(3, Math.round(0.06 * width));
  const fewest = leastRun / (largestGap + SMOOTHED); // a run has at least so many places above the threshold
  const sums = new Int32Array((height + 1) * width); // of each column down to a row, so that any band's mean is one step
  for (let i = 0; i < field.length; i++) sums[i + width] = sums[i]! + field[i]!;

  const found: (Line & { score: number })[] = [];
  const lighter = new Float64Array(width);
  const darker = new Float64Array(width);
  for (const thickness of THICKNESSES) {
    const side = Math.max(3, thickness);
    const [ofOwn, ofSide] = [1 / (thickness * UNIT), 1 / (side * UNIT)];
    for (let y = 1 + side; y + thickness + 1 + side <= height; y++) {
      const [own, ownEnd] = [y * width, (y + thickness) * width];
      const [above, aboveEnd] = [own - (1 + side) * width, own - width];
      const [below, belowEnd] = [ownEnd + width, ownEnd + (1 + side) * width];
      let [lights, darks] = [0, 0]; // most lines have hardly any, and are done with
      for (let x = 0; x < width; x++) {
        const inside = (sums[ownEnd + x]! - sums[own + x]!) * ofOwn;
        const over = inside - (sums[aboveEnd + x]! - sums[above + x]!) * ofSide;
        if (over < threshold && over > -threshold) continue;
        const under = inside - (sums[belowEnd + x]! - sums[below + x]!) * ofSide;
        if (over > threshold && under > threshold) lights++;
        else if (over < -threshold && under < -threshold) darks++;
      }
      if (lights < fewest && darks < fewest) continue;
      for (let x = 0; x < width; x++) {
        const inside = (sums[ownEnd + x]! - sums[own + x]!) * ofOwn;
        const over = (sums[aboveEnd + x]! - sums[above + x]!) * ofSide;
        const under = (sums[belowEnd + x]! - sums[below + x]!) * ofSide;
        lighter[x] = inside - Math.max(over, under);
        darker[x] = Math.min(over, under) - inside;
      }
      for (const [difference, count, sign] of [
        [lighter, lights, 1],
        [darker, darks, -1],
      ] as const) {
        if (count < fewest) continue;
        const along = longestRun(difference, threshold, largestGap);
        if (!along) continue;
        const length = along[1] - along[0] + 1;
        if (length < leastRun) continue;
        const strength = difference.subarray(along[0], along[1] + 1).reduce((sum, value) => sum + value, 0) / length;
        const score = strength * length * (1 + 0.1 * thickness);
        found.push({ from: y, to: y + thickness - 1, step: round1(sign * strength), along, score });
      }
    }
  }
  const kept: Line[] = [];
  for (const { score, ...line } of found.sort((a, b) => b.score - a.score)) {
    const isShown = kept.some(
      ({ step, from, to }) => step > 0 === line.step > 0 && line.from <= to + 2 && line.to >= from - 2,
    );
    if (!isShown) kept.push(line);
  }
  return kept;
}

/** The longest stretch above a threshold, once smoothed. Gaps up to a size don't end it. */
function longestRun(
  difference: Float64Array,
  threshold: number,
  largestGap: number,
): [first: number, last: number] | null {
  const { length } = difference;
  let sum = (difference[0] ?? 0) + (difference[1] ?? 0);
  let [first, last] = [0, -1]; // of the longest
  let [start, end] = [0, Number.NEGATIVE_INFINITY]; // of the one before x
  for (let x = 0; x < length; x++) {
    if (x + 2 < length) sum += difference[x + 2]!;
    if (x > 2) sum -= difference[x - 3]!;
    if (sum <= threshold * SMOOTHED) continue;
    if (x - end - 1 > largestGap) start = x;
    end = x;
    if (end - start > last - first) [first, last] = [start, end];
  }
  return last < 0 ? null : [first, last];
}
