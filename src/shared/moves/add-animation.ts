import type { BoardNode } from "../design/records/node.ts";
import type { Edit } from "../edits/edit.ts";
import { isEmptyHanded } from "./hands.ts";
import { ownMoveRole, ownMoveSlug } from "./labels.ts";
import { motionMove, ownMoveInfo } from "./library.ts";
import { MOVE_ROLES, type MotionMove } from "./names.ts";
import type { AnimationPreset } from "./presets.ts";

/** Adds a preset's animation to an object, or a new one without a preset. */
export function presetAnimationEdit(node: BoardNode, preset?: AnimationPreset): Edit {
  const base = preset?.name ?? "new_animation";
  const name = freeName(node, base, base);
  if (!preset) return { type: "animation.upsert", nodeId: node.id, name };
  return {
    type: "animation.upsert",
    nodeId: node.id,
    name,
    description: (isEmptyHanded(node) && preset.bodyOnly) || preset.description,
    frames: preset.frames,
    fps: preset.fps,
    loop: preset.loop,
    ...(preset.holds && { holds: [...preset.holds] }),
    ...(preset.use !== undefined && { use: preset.use }),
  };
}

/** Adds an animation that follows a move, built-in or own. */
export function moveAnimationEdit(node: BoardNode, move: string): Edit {
  const own = ownMoveInfo(move);
  const known = own ?? motionMove(move);
  const base = own ? ownMoveSlug(own) : move;
  const role = own ? ownMoveRole(own) : MOVE_ROLES[move as MotionMove];
  return {
    type: "animation.upsert",
    nodeId: node.id,
    name: freeName(node, role ?? base, base),
    move,
    ...(known && { description: known.about, loop: known.loop }),
  };
}

/**
 * The first choice when the object has no such animation yet, else the base name, else that with a number. An upsert
 * changes the animation of the same name in any letter case, so a new one needs a name that is free in all of them.
 */
function freeName(node: BoardNode, first: string, base: string): string {
  const taken = new Set(node.animations.map((animation) => animation.name.trim().toLowerCase()));
  const isFree = (name: string) => !taken.has(name.toLowerCase());
  if (isFree(first)) return first;
  if (isFree(base)) return base;
  let number = 2;
  while (!isFree(`${base}_${number}`)) number++;
  return `${base}_${number}`;
}
