import { clamp } from "../../numbers.ts";
import type { Point } from "../../pictures/raster.ts";
import type { BuiltPart, BuiltRig, PartMeasure } from "./fit-measures.ts";
import type { PlanPart } from "./plans.ts";

/** Where a part was found in the object's picture, from the bottom centre of its figure. */
export type Placement = {
  x: number;
  y: number;
  w: number;
  h: number;
  /** How well it matched. */
  score: number;
  /** For a limb found by its shape: where its hip or shoulder is, and its angle, degrees clockwise. */
  joint?: Point;
  turn?: number;
};

type ByName<Value> = ReadonlyMap<string, Value>;

export function restTurn({ name, mirror }: PlanPart, placed: ByName<Placement>): number {
  const own = placed.get(name);
  if (own) return own.turn ?? 0;
  return mirror === undefined ? 0 : -(placed.get(mirror)?.turn ?? 0);
}

type Snap = {
  /** Each part's `at`. */
  places: Map<string, Point>;
  /** What held items hang from, where that isn't the plan's hand. */
  parents: Map<string, string>;
  /** Where held items are held: a staff somewhere along it, a bag at its top. */
  grips: Map<string, Point>;
  /** How far the main part is from where it was built. */
  moved: Point;
};

/** Moves the built parts onto the art. */
export function snapToArt(
  planParts: readonly PlanPart[],
  main: string,
  built: BuiltRig,
  placed: ByName<Placement>,
  measures: ByName<PartMeasure>,
): Snap {
  const parts = new Map(built.parts.map((part) => [part.name, part]));
  const plans = new Map(planParts.filter(({ name }) => parts.has(name)).map((part) => [part.name, part]));
  const parents = new Map<string, string>();
  const grips = new Map<string, Point>();
  const parentOf = (name: string) => {
    const parent = parents.get(name) ?? plans.get(name)?.parent;
    return parent !== undefined && parts.has(parent) ? parent : undefined;
  };
  const builtAt = (name: string): Point => {
    const { at } = parts.get(name) as BuiltPart;
    const parent = parentOf(name);
    if (parent === undefined) return at;
    const from = builtAt(parent);
    return { x: from.x + at.x, y: from.y + at.y };
  };
  /** Where a part's pivot lies in the art. */
  const inArt = (name: string, { x, y, w, h, joint, turn = 0 }: Placement): Point => {
    const pivot = grips.get(name) ?? (parts.get(name) as BuiltPart).pivot;
    if (!joint) return { x: x + pivot.x * w, y: y + pivot.y * h };
    const top = measures.get(name)?.ends?.top ?? pivot;
    const below = turned({ x: (pivot.x - top.x) * w, y: (pivot.y - top.y) * h }, turn);
    return { x: joint.x + below.x, y: joint.y + below.y };
  };
  const shift = builtAt(main).x - inArt(main, placed.get(main) as Placement).x;
  const places = new Map<string, Point>();
  const placeOf = (name: string): Point => {
    const known = places.get(name);
    if (known) return known;
    const place = findPlace(name);
    places.set(name, place);
    return place;
  };
  const findPlace = (name: string): Point => {
    const placement = placed.get(name);
    if (placement) {
      const { x, y } = inArt(name, placement);
      return { x: x + shift, y };
    }
    const { mirror, follows, role } = plans.get(name) as PlanPart;
    if (mirror !== undefined && placed.has(mirror)) {
      const partner = placeOf(mirror);
      return { x: 2 * placeOf(main).x - partner.x, y: partner.y };
    }
    const { at } = parts.get(name) as BuiltPart;
    const parent = parentOf(name);
    if (parent !== undefined) {
      const from = placeOf(parent);
      // However high the art has the body: a leg was built to stand on the ground.
      return { x: from.x + at.x, y: role === "leg" ? builtAt(name).y : from.y + at.y };
    }
    if (follows === undefined || !parts.has(follows)) return at;
    const [before, now] = [builtAt(follows), placeOf(follows)];
    return { x: at.x + now.x - before.x, y: at.y + now.y - before.y };
  };
  const turnOf = (name: string | undefined): number =>
    name === undefined ? 0 : restTurn(plans.get(name) as PlanPart, placed) + turnOf(parentOf(name));

  for (const { name, holding, parent } of plans.values()) {
    const item = holding && placed.get(name);
    if (!item || parent === undefined) continue;
    // What the picture shows in the other hand is held by that one.
    const other = parent.replace(/_right$/, "_left");
    if (parts.has(other) && inArt(name, item).x + shift < placeOf(main).x) parents.set(name, other);
    const arm = parentOf(name) as string;
    const [from, hand] = [placeOf(arm), turned((parts.get(name) as BuiltPart).at, turnOf(arm))];
    const { x0, y0, x1, y1 } = (measures.get(name) as PartMeasure).box;
    grips.set(name, {
      x: clamp((from.x + hand.x - shift - item.x) / item.w, x0, x1),
      y: clamp((from.y + hand.y - item.y) / item.h, y0, y1),
    });
  }
  for (const { name } of built.parts) placeOf(name);
  const before = builtAt(main);
  const moved = { x: placeOf(main).x - before.x, y: placeOf(main).y - before.y };
  const relative = [...places].map(([name, place]): [string, Point] => {
    const parent = parentOf(name);
    if (parent === undefined) return [name, place];
    const from = placeOf(parent);
    return [name, turned({ x: place.x - from.x, y: place.y - from.y }, -turnOf(parent))];
  });
  return { places: new Map(relative), parents, grips, moved };
}

function turned({ x, y }: Point, degrees: number): Point {
  return { x: x * cosOf(degrees) - y * sinOf(degrees), y: x * sinOf(degrees) + y * cosOf(degrees) };
}

export function sinOf(degrees: number): number {
  return Math.sin((degrees * Math.PI) / 180);
}

export function cosOf(degrees: number): number {
  return Math.cos((degrees * Math.PI) / 180);
}
