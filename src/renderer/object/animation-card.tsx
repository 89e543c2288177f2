/*
 * Draws one animation as a card: a panel for each facing, thumbnails of earlier versions, what the
 * frames are made from, and the actions on it. The card's own state is the id of the version being
 * previewed. While that id is found, the version takes the place of the live animation in the
 * panels, the facts and the footer; otherwise the live one is shown. Restoring a version searches
 * the board it is handed instead of relying on what was drawn, and the description is likewise
 * saved against the live animation.
 */
import { Clapperboard } from "lucide-react";
import { useState } from "react";
import { byId } from "../../shared/design/lookup.ts";
import { framesOutdated, sheetFor } from "../../shared/design/node-facts.ts";
import type { Animation, AnimationVersion, SpriteSheetRef } from "../../shared/design/records/animation.ts";
import type { Facing } from "../../shared/design/records/primitives.ts";
import { guideView } from "../../shared/moves/guided.ts";
import { moveFor, moveLabel, moveNote } from "../../shared/moves/library.ts";
import { sheetHolds } from "../../shared/moves/presets.ts";
import { animationWordProblems, isUndescribed } from "../../shared/planning/animation-words.ts";
import { facingsOf, guidedAnimation } from "../../shared/planning/estimate.ts";
import { earlierAnimations, restoreAnimationEdit } from "../../shared/planning/outdated.ts";
import { isPixelObject } from "../../shared/planning/stages.ts";
import {
  AnimationActions,
  type AnimationProps,
  animationWords,
  isMadeFromWords,
  lostMove,
  MoveField,
  useAnimation,
  useIsMade,
} from "../animations/animation-actions.tsx";
import { Button } from "../kit/buttons.tsx";
import { Field, TextBox } from "../kit/fields/text-fields.tsx";
import { Spinner } from "../kit/labels.tsx";
import { FACING_LABEL, PictureTag } from "../kit/pictures/picture-tag.tsx";
import { SpritePreview, sheetSrc } from "../kit/pictures/sprite-preview.tsx";
import { RunButton } from "../library/actions.tsx";
import { MannequinPreview } from "../moves/mannequin-preview.tsx";
import { useMotionLibrary } from "../moves/motion-library.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import styles from "./animation-card.module.css";
import { longDate } from "./pictures.tsx";

