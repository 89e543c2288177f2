/*
 * Lists a sprite object's animations under a choice of what they are made from, and ends with the
 * controls that add another. The list keeps no state of its own: the caller holds the id of the
 * open row, and the object comes in as a prop, while the design is read from the blueprint. Edits
 * go back through apply, and the row then folds out the settings for its animation. The status
 * line in a row's head comes from statusOf, which compares the facings the object needs with the
 * sheets that exist.
 */
import { ChevronDown, ChevronRight, Plus } from "lucide-react";
import { animatesBy, animationMethods, isRigged } from "../../shared/brief/animation-methods.ts";
import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import { formatOf, framesOutdated, sheetFor } from "../../shared/design/node-facts.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { moveAnimationEdit, presetAnimationEdit } from "../../shared/edits/animations.ts";
import type { Edit } from "../../shared/edits/edit.ts";
import { moveFor, moveLabel } from "../../shared/moves/library.ts";
import { ANIMATION_PRESETS } from "../../shared/moves/presets.ts";
import { facingsOf } from "../../shared/planning/estimate.ts";
import { Button, Segmented } from "../kit/buttons.tsx";
import { Words } from "../kit/labels.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useMotionLibrary } from "../moves/motion-library.ts";
import { AddMoveMenu } from "../moves/move-pickers.tsx";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import {
  AnimationActions,
  type AnimationProps,
  animationWords,
  choosesMoves,
  useIsMade,
} from "./animation-actions.tsx";
import styles from "./animation-rows.module.css";
import { AnimationSettings, FACING_ARROW } from "./animation-settings.tsx";

type AnimationsProps = {
  object: BoardNode;
  /** The animation whose row is open. */
  open: string | undefined;
  /**
   * Called with the id of a closed row to open it, and with undefined when the row that is open is
   * clicked again.
   */
  onOpen(id: string | undefined): void;
};

/** An object's animations in all their details: one row each, of which one can be open. */
export function Animations({ object, open, onOpen }: AnimationsProps) {
  const design = useBlueprintState(({ project }) => project.design);
  // The hook is called without using what it returns. It has to stay above the early return below,
  // because React needs the same hooks in the same order on every render.
  useMotionLibrary();
  // An object in another format, or one that is rigged, gets nothing here: neither rows nor the
  // controls to add one.
  if (formatOf(object) !== "sprite" || isRigged(design, object)) return null;
  const isGuided = choosesMoves(design, object);
  return (
    <div className={styles.list}>
      <MadeFrom object={object} />
      {object.animations.map((animation) => (
        <AnimationRow
          key={animation.id}
          object={object}
          animation={animation}
          open={open === animation.id}
          onToggle={() => onOpen(open === animation.id ? undefined : animation.id)}
        />
      ))}
      <AddAnimation object={object} isGuided={isGuided} />
    </div>
  );
}

/**
 * Changing the method patches the object itself, so it holds for its whole list of animations and
 * not for one row.
 */
function MadeFrom({ object }: { object: BoardNode }) {
  const { apply } = useBlueprint();
  const readOnly = useReadOnly();
  const design = useBlueprintState(({ project }) => project.design);
  const method = animatesBy(design, object);
  const offered = animationMethods();
  // A choice makes sense only when both methods are offered. With one of them missing, or when the
  // object's method is "rig", plain words stand in its place, and they say "drawn frames" for
  // whatever isn't video.
  const hasChoice = offered.includes("frames") && offered.includes("video");
  return (
    <div className={styles.from}>
      Made from
      {hasChoice && method !== "rig" ? (
        <Segmented
          size="sm"
          name="Made from"
          value={method}
          disabled={readOnly}
          options={[
            {
              value: "frames",
              label: "Drawn frames",
              title: "The artist draws each animation as a strip of frames",
            },
            {
              value: "video",
              label: "Video",
              title: "A video clip per animation, cut into smooth frames: the most natural motion",
            },
          ]}
          onChange={(animateBy) => void apply({ type: "node.update", id: object.id, patch: { animateBy } })}
        />
      ) : (
        <span>{method === "video" ? "video clips" : "drawn frames"}</span>
      )}
    </div>
  );
}

type AnimationRowProps = AnimationProps & { open: boolean; onToggle(): void };

