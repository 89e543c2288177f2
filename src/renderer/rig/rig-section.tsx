/*
 * Shows and edits the rig of one board object. The side chosen in the section picks a view of the
 * stored rig, and that view goes to the preview, the part buttons, the fit row, the role moves and
 * the setup canvas. The picked part is held there too, because the part buttons and the setup
 * canvas both read and set it. Edits leave through hooks and blueprint calls, not through local
 * copies of the rig, and the result comes back in the object prop.
 */
import { Bone, Crosshair } from "lucide-react";
import { useMemo, useState } from "react";
import { animationMethods, isRigged } from "../../shared/brief/animation-methods.ts";
import { isDirectional } from "../../shared/design/node-facts.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Facing } from "../../shared/design/records/primitives.ts";
import type { Rig as RigRecord } from "../../shared/design/records/rig.ts";
import { gameFile } from "../../shared/games.ts";
import { jobKey } from "../../shared/planning/generating.ts";
import { planDef, RIG_PLANS } from "../../shared/rig/bodies/definitions.ts";
import { type BodyPlan, roleOf } from "../../shared/rig/bodies/plans.ts";
import { ROLE_CLIPS, withRoleClips } from "../../shared/rig/role-clips.ts";
import { rigFacings, rigFor } from "../../shared/rig/views.ts";
import { displayHeight } from "../../shared/scale/sizes.ts";
import { Button, Segmented } from "../kit/buttons.tsx";
import { NativeSelect } from "../kit/fields/choices.tsx";
import { Picture } from "../kit/pictures/picture.tsx";
import { FACING_LABEL } from "../kit/pictures/picture-tag.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { Preview } from "./preview.tsx";
import { words } from "./rig-changes.ts";
import styles from "./rig-section.module.css";
import { RigSetup } from "./rig-setup.tsx";
import { type RigSide, refit, usePlanSwitch, useRigMatch, useRigSide } from "./use-rig.ts";

/**
 * Object.keys is typed as plain strings, so the cast gives the keys their plan type back for the
 * lookup and labels in BodyPlanRow.
 */
const PLANS = Object.keys(RIG_PLANS) as BodyPlan[];
/** Below this the rest pose is worth a look. */
const GOOD_MATCH = 0.6;

/**
 * Both optional props narrow what is shown: animate drops the body plan, part buttons, fit row and
 * setup, and startsWith is handed on to the preview alone.
 */
type RigSectionProps = {
  object: BoardNode;
  /** Only its moves. */
  animate?: boolean;
  /** The move that plays at first. */
  startsWith?: string;
};

/** The rig of an object that animates by one. */
export function Rig(props: RigSectionProps) {
  // The test sits in a component of its own, so that the hooks of RigSection don't run for objects
  // that animate in another way.
  const design = useBlueprintState(({ project }) => project.design);
  return isRigged(design, props.object) ? <RigSection {...props} /> : null;
}

