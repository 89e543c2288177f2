/*
 * Lays out the page of one story element: its path, name, facts, overview, looks, concept art,
 * panels and mentions, with a map card or a list of its contents where the kind calls for it.
 * Fields save through useElementEdits with functions that take the newest element and return the
 * changed one, so two cards can save without overwriting each other's fields. Removing an element
 * or a panel goes through applyPlan instead, with a plan that holds the edits and a question to
 * the user. Lore entries and characters share the page, and isLore decides between them wherever
 * their records differ.
 */
import { AlignLeft, ChevronRight, Eye, Trash2 } from "lucide-react";
import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import type { Design } from "../../shared/design/design.ts";
import { byKey } from "../../shared/design/lookup.ts";
import type { ElementRef, LoreEntry } from "../../shared/design/records/story.ts";
import { formOf, STORY_MODULES, type StoryForm, storyModule } from "../../shared/design/story-modules.ts";
import { elementOf } from "../../shared/design/story-refs.ts";
import { jobKey } from "../../shared/planning/generating.ts";
import { usePendingHover } from "../changes/pending-card.tsx";
import { IconButton } from "../kit/buttons.tsx";
import { Select } from "../kit/fields/choices.tsx";
import { MarkdownField } from "../kit/fields/markdown-field.tsx";
import { Field, InlineText } from "../kit/fields/text-fields.tsx";
import { Words } from "../kit/labels.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { type EditPlan, useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { draftKey } from "../window/stored.ts";
import { ConceptArtCard } from "./concept-art.tsx";
import { MentionsCard, PartOfCard, TypeField, WhenCard } from "./element-cards.tsx";
import styles from "./element-page.module.css";
import {
  childrenOf,
  isInside,
  isLore,
  kindOf,
  MODULE_ICON,
  type ModuleKind,
  overviewOf,
  pathOf,
  refOf,
  type StoryElement,
  upsertOf,
  useElementEdits,
} from "./elements.ts";
import { MapCard } from "./map-card.tsx";
import { addPanel, addUsualPanels, hasContent, missingPanels, movePanel, usualPanels } from "./panel-list.ts";
import { AddPanelMenu, PanelCard } from "./panels.tsx";
import { Card } from "./pieces.tsx";

/**
 * Being a full record over StoryForm, it makes a new form without a hint a type error.
 */
const LOOKS_HINT: Readonly<Record<StoryForm, string>> = {
  character: "Small and wiry, a patched blue coat, a brass lantern on her belt…",
  creature: "Shapes, materials, colours, light…",
  place: "Shapes, materials, colours, light…",
  thing: "Shapes, materials, colours, light…",
  idea: "Its people, colours, emblem, the moment itself…",
  map: "Inked on old parchment, sea monsters in the margins…",
};

type ElementPageProps = {
  el: StoryElement;
  /** It was made just now, and wants a name. */
  fresh: boolean;
  /**
   * Opens the page of another element; the path, the mentions and the list of contents all use it.
   */
  onOpen(ref: ElementRef): void;
  onCreate(kind: ModuleKind, parent: string): void;
  /** It has been removed. */
  onGone(): void;
};

