import type { AssetFormat, Facing } from "./records/kinds.ts";
import type { BoardNode } from "./records/node.ts";
import type { Style } from "./records/style.ts";

/** The words an image prompt uses for a facing. */
export const FACING_PROMPT: Record<Facing, string> = {
  down: "facing the camera (moving down the screen), seen from the front and slightly above",
  side: "facing right, seen in side profile",
  up: "facing away from the camera (moving up the screen), seen from behind",
};

/**
 * Whether an object is drawn facing down, side and up. `style` is the game's: an object's own style has no camera.
 */
export function isDirectional(style: Pick<Style, "camera">, node: BoardNode): boolean {
  const seenFromAbove = style.camera === "top-down" || style.camera === "isometric";
  const alive = node.kind === "character" || node.kind === "creature";
  return seenFromAbove && alive && formatOf(node) === "sprite";
}

/** What the object becomes in the game, whether or not it says so itself. */
export function formatOf(node: Pick<BoardNode, "format" | "kind">): AssetFormat {
  if (node.format) return node.format;
  if (node.kind === "tile") return "tile";
  return node.kind === "environment" ? "background" : "sprite";
}

/** In cells. */
export function footprintOf(node: Pick<BoardNode, "footprint">): { w: number; h: number } {
  return node.footprint ?? { w: 1, h: 1 };
}

/** The point of the processed sprite that sits on the object's position. */
export function anchorOf(node: Pick<BoardNode, "kind">): "center" | "bottom" {
  return node.kind === "effect" || node.kind === "ui" ? "center" : "bottom";
}

export function isTile(node: BoardNode): boolean {
  return formatOf(node) === "tile";
}

/** Whether it fills the ground layer, repeating as one texture, rather than being placed like a block. */
export function isFloorTile(node: BoardNode): boolean {
  if (!isTile(node)) return false;
  if (node.tiling) return node.tiling === "floor";
  const { w, h } = footprintOf(node);
  return w === 1 && h === 1 && !node.solid;
}

/** Whether it is paint on the floor, drawn as the paint alone so that the floor shows through. */
export function isMarking(node: BoardNode): boolean {
  return isTile(node) && node.tiling === "marking";
}

/** The quality a picture is priced at. A "pass" is a quick one, such as one strip of animation frames. */
export function imageQuality(style: Pick<Style, "quality">, use: "key" | "pass"): "low" | "medium" {
  return style.quality === "draft" || use === "pass" ? "low" : "medium";
}
