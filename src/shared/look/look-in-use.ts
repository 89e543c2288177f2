/** The look that pictures are drawn in and fitted to: the game's, or an object's own. */
import type { Design } from "../design/design.ts";
import { byId } from "../design/lookup.ts";
import type { ImageRef } from "../design/records/image.ts";
import type { BoardNode, LocalStyle } from "../design/records/node.ts";
import type { NodeKind } from "../design/records/primitives.ts";
import type { Snapshot, SnapshotShot, Style } from "../design/records/style.ts";
import { clamp } from "../numbers.ts";
import { isPixelArt } from "./styles.ts";

/** The most style references that go with one picture request. */
export const STYLE_REFERENCE_COUNT = 4;

/** The order in which a snapshot's pictures lead as references. */
export const SHOT_RANK: Readonly<Record<SnapshotShot["kind"], number>> = {
  level: 0,
  moment: 1,
  cast: 2,
  title: 3,
  ui: 4,
};

export function shotsByRank(shots: readonly SnapshotShot[]): ImageRef[] {
  return shots.toSorted((a, b) => SHOT_RANK[a.kind] - SHOT_RANK[b.kind]).flatMap(({ image }) => (image ? [image] : []));
}

/** The snapshot in use. One without a drawn picture steers nothing yet. */
export function lookInUse(style: Pick<Style, "snapshot" | "snapshots">): Snapshot | undefined {
  const snapshot = byId(style.snapshots).get(style.snapshot);
  return snapshot?.shots.some((shot) => shot.image) ? snapshot : undefined;
}

/** The picture that every generated image is fitted to. */
export function lookFrame(style: Style): ImageRef | null {
  const pinned = style.moodboard.findLast((pin) => pin.frame);
  if (pinned) return pinned.image;
  const level = lookInUse(style)?.shots.find((shot) => shot.kind === "level" && shot.image)?.image;
  return level && style.references.some(({ id }) => id === level.id) ? level : null;
}

export function framePinned(style: Pick<Style, "moodboard">): boolean {
  return style.moodboard.some((pin) => pin.frame);
}

/**
 * The style an object is drawn in: the game's, with what the object's own style sets laid over it.
 * Ask sizes of the game's style: an own pixel preset would bring the tile size of another game.
 */
export function styleFor(style: Style, node: Pick<BoardNode, "style">): Style {
  const own = node.style;
  if (!own) return style;
  return {
    ...style,
    preset: own.preset ?? style.preset,
    direction: own.direction.trim() ? own.direction : style.direction,
    palette: own.palette?.length ? own.palette : style.palette,
    references: own.references.length ? own.references : style.references,
  };
}

/** The design as the object sees it. */
export function designFor(design: Design, node: Pick<BoardNode, "style">): Design {
  return node.style ? { ...design, style: styleFor(design.style, node) } : design;
}

export function hasOwnStyle(own: LocalStyle | undefined): boolean {
  return !!own && !!(own.preset || own.direction.trim() || own.palette?.length || own.references.length);
}

const DEFAULT_FIT = 0.5;

/** How far art is pulled toward the colours and values of the game's screenshot, from 0 (as drawn) to 1. */
export function fitOf(style: Style): number {
  if (isPixelArt(style) || !lookFrame(style)) return 0;
  return clamp(style.fit ?? DEFAULT_FIT, 0, 1);
}

const FIT_SHARE: Partial<Record<NodeKind, number>> = { character: 0.6, creature: 0.6, item: 0.5, effect: 0, ui: 0 };

/** The share of that pull that an object takes. */
export function fitShare(node: Pick<BoardNode, "kind">): number {
  return FIT_SHARE[node.kind] ?? 1;
}

/** Whether the area's main light and the placed lights reach an object. */
export function sceneLit(node: Pick<BoardNode, "kind">): boolean {
  return node.kind !== "effect" && node.kind !== "ui";
}
