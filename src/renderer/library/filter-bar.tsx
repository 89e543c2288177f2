/*
 * Draws the row above the library's content, with filter tabs, a menu of kinds and a search box,
 * and words the sentence shown when nothing is left to show. The bar keeps no preferences itself:
 * they come in as props, and a click or a search hands up only the one that changes. The search
 * box alone holds state, the text being typed, which it passes on after a short rest and replaces
 * when another value arrives from outside.
 */
import { ChevronDown, Search, Sparkles, TriangleAlert, X } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import type { LibraryFilter, LibraryGroupId, LibraryView } from "../../shared/planning/library.ts";
import { Button, IconButton } from "../kit/buttons.tsx";
import { fieldCls } from "../kit/fields/text-fields.tsx";
import type { Icon } from "../kit/labels.tsx";
import { MenuDivider, MenuItem } from "../kit/overlays/menu.tsx";
import { Popover } from "../kit/overlays/panels.tsx";
import { useBlueprint } from "../state/blueprint.ts";
import { mod } from "../window/platform.ts";
import { figures } from "../window/words.ts";
import styles from "./filter-bar.module.css";
import { GROUP_ICON } from "./object-card.tsx";
import type { Prefs } from "./prefs.ts";

/**
 * The tabs stand in this order, and each id also picks the tab's number out of counts.
 */
const FILTERS: readonly { id: LibraryFilter; label: string; icon?: Icon }[] = [
  { id: "all", label: "All" },
  { id: "attention", label: "To do", icon: TriangleAlert },
  { id: "notDrawn", label: "Not drawn" },
  { id: "aiChanged", label: "AI changed", icon: Sparkles },
];

/**
 * Milliseconds the text must stay unchanged before it is passed on. Keys at 0, 30 and 60 each
 * restart the wait, so onChange runs once, at about 100.
 */
const REST_MS = 40;

/**
 * Worded for the middle of a sentence. The Record type makes a new group id a compile error until
 * it has its word here.
 */
const KIND_WORDS: Readonly<Record<LibraryGroupId, string>> = {
  characters: "characters",
  creatures: "creatures",
  items: "items",
  props: "props",
  tiles: "tiles",
  backgrounds: "backgrounds",
  ui: "UI elements",
  effects: "effects",
  vehicles: "vehicles",
  other: "other objects",
};

/** Why nothing is shown. */
export function emptyText(filter: LibraryFilter, search: string, kind: LibraryGroupId | null): string {
  const things = kind ? KIND_WORDS[kind] : "objects";
  // Blanks alone count as no search: notDrawn with tiles and a search of two spaces gives "Every
  // one of the tiles has a concept."
  const searched = search.trim();
  switch (filter) {
    case "all":
      return searched ? `No ${things} match “${searched}”.` : `No ${things} yet.`;
    case "attention":
      return searched
        ? `Nothing that needs attention matches “${searched}”.`
        : "Nothing needs attention: every object is drawn, up to date and has what its role needs.";
    case "notDrawn":
      if (searched) return `No ${things} without a concept match “${searched}”.`;
      return kind ? `Every one of the ${things} has a concept.` : "Every object has a concept.";
    case "aiChanged":
      return searched ? `Nothing the AI changed matches “${searched}”.` : "No AI changes are waiting for review.";
  }
}

type FilterBarProps = Pick<LibraryView, "counts" | "kinds"> & {
  prefs: Prefs;
  onChange(changes: Partial<Prefs>): void;
  hint?: string;
};

export function FilterBar({ prefs, counts, kinds, onChange, hint }: FilterBarProps) {
  // One gets to the list of things to do from the title bar; its tab is only there to leave it.
  const tabs = FILTERS.filter(({ id }) => id !== "attention" || prefs.filter === id);
  return (
    <div className={styles.bar}>
      {tabs.map(({ id, label, icon: TabIcon }) => (
        <button
          key={id}
          type="button"
          aria-pressed={id === prefs.filter}
          data-filter={id}
          data-some={counts[id] > 0 || undefined}
          className={styles.tab}
          onClick={() => onChange({ filter: id })}
        >
          {TabIcon && <TabIcon />}
          {label}
          <span className={styles.count}>{figures(counts[id])}</span>
        </button>
      ))}
      <span className={styles.divider} />
      <KindMenu kind={prefs.kind} kinds={kinds} total={counts.all} onPick={(kind) => onChange({ kind })} />
      <span className={styles.end}>
        {hint && <span className={styles.hint}>{hint}</span>}
        <SearchBox value={prefs.search} onChange={(search) => onChange({ search })} />
      </span>
    </div>
  );
}