function AnimationRow({ object, animation, open, onToggle }: AnimationRowProps) {
  const design = useBlueprintState(({ project }) => project.design);
  const isBusy = useIsMade({ object, animation });
  // Stays undefined when the object doesn't choose moves or no move is found for the animation;
  // the status then starts without a move's name.
  const move = choosesMoves(design, object) ? moveFor(animation) : undefined;
  const { text, isOld } = statusOf(design, { object, animation }, isBusy);
  const Arrow = open ? ChevronDown : ChevronRight;
  const name = animationWords(animation);
  return (
    <section data-item aria-label={name} className={styles.row} data-open={open || undefined}>
      <div className={styles.head}>
        <button type="button" aria-expanded={open} onClick={onToggle}>
          <Arrow />
          <Words className={styles.name}>{name}</Words>
          <span className={styles.status} data-old={isOld || undefined}>
            {move && `${moveLabel(move.name)} · `}
            {text}
          </span>
        </button>
        <AnimationActions object={object} animation={animation} noPicture="Draw the concept first" />
      </div>
      {open && <AnimationSettings object={object} animation={animation} />}
    </section>
  );
}

/** How far an animation's frames are, and whether they show an earlier picture of the object. */
export function statusOf(
  design: Pick<Design, "style">,
  { object, animation }: AnimationProps,
  isBusy: boolean,
): { text: string; isOld: boolean } {
  const facings = facingsOf(design, object);
  // Keeps the order of facingsOf, so made[0] below is the first facing that has a sheet, which
  // need not be the first facing of the object.
  const made = facings.filter((facing) => sheetFor(animation, facing));
  const isOld = framesOutdated(object, animation, made);
  const sheet = made[0] && sheetFor(animation, made[0]);
  // Being busy outranks what is already drawn, so a remake reads "animating…" even though its old
  // sheet still exists; isOld is passed on all the same.
  if (isBusy) return { text: "animating…", isOld };
  if (!sheet) return { text: "not drawn yet", isOld };
  const toGo = facings.length - made.length;
  let text = `${sheet.frames} frames`;
  // With several facings the arrows replace the frame count: down and side made out of three reads
  // "↓ → drawn, 1 to go". With one facing, a drawn sheet of 8 reads "8 frames", and a filmed one
  // with 12 entries in its order reads "from video, 12 steps".
  if (facings.length > 1) {
    text = `${made.map((facing) => FACING_ARROW[facing]).join(" ")} drawn${toGo > 0 ? `, ${toGo} to go` : ""}`;
  } else if (sheet.video) {
    text = `from video, ${sheet.order?.length ?? sheet.frames} steps`;
  }
  return { text: isOld ? `${text} · from an earlier concept` : text, isOld };
}

function AddAnimation({ object, isGuided }: { object: BoardNode; isGuided: boolean }) {
  const { apply } = useBlueprint();
  if (useReadOnly()) return null;
  // The edit is built inside apply, from the object as the design has it at that moment and not
  // from the prop that was rendered. If the object has left the board by then, null is returned in
  // place of an edit.
  const add = (edit: (live: BoardNode) => Edit) =>
    void apply((design) => {
      const live = byId(design.board).get(object.id);
      return live ? edit(live) : null;
    });
  // Hides the presets that the object has already. Names are trimmed and lower-cased here, so "
  // Walk " counts as "walk", but a preset's name is compared as written and must be in lower case
  // to be found.
  const has = new Set(object.animations.map(({ name }) => name.trim().toLowerCase()));
  const title = "Free: nothing is drawn until it's animated";
  return (
    // The last row's focus comes here when it is removed.
    <div data-item className={styles.add}>
      {isGuided ? (
        <AddMoveMenu
          node={object}
          onAdd={(move) => add((live) => moveAnimationEdit(live, move))}
          trigger={(props) => (
            <Button {...props} size="sm" icon={Plus}>
              move
            </Button>
          )}
        />
      ) : (
        <>
          {ANIMATION_PRESETS.filter(({ name }) => !has.has(name)).map((preset) => (
            <Button
              key={preset.name}
              size="sm"
              icon={Plus}
              title={title}
              onClick={() => add((live) => presetAnimationEdit(live, preset))}
            >
              {preset.name}
            </Button>
          ))}
          <Button size="sm" icon={Plus} title={title} onClick={() => add((live) => presetAnimationEdit(live))}>
            custom
          </Button>
        </>
      )}
    </div>
  );
}
