import { Plus, X } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { Button, IconButton } from "../buttons.tsx";
import { useGoOnFrom } from "../items.ts";
import { SectionLabel } from "../labels.tsx";
import { useReadOnly } from "../read-only.ts";
import styles from "./list-field.module.css";
import { FieldNote } from "./text-fields.tsx";
import { answerOf, type SaveAnswer } from "./use-draft.ts";

type ListFieldProps<Item extends object> = {
  label: string;
  /** What the list is, as the tooltip of its heading. */
  help?: string | undefined;
  items: readonly Item[];
  /**
   * Saves a change of the list. It comes as a function, to be called with the newest list when its turn comes: so a
   * change never brings back what an earlier one, or somebody else, has just replaced.
   */
  onChange(change: (newest: readonly Item[]) => Item[]): SaveAnswer;
  /** What a new row begins with. */
  create?(newest: readonly Item[]): Item;
  /** What adds rows when it isn't the button in the heading: it stands under them, and there is no heading. */
  adder?(add: (item?: Item) => void): ReactNode;
  /** What the button that removes a row is called, when there is a better name than its number. */
  removeLabel?(item: Item): string;
  /** What the user has to fill in first. Until then a new row is kept here, and nowhere else. */
  isComplete?(item: Item): boolean;
  /** What tells the rows apart, when they have such a thing: a key, an id. The user may change it. */
  nameOf?(item: Item): string;
  addLabel?: string;
  most?: number;
  /** What is said while there are no rows. */
  empty?: ReactNode;
  /** Hears a key before the field that it is pressed in. */
  onKeyDownCapture?(event: KeyboardEvent<HTMLElement>): void;
  /** Draws a row. `set` saves some of its properties and leaves the others as they are by then. */
  children(item: Item, set: (changes: Changes<Item>) => SaveAnswer): ReactNode;
};

/** Some properties, or what makes the next row of the one that is there by then. */
type Changes<Item> = Partial<Item> | ((item: Item) => Item);
const changed = <Item,>(item: Item, changes: Changes<Item>): Item =>
  typeof changes === "function" ? changes(item) : { ...item, ...changes };

/** A row keeps its `id` for as long as it is on the page, whatever of it changes: its fields stay, and so does the focus. */
type Row<Item> = { id: number; item: Item };
/** One that the list doesn't have yet, with the reason if it was refused as a whole. */
type BegunRow<Item> = Row<Item> & { problem?: string | undefined };

let ids = 0;