/** Everything about one person, place or thing of the world. */
export function ElementPage({ el, fresh, onOpen, onCreate, onGone }: ElementPageProps) {
  const { id } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const ref = refOf(el);
  const { save } = useElementEdits(ref);
  const kind = kindOf(el);
  const { looks } = storyModule(kind);
  const form = formOf(kind);
  // False for a character in any case; the isLore test also narrows the type for the map card.
  const isMap = isLore(el) && form === "map";
  const path = pathOf(design, el.parent);
  const [columns, isWide] = useIsWide();
  // Rendered in one of two places: inside the side column when the page is wide, after the panels
  // when it is narrow. React mounts these cards anew when they change place, so they shouldn't
  // hold state that must survive a resize.
  const around = (
    <>
      {isLore(el) && !isMap && (
        <PartOfCard entry={el} items={childrenOf(design, el.key)} onOpen={onOpen} onCreate={onCreate} />
      )}
      <MentionsCard self={ref} onOpen={onOpen} />
    </>
  );
  // Enter in the name clicks the first element in the columns with the aria-label "Edit". If that
  // label changes, the step silently stops working, since a miss is ignored. A date patch is
  // merged over the stored date and the defaults: label "Year 312" with order 312 and a patch of
  // order 5 gives "Year 312" with order 5.
  return (
    <article className={styles.page}>
      {path.length > 0 && (
        <nav aria-label="Where it is" className={styles.path}>
          {path.map((entry) => (
            <span key={entry.key}>
              <button type="button" onClick={() => onOpen(refOf(entry))}>
                <Words>{entry.name}</Words>
              </button>
              <ChevronRight />
            </span>
          ))}
        </nav>
      )}
      <Header
        el={el}
        fresh={fresh}
        onGone={onGone}
        onNamed={() => columns.current?.querySelector<HTMLElement>("[aria-label=Edit]")?.click()}
      />
      <Facts el={el} />
      {isMap && <MapCard entry={el} onOpen={onOpen} />}
      <div ref={columns} className={styles.columns} data-wide={isWide || undefined}>
        <Card title={isLore(el) ? "Overview" : "Who they are"} icon={AlignLeft}>
          <MarkdownField
            minRows={3}
            keepAs={draftKey(id, el.id, "overview")}
            value={overviewOf(el)}
            placeholder={isLore(el) ? "What it is, in a few lines…" : "Their past, what they want, how they talk…"}
            onSave={(_, joined) =>
              save((newest) => {
                // The text comes from joined, applied to the overview as it is at the time of
                // saving, not from the value that this render showed. It is kept in description
                // for a lore entry and in bio for a character.
                const text = joined(overviewOf(newest));
                return isLore(newest) ? { ...newest, description: text } : { ...newest, bio: text };
              })
            }
          />
        </Card>
        <div className={styles.side}>
          {isLore(el) && kind === "event" && (
            <WhenCard
              entry={el}
              onSave={(patch) =>
                save((newest) =>
                  isLore(newest) ? { ...newest, when: { label: "", order: 0, ...newest.when, ...patch } } : null,
                )
              }
            />
          )}
          <Card title={looks} icon={Eye}>
            <MarkdownField
              minRows={3}
              keepAs={draftKey(id, el.id, "looks")}
              value={el.looks}
              placeholder={LOOKS_HINT[form]}
              onSave={(_, joined) => save((newest) => ({ ...newest, looks: joined(newest.looks) }))}
            />
            <p className={styles.hint}>
              {isMap ? "How the map is drawn." : "The concept art is drawn from this, after your moodboard."}
            </p>
          </Card>
          {!isMap && <ConceptArtCard el={el} className={styles.art} />}
          {isWide && around}
        </div>
        <Panels el={el} onOpen={onOpen} />
        {!isWide && around}
      </div>
    </article>
  );
}

/** The least width for two columns. */
const WIDE_PX = 852;

/** The cards stand on the page in the order in which they are seen, which the Tab key takes: that depends on the room. */
function useIsWide(): [RefObject<HTMLDivElement | null>, boolean] {
  const columns = useRef<HTMLDivElement>(null);
  // Starts narrow, but the layout effect below measures before the browser paints, so a wide page
  // doesn't flash in one column first.
  const [isWide, setWide] = useState(false);
  useLayoutEffect(() => {
    const box = columns.current;
    if (!box) return;
    // The limit itself counts as wide: 852 gives two columns, 851 one. Setting the same value
    // again doesn't lay the page out anew, so most steps of a resize cost only the comparison.
    const look = () => setWide(box.clientWidth >= WIDE_PX);
    look();
    const sizes = new ResizeObserver(look);
    sizes.observe(box);
    // Without this the observer would go on calling setWide after the page is gone.
    return () => sizes.disconnect();
  }, []);
  return [columns, isWide];
}

type HeaderProps = Pick<ElementPageProps, "el" | "fresh" | "onGone"> & {
  /** Whoever has written the name goes on from there. */
  onNamed(): void;
};

