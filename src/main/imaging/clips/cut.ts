import {
  type ClipFrame,
  changedShare,
  type FilmSize,
  figureBox,
  type Motion,
  massCentre,
  measureMotion,
  movedBy,
  range,
} from "./frames.ts";
import { strideOf } from "./stride.ts";

/** What is to become of a film: each kind finds the frames it needs, and the order in which they play. */
export type CutKind = "idle" | "cycle" | "rise" | "descent" | "landing" | "through" | "strike" | "flinch";

export type ClipCut = {
  /** The frames in use, as places in the list that was cut, ascending. */
  used: number[];
  /** The play order, as places in `used`. */
  order: number[];
  /** The place in `order` at which a strike lands. */
  impact?: number;
  /** How far the figure of a loop wanders to the right from frame to frame, though it should stay on the spot. */
  drift?: number;
  /** The game itself lifts and lowers a figure that jumps, so every frame stands on the ground. */
  grounded?: true;
};

type CutOptions = {
  fps?: number;
  /** How long one stride of a walk or run should take. */
  cycleSeconds?: number;
  /** The figure as it stands when the film begins, on the ground. */
  stance?: ClipFrame;
  /** The frames hold one round of the loop and nothing else, when no shorter stride is found in them. */
  isRound?: boolean;
};

/** How much a still figure's picture may change: a film is never quite still. */
const HELD = 0.01;

/** A cut in which less of the figure changes doesn't move. */
export const MIN_CUT_MOTION = 0.02;

/** Seconds of the way out, the hold and the way back. */
const TIMING = { strike: [0.42, 0.12, 0.38], flinch: [0.22, 0.08, 0.34] } as const;

/** Chooses the frames that make one clip of a film, and their order. */
export function cutClip(
  frames: readonly ClipFrame[],
  size: FilmSize,
  how: CutKind,
  { fps = 24, cycleSeconds, isRound = false, stance = frames[0] }: CutOptions = {},
): ClipCut {
  if (frames.length < 2) return { used: [0], order: [0] };
  if (how === "cycle") return cutCycle(frames, size, { fps, cycleSeconds, isRound });
  const motion = measureMotion(frames, size);
  switch (how) {
    case "idle":
      return cutIdle(frames, motion);
    case "rise":
    case "descent":
    case "landing":
      return cutJump(frames, motion, how, fps, stance!) ?? straight(movingPart(motion));
    case "through":
      return straight(movingPart(motion));
    case "strike":
    case "flinch":
      return cutReturn(frames, motion, how, fps);
    default:
      throw new Error(`there is no cut of the kind ${how satisfies never}`);
  }
}

/** The share of the figure that changes most from the first frame played. */
export function cutMotion(frames: readonly ClipFrame[], { used, order }: ClipCut): number {
  const first = frames[used[order[0]!]!];
  return first ? used.reduce((most, i) => Math.max(most, changedShare(frames[i]!, first)), 0) : 0;
}

function straight(used: number[]): ClipCut {
  return { used, order: range(0, used.length) };
}

/**
 * One round of a loop. Who walks on the spot wanders a little all the same, so rounds are looked for with the figure's
 * weight held in one place. That alone would make the body sway against its arms and legs.
 */
function cutCycle(
  frames: readonly ClipFrame[],
  size: FilmSize,
  { fps, cycleSeconds, isRound }: Required<Pick<CutOptions, "fps" | "isRound">> & CutOptions,
): ClipCut {
  const centres = frames.map((frame) => massCentre(frame) ?? size.width / 2);
  const steady = frames.map((frame, i) => movedBy(frame, Math.round(centres[0]! - centres[i]!)));
  const motion = measureMotion(steady, size);
  const stride = strideOf(motion, fps, cycleSeconds);
  const used = stride?.frames ?? (isRound ? range(0, frames.length) : returningPart(motion));
  return { ...straight(used), drift: driftOf(centres, used[0]!, stride?.length ?? used.length) };
}

/** How far the figure's weight is further on after a whole round, which its arms and legs have no part in. */
function driftOf(centres: readonly number[], start: number, round: number): number {
  const next = centres[start + round];
  if (next === undefined) {
    const [last, before] = [centres[start + round - 1]!, centres[start + round - 2]!];
    return (2 * last - before - centres[start]!) / round;
  }
  const later = centres.slice(start + round);
  return later.reduce((sum, centre, i) => sum + centre - centres[start + i]!, 0) / later.length / round;
}

/** The frames with the figure of a loop where it would be if it hadn't wandered. */
export function onTheSpot(frames: readonly ClipFrame[], { drift = 0 }: ClipCut): ClipFrame[] {
  return frames.map((frame) => movedBy(frame, -Math.round(drift * frame.time)));
}

function indexOfLeast(from: number, to: number, of: (i: number) => number): number {
  return range(from, to).reduce((best, i) => (of(i) < of(best) ? i : best), from);
}

/** From where the film comes to life to its quietest moment, and back. */
function cutIdle(frames: readonly ClipFrame[], { steps }: Motion): ClipCut {
  const count = frames.length;
  const hold = openingHold(frames);
  const from = hold < count - 2 ? hold : 0;
  const first = from + Math.floor((count - from) / 3);
  const last = Math.max(first + 1, from + Math.floor((2 * (count - from)) / 3));
  const quietest = indexOfLeast(first, last, (i) => steps[i]! + (steps[i + 1] ?? 0));
  const used = range(from, quietest + 1);
  const out = range(0, used.length);
  return { used, order: [...out, ...out.slice(1, -1).reverse()] };
}

