import { playerNode } from "../design/cast.ts";
import type { Design } from "../design/design.ts";
import { footprintOf, formatOf } from "../design/node-facts.ts";
import type { BoardNode } from "../design/records/node.ts";
import type { NodeKind, Size } from "../design/records/primitives.ts";
import type { Camera } from "../design/records/style.ts";
import { isPixelArt } from "../look/styles.ts";
import { round2 } from "../numbers.ts";
import { type ResolvedScale, resolveScale, type ScaledStyle, scaleOf, viewPx } from "./resolve.ts";

/** A ui object without a size is this share of the viewport's height tall. */
const UI_FRACTION = 0.1;

type CellsView = "side" | "top" | "front";

/** Heights in cells of objects that state none. Characters are missing: they are as tall as the player. */
const DEFAULT_CELLS: Readonly<Record<CellsView, { other: number } & Partial<Record<NodeKind, number>>>> = {
  side: { creature: 1.5, item: 1, prop: 2, vehicle: 3, effect: 1.5, other: 1.5 },
  top: { creature: 1.25, item: 0.75, prop: 1.5, vehicle: 2, effect: 1, other: 1 },
  front: { creature: 5, item: 1.5, prop: 3, vehicle: 5, effect: 2, other: 2 },
};

const LINEUP_KINDS: readonly NodeKind[] = [
  "character",
  "creature",
  "vehicle",
  "prop",
  "item",
  "effect",
  "other",
  "tile",
  "environment",
];

/** The game's render resolution in game px. */
export function gameResolution(style: ScaledStyle): Size {
  return resolveScale(style).viewport;
}

/** Game px per cell. */
export function tileSize(style: ScaledStyle): number {
  return resolveScale(style).tile;
}

function cellsViewOf(camera: Camera | undefined): CellsView {
  return camera === "side" || camera === "front" ? camera : "top";
}

/** The height in cells of an object that states none. */
function defaultCells(
  style: ScaledStyle,
  node: Pick<BoardNode, "kind">,
  scale: Pick<ResolvedScale, "player"> = resolveScale(style),
): number {
  if (node.kind === "character") return scale.player.h;
  const cells = DEFAULT_CELLS[cellsViewOf(style.camera)];
  return cells[node.kind] ?? cells.other;
}

/** An object's height on screen, in game px; in screen px for ui objects. */
export function displayHeight(style: ScaledStyle, node: BoardNode): number {
  const scale = resolveScale(style);
  const format = formatOf(node);
  if (format === "background") return viewPx(scale).height;
  if (format === "tile") return footprintOf(node).h * scale.tile;
  if (node.cells !== undefined) return Math.max(1, Math.round(node.cells * scale.tile));
  if (node.size !== undefined) return node.size;
  if (node.kind === "ui") return Math.max(4, Math.round(UI_FRACTION * scale.viewport.height));
  return Math.max(1, Math.round(defaultCells(style, node, scale) * scale.tile));
}

/** The height in px at which an object's art is prepared: pixel art has one art pixel per game px. */
export function assetHeight(style: ScaledStyle, node: BoardNode): number {
  const height = displayHeight(style, node);
  return isPixelArt(style) ? height : Math.min(2 * height, 1024);
}

/** An object's height on screen in cells. */
export function cellsOf(style: ScaledStyle, node: BoardNode): number {
  const format = formatOf(node);
  if (format === "tile") return footprintOf(node).h;
  if (format === "sprite") {
    if (node.cells !== undefined) return node.cells;
    if (node.size === undefined && node.kind !== "ui") return defaultCells(style, node);
  }
  return displayHeight(style, node) / tileSize(style);
}

/** A number of cells as text: 2, 2.5, 16.88. */
export function formatCells(cells: number): string {
  return String(round2(cells));
}

/** The player's height in cells. */
export function playerCells(design: Design): number {
  const player = playerNode(design);
  return player && formatOf(player) === "sprite" ? cellsOf(design.style, player) : scaleOf(design).player.h;
}

/** Whether an object's height is the scale contract's player height, so that changing one changes the other. */
export function followsPlayerHeight(design: Design, node: BoardNode): boolean {
  return node.kind === "character" && formatOf(node) === "sprite" && playerNode(design)?.id === node.id;
}

/** The sprites of the size line-up: the player, then the others by kind. */
export function lineupOrder(design: Design): BoardNode[] {
  const player = playerNode(design);
  const others = design.board
    .filter((node) => formatOf(node) === "sprite" && node.kind !== "ui" && node.id !== player?.id)
    .toSorted((a, b) => LINEUP_KINDS.indexOf(a.kind) - LINEUP_KINDS.indexOf(b.kind));
  return player && formatOf(player) === "sprite" ? [player, ...others] : others;
}
