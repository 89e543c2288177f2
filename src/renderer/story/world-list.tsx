import { ListFilter, Plus, Search, X } from "lucide-react";
import { type KeyboardEvent, memo, type ReactNode, useDeferredValue, useMemo, useRef, useState } from "react";
import type { Design } from "../../shared/design/design.ts";
import { byKey, grouped } from "../../shared/design/lookup.ts";
import type { ElementRef } from "../../shared/design/records/story.ts";
import { STORY_MODULES, type StoryModule, storyModule } from "../../shared/design/story-modules.ts";
import { refKey } from "../../shared/design/story-refs.ts";
import { jobKey } from "../../shared/planning/generating.ts";
import { searcher } from "../../shared/search.ts";
import { usePending } from "../changes/pending.ts";
import { PENDING_CLASS } from "../changes/pending-card.tsx";
import { Button, IconButton } from "../kit/buttons.tsx";
import { classes } from "../kit/classes.ts";
import { fieldCls } from "../kit/fields/text-fields.tsx";
import { focusItem, itemAt } from "../kit/items.ts";
import { Spinner, Words } from "../kit/labels.tsx";
import { LongList } from "../kit/long-list.tsx";
import { MenuItem, MenuLabel } from "../kit/overlays/menu.tsx";
import { Popover } from "../kit/overlays/panels.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { readStored, writeStored } from "../window/stored.ts";
import { figures } from "../window/words.ts";
import {
  byModule,
  elementsOf,
  kindOf,
  MODULE_ICON,
  type ModuleKind,
  overviewOf,
  refOf,
  type StoryElement,
  timelineOf,
  typeLabel,
} from "./elements.ts";
import { ElementThumb } from "./pieces.tsx";
import styles from "./story-page.module.css";

const HIDDEN_KEY = (projectId: string) => `plumora.story.hidden.${projectId}`;

function readHidden(projectId: string): ReadonlySet<string> {
  try {
    const stored: unknown = JSON.parse(readStored(HIDDEN_KEY(projectId)) ?? "[]");
    return new Set(Array.isArray(stored) ? stored.filter((kind) => typeof kind === "string") : []);
  } catch {
    return new Set();
  }
}

function useHidden(projectId: string) {
  const [hidden, setHidden] = useState(() => readHidden(projectId));
  const toggle = (kind: ModuleKind) => {
    const next = new Set(hidden);
    if (!next.delete(kind) && STORY_MODULES.filter((module) => !next.has(module.kind)).length > 1) next.add(kind);
    setHidden(next);
    writeStored(HIDDEN_KEY(projectId), JSON.stringify([...next]));
  };
  return [hidden, toggle] as const;
}

const find = searcher<StoryElement>((el) => [el.name, typeLabel(el), overviewOf(el), el.looks]);

type WorldListProps = {
  active: ModuleKind;
  /** The element that is open. */
  picked: string | null;
  opened: number;
  onOpen(ref: ElementRef): void;
  onModule(kind: ModuleKind): void;
  onCreate(kind: ModuleKind): void;
};

