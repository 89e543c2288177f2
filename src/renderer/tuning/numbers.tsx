/*
 * Shows and edits the tuning numbers that a mechanic holds and that the game's code reads.
 * `NumbersCard` looks for the mechanic that holds an object's own numbers: if there is one it
 * opens `NumbersEditor`, otherwise it offers a button that creates it with `newOwnNumbersEdit`. In
 * the editor a typed value is first checked by `wrongNumber`, then turned into a number, a boolean
 * or a text by `cellValue`. Edits are built from the design as it is when they are applied, not
 * from the one that was rendered.
 */
import { ChevronRight, Sigma } from "lucide-react";
import { useRef } from "react";
import type { Design, Mechanic, MechanicNumber } from "../../shared/design/design.ts";
import { tuningKeys } from "../../shared/design/keys.ts";
import { byId } from "../../shared/design/lookup.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { type Edit, fail } from "../../shared/edits/edit.ts";
import { numbersOf } from "../../shared/planning/roles.ts";
import { Button, PaidButton } from "../kit/buttons.tsx";
import { ListField } from "../kit/fields/list-field.tsx";
import { plainDigits } from "../kit/fields/number-field.tsx";
import { TextInput } from "../kit/fields/text-fields.tsx";
import { useGoOn } from "../kit/items.ts";
import { lintOf, useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { counted } from "../window/words.ts";
import { freeKey, keyProblem } from "./abilities.tsx";
import styles from "./numbers.module.css";

/** Starts an object's own numbers, in a mechanic of a name that no other has. */
export function newOwnNumbersEdit({ mechanics }: Pick<Design, "mechanics">, { id, name }: BoardNode): Edit {
  // Names are compared trimmed and in lower case, so " knight" counts as taken for an object
  // called "Knight".
  const taken = new Set(mechanics.map((mechanic) => mechanic.name.trim().toLowerCase()));
  const own = name.trim();
  // The object's own name comes first, then "Knight's numbers", then "Knight's numbers 2" and so
  // on. The loop ends because the set of taken names is finite.
  let free = taken.has(own.toLowerCase()) ? `${own}'s numbers` : own;
  for (let n = 2; taken.has(free.toLowerCase()); n++) free = `${own}'s numbers ${n}`;
  // No id is given, unlike in `NumbersEditor`, where the id makes the upsert change an existing
  // mechanic. `object` ties the new one to its node, and one starting number means that the editor
  // doesn't open empty.
  return {
    type: "mechanic.upsert",
    name: free,
    description: `${name}'s own numbers.`,
    numbers: [{ key: "max_hp", value: 5, unit: "hp", note: "Hit points" }],
    object: id,
  };
}

/** What goes with a mechanic that is deleted. */
export function deleteMechanicLines({ description, numbers }: Pick<Mechanic, "description" | "numbers">): string[] {
  const them = numbers.length === 1 ? "it" : "them";
  // A description of nothing but spaces doesn't count. With no numbers either, the list is empty
  // and there is nothing to tell the user.
  return [
    ...(description.trim() ? ["its description"] : []),
    ...(numbers.length > 0
      ? [`its ${counted(numbers.length, "tuning number")} (the game's code reads ${them} from data/tuning.json)`]
      : []),
  ];
}

/** What a typed cell stands for: a number, true or false, or a text. */
export function cellValue(typed: string): MechanicNumber["value"] {
  const text = typed.trim();
  // The match is exact: "TRUE" stays a text.
  if (text === "true" || text === "false") return text === "true";
  const number = Number(plainDigits(text));
  // `Number("")` is 0, so an empty cell has to be ruled out by itself to stay a text. "1e3"
  // becomes 1000, while "7 apples" gives NaN and "Infinity" isn't finite, so both stay as typed.
  return text !== "" && Number.isFinite(number) ? number : text;
}

/** Why a cell can't be taken where a number stood: the game's code calculates with it. */
export function wrongNumber(before: MechanicNumber["value"], typed: string): string | undefined {
  const text = plainDigits(typed);
  // Matches an optional sign followed by nothing but digits, dots, commas and spaces, and also an
  // empty cell. "1,5" looks like an attempt at a number and is refused; "fast" or "2-4" doesn't,
  // so it may replace the number as a text.
  const isMeant = /^[-+]?[\d.,\s]*$/.test(text);
  // A cell that held a text or a boolean is never refused.
  return typeof before === "number" && typeof cellValue(text) === "string" && isMeant
    ? "write it like 1.5 or 1000"
    : undefined;
}

/** The numbers of a mechanic, which the game's code reads: changing one changes the game. */
export function NumbersEditor({ mechanic }: { mechanic: Mechanic }) {
  const { save } = useBlueprint();
  const problems = useBlueprintState(({ project }) => lintOf(project.design));
  const { id, numbers } = mechanic;
  // Serves as the example in the hint below, which is left out when the list is empty.
  const [first] = numbers;
  // The key is looked up among those of all mechanics, since `tuningKeys` works on the whole list
  // and not on one mechanic.
  const tuningKey = useBlueprintState(({ project }) => tuningKeys(project.design.mechanics).get(id));
  // Finds the first problem reported for this key of this mechanic. Rows are matched by key, so
  // two rows with the same key would show the same message.
  const problemOf = (key: string) =>
    problems.find(({ where }) => where.kind === "mechanic" && where.id === id && where.field === `numbers.${key}`);
  // In the key and value cells a check comes before `??`: if it returns a text, that becomes the
  // result of `onSave` and `set` isn't called. Undefined means no objection, and the change goes
  // through. The list passes `onChange` a function and not a finished list, so it can be applied
  // to other numbers than those on screen.
  return (
    <div className={styles.numbers}>
      <ListField<MechanicNumber>
        label="Numbers"
        addLabel="Number"
        most={64}
        items={numbers}
        nameOf={({ key }) => key}
        create={(newest) => ({
          key: freeKey("value", newest),
          value: 0,
          unit: "",
          note: "",
        })}
        onChange={(change) =>
          save(({ mechanics }) => {
            // Looked up again when the edit is built, since the mechanic may have been deleted or
            // changed after this was rendered.
            const live = byId(mechanics).get(id);
            if (!live) return fail("they were removed meanwhile");
            // The upsert carries the name and description as well. Taking them from the live
            // record keeps a rename made meanwhile from being undone.
            const { name: newest, description } = live;
            return { type: "mechanic.upsert", id, name: newest, description, numbers: change(live.numbers) };
          })
        }
      >
        {({ key, value, unit, note }, set) => (
          <div className={styles.row}>
            <span>
              <TextInput
                required
                savesWhole
                spellCheck={false}
                aria-label="Key"
                className={styles.code}
                value={key}
                onSave={(text) => keyProblem(text) ?? set({ key: text })}
              />
            </span>
            <span>
              <TextInput
                spellCheck={false}
                aria-label="Value"
                className={styles.code}
                value={`${value}`}
                onSave={(text) => wrongNumber(value, text) ?? set({ value: cellValue(text) })}
              />
            </span>
            <span>
              <TextInput
                aria-label="Unit"
                placeholder="Unit"
                maxLength={20}
                value={unit}
                onSave={(text) => set({ unit: text })}
              />
            </span>
            <span>
              <TextInput
                aria-label="Note"
                placeholder="Note"
                maxLength={200}
                value={note}
                onSave={(text) => set({ note: text })}
              />
            </span>
            {problemOf(key) && <p className={styles.problem}>{problemOf(key)?.message}</p>}
          </div>
        )}
      </ListField>
      {first && (
        <p className={styles.hint}>
          The game's code reads them from data/tuning.json as {tuningKey}.{first.key}, so tuning needs no new code.
        </p>
      )}
    </div>
  );
}

/** The object's own numbers, or the way to start them. */
export function NumbersCard({ object }: { object: BoardNode }) {
  const { apply, go } = useBlueprint();
  const own = useBlueprintState(({ project }) => numbersOf(project.design, object.id));
  const card = useRef<HTMLDivElement>(null);
  // Called in the button's handler before the edit is applied, as the button disappears once the
  // numbers exist.
  const goOn = useGoOn(card);
  return (
    <div ref={card} className={styles.card}>
      <header>
        <Sigma />
        {object.name}'s numbers
        {own && (
          <Button
            size="sm"
            variant="ghost"
            title="Where the game's rules are told"
            onClick={() => go({ view: "page", page: "concept" })}
          >
            Game document
            <ChevronRight className={styles.chevron} />
          </Button>
        )}
      </header>
      {own ? (
        <NumbersEditor key={own.id} mechanic={own} />
      ) : (
        <div className={styles.none}>
          <p>
            None yet: its health, attack damage and the like. The AI writes them from How it plays, or start them here.
          </p>
          <PaidButton
            label="Add numbers"
            price="free"
            onPay={() => {
              goOn();
              return apply((design) => {
                // The object may be gone, or may have got its numbers since the click. Null then
                // makes no edit, so a second click doesn't add a second mechanic.
                const live = byId(design.board).get(object.id);
                return live && !numbersOf(design, live.id) ? newOwnNumbersEdit(design, live) : null;
              });
            }}
          />
        </div>
      )}
    </div>
  );
}
