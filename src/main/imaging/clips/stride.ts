import { differ, type Motion, quartered } from "./frames.ts";

/** In a stride the figure moves, and doesn't just stand: by this share of the film's stronger steps. */
const LEAST_MOTION = 0.4;

/** Who breathes moves less than this from frame to frame, and so does a picture that is put back in its place. */
const WALKING = 0.1;

/** How unlike each other two rounds may be, against what moves from frame to frame. Else they are none. */
const MOST_UNLIKE = 0.7;

/** A longer stride must be this much better, or two strides would pass for one. */
const LONGER = 0.95;

/**
 * One stride of a walk or run, as the frames that make a loop; null when nothing repeats. A stride slower than the wanted
 * time is thinned out.
 */
export function strideOf(
  { quarters, steps, fromStart, pixels }: Motion,
  fps: number,
  seconds?: number,
): { frames: number[]; length: number } | null {
  const total = steps.length;
  const strong = steps.toSorted((a, b) => a - b)[Math.floor(0.8 * total)]!;
  const tiny = quarters.map(quartered);
  const shortest = Math.max(4, Math.round(0.3 * fps));
  const longest = Math.min(Math.round(1.6 * fps), Math.floor(total / 2));
  let best: { start: number; length: number; score: number } | null = null;
  for (let length = shortest; length <= longest; length++) {
    // Every second frame is enough. Windows share most of them.
    const unlike = tiny.slice(length).map((later, i) => (i % 2 === 0 ? differ(tiny[i]!, later, pixels / 16) : 0));
    for (let start = 0; start + 2 * length <= total; start += 2) {
      const moved = mean(steps.slice(start + 1, start + length));
      if (moved < Math.max(WALKING, LEAST_MOTION * strong)) continue;
      const pairs = unlike.slice(start, start + length).filter((_, i) => i % 2 === 0);
      const score = mean(pairs) / moved;
      if (!best || score < (length === best.length ? 1 : LONGER) * best.score) best = { start, length, score };
    }
  }
  if (!best || best.score > MOST_UNLIKE) return null;

  const { length } = best;
  let start = best.start;
  for (let i = start; i < best.start + length; i++) if (fromStart[i]! < fromStart[start]!) start = i;
  const wanted = seconds === undefined ? length : Math.max(4, Math.round(seconds * fps));
  const count = wanted >= 0.87 * length ? length : wanted;
  return { frames: Array.from({ length: count }, (_, k) => start + Math.floor((k * length) / count)), length };
}

function mean(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0) / values.length;
}
