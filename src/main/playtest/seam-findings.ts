import type { Seam } from "../imaging/measures/seams.ts";
import { type Finding, percent, wordsOf } from "./finding.ts";
import type { PieceFacts, Playtest, ScreenFacts } from "./record.ts";

type Found = { place: SeamPlace; seam: Seam; size: [number, number]; strength: number; isDrawn: boolean };

/** A seam must run along so much of a span to belong to it. */
const SEAM_COVER = 0.5;
const SIDE_COVER = 0.6;
const LEAST_TILE = 8;
const LEAST_SIDE = 24;
/** What differs less all along is the grain of a texture, whose rows are told as seams wherever they fall on the grid. */
const LEAST_STEP = 6;

type Rect = PieceFacts["rect"];

/** What a seam is the edge of. Seams with one key are one fault, however often it shows. */
type SeamPlace = {
  key: string;
  text: string;
  where: string;
  /** The picture whose edge it is. */
  tex?: string;
  /** What is laid of pieces whose edges these are: lines inside it are drawn there. */
  area?: Rect;
};

/** Straight lines through the picture where two drawn things meet, each told by where it shows most. */
export function seamFindings({ pictures = [], screens, design }: Playtest): Finding[] {
  const strongest = new Map<string, Found>();
  for (const { shot, size, seams, lines = seams } of pictures) {
    const screen = screens.find((screen) => screen.shot === shot);
    if (!screen) continue;
    const isInGame = (seam: Seam) => !inUi(seam, screen.ui ?? []);
    const drawn = lines.filter((line) => isInGame(line) && !seamPlace(line, screen, ...size));
    for (const seam of seams.filter(isInGame)) {
      const place = seamPlace(seam, screen, ...size);
      if (!place || Math.abs(seam.step) < LEAST_STEP) continue;
      const strength = Math.abs(seam.step) * length(seam);
      const before = strongest.get(place.key);
      if (before && strength <= before.strength) continue;
      const isDrawn = drawn.some((line) => place.area && isLikeIt(line, seam, place.area));
      strongest.set(place.key, { place, seam, size, strength, isDrawn });
    }
  }
  return [...strongest.values()].map(({ place, seam, size, isDrawn }) => {
    const { axis, from, to, step, along } = seam;
    const thick = to - from + 1;
    const share = percent((along[1] - along[0] + 1) / (axis === "row" ? size[0] : size[1]));
    const line = `${step > 0 ? "light" : "dark"} ${thick <= 3 ? "line" : "band"} ${thick} px thick`;
    const difference = `${Math.abs(Math.round(step))} levels ${step > 0 ? "lighter" : "darker"} than either side`;
    const at = `at ${axis === "row" ? "y" : "x"} ${from}`;
    const text = `A ${line} runs ${place.text}, across ${share}% of the screen (${difference}, ${at}).`;
    // A plank or a block that was cut out has straight edges, and often an outline: they may be meant to show. So do the
    // joints of a wall, which run inside its tiles as well.
    const own = design?.assets.get(place.tex ?? "");
    if (own?.cutout || own?.block || isDrawn) return { area: "art", kind: "note", where: place.where, text };
    return { area: "art", kind: "problem", severity: 2, where: place.where, text };
  });
}

function length({ along }: Seam): number {
  return along[1] - along[0];
}

/** Whether a line inside an area looks like the seam at an edge there. A faint grain is no excuse for a real one. */
function isLikeIt(line: Seam, seam: Seam, area: Rect): boolean {
  const { along, across } = extents(area, seam.axis);
  const isInside = line.from > across[0] + 2 && line.to < across[1] - 3 && cover(line.along, ...along) > 0;
  const isAsClear = line.step / seam.step >= 0.5 && length(line) >= 0.5 * length(seam);
  return line.axis === seam.axis && isInside && isAsClear;
}

/** The share of a span that a seam runs along. */
function cover([first, last]: Seam["along"], start: number, end: number): number {
  return Math.max(0, Math.min(last, end) - Math.max(first, start)) / Math.max(1, end - start);
}

/** A rectangle's extent along a seam, and across it. */
function extents([x, y, width, height]: Rect, axis: Seam["axis"]) {
  const [columns, rows] = [
    [x, x + width],
    [y, y + height],
  ] as const;
  return axis === "row" ? { along: columns, across: rows } : { along: rows, across: columns };
}

function inUi({ axis, from, to, along: run }: Seam, ui: readonly Rect[]): boolean {
  return ui.some((rect) => {
    const { along, across } = extents(rect, axis);
    const inside = Math.max(0, Math.min(run[1], along[1]) - Math.max(run[0], along[0]));
    return from >= across[0] - 2 && to <= across[1] + 2 && inside >= 0.5 * Math.max(1, run[1] - run[0]);
  });
}

