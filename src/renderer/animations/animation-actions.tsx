/** What an object's page can do about one animation, wherever the animation is shown. */
import { Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import { animatesBy } from "../../shared/brief/animation-methods.ts";
import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import type { Animation } from "../../shared/design/records/animation.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { type Edit, type Failure, fail } from "../../shared/edits/edit.ts";
import { motionMove, moveFor } from "../../shared/moves/library.ts";
import { isUndescribed } from "../../shared/planning/animation-words.ts";
import { paid } from "../../shared/planning/attention.ts";
import { facingsOf, guidedAnimation, lacksMove, missingFacings } from "../../shared/planning/estimate.ts";
import { isAnimationJob } from "../../shared/planning/generating.ts";
import { cuttable } from "../../shared/planning/stages.ts";
import { IconButton } from "../kit/buttons.tsx";
import { Field } from "../kit/fields/text-fields.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { RunButton } from "../library/actions.tsx";
import { hasLookedForMoves } from "../moves/motion-library.ts";
import { MoveSelect } from "../moves/move-pickers.tsx";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { useSettings } from "../window/settings.ts";

export type AnimationProps = { object: BoardNode; animation: Animation };

/** An animation's name as people read it: "wall slide". */
export const animationWords = ({ name }: Pick<Animation, "name">) => name.replaceAll("_", " ");

/** Is this animation being made? */
export function useIsMade({ object, animation }: AnimationProps): boolean {
  return useBlueprintState(({ project }) =>
    project.generating.some((key) => isAnimationJob(object.id, animation.id, key)),
  );
}

/** Whether an object's animations are made from moves. */
export function choosesMoves(design: Design, object: BoardNode): boolean {
  return guidedAnimation(object) && animatesBy(design, object) === "video";
}

/** Why an animation can't be made: it follows an own move that isn't there. */
export function lostMove(design: Design, { object, animation }: AnimationProps): string | undefined {
  if (!lacksMove(design, object, animation)) return undefined;
  return hasLookedForMoves()
    ? "Its move is from your own motion library, which Plumora can't reach"
    : "Its move is being looked for in your own motion library";
}

/**
 * Whether an animation's words say how it moves, since neither a chosen move nor its name does. They can name a move, too, and
 * still have to be there: or they would go in the middle of a sentence, and could never be changed.
 */
export function isMadeFromWords(animation: Animation): boolean {
  return !moveFor({ ...animation, description: "" });
}

/** The same object and animation as a newer design has them; nothing when they are gone there. */
export function newestOf(design: Design, { object, animation }: AnimationProps): AnimationProps | undefined {
  const live = byId(design.board).get(object.id);
  if (!live) return undefined;
  const own = byId(live.animations).get(animation.id);
  return own && { object: live, animation: own };
}

/** What changes of an animation. As a function it is given the animation as it is when the change has its turn. */
type AnimationPatch = Partial<Animation> | ((live: Animation) => Partial<Animation> | undefined);

/** Changes one animation. */
export function useAnimation({ object, animation }: AnimationProps) {
  const { apply, save } = useBlueprint();
  const edit =
    (patch: AnimationPatch) =>
    (design: Design): Edit | Failure | undefined => {
      const live = newestOf(design, { object, animation })?.animation;
      if (!live) return fail("it was removed meanwhile");
      const changed = typeof patch === "function" ? patch(live) : patch;
      return changed && { type: "animation.upsert", nodeId: object.id, id: live.id, name: live.name, ...changed };
    };
  return {
    /** For what no field can show the answer of. */
    change: (patch: AnimationPatch) => void apply(edit(patch)),
    /** For a field's `onSave`. */
    save: (patch: AnimationPatch) => save(edit(patch)),
  };
}

/**
 * Has an animation follow another move. Whether it loops goes along, since its frames are cut by that; and so do the words
 * for it, unless the user has written others: those of the old move would go on steering how the new one is cut.
 */
function followMoveEdit(object: BoardNode, animation: Animation, move: string): Edit {
  const { id, name } = animation;
  const next = motionMove(move);
  return {
    type: "animation.upsert",
    nodeId: object.id,
    id,
    name,
    move,
    ...(next && { loop: next.loop }),
    ...(next && isUndescribed(animation) && { description: next.about }),
  };
}

type MoveFieldProps = AnimationProps & { hint?: ReactNode; className?: string };

/** The move that an animation follows. */
export function MoveField({ object, animation, hint, className }: MoveFieldProps) {
  const { apply } = useBlueprint();
  const isMade = Boolean(animation.sheet || animation.side || animation.up);
  return (
    <Field label={isMade ? "Move · the next remake follows it" : "Move"} hint={hint}>
      <MoveSelect
        animation={animation}
        className={className}
        onChange={(move) =>
          void apply((design) => {
            const live = newestOf(design, { object, animation });
            return live ? followMoveEdit(live.object, live.animation, move) : null;
          })
        }
      />
    </Field>
  );
}

type AnimationActionsProps = AnimationProps & {
  /** Why it can't be made of an object that has no picture. */
  noPicture: string;
};

/** Makes an animation, or what it still lacks, and removes it. */
export function AnimationActions({ object, animation, noPicture }: AnimationActionsProps) {
  const { applyPlan } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const isBusy = useIsMade({ object, animation });
  const model = useSettings().models.image;
  if (useReadOnly()) return null;
  const missing = missingFacings(design, object, animation);
  const isMade = missing.length < facingsOf(design, object).length;
  const job = {
    kind: "frames",
    id: object.id,
    animations: [animation.id],
    ...(missing.length > 0 && { missingOnly: true }),
  } as const;
  const again = animatesBy(design, object) === "frames" ? "Redraw" : "Remake";
  const busy = isBusy ? "It's being animated" : undefined;
  const why =
    busy ?? (object.image ? (cuttable(design, object) ?? lostMove(design, { object, animation })) : noPicture);
  const name = animationWords(animation);
  return (
    <>
      <RunButton
        variant={isMade ? "ghost" : "secondary"}
        action={paid(design, missing.length > 0 ? "Animate" : again, job, model, why)}
      />
      <IconButton
        icon={Trash2}
        label={`Remove ${name}`}
        disabled={isBusy}
        title={busy}
        onClick={() =>
          void applyPlan((newest) => {
            const own = newestOf(newest, { object, animation })?.animation;
            if (!own) return { edits: [] };
            const edits: Edit[] = [{ type: "animation.remove", nodeId: object.id, id: own.id }];
            if (!own.sheet && !own.side && !own.up) return { edits };
            const ask = { title: `Remove ${name}?`, lines: ["its drawn frames go"], confirm: "Remove", danger: true };
            return { edits, ask };
          })
        }
      />
    </>
  );
}
