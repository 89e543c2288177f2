import type { Animation, SpriteSheetRef } from "./records/animation.ts";
import { FACINGS, type Facing } from "./records/kinds.ts";
import type { BoardNode } from "./records/node.ts";

/** An object that faces one way has its frames under "down". */
export function sheetFor(
  animation: Pick<Animation, "sheet" | "side" | "up">,
  facing: Facing,
): SpriteSheetRef | undefined {
  return facing === "down" ? animation.sheet : animation[facing];
}

/** Whether any of its frames were drawn from another picture of the object than the present one. */
export function framesOutdated(object: Pick<BoardNode, "image">, animation: Animation): boolean {
  const current = object.image?.id;
  if (!current) return false;
  return FACINGS.some((facing) => {
    const base = sheetFor(animation, facing)?.base;
    return base !== undefined && base !== current;
  });
}
