/*
 * Shows one rig part as a form of numbers, flags and a choice of parent, and turns each edit into
 * a change of the rig. The component keeps no state of its own: the fields show the `part` that
 * comes in, and an edit hands `side` a function from the live rig to a new one, so that it builds
 * on the latest rig and not on the one that was rendered. Plain values go through `patch`; the
 * pivot, the sizes and the parent go through helpers that take the whole rig.
 */
import type { Rig } from "../../shared/design/records/rig.ts";
import type { RigPart } from "../../shared/design/records/rig-part.ts";
import { clamp, round2 } from "../../shared/numbers.ts";
import { partWidth } from "../../shared/rig/limbs.ts";
import { PartForm } from "../forms/rig-forms.tsx";
import { Button } from "../kit/buttons.tsx";
import { Checkbox, Select } from "../kit/fields/choices.tsx";
import { NumberField } from "../kit/fields/number-field.tsx";
import { Field } from "../kit/fields/text-fields.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import styles from "./part-fields.module.css";
import { canHangFrom, movePivot, reparent, restStates, scalePart, stretchPart, withPart } from "./rest-pose.ts";
import { jointName, words } from "./rig-changes.ts";
import type { RigSide } from "./use-rig.ts";

type PartFieldsProps = { rig: Rig; part: RigPart; side: RigSide };

