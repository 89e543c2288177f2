/**
 * Makes a rig from a body plan: the stock figure, or one whose rest pose lies on the object's own picture. Positions are
 * game px from the feet, y down.
 */
import type { Rig, RigAnim, RigMotion, RigView } from "../../design/records/rig.ts";
import type { RigPart, RigPartImage, RigPlan } from "../../design/records/rig-part.ts";
import { clamp, round4 } from "../../numbers.ts";
import type { Point } from "../../pictures/raster.ts";
import { bodyApart, fallen } from "../dying.ts";
import { keptAboveGround, keptOnFeet, keptStanding, type Outline, type Posed } from "../ground.ts";
import { partWidth } from "../limbs.ts";
import { scaleSide, viewOf } from "../views.ts";
import { drawnParts, type PlanView, RIG_PLANS, viewDef } from "./definitions.ts";
import { Fit, type Gait, type PartMeasure, WHOLE } from "./fit-measures.ts";
import type { BodyPlan, PlanPart, PlanParts, ViewFacing } from "./plans.ts";
import { cosOf, type Placement, restTurn, sinOf, snapToArt } from "./snap.ts";

type ByName<Value> = ReadonlyMap<string, Value>;

/** What the records take: one sword thinner than a pixel, or a boss of 400 px, would have the whole rig refused. */
const LEAST_SIZE = 1;
const LARGEST_SIZE = 2048;
const LARGEST_SPEED = 4096;
const MOST_SPARE = 32;

const PICTURE_SLACK = 0.015;
const LEG_OVERLAP = 0.12;
const HELD_PIN = 0.2;
const DESCRIPTION_LENGTH = 300;

/** The rig of a body plan at a height. What `keep` has drawn stays: on the same parts, or as spare pictures. */
export function fitRig(
  plan: BodyPlan,
  height: number,
  measures: ByName<PartMeasure> = new Map(),
  keep?: Rig,
  subject = "the character",
  placements: ByName<Placement> = new Map(),
  sizes: ByName<number> = new Map(),
): Rig {
  const rig = fitWith(RIG_PLANS[plan], plan, height, measures, keep, subject, placements, sizes);
  return keep?.views ? { ...rig, views: keep.views } : rig;
}

/** The front or the back, in step with the side view. */
export function fitRigView(
  plan: RigPlan,
  facing: ViewFacing,
  height: number,
  measures: ByName<PartMeasure> = new Map(),
  keep?: RigView,
  subject = "the character",
  placements: ByName<Placement> = new Map(),
  side?: Pick<Rig, "anims">,
  sizes: ByName<number> = new Map(),
): RigView {
  const rig = fitWith(viewDef(plan, facing), plan, height, measures, keep, subject, placements, sizes, gaitOf(side));
  const { parts, anims, sockets, motion } = rig;
  return { parts, anims, sockets, motion };
}

/** The steps that the views keep time with. */
export function gaitOf(side?: Pick<Rig, "anims">): Gait {
  const clip = (name: string) => side?.anims.find((anim) => anim.name === name);
  return { walk: clip("walk"), run: clip("run") };
}

type Kept = RigView & Partial<Pick<Rig, "spare" | "sheet">>;

/** The sizes that fitting works out, part by part. */
type Sizes = { placed: Map<string, Placement>; heights: Map<string, number>; widths: Map<string, number> };

