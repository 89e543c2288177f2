/*
 * Edits one animation: its name, timing, looping, followed move and words, next to a view for each
 * facing that is made. The object's method and the sheet decide together which view that is: a
 * film, a note about filming, or the strip of drawn frames. FollowedMove and InWords can appear
 * together or alone, depending on whether the object chooses moves and whether this animation is
 * made from words. Saves go through useAnimation, and the parts read the design from the blueprint
 * for themselves instead of having it handed down.
 */
import { useState } from "react";
import { animatesBy } from "../../shared/brief/animation-methods.ts";
import { isEmptyHanded, sheetFor } from "../../shared/design/node-facts.ts";
import type { Animation, SpriteSheetRef } from "../../shared/design/records/animation.ts";
import type { Facing } from "../../shared/design/records/primitives.ts";
import { sameName } from "../../shared/edits/edit.ts";
import { moveFor, moveLabel, moveNote } from "../../shared/moves/library.ts";
import { animationEvents, filmedSteps, presetFor, sheetLoops } from "../../shared/moves/presets.ts";
import { isUndescribed } from "../../shared/planning/animation-words.ts";
import { facingsOf } from "../../shared/planning/estimate.ts";
import { isPixelObject } from "../../shared/planning/stages.ts";
import { Checkbox } from "../kit/fields/choices.tsx";
import { NumberField } from "../kit/fields/number-field.tsx";
import { Field, TextBox, TextInput } from "../kit/fields/text-fields.tsx";
import type { SaveAnswer } from "../kit/fields/use-draft.ts";
import { playedFrames, SpritePreview, sheetSrc } from "../kit/pictures/sprite-preview.tsx";
import { MannequinPreview } from "../moves/mannequin-preview.tsx";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import {
  type AnimationProps,
  animationWords,
  choosesMoves,
  isMadeFromWords,
  lostMove,
  MoveField,
  useAnimation,
} from "./animation-actions.tsx";
import styles from "./animation-settings.module.css";
import { FrameStrip } from "./frame-strip.tsx";

/**
 * Covers every Facing, as the Record type demands: a new facing won't compile until it has an
 * arrow here. The status of the rows uses the same arrows.
 */
export const FACING_ARROW: Readonly<Record<Facing, string>> = { down: "↓", side: "→", up: "↑" };

/** Everything that can be set about an animation, beside its frames as they play. */
export function AnimationSettings({ object, animation }: AnimationProps) {
  const design = useBlueprintState(({ project }) => project.design);
  const { save } = useAnimation({ object, animation });
  const isFilmed = animatesBy(design, object) === "video";
  const facings = facingsOf(design, object);
  const made = facings.filter((facing) => sheetFor(animation, facing));
  // The first sheet that exists stands for the whole animation in the Loops box, which asks
  // sheetLoops about it. Before anything is made, the animation's own loop flag is shown.
  const shown = made[0] && sheetFor(animation, made[0]);
  const isGuided = choosesMoves(design, object);
  // The words can be edited when the object doesn't choose moves at all. When it does, the
  // animation must be made from its words and must not have lost a move, so a lost move shows
  // FollowedMove alone.
  const isInWords = !isGuided || (isMadeFromWords(animation) && !lostMove(design, { object, animation }));

  // A name that another animation of the object has is answered with a message instead of being
  // saved. The animation itself is left out of the search, or saving its own name again would be
  // refused.
  function rename(name: string): SaveAnswer {
    const same = object.animations.find((other) => other.id !== animation.id && sameName(other.name, name));
    return same ? `It has ${animationWords(same)} already` : save({ name });
  }

  return (
    <div className={styles.settings}>
      <div className={styles.fields}>
        <Field label="Name">
          <TextInput value={animation.name} maxLength={40} required savesWhole onSave={rename} />
        </Field>
        {!isFilmed && (
          <Field label="Frames">
            <NumberField
              title="Up to 16; over 8 are drawn as two strips"
              value={animation.frames}
              min={2}
              max={16}
              required
              onSave={(frames) => save({ frames })}
            />
          </Field>
        )}
        <Field label="FPS">
          <NumberField value={animation.fps} min={1} max={30} step={0.5} required onSave={(fps) => save({ fps })} />
        </Field>
        <Checkbox
          label="Loops (off for one-shots like attacks)"
          checked={shown ? sheetLoops(animation, shown) : animation.loop}
          onChange={(loop) => save({ loop })}
        />
      </div>
      {isGuided && <FollowedMove object={object} animation={animation} />}
      {isInWords && <InWords object={object} animation={animation} />}
      <div className={styles.views}>
        {(made.length > 0 ? made : (["down"] as const)).map((facing) => {
          // With nothing made, one "down" view is drawn and this is undefined. The sheet is asked
          // before the method: a filmed sheet plays as a film even if the object has since been
          // set to drawn frames, while a drawn sheet gives way to the note once the object is set
          // to video.
          const sheet = sheetFor(animation, facing);
          return (
            <div key={facing} className={styles.view}>
              {facings.length > 1 && <h4>Facing {FACING_ARROW[facing]}</h4>}
              {sheet?.video ? (
                <VideoFrames object={object} animation={animation} sheet={sheet} />
              ) : isFilmed ? (
                <p className={styles.faint}>Animate makes a video clip from the concept and cuts it into frames.</p>
              ) : (
                <FrameStrip object={object} animation={animation} facing={facing} />
              )}
            </div>
          );
        })}
        <HitStep object={object} animation={animation} />
      </div>
    </div>
  );
}