/** Where a part is and how large, in numbers, and what it hangs from. */
export function PartFields({ rig, part, side }: PartFieldsProps) {
  const readOnly = useReadOnly();
  const { name, at, pivot, height, bend } = part;
  // For edits that touch this part alone. A change has to build on the `live` part that it is
  // given: the `part` of this render may be older, and spreading it would undo what was saved
  // since.
  const patch = (change: (live: RigPart) => RigPart) => side.saveRig((live) => withPart(live, name, change));
  // The step is added to the live order, so quick presses add up: from 3, two presses on Forward
  // give 5 even while the page still shows 3.
  const reorder = (by: number) =>
    void side.changeRig((live) => withPart(live, name, (one) => ({ ...one, z: one.z + by })));
  // Switching a flag off takes its key out of the part instead of storing false, and a key that is
  // absent reads as unchecked.
  const flag = (key: "hidden" | "flip" | "pin") => ({
    checked: part[key] ?? false,
    onChange: (isOn: boolean) =>
      patch(({ [key]: _, ...others }) => (isOn ? { ...others, [key]: true } : others) as RigPart),
  });
  // The value is rounded for display only; the rig keeps its finer one until the field is saved. A
  // save without a number counts as 0, which gives a part its image's own aspect in the width
  // field, and which the height field raises to 1.
  const number = (
    label: string,
    title: string,
    value: number,
    rules: { step: number; min?: number; max?: number },
    onSave: (value: number) => Promise<string | undefined>,
  ) => (
    <Field key={label} label={label}>
      <NumberField required title={title} {...rules} value={round2(value)} onSave={(next = 0) => onSave(next)} />
    </Field>
  );
  /** The part as it is once a change's turn comes: the one before may have resized it. */
  const inLive = ({ parts }: Rig) => parts.find((one) => one.name === name) ?? part;
  /** The pivot is given across the picture, which may stand turned. */
  const shiftTo = (live: Rig, place: Partial<RigPart["pivot"]>) => {
    // Pivot and size are both read from the live part, or else the step would be measured on a
    // size that the part no longer has.
    const now = inLive(live);
    // The first four numbers of the part's matrix at rest hold its turn and stretch. Without a
    // state they default to no turn at all, and the step passes unchanged.
    const [a, b, c, d] = restStates(live).find((state) => state.name === name)?.m ?? [1, 0, 0, 1];
    // From shares to px: on a part 40 px wide, a pivot x that goes from 0.5 to 0.75 makes a step
    // of 10. The axis that `place` leaves out makes 0.
    const x = ((place.x ?? now.pivot.x) - now.pivot.x) * partWidth(live, now);
    const y = ((place.y ?? now.pivot.y) - now.pivot.y) * now.height;
    // On a part turned by 90 degrees the matrix starts with 0, 1, -1, 0, so a step of (10, 0)
    // across the picture becomes (0, 10).
    return movePivot(live, name, a * x + c * y, b * x + d * y);
  };
  const parents = rig.parts.filter((one) => one.name !== name && canHangFrom(rig, name, one.name));

  // A new height is passed on as a factor: from 40 to 50 it is 1.25, and the least height of 1
  // keeps it above zero. The bend's share is held within 0.1 and 0.9 so that both halves of the
  // limb keep some length.
  return (
    <>
      <header className={styles.head}>
        <h4>{words(name)}</h4>
        {!readOnly && (
          <>
            <Button size="xs" title="Draw it further back" data-repeats onClick={() => reorder(-1)}>
              Back
            </Button>
            <Button size="xs" title="Draw it further forward" data-repeats onClick={() => reorder(1)}>
              Forward
            </Button>
          </>
        )}
      </header>
      <div className={styles.numbers}>
        {number("x", "Its pivot's x, game px from its parent's pivot (or the feet)", at.x, { step: 0.5 }, (x) =>
          patch((live) => ({ ...live, at: { ...live.at, x } })),
        )}
        {number("y", "Its pivot's y (down is positive)", at.y, { step: 0.5 }, (y) =>
          patch((live) => ({ ...live, at: { ...live.at, y } })),
        )}
        {number(
          "pivot x",
          "Where it turns, across its image (0..1); the image stays put",
          pivot.x,
          { step: 0.01 },
          (x) => side.saveRig((live) => shiftTo(live, { x })),
        )}
        {number("pivot y", "Where it turns, down its image (0..1)", pivot.y, { step: 0.01 }, (y) =>
          side.saveRig((live) => shiftTo(live, { y })),
        )}
        {number("height", "Drawn height, game px", height, { step: 0.5, max: 2048 }, (next) =>
          side.saveRig((live) => scalePart(live, name, Math.max(1, next) / inLive(live).height)),
        )}
        {number(
          "width",
          "Drawn width, game px (0: its image's own aspect)",
          partWidth(rig, part),
          { step: 0.5, max: 2048 },
          (next) => side.saveRig((live) => stretchPart(live, name, next)),
        )}
        {number("order", "Draw order: higher is on top", part.z, { step: 1, min: -50, max: 50 }, (z) =>
          patch((live) => ({ ...live, z })),
        )}
        {bend &&
          number(
            jointName(part),
            `Where it bends, as a share of the way from where it turns to its tip (0.1..0.9): its ${jointName(part)}`,
            bend.at,
            { step: 0.01 },
            (share) =>
              patch((live) => ({
                ...live,
                bend: { ...(live.bend ?? bend), at: clamp(round2(share), 0.1, 0.9) },
              })),
          )}
        <Field label="on">
          <Select
            title="The part it hangs from"
            value={part.parent ?? ""}
            options={[
              { value: "", label: "the feet" },
              ...parents.map((one) => ({ value: one.name, label: words(one.name) })),
            ]}
            onChange={(to) => side.saveRig((live) => reparent(live, name, to))}
          />
        </Field>
      </div>
      {!part.image && !part.of && (
        <p className={styles.note}>
          Not drawn yet: it shows as a box. Draw parts draws the rig's missing parts (one image, about 6¢).
        </p>
      )}
      <div className={styles.flags}>
        <Checkbox label="Hidden at rest" {...flag("hidden")} />
        <Checkbox label="Mirrored" {...flag("flip")} />
        {part.parent && (
          <Checkbox
            label="Pinned"
            title="Moves with its parent's point but doesn't turn or stretch with it (legs under a cloak)"
            {...flag("pin")}
          />
        )}
      </div>
      <PartForm rig={rig} part={part} onChange={patch} />
    </>
  );
}