function fitWith(
  { main, parts: planParts, build }: PlanView,
  plan: RigPlan,
  height: number,
  given: ByName<PartMeasure>,
  keep: Kept | undefined,
  subject: string,
  placements: ByName<Placement>,
  drawnSizes: ByName<number>,
  gait: Gait = {},
): Rig {
  const placed = placementsUsed(planParts, main, placements);
  const measures = measuresOf(planParts, given, keep);
  const sizes: Sizes = { placed, heights: heightsOf(planParts, height, placed, drawnSizes), widths: new Map() };
  takeShapes(planParts, measures, sizes);
  if (placed.has(main)) joinLegs(planParts, main, measures, sizes);
  if (!planParts.some(({ role }) => role === "leg")) putDown(placed, measures);
  const { heights, widths } = sizes;
  for (const { name, of } of planParts) {
    const width = of !== undefined && !widths.has(name) ? widths.get(of) : undefined;
    if (width !== undefined) widths.set(name, width);
  }
  for (const [name, width] of widths) {
    const aspect = width / (heights.get(name) ?? LEAST_SIZE);
    measures.set(name, { ...(measures.get(name) ?? WHOLE), aspect });
  }

  const built = build(new Fit(height, heights, measures), gait);
  const pictures = picturesOf(keep);
  built.parts = built.parts.filter(
    ({ name }) => !planParts.find((part) => part.name === name)?.holding || given.has(name) || pictures.has(name),
  );
  const snap = placed.size > 0 ? snapToArt(planParts, main, built, placed, measures) : undefined;

  const parts = built.parts.map(({ name, at, pivot, bend }): RigPart => {
    const part = planParts.find((one) => one.name === name) as PlanPart;
    const turn = round4(restTurn(part, placed));
    const width = widths.get(name);
    const parent = snap?.parents.get(name) ?? part.parent;
    const image = part.of === undefined ? pictures.get(name) : undefined;
    const tall = part.holding && (heights.get(name) ?? 0) >= HELD_PIN * height;
    return {
      name,
      role: part.role,
      description: part.of === undefined ? descriptionOf(part, subject) : "",
      at: rounded(snap?.places.get(name) ?? at),
      pivot: rounded(snap?.grips.get(name) ?? pivot),
      height: heights.get(name) ?? LEAST_SIZE,
      ...(width !== undefined && { width }),
      ...(Math.abs(turn) > 0.01 && { turn }),
      z: part.z,
      ...(part.parent !== undefined && { parent }),
      ...((part.pin || tall) && { pin: true }),
      ...(part.hidden && { hidden: true }),
      ...(part.of !== undefined && { of: part.of }),
      ...(part.tint !== undefined && { tint: part.tint }),
      ...(part.flip && { flip: true }),
      ...(bend && { bend: { ...bend, ...(bend.tip && { tip: rounded(bend.tip) }) } }),
      ...(image && { image }),
    };
  });
  const used = new Set(parts.filter(({ image }) => image).map(({ name }) => name));
  const spare = [...pictures].filter(([name]) => !used.has(name)).map(([name, image]) => ({ name, image }));
  const motion = motionOf(built.motion, snap?.moved);
  const anims = movesOf(built.anims, { plan, parts, motion }, { main, parts: planParts }, measures);
  return {
    plan,
    height: round4(height),
    parts,
    anims,
    sockets: built.sockets.map((socket) => ({ ...socket, ...rounded(socket) })),
    motion,
    ...(keep?.sheet && { sheet: keep.sheet }),
    ...(spare.length > 0 && { spare: spare.slice(-MOST_SPARE) }),
  };
}

/** What a builder's clips are on a rig of any build: its dying end up on the ground. */
function movesOf(
  built: readonly RigAnim[],
  { plan, parts, motion }: Posed,
  { main, parts: planParts }: PlanParts,
  measures: ByName<PartMeasure>,
): RigAnim[] {
  const measureOf = ({ name }: Pick<RigPart, "name">) => measures.get(name) ?? WHOLE;
  const shaped = parts.map((part) => ({ ...part, width: part.width ?? part.height * measureOf(part).aspect }));
  const held = new Set(planParts.filter(({ holding }) => holding).map(({ name }) => name));
  const outline: Outline = (part) => drawnCorners(part, measureOf(part));
  const rig = { plan, parts: shaped, motion };
  const body = bodyApart(rig, ({ name }) => name !== main);
  const feet: Outline = (part) => (part.role === "leg" ? outline(part) : undefined);
  const things: Outline = (part) => (held.has(part.name) ? outline(part) : undefined);
  // Seen from the front they fall on their side: the arm under them gives way, too.
  const isFront = planParts.some(({ mirror }) => mirror !== undefined);
  const limp = planParts.filter(({ name, role }) => held.has(name) || (isFront && role === "arm"));
  const hasKnees = parts.some(({ role, bend }) => role === "leg" && bend); // they put each foot in its place
  return built.map((one) => {
    if (one.name === "death") return fallen(one, { rig, body, outline, limp: new Set(limp.map(({ name }) => name)) });
    const clip = hasKnees ? one : keptStanding(rig, keptOnFeet(rig, one, feet), feet);
    if (clip.stride === undefined) return clip;
    return { ...keptAboveGround(rig, clip, things, held), stride: speed(clip.stride) };
  });
}