/** The last frame of the still opening. */
function openingHold(frames: readonly ClipFrame[]): number {
  const first = frames.findIndex((frame, i) => i > 0 && changedShare(frame, frames[0]!) > HELD);
  return first < 0 ? frames.length - 1 : first - 1;
}

/** From the start to the frame that comes back nearest to it. */
function returningPart({ fromStart }: Motion): number[] {
  const count = fromStart.length;
  const back = range(Math.floor(count / 3), count).reduce(
    (best, i) => (fromStart[i]! < fromStart[best]! ? i : best),
    count - 1,
  );
  return range(0, Math.max(2, back));
}

/** From when a move starts to when it stops. */
function movingPart({ steps }: Motion): number[] {
  const isMoving = (step: number) => step > 0.15;
  const first = steps.findIndex(isMoving);
  const last = first < 0 ? -1 : steps.findLastIndex(isMoving);
  return range(Math.max(0, first - 2), Math.min(steps.length, last + 4));
}

function cutJump(
  frames: readonly ClipFrame[],
  { steps }: Motion,
  how: "rise" | "descent" | "landing",
  fps: number,
  stance: ClipFrame,
): ClipCut | null {
  const count = frames.length;
  const standing = figureBox(how === "landing" ? stance : frames[0]!); // a landing may begin in the air
  if (!standing) return null;
  const feet = frames.map((frame) => {
    const box = figureBox(frame);
    return box ? box.y + box.h : Number.POSITIVE_INFINITY;
  });
  const top = indexOfLeast(0, Math.min(count, 3 * fps), (i) => feet[i]!);
  const floor = standing.y + standing.h;
  if (floor - feet[top]! <= 0.05 * standing.h) return null;

  const ground = floor - 0.03 * standing.h;
  const isInAir = (i: number) => feet[i]! < ground;
  if (how === "rise") {
    let lift = top;
    while (lift > 0 && isInAir(lift - 1)) lift--;
    return { ...straight(range(Math.max(0, lift - 1), top + 1)), grounded: true };
  }
  const land = range(top + 1, count).find((i) => !isInAir(i)) ?? count;
  if (how === "descent") {
    const end = Math.min(count, top + Math.max(2, land - top));
    return { ...straight(range(top, end)), grounded: true };
  }
  if (land === count) return null;
  const last = Math.min(count - 1, land + Math.round(0.75 * fps));
  const strongest = Math.max(0.000001, ...steps.slice(land, last + 1));
  const isQuiet = (i: number) => steps.slice(i, i + 3).every((step) => step < 0.2 * strongest);
  const end = range(land + 4, last - 1).find(isQuiet) ?? last;
  return { ...straight(range(land, Math.min(count, Math.max(land + 1, end) + 1))), grounded: true };
}

/** Out to the peak of a blow, a short hold, and back the same way. */
function cutReturn(
  frames: readonly ClipFrame[],
  { steps, fromStart }: Motion,
  how: "strike" | "flinch",
  fps: number,
): ClipCut {
  const limit = Math.min(frames.length, 3 * fps);
  const furthest = indexOfLeast(1, limit, (i) => -fromStart[i]!);
  const peak = how === "strike" ? (blowEnd(steps.slice(0, limit), fromStart) ?? furthest) : furthest;

  const [out, hold, back] = TIMING[how];
  const countOf = (seconds: number) => Math.max(4, Math.min(peak + 1, Math.round(seconds * fps)));
  const way = steps.slice(0, peak + 1);
  const wayOut = pace(way, countOf(out), how === "strike" ? 1.6 : 1); // the wind-up is slow, the blow is fast
  const wayBack = pace(way, countOf(back), 1).reverse();
  const sequence = [...wayOut, ...new Array<number>(Math.round(hold * fps)).fill(peak), ...wayBack.slice(1)];
  const used = [...new Set(sequence)].sort((a, b) => a - b);
  const cut = { used, order: sequence.map((frame) => used.indexOf(frame)) };
  return how === "strike" ? { ...cut, impact: wayOut.length - 1 } : cut;
}

/**
 * Where the fastest movement ends: there a blow lands. The furthest reach would be the wind-up, for a sword that is raised
 * behind the head. What ends near the start is the way back, which may be as fast.
 */
function blowEnd(steps: readonly number[], fromStart: readonly number[]): number | undefined {
  const around = (i: number) => steps[i - 1]! + steps[i]! + (steps[i + 1] ?? 0);
  const away = Math.max(...fromStart.slice(0, steps.length)) / 2;
  const endOf = (fastest: number) => {
    let end = fastest;
    while (end + 1 < steps.length && steps[end + 1]! >= steps[fastest]! / 2) end++;
    return end;
  };
  const fastestFirst = range(1, steps.length).sort((a, b) => around(b) - around(a));
  return fastestFirst.map(endOf).find((end) => fromStart[end]! > away);
}

/** So many of the frames from the first to the last, spread evenly over the movement and not over the time. */
function pace(steps: readonly number[], count: number, power: number): number[] {
  let sum = 0;
  const moved = steps.map((step) => (sum += step));
  const [from, to] = [moved[0]!, moved.at(-1)!];
  return range(0, count).map((k) => {
    if (k === 0) return 0;
    if (k === count - 1) return steps.length - 1;
    const target = from + (k / (count - 1)) ** power * (to - from);
    return indexOfLeast(0, moved.length, (i) => Math.abs(moved[i]! - target));
  });
}
