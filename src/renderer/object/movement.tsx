/** How the player moves: the numbers and abilities that level checks and the game's controllers go by. */
import { Footprints, TriangleAlert, X } from "lucide-react";
import type { Design } from "../../shared/design/design.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { type Ability, AbilityKind, MoveMode, type ScaleContract } from "../../shared/design/records/scale-contract.ts";
import { type ScalePatch, scalePatch } from "../../shared/edits/scale.ts";
import { isDefaultPlayer } from "../../shared/planning/roles.ts";
import { ABILITY_DEFAULT_VALUE, resolveScale } from "../../shared/scale/resolve.ts";
import { IconButton, PaidButton } from "../kit/buttons.tsx";
import { Checkbox, Select } from "../kit/fields/choices.tsx";
import { ListField } from "../kit/fields/list-field.tsx";
import { NumberField } from "../kit/fields/number-field.tsx";
import { AddByName, Field, TextInput } from "../kit/fields/text-fields.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import styles from "./movement.module.css";

/**
 * One lowercase letter, then up to 47 letters, digits or underscores: 48 characters at most.
 * "dash_2" fits; "2dash", "Dash" and "" don't. Ability keys and the ids of ability sets both go by
 * it.
 */
export const KEY = /^[a-z][a-z0-9_]{0,47}$/;

/**
 * Gives the panels below one way to change the movement scale: a patch goes in, and a single
 * "style.scale" edit comes out. `update` and `save` build the same edit and differ in which
 * blueprint function receives it; clicks and menus use the first, fields that wait for the outcome
 * the second.
 */
function useScale() {
  const { apply, save } = useBlueprint();
  // Returns a function of the design, so a patch given as a function is worked out from the scale
  // at the time of the edit. Changes to lists need this: computed from the rendered list, they
  // could undo an edit made in between.
  const edit = (input: ScalePatch | ((scale: ScaleContract) => ScalePatch)) => (design: Design) => ({
    type: "style.scale",
    patch: scalePatch(typeof input === "function" ? input(design.style.scale) : input),
  });
  return {
    update: (input: Parameters<typeof edit>[0]) => apply(edit(input)),
    save: (input: Parameters<typeof edit>[0]) => save(edit(input)),
  };
}

/**
 * The button shows while the object is the player merely by default. Pressing it stores the
 * object's id as the player, so the role no longer hangs on which character comes first.
 */