/** Rows of records, which can be added, changed and removed. */
export function ListField<Item extends object>({
  label,
  help,
  items,
  onChange,
  create,
  adder,
  removeLabel,
  isComplete = () => true,
  nameOf = () => "",
  addLabel = "Add",
  most = Number.POSITIVE_INFINITY,
  empty,
  onKeyDownCapture,
  children,
}: ListFieldProps<Item>) {
  const readOnly = useReadOnly();
  /** The rows as of the last change that was seen or made: it can be ahead of those on screen. */
  const newest = useRef<Row<Item>[]>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another list has other rows
  const saved = useMemo(() => follow(newest.current, items, nameOf), [items]);
  const [begun, setBegun] = useState<BegunRow<Item>[]>([]);
  const [problem, setProblem] = useState<string>();
  const added = useRef<number>(undefined);
  const list = useRef<HTMLUListElement>(null);
  const frame = useRef<HTMLFieldSetElement>(null);

  useLayoutEffect(() => {
    newest.current = saved;
    setBegun((rows) => rows.filter(({ id }) => !saved.some((row) => row.id === id)));
  }, [saved]);

  const rows: BegunRow<Item>[] = [...saved, ...begun.filter(({ id }) => !saved.some((row) => row.id === id))];

  useGoOnFrom(frame, rows.length > 0);
  useEffect(() => {
    const row = rows.findIndex(({ id }) => id === added.current);
    if (row < 0) return;
    added.current = undefined;
    list.current?.children[row]?.querySelector<HTMLElement>("input, textarea, select")?.focus();
  });

  /** Changes the rows as they are when it is their turn, and keeps in mind which is which. */
  function change(next: (rows: Row<Item>[]) => Row<Item>[]): SaveAnswer {
    let known: Row<Item>[] | undefined;
    return onChange((items) => {
      known ??= newest.current; // called again, it begins anew: its first answer didn't count
      newest.current = next(follow(known, items, nameOf));
      return newest.current.map(({ item }) => item);
    });
  }

  /** For changes that no field can show the answer of. */
  async function changeRows(next: (rows: Row<Item>[]) => Row<Item>[]): Promise<void> {
    setProblem(await answerOf(label, () => change(next)));
  }

  function add(given?: Item): void {
    const item = given ?? create?.(items);
    if (!item) return;
    const id = ++ids;
    added.current = id;
    const newest = (rows: Row<Item>[]) => given ?? create?.(rows.map((row) => row.item)) ?? item;
    if (isComplete(item)) void changeRows((rows) => [...rows, { id, item: newest(rows) }]);
    else setBegun([...begun, { id, item }]);
  }

  async function set({ id }: Row<Item>, changes: Changes<Item>): Promise<string | undefined> {
    const begunRow = begun.find((row) => row.id === id);
    if (begunRow) {
      const item = changed(begunRow.item, changes);
      setBegun((rows) => rows.map((row) => (row.id === id ? { id, item } : row)));
      if (!isComplete(item)) return undefined;
      const add = (rows: Row<Item>[]) => {
        const isThere = rows.some((row) => row.id === id); // with what was filled in first, whose answer is still under way
        return isThere ? rows.map((row) => (row.id === id ? { id, item } : row)) : [...rows, { id, item }];
      };
      const problem = await answerOf(label, () => change(add));
      setBegun((rows) => rows.map((row) => (row.id === id ? { ...row, problem } : row)));
      return undefined; // the field has what it was given
    }
    let isThere = false;
    const problem = await change((rows) => {
      isThere = rows.some((row) => row.id === id);
      return rows.map((row) => (row.id === id ? { id, item: changed(row.item, changes) } : row));
    });
    return problem || (isThere ? undefined : "the row was removed meanwhile");
  }

  function remove({ id, item }: Row<Item>): void {
    const isBegun = begun.some((row) => row.id === id);
    if (isBegun) setBegun(begun.filter((row) => row.id !== id));
    if (!isBegun || isComplete(item)) void changeRows((rows) => rows.filter((row) => row.id !== id)); // it was sent
  }

  return (
    <fieldset ref={frame} className={styles.frame} aria-label={label} onKeyDownCapture={onKeyDownCapture}>
      {!adder && (
        <div className={styles.head} title={help}>
          <SectionLabel>{label}</SectionLabel>
          {rows.length > 0 && <span className={styles.count}>{rows.length}</span>}
          {!readOnly && rows.length < most && (
            <Button size="xs" variant="ghost" icon={Plus} onClick={() => add()}>
              {addLabel}
            </Button>
          )}
        </div>
      )}
      <FieldNote problem={problem} />
      {rows.length === 0 && empty && <p className={styles.empty}>{empty}</p>}
      <ul ref={list}>
        {rows.map((row, index) => (
          <li key={row.id} data-item className={styles.row}>
            <div className={styles.content}>
              {children(row.item, (changes) => set(row, changes))}
              <FieldNote problem={row.problem} />
            </div>
            {!readOnly && (
              <IconButton
                icon={X}
                label={removeLabel?.(row.item) ?? `Remove row ${index + 1}`}
                onClick={() => remove(row)}
              />
            )}
          </li>
        ))}
      </ul>
      {adder && !readOnly && rows.length < most && adder(add)}
    </fieldset>
  );
}

/** Finds the known rows in a list that may have changed: by what they hold, then by their name, then by their place. */
function follow<Item>(
  known: readonly Row<Item>[],
  items: readonly Item[],
  nameOf: (item: Item) => string,
): Row<Item>[] {
  const found = new Map<number, Row<Item>>();
  const left = new Set(known);
  const match = (signs: (item: Item, index: number) => unknown) => {
    const bySign = new Map<unknown, Row<Item>[]>();
    known.forEach((row, index) => {
      const sign = signs(row.item, index);
      if (left.has(row)) bySign.set(sign, [...(bySign.get(sign) ?? []), row]);
    });
    items.forEach((item, index) => {
      const row = found.has(index) ? undefined : bySign.get(signs(item, index))?.shift();
      if (!row) return;
      found.set(index, row);
      left.delete(row);
    });
  };
  match((item) => JSON.stringify(item));
  match((item) => nameOf(item) || Symbol("nameless"));
  match((_item, index) => index);
  return items.map((item, index) => ({ id: found.get(index)?.id ?? ++ids, item }));
}
