/** Where a rig's drawn parts lie in the object's own picture, so that the rig can be fitted to it. */
import type { Facing } from "../../../shared/design/records/primitives.ts";
import type { Rig } from "../../../shared/design/records/rig.ts";
import type { RigPlan } from "../../../shared/design/records/rig-part.ts";
import { round2 } from "../../../shared/numbers.ts";
import { copyOf, opaqueBox, type Raster, wholeOf } from "../../../shared/pictures/raster.ts";
import { PIECE_VIEW, type PlanView, planDef, viewDef } from "../../../shared/rig/bodies/definitions.ts";
import { fitRig, fitRigView, sheetSizes } from "../../../shared/rig/bodies/fit.ts";
import type { PartMeasure } from "../../../shared/rig/bodies/fit-measures.ts";
import type { Placement } from "../../../shared/rig/bodies/snap.ts";
import { channelsAt } from "../../../shared/rig/channels.ts";
import { apply, partCorners } from "../../../shared/rig/limbs.ts";
import { composeRig } from "../../../shared/rig/pose.ts";
import type { PartPictures } from "./draw-pose.ts";
import { findLimbs, type LimbToFind } from "./find-limbs.ts";
import { type FoundParts, findParts } from "./find-parts.ts";
import { measurePart } from "./measure-part.ts";

export type PlaceRequest = {
  plan: RigPlan;
  facing: Facing;
  /** The object's, in game px. */
  height: number;
  /** The sheet that each part was drawn on: parts of one sheet have one scale. */
  sheets: ReadonlyMap<string, string>;
};

/** What fitting a rig needs to know of its pictures. */
export type PlacedParts = {
  measures: Map<string, PartMeasure>;
  placements: Map<string, Placement>;
  /** The heights of drawn parts that weren't found, in game px. */
  sizes: Map<string, number>;
};

/** Without a picture of the object, the parts are only measured. */
export function placeParts(base: Raster | null, parts: PartPictures, request: PlaceRequest): PlacedParts {
  const { plan, facing, height, sheets } = request;
  const measures = new Map([...parts].map(([name, picture]) => [name, measurePart(picture)]));
  const view = facing === "side" ? planDef(plan) : viewDef(plan, facing);
  if (!base || !view) return { measures, placements: new Map(), sizes: new Map() };

  const wanted = view.parts.flatMap(({ name, seen, of, z, share }) => {
    const image = seen && of === undefined ? parts.get(name) : undefined;
    const sheet = sheets.get(name);
    return image ? [{ name, image, z, share, ...(sheet !== undefined && { sheet }) }] : [];
  });
  const found = findParts(base, wanted);
  const stock =
    facing === "side" && plan !== "custom"
      ? fitRig(plan, height)
      : { plan, ...fitRigView(plan, facing as "down", height) };
  const placements = placementsOf(found, height, { rig: stock, main: view.main });
  const pixels = new Map([...parts].map(([name, picture]) => [name, picture.height]));
  const sizes = sheetSizes(placements, pixels, sheets);
  if (facing !== "side" && placements.has(view.main)) {
    const limbs = limbsInArt(view, base, found, parts, { measures, sizes, height });
    for (const [name, placement] of limbs) placements.set(name, placement);
  }
  return { measures, placements, sizes };
}

/** A whole picture as the one part of a view. */
export function placePiece(picture: Raster, height: number): PlacedParts {
  const { width, height: tall } = picture;
  const { main } = PIECE_VIEW;
  const box = opaqueBox(picture) ?? wholeOf(picture);
  const whole = { x: 0, y: 0, w: width, h: tall, score: 1 };
  return {
    measures: new Map([[main, measurePart(picture)]]),
    placements: placementsOf({ box, parts: new Map([[main, whole]]) }, height),
    sizes: new Map(),
  };
}

/** A body that was found further than this share of its height from where bodies are was taken for something else. */
const MOST_OFF = 0.25;
/** It isn't when its head was found on top of it: one end is so far from the other at most. */
const NECK = 0.1;

/**
 * Where the found parts are in game px, from the figure's feet. In plain clothes a torso is easily found on the legs: when
 * the stock rig's main part is elsewhere and carries no head, it is left out, and the rig is built as the stock one.
 */
export function placementsOf(
  { box, parts }: FoundParts,
  height: number,
  stock?: { rig: Pick<Rig, "parts" | "motion" | "plan">; main: string },
): Map<string, Placement> {
  const scale = height / Math.max(1, box.h);
  const [middle, feet] = [box.x + box.w / 2, box.y + box.h];
  const placements = new Map(
    [...parts].map(([name, { x, y, w, h, score }]): [string, Placement] => [
      name,
      {
        x: round2((x - middle) * scale),
        y: round2((y - feet) * scale),
        w: round2(w * scale),
        h: round2(h * scale),
        score,
      },
    ]),
  );
  const body = stock && placements.get(stock.main);
  if (!body || offStock(body, stock.rig, stock.main) <= MOST_OFF * height) return placements;
  const { parts: stockParts } = stock.rig;
  const heads = stockParts.filter(({ role, parent }) => role === "head" && parent === stock.main);
  const hasHead = heads.some(({ name }) => {
    const head = placements.get(name);
    return head && Math.abs(head.y + head.h - body.y) <= NECK * height;
  });
  if (!hasHead) placements.delete(stock.main);
  return placements;
}

