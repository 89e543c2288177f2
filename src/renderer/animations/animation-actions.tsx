/** What an object's page can do about one animation, wherever the animation is shown. */
import { Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import { animatesBy } from "../../shared/brief/animation-methods.ts";
import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import type { Animation } from "../../shared/design/records/animation.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { type Edit, type Failure, fail } from "../../shared/edits/edit.ts";
import { paid } from "../../shared/planning/attention.ts";
import { facingsOf, lacksMove, missingFacings } from "../../shared/planning/estimate.ts";
import { isAnimationJob } from "../../shared/planning/generating.ts";
import { cuttable } from "../../shared/planning/stages.ts";
import { IconButton } from "../kit/buttons.tsx";
import { Field } from "../kit/fields/text-fields.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { RunButton } from "../library/actions.tsx";
import { followMoveEdit, hasLookedForMoves } from "../moves/motion-library.ts";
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

/** Why an animation can't be made: it follows an own move that isn't there. */
export function lostMove(design: Design, { object, animation }: AnimationProps): string | undefined {
  if (!lacksMove(design, object, animation)) return undefined;
  return hasLookedForMoves()
    ? "Its move is from your own motion library, which Plumora can't reach"
    : "Its move is being looked for in your own motion library";
}

/** What changes of an animation. As a function it is given the animation as it is when the change has its turn. */
type AnimationPatch = Partial<Animation> | ((live: Animation) => Partial<Animation> | undefined);

/** Changes one animation. */
export function useAnimation({ object, animation }: AnimationProps) {
  const { apply, save } = useBlueprint();
  const edit =
    (patch: AnimationPatch) =>
    (design: Design): Edit | Failure | undefined => {
      const live = byId(byId(design.board).get(object.id)?.animations ?? []).get(animation.id);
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
            const live = byId(design.board).get(object.id);
            const own = live && byId(live.animations).get(animation.id);
            return live && own ? followMoveEdit(live, own, move) : null;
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
            const live = byId(newest.board).get(object.id);
            const own = live && byId(live.animations).get(animation.id);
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