/** An object's rig: the body it is built as, its parts, its rest pose and its moves. */
export function RigSection({ object, animate = false, startsWith }: RigSectionProps) {
  const design = useBlueprintState(({ project }) => project.design);
  // Holds the side last asked for, which the rig at hand need not have; what is shown is worked
  // out from it below.
  const [chosen, setChosen] = useState<Facing>("side");
  const [mode, setMode] = useState<"animate" | "setup">("animate");
  const [picked, setPicked] = useState<string>();
  // An object without a rig counts as having the side view, so the hooks below get a valid facing
  // before the early return.
  const facings: readonly Facing[] = object.rig ? rigFacings(object.rig) : ["side"];
  // The choice outlives the views it was made among. If "up" was chosen and the rig then loses
  // that view, the side is shown, and "up" comes back by itself once the rig has it again.
  const facing = facings.includes(chosen) ? chosen : "side";
  // Memoised so that the view keeps its identity between renders; the setup canvas redraws
  // whenever it gets another rig object.
  const rig = useMemo(() => object.rig && rigFor(object.rig, facing), [object.rig, facing]);
  const side = useRigSide(object, facing);
  // Decides the hint about missing sides and also the picture under the setup canvas: with three
  // sides, "side" and "up" use their own view, while "down" and objects without views use "cut".
  const isThreeSided = isDirectional(design.style, object) && object.image?.views !== undefined;

  // This return has to stay below the hooks above. A rig without parts ends here only in animate
  // mode; otherwise it goes on, so that its body plan can still be changed and parts set up.
  if (!rig || (animate && rig.parts.length === 0)) {
    return (
      <div className={styles.section}>
        {!animate && <BodyPlanRow object={object} />}
        <p>
          {animate
            ? `${object.name}'s states are poses of its rig's parts: split its concept into parts first (its Rig).`
            : `${object.name} animates as a cut-out rig: drawn once as separate parts that the game poses, so every animation is smooth and it never changes between frames. Split into parts (below) draws them on one image.`}
        </p>
        <OtherMethods object={object} />
      </div>
    );
  }

  // Asks the stored rig, not the view of it, so the answer is the same whichever side is shown.
  // One drawn part is enough.
  const isDrawn = object.rig?.parts.some(({ image }) => image);
  // The key makes React build a new preview for another side, so its inner state isn't carried
  // over to a rig seen from elsewhere.
  const preview = <Preview key={facing} object={object} rig={rig} side={side} startsWith={startsWith} />;
  return (
    <div className={styles.section}>
      {animate ? (
        <p>Its states are poses of its parts: pick one to play it, pause to pose it, or add a new one.</p>
      ) : (
        <>
          <BodyPlanRow object={object} />
          <p>{planDef(rig.plan)?.about ?? "Your own parts and poses."}</p>
        </>
      )}
      {facings.length > 1 ? (
        <Segmented
          size="sm"
          name="Side shown"
          value={facing}
          options={facings.map((value) => ({ value, label: FACING_LABEL[value] }))}
          onChange={(next) => {
            setChosen(next);
            // The setup canvas starts afresh through its key, but the picked part lives in this
            // component and has to be cleared by hand.
            setPicked(undefined);
          }}
        />
      ) : (
        isThreeSided &&
        isDrawn && (
          <p>It faces only one way so far: Fit to image (free) gives it a front and a back from its own views.</p>
        )
      )}
      {!animate && (
        <>
          <Parts
            rig={rig}
            picked={mode === "setup" ? picked : undefined}
            onPick={(part) => {
              // A click on a part does two things at once: it opens the setup and selects the part
              // there. In animate mode no button is marked, though the picked part is remembered.
              setMode("setup");
              setPicked(part);
            }}
          />
          <FitRow object={object} rig={rig} facing={facing} />
        </>
      )}
      <RoleMoves object={object} rig={rig} side={side} />
      {!animate && (
        <Segmented
          size="sm"
          name="What is done with the rig"
          value={mode}
          options={[
            { value: "animate", label: "Animate" },
            { value: "setup", label: "Set up" },
          ]}
          onChange={setMode}
        />
      )}
      {animate || mode === "animate" ? (
        preview
      ) : (
        <RigSetup
          key={facing}
          object={object}
          rig={rig}
          side={side}
          selected={picked}
          onSelect={setPicked}
          view={isThreeSided && facing !== "down" ? facing : "cut"}
        />
      )}
      <OtherMethods object={object} />
    </div>
  );
}

/**
 * Without a rig the select shows the empty "Guess" option. That option goes away once there is a
 * plan, so the list offers no way back to guessing.
 */
function BodyPlanRow({ object }: { object: BoardNode }) {
  const switchTo = usePlanSwitch(object);
  const plan = object.rig?.plan;
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is in it
    <label className={styles.row}>
      <Bone />
      Body plan
      <NativeSelect
        value={plan ?? ""}
        title={plan ? undefined : "The body plan the concept is cut by"}
        onChange={({ target }) => {
          // Looking the value up in PLANS turns a plain string into a plan. The empty option finds
          // nothing, and the plan already in use is skipped, so neither starts a switch.
          const next = PLANS.find((one) => one === target.value);
          if (next && next !== plan) void switchTo(next);
        }}
      >
        {!plan && <option value="">Guess from the concept</option>}
        {PLANS.map((one) => (
          <option key={one} value={one}>
            {RIG_PLANS[one].label}
          </option>
        ))}
        {plan === "custom" && <option value="custom">Custom</option>}
      </NativeSelect>
    </label>
  );
}

type PartsProps = { rig: RigRecord; picked: string | undefined; onPick(part: string): void };

/**
 * Parts that have `of` set get no button here, and FitRow leaves them out of its undrawn list as
 * well. A drawn part shows its picture with the name as alternative text; another shows its name.
 */
function Parts({ rig, picked, onPick }: PartsProps) {
  const { id: gameId } = useBlueprint();
  return (
    <div className={styles.parts}>
      {rig.parts.map(
        ({ name, image, of }) =>
          of === undefined && (
            <button
              key={name}
              type="button"
              title={`${words(name)}: set it up`}
              aria-pressed={name === picked}
              onClick={() => onPick(name)}
            >
              {image ? <Picture src={gameFile(gameId, `images/${image.id}.png`)} alt={words(name)} /> : words(name)}
            </button>
          ),
      )}
    </div>
  );
}