/** Where a seam runs, or null when it is no edge of anything that the game draws. */
function seamPlace(seam: Seam, screen: ScreenFacts, width: number, height: number): SeamPlace | null {
  const { edges } = screen;
  if (!edges) return null;
  const { axis, from, to, along } = seam;

  for (const { material, from: left, to: right, edge, cap, cap_png } of axis === "row" ? (edges.painted ?? []) : []) {
    const [start, end] = [Math.max(0, left), Math.min(width, right)];
    if (!cap || from <= edge || to > cap[1] + 2 || end <= start || cover(along, start, end) < SEAM_COVER) continue;
    return {
      key: `painted:${material}`,
      text: `along the top of the ground, where the painted "${material}" cap strip meets the ground under it`,
      where: `terrain material "${material}"${cap_png ? ` (its cap, ${cap_png})` : ""}`,
    };
  }

  // Where hills end behind the ground, its own outline is no fault of theirs.
  const isTopOfTiles = edges.tiles && isNearGrid(from - edges.tiles.origin[1], edges.tiles.size[1], 0.75);
  for (const { depth, boxes = [], repeat } of edges.backdrop ?? []) {
    const ends = boxes.some(([x, y, w, h]) => {
      const bottom = y + h;
      const isInside = bottom > 2 && bottom < height - 2;
      return (
        isInside && Math.abs(from - bottom) <= 3 && cover(along, Math.max(0, x), Math.min(width, x + w)) >= SEAM_COVER
      );
    });
    if (axis === "row" && ends && !isTopOfTiles) {
      const text = `where the ${depth} backdrop layer's picture ends`;
      return { key: `backdrop:${depth}:bottom`, text, where: `the ${depth} backdrop layer` };
    }
    const [box] = boxes;
    if (axis !== "col" || !box || !repeat) continue;
    const [x, y, , h] = box;
    if (!isNearGrid(from - x, repeat, 3) || cover(along, Math.max(0, y), Math.min(height, y + h)) < SEAM_COVER)
      continue;
    return {
      key: `backdrop:${depth}:repeat`,
      text: `where the ${depth} backdrop layer repeats (its left and right edges don't match)`,
      where: `the ${depth} backdrop layer's picture`,
    };
  }

  if (edges.tiles) {
    const { origin, size, box = [0, 0, width, height], rows, columns, tex } = edges.tiles;
    const n = axis === "row" ? 1 : 0;
    const extent = extents(box as Rect, axis);
    const isInBox = from >= extent.across[0] - 2 && to <= extent.across[1] + 2;
    const lines = axis === "row" ? rows : columns;
    const isOnGrid = lines
      ? lines.some((line) => Math.abs(from - line) <= 2)
      : isNearGrid(from - origin[n], size[n], 2);
    if (isInBox && size[n] >= LEAST_TILE && isOnGrid && cover(along, ...extent.along) >= SEAM_COVER) {
      return {
        key: `tiles:${axis}`,
        text: "along the tiles' edges",
        where: "the terrain's tiles",
        area: box as Rect,
        ...(tex && { tex }),
      };
    }
  }
  return pieceEdge(seam, screen.pieces ?? []);
}

function isNearGrid(distance: number, period: number, tolerance: number): boolean {
  const rest = ((distance % period) + period) % period;
  return rest <= tolerance || period - rest <= tolerance;
}

function pieceEdge({ axis, from, along: run }: Seam, pieces: readonly PieceFacts[]): SeamPlace | null {
  for (const { name, id, object, role, turned, tex, rect } of pieces) {
    if (role === "backdrop" || turned) continue;
    const { along, across } = extents(rect, axis);
    const span = along[1] - along[0];
    const isAlong = span >= LEAST_SIDE && cover(run, ...along) >= SIDE_COVER && run[1] - run[0] <= 1.4 * span;
    const sides = axis === "row" ? ["top", "bottom"] : ["left", "right"];
    const side = [across[0], across[1] - 1].findIndex((line) => Math.abs(from - line) <= 2);
    if (!isAlong || side < 0) continue;
    const text = `along the ${sides[side]} of ${wordsOf(name)}, where its picture is cut off straight`;
    const where = id === undefined ? tex : `${object ?? name} (${id})`;
    // The ground is laid of many pieces with one picture, each with a name of its own.
    return { key: `piece:${object ?? tex}:${sides[side]}`, text, where, tex, area: rect };
  }
  return null;
}
