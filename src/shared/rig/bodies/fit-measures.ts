/**
 * What a body's builder knows of its parts. A part's picture is measured in fractions of it, from its top left; everything
 * else is game px. The same builder makes a stock figure, from the plan's shares, and one that fits drawn art.
 */
import type { RigAnim, RigMotion, RigSocket } from "../../design/records/rig.ts";
import type { RigBend, RigPartImage } from "../../design/records/rig-part.ts";
import type { Point } from "../../pictures/raster.ts";

export type PartMeasure = {
  /** Width over height. */
  aspect: number;
  /** What is drawn. */
  box: NonNullable<RigPartImage["box"]>;
  /** Where the drawing meets each side of its box: a sleeve's top isn't always in the middle. */
  ends?: Record<PartSide, Point>;
  /** How far down a leg turns above its foot, where that shows. */
  ankle?: number;
};

export type PartSide = "top" | "bottom" | "left" | "right";

/** A part as it is drawn, measured from its picture's top left. */
export type PartBox = {
  width: number;
  height: number;
  x0: number;
  x1: number;
  y0: number;
  y1: number;
  w: number;
  h: number;
  cx: number;
  cy: number;
  m: PartMeasure;
};

/** The side view's steps, which the views from front and back keep time with. */
export type Gait = { walk?: RigAnim | undefined; run?: RigAnim | undefined };

export type BuiltPart = { name: string; at: Point; pivot: Point; bend?: RigBend };

export type BuiltRig = {
  parts: BuiltPart[];
  sockets: RigSocket[];
  motion: Partial<RigMotion>;
  anims: RigAnim[];
};

export type Builder = (fit: Fit, gait?: Gait) => BuiltRig;

export const WHOLE: PartMeasure = { aspect: 1, box: { x0: 0, y0: 0, x1: 1, y1: 1 } };

export class Fit {
  /** How tall the object is. */
  readonly h: number;
  readonly heights: ReadonlyMap<string, number>;
  readonly measures: ReadonlyMap<string, PartMeasure>;

  constructor(h: number, heights: ReadonlyMap<string, number>, measures: ReadonlyMap<string, PartMeasure>) {
    this.h = h;
    this.heights = heights;
    this.measures = measures;
  }

  /** A length given for a figure `base` px tall. */
  s(px: number, base: number): number {
    return (px * this.h) / base;
  }

  box(name: string): PartBox {
    const m = this.measures.get(name) ?? WHOLE;
    const height = this.heights.get(name) ?? 0.3 * this.h;
    const width = height * m.aspect;
    const [x0, x1, y0, y1] = [m.box.x0 * width, m.box.x1 * width, m.box.y0 * height, m.box.y1 * height];
    return { width, height, x0, x1, y0, y1, w: x1 - x0, h: y1 - y0, cx: (x0 + x1) / 2, cy: (y0 + y1) / 2, m };
  }

  /** A place in what is drawn of a part, as a fraction of its picture. */
  pivot(name: string, fx: number, fy: number): Point {
    const { x0, y0, x1, y1 } = (this.measures.get(name) ?? WHOLE).box;
    return { x: x0 + (x1 - x0) * fx, y: y0 + (y1 - y0) * fy };
  }

  /** Where a part joins another: as deep in it as asked for, and across where the drawing really meets that side. */
  joint(name: string, side: PartSide, fx: number, fy: number): Point {
    const pivot = this.pivot(name, fx, fy);
    const end = this.measures.get(name)?.ends?.[side];
    if (!end) return pivot;
    return side === "top" || side === "bottom" ? { x: end.x, y: pivot.y } : { x: pivot.x, y: end.y };
  }

  /** From a part's pivot to a place in what is drawn of it. */
  from(name: string, pivot: Point, fx: number, fy: number): Point {
    const box = this.box(name);
    return { x: box.x0 + box.w * fx - pivot.x * box.width, y: box.y0 + box.h * fy - pivot.y * box.height };
  }
}
