/*
 * Provides the smaller parts around a story element: a searchable picker, the date card of an
 * event, the list of what lies inside an entry, the list of where an element is mentioned, and a
 * text field with suggestions. They read the design from the blueprint state where they need it,
 * but don't save by themselves: picks, dates, openings and new elements go to the caller through
 * callbacks. Elements are passed around as references, which the picker and the mentions compare
 * by key or with sameRef.
 */
import { CalendarClock, ChevronDown, FolderTree, Link, Plus } from "lucide-react";
import { type ComponentProps, type KeyboardEvent, useDeferredValue, useId, useMemo, useState } from "react";
import type { Design } from "../../shared/design/design.ts";
import { grouped } from "../../shared/design/lookup.ts";
import type { ElementRef, LoreEntry } from "../../shared/design/records/story.ts";
import { STORY_MODULES } from "../../shared/design/story-modules.ts";
import { elementOf, linksTo, refKey, sameRef } from "../../shared/design/story-refs.ts";
import { searcher } from "../../shared/search.ts";
import { Button } from "../kit/buttons.tsx";
import { NumberField } from "../kit/fields/number-field.tsx";
import { Field, fieldCls, TextInput } from "../kit/fields/text-fields.tsx";
import type { SaveAnswer } from "../kit/fields/use-draft.ts";
import { SectionLabel, Words } from "../kit/labels.tsx";
import { MenuItem } from "../kit/overlays/menu.tsx";
import { Popover, type PopoverProps } from "../kit/overlays/panels.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprintState } from "../state/blueprint.ts";
import { figures } from "../window/words.ts";
import styles from "./element-cards.module.css";
import {
  aNew,
  elementsOf,
  kindOf,
  MODULE_ICON,
  type ModuleKind,
  refOf,
  type StoryElement,
  typeLabel,
} from "./elements.ts";
import { Card, Cell, ElementRow, ElementThumb } from "./pieces.tsx";

type PickerProps = {
  /**
   * These are left out of the choices, for example what is linked already.
   */
  exclude?: readonly ElementRef[];
  onPick(ref: ElementRef): void;
  trigger: PopoverProps["trigger"];
};

/** Finds one element of the world, to link it or to pin it. */
export function ElementPicker({ trigger, ...list }: PickerProps) {
  // The list gets the popover's close function, so a pick can shut the panel from inside.
  return (
    <Popover width={280} trigger={trigger}>
      {(close) => <Choices {...list} close={close} />}
    </Popover>
  );
}

/**
 * Both the name and the type label are searched, so typing a type finds elements whose names don't
 * contain it.
 */
const findByName = searcher<StoryElement>((el) => [el.name, typeLabel(el)]);
/** Nobody reads on further: they type. */
const MOST_CHOICES = 200;

/** What a search finds stays at the button: the panel keeps the height that it opened with. */
function keepHeight(box: HTMLElement | null): void {
  // React calls a ref callback with the element on mount and with null on unmount. As a
  // module-level function it keeps its identity, so it measures once, with the unfiltered list; an
  // inline function would measure again after each render.
  if (box) box.style.minHeight = `${box.offsetHeight}px`;
}

