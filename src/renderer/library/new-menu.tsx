/*
 * Offers the kinds of object that can be made in a menu of two columns and makes the chosen one.
 * The change to the design is awaited before the object's page opens, so a window listener
 * collects what is typed in the meantime. releaseKeys ends the collecting and writes the text into
 * the field that has the focus. useCreateObject calls it itself when the change fails; after a
 * success it must be called once the name field has the focus.
 */
import {
  AppWindow,
  Box,
  Car,
  ChevronDown,
  Flame,
  Gem,
  Grid3x3,
  Mountain,
  PawPrint,
  Plus,
  Shapes,
  UserRound,
} from "lucide-react";
import { Fragment } from "react";
import { playerNode } from "../../shared/design/cast.ts";
import type { Design } from "../../shared/design/design.ts";
import { NEW_MENU, type NewEntry, newObjectEdit } from "../../shared/planning/pages.ts";
import { Button, type ButtonProps } from "../kit/buttons.tsx";
import type { Icon } from "../kit/labels.tsx";
import { WRITING } from "../kit/layers.tsx";
import { MenuDivider, MenuItem, MenuLabel } from "../kit/overlays/menu.tsx";
import { Popover } from "../kit/overlays/panels.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import styles from "./new-menu.module.css";

const NEW_SECTIONS = [
  { label: "Who", ids: ["player", "character", "creature"] },
  { label: "Things", ids: ["item", "prop"] },
  { label: "World", ids: ["tile", "background"] },
  { label: "More", ids: ["ui", "effect", "vehicle", "other"] },
];

/**
 * Keyed by plain strings, so the compiler doesn't ask for missing ones; an id without an icon,
 * such as "other", gets Shapes in the menu.
 */
const NEW_ICON: Readonly<Record<string, Icon>> = {
  player: UserRound,
  character: UserRound,
  creature: PawPrint,
  item: Gem,
  prop: Box,
  tile: Grid3x3,
  background: Mountain,
  ui: AppWindow,
  effect: Flame,
  vehicle: Car,
};

type MenuSection = { label: string; entries: NewEntry[] };

/** The menu's entries by what they are. One that no section lists comes last. */
function newMenuSections(): MenuSection[] {
  const listed = new Set(NEW_SECTIONS.flatMap(({ ids }) => ids));
  return NEW_SECTIONS.map(({ label, ids }, at) => {
    const isLast = at === NEW_SECTIONS.length - 1;
    // Entries keep the order of NEW_MENU, not that of the ids in the section.
    const own = NEW_MENU.filter(({ id }) => ids.includes(id));
    return { label, entries: isLast ? [...own, ...NEW_MENU.filter(({ id }) => !listed.has(id))] : own };
  }).filter((section) => section.entries.length > 0);
}

/** "New player", "New UI element". */
function newObjectName({ id, label }: Pick<NewEntry, "id" | "label">): string {
  if (id === "other") return "New object";
  // A label that begins with a word of two or more capitals keeps its case: "UI element" stays,
  // while "Creature" becomes "creature".
  return `New ${/^[A-Z]{2,}\b/.test(label) ? label : label.charAt(0).toLowerCase() + label.slice(1)}`;
}

function newEntryHint(design: Design, { role, hint }: NewEntry): string {
  // Only the player's entry looks up the present player, to say whose part the new object takes.
  // Without one it shows its usual hint.
  const player = role === "player" ? playerNode(design) : undefined;
  return player ? `Takes over as the player from ${player.name}` : hint;
}

/** Keeps what is typed until there is a field for it. */
let typedAhead: { text: string; stop(): void } | undefined;

