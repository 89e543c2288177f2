import type { Design } from "./design.ts";
import { keptUnder } from "./lookup.ts";
import type { Animation, SpriteSheetRef } from "./records/animation.ts";
import type { BoardNode } from "./records/node.ts";
import { type AssetFormat, FACINGS, type Facing } from "./records/primitives.ts";
import type { Style } from "./records/style.ts";
import type { BackdropDepth } from "./records/traits.ts";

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

/** Whether it has a person's body: upright, with two arms and two legs. A dachshund can be a game's hero, too. */
export function isPersonlike({ kind, humanoid }: Pick<BoardNode, "kind" | "humanoid">): boolean {
  return kind === "character" ? humanoid !== false : kind === "creature" && humanoid === true;
}

/** An object that faces one way has its frames under "down". */
export function sheetFor(
  animation: Pick<Animation, "sheet" | "side" | "up">,
  facing: Facing,
): SpriteSheetRef | undefined {
  return facing === "down" ? animation.sheet : animation[facing];
}

/** Whether any of its frames were drawn from another picture of the object than the present one. */
export function framesOutdated(
  object: Pick<BoardNode, "image">,
  animation: Animation,
  facings: readonly Facing[] = FACINGS,
): boolean {
  const current = object.image?.id;
  if (!current) return false;
  return facings.some((facing) => {
    const base = sheetFor(animation, facing)?.base;
    return base !== undefined && base !== current;
  });
}

/**
 * A hand marker is a small square that the image model draws on the front hand of an empty-handed figure, so that the
 * game can put the held item there. These are its colours, the first that stands clear of the figure's own being used.
 */
export const MARKER_COLOURS = ["#00FF00", "#00FFFF", "#FFFF00"] as const;

export function handsOf(node: Pick<BoardNode, "kind" | "hands">): "empty" | "drawn" {
  return node.hands ?? (node.kind === "character" ? "empty" : "drawn");
}

export function isEmptyHanded(node: BoardNode): boolean {
  return (
    handsOf(node) === "empty" &&
    formatOf(node) === "sprite" &&
    node.kind !== "tile" &&
    node.kind !== "environment" &&
    node.kind !== "ui"
  );
}

const hasHeldItems = keptUnder((board: Design["board"]) => board.some((node) => node.held !== undefined));

/** True when the object is drawn empty-handed in this game: a character left at the default is once there are held items. */
export function emptyHandedIn(design: Design, node: BoardNode): boolean {
  return isEmptyHanded(node) && (node.hands === "empty" || hasHeldItems(design.board));
}

/** The marker colour that a picture's prompt asked for. */
export function markerInPrompt(prompt: string | undefined): string | undefined {
  return prompt?.match(/Hand marker:.*?(#[0-9a-fA-F]{6})/)?.[1]?.toUpperCase();
}

/** How fast a background moves sideways relative to the play plane when it doesn't say so itself. */
export const DEPTH_DEFAULTS: Readonly<Record<BackdropDepth, { scroll: number }>> = {
  sky: { scroll: 0.02 },
  far: { scroll: 0.15 },
  mid: { scroll: 0.35 },
  near: { scroll: 0.6 },
  front: { scroll: 1.3 },
  under: { scroll: 0.9 },
  stage: { scroll: 0 },
};

export function backdropDepthOf(style: Pick<Style, "camera">, node: Pick<BoardNode, "backdrop">): BackdropDepth {
  if (node.backdrop) return node.backdrop.depth;
  if (style.camera === "front") return "stage";
  return style.camera === "top-down" || style.camera === "isometric" ? "under" : "sky";
}