/** The moves that a plan gives to a rig of this shape, which was fitted to something that nobody has at hand. */
export function movesFor({ build, ...planParts }: PlanView, rig: Posed, height: number, gait?: Gait): RigAnim[] {
  const measures = new Map(
    rig.parts.map((part): [string, PartMeasure] => {
      const { image } = rig.parts.find(({ name }) => name === part.of) ?? part;
      const { box } = { ...WHOLE, ...(image?.box && { box: image.box }) };
      const { pivot, bend } = part;
      const ends = { top: pivot, left: pivot, right: pivot, bottom: bend?.tip ?? pivot };
      const ankle = pivot.y + (bend?.end ?? 1) * (ends.bottom.y - pivot.y);
      return [part.name, { aspect: partWidth(rig, part) / part.height, box, ends, ankle }];
    }),
  );
  const heights = new Map(rig.parts.map((part) => [part.name, part.height]));
  return movesOf(build(new Fit(height, heights, measures), gait).anims, rig, planParts, measures);
}

/** The corners of what is drawn of a part, from its pivot. */
function drawnCorners({ pivot, height, width = 0 }: RigPart, { box }: PartMeasure): ReturnType<Outline> {
  const [left, right] = [(box.x0 - pivot.x) * width, (box.x1 - pivot.x) * width];
  const [top, bottom] = [(box.y0 - pivot.y) * height, (box.y1 - pivot.y) * height];
  return [
    [left, top],
    [right, top],
    [right, bottom],
    [left, bottom],
  ];
}

function rounded({ x, y }: Point): Point {
  return { x: round4(x), y: round4(y) };
}

function sized(value: number): number {
  return Math.min(LARGEST_SIZE, Math.max(LEAST_SIZE, round4(value)));
}

function descriptionOf(part: PlanPart, subject: string): string {
  return part.draw(subject).replace(/\s+/g, " ").trim().slice(0, DESCRIPTION_LENGTH);
}

function speed(value: number): number {
  return Math.min(LARGEST_SPEED, Math.max(1, value));
}

function motionOf(built: Partial<RigMotion>, moved: Point = { x: 0, y: 0 }): RigMotion {
  const { pivot, follow = [], leanSpeed = 288 } = built;
  const shift = pivot?.y === 0 ? { x: 0, y: 0 } : moved; // what turns about its feet goes on doing so
  return {
    lean: 0,
    blend: 0.08,
    ...built,
    leanSpeed: speed(leanSpeed),
    ...(pivot && { pivot: rounded({ x: pivot.x + shift.x, y: pivot.y + shift.y }) }),
    follow: follow.map((one) => ({ ...one, speed: speed(one.speed) })),
  };
}

/** A side in another size, with what the records take: a belt can't get thinner than a pixel. */
export function resizedSide(side: Parameters<typeof scaleSide>[0], k: number): RigView {
  const { parts, anims, motion, ...rest } = viewOf(scaleSide(side, k));
  return {
    ...rest,
    parts: parts.map((part) => {
      const { height, width } = part;
      return { ...part, height: sized(height), ...(width !== undefined && { width: sized(width) }) };
    }),
    anims: anims.map((one) => (one.stride === undefined ? one : { ...one, stride: speed(one.stride) })),
    motion: motionOf(motion),
  };
}

