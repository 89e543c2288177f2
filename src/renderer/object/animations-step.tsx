/*
 * Draws the step where an object gets its animations: poses for a rigged object, and a card of
 * frames for each animation of any other. Guided objects add from the menu of moves, the rest from
 * a list of usual states or a typed name, and both may be offered states that the design needs.
 * Each addition is a function from the live object to an edit, which runs on the design that apply
 * hands over and not on the one drawn. Much of the remaining state keeps the focus and the page's
 * layout steady while buttons come and go.
 */
import { Plus } from "lucide-react";
import { type ComponentProps, useEffect, useRef, useState } from "react";
import { isRigged } from "../../shared/brief/animation-methods.ts";
import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import { isDirectional } from "../../shared/design/node-facts.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { moveAnimationEdit } from "../../shared/edits/animations.ts";
import type { Edit } from "../../shared/edits/edit.ts";
import { ANIMATION_PRESETS } from "../../shared/moves/presets.ts";
import { guidedAnimation } from "../../shared/planning/estimate.ts";
import { addStateEdit, neededStates } from "../../shared/planning/states.ts";
import { animationWords } from "../animations/animation-actions.tsx";
import { Animations } from "../animations/animation-rows.tsx";
import { NeededMoves } from "../animations/needed-moves.tsx";
import { Button } from "../kit/buttons.tsx";
import { GuidedModel, ModelPicker } from "../kit/fields/model-fields.tsx";
import { fieldCls } from "../kit/fields/text-fields.tsx";
import { takeOver, useGoOn } from "../kit/items.ts";
import { MenuDivider, MenuItem, MenuLabel } from "../kit/overlays/menu.tsx";
import { Popover } from "../kit/overlays/panels.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { AddMoveMenu } from "../moves/move-pickers.tsx";
import { RigMoves } from "../rig/rig-moves.tsx";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { AnimationCard } from "./animation-card.tsx";
import styles from "./animations-step.module.css";
import { Runs, StepFrame } from "./frames.tsx";
import type { StepProps } from "./picture-steps.tsx";

/** A typed name as the name of a state: "Big Jump" gives big_jump. */
function stateKey(typed: string): string {
  // A run of spaces becomes a single underscore, and other characters stay as typed. Spaces alone
  // give an empty string, which AddState treats as no name.
  return typed.trim().toLowerCase().replace(/\s+/g, "_");
}

/** Every way that the object moves in the game. */
export function AnimationsStep(props: StepProps) {
  const design = useBlueprintState(({ project }) => project.design);
  // The choice lies between two components, not inside one, so each has its own hooks. An object
  // that becomes rigged gets a newly mounted step, and the state of the other one is dropped.
  return isRigged(design, props.object) ? <PosedStep {...props} /> : <FramesStep {...props} />;
}

/** Its moves are poses of its parts. */
function PosedStep({ n, step, object, view }: StepProps) {
  const design = useBlueprintState(({ project }) => project.design);
  // May be undefined, hence the optional access in the footer, which is left out when there is
  // nothing to run.
  const stage = view.views.animations;
  return (
    <StepFrame
      id="animations"
      n={n}
      title={step.title}
      blurb="Each way it moves: poses of its parts."
      view={stage}
      footer={(stage?.run || stage?.alt) && <Runs object={object} view={stage} />}
    >
      <RigMoves object={object} needed={neededStates(design, object)} />
    </StepFrame>
  );
}