/** One way that the object moves: its frames for every view, what they are made from, and the way to make them. */
export function AnimationCard({ object, animation }: AnimationProps) {
  const { id: gameId } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const isBusy = useIsMade({ object, animation });
  // Holds an id and not the version itself, so each drawing looks it up afresh in the present
  // list.
  const [previewed, setPreviewed] = useState<string>();
  useMotionLibrary();
  const facings = facingsOf(design, object);
  const earlier = earlierAnimations(animation);
  // If the previewed version is no longer in the list, this is undefined and the card falls back
  // to the current frames without any reset.
  const shown = earlier.find(({ id }) => id === previewed);
  // The panels take their sheets and speed from this, so they needn't know whether an earlier
  // version is previewed.
  const source: Animation | AnimationVersion = shown?.version ?? animation;
  // Stays undefined for an object that isn't animated by guides, even if its animation names a
  // move; its empty panels then show no mannequin.
  const move = guidedAnimation(object) ? moveFor(animation) : undefined;
  const pixel = isPixelObject(design, object);

  // Picks the content of one facing: its sheet if there is one, else the mannequin doing the move,
  // else a short text. The choice is made per facing, so a drawn front can stand beside a
  // mannequin for the side.
  const panel = (facing: Facing) => {
    const sheet = sheetFor(source, facing);
    if (sheet) {
      const { frames, frameWidth, frameHeight, order } = sheet;
      // A version may carry no speed of its own. Then the animation's present one applies: with 12
      // fps there, such a version plays at 12.
      const fps = source.fps ?? animation.fps;
      return (
        <SpritePreview
          src={sheetSrc(gameId, sheet)}
          way={shown ? undefined : "Remake the animation below."}
          holds={sheetHolds(animation, sheet)}
          {...{ frames, frameWidth, frameHeight, order, fps, pixel }}
        />
      );
    }
    // An earlier version that lacks this facing also ends here, because source then has no sheet
    // for it. The mannequin is seen from the view that the design's camera gives for the facing,
    // and can't be turned, so that it keeps to that view.
    if (move) {
      const title = `${moveLabel(move.name)}: made in ${object.name}'s look when it's animated`;
      return (
        <MannequinPreview
          move={move}
          view={guideView(design.style.camera, facing)}
          turnable={false}
          calm
          title={title}
        />
      );
    }
    // The text is left out while the animation is being made, when "Not drawn" would contradict
    // the spinner over the panel.
    return !isBusy && <span className={styles.none}>Not drawn</span>;
  };

  // With a single facing, data-three is undefined and not false: React would write false out as a
  // value, and a style that only asks whether the attribute exists would still match. The spinner
  // belongs to the current frames, so it is hidden while an earlier version is previewed.
  return (
    <article data-item aria-label={animationWords(animation)} className={styles.card}>
      <div className={styles.panels} data-three={facings.length > 1 || undefined}>
        {facings.map((facing) => (
          <div key={facing} className={styles.panel}>
            {panel(facing)}
            {isBusy && !shown && (
              <span className={styles.busy}>
                <Spinner />
              </span>
            )}
            {facings.length > 1 && <PictureTag>{FACING_LABEL[facing]}</PictureTag>}
            {shown && <PictureTag isRight>Earlier version</PictureTag>}
          </div>
        ))}
      </div>
      {earlier.length > 0 && (
        <div className={styles.versions}>
          Versions
          {animation.sheet && (
            <button type="button" title="The current one" aria-pressed={!shown} onClick={() => setPreviewed(undefined)}>
              <FirstFrame gameId={gameId} sheet={animation.sheet} />
            </button>
          )}
          {earlier.map(({ id, createdAt, version }) => {
            // The thumbnail comes from the first sheet that exists: the main one, then side, then
            // up. A version with none of them still gets its button. Pressing the version that is
            // already previewed leads back to the current one.
            const first = version.sheet ?? version.side ?? version.up;
            return (
              <button
                key={id}
                type="button"
                title={`Earlier: ${longDate(createdAt)}`}
                aria-pressed={shown?.id === id}
                onClick={() => setPreviewed(shown?.id === id ? undefined : id)}
              >
                {first && <FirstFrame gameId={gameId} sheet={first} />}
              </button>
            );
          })}
        </div>
      )}
      <MadeFrom object={object} animation={animation} />
      <footer className={styles.foot}>
        <AboutFrames object={object} animation={animation} isBusy={isBusy} earlier={shown} />
        {shown ? (
          <>
            <RunButton
              action={{ label: "Use this version", edits: [], ...(isBusy && { disabled: "It's being animated" }) }}
              edits={({ board }) => {
                // The object or the animation may have been removed since the card was drawn, so
                // both are looked up by id in the given board.
                const live = byId(board).get(object.id);
                const own = live && byId(live.animations).get(animation.id);
                // By its frames: a new version may have come before it.
                const found = own && earlierAnimations(own).find(({ id }) => id === shown.id);
                // The index must come from this fresh list. If the version was drawn at index 0
                // and a newer one has joined in front, it is now at 1, and the old index would
                // restore the wrong frames. When any of the three lookups fails, the list of edits
                // is empty and nothing changes.
                return live && own && found ? [restoreAnimationEdit(live, own, found.index)] : [];
              }}
              onDone={() => setPreviewed(undefined)}
            />
            <Button size="sm" variant="ghost" title="Back to the current one" onClick={() => setPreviewed(undefined)}>
              Back
            </Button>
          </>
        ) : (
          <AnimationActions object={object} animation={animation} noPicture="Draw the sprite first" />
        )}
      </footer>
    </article>
  );
}

/**
 * Passes only the picture and the size of one frame. The panels above also give the count, order
 * and speed, which is what playing needs.
 */