function Choices({ exclude = [], onPick, close }: Omit<PickerProps, "trigger"> & { close(): void }) {
  const design = useBlueprintState(({ project }) => project.design);
  const [typed, setTyped] = useState("");
  // The field shows typed at once, while the list may lag behind it by a render, which keeps
  // typing quick in a large world.
  const query = useDeferredValue(typed);
  // Recomputed when the design or the exclude array changes identity, so a caller that passes the
  // same array between renders saves the work. References are compared through refKey because
  // equal ones can be different objects.
  const choices = useMemo(() => {
    const left = new Set(exclude.map(refKey));
    return elementsOf(design).filter((el) => !left.has(refKey(refOf(el))));
  }, [design, exclude]);
  // Hits are cut before they are grouped, but returned in full for the count below the list. With
  // 230 hits, 200 are grouped and the last line says 30 more.
  const search = (text: string) => {
    const hits = findByName(choices, text);
    return { hits, groups: grouped(hits.slice(0, MOST_CHOICES).map((el) => [kindOf(el), el] as const)) };
  };
  const { hits, groups } = search(query);

  const pick = (el: StoryElement) => {
    close();
    onPick(refOf(el));
  };
  function onKeyDown(event: KeyboardEvent<HTMLInputElement>): void {
    // During input with an IME, Enter confirms the composition and mustn't pick an element.
    if (event.nativeEvent.isComposing) return;
    if (event.key === "ArrowDown") {
      // Looks only within the input's parent, so the first row must stay a descendant of that
      // element and keep its data-menu-item attribute.
      event.currentTarget.parentElement?.querySelector<HTMLElement>("[data-menu-item]")?.focus();
    } else if (event.key === "Enter" && typed.trim()) {
      const found = search(typed).groups; // the rows on screen may still be those of an earlier key
      // Goes through the modules in the order in which the sections are drawn, so Enter takes the
      // top row rather than the first hit of the search. If the first hit is in the third module
      // and another hit is in the first, the latter is picked.
      const [first] = STORY_MODULES.flatMap(({ kind }) => found.get(kind) ?? []);
      if (first) pick(first);
    } else return;
    // Reached only for the arrow and for Enter with some text, even if nothing was found; other
    // keys keep their normal effect.
    event.preventDefault();
  }

  // The empty message tells two cases apart: choices exist but none matches, or nothing is left to
  // choose from after the exclusions.
  return (
    <>
      <input
        type="text"
        spellCheck={false}
        placeholder="Find an element"
        aria-label="Find an element"
        className={fieldCls}
        value={typed}
        onChange={(event) => setTyped(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <div ref={keepHeight} className={styles.choices}>
        {hits.length === 0 && (
          <p className={styles.none}>{choices.length > 0 ? "Nothing matches." : "Nothing else in the world yet."}</p>
        )}
        {STORY_MODULES.map(({ kind, label }) => {
          // A module without hits has no group, and its section isn't drawn.
          const found = groups.get(kind);
          return (
            found && (
              <section key={kind} aria-label={label}>
                <SectionLabel>{label}</SectionLabel>
                {found.map((el) => (
                  <button key={el.id} type="button" data-menu-item className={styles.choice} onClick={() => pick(el)}>
                    <ElementThumb el={el} />
                    <Words className={styles.name}>{el.name}</Words>
                    <Words className={styles.type}>{typeLabel(el)}</Words>
                  </button>
                ))}
              </section>
            )
          );
        })}
        {hits.length > MOST_CHOICES && (
          <p className={styles.none}>{figures(hits.length - MOST_CHOICES)} more: type to find them.</p>
        )}
      </div>
    </>
  );
}

type WhenCardProps = { entry: LoreEntry; onSave(patch: Partial<LoreEntry["when"]>): SaveAnswer };

/** An event's date: as the world says it, and as a number to put it in order by. */
export function WhenCard({ entry, onSave }: WhenCardProps) {
  // An entry without a date shows an empty label and order 0, and nothing is stored until one of
  // the fields is saved.
  const { label = "", order = 0 } = entry.when ?? {};
  // Each field sends only its own part, so whoever handles onSave has to merge it with the other
  // one. An emptied number field is saved as 0.
  return (
    <Card title="When" icon={CalendarClock}>
      <Cell
        value={label}
        placeholder="Year 312, the Long Night…"
        aria-label="Date"
        maxLength={60}
        onSave={(text) => onSave({ label: text })}
      />
      <div className={styles.order}>
        <Field label="Order on the timeline" hint="Earlier events have lower numbers: a year works.">
          <NumberField value={order} step={0.5} onSave={(number = 0) => onSave({ order: number })} />
        </Field>
      </div>
    </Card>
  );
}

type PartOfCardProps = {
  entry: LoreEntry;
  /** What lies inside it. */
  items: readonly StoryElement[];
  onOpen(ref: ElementRef): void;
  /**
   * The parent is the key of the entry that the card belongs to, so the new element starts inside
   * it.
   */
  onCreate(kind: ModuleKind, parent: string): void;
};

export function PartOfCard({ entry, items, onOpen, onCreate }: PartOfCardProps) {
  const readOnly = useReadOnly();
  // In read-only mode this is false and the card has no button. A map is offered only inside an
  // entry of kind "location"; the other modules are offered for each entry.
  const add = !readOnly && (
    <Popover
      align="end"
      width={200}
      trigger={(props) => (
        <Button size="xs" variant="ghost" icon={Plus} {...props}>
          Add
          <ChevronDown className={styles.chevron} />
        </Button>
      )}
    >
      {(close) =>
        STORY_MODULES.filter(({ kind }) => kind !== "map" || entry.kind === "location").map(({ kind, noun }) => (
          <MenuItem
            key={kind}
            icon={MODULE_ICON[kind]}
            label={kind === "map" ? "A map of it" : aNew(noun)}
            onClick={() => {
              // The menu is closed before the callback runs, so it is already on its way out if
              // the caller opens another page.
              close();
              onCreate(kind, entry.key);
            }}
          />
        ))
      }
    </Popover>
  );
  return (
    <Card title={`Part of ${entry.name}`} icon={FolderTree} right={add}>
      {items.length === 0 && <p className={styles.none}>Nothing yet.</p>}
      {items.map((el) => (
        <ElementRow key={el.id} el={el} detail={typeLabel(el)} onClick={() => onOpen(refOf(el))} />
      ))}
    </Card>
  );
}

/**
 * The id serves as the React key within one list, and isn't always the element's own.
 */
type Mention = { id: string; el: StoryElement; detail: string };

/** Where an element is linked from or pinned: events in their order, then other pages, then maps. */
export function mentionsOf(design: Design, self: ElementRef): Mention[] {
  // The id is the position in the list of links, because one element can link here from several
  // panels and its own id would repeat. A link whose source can't be found any more is dropped.
  const links = linksTo(design, self).flatMap(({ from, panel, label }, index) => {
    const el = elementOf(design, from);
    return el ? [{ id: `${index}`, el, words: [panel, label] }] : [];
  });
  // An event that links here several times gets one row. The set compares objects, so this relies
  // on elementOf giving the same object for the same event.
  const events = new Set(links.flatMap(({ el }) => (kindOf(el) === "event" ? [el as LoreEntry] : [])));
  // Pins are separate from panel links, so a map that does both appears twice: once with its
  // panel, once as pinned.
  const maps = design.lore.filter(({ kind, pins }) => kind === "map" && pins.some(({ to }) => sameRef(to, self)));
  // Events are sorted in a fresh array, which leaves the design untouched. One without an order
  // counts as 0: orders 312, none and -5 come out as -5, none, 312. For other links, empty words
  // are left out, so a panel "Friends" with no label gives just "Friends", without a dot.
  return [
    ...[...events]
      .sort((a, b) => (a.when?.order ?? 0) - (b.when?.order ?? 0))
      .map((el) => ({ id: el.id, el, detail: `${el.when?.label || "Undated"} · on the timeline` })),
    ...links
      .filter(({ el }) => kindOf(el) !== "event")
      .map(({ id, el, words }) => ({ id, el, detail: words.filter(Boolean).join(" · ") })),
    ...maps.map((el) => ({ id: el.id, el, detail: "Pinned on this map" })),
  ];
}

type MentionsCardProps = { self: ElementRef; onOpen(ref: ElementRef): void };

export function MentionsCard({ self, onOpen }: MentionsCardProps) {
  const design = useBlueprintState(({ project }) => project.design);
  const mentions = mentionsOf(design, self);
  return (
    <Card title="Mentioned in" icon={Link}>
      {mentions.length === 0 && (
        <p className={styles.none}>
          Nothing links here yet. Link it from another page's links panel, or pin it on a map.
        </p>
      )}
      {mentions.map(({ id, el, detail }) => (
        <ElementRow key={id} el={el} detail={detail} onClick={() => onOpen(refOf(el))} />
      ))}
    </Card>
  );
}

/** The user's own word for what an entry is, with the usual ones to choose from. */
export function TypeField({
  suggestions,
  ...field
}: Omit<ComponentProps<typeof TextInput>, "list"> & { suggestions: readonly string[] }) {
  // Several of these fields can be on one page, and a fixed id would tie them all to the first
  // datalist.
  const words = useId();
  // A caller can override the maximum length, as the spread comes after it, but not the list,
  // which comes last.
  return (
    <>
      <TextInput maxLength={40} {...field} list={words} />
      <datalist id={words}>
        {suggestions.map((word) => (
          <option key={word} value={word} />
        ))}
      </datalist>
    </>
  );
}
