/** How objects animate: by a cut-out rig, by drawn frames, or by frames cut from video clips. */
import type { Design } from "../design/design.ts";
import { formatOf, sheetFor } from "../design/node-facts.ts";
import type { BoardNode } from "../design/records/node.ts";
import { FACINGS } from "../design/records/primitives.ts";
import type { Style } from "../design/records/style.ts";
import { styleFor } from "../look/look-in-use.ts";
import { isPixelArt } from "../look/styles.ts";

export type AnimationMethod = NonNullable<BoardNode["animateBy"]>;

/** The methods on offer. An object may still name another one: it then animates by the next that suits it. */
export const ANIMATION_METHODS: readonly AnimationMethod[] = ["video"];

export function animationMethods(): readonly AnimationMethod[] {
  return ANIMATION_METHODS;
}

/** Whether objects animate from video clips alone. */
export function videoOnly(methods = animationMethods()): boolean {
  return !methods.includes("rig") && !methods.includes("frames");
}

export function animatesBy(design: Design, node: BoardNode): AnimationMethod {
  const offered = animationMethods();
  if (node.animateBy && offered.includes(node.animateBy)) return node.animateBy;
  if (offered.includes("rig") && formatOf(node) === "sprite") {
    const style = styleFor(design.style, node);
    if (usesRig(style, node, isPixelArt(style))) return "rig";
  }
  return offered.includes("frames") ? "frames" : (offered[0] ?? "video");
}

export function isRigged(design: Design, node: BoardNode): boolean {
  return formatOf(node) === "sprite" && animatesBy(design, node) === "rig";
}

/** Whether an object animates by a rig when nobody has chosen. */
function usesRig(style: Pick<Style, "camera">, node: BoardNode, pixelArt: boolean): boolean {
  if (node.rig) return true;
  const alive = node.kind === "character" || node.kind === "creature";
  if (!alive || formatOf(node) !== "sprite" || pixelArt) return false;
  if (style.camera !== "top-down" && style.camera !== "isometric") return true;
  return !node.animations.some((animation) => FACINGS.some((facing) => sheetFor(animation, facing)));
}