/** Without the part that the figure hangs on, the others could lie anywhere. */
function placementsUsed(parts: readonly PlanPart[], main: string, placements: ByName<Placement>) {
  const used = new Map<string, Placement>();
  for (const { name, hidden, seen, of } of parts) {
    const placement = placements.get(name);
    if (!placement || hidden || placement.w <= 0 || placement.h <= 0) continue;
    if (placement.joint || (seen && of === undefined)) used.set(name, placement);
  }
  return used.has(main) ? used : new Map<string, Placement>();
}

function heightsOf(
  parts: readonly PlanPart[],
  height: number,
  placed: ByName<Placement>,
  drawnSizes: ByName<number>,
): Map<string, number> {
  const heights = new Map(parts.map(({ name, share }) => [name, sized(share * height)]));
  if (placed.size === 0) return heights;
  for (const { name, of } of parts) {
    const size = of === undefined ? drawnSizes.get(name) : undefined;
    if (size !== undefined) heights.set(name, sized(size));
  }
  for (const [name, { h }] of placed) heights.set(name, sized(h));
  for (const { name, of } of parts) {
    if (of !== undefined && (placed.has(of) || drawnSizes.has(of))) heights.set(name, heights.get(of) ?? LEAST_SIZE);
  }
  return heights;
}

function measuresOf(parts: readonly PlanPart[], given: ByName<PartMeasure>, keep: Kept | undefined) {
  const measures = new Map(given);
  for (const [name, { width, height, box = WHOLE.box }] of picturesOf(keep)) {
    if (!measures.has(name)) measures.set(name, { aspect: width / height, box });
  }
  const unmeasured = parts.filter(({ name }) => !measures.has(name));
  for (const { name, aspect, of } of unmeasured) {
    if (of === undefined) measures.set(name, { ...WHOLE, aspect });
  }
  for (const part of unmeasured) if (part.of !== undefined) copyMeasure(part, part.of, measures);
  return measures;
}

function copyMeasure({ name, flip }: PlanPart, of: string, measures: Map<string, PartMeasure>): void {
  const source = measures.get(of);
  if (source) measures.set(name, flip ? mirrorMeasure(source) : source);
}

/** The measure of the same picture, mirrored left to right. */
export function mirrorMeasure({ box, ends, ...others }: PartMeasure): PartMeasure {
  const mirrored = ({ x, y }: Point) => ({ x: round4(1 - x), y });
  return {
    ...others,
    box: { x0: round4(1 - box.x1), y0: box.y0, x1: round4(1 - box.x0), y1: box.y1 },
    ...(ends && {
      ends: {
        top: mirrored(ends.top),
        bottom: mirrored(ends.bottom),
        left: mirrored(ends.right),
        right: mirrored(ends.left),
      },
    }),
  };
}

/** A part is stretched to the shape that it has in the object's picture. */
function takeShapes(parts: readonly PlanPart[], measures: Map<string, PartMeasure>, { placed, widths }: Sizes): void {
  for (const [name, { w, h }] of placed) {
    const measure = measures.get(name) as PartMeasure;
    if (Math.abs(w / h - measure.aspect) <= PICTURE_SLACK * measure.aspect) continue;
    widths.set(name, sized(w));
    measures.set(name, { ...measure, aspect: w / h });
  }
  for (const part of parts) if (part.of !== undefined && widths.has(part.of)) copyMeasure(part, part.of, measures);
}

/** What has no legs stands on the lowest part that was found, however closely that was. */
function putDown(placed: Map<string, Placement>, measures: ByName<PartMeasure>): void {
  const bottoms = [...placed].map(([name, { y, h }]) => y + h * (measures.get(name) ?? WHOLE).box.y1);
  const lowest = Math.max(...bottoms);
  for (const [name, place] of placed) placed.set(name, { ...place, y: place.y - lowest });
}

/** Legs reach from the ground up into the body, and not out of its top, wherever it was found: they stay as thick. */
function joinLegs(
  parts: readonly PlanPart[],
  main: string,
  measures: ByName<PartMeasure>,
  { placed, heights, widths }: Sizes,
): void {
  const body = placed.get(main) as Placement;
  const { y0, y1 } = (measures.get(main) as PartMeasure).box;
  const overlap = body.h * (y1 - y0) * LEG_OVERLAP;
  const ends = { least: overlap - (body.y + body.h * y1), most: -(body.y + body.h * y0) - overlap };
  stretchLegs(parts, ends, measures, { placed, heights, widths });
  for (const { name, role, of } of parts) {
    if (role === "leg" && of !== undefined) heights.set(name, heights.get(of) ?? LEAST_SIZE);
  }
}