function FirstFrame({ gameId, sheet }: { gameId: string; sheet: SpriteSheetRef }) {
  const { frameWidth, frameHeight } = sheet;
  return <SpritePreview src={sheetSrc(gameId, sheet)} frameWidth={frameWidth} frameHeight={frameHeight} />;
}

type AboutFramesProps = AnimationProps & {
  isBusy: boolean;
  /**
   * One entry of the list of earlier versions, or undefined while the current frames are shown.
   */
  earlier: ReturnType<typeof earlierAnimations>[0] | undefined;
};

function AboutFrames({ object, animation, isBusy, earlier }: AboutFramesProps) {
  const { sheet } = earlier?.version ?? animation;
  // Looks at all three sheets of the live animation, since one with only a side or up sheet has
  // been drawn too.
  const isMade = Boolean(animation.sheet || animation.side || animation.up);
  const isOld = framesOutdated(object, animation);
  // A sheet of 8 frames at 12 fps reads "8 frames · 12 fps". One from a video counts its steps
  // instead: an order of 10 entries reads "from video · 10 steps", and without an order the frames
  // are counted.
  let facts = `${sheet?.frames ?? 0} frames · ${earlier?.version.fps ?? animation.fps} fps`;
  if (!sheet && !isMade) facts = "not drawn yet";
  else if (sheet?.video) facts = `from video · ${sheet.order?.length ?? sheet.frames} steps`;
  // One state wins, in this order: an earlier version, being made, made from an earlier sprite,
  // and else the bare facts. The data-old attribute below repeats these conditions, so the marking
  // and the text have to be changed together.
  let line = facts;
  if (earlier) line = `earlier version, ${longDate(earlier.createdAt)} · ${facts}`;
  else if (isBusy) line = "animating…";
  else if (isOld) line = `${facts} · from an earlier sprite`;
  return (
    <div role="status" className={styles.about} data-old={(isOld && !earlier && !isBusy) || undefined}>
      <strong>{animationWords(animation)}</strong>
      <span title={line}>
        {sheet?.video && <Clapperboard role="img" aria-label="From video" />}
        {line}
      </span>
    </div>
  );
}

/** What the frames are made from: a move of the library, or the user's words. */
function MadeFrom({ object, animation }: AnimationProps) {
  const design = useBlueprintState(({ project }) => project.design);
  const { save } = useAnimation({ object, animation });
  const isGuided = guidedAnimation(object);
  const move = isGuided ? moveFor(animation) : undefined;
  // A lost move's message takes the place of the move's note in the hint, and it also keeps the
  // field for words away.
  const lost = lostMove(design, { object, animation });
  // An object without guides has only words to go by, so it gets the field unless a move is lost.
  // A guided one gets it only when its animation is made from words, and then beside the choice of
  // a move.
  const isInWords = !lost && (!isGuided || isMadeFromWords(animation));
  // Only the first problem is shown. With an empty list it is undefined, which leaves the
  // paragraph below empty but in place.
  const [problem] = isInWords ? animationWordProblems(animation) : [];

  // An undescribed animation shows an empty box, so that the placeholder is seen instead of its
  // stored text. Saving applies the same rule to the live animation and hands its text to joined,
  // so the result rests on the description as it is at saving.
  return (
    <div className={styles.from}>
      {isGuided && <MoveField object={object} animation={animation} hint={lost ?? (move && moveNote(move.name))} />}
      {isInWords && (
        <Field label="What it does · the next remake follows it">
          <TextBox
            rows={2}
            value={isUndescribed(animation) ? "" : animation.description}
            placeholder="What happens, e.g. stands still, spinning the key ring on one finger"
            onSave={(_, joined) =>
              save((live) => ({ description: joined(isUndescribed(live) ? "" : live.description).trim() }))
            }
          />
        </Field>
      )}
      {/* Its line is always there: no button moves away from under a press that has just saved the words. */}
      {isInWords && (
        <p className={styles.problem} title={problem}>
          {problem}
        </p>
      )}
    </div>
  );
}
