import { round2 } from "../../../shared/numbers.ts";
import { bounds, opaqueBox, type Point, type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import { resize } from "../resize.ts";
import type { FoundPart } from "./find-parts.ts";
import { endsOf } from "./measure-part.ts";

export type LimbToFind = {
  name: string;
  /** Upright, its joint at the top. */
  image: Raster;
  /** How tall it should be in the object's picture. */
  height: number;
  /** Where its joint may be there. */
  near: { x0: number; y0: number; x1: number; y1: number };
  /** The share of its height, from the top, that doesn't count: a shoulder is covered by clothes. */
  from?: number;
};

/** A rigid part that was found before, which limbs can't be. */
type ClaimedPart = Omit<FoundPart, "score"> & { image: Raster };

type LimbFound = {
  joint: Point;
  /** How far it is turned, in degrees clockwise. */
  turn: number;
  score: number;
};

/** The height that the figure has while limbs are looked for. */
const HEIGHT = 160;

/** A limb that fits less isn't there. */
const MIN_LIMB_SCORE = 0.55;

const TURNS = Array.from({ length: 17 }, (_, i) => 3 * i - 24);
const FINE_TURNS = [-1.5, -1, -0.5, 0.5, 1, 1.5];

/** By how much better a limb must fit for each degree that it is turned: two legs side by side also hold a slanted one. */
const LEANING = 0.004;

/** What a pixel of the small picture is. */
const OUTSIDE = 0;
const FREE = 1;
const CLAIMED = 2;
const EDGE = 3;

type Pixels = { x: Int32Array; y: Int32Array };
type LimbShape = { points: Point[]; beyond: Point[] };
type Match = { x: number; y: number; turn: number; score: number };

/** Finds where arms and legs hang in an object's picture, and how they are turned, by their shapes alone. */
export function findLimbs(
  base: Raster,
  claimed: readonly ClaimedPart[],
  limbs: readonly LimbToFind[],
): Map<string, LimbFound> {
  const found = new Map<string, LimbFound>();
  const box = opaqueBox(base);
  if (!box) return found;
  const scale = Math.min(1, HEIGHT / box.h);
  const field = fieldOf(base, claimed, scale);
  for (const limb of limbs) {
    const shape = limbShape(limb, scale);
    const best = shape && bestMatch(shape, limb.near, scale, field);
    if (!best || best.score < MIN_LIMB_SCORE) continue;
    const joint = { x: round2(best.x / scale), y: round2(best.y / scale) };
    found.set(limb.name, { joint, turn: round2(best.turn), score: round2(best.score) });
    const { x, y } = turned(shape.points, best.turn);
    for (const [i, dx] of x.entries()) field.claim(best.x + dx, best.y + y[i]!);
  }
  return found;
}

type Field = ReturnType<typeof fieldOf>;

/** The small picture, as what is free in it for limbs. */
function fieldOf(base: Raster, claimed: readonly ClaimedPart[], scale: number) {
  const sized = (value: number) => Math.max(1, Math.round(value * scale));
  const small = resize(base, sized(base.width), sized(base.height));
  const { width, height } = small;
  const states = new Uint8Array(width * height);
  for (let pixel = 0; pixel < states.length; pixel++) if (small.data[pixel * 4 + 3]! >= SOLID) states[pixel] = FREE;
  const at = (x: number, y: number) => (x < 0 || y < 0 || x >= width || y >= height ? OUTSIDE : states[y * width + x]!);
  const claim = (x: number, y: number) => {
    if (at(x, y) === FREE) states[y * width + x] = CLAIMED;
  };
  for (const { image, x, y, w, h } of claimed) {
    const part = resize(image, sized(w), sized(h));
    const [left, top] = [Math.round(x * scale), Math.round(y * scale)];
    for (let pixel = 0; pixel < part.width * part.height; pixel++) {
      if (part.data[pixel * 4 + 3]! < SOLID) continue;
      claim(left + (pixel % part.width), top + Math.floor(pixel / part.width));
    }
  }
  /** Beside the figure a limb may reach a pixel too far. */
  const probe = (x: number, y: number) => {
    const state = at(x, y);
    if (state !== OUTSIDE) return state;
    const isBeside = at(x - 1, y) === FREE || at(x + 1, y) === FREE || at(x, y - 1) === FREE || at(x, y + 1) === FREE;
    return isBeside ? EDGE : OUTSIDE;
  };
  return { at, claim, probe };
}

/** A limb's pixels from its joint, and the places below its end, where the figure mustn't go on. */
function limbShape({ image, height, from = 0 }: LimbToFind, scale: number): LimbShape | null {
  const h = Math.max(4, Math.round(height * scale));
  const w = Math.max(2, Math.round((image.width * h) / image.height));
  const picture = resize(image, w, h);
  const box = bounds(picture);
  if (!box) return null;
  const { top: joint } = endsOf(picture, box);
  const points: Point[] = [];
  for (let pixel = Math.floor(from * h) * w; pixel < w * h; pixel++) {
    if (picture.data[pixel * 4 + 3]! < SOLID) continue;
    points.push({ x: (pixel % w) + 0.5 - joint.x, y: Math.floor(pixel / w) + 0.5 - joint.y });
  }
  if (points.length < 8) return null;
  const bottom = points.at(-1)!.y + 0.5;
  const ends = points.filter(({ y }) => y >= bottom - Math.max(1, 0.04 * h));
  const reach = Math.max(2, Math.round(0.1 * h));
  const beyond = ends.flatMap(({ x, y }) => Array.from({ length: reach }, (_, i) => ({ x, y: y + i + 1 })));
  return { points, beyond };
}

/** The pixels that turned points fall on, each once. */
function turned(points: readonly Point[], degrees: number): Pixels {
  const [sin, cos] = [Math.sin((degrees * Math.PI) / 180), Math.cos((degrees * Math.PI) / 180)];
  const pixels = new Map<number, Point>();
  for (const { x, y } of points) {
    const pixel = { x: Math.round(x * cos - y * sin), y: Math.round(x * sin + y * cos) };
    pixels.set(pixel.y * 65_536 + pixel.x, pixel);
  }
  const list = [...pixels.values()];
  return { x: Int32Array.from(list, ({ x }) => x), y: Int32Array.from(list, ({ y }) => y) };
}

function bestMatch(limb: LimbShape, near: LimbToFind["near"], scale: number, field: Field): Match | null {
  let best: Match | null = null;
  const look = (turn: number, x0: number, x1: number, y0: number, y1: number) => {
    const points = turned(limb.points, turn);
    const beyond = without(turned(limb.beyond, turn), points);
    for (let y = y0; y <= y1; y++) {
      for (let x = x0; x <= x1; x++) {
        const score = scoreAt(x, y, points, beyond, field);
        const gain = best ? score - best.score - LEANING * (Math.abs(turn) - Math.abs(best.turn)) : 1;
        if (gain > 1e-9 || (gain >= -1e-9 && Math.abs(turn) < Math.abs(best!.turn))) best = { x, y, turn, score };
      }
    }
  };
  const [x0, x1] = [Math.floor(near.x0 * scale), Math.ceil(near.x1 * scale)];
  const [y0, y1] = [Math.floor(near.y0 * scale), Math.ceil(near.y1 * scale)];
  for (const turn of TURNS) look(turn, x0, x1, y0, y1);
  const rough = best as Match | null;
  if (rough) {
    for (const more of FINE_TURNS) look(rough.turn + more, rough.x - 1, rough.x + 1, rough.y - 1, rough.y + 1);
  }
  return best;
}

function without({ x, y }: Pixels, others: Pixels): Pixels {
  const taken = new Set(Array.from(others.x, (ox, i) => others.y[i]! * 65_536 + ox));
  const isFree = (i: number) => !taken.has(y[i]! * 65_536 + x[i]!);
  return { x: x.filter((_, i) => isFree(i)), y: y.filter((_, i) => isFree(i)) };
}

function scoreAt(jointX: number, jointY: number, points: Pixels, beyond: Pixels, { at, probe }: Field): number {
  const counts = [0, 0, 0, 0];
  for (let i = 0; i < points.x.length; i++) counts[probe(jointX + points.x[i]!, jointY + points.y[i]!)]!++;
  let off = counts[OUTSIDE]!;
  for (let i = 0; i < beyond.x.length; i++) {
    if (at(jointX + beyond.x[i]!, jointY + beyond.y[i]!) === FREE) off++;
  }
  const on = counts[FREE]!;
  return (on - off) / Math.max(on + off + counts[EDGE]!, points.x.length / 3);
}