/** Gives legs a length between how high they reach at least and at most. */
function stretchLegs(
  parts: readonly PlanPart[],
  { least, most }: { least: number; most: number },
  measures: ByName<PartMeasure>,
  { placed, heights, widths }: Sizes,
): void {
  const legs = parts.filter(({ role }) => role === "leg");
  const found = legs.flatMap(({ name }) => {
    const { joint, turn = 0, ...placement } = placed.get(name) ?? {};
    return joint ? [{ name, joint, turn, ...(placement as Placement) }] : [];
  });
  const grow = Math.max(0, ...found.map(({ joint, turn }) => (joint.y + least) / Math.max(0.5, cosOf(turn))));
  if (grow > 0) {
    for (const { name, joint, turn, ...placement } of found) {
      const { box, ends } = measures.get(name) as PartMeasure;
      const length = (box.y1 - (ends?.top.y ?? box.y0)) * placement.h;
      const h = (placement.h * (length + grow)) / length;
      const hip = { x: joint.x + grow * sinOf(turn), y: joint.y - grow * cosOf(turn) };
      placed.set(name, { ...placement, h, joint: hip, turn });
      heights.set(name, sized(h));
      widths.set(name, sized(placement.w));
    }
  }
  for (const { name, of } of legs) {
    if (of !== undefined || placed.has(name)) continue;
    const { aspect, box } = measures.get(name) as PartMeasure;
    const before = heights.get(name) ?? LEAST_SIZE;
    const drawn = box.y1 - box.y0;
    const reach = clamp(before, least / (0.97 * drawn), most / drawn);
    if (reach === before) continue;
    heights.set(name, sized(reach));
    if (!widths.has(name)) widths.set(name, sized(before * aspect));
  }
}

/** Spare pictures first: one that a part shows is newer. */
function picturesOf(keep: Pick<Rig, "parts" | "spare"> | undefined): Map<string, RigPartImage> {
  const pictures = new Map((keep?.spare ?? []).map(({ name, image }) => [name, image]));
  for (const { name, of, image } of keep?.parts ?? []) if (image && of === undefined) pictures.set(name, image);
  return pictures;
}

/**
 * The heights of parts that were drawn but not found in the object's picture, from the scale of those found that were
 * drawn on the same sheet. `pixels` are the pictures' heights, `sheets` says which belong together.
 */
export function sheetSizes(
  placements: ByName<Pick<Placement, "h">>,
  pixels: ByName<number>,
  sheets: ByName<string>,
): Map<string, number> {
  const scales = new Map<string, number[]>();
  for (const [name, { h }] of placements) {
    const [pixelHeight = 0, sheet] = [pixels.get(name), sheets.get(name)];
    if (pixelHeight > 0 && sheet !== undefined) scales.set(sheet, [...(scales.get(sheet) ?? []), h / pixelHeight]);
  }
  const sizes = new Map<string, number>();
  for (const [name, pixelHeight] of pixels) {
    const found = scales.get(sheets.get(name) ?? "")?.toSorted((a, b) => a - b);
    const scale = found?.[found.length >> 1];
    if (scale !== undefined && pixelHeight > 0 && !placements.has(name)) sizes.set(name, round4(pixelHeight * scale));
  }
  return sizes;
}

/** The parts of a plan that still need a picture, given what a rig has. */
export function undrawnFor(plan: RigPlan, rig?: Pick<Rig, "parts" | "spare">): string[] {
  const pictures = picturesOf(rig);
  const has = new Set(rig?.parts.map(({ name }) => name));
  return drawnParts(plan)
    .filter(({ name, holding }) => !pictures.has(name) && (!holding || has.has(name)))
    .map(({ name }) => name);
}