/** What isn't drawn yet, how well the rest is where the object's picture has it, and the way to fit it. */
function FitRow({ object, rig, facing }: { object: BoardNode; rig: RigRecord; facing: Facing }) {
  const { id: gameId } = useBlueprint();
  // True while a rig job for this object is in the project's list, whoever started it; isFitting
  // covers only the fit begun from this row. Either one disables the button.
  const isBusy = useBlueprintState(({ project }) => project.generating.includes(jobKey.rig(object.id)));
  const readOnly = useReadOnly();
  const [isFitting, setFitting] = useState(false);
  const [problem, setProblem] = useState<string>();
  // Follows the same rule as the part buttons, so each name listed here has a button above.
  const undrawn = rig.parts.filter(({ image, of }) => !image && of === undefined).map(({ name }) => words(name));
  const isDrawn = rig.parts.some(({ image }) => image);
  const match = useRigMatch(object, isDrawn, facing);

  // The old problem is cleared before the wait, so it doesn't stand beside "Fitting…". What refit
  // resolves to is the message itself, and undefined leaves no alert.
  async function fitAgain(): Promise<void> {
    setProblem(undefined);
    setFitting(true);
    setProblem(await refit(gameId, object.id));
    setFitting(false);
  }

  // Rounded for reading only; the comparisons use the raw number. A match of 0.597 reads "60%" and
  // still counts as poor, while exactly 0.6 is good.
  const percent = `${Math.round((match ?? 0) * 100)}%`;
  let text = `Rest pose matches its image ${percent}.`;
  // An undefined match was turned into 0% above, so this case has to replace the text before
  // anything is compared. A real match of 0 goes on to the poor text.
  if (match === undefined) text = "Not fitted to its image yet.";
  else if (match < GOOD_MATCH) {
    text = `Rest pose matches its image only ${percent}: Fit to image, set it up by hand, or redraw the parts.`;
  }
  // The match row needs a drawn part, a picture of the object and a plan other than "custom". `||
  // undefined` matters for data-poor: React would write false out as data-poor="false", and a
  // style that tests for the attribute would still apply.
  return (
    <>
      {undrawn.length > 0 && !isBusy && <p>Not drawn yet: {undrawn.join(", ")}. The preview shows them as boxes.</p>}
      {isDrawn && object.image && rig.plan !== "custom" && (
        <div className={styles.row}>
          <span data-poor={(match !== undefined && match < GOOD_MATCH) || undefined}>{text}</span>
          {!readOnly && (
            <Button
              size="sm"
              icon={Crosshair}
              busy={isFitting}
              disabled={isFitting || isBusy}
              onClick={() => void fitAgain()}
            >
              {isFitting ? "Fitting…" : "Fit to image · free"}
            </Button>
          )}
        </div>
      )}
      {problem && (
        <p role="alert" data-poor>
          {problem}
        </p>
      )}
    </>
  );
}

/** The moves that a rig of the user's own parts can get from what these are. */
function RoleMoves({ object, rig, side }: { object: BoardNode; rig: RigRecord; side: RigSide }) {
  // Needed for a fallback only: a rig that has no height of its own gets its moves sized by the
  // object's display height in this design.
  const design = useBlueprintState(({ project }) => project.design);
  const readOnly = useReadOnly();
  // Stays below the hooks, whose number must not change when the plan does.
  if (rig.plan !== "custom" || rig.parts.length === 0) return null;
  const hasWings = rig.parts.some((part) => roleOf(part) === "wing");
  // Compared by name alone, so a move of the user's own called like one of the role clips counts
  // as present. "fly" is asked for only if some part has the wing role.
  const lacking = ROLE_CLIPS.filter(
    (name) => (name !== "fly" || hasWings) && !rig.anims.some((anim) => anim.name === name),
  );
  if (lacking.length === 0) return null;
  return (
    <div className={styles.row}>
      <span>No {lacking.join(", ")} yet.</span>
      {!readOnly && (
        <Button
          size="sm"
          title="Moves made from the parts' roles: legs step in turns, arms swing, wings beat, a weapon swings"
          onClick={() =>
            void side.changeRig((live) => withRoleClips(live, live.height ?? displayHeight(design.style, object)))
          }
        >
          Add them · free
        </Button>
      )}
    </div>
  );
}

/**
 * Offers the other ways to animate, as far as animationMethods lists them. With neither on offer
 * the row is empty, and read-only users get no row.
 */
function OtherMethods({ object }: { object: BoardNode }) {
  const { apply } = useBlueprint();
  const offered = animationMethods();
  // Only animateBy is in the patch; the rig isn't mentioned in it.
  const use = (animateBy: "frames" | "video") =>
    void apply({ type: "node.update", id: object.id, patch: { animateBy } });
  if (useReadOnly()) return null;
  return (
    <div className={styles.row}>
      {offered.includes("frames") && (
        <Button size="sm" variant="ghost" onClick={() => use("frames")}>
          Use drawn frames instead
        </Button>
      )}
      {offered.includes("video") && (
        <Button
          size="sm"
          variant="ghost"
          title="A video clip per animation, cut into smooth frames"
          onClick={() => use("video")}
        >
          Use video instead
        </Button>
      )}
    </div>
  );
}