/** Its moves are frames. */
function FramesStep({ n, step, object, view }: StepProps) {
  const { apply } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const readOnly = useReadOnly();
  const { id, animations } = object;
  const isGuided = guidedAnimation(object);
  const needed = neededStates(design, object);
  const stage = view.views.animations;
  // Either kind of run is enough to keep the run buttons in the footer.
  const canRun = Boolean(stage?.run || stage?.alt);
  const [couldRun, setCouldRun] = useState(canRun);
  // Remembers that there was something to run; it is never set back while the step is mounted.
  // Setting state during drawing makes React draw again at once, and the check for couldRun keeps
  // that from looping. When the last animation is made, canRun turns false while this stays true,
  // so a sentence replaces the buttons. A step that opens with nothing to run shows neither.
  if (canRun && !couldRun) setCouldRun(true);
  const [isDetailed, setDetailed] = useState(false);
  // Kept here and not in the detailed list, which is unmounted when hidden, so that the same entry
  // is open when it is shown again.
  const [open, setOpen] = useState<string>();
  const cards = useRef<HTMLDivElement>(null);
  const goOn = useGoOn(cards);
  const adding = useRef<HTMLDivElement>(null);
  const hasSome = animations.length > 0;
  // The work is in the cleanup, which React runs when hasSome turns from true to false; a step
  // that starts empty returns early and has none. By then the pressed button is out of the page
  // and the browser has let the focus fall to the body. Only in that case does the first button of
  // the adding row take it, so focus that the user has placed elsewhere isn't stolen. When the
  // whole step goes, the ref is empty and nothing happens.
  useEffect(() => {
    if (!hasSome) return;
    return () => {
      // The last one has gone, and the button that removed it with it.
      if (document.activeElement === document.body)
        adding.current?.querySelector("button")?.focus({ preventScroll: true });
    };
  }, [hasSome]);

  // Edits are built when apply calls back, from the object as it is in that design. After two
  // quick additions, the second can therefore build on the first instead of on a stale drawing.
  const add = (edit: (live: BoardNode) => Edit) =>
    void apply((newest: Design) => {
      const live = byId(newest.board).get(id);
      // With the object gone there is nothing to edit, and null is returned in place of an edit.
      return live ? edit(live) : null;
    });

  // The footer has three cases: the run buttons while something can run, a sentence in their place
  // once nothing can but something could, and otherwise nothing. The sentence also needs at least
  // one animation, since "Every animation here is made" would make no sense without any.
  return (
    <StepFrame
      id="animations"
      n={n}
      title={step.title}
      blurb={
        isGuided
          ? "Each move it makes, shown on a mannequin, then made in its look."
          : "Each way it moves, from a video clip of its sprite."
      }
      view={stage}
      right={<span className={styles.model}>{isGuided ? <GuidedModel /> : <ModelPicker kind="video" />}</span>}
      footer={
        canRun ? (
          <Runs object={object} view={stage} />
        ) : (
          // It keeps the room of what it replaces: the page below stands still when the last one is made.
          couldRun &&
          animations.length > 0 && (
            <p ref={takeOver} tabIndex={-1} className={styles.done}>
              {stage?.state === "busy" ? "It's being made." : "Every animation here is made."}
            </p>
          )
        )
      }
    >
      {animations.length === 0 && needed.length === 0 && (
        <p className={styles.none}>{noneYet(object, isGuided, isDirectional(design.style, object))}</p>
      )}
      <div ref={cards} className={styles.cards} data-directional={isDirectional(design.style, object) || undefined}>
        {animations.map((animation) => (
          <AnimationCard key={animation.id} object={object} animation={animation} />
        ))}
      </div>
      {!readOnly && (
        <div ref={adding} className={styles.add}>
          <NeededMoves
            needed={needed}
            onAdd={(name) => {
              // Comes before the edit, which changes both the cards and the list of needed states.
              goOn();
              add((live) => addStateEdit(live, name));
            }}
          />
          {isGuided ? (
            <AddMoveMenu
              node={object}
              onAdd={(move) => add((live) => moveAnimationEdit(live, move))}
              trigger={addButton}
            />
          ) : (
            <Popover width={240} trigger={addButton}>
              {(close) => (
                <AddState
                  taken={animations.map(({ name }) => name)}
                  onAdd={(name) => {
                    // The popover closes first, then the state is added. AddState never closes it
                    // by itself.
                    close();
                    add((live) => addStateEdit(live, name));
                  }}
                />
              )}
            </Popover>
          )}
          {animations.length > 0 && (
            <Button
              size="sm"
              variant="ghost"
              aria-expanded={isDetailed}
              className={styles.details}
              onClick={() => setDetailed(!isDetailed)}
            >
              {isDetailed ? "Hide frames and timing" : "Frames, timing and events"}
            </Button>
          )}
        </div>
      )}
      {isDetailed && hasSome && <Animations object={object} open={open} onOpen={setOpen} />}
    </StepFrame>
  );
}