/** Everything in the world by its module, or what a search finds of it. */
export function WorldList({ active, picked, opened, onOpen, onModule, onCreate }: WorldListProps) {
  const { id: projectId } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const [hidden, toggleHidden] = useHidden(projectId);
  const [search, setSearch] = useState({ typed: "", opened });
  const typed = search.opened === opened ? search.typed : "";
  const modules = useRef<HTMLElement>(null);
  function setTyped(text: string): void {
    setSearch({ typed: text, opened });
    modules.current?.scrollTo(0, 0); // the results begin there
  }
  const listed = STORY_MODULES.filter(({ kind }) => !hidden.has(kind) || kind === active);

  /** The list of results goes with it: who works by keyboard goes on from the same element among its like. */
  function openFound(ref: ElementRef): void {
    onOpen(ref);
    requestAnimationFrame(() => {
      if (document.activeElement !== document.body) return;
      modules.current?.querySelector<HTMLElement>("[data-item] [aria-current]")?.focus({ preventScroll: true });
    });
  }

  function onSearchKey(event: KeyboardEvent<HTMLInputElement>): void {
    const { key, currentTarget: field, nativeEvent } = event;
    if (nativeEvent.isComposing) return;
    if (key === "Escape") {
      if (typed) setTyped("");
      else field.blur();
    } else if (key === "ArrowDown") modules.current?.querySelector<HTMLElement>("[data-item] button")?.focus();
    else if (key === "Enter" && typed.trim()) {
      const [first] = find(elementsOf(design), typed);
      if (first) openFound(refOf(first));
    } else return;
    event.preventDefault();
  }

  /** From module to module and into the elements, which have a list of their own, and sideways to a module's "New". */
  function onListKey(event: KeyboardEvent<HTMLElement>): void {
    const { key, target, currentTarget: list, defaultPrevented } = event;
    if (defaultPrevented || !key.startsWith("Arrow")) return;
    const side = { ArrowLeft: 0, ArrowRight: 1 }[key];
    const item = side === undefined ? itemAt(key, list) : (target as Element).closest<HTMLElement>("[data-item]");
    if (!item) return;
    event.preventDefault();
    focusItem(item, side);
  }

  return (
    <div className={styles.list}>
      <span className={styles.search}>
        <Search />
        <input
          type="text"
          spellCheck={false}
          placeholder="Find in your world"
          aria-label="Find in your world"
          className={fieldCls}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
          onKeyDown={onSearchKey}
        />
        {typed && <IconButton size="xs" icon={X} label="Clear the search" onClick={() => setTyped("")} />}
      </span>
      <nav ref={modules} aria-label="Modules" className={styles.modules} onKeyDown={onListKey}>
        {typed.trim() ? (
          <Found query={typed} picked={picked} onOpen={openFound} />
        ) : (
          listed.map((module) => (
            <ModuleRow
              key={module.kind}
              module={module}
              count={byModule(design).get(module.kind)?.length ?? 0}
              active={module.kind === active}
              open={module.kind === active && picked === null}
              onClick={() => onModule(module.kind)}
              onNew={() => onCreate(module.kind)}
            >
              {module.kind === active && <Tree kind={module.kind} picked={picked} onOpen={onOpen} />}
            </ModuleRow>
          ))
        )}
      </nav>
      <ModulesMenu hidden={hidden} onToggle={toggleHidden} />
    </div>
  );
}

function ModulesMenu({ hidden, onToggle }: { hidden: ReadonlySet<string>; onToggle(kind: ModuleKind): void }) {
  const design = useBlueprintState(({ project }) => project.design);
  const count = STORY_MODULES.filter(({ kind }) => hidden.has(kind)).length;
  return (
    <footer>
      <Popover
        width={250}
        trigger={(props) => (
          <Button size="sm" variant="ghost" icon={ListFilter} {...props}>
            Modules {count > 0 && <span className={styles.count}>· {count} hidden</span>}
          </Button>
        )}
      >
        <MenuLabel>Show in the list</MenuLabel>
        {STORY_MODULES.map(({ kind, label }) => {
          const inWorld = byModule(design).get(kind)?.length;
          return (
            <MenuItem
              key={kind}
              icon={MODULE_ICON[kind]}
              label={label}
              hint={inWorld ? `${figures(inWorld)} in your world` : undefined}
              active={!hidden.has(kind)}
              onClick={() => onToggle(kind)}
            />
          );
        })}
      </Popover>
    </footer>
  );
}

type ModuleRowProps = {
  module: StoryModule;
  count: number;
  active: boolean;
  /** Its own page is the one that is shown. */
  open: boolean;
  onClick(): void;
  onNew(): void;
  children: ReactNode;
};

function ModuleRow({ module: { kind, label, noun }, count, active, open, onClick, onNew, children }: ModuleRowProps) {
  const readOnly = useReadOnly();
  const ModuleIcon = MODULE_ICON[kind];
  return (
    <section aria-label={label}>
      <div data-item className={styles.module} data-active={active || undefined} data-open={open || undefined}>
        <button type="button" tabIndex={open ? 0 : -1} aria-current={open ? "page" : undefined} onClick={onClick}>
          <ModuleIcon />
          {label}
          <span className={styles.count}>{count > 0 && figures(count)}</span>
        </button>
        {!readOnly && <IconButton size="xs" icon={Plus} label={`New ${noun}`} tabIndex={-1} onClick={onNew} />}
      </div>
      {children}
    </section>
  );
}

type Line = { el: StoryElement; depth: number };

