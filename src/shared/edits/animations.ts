import { current } from "immer";
import type { Design } from "../design/design.ts";
import { Animation, type AnimationVersion } from "../design/records/animation.ts";
import type { AnimEvent } from "../design/records/frame-events.ts";
import { eventsFor } from "../moves/presets.ts";
import type { Fields } from "../record.ts";
import { byId, type Edit, type Failure, fail, type HandlerTable, issues } from "./edit.ts";
import { animationFields, assignFields, definedFields, freshId, sameName, text, without } from "./fields.ts";

const VERSIONS_KEPT = 6;
const FACING_SHEETS = ["sheet", "side", "up"] as const;

type Frames = Pick<AnimationVersion, (typeof FACING_SHEETS)[number]>;

export const animationHandlers: HandlerTable = {
  "animation.upsert"(draft, edit) {
    const node = byId(draft.board, edit.nodeId);
    if (!node) return fail(`no object with id ${edit.nodeId}`);
    const name = text(edit, "name");
    const fields = animationFields(edit);
    const found = edit.id
      ? byId(node.animations, edit.id)
      : node.animations.find((animation) => sameName(animation.name, name));

    if (!found) {
      const id = freshId("a_", node.animations);
      const added = Animation.safeParse({ ...definedFields(fields), id, name: name.trim() });
      if (!added.success) return fail(issues(added.error.issues));
      node.animations.push(added.data);
      return { ok: true, id };
    }

    if (edit.id) found.name = name.trim();
    assignFields(found, { ...inStepWith(found, fields.frames), ...fields });
    return { ok: true, id: found.id };
  },

  "animation.remove"(draft, edit) {
    const node = byId(draft.board, edit.nodeId);
    if (!node) return fail(`no object with id ${edit.nodeId}`);
    node.animations = without(node.animations, (animation) => animation.id === edit.id);
    return { ok: true };
  },

  "animation.sheet"(draft, edit) {
    const animation = animationOf(draft, edit);
    if (!animation) return noAnimation(edit);
    const slot = edit.facing === "side" || edit.facing === "up" ? edit.facing : "sheet";
    assignFields(animation, { [slot]: edit.sheet ?? null });
    return { ok: true, id: animation.id };
  },

  "animation.keep"(draft, edit) {
    const animation = animationOf(draft, edit);
    if (!animation) return noAnimation(edit);
    const was = current(animation);
    animation.versions = keptVersions(was, was.versions);
    return { ok: true, id: animation.id };
  },

  "animation.restore"(draft, edit) {
    const animation = animationOf(draft, edit);
    if (!animation) return noAnimation(edit);
    const was = current(animation);
    const version = was.versions.find((_, index) => index === edit.version);
    if (!version) return fail(`${was.name} has no earlier version ${edit.version}`);
    animation.versions = keptVersions(
      was,
      was.versions.filter((other) => other !== version),
    );
    const { sheet = null, side = null, up = null, fps, events } = version;
    assignFields(animation, { sheet, side, up, fps, events });
    return { ok: true, id: was.id };
  },
};

function animationOf(draft: Design, edit: Edit): Animation | undefined {
  return byId(byId(draft.board, edit.nodeId)?.animations ?? [], edit.id);
}

function noAnimation(edit: Edit): Failure {
  return fail(`no animation ${edit.id} on object ${edit.nodeId}`);
}

/** What else changes with an animation's frame count: the drawn frames no longer fit it, events and holds follow. */
function inStepWith(animation: Animation, frames: unknown): Fields {
  // Validation refuses any other count, but only after a billion holds would have filled the memory.
  const count = Animation.shape.frames.safeParse(frames);
  if (typeof frames !== "number" || !count.success || frames === animation.frames) return {};
  const { events, holds } = animation;
  return {
    sheet: null,
    events: rescaleEvents(events, animation.frames, frames),
    ...(holds && { holds: resampleHolds(holds, frames) }),
  };
}

/** Whether these earlier frames are the ones that the animation shows now. */
export function isCurrentVersion(animation: Frames, version: Frames): boolean {
  return FACING_SHEETS.every((slot) => animation[slot]?.id === version[slot]?.id);
}

/** An animation's earlier frames once its current ones are kept too: the newest first, none twice. */
function keptVersions(animation: Animation, versions: readonly AnimationVersion[]): AnimationVersion[] {
  if (!FACING_SHEETS.some((slot) => animation[slot])) return [...versions];
  const { sheet, side, up, fps, events } = animation;
  const now = { ...(sheet && { sheet }), ...(side && { side }), ...(up && { up }), fps, events };
  return [now, ...versions.filter((version) => !isCurrentVersion(animation, version))].slice(0, VERSIONS_KEPT);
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