/**
 * The given props are spread first, so the size, icon and class set here win over those from the
 * popover. Both ways of adding use it, which keeps the button the same for guided and other
 * objects.
 */
const addButton = (props: ComponentProps<"button">) => (
  <Button {...props} size="sm" icon={Plus} className={styles.other}>
    Animation
  </Button>
);

function noneYet({ kind, name }: BoardNode, isGuided: boolean, isThreeSided: boolean): string {
  // Guidance is tested before the kind, so a guided creature gets the text about the mannequin and
  // not the general one for creatures.
  if (isGuided) {
    const facing = isThreeSided ? ", facing front, side and back" : "";
    return `None yet. Add the moves the game uses (idle, walk and its actions): each plays on a mannequin first, then it's made in ${name}'s look${facing}.`;
  }
  if (kind === "character" || kind === "creature") {
    const facing = isThreeSided ? "; each is made facing front, side and back" : "";
    return `None yet. Characters and creatures usually want idle, walk and the actions the game uses${facing}.`;
  }
  return "None yet: add one if it moves (a flickering flame, a door swinging open).";
}

/** The usual states that an object doesn't have yet, and a field for any other. */
function AddState({ taken, onAdd }: { taken: readonly string[]; onAdd(name: string): void }) {
  const [typed, setTyped] = useState("");
  // Only the taken names are trimmed and put in lower case; the name asked about is compared as it
  // is. Callers must pass the lower-case form, as stateKey gives it: "Walk " among the taken ones
  // then matches walk.
  const has = (name: string) => taken.some((one) => one.trim().toLowerCase() === name);
  // Usual states that the object has already are left out of the list, not disabled. When none
  // remain, a sentence takes their place.
  const presets = ANIMATION_PRESETS.filter(({ name }) => !has(name));
  const name = stateKey(typed);
  // The reason why the typed name can't be added, or undefined when it can. It disables the
  // button, explains that in its title and also guards the Enter key. Typing only spaces gives
  // "Name it first", and "Walk" is refused when walk is taken.
  const why = !name ? "Name it first" : has(name) ? `It has ${animationWords({ name })} already` : undefined;
  return (
    <>
      <MenuLabel>Usual states</MenuLabel>
      <div className={styles.states}>
        {presets.map((preset) => (
          <MenuItem
            key={preset.name}
            label={animationWords(preset)}
            right={<span className={styles.frames}>{preset.frames} frames</span>}
            onClick={() => onAdd(preset.name)}
          />
        ))}
      </div>
      {presets.length === 0 && <p className={styles.none}>It has all of them.</p>}
      <MenuDivider />
      <div className={styles.named}>
        <input
          className={fieldCls}
          value={typed}
          maxLength={40}
          placeholder="Or name one: dig, cast…"
          aria-label="The new state's name"
          onChange={({ target }) => setTyped(target.value)}
          onKeyDown={(event) => {
            // Escape is let through untouched, so that what surrounds the field can still act on
            // it. Keys pressed while an input method is composing belong to that method: an Enter
            // there confirms the characters and mustn't add a half-typed name.
            if (event.key === "Escape" || event.nativeEvent.isComposing) return;
            // Other keys stop at the field, so typing a letter can't set off key handling further
            // up.
            event.stopPropagation();
            if (event.key !== "Enter") return;
            event.preventDefault(); // or it would press the button that gets the focus, and open the menu again
            // Enter doesn't go through the button, so its disabled state gives no protection here
            // and the reason has to be checked again.
            if (!why) onAdd(name);
          }}
        />
        <Button size="sm" disabled={why !== undefined} title={why} onClick={() => onAdd(name)}>
          Add {name ? animationWords({ name }) : "it"} · free
        </Button>
      </div>
    </>
  );
}