/** Removes an element, and asks before with all that goes with it. */
export function removalPlan(design: Design, ref: ElementRef, generating: readonly string[]): ReturnType<EditPlan> {
  // Looked up in the design that the plan is given, as the element can have disappeared since the
  // page was drawn.
  const el = elementOf(design, ref);
  if (!el) return { error: "It was removed already" };
  // Only lore entries are asked for children; for a character the count is 0 and the line about it
  // is left out.
  const inside = isLore(el) ? childrenOf(design, el.key).length : 0;
  // A single edit is sent; the lines only tell the user what goes with it. With three children and
  // a drawing under way, the question has five lines: the page, the drawing, "What's part of it
  // (3) moves up a level.", the links, all in that order, with the last two sentences sharing one
  // line.
  return {
    edits: [{ type: `${ref.kind}.remove`, key: ref.key }],
    ask: {
      title: `Remove ${el.name}?`,
      lines: [
        "Its page, its panels and its concept art go.",
        ...(generating.includes(jobKey.story(ref))
          ? ["What is being drawn for it is paid, and comes back with it after an undo."]
          : []),
        ...(inside > 0 ? [`What's part of it (${inside}) moves up a level.`] : []),
        "Links and map pins to it go too. What it sent to the Library stays.",
      ],
      confirm: "Remove",
      danger: true,
    },
  };
}

function Header({ el, fresh, onGone, onNamed }: HeaderProps) {
  const { applyPlan, getState } = useBlueprint();
  const readOnly = useReadOnly();
  const ref = refOf(el);
  const { save } = useElementEdits(ref);
  // The hover key is built from the element's id, while edits name the element by ref.key; the two
  // aren't interchangeable.
  const { badge, bind, card } = usePendingHover(`${ref.kind}:${el.id}`);
  const kind = kindOf(el);
  const ModuleIcon = MODULE_ICON[kind];

  async function remove(): Promise<void> {
    // The list of running jobs is read when the plan is made, not when the header was drawn, so
    // the warning about a paid drawing fits the moment of the click.
    const result = await applyPlan((design) => removalPlan(design, ref, getState().project.generating));
    // Without a result, or with one that isn't ok, the element is still there and its page stays
    // open.
    if (result?.ok) onGone();
  }

  // Enter moves on to the text below, except while an IME is composing. A fresh element starts
  // with its name selected, so typing replaces it.
  return (
    <header className={styles.header}>
      <span className={styles.tile} title={storyModule(kind).typeName}>
        <ModuleIcon />
      </span>
      <h1 {...bind} onKeyDown={({ key, nativeEvent }) => key === "Enter" && !nativeEvent.isComposing && onNamed()}>
        <InlineText
          value={el.name}
          placeholder="Name"
          aria-label="Name"
          maxLength={60}
          startsSelected={fresh}
          onSave={(text) => save((newest) => ({ ...newest, name: text }))}
        />
        {badge}
        {card}
      </h1>
      {!readOnly && <IconButton size="md" icon={Trash2} label={`Remove ${el.name}`} onClick={remove} />}
    </header>
  );
}

/** The entries that an element can be part of, each named with what is around it. What holds it now is always among them. */
export function parentChoices(design: Design, el: StoryElement) {
  // Leaves out maps, the element itself and what lies inside it, since choosing one of those would
  // close a circle. If a city holds a district and the district holds a tavern, the city is
  // offered neither of the two, and the district is offered the city but not the tavern. The
  // current parent is tested first and so passes even if it is a map. For a character only the map
  // test applies.
  const entries = design.lore.filter(
    ({ key, kind }) =>
      key === el.parent || (kind !== "map" && !(isLore(el) && (key === el.key || isInside(design, key, el.key)))),
  );
  // Going through the modules first keeps the choices of one group together. Each label is the
  // whole path, such as "City › District", which tells apart entries of the same name.
  return STORY_MODULES.flatMap(({ kind, label }) =>
    entries
      .filter((entry) => entry.kind === kind)
      .map(({ key }) => ({
        value: key,
        group: label,
        label: pathOf(design, key)
          .map(({ name }) => name)
          .join(" › "),
      })),
  );
}

/**
 * Kinds that aren't listed here fall back to "Part of".
 */
const PARENT_LABEL: Partial<Record<ModuleKind, string>> = { character: "Lives in / belongs to", map: "A map of" };

