import { hsv, medianOf, type Rgb } from "../../../shared/pictures/colours.ts";
import { type Point, type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import { brightness, distance, isMarkerPixel } from "../cutout/pixels.ts";
import { measureBuild } from "../measures/body-build.ts";
import { estimateHand } from "./hand-frames.ts";
import { endsNear, otherHand, SAME } from "./other-hand.ts";

/** A marker on a hand: its middle, its width and the hue it was painted in. */
export type Dot = Point & { side: number; hue: number };

/** Nearer to a dot than this its colour is mixed into all others. */
const MIXED = 2;

/** Darker than this it may be the outline that a hand is drawn with. */
const INK = 72;
/** The colours of a face darker than this are nearer to other dark ones. */
const DARK_SKIN = 80;
/** As a share of the dot's width. What is dark further out than that is a glove, or a shadow. */
const THICKEST_LINE = 0.35;
/** How bright an outline is at most, as a share of what lies beyond. */
const OUTLINE = 0.6;

/** How far from its dot a hand's arm is seen, in pixels and as a share of the dot's width. */
const LEAST_REACH = 8;
const ARM_REACH = 0.6;

/** Neighbours in a plain area differ by no more. A thin line and a soft edge have no colour to go by. */
const PLAIN = 24;
/** Colours nearer to each other than this may be one in another light. */
const ALIKE = 56;

/** How much of a hand is seen around its dot at least, as a share of the dot. Less may be the soft edge of a sleeve. */
const LEAST_RIM = 0.125;

/**
 * The colour of the hand that a marker covers. `rings` are the figure's pixels around the dot, from the inside out.
 *
 * A hand that is larger than its dot shows all around it. Else there is but an outline, and beyond it the arm and the clothes
 * that the hand is in front of. Then the other hand tells, also whether a dark one is a glove. Where that can't be made out,
 * this one has the face's colour, if the arm has it too or there is more of it. An orc's is green. Else it wears a glove.
 * Where all is dark, so is the hand.
 */
export function handColour(figure: Raster, rings: readonly number[][], dot: Dot): Rgb | null {
  const { data } = figure;
  const { isInk, isTinted, tells } = pixelsOf(figure, dot);
  const enough = dot.side / 2;
  const beside = rings.slice(MIXED, Math.max(LEAST_REACH, ARM_REACH * dot.side)).flat();

  const nearest: number[] = [];
  let [seen, dark, reach] = [0, 0, MIXED];
  for (; reach < rings.length && nearest.length < enough; reach++) {
    const ring = rings[reach]!;
    seen += ring.length;
    dark += ring.filter(isInk).length;
    nearest.push(...ring.filter((pixel) => !isInk(pixel) && tells(pixel)));
    if (reach > THICKEST_LINE * dot.side && dark > 0.8 * seen) {
      const hand = beside.filter(isInk);
      const arm = hand.filter(tells);
      // A glove without an arm as dark is seen between the dot and its own outline: in the first two rings.
      return otherHand(figure, dot) ?? medianOf(data, arm.length < enough ? hand.slice(0, 8 * dot.side) : arm);
    }
  }
  const colour = medianOf(data, nearest);
  if (!colour) {
    const edge = rings.slice(2 * MIXED, 3 * MIXED).flat();
    const clean = edge.filter((pixel) => !isTinted(pixel));
    return medianOf(data, clean.length > 0 ? clean : edge);
  }
  const isLine = (pixel: number) => brightness(data, pixel) < OUTLINE * Math.max(...colour);
  const isOutlined = rings.slice(0, reach).some((ring) => 2 * ring.filter(isLine).length > ring.length);
  const rim = beside.filter((pixel) => distance(data, pixel * 4, colour) < SAME);
  const isAllAround = !isOutlined && likest(data, nearest, colour, 0.9 * nearest.length) !== null;
  const shows = isAllAround && rim.length > LEAST_RIM * dot.side ** 2;
  const other = otherHand(figure, dot);
  const isAlike = other && distance(Uint8Array.from(other), 0, colour) < ALIKE; // and has no trace of the marker
  if (shows && !isAlike && endsNear(figure, dot, dot.side, colour)) return colour; // a sleeve or a cloak goes on
  return other ?? (shows ? colour : hiddenHand(figure, beside, dot, colour));
}

/** What single pixels are, and whether they tell a colour. What is dark tells one where it is wider than a line. */
function pixelsOf(figure: Raster, { hue, side }: Dot) {
  const line = Math.ceil((THICKEST_LINE * side) / 2);
  const isInk = (pixel: number) => brightness(figure.data, pixel) < INK;
  const isTinted = (pixel: number) => isMarkerPixel(figure, pixel, hue, false);
  const tells = (pixel: number) =>
    !isTinted(pixel) && isPlain(figure, pixel) && (!isInk(pixel) || isPlain(figure, pixel, line, PLAIN / 2));
  return { isInk, isTinted, tells };
}

/** The colour of a hand of which only the outline shows: what is `around` it, unless the rest of the figure tells better. */
function hiddenHand(figure: Raster, beside: readonly number[], dot: Dot, around: Rgb): Rgb {
  const { data } = figure;
  const { tells } = pixelsOf(figure, dot);
  const enough = dot.side / 2;
  const face = faceColour(figure);
  if (!face) return around;
  const alike = Math.max(...face.colour) < DARK_SKIN ? ALIKE / 2 : ALIKE;
  const isLikeFace = (pixel: number) => distance(data, pixel * 4, face.colour) < alike && tells(pixel);
  const arm = likest(data, beside.filter(isLikeFace), face.colour, enough);
  if (arm) return arm;
  const body: number[] = [];
  for (let pixel = face.end; pixel < data.length / 4; pixel++) if (data[pixel * 4 + 3]! >= SOLID) body.push(pixel);
  const skin = body.filter(isLikeFace);
  if (!isHuman(face.colour) && skin.length > MOST_SKIN * body.length) return around;
  const bare = likest(data, skin.slice(0, dot.side ** 2), face.colour, dot.side ** 2 / 4);
  if (bare) return bare;
  // A glove then: what the arm beside the dot and the other hand have in common, as long as that isn't the clothes.
  const plain = body.filter(tells);
  const hand = furthest(figure, plain, dot.side);
  const glove = hand && likest(data, beside.filter(tells), hand, enough);
  const amountOf = (own: Rgb, part: readonly number[]) =>
    part.filter((pixel) => distance(data, pixel * 4, own) < ALIKE / 2).length;
  const top = plain.filter((pixel) => pixel < (dot.y + dot.side / 2) * figure.width); // trousers may have a glove's colour
  const seen = glove && amountOf(glove, top) < amountOf(around, plain) ? glove : around;
  return isHuman(face.colour) && isCloth(seen) ? face.colour : seen; // a glove is hardly ever of the sleeve's very colour
}

/** The colour of what reaches out furthest behind a figure, as its other hand may. Side views face right. */
function furthest(figure: Raster, body: readonly number[], side: number): Rgb | null {
  const hand = estimateHand(figure, -1);
  const isOnHand = (pixel: number) =>
    hand && Math.abs((pixel % figure.width) - hand.x) < side && Math.abs(pixel / figure.width - hand.y) < side / 2;
  return medianOf(figure.data, body.filter(isOnHand));
}

/** What covers more of a body, and isn't the colour of people, is a robe with its hood. */
const MOST_SKIN = 0.3;

function isHuman(colour: Rgb): boolean {
  const { h, s, v } = hsv(...colour);
  return h > 8 && h < 45 && s > 0.1 && s < 0.75 && v > 0.3;
}

/** Whether a colour is clearly a sleeve's. Steel has none, and gold its own: such an arm ends in a gauntlet. */
function isCloth(colour: Rgb): boolean {
  const { h, s, v } = hsv(...colour);
  return s > 0.3 && v > 0.15 && (h < 36 || h > 60);
}

/** In how many rows a head is looked at. */
const SAMPLES = 64;

/** The colour of the most of a face, and the pixel from which on the picture shows neither head nor neck. */
function faceColour(figure: Raster): { colour: Rgb; end: number } | null {
  const { width, height, data } = figure;
  const head = measureBuild(figure).head * height;
  const step = Math.ceil(head / SAMPLES);
  const face: number[] = [];
  for (let y = Math.round(0.45 * head); y < 0.9 * head; y += step) {
    const row: number[] = [];
    for (let x = 0; x < width; x += step) if (data[(y * width + x) * 4 + 3]! >= SOLID) row.push(y * width + x);
    face.push(...row.slice(Math.round(0.3 * row.length), Math.round(0.9 * row.length))); // side views face right
  }
  let colour = medianOf(data, face);
  for (let round = 0; colour && round < 3; round++) {
    const middle = colour; // it moves away from eyes and hair
    colour = medianOf(
      data,
      face.filter((pixel) => distance(data, pixel * 4, middle) < ALIKE),
    );
  }
  return colour && { colour, end: Math.min(height, Math.round(1.3 * head)) * width };
}

/** The middle of the `count` pixels that are most like a colour; null when fewer are like it at all. */
function likest(data: Uint8Array, pixels: readonly number[], colour: Rgb, count: number): Rgb | null {
  const away = (pixel: number) => distance(data, pixel * 4, colour);
  const alike = pixels.filter((pixel) => away(pixel) < ALIKE);
  return alike.length < count
    ? null
    : medianOf(data, alike.sort((a, b) => away(a) - away(b)).slice(0, Math.ceil(count)));
}

/** Whether the pixels so far away, on all four sides, have the same colour. */
function isPlain({ width, data }: Raster, pixel: number, away = 1, most = PLAIN): boolean {
  return [-away, away, -away * width, away * width].every((step) =>
    [0, 1, 2, 3].every((c) => Math.abs(data[pixel * 4 + c]! - (data[(pixel + step) * 4 + c] ?? 0)) <= most),
  );
}
