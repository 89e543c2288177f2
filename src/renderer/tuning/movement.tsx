/** How the player moves: the numbers and abilities that the game's code goes by. */
import { Footprints } from "lucide-react";
import { useRef } from "react";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { MoveMode } from "../../shared/design/records/scale-contract.ts";
import { isDefaultPlayer } from "../../shared/planning/roles.ts";
import { resolveScale } from "../../shared/scale/resolve.ts";
import { PaidButton } from "../kit/buttons.tsx";
import { Select } from "../kit/fields/choices.tsx";
import { NumberField } from "../kit/fields/number-field.tsx";
import { Field } from "../kit/fields/text-fields.tsx";
import { useGoOnFrom } from "../kit/items.ts";
import { useBlueprintState } from "../state/blueprint.ts";
import { AbilitiesCard } from "./abilities.tsx";
import styles from "./movement.module.css";
import { useScale } from "./use-object.ts";

/**
 * Introduces the player above the cards for movement and abilities. The object may be the player
 * merely by default; the button then stores its id, so that the choice no longer rests on which
 * character comes first.
 */
export function PlayerMovement({ object }: { object: BoardNode }) {
  const design = useBlueprintState(({ project }) => project.design);
  const { update } = useScale();
  // The paragraph has a `tabIndex` of -1, so code can focus it though the Tab key skips it. It
  // stays when the button inside it goes away.
  const text = useRef<HTMLParagraphElement>(null);
  // Turns false once the player is stored by id, which removes the sentence and its button.
  const isDefault = isDefaultPlayer(design, object);
  useGoOnFrom(text, isDefault);
  return (
    <>
      <p ref={text} tabIndex={-1} className={styles.text}>
        <strong>The player.</strong> It moves with the game's movement (its jumps, speed and abilities) and has numbers
        of its own.
        {isDefault && (
          <>
            {" It's the player because it's the game's first character. "}
            <PaidButton
              size="xs"
              label="Keep it the player"
              price="free"
              onPay={() => update({ player: { object: object.id } })}
            />
          </>
        )}
      </p>
      <MovementCard />
      <AbilitiesCard />
    </>
  );
}

/**
 * A picked value passes through `MoveMode.parse` before it is saved, so a mode added here has to
 * be one that `MoveMode` accepts.
 */
const MODES = [
  { value: "platformer", label: "Platformer" },
  { value: "topdown", label: "Top-down" },
  { value: "free", label: "Free" },
];

/**
 * `field` names the entry in both the stored and the resolved movement, and `as const` keeps it a
 * literal type so that it can index them. `jumps` marks numbers that mean something for a
 * platformer alone; the rest of each row goes to `NumberField` as it stands.
 */
const NUMBERS = [
  { field: "jumpHeight", label: "Jump height", unit: "cells", step: 0.25, min: 0.5, max: 40, jumps: true },
  { field: "jumpDistance", label: "Jump distance", unit: "cells", step: 0.25, min: 0.5, max: 60, jumps: true },
  { field: "runSpeed", label: "Run speed", unit: "cells/s", step: 0.25, min: 0.5, max: 60, jumps: false },
  { field: "timeToApex", label: "Time to the top", unit: "s", step: 0.01, min: 0.1, max: 2, jumps: true },
  { field: "maxDrop", label: "Safe fall", unit: "cells", step: 0.5, min: 1, max: 200, jumps: true },
] as const;

/**
 * Edits the movement that the whole game shares, which is why it takes no object.
 */
function MovementCard() {
  const style = useBlueprintState(({ project }) => project.design.style);
  const { update, save } = useScale();
  // Resolving gives the numbers in effect, including those that nobody has set. A field's value
  // comes from the stored scale and its placeholder from here, so an empty field still tells what
  // applies.
  const { movement, tile } = resolveScale(style);
  // In the other two modes the run speed alone can be edited. The jump fields are disabled but
  // keep their stored values, and the line about gravity is left out.
  const jumps = movement.mode === "platformer";
  // Emptying a number saves null for that one field, as undefined would not say that it is to be
  // cleared. The jump speed is shown with its sign turned: a velocity of -600 reads as 600 px/s.
  return (
    <div className={styles.card}>
      <header>
        <Footprints />
        Movement
        <span>in grid cells · the game's code uses these</span>
      </header>
      <div className={styles.fields}>
        <Field label="Moves">
          <Select
            title="Platformer: jumps and gravity. Top-down: moves in 8 directions. Free: the game decides."
            value={movement.mode}
            options={MODES}
            onChange={(mode) => void update({ movement: { mode: MoveMode.parse(mode) } })}
          />
        </Field>
        {NUMBERS.map(({ field, label, jumps: forJumps, ...rules }) => (
          <Field key={field} label={label}>
            <NumberField
              {...rules}
              disabled={forJumps && !jumps}
              value={style.scale.movement[field]}
              placeholder={`${movement[field]}`}
              onSave={(value) => save({ movement: { [field]: value ?? null } })}
            />
          </Field>
        ))}
      </div>
      {jumps && (
        <p className={styles.text}>
          Gravity {Math.round(movement.gravity)} px/s² · jump speed {Math.round(-movement.jumpVelocity)} px/s at {tile}{" "}
          px a cell.
        </p>
      )}
    </div>
  );
}

/** How much room the player takes in the world. */
export function PlayerExtras() {
  // Stored sizes and resolved ones are both needed below: the first fill the fields, the second
  // are the placeholders of fields left empty.
  const style = useBlueprintState(({ project }) => project.design.style);
  const { save } = useScale();
  const { player } = resolveScale(style);
  // Builds the field for one side. The patch names that side alone, and an emptied field sends
  // null for it.
  const side = (name: "w" | "h", label: string, max: number) => (
    <Field label={label}>
      <NumberField
        unit="cells"
        step={0.25}
        min={0.25}
        max={max}
        value={style.scale.player[name]}
        placeholder={`${player[name]}`}
        onSave={(cells) => save({ player: { [name]: cells ?? null } })}
      />
    </Field>
  );
  // The height's limit of 12 is also the one that `Height` in size.tsx uses for the player. Both
  // show the same stored `player.h`, so a change to one limit belongs in the other too.
  return (
    <div className={styles.card}>
      <header>
        Body size
        <span>How big the player is in the world, in cells: levels, jumps and the camera are sized from it.</span>
      </header>
      <div className={styles.fields}>
        {side("w", "Body width", 8)}
        {side("h", "Body height", 12)}
      </div>
    </div>
  );
}
