import { upperMedian } from "../../../shared/numbers.ts";
import { alpha, type Box, bounds, type Raster } from "../../../shared/pictures/raster.ts";

/** A pixel is drawn from this alpha on, when figures are told apart. */
export const DRAWN = 97;

/** A run of rows or columns that hold something, and how much. Both ends belong to it. */
type Segment = { start: number; end: number; mass: number };

/** The runs of counts of at least `least` from `from` up to `to`. */
export function segments(counts: ArrayLike<number>, from: number, to: number, least: number): Segment[] {
  const runs: Segment[] = [];
  let run: Segment | null = null;
  for (let i = from; i < to; i++) {
    const count = counts[i]!;
    if (count < least) {
      run = null;
    } else if (run) {
      run.end = i;
      run.mass += count;
    } else {
      run = { start: i, end: i, mass: count };
      runs.push(run);
    }
  }
  return runs;
}

function widthOf({ start, end }: Segment): number {
  return end - start + 1;
}

function merged(a: Segment, b: Segment): Segment {
  return { start: Math.min(a.start, b.start), end: Math.max(a.end, b.end), mass: a.mass + b.mass };
}

/** Joins what is light beside the typical segment, such as a shadow or a spark, to its nearer neighbour. */
function absorbSmall(list: readonly Segment[], fraction: number): Segment[] {
  const left = [...list];
  while (left.length > 1) {
    const typical = upperMedian(left.map(({ mass }) => mass));
    const light = left.findIndex(({ mass }) => mass < typical * fraction);
    if (light < 0) break;
    const gapTo = (a: Segment | undefined, b: Segment | undefined) =>
      a && b ? b.start - a.end : Number.POSITIVE_INFINITY;
    const isLeftNearer = gapTo(left[light - 1], left[light]) <= gapTo(left[light], left[light + 1]);
    const first = isLeftNearer ? light - 1 : light;
    left.splice(first, 2, merged(left[first]!, left[first + 1]!));
  }
  return left;
}

/** Cuts a segment into k parts, near where equal cuts would be but where there is least to cut through. */
function split({ start, end }: Segment, k: number, counts: ArrayLike<number>): Segment[] {
  const width = (end - start + 1) / k;
  const cuts = [start];
  for (let i = 1; i < k; i++) {
    const target = start + i * width;
    let cut = Math.round(target);
    const last = Math.min(end - 1, Math.round(target + 0.2 * width));
    for (let at = Math.max(start + 1, Math.round(target - 0.2 * width)); at <= last; at++) {
      if (counts[at]! < counts[cut]!) cut = at;
    }
    cuts.push(cut);
  }
  return cuts.map((from, i) => {
    const to = i + 1 < k ? cuts[i + 1]! - 1 : end;
    let mass = 0;
    for (let at = from; at <= to; at++) mass += counts[at]!;
    return { start: from, end: to, mass };
  });
}

type Band = Segment & { columns: Uint32Array };
type Figure = Segment & { band: Band };

/** Less than this share of the middle figure is a part of one, such as a blade in mid-air. */
const PART = 0.4;

/**
 * The boxes of figures that were drawn side by side, band by band and from the left. Close or touching ones are joined or
 * split towards the count that was asked for; there may still be more or fewer. Of an animation more frames may have been
 * drawn than asked for: then only what is no whole figure is joined.
 */
export function sliceFrames(cutOut: Raster, count: number, { mayBeMore = false } = {}): Box[] {
  const bands = bandsOf(cutOut);
  let figures = (!mayBeMore && standingApart(bands, count)) || figuresOf(bands, count);
  if (figures.length === 0) return [];
  const middle = upperMedian(figures.map(({ mass }) => mass));
  const isWhole = ({ mass }: Segment) => mayBeMore && mass >= PART * middle;
  while (figures.length > count) {
    let nearest = -1;
    let least = Number.POSITIVE_INFINITY;
    figures.forEach((figure, i) => {
      const next = figures[i + 1];
      if (next?.band !== figure.band || next.start - figure.end >= least) return;
      if (isWhole(figure) && isWhole(next)) return;
      nearest = i;
      least = next.start - figure.end;
    });
    if (nearest < 0) break;
    const [a, b] = [figures[nearest]!, figures[nearest + 1]!];
    figures.splice(nearest, 2, { ...merged(a, b), band: a.band });
  }
  while (figures.length < count) {
    const expected = figures.reduce((sum, figure) => sum + widthOf(figure), 0) / count;
    const widest = figures.reduce((best, figure) => (widthOf(figure) > widthOf(best) ? figure : best));
    const parts = Math.min(count - figures.length + 1, Math.round(widthOf(widest) / expected));
    if (parts < 2) break;
    const { band } = widest;
    figures = figures.flatMap((figure) =>
      figure === widest ? split(widest, parts, band.columns).map((part) => ({ ...part, band })) : [figure],
    );
  }
  return figures.flatMap((figure) => {
    const { band } = figure;
    const area = { x: figure.start, y: band.start, w: widthOf(figure), h: widthOf(band) };
    return bounds(cutOut, undefined, area) ?? [];
  });
}

/** Bands nearer to each other than this share of their height may be parts of the same figures. */
const CLOSE = 0.05;

/** The columns of the whole picture, where they hold just as many figures as were asked for. Their heads may float high. */
function standingApart(bands: readonly Band[], count: number): Figure[] | null {
  if (bands.length < 2) return null;
  const columns = bands[0]!.columns.map((_, x) => bands.reduce((sum, band) => sum + band.columns[x]!, 0));
  const whole = { ...bands.reduce<Segment>(merged, bands[0]!), columns };
  const figures = runsIn(whole);
  return figures.length === count ? figures : null;
}

function runsIn(band: Band): Figure[] {
  const runs = segments(band.columns, 0, band.columns.length, Math.max(1, Math.round(0.004 * widthOf(band))));
  return absorbSmall(runs, 0.15).map((run) => ({ ...run, band }));
}

/** The figures in all bands. Heads that float above their bodies are a band of their own, and make too many of them. */
function figuresOf(bands: readonly Band[], count: number): Figure[] {
  const figures = bands.flatMap(runsIn);
  const upper = bands.findIndex((band, i) => {
    const next = bands[i + 1];
    return next && next.start - band.end < CLOSE * (next.end - band.start);
  });
  if (figures.length <= count || upper < 0) return figures;
  const [a, b] = [bands[upper]!, bands[upper + 1]!];
  const whole = { ...merged(a, b), columns: a.columns.map((held, x) => held + b.columns[x]!) };
  const joined = figuresOf(bands.toSpliced(upper, 2, whole), count);
  return joined.length < count ? figures : joined;
}

/** The bands of rows that figures stand in, and how much each of their columns holds. */
function bandsOf(cutOut: Raster): Band[] {
  const { width, height } = cutOut;
  const isDrawn = (x: number, y: number) => alpha(cutOut, x, y) >= DRAWN;
  const rows = new Uint32Array(height);
  for (let y = 0; y < height; y++) for (let x = 0; x < width; x++) if (isDrawn(x, y)) rows[y]!++;
  const runs = segments(rows, 0, height, Math.max(1, Math.round(0.002 * width)));
  return absorbSmall(runs, 0.2).map((run) => {
    const columns = new Uint32Array(width);
    for (let y = run.start; y <= run.end; y++) for (let x = 0; x < width; x++) if (isDrawn(x, y)) columns[x]!++;
    return { ...run, columns };
  });
}