/** How far a part is from the stock one: not at all, wherever a small one lies within it. */
function offStock({ x, y, w, h }: Placement, rig: Pick<Rig, "parts" | "motion" | "plan">, main: string): number {
  const state = composeRig(rig, channelsAt(rig, undefined, 0)).find(({ name }) => name === main);
  if (!state) return 0;
  const corners = partCorners(rig, rig.parts[state.index]!).map(([cx, cy]) => apply(state.m, cx, cy));
  const off = (axis: 0 | 1, from: number, size: number) => {
    const places = corners.map((corner) => corner[axis]);
    const [first, last] = [Math.min(...places), Math.max(...places)];
    const play = Math.max(0, last - first - size) / 2;
    return Math.max(0, Math.abs(from + size / 2 - (first + last) / 2) - play);
  };
  return Math.hypot(off(0, x, w), off(1, y, h));
}

/** How far above the other foot one may stand in a picture, as a share of the figure. */
const FAR_FOOT = 0.08;

/** From the front and the back, limbs hang beside or below the body, where their shapes tell them. */
function limbsInArt(
  { main, parts: planParts }: PlanView,
  base: Raster,
  { box, parts: found }: FoundParts,
  pictures: PartPictures,
  { measures, sizes, height }: Pick<PlacedParts, "measures" | "sizes"> & { height: number },
): Map<string, Placement> {
  const [body, measure] = [found.get(main), measures.get(main)];
  if (!body || !measure) return new Map();
  const scale = height / Math.max(1, box.h);
  const drawn = {
    x: body.x + measure.box.x0 * body.w,
    y: body.y + measure.box.y0 * body.h,
    w: (measure.box.x1 - measure.box.x0) * body.w,
    h: (measure.box.y1 - measure.box.y0) * body.h,
  };
  const middle = drawn.x + drawn.w / 2;
  const near = (role: string, isRight: boolean): LimbToFind["near"] => {
    const isArm = role === "arm";
    const from = isArm ? 0.2 * drawn.w : 0;
    const [y0, y1] = isArm
      ? [drawn.y - 0.05 * drawn.h, drawn.y + 0.3 * drawn.h]
      : [drawn.y + 0.5 * drawn.h, drawn.y + 1.1 * drawn.h];
    const edges = isArm ? { left: box.x, right: box.x + box.w } : { left: drawn.x, right: drawn.x + drawn.w };
    return isRight ? { x0: middle + from, y0, x1: edges.right, y1 } : { x0: edges.left, y0, x1: middle - from, y1 };
  };

  const limbs = (["leg", "arm"] as const).flatMap((role) =>
    planParts.flatMap((part): (LimbToFind & { size: number })[] => {
      const source = part.of ?? part.name;
      const [picture, size] = [pictures.get(source), sizes.get(source)];
      if (part.role !== role || !picture || size === undefined) return [];
      const image = part.flip ? mirrored(picture) : picture;
      const from = role === "arm" ? { from: 0.4 } : {}; // clothes cover the shoulder
      const height = size / scale;
      const place = near(role, !part.flip);
      // A leg reaches down to the ground: an arm beside it has its shape, too.
      if (role === "leg") place.y0 = Math.max(place.y0, box.y + (1 - FAR_FOOT) * box.h - height);
      return [{ name: part.name, image, height, near: place, size, ...from }];
    }),
  );
  const claimed = [...found].flatMap(([name, place]) => {
    const image = pictures.get(name);
    return image ? [{ ...place, image }] : [];
  });
  const hung = findLimbs(base, claimed, limbs);
  return new Map(
    limbs.flatMap(({ name, image, size }): [string, Placement][] => {
      const limb = hung.get(name);
      if (!limb) return [];
      const w = (size * image.width) / image.height;
      const joint = {
        x: (limb.joint.x - box.x - box.w / 2) * scale,
        y: (limb.joint.y - box.y - box.h) * scale,
      };
      return [[name, { x: joint.x - w / 2, y: joint.y, w, h: size, score: limb.score, joint, turn: limb.turn }]];
    }),
  );
}

function mirrored(picture: Raster): Raster {
  const { width, height, data } = picture;
  const out = copyOf(picture);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const from = (y * width + width - 1 - x) * 4;
      out.data.set(data.subarray(from, from + 4), (y * width + x) * 4);
    }
  }
  return out;
}