function FollowedMove({ object, animation }: AnimationProps) {
  const design = useBlueprintState(({ project }) => project.design);
  const move = moveFor(animation);
  const note = move && moveNote(move.name);
  // Shown when no move is found; the reason from lostMove comes first. The full stop is added
  // where the text is drawn, so it has none here.
  const none = lostMove(design, { object, animation }) ?? "Not a move Plumora knows: it's made from its words";
  return (
    <div className={styles.move}>
      {move && <MannequinPreview move={move} calm className={styles.mannequin} />}
      <div>
        <MoveField object={object} animation={animation} className={styles.select} />
        <p className={styles.faint}>
          {move
            ? `${moveLabel(move.name)}${note ? `, ${note}` : ""}: made in ${object.name}'s look from this move. Drag the figure to turn it.`
            : `${none}.`}
        </p>
      </div>
    </div>
  );
}

/**
 * While the words count as unread the box looks empty. A save checks the live description again
 * and joins the typed text to an empty one if it is still unread, so that the hidden words don't
 * come back with it.
 */
function InWords({ object, animation }: AnimationProps) {
  const design = useBlueprintState(({ project }) => project.design);
  const { save } = useAnimation({ object, animation });
  // A preset's own words are for frames that are drawn: no clip is made from them.
  const isUnread = animatesBy(design, object) === "video" && isUndescribed(animation);
  const isBare = isEmptyHanded(object);
  // Found by the animation's name, so renaming can change the placeholder. An empty-handed object
  // gets the preset's body-only words where there are some, and its usual description otherwise.
  const preset = presetFor(animation.name);
  const bodyOnly = ": the body and arms only, never the held item (the game draws it)";
  return (
    <Field label={`What happens, frame by frame${isBare ? bodyOnly : ""}`}>
      <TextBox
        rows={3}
        value={isUnread ? "" : animation.description}
        placeholder={(isBare && preset?.bodyOnly) || preset?.description}
        onSave={(_, joined) =>
          save((live) => ({ description: joined(isUnread && isUndescribed(live) ? "" : live.description) }))
        }
      />
    </Field>
  );
}

/**
 * The model is shown by what follows its last slash: "a/b" gives "b", and a name without a slash
 * is shown whole, since lastIndexOf then gives -1 and the cut starts at 0.
 */
function VideoFrames({ object, animation, sheet }: AnimationProps & { sheet: SpriteSheetRef }) {
  const { id: gameId } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const { frames, frameWidth, frameHeight, order, model } = sheet;
  const steps = playedFrames(sheet).length;
  // 12 steps at 8 fps last 1.50 s. An fps under 1 is counted as 1 here, which also keeps a zero
  // from dividing.
  const seconds = (steps / Math.max(1, animation.fps)).toFixed(2);
  return (
    <div className={styles.film}>
      <span className={styles.screen}>
        <SpritePreview
          src={sheetSrc(gameId, sheet)}
          fps={animation.fps}
          pixel={isPixelObject(design, object)}
          {...{ frames, frameWidth, frameHeight, order }}
        />
      </span>
      <p>
        From a video clip{model && ` (${model.slice(model.lastIndexOf("/") + 1)})`}
        <span className={styles.faint}>
          {steps} steps from {frames} frames · {seconds} s{sheetLoops(animation, sheet) && ", looping"}
        </span>
      </p>
    </div>
  );
}

/** When the blow of a filmed move lands, with the frame that is seen then. */
function HitStep({ object, animation }: AnimationProps) {
  const { id: gameId } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const { save } = useAnimation({ object, animation });
  // The step being typed, before it is saved, so that the still beside the field follows the
  // typing.
  const [typed, setTyped] = useState<number>();
  const steps = filmedSteps(animation);
  // The first filmed sheet stands for the others, looked for in the order side, sheet, up.
  const sheet = [animation.side, animation.sheet, animation.up].find((one) => one?.video);
  // A looping film has no step for a hit to be set on, nor has an animation without a filmed sheet
  // or without steps. The hooks stand above this return so that they run on every render.
  if (!sheet || !steps || sheetLoops(animation, sheet)) return null;
  const isHit = ({ type }: Animation["events"][number]) => type === "hit";
  // Events are worked out over the film's steps, not the animation's frames setting. This may be a
  // default hit, which the placeholder then names.
  const played = animationEvents({ ...animation, frames: steps }).find(isHit)?.frame;
  // The hit that was set by hand, if it is still inside the film. With 10 steps, a hit saved on
  // step 12 leaves the field empty.
  const own = animation.events.find((event) => isHit(event) && event.frame < steps)?.frame;
  const at = typed ?? played;
  // Turns a step into a frame of the sheet: if frames 0, 2 and 4 are played, step 1 shows frame 2.
  // A step beyond the end gives undefined, and no still is drawn.
  const frame = at === undefined ? undefined : playedFrames(sheet)[at];
  return (
    <div className={styles.hit}>
      <Field label="Hit lands on step">
        <NumberField
          value={own}
          min={0}
          max={steps - 1}
          onDraft={setTyped}
          placeholder={played === undefined || own !== undefined ? "none" : `default: ${played}`}
          onSave={(step) =>
            save(({ events }) => {
              // Takes out every hit before adding the new one, so that one at most remains: a hit
              // on 3 and a sound on 5 become the sound on 5 and a hit on 4. Clearing the field
              // leaves just the other events.
              const others = events.filter((event) => !isHit(event));
              return { events: step === undefined ? others : [...others, { frame: step, type: "hit" }] };
            })
          }
        />
      </Field>
      {frame !== undefined && (
        <span className={styles.still} title="What is seen when it lands">
          <SpritePreview
            src={sheetSrc(gameId, sheet)}
            frameWidth={sheet.frameWidth}
            frameHeight={sheet.frameHeight}
            frames={sheet.frames}
            order={[frame]}
            pixel={isPixelObject(design, object)}
          />
        </span>
      )}
    </div>
  );
}
