import type { Box } from "../../../shared/pictures/raster.ts";

/** More pieces than this have too many orders to try them all. */
const MOST_ORDERED = 8;

/** The furthest that a piece may lie from its place in a grid, in steps of that grid, and the most on average. */
const OFF_PLACE = 0.75;
const OFF_GRID = 0.3;

/** What pieces are expected to look like: the width of each over its height, where that is known. */
export type Aspects = readonly (number | undefined)[];

/**
 * Boxes in reading order, put into the order of the grid they were drawn in; null when they stand in none. The expected
 * shapes help where a place is unclear.
 */
export function gridOrder(boxes: readonly Box[], aspects: Aspects = []): Box[] | null {
  if (boxes.length === 0 || boxes.length > MOST_ORDERED) return null;
  const columnCounts = new Set([Math.min(4, boxes.length), Math.min(3, boxes.length)]);
  let best: { order: Box[]; offGrid: number } | null = null;
  for (const columns of columnCounts) {
    const fit = fitGrid(boxes, columns, aspects);
    if (fit && fit.offGrid < (best?.offGrid ?? Number.POSITIVE_INFINITY)) best = fit;
  }
  return best && best.offGrid <= OFF_GRID ? best.order : null;
}

function fitGrid(boxes: readonly Box[], columns: number, aspects: Aspects): { order: Box[]; offGrid: number } | null {
  const rows = Math.ceil(boxes.length / columns);
  const centres = boxes.map(({ x, y, w, h }) => ({ x: x + w / 2, y: y + h / 2 }));
  const columnCentres = clusterCentres(
    centres.map(({ x }) => x),
    columns,
  );
  const rowCentres = clusterCentres(
    centres.map(({ y }) => y),
    rows,
  );
  const step = (places: readonly number[], size: number) =>
    places.length === 1 ? size : (places.at(-1)! - places[0]!) / (places.length - 1);
  const columnStep = step(columnCentres, Math.max(...boxes.map(({ w }) => w)));
  const rowStep = step(rowCentres, Math.max(...boxes.map(({ h }) => h)));
  if (columnStep === 0 || rowStep === 0) return null;

  const distance = (slot: number, box: number) =>
    Math.hypot(
      (centres[box]!.x - columnCentres[slot % columns]!) / columnStep,
      (centres[box]!.y - rowCentres[Math.floor(slot / columns)]!) / rowStep,
    );
  const order = cheapestOrder(boxes.length, (slot, box) => {
    return distance(slot, box) + 0.3 * offShape(boxes[box]!, aspects[slot]);
  });
  const distances = order.map((box, slot) => distance(slot, box));
  if (Math.max(...distances) > OFF_PLACE) return null;
  const offGrid = distances.reduce((sum, own) => sum + own, 0) / distances.length;
  return { order: order.map((box) => boxes[box]!), offGrid };
}

/** Boxes that stand in no grid, in the order that fits the expected shapes best; as they are when none is known. */
export function orderByShape(boxes: readonly Box[], aspects: Aspects): Box[] {
  if (boxes.length > MOST_ORDERED || !aspects.some((aspect) => aspect !== undefined)) return [...boxes];
  const order = cheapestOrder(
    boxes.length,
    (place, box) => 2 * offShape(boxes[box]!, aspects[place]) + 0.15 * Math.abs(box - place),
  );
  return order.map((box) => boxes[box]!);
}

function offShape({ w, h }: Box, aspect: number | undefined): number {
  return aspect === undefined ? 0 : Math.abs(Math.log(w / h / aspect));
}

/** Gives every place its box so that the costs together are least; the first such order. */
function cheapestOrder(count: number, cost: (place: number, box: number) => number): number[] {
  const costs = Array.from({ length: count }, (_, place) =>
    Array.from({ length: count }, (_, box) => cost(place, box)),
  );
  let least = Number.POSITIVE_INFINITY;
  let order: number[] = [];
  const chosen: number[] = [];
  const search = (sum: number) => {
    if (sum >= least) return;
    const place = chosen.length;
    if (place === count) {
      least = sum;
      order = [...chosen];
      return;
    }
    for (let box = 0; box < count; box++) {
      if (chosen.includes(box)) continue;
      chosen.push(box);
      search(sum + costs[place]![box]!);
      chosen.pop();
    }
  };
  search(0);
  return order;
}

/** Cuts numbers into k groups at their widest gaps, and gives each group's mean. */
function clusterCentres(values: readonly number[], k: number): number[] {
  const sorted = values.toSorted((a, b) => a - b);
  const cuts = sorted
    .slice(1)
    .map((value, i) => ({ at: i + 1, gap: value - sorted[i]! }))
    .sort((a, b) => b.gap - a.gap)
    .slice(0, k - 1)
    .map(({ at }) => at)
    .sort((a, b) => a - b);
  return [0, ...cuts].map((from, i) => {
    const group = sorted.slice(from, cuts[i] ?? sorted.length);
    return group.reduce((sum, value) => sum + value, 0) / group.length;
  });
}
