/*
 * Shows a game's objects as cards or, under the attention filter, as a list of things to do, and
 * offers actions on several selected cards. useShownQuery turns preferences, design and job state
 * into the view, the to-do rows and one flat order of ids; that order is handed on through list,
 * limits the selection and gives ranges their sequence. Clicks on cards come back through handlers
 * that either change the selection or open an object. While something is selected, BulkBar takes
 * the place of FilterBar. Scroll position, last opened object and asked need are kept by game id
 * outside the component, so they outlast a visit.
 */
import { Brush, Check, Shapes, Trash2, X } from "lucide-react";
import { type MouseEvent, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from "react";
import { byId } from "../../shared/design/lookup.ts";
import { ATTENTION_GROUPS } from "../../shared/planning/attention.ts";
import { type LibraryFilter, type LibraryGroup, libraryView, toDoRows } from "../../shared/planning/library.ts";
import { newEntryForGroup } from "../../shared/planning/pages.ts";
import { formatCents } from "../../shared/planning/prices.ts";
import { Button, PaidButton } from "../kit/buttons.tsx";
import { takeOver } from "../kit/items.ts";
import { Empty, SectionLabel } from "../kit/labels.tsx";
import { useKeys } from "../kit/layers.tsx";
import { Page, PageActions } from "../kit/page.tsx";
import { cameByKey } from "../kit/presses.ts";
import { useReadOnly } from "../kit/read-only.ts";
import { removalByAi, useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { MOST_REFS } from "../state/selection.tsx";
import { PLATFORM } from "../window/platform.ts";
import { say } from "../window/telling.ts";
import { figures } from "../window/words.ts";
import { CardGrid } from "./card-grid.tsx";
import { emptyText, FilterBar } from "./filter-bar.tsx";
import styles from "./library-page.module.css";
import { NewMenu, useCreateObject } from "./new-menu.tsx";
import { GhostCard, GROUP_ICON, ObjectCard } from "./object-card.tsx";
import { type ObjectsInput, useObjectsInput } from "./objects.ts";
import { useRunJobs } from "./paid-jobs.ts";
import { askedNeed, openedLast, type Prefs, scrolledTo, usePrefs } from "./prefs.ts";
import { RecutButton } from "./recut.tsx";
import {
  clickSelect,
  deletePlan,
  drawTargets,
  jobsCents,
  keepShown,
  NO_SELECTION,
  type Selection,
} from "./selection.ts";
import { ToDoList } from "./to-do-list.tsx";

const CTRL_CLICK = PLATFORM === "darwin" ? "⌘-click" : "Ctrl-click";

/**
 * One shared array, because a new one at each render would differ by identity from lastShown and
 * set off the selection check every time.
 */
const NO_CARDS: readonly string[] = [];

/** Every object of the game as a card: what it looks like, how far it is, and what it still needs. */
export function LibraryPage() {
  const { id: gameId, go, select, list, getState } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const visit = useBlueprintState(({ place }) => place.visit);
  const input = useObjectsInput();
  const [prefs, setPrefs] = usePrefs(gameId);
  const [selection, setSelection] = useState<Selection>(NO_SELECTION);
  const readOnly = useReadOnly();
  const create = useCreateObject();
  const content = useRef<HTMLDivElement>(null);

  const query = useShownQuery(prefs, design, input);
  const { view, rows, order } = query;
  const isToDo = query.filter === "attention";
  // The to-do list has no cards to select, so nothing counts as shown under that filter and picked
  // is empty.
  const shown = isToDo ? NO_CARDS : order;
  // Filtering the shown ids, rather than reading the set, puts the selected ones in the order of
  // the page and not in that of the clicks.
  const picked = shown.filter((id) => selection.ids.has(id));

  // Serves two ends: it notices a changed list, and it gives onMark the current order, as the
  // handlers are made once and would otherwise keep the first render's list.
  const lastShown = useRef(shown);
  if (lastShown.current !== shown) {
    lastShown.current = shown;
    // Ids that are no longer shown must not stay selected, or a bulk action could reach cards the
    // user can't see. State is set only when keepShown returns another object; React then renders
    // again before anything is painted.
    const kept = keepShown(selection, shown);
    if (kept !== selection) setSelection(kept);
  }
  useEffect(() => list(order), [list, order]);
  // Has no dependency list on purpose: it runs after each render, so the labels also follow a
  // renamed object. An id that is not on the board serves as its own label.
  useEffect(() => {
    select(picked.map((id) => ({ kind: "node", id, label: byId(design.board).get(id)?.name ?? id })));
  });
  // Escape is claimed only while something is selected; otherwise the event is left untouched for
  // others.
  useKeys((event) => {
    if (event.key !== "Escape" || selection.ids.size === 0) return;
    event.preventDefault();
    setSelection(NO_SELECTION);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each visit lands anew, also from the Library itself
  useLayoutEffect(() => {
    // The position is written by onScroll further down. A game without one starts at the top.
    content.current?.scrollTo({ top: scrolledTo.get(gameId) ?? 0 });
    const need = askedNeed.get(gameId);
    // Taken out as soon as it is read, so that the next visit doesn't jump to the same group
    // again.
    askedNeed.delete(gameId);
    const group = need && content.current?.querySelector(`[data-need="${need}"]`);
    if (!group) return;
    // Comes after the remembered position is restored, so the asked group wins. Without a match,
    // the page stays at the remembered place.
    group.scrollIntoView();
    // The focus moves to the group's first item only for someone who came by key; preventScroll
    // keeps the position that scrollIntoView has just set.
    if (cameByKey()) group.querySelector<HTMLElement>("[data-item] > button")?.focus({ preventScroll: true });
  }, [gameId, visit]);

  useLayoutEffect(() => {
    // An AI has removed the object whose page the user was on: their next key was for that, and must meet no other card.
    if (removalByAi(getState().project.review, openedLast.get(gameId) ?? "")) takeOver(content.current);
  }, [gameId, getState]);

  // The same ones for as long as the page is there: a card is drawn again only when something of its own has changed.
  const [handlers] = useState(() => ({
    // The updater form gets the newest selection and the ref the newest order, so nothing goes
    // stale although this function is made once.
    onMark: (id: string, isRange = false) => setSelection((now) => clickSelect(lastShown.current, now, id, isRange)),
    onClick(event: MouseEvent, id: string) {
      // Ctrl, Cmd or Shift marks the card instead of opening it, and Shift makes it a range.
      if (event.ctrlKey || event.metaKey || event.shiftKey) handlers.onMark(id, event.shiftKey);
      else go({ view: "object", id, part: null });
    },
  }));

  // Must stay below the hooks: React needs the same ones called at each render, also when the
  // board goes from empty to filled.
  if (design.board.length === 0) {
    return (
      <Page className={styles.page}>
        <Empty icon={Shapes} title="No objects yet.">
          <p className={styles.emptyText}>
            Objects are the pieces your game is built from: characters, creatures, items, props, tiles, backgrounds, UI
            and effects.
          </p>
          <NewMenu />
        </Empty>
      </Page>
    );
  }

  // Undefined when the search is blank, so it is both the action of the button and the test for
  // whether a search is on.
  const clear = prefs.search.trim() ? () => setPrefs({ search: "" }) : undefined;
  const isDrawing = query.filter === "notDrawn" && !clear && design.board.some(({ image }) => !image);
  const nothing = (filter: LibraryFilter, isGood: boolean) => (
    <div className={styles.nothing}>
      {isGood && !clear && !isDrawing && <Check className={styles.good} />}
      <p>{isDrawing ? "What has no concept yet is being drawn." : emptyText(filter, query.search, query.kind)}</p>
      {clear && (
        <Button size="sm" onClick={clear}>
          Clear the search
        </Button>
      )}
    </div>
  );
  // The cards for making something new appear only in the plain view: not among search results,
  // not under another filter, not when reading only. A chosen kind doesn't hide them.
  const hasGhosts = query.filter === "all" && !query.search.trim() && !readOnly;

  return (
    <Page className={styles.page}>
      <PageActions>
        <RecutButton />
        <NewMenu />
      </PageActions>
      {picked.length > 0 ? (
        <BulkBar
          ids={picked}
          input={input}
          onClear={() => setSelection(NO_SELECTION)}
          onLeave={() => content.current?.querySelector<HTMLElement>("[data-card] button[tabindex='0']")?.focus()}
        />
      ) : (
        <FilterBar
          prefs={{ ...prefs, kind: query.kind }}
          counts={view.counts}
          kinds={view.kinds}
          onChange={setPrefs}
          hint={isToDo || readOnly ? undefined : `${CTRL_CLICK} or Space to select several`}
        />
      )}
      <div
        ref={content}
        tabIndex={-1}
        className={styles.content}
        onScroll={({ currentTarget }) => scrolledTo.set(gameId, currentTarget.scrollTop)}
      >
        {rows ? (
          <ToDoList key={`${prefs.kind} ${query.search}`} rows={rows} nothing={nothing("attention", true)} />
        ) : view.groups.length === 0 ? (
          nothing(query.filter, query.filter === "notDrawn")
        ) : (
          <CardGrid
            groups={view.groups}
            before={getState().order}
            startsAt={openedLast.get(gameId)}
            head={(group) => <GroupHead group={group} count={group.cards.length} />}
            card={(card, tabIndex) => {
              // The card comes from the view and the object from the board; an id that the board
              // doesn't know draws nothing.
              const object = byId(design.board).get(card.id);
              return (
                object && (
                  <ObjectCard
                    {...{ gameId, design, object, card, tabIndex, ...handlers }}
                    selected={selection.ids.has(card.id)}
                    pending={input.pending.get(card.id)}
                  />
                )
              );
            }}
            onReach={(id) => handlers.onMark(id, true)}
            ghost={
              hasGhosts
                ? ({ id, newLabel }) => (
                    <GhostCard
                      label={newLabel}
                      onClick={() => {
                        // The ghost's label becomes the new object's name. A group for which there
                        // is no entry makes nothing.
                        const entry = newEntryForGroup(id);
                        if (entry) void create(entry, newLabel);
                      }}
                    />
                  )
                : undefined
            }
          />
        )}
      </div>
    </Page>
  );
}

/** What the preferences lead to. */
function useShownQuery(prefs: Prefs, design: Parameters<typeof libraryView>[0], input: ObjectsInput) {
  const { filter, search } = prefs;
  // A kind that has no objects any more waits until it has some again.
  const whole = useMemo(() => libraryView(design, input), [design, input]);
  // Looked up in the view without filter or search, so a filter that hides all tiles doesn't undo
  // the choice of tiles. The stored preference itself is left alone, which lets the kind come
  // back.
  const kind = whole.kinds.some(({ id }) => id === prefs.kind) ? prefs.kind : null;
  const view = useMemo(
    () => libraryView(design, input, { filter, group: kind, search }),
    [design, input, filter, kind, search],
  );
  // Undefined under any other filter, and the page goes by that when it chooses between the list
  // and the cards.
  const rows = useMemo(
    () => (filter === "attention" ? toDoRows(design, input, { group: kind, search }) : undefined),
    [design, input, filter, kind, search],
  );
  // An object may stand in several to-do groups and keeps only its first place: groups with a, b
  // and then b, c give a, b, c.
  const ids = rows
    ? [...new Set(ATTENTION_GROUPS.flatMap(({ id }) => rows[id].map(({ object }) => object.id)))]
    : view.groups.flatMap(({ cards }) => cards.map(({ id }) => id));
  // The ids are a new array at each render. Joined to a text they compare by content, so order
  // changes its identity only when an id or the sequence changes; the check against lastShown and
  // the effect that calls list rely on this.
  const text = ids.join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text stands for the list
  const order = useMemo(() => ids, [text]);
  return { view, rows, order, filter, kind, search };
}

function GroupHead({ group, count }: { group: LibraryGroup; count: number }) {
  const GroupIcon = GROUP_ICON[group.id];
  return (
    <h2 className={styles.head}>
      <GroupIcon />
      <SectionLabel>
        {group.label} · {figures(count)}
      </SectionLabel>
    </h2>
  );
}

type BulkBarProps = {
  ids: readonly string[];
  input: ObjectsInput;
  onClear(): void;
  /** It has gone with the focus in it. */
  onLeave(): void;
};

/** Stands in the filter bar's place, at its height, while cards are selected. */
function BulkBar({ ids, input, onClear, onLeave }: BulkBarProps) {
  const bar = useRef<HTMLDivElement>(null);
  // Lets the cleanup below call the newest onLeave, although its effect runs only once.
  const leave = useEffectEvent(onLeave);
  useLayoutEffect(() => {
    // Kept from the mount, so the cleanup needn't rely on the ref still being filled.
    const element = bar.current;
    return () => {
      // A layout cleanup runs while the bar is still in the document, so the focus can still be
      // found in it. The microtask waits until the bar has been replaced, and only then can the
      // focus go to a card. Focus that the browser doesn't mark as visible, as after a mouse
      // click, is left alone.
      if (element?.querySelector(":focus-visible")) queueMicrotask(() => leave());
    };
  }, []);
  const { applyPlan, latest } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const run = useRunJobs();
  const readOnly = useReadOnly();
  // May be fewer than the selected ids; with none left, the draw button is not shown.
  const targets = drawTargets(design, ids, input.busy);
  // One job for each object instead of one with all ids, so that each can be taken or left
  // separately.
  const jobs = targets.map((id) => ({ kind: "concepts", ids: [id] }) as const);

  async function remove(): Promise<void> {
    // Read before the plan is applied, because afterwards the board no longer has the objects to
    // take the names from.
    const names = ids.map((id) => byId(latest().board).get(id)?.name);
    // The plan is made from the design handed in at that moment, not from the one this render saw,
    // which may be older by then.
    const result = await applyPlan((newest) => deletePlan(newest, ids, input.busy));
    // Without success the selection stays, so the same objects can be tried again, and nothing is
    // announced as deleted.
    if (!result?.ok) return;
    onClear();
    say(names.length === 1 ? `Deleted ${names[0]}.` : `Deleted ${figures(names.length)} objects.`);
  }

  return (
    <div ref={bar} className={styles.bar} role="toolbar" aria-label="What is done to the selected objects">
      <span className={styles.count}>
        <Check /> {figures(ids.length)} selected
      </span>
      <span className={styles.divider} />
      {targets.length > 0 && (
        <PaidButton
          icon={Brush}
          label={`Draw ${figures(targets.length)}`}
          price={formatCents(jobsCents(design, jobs, input.model))}
          title={`Draws the concept of the ${
            targets.length === 1
              ? "selected object that has none"
              : `${figures(targets.length)} selected objects that have none`
          }`}
          onPay={() => run(jobs, `Draw ${figures(targets.length)} concepts?`)}
        />
      )}
      {!readOnly && (
        <Button size="sm" variant="danger" icon={Trash2} onClick={remove}>
          Delete
        </Button>
      )}
      <Button size="sm" variant="ghost" icon={X} onClick={onClear}>
        Clear
      </Button>
      <span className={styles.hint}>
        The chat sees {ids.length > MOST_REFS ? `the first ${MOST_REFS}` : "what's selected"} · Esc clears
      </span>
    </div>
  );
}