/** What it is and where it belongs. */
function Facts({ el }: { el: StoryElement }) {
  const design = useBlueprintState(({ project }) => project.design);
  const { save, change } = useElementEdits(refOf(el));
  const kind = kindOf(el);
  const { typeName, types } = storyModule(kind);
  // A parent that an undo has taken away is none.
  const parent = byKey(design.lore).has(el.parent) ? (el.parent as string) : "";
  // Module leaves out "character", because this choice only rewrites the kind of a lore entry and
  // a character is a different sort of record. In the last field the empty value stands for no
  // parent and is stored as undefined, not as an empty string.
  return (
    <div className={styles.facts}>
      {isLore(el) && (
        <>
          <Field label="What it is">
            <TypeField
              value={el.type}
              placeholder={typeName}
              suggestions={types}
              onSave={(text) => save((newest) => (isLore(newest) ? { ...newest, type: text } : null))}
            />
          </Field>
          <Field label="Module">
            <Select
              value={kind}
              options={STORY_MODULES.filter((module) => module.kind !== "character").map((module) => ({
                value: module.kind,
                label: module.label,
              }))}
              onChange={(picked) =>
                void change((newest) => (isLore(newest) ? { ...newest, kind: picked as LoreEntry["kind"] } : null))
              }
            />
          </Field>
        </>
      )}
      <Field label={PARENT_LABEL[kind] ?? "Part of"}>
        <Select
          value={parent}
          options={[{ value: "", label: kind === "map" ? "The whole world" : "Nothing" }, ...parentChoices(design, el)]}
          onChange={(picked) => void change((newest) => ({ ...newest, parent: picked || undefined }))}
        />
      </Field>
    </div>
  );
}

function Panels({ el, onOpen }: Pick<ElementPageProps, "el" | "onOpen">) {
  const { id, applyPlan } = useBlueprint();
  const readOnly = useReadOnly();
  const ref = refOf(el);
  const { change, save } = useElementEdits(ref);
  const kind = kindOf(el);
  const { panels } = el;
  // Takes a function from the newest list of panels to the next one, so adding or moving starts
  // from the panels as they are at that time rather than from those on screen.
  const changePanels = (next: (newest: StoryElement["panels"]) => StoryElement["panels"]) =>
    change((newest) => ({ ...newest, panels: next(newest.panels) }));

  // The parameter is the panel's id and hides the game's id from the outer scope within this
  // function.
  function removePanel(id: string): void {
    void applyPlan((design) => {
      // The element and the panel are looked up afresh, and the filter below works on this newest
      // list, so changes to other panels since the last render are kept.
      const newest = elementOf(design, ref);
      const panel = newest?.panels.find((each) => each.id === id);
      // If either is gone already there is nothing left to do: the plan has no edits and asks
      // nothing.
      if (!newest || !panel) return { edits: [] };
      // An empty panel goes without a question; only one with content asks first.
      return {
        edits: [upsertOf({ ...newest, panels: newest.panels.filter((each) => each.id !== id) })],
        ask: hasContent(panel)
          ? {
              title: `Remove the ${panel.title || "untitled"} panel?`,
              lines: ["What's in it goes with it."],
              confirm: "Remove",
              danger: true,
            }
          : undefined,
      };
    });
  }

  // The first and last flags come from the position on screen, while moves, removals and changes
  // find the panel by its id. The template is offered only as long as one of the usual panels for
  // this kind is missing.
  return (
    <div className={styles.panels}>
      {panels.map((panel, index) => (
        <div key={panel.id} data-item>
          <PanelCard
            panel={panel}
            keepAs={draftKey(id, el.id, panel.id)}
            self={ref}
            first={index === 0}
            last={index === panels.length - 1}
            onOpen={onOpen}
            onMove={(step) => void changePanels((newest) => movePanel(newest, panel.id, step))}
            onRemove={() => removePanel(panel.id)}
            onChange={async (next) => {
              // Set inside the function given to save, which sees the newest panels. Without it a
              // save to a removed panel would look successful, because the map over the panels
              // would simply match none of them.
              let isThere = false;
              const problem = await save((newest) => {
                isThere = newest.panels.some(({ id }) => id === panel.id);
                return { ...newest, panels: newest.panels.map((each) => (each.id === panel.id ? next(each) : each)) };
              });
              // A problem reported by save comes first. Otherwise undefined means that the text
              // was kept, and a missing panel gives a message of its own, so the field doesn't
              // take the change as saved.
              return problem ?? (isThere ? undefined : "its panel was removed meanwhile");
            }}
          />
        </div>
      ))}
      {!readOnly && (
        <div className={styles.add}>
          <AddPanelMenu
            onAdd={(panelKind) => void changePanels((newest) => addPanel(newest, panelKind))}
            template={
              missingPanels(panels, kind).length > 0
                ? { label: usualPanels(kind), onAdd: () => void changePanels((newest) => addUsualPanels(newest, kind)) }
                : undefined
            }
          />
        </div>
      )}
    </div>
  );
}
