import type { z } from "zod";
import { byId } from "../design/lookup.ts";
import { isEmptyHanded } from "../design/node-facts.ts";
import {
  Animation,
  type AnimEvent,
  FACING_SHEETS,
  type Frames,
  keptVersions,
  type MotionMove,
  type SpriteSheetRef,
} from "../design/records/animation.ts";
import type { BoardNode } from "../design/records/node.ts";
import type { Facing } from "../design/records/primitives.ts";
import { patched, put, without } from "../design/write.ts";
import { motionMove, ownMoveInfo, ownMoveRole, ownMoveSlug } from "../moves/library.ts";
import { MOVE_ROLES } from "../moves/names.ts";
import { type AnimationPreset, eventsFor } from "../moves/presets.ts";
import type { Fields } from "../record.ts";
import {
  type Edit,
  type EditHandler,
  type Failure,
  fail,
  freshId,
  type Given,
  type HandlerTable,
  issues,
  type Patch,
  pick,
  sameName,
  text,
} from "./edit.ts";

const ANIMATION_FIELDS = ["description", "frames", "fps", "loop", "holds", "events", "use", "move"] as const;

export type AnimationFields = Patch<Pick<z.input<typeof Animation>, (typeof ANIMATION_FIELDS)[number]>>;

/** What an edit may say about an animation beside its name. Its pictures have edits of their own. */
export function animationFields(from: Fields): Fields {
  return pick(from, ANIMATION_FIELDS);
}

export const animationHandlers = {
  "animation.upsert"(design, edit: Given<{ nodeId: string; id?: string; name: string } & AnimationFields>) {
    const node = byId(design.board).get(edit.nodeId);
    if (!node) return fail(`no object with id ${edit.nodeId}`);
    const { animations } = node;
    const name = text(edit, "name");
    const fields = animationFields(edit);
    const named = animations.find((animation) => sameName(animation.name, name));
    const found = edit.id ? byId(animations).get(edit.id) : named;
    // Of two with one name, the game could play only the first.
    if (named && !(found && sameName(found.name, name))) return fail(`It has ${named.name} already`);

    let animation: Animation;
    if (found) {
      const renamed = edit.id ? { name: name.trim() } : {};
      animation = patched(found, {
        ...renamed,
        ...asMade(found, fields),
        ...inStepWith(found, fields.frames),
        ...fields,
      });
    } else {
      const id = freshId("a_", animations);
      const added = Animation.safeParse({ ...patched({}, fields), id, name: name.trim() });
      if (!added.success) return fail(issues(added.error.issues));
      animation = added.data;
    }
    const board = put(design.board, { ...node, animations: put(animations, animation) });
    return { ok: true, design: { ...design, board }, id: animation.id };
  },

  "animation.remove"(design, edit: Given<{ nodeId: string; id: string }>) {
    const node = byId(design.board).get(edit.nodeId);
    if (!node) return fail(`no object with id ${edit.nodeId}`);
    const animations = without(node.animations, ({ id }) => id === edit.id);
    return { ok: true, design: { ...design, board: put(design.board, { ...node, animations }) } };
  },

  "animation.sheet": onAnimation<{ facing?: Facing; sheet?: z.input<typeof SpriteSheetRef> | null }>(
    (animation, { facing, sheet = null }) => {
      const slot = facing === "side" || facing === "up" ? facing : "sheet";
      return patched(animation, { [slot]: sheet });
    },
  ),

  "animation.keep": onAnimation<object>((animation) => ({
    ...animation,
    versions: keptVersions(animation, animation.versions),
  })),

  "animation.restore": onAnimation<{ version: number }>((animation, edit) => {
    const version = animation.versions.find((_, index) => index === edit.version);
    if (!version) return fail(`${animation.name} has no earlier version ${edit.version}`);
    const others = animation.versions.filter((other) => other !== version);
    const { sheet = null, side = null, up = null, fps, events } = version;
    return patched(animation, { sheet, side, up, fps, events, versions: keptVersions(animation, others) });
  }),
} satisfies HandlerTable;

/** An edit of one animation, answered with its id unless `change` refuses. */
function onAnimation<EditFields extends object>(
  change: (animation: Animation, edit: Given<EditFields>) => Animation | Failure,
): EditHandler<{ nodeId: string; id: string } & EditFields> {
  return (design, edit) => {
    const node = byId(design.board).get(edit.nodeId);
    const animation = node && byId(node.animations).get(edit.id);
    if (!animation) return fail(`no animation ${edit.id} on object ${edit.nodeId}`);
    const changed = change(animation, edit);
    if ("ok" in changed) return changed;
    const board = put(design.board, { ...node, animations: put(node.animations, changed) });
    return { ok: true, design: { ...design, board }, id: animation.id };
  };
}

/**
 * Frames show the move that they were made from. When another one is chosen over them they go on looping, or ending, as they
 * did, until they are made anew or somebody says how they play.
 */
function asMade(animation: Animation, { move, loop }: Fields): Fields {
  const played = (frames: Frames, change: (sheet: SpriteSheetRef) => SpriteSheetRef) =>
    Object.fromEntries(
      FACING_SHEETS.flatMap((slot) => {
        const sheet = frames[slot];
        return sheet ? [[slot, change(sheet)]] : [];
      }),
    );
  if (move !== undefined && move !== animation.move) {
    const asBefore = (sheet: SpriteSheetRef) => ({ ...sheet, loop: sheet.loop ?? animation.loop });
    const versions = animation.versions.map((version) => ({ ...version, ...played(version, asBefore) }));
    return { ...played(animation, asBefore), versions };
  }
  if (loop === undefined) return {};
  return played(animation, ({ loop: _, ...sheet }) => sheet);
}

/** What else changes with an animation's frame count: the drawn frames no longer fit it, events and holds follow. */
function inStepWith(animation: Animation, frames: unknown): Fields {
  // Validation refuses any other count, but only after a billion holds would have filled the memory.
  const count = Animation.shape.frames.safeParse(frames);
  if (typeof frames !== "number" || !count.success || frames === animation.frames) return {};
  if (FACING_SHEETS.some((slot) => animation[slot]?.video)) return {}; // a clip counts its own steps
  const { events, holds } = animation;
  return {
    sheet: null,
    events: rescaleEvents(events, animation.frames, frames),
    ...(holds && { holds: resampleHolds(holds, frames) }),
  };
}

/** Events moved from `from` frames to `to` frames: the first and the last frame stay the first and the last. */
export function rescaleEvents(events: readonly AnimEvent[], from: number, to: number): AnimEvent[] {
  if (from === to || from < 2 || to < 1) return events.map((event) => ({ ...event }));
  return eventsFor(events, from, to);
}

/** Frame holds stretched or squeezed to `to` frames. */
export function resampleHolds(holds: readonly number[], to: number): number[] {
  if (holds.length === 0 || holds.length === to) return [...holds];
  const [last, lastNew] = [holds.length - 1, Math.max(1, to - 1)];
  return Array.from({ length: Math.max(0, to) }, (_, index) => holds[Math.round((index * last) / lastNew)] as number);
}

type AnimationEdit = Extract<Edit, { type: "animation.upsert" }>;

/** Adds a preset's animation to an object, or a new one without a preset. */
export function presetAnimationEdit(node: BoardNode, preset?: AnimationPreset): AnimationEdit {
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
export function moveAnimationEdit(node: BoardNode, move: string): AnimationEdit {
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