type KindMenuProps = Pick<LibraryView, "kinds"> & {
  kind: LibraryGroupId | null;
  total: number;
  onPick(kind: LibraryGroupId | null): void;
};

/**
 * The trigger shows the chosen kind's label, or "Kind" when none is chosen or the chosen one is
 * not among the kinds given.
 */
function KindMenu({ kind, kinds, total, onPick }: KindMenuProps) {
  return (
    <Popover
      width={220}
      trigger={(props) => (
        <Button {...props} size="sm" variant="ghost" data-active={kind !== null || undefined} className={styles.kind}>
          {kinds.find(({ id }) => id === kind)?.label ?? "Kind"}
          <ChevronDown className={styles.chevron} />
        </Button>
      )}
    >
      {(close) => {
        // Builds the click handler of one entry, where null stands for every kind. The menu is
        // closed before the choice is passed on.
        const pick = (picked: LibraryGroupId | null) => () => {
          close();
          onPick(picked);
        };
        return (
          <>
            <MenuItem
              label="Every kind"
              active={kind === null}
              right={<span className={styles.count}>{figures(total)}</span>}
              onClick={pick(null)}
            />
            <MenuDivider />
            {kinds.map(({ id, label, count }) => (
              <MenuItem
                key={id}
                icon={GROUP_ICON[id]}
                label={label}
                active={id === kind}
                right={<span className={styles.count}>{figures(count)}</span>}
                onClick={pick(id)}
              />
            ))}
          </>
        );
      }}
    </Popover>
  );
}

/** Shows each key at once. Whoever listens hears of the text when the keys rest for a moment: a thousand cards follow it. */
function SearchBox({ value, onChange }: { value: string; onChange(search: string): void }) {
  const { showGoTo } = useBlueprint();
  const [text, setText] = useState(value);
  // The last text known to both sides, whether received or passed on. It tells an echo from a real
  // change: after "cat" is passed on, the value returns as "cat", equals this and leaves the box
  // alone, even if it already reads "cats".
  const told = useRef(value);
  // Done while rendering, so that a value set from outside replaces the typed text before anything
  // is painted; an effect would show the old text first.
  if (value !== told.current) {
    told.current = value;
    setText(value);
  }
  // An effect event sees the latest text and onChange without being a dependency, so a new
  // onChange from the parent doesn't restart the wait. It compares once more because a value from
  // outside may have matched the typed text while the timer ran.
  const tell = useEffectEvent(() => {
    if (text === told.current) return;
    // Noted before the call, so that the value coming back is taken for an echo.
    told.current = text;
    onChange(text);
  });
  // Each change of the text clears the running timer. Typing "cat", "cats" and "cat" again within
  // the rest starts no new one if "cat" was already told, and nobody is called.
  useEffect(() => {
    if (text === told.current) return;
    const timer = setTimeout(() => tell(), REST_MS);
    return () => clearTimeout(timer);
  }, [text]);
  return (
    <span className={styles.search}>
      <Search />
      <input
        type="text"
        spellCheck={false}
        value={text}
        placeholder="Search objects…"
        aria-label="Search objects by name, brief, role or key"
        className={fieldCls}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          // Escape during a composition belongs to the input method. Otherwise the first press
          // empties the box, and one in an empty box leaves it.
          if (event.key !== "Escape" || event.nativeEvent.isComposing) return;
          event.preventDefault();
          if (text) setText("");
          else event.currentTarget.blur();
        }}
      />
      {text && <IconButton size="xs" icon={X} label="Clear the search" onClick={() => setText("")} />}
      <button type="button" title="Go to any object or page" className={styles.goTo} onClick={() => showGoTo(true)}>
        {mod("K")}
      </button>
    </span>
  );
}
