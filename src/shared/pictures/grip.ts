import type { Grip, HeldUse } from "../design/records/traits.ts";
import { round2 } from "../numbers.ts";
import { type Point, type Raster, SOLID } from "./raster.ts";

/**
 * Where the hand holds an item, and where its far end is, found from the shape of its sprite: items are drawn in a pose that
 * follows from their use. Swords and spears point from the lower left to the upper right, guns to the right, torches up.
 */
export function detectGrip(sprite: Raster, use: HeldUse): Grip {
  const { width, height, data } = sprite;
  const solid: Point[] = [];
  for (let y = 0, at = 3; y < height; y++) {
    for (let x = 0; x < width; x++, at += 4) if (data[at]! >= SOLID) solid.push({ x, y });
  }
  if (solid.length === 0) return grip({ x: width / 2, y: height / 2 }, { x: width / 2 + 1, y: height / 2 });
  switch (use) {
    case "swing":
    case "thrust": {
      const handle = least(solid, ({ x, y }) => x + height - y);
      const tip = least(solid, ({ x, y }) => width - x + y);
      const along = (from: number, to: number) => from + 0.08 * (to - from);
      return grip({ x: along(handle.x, tip.x), y: along(handle.y, tip.y) }, tip, 0.5);
    }
    case "hold":
      return grip(middle(rowOf(solid, solid.at(-1)!.y)), middle(rowOf(solid, solid[0]!.y)), 0.5);
    case "aim": {
      const back = solid.filter(({ x }) => x < 0.4 * width);
      const handle = back.length > 0 ? back : solid;
      const lowest = handle.at(-1)!.y;
      const right = solid.reduce((most, { x }) => Math.max(most, x), 0);
      const hand = { x: middle(rowOf(handle, lowest)).x + 0.5, y: Math.max(0, lowest + 0.5 - 0.2 * height) };
      const muzzle = middle(solid.filter(({ x }) => x === right));
      return grip(hand, { x: muzzle.x + 0.5, y: muzzle.y + 0.5 });
    }
    case "throw": {
      const mean = (of: (point: Point) => number) =>
        solid.reduce((sum, point) => sum + of(point), 0) / solid.length + 0.5;
      const centre = { x: mean(({ x }) => x), y: mean(({ y }) => y) };
      const right = rowOf(solid, Math.floor(centre.y)).at(-1)?.x ?? 0;
      return grip(centre, { x: Math.max(right + 0.5, centre.x + 1), y: centre.y });
    }
  }
}

/** The direction from the hand to the item's far end, in degrees, y pointing down. */
export function gripAngle({ x, y, tipX, tipY }: Pick<Grip, "x" | "y" | "tipX" | "tipY">): number {
  return round2((Math.atan2(tipY - y, tipX - x) * 180) / Math.PI);
}

/** `offset` moves pixels to their middles. */
function grip(hand: Point, tip: Point, offset = 0): Grip {
  return {
    x: round2(hand.x + offset),
    y: round2(hand.y + offset),
    tipX: round2(tip.x + offset),
    tipY: round2(tip.y + offset),
    source: "auto",
  };
}

function least(points: readonly Point[], measure: (point: Point) => number): Point {
  return points.reduce((best, point) => (measure(point) < measure(best) ? point : best));
}

function rowOf(points: readonly Point[], row: number): Point[] {
  return points.filter(({ y }) => y === row);
}

function middle(points: readonly Point[]): Point {
  return points[points.length >> 1]!;
}
