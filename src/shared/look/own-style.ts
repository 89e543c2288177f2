import type { Design } from "../design/design.ts";
import type { BoardNode, LocalStyle } from "../design/records/node.ts";
import type { Style } from "../design/records/style.ts";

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
