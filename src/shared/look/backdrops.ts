import type { BackdropDepth } from "../design/records/backdrop.ts";
import type { BoardNode } from "../design/records/node.ts";
import type { Style } from "../design/records/style.ts";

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
