/** Rig parts and animation frames that were made from an earlier picture of their object, and going back to earlier ones. */
import { framesOutdated, sheetFor } from "../design/node-facts.ts";
import { type Animation, type AnimationVersion, isCurrentVersion } from "../design/records/animation.ts";
import type { BoardNode } from "../design/records/node.ts";
import { FACINGS, type Facing } from "../design/records/primitives.ts";
import type { Edit } from "../edits/edit.ts";
import { capital, counted } from "../words.ts";

/** Whether the rig's parts were cut from another picture than the present one. */
export function rigOutdated({ rig, image }: BoardNode): boolean {
  const from = rig?.sheet?.from;
  return !!from && !!image && from !== image.id;
}

/**
 * The animations with frames from an earlier picture. Of an object that is drawn from one side only, frames of other
 * sides may be left over: no redraw would replace them, so name the facings that count.
 */
export function outdatedAnimations(object: BoardNode, facings: readonly Facing[] = FACINGS): Animation[] {
  return object.animations.filter((animation) => framesOutdated(object, animation, facings));
}

/** Takes the parts as they are for parts of the present picture. */
export function keepRigEdit({ id, rig, image }: BoardNode): Edit | null {
  if (!rig?.sheet || !image) return null;
  return { type: "node.update", id, patch: { rig: { ...rig, sheet: { ...rig.sheet, from: image.id } } } };
}

/** Takes frames as they are for frames of the present picture. */
export function keepFramesEdits(object: BoardNode, animationIds?: readonly string[]): Edit[] {
  const base = object.image?.id;
  if (!base) return [];
  return object.animations
    .filter(({ id }) => !animationIds || animationIds.includes(id))
    .flatMap((animation) =>
      FACINGS.flatMap((facing): Edit[] => {
        const sheet = sheetFor(animation, facing);
        if (!sheet?.base || sheet.base === base) return [];
        return [{ type: "animation.sheet", nodeId: object.id, id: animation.id, facing, sheet: { ...sheet, base } }];
      }),
    );
}

type EarlierFrames = { version: AnimationVersion; index: number; id: string; createdAt: string };

export function earlierAnimations(animation: Animation): EarlierFrames[] {
  return animation.versions.flatMap((version, index) => {
    const first = version.sheet ?? version.side ?? version.up;
    if (!first || isCurrentVersion(animation, version)) return [];
    return [{ version, index, id: first.id, createdAt: first.createdAt }];
  });
}

export function restoreAnimationEdit(object: BoardNode, animation: Animation, index: number): Edit {
  return { type: "animation.restore", nodeId: object.id, id: animation.id, version: index };
}

/** What a new picture would put out of date; empty when nothing. Name the facings that count, as for `outdatedAnimations`. */
export function redrawWarning(
  object: BoardNode,
  { rigged, facings = FACINGS }: { rigged?: boolean; facings?: readonly Facing[] } = {},
): string {
  if (!object.image) return "";
  const hasParts = rigged !== false && !!object.rig?.sheet && !rigOutdated(object);
  const hasFrames = (animation: Animation) => facings.some((facing) => sheetFor(animation, facing));
  const animations = rigged
    ? 0
    : object.animations.filter(hasFrames).length - outdatedAnimations(object, facings).length;
  const pieces = [
    ...(hasParts ? ["the rig's parts"] : []),
    ...(animations > 0 ? [counted(animations, "animation")] : []),
  ];
  const text = pieces.join(" and ");
  if (!text) return "";
  const are = hasParts || animations > 1 ? "they're" : "it's";
  return `${capital(text)} will be out of date; ${are} kept.`;
}