function catchKeys(): void {
  // A second object asked for while the first is under way drops the earlier listener and its
  // text, so there is at most one.
  typedAhead?.stop();
  const onKey = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey, target } = event;
    // Spreading counts code points: an emoji of two UTF-16 units is one character, while key names
    // such as "Shift" or "ArrowDown" are longer and fall through.
    const isText = [...key].length === 1 || key === "Enter" || key === "Backspace";
    if (!typedAhead || !isText || ctrlKey || metaKey || altKey || event.isComposing) return;
    if ((target as Element).matches(WRITING)) return; // the user has gone on somewhere else
    event.preventDefault();
    // Keeps the key from listeners further on, where a Space or Enter could press the button that
    // still has the focus.
    event.stopImmediatePropagation();
    if (event.repeat && key === "Enter") return; // the press that chose the object
    // Removes a whole code point, never half of a surrogate pair. Empty text stays empty.
    if (key === "Backspace") typedAhead.text = [...typedAhead.text].slice(0, -1).join("");
    else typedAhead.text += key === "Enter" ? "\n" : key;
  };
  // The capture phase brings the key here before the elements on the page get it. Removal needs
  // the same function and the same flag, or the listener would stay.
  window.addEventListener("keydown", onKey, true);
  typedAhead = { text: "", stop: () => window.removeEventListener("keydown", onKey, true) };
}

/** Writes what was typed since a new object was asked for into the field with the focus, that of its name. */
export function releaseKeys(): void {
  // With nothing collected the text is empty, so a further call writes nothing and leaves the
  // focus where it is.
  const { text = "", stop } = typedAhead ?? {};
  typedAhead = undefined;
  stop?.();
  // The first Enter ends the name: "Bob", Enter, "x" writes "Bob", leaves the field and drops the
  // "x".
  const [name = "", ...rest] = text.split("\n");
  if (name) document.execCommand("insertText", false, name); // as typing does: the field can undo it
  if (rest.length > 0) (document.activeElement as HTMLElement | null)?.blur();
}

/** Makes an object and opens its page, ready for its name. */
export function useCreateObject(): (entry: NewEntry, name?: string) => Promise<void> {
  const { apply, go } = useBlueprint();
  return async (entry, name = newObjectName(entry)) => {
    // Filled inside the change function, as the id is known only once the edit is made. Should
    // apply run that function again, the last id counts.
    let made = "";
    // Starts before the await, so no key is lost between the choice and the new page.
    catchKeys();
    const { ok } = await apply((design) => {
      const { edit, id } = newObjectEdit(design, entry, name);
      made = id;
      return edit;
    }).catch(() => ({ ok: false })); // the user has been told
    // On success the keys go on being collected while the page opens; on failure no name field
    // will come, so they are released here.
    if (ok) go({ view: "object", id: made, part: "brief", details: false, fresh: true });
    else releaseKeys();
  };
}

type NewMenuProps = Pick<ButtonProps, "variant"> & { open?: boolean; onOpenChange?(open: boolean): void };

/** Makes a new object of any kind. */
export function NewMenu({ variant = "primary", ...state }: NewMenuProps) {
  const design = useBlueprintState(({ project }) => project.design);
  const create = useCreateObject();
  const sections = newMenuSections();
  // Rounded up, so an odd section goes to the first column: three split into two and one.
  const half = Math.ceil(sections.length / 2);
  // A hook too, so no return may come before it.
  if (useReadOnly()) return null;
  return (
    <Popover
      {...state}
      align="end"
      width={540}
      trigger={(props) => (
        <Button size="sm" variant={variant} icon={Plus} title="Make a new object" {...props}>
          New
          <ChevronDown className={styles.chevron} />
        </Button>
      )}
    >
      {(close) => (
        <div className={styles.columns}>
          {[sections.slice(0, half), sections.slice(half)].map((column) => (
            <div key={column[0]?.label}>
              {column.map(({ label, entries }, at) => (
                <Fragment key={label}>
                  {at > 0 && <MenuDivider />}
                  <MenuLabel>{label}</MenuLabel>
                  {entries.map((entry) => (
                    <MenuItem
                      key={entry.id}
                      icon={NEW_ICON[entry.id] ?? Shapes}
                      label={entry.label}
                      hint={newEntryHint(design, entry)}
                      onClick={() => {
                        close();
                        void create(entry);
                      }}
                    />
                  ))}
                </Fragment>
              ))}
            </div>
          ))}
        </div>
      )}
    </Popover>
  );
}