/** The elements of a module, each under the one that it lies in. People and events stand in line. */
export function treeOf(design: Design, kind: ModuleKind): Line[] {
  if (kind === "event") return timelineOf(design).map((el) => ({ el, depth: 0 }));
  const all = byModule(design).get(kind) ?? [];
  if (kind === "character") return all.map((el) => ({ el, depth: 0 }));
  const inside = grouped(
    all.map((el) => {
      const parent = byKey(design.lore).get(el.parent);
      return [parent?.kind === kind ? parent.key : "", el] as const;
    }),
  );
  const lines: Line[] = [];
  const seen = new Set<StoryElement>();
  const walk = (els: readonly StoryElement[], depth: number) => {
    for (const el of els) {
      if (seen.has(el)) continue;
      seen.add(el);
      lines.push({ el, depth });
      walk(inside.get(el.key) ?? [], depth + 1);
    }
  };
  walk(inside.get("") ?? [], 0);
  walk(all, 0); // entries that hold each other have no first one, and are there all the same
  return lines;
}

type ListProps = { picked: string | null; onOpen(ref: ElementRef): void };

const ROW = 40;

function Tree({ kind, picked, onOpen }: ListProps & { kind: ModuleKind }) {
  const design = useBlueprintState(({ project }) => project.design);
  const lines = useMemo(() => treeOf(design, kind), [design, kind]);
  if (lines.length === 0) return <p className={styles.none}>None yet</p>;
  return (
    <LongList items={lines} keyOf={({ el }) => refKey(refOf(el))} rowHeight={ROW} current={picked}>
      {({ el, depth }, tabIndex) => (
        <Row
          el={el}
          indent={26 + 12 * depth}
          around={depth === 0 ? byKey(design.lore).get(el.parent)?.name : undefined}
          on={refKey(refOf(el)) === picked}
          tabIndex={picked === null ? -1 : tabIndex}
          onOpen={onOpen}
        />
      )}
    </LongList>
  );
}

function Found({ query, picked, onOpen }: ListProps & { query: string }) {
  const design = useBlueprintState(({ project }) => project.design);
  const deferred = useDeferredValue(query); // a key is on screen before the list has followed
  const found = useMemo(() => find(elementsOf(design), deferred), [design, deferred]);
  if (found.length === 0) return <p className={styles.none}>Nothing in your world matches “{query.trim()}”.</p>;
  return (
    <LongList items={found} keyOf={(el) => refKey(refOf(el))} rowHeight={ROW}>
      {(el, tabIndex) => (
        <Row
          el={el}
          indent={8}
          module={storyModule(kindOf(el)).typeName}
          around={byKey(design.lore).get(el.parent)?.name}
          on={refKey(refOf(el)) === picked}
          tabIndex={tabIndex}
          onOpen={onOpen}
        />
      )}
    </LongList>
  );
}

type RowProps = {
  el: StoryElement;
  indent: number;
  /** What kind of thing it is, where the list mixes them. */
  module?: string;
  /** What it lies in, where the list doesn't show that. */
  around?: string;
  on: boolean;
  tabIndex: 0 | -1;
  onOpen(ref: ElementRef): void;
};

const Row = memo(
  function Row({ el, indent, module, around, on, tabIndex, onOpen }: RowProps) {
    const ref = refOf(el);
    const busy = useBlueprintState(({ project }) => project.generating.includes(jobKey.story(ref)));
    const isChanged = usePending(`${ref.kind}:${el.id}`) !== undefined;
    const type = typeLabel(el);
    const words = [module, type === module ? undefined : type, around && `in ${around}`];
    return (
      <button
        type="button"
        tabIndex={tabIndex}
        aria-current={on || undefined}
        className={classes(styles.row, isChanged && PENDING_CLASS)}
        style={{ paddingInlineStart: indent }}
        onClick={() => onOpen(ref)}
      >
        <span className={styles.art}>
          <ElementThumb el={el} className={styles.thumb} />
          {busy && <Spinner />}
        </span>
        <span className={styles.words}>
          <Words>{el.name}</Words>
          <Words className={styles.detail}>{words.filter(Boolean).join(" · ")}</Words>
        </span>
      </button>
    );
  },
  // What opens it reads the newest state itself.
  (a, b) =>
    a.el === b.el &&
    a.indent === b.indent &&
    a.module === b.module &&
    a.around === b.around &&
    a.on === b.on &&
    a.tabIndex === b.tabIndex,
);