export function PlayerMovement({ object }: { object: BoardNode }) {
  const design = useBlueprintState(({ project }) => project.design);
  const { update } = useScale();
  return (
    <>
      <p className={styles.text}>
        <strong>The player.</strong> It moves with the game's movement (its jumps, speed and abilities) and has numbers
        of its own.
        {isDefaultPlayer(design, object) && (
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
      <Movement />
      <Abilities />
    </>
  );
}

/**
 * Values must be ones that MoveMode accepts, since a pick is parsed with it before it is stored.
 */
const MODES = [
  { value: "platformer", label: "Platformer" },
  { value: "topdown", label: "Top-down" },
  { value: "free", label: "Free" },
];

/**
 * `jumps` marks the numbers that mean something only with jumping and gravity; they are disabled
 * in the other modes. `as const` keeps the field names literal, so that they can index the
 * movement record. The remaining properties go to the number field as they are.
 */
const NUMBERS = [
  { field: "jumpHeight", label: "Jump height", unit: "cells", step: 0.25, min: 0.5, max: 40, jumps: true },
  { field: "jumpDistance", label: "Jump distance", unit: "cells", step: 0.25, min: 0.5, max: 60, jumps: true },
  { field: "runSpeed", label: "Run speed", unit: "cells/s", step: 0.25, min: 0.5, max: 60, jumps: false },
  { field: "timeToApex", label: "Time to the top", unit: "s", step: 0.01, min: 0.1, max: 2, jumps: true },
  { field: "maxDrop", label: "Safe fall", unit: "cells", step: 0.5, min: 1, max: 200, jumps: true },
] as const;

function Movement() {
  const style = useBlueprintState(({ project }) => project.design.style);
  const { update, save } = useScale();
  // The resolved scale has the numbers in force, while `style.scale` has those the user set. A
  // field shows its own number as the value and the resolved one as the placeholder, so an empty
  // field still tells what applies. Emptying it sends null, not undefined.
  const { movement, tile } = resolveScale(style);
  // Taken from the resolved mode, so it also holds when the mode wasn't set by hand. It also
  // decides whether the gravity line appears, where the jump velocity's sign is turned: -420 reads
  // as 420 px/s.
  const jumps = movement.mode === "platformer";
  return (
    <div className={styles.card}>
      <header>
        <Footprints />
        Movement
        <span>in grid cells · the level checks and the game's controllers use these</span>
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

/** What the player can do beside walking, by kind: its name, and what its number means. */
const KINDS: Readonly<Record<AbilityKind, { label: string; value?: string; step?: number }>> = {
  air_jump: { label: "Air jump", value: "extra jumps", step: 1 },
  dash: { label: "Dash", value: "cells" },
  wall_jump: { label: "Wall jump", value: "widest shaft, cells" },
  wall_cling: { label: "Wall cling" },
  roll: { label: "Roll", value: "cells" },
  swim: { label: "Swim" },
  glide: { label: "Glide", value: "fall, cells/s" },
  ledge_grab: { label: "Ledge grab" },
  slam: { label: "Ground slam", value: "blast radius, cells" },
  other: { label: "Key only" },
};
/**
 * Keeps the order of the table above. The meaning and step of a kind's number are looked up later,
 * by the kind itself.
 */
const KIND_OPTIONS = Object.entries(KINDS).map(([value, { label }]) => ({ value, label }));

/** The first free key: "dash", then "dash_2". */
export function freeKey(base: string, taken: readonly string[]): string {
  if (!taken.includes(base)) return base;
  // Needs no end condition: `taken` is finite, so some number is free. With "dash" and "dash_2"
  // taken it gives "dash_3"; with "dash" and "dash_3" taken it fills the gap with "dash_2".
  for (let n = 2; ; n++) if (!taken.includes(`${base}_${n}`)) return `${base}_${n}`;
}

/** Other abilities, with the sets that list them by their keys: those follow a renamed key, and drop a removed one. */
export function withAbilities({ movement }: ScaleContract, change: (abilities: readonly Ability[]) => Ability[]) {
  // The old list is held beside the changed one, because the change itself doesn't say which key
  // was renamed or removed; that is worked out by comparing the two.
  const before = movement.abilities;
  const after = change(before);
  const now = new Set(after.map(({ key }) => key));
  // Maps each key that has vanished to its successor, or to undefined if it was removed. Keys
  // still in the list get no entry, wherever they stand now, so a reordering touches no set.
  const renamed = new Map(
    before.flatMap(({ key }, at) => {
      if (now.has(key)) return [];
      // An unchanged length means a rename, and the ability at the same position holds the new
      // key. From dash, roll to dash, spin, "roll" maps to "spin". From dash, roll to roll, the
      // lengths differ and "dash" maps to undefined. This relies on a change doing one thing at a
      // time.
      const next = after.length === before.length ? after[at]?.key : undefined;
      return [[key, next] as const];
    }),
  );
  // `has` tells a removed key, whose entry is undefined, from one that was never touched. If
  // "roll" became "spin", a set of dash, roll turns into dash, spin; if "roll" was removed, the
  // empty array makes it vanish and dash is left. Keys that no ability had before stay as they
  // are.
  const profiles = movement.profiles.map(({ id, abilities }) => ({
    id,
    abilities: abilities.flatMap((key) => (renamed.has(key) ? (renamed.get(key) ?? []) : key)),
  }));
  // Both lists go into one patch, so there is no moment at which the sets name keys the abilities
  // have already lost.
  return { abilities: after, profiles };
}

/**
 * Edits the list of abilities and, once there is at least one, the sets that pick from it. Changes
 * to the list go through `withAbilities`, so that the sets keep up. A new ability is a dash with a
 * key that is free in the newest list, not in the rendered one.
 */
function Abilities() {
  const style = useBlueprintState(({ project }) => project.design.style);
  const { save } = useScale();
  const { abilities, profiles } = style.scale.movement;
  // Serves both the check for duplicate keys and the checkboxes of the sets, so the two go by the
  // same list.
  const keys = abilities.map(({ key }) => key);
  return (
    <div className={styles.card}>
      <ListField<Ability>
        label="Abilities"
        addLabel="Add ability"
        most={16}
        items={abilities}
        nameOf={({ key }) => key}
        create={(newest) => ({
          key: freeKey(
            "dash",
            newest.map(({ key }) => key),
          ),
          kind: "dash",
          name: "",
          air: true,
          unlock: "",
        })}
        onChange={(change) => save((scale) => ({ movement: withAbilities(scale, change) }))}
        empty={`No abilities: the player only walks${style.camera === "side" ? " and jumps" : ""}. Add double jumps, dashes, wall jumps and the like, each unlocked when the game says so.`}
      >
        {(ability, set) => <AbilityFields ability={ability} taken={keys} set={set} />}
      </ListField>
      {abilities.length > 0 && (
        <>
          <p className={styles.text}>
            Every movement lock is an ability with an unlock condition, and something in the world grants it.
          </p>
          <AbilitySets keys={keys} />
        </>
      )}
      {profiles.map(({ id, abilities: listed }) => {
        // A set may name a key that no ability has. No checkbox is drawn for it, as those come
        // from the abilities, so this warning is where it shows up.
        const unknown = listed.filter((key) => !keys.includes(key));
        return (
          unknown.length > 0 && (
            <p key={id} className={styles.warning}>
              <TriangleAlert />
              Ability set "{id}" names abilities that don't exist: {unknown.join(", ")}.
            </p>
          )
        );
      })}
    </div>
  );
}

type AbilityFieldsProps = {
  ability: Ability;
  taken: readonly string[];
  /**
   * Has the return type of a text field's `onSave`, so a field can pass on the outcome of `set` or
   * return a message of its own in its place.
   */
  set(changes: Partial<Ability>): ReturnType<Parameters<typeof TextInput>[0]["onSave"]>;
};

/**
 * Edits one ability. Picking another kind clears the value, because the number changes its
 * meaning: 3 is a distance in cells for a dash but a count of extra jumps for an air jump. The
 * number field is keyed by the kind, so it is mounted afresh and keeps no half-typed number from
 * the kind before.
 */
function AbilityFields({ ability, taken, set }: AbilityFieldsProps) {
  const readOnly = useReadOnly();
  const { key, kind, name, value, air, unlock } = ability;
  // A kind without `value` here has no number: its field is disabled, shows a dash and ignores any
  // stored value. Where no step is given, 0.5 is used.
  const about = KINDS[kind];
  // For these two the user chooses whether they work in the air; for other kinds the box shows the
  // stored setting but can't be changed.
  const canBeInAir = kind === "dash" || kind === "roll";
  return (
    <div className={styles.ability}>
      <Field label="Key">
        <TextInput
          required
          spellCheck={false}
          className={styles.code}
          value={key}
          onSave={(text) => {
            // The form is checked before the duplicates, and nothing is stored in either case: the
            // returned string is the message.
            if (!KEY.test(text)) return "lowercase snake_case";
            // `taken` contains the ability's own key, so an unchanged key has to be let through
            // first, or saving it again would be reported as a duplicate.
            return text !== key && taken.includes(text) ? "already used" : set({ key: text });
          }}
        />
      </Field>
      <Field label="Kind">
        <Select
          value={kind}
          options={KIND_OPTIONS}
          onChange={(picked) => void set({ kind: AbilityKind.parse(picked), value: undefined })}
        />
      </Field>
      <Field label="Name">
        <TextInput maxLength={40} placeholder={key} value={name} onSave={(text) => set({ name: text })} />
      </Field>
      <Field label={about.value ? `Value: ${about.value}` : "Value"}>
        <NumberField
          key={kind}
          disabled={!about.value}
          min={0}
          max={40}
          step={about.step ?? 0.5}
          value={about.value ? value : undefined}
          placeholder={about.value ? `${ABILITY_DEFAULT_VALUE[kind]}` : "—"}
          onSave={(next) => set({ value: next })}
        />
      </Field>
      <Field label="Unlocked when (empty: from the start)">
        <TextInput
          spellCheck={false}
          className={styles.code}
          placeholder={'e.g. $has_claw, has("claw")'}
          value={unlock}
          onSave={(text) => set({ unlock: text })}
        />
      </Field>
      <Checkbox
        label="In air"
        checked={air}
        disabled={readOnly || !canBeInAir}
        onChange={(checked) => void set({ air: checked })}
      />
    </div>
  );
}

/**
 * Draws a row for each set, with a checkbox for each ability key. Sets can be added while there
 * are fewer than eight; a read-only page shows the ticks but offers no removal.
 */
function AbilitySets({ keys }: { keys: readonly string[] }) {
  const profiles = useBlueprintState(({ project }) => project.design.style.scale.movement.profiles);
  const { update, save } = useScale();
  const readOnly = useReadOnly();
  // Wraps a change of the list into a patch function, so it runs on the sets stored at the time of
  // the edit and quick clicks build on one another. The whole list is sent back, hence `next` must
  // return the untouched sets too.
  const change = (next: (sets: typeof profiles) => typeof profiles) => (scale: ScaleContract) => ({
    movement: { profiles: next(scale.movement.profiles) },
  });
  return (
    <div className={styles.sets}>
      <span className={styles.text}>Ability sets, for level checks</span>
      {profiles.map(({ id, abilities }) => (
        <div key={id} data-item className={styles.set}>
          <code>{id}</code>
          {keys.map((key) => (
            <Checkbox
              key={key}
              label={key}
              checked={abilities.includes(key)}
              disabled={readOnly}
              onChange={(checked) =>
                void update(
                  change((sets) =>
                    sets.map((one) => {
                      if (one.id !== id) return one;
                      // Taking the key out first keeps it from appearing twice. Ticking "dash" in
                      // a set of roll gives roll, dash; ticking it where it is already stored just
                      // moves it to the end, and unticking leaves roll.
                      const others = one.abilities.filter((each) => each !== key);
                      return { ...one, abilities: checked ? [...others, key] : others };
                    }),
                  ),
                )
              }
            />
          ))}
          {!readOnly && (
            <IconButton
              icon={X}
              label={`Remove ${id}`}
              onClick={() => void update(change((sets) => sets.filter((one) => one.id !== id)))}
            />
          )}
        </div>
      ))}
      {profiles.length < 8 && (
        <AddByName
          label="Add set"
          placeholder="new set, e.g. late_game"
          maxLength={48}
          onAdd={(id) => {
            if (!KEY.test(id)) return "lowercase snake_case";
            // Ids must be unique because rows are keyed, changed and removed by id: with two
            // alike, one click would act on both.
            if (profiles.some((one) => one.id === id)) return "already used";
            // A new set starts empty and is filled with the checkboxes. The result of `save` goes
            // back to the field, as the messages above do.
            return save(change((sets) => [...sets, { id, abilities: [] }]));
          }}
        />
      )}
    </div>
  );
}

/** How much room the player takes in the world. */
export function BodySize() {
  const style = useBlueprintState(({ project }) => project.design.style);
  const { save } = useScale();
  // The size in force, shown as the placeholder while the user has set none.
  const { player } = resolveScale(style);
  // Builds one field for width or height. Both go in steps of a quarter cell from 0.25 up; the
  // patch names one side only, so setting the width sends nothing about the height. An emptied
  // field sends null.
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
