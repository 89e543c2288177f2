/** How exported art is made to sit in one scene: its pull toward the game's screenshot, and who the lights reach. */
import type { NodeKind } from "../design/records/kinds.ts";
import type { BoardNode } from "../design/records/node.ts";
import type { Style } from "../design/records/style.ts";
import { lookFrame } from "./look-in-use.ts";
import { isPixelArt } from "./sprite-styles.ts";

const DEFAULT_FIT = 0.5;

/** How far art is pulled toward the colours and values of the game's screenshot, from 0 (as drawn) to 1. */
export function fitOf(style: Style): number {
  if (isPixelArt(style) || !lookFrame(style)) return 0;
  return Math.min(1, Math.max(0, style.fit ?? DEFAULT_FIT));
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
