import { Repeat } from "lucide-react";
import { useLayoutEffect, useRef, useState } from "react";
import { MOTION_KINDS, type MotionKind } from "../../shared/moves/names.ts";
import { Words } from "../kit/labels.tsx";
import { figures } from "../window/words.ts";
import { kindRuns, type MoveEntry } from "./move-entries.ts";
import styles from "./move-list.module.css";

/** Every line is as high, a heading too: so it is known where each stands, and only those in sight are on the page. */
const LINE = 28;
const SPARE = 10 * LINE;
/** Without a heading, the first line keeps so far from the list's edge. */
const EDGE = 4;

type Group = { kind?: MotionKind; moves: readonly MoveEntry[]; top: number; first: number };

/** One list, or one for each kind, each under its heading. */
function groupsOf(moves: readonly MoveEntry[], byKind: boolean): Group[] {
  if (!byKind) return [{ moves, top: 0, first: EDGE }];
  let top = 0;
  return kindRuns(moves).map((run) => {
    const group = { ...run, top, first: top + LINE };
    top += (run.moves.length + 1) * LINE;
    return group;
  });
}

type MoveListProps = {
  id: string;
  moves: readonly MoveEntry[];
  byKind: boolean;
  /** Each says of which kind it is. */
  kindShown: boolean;
  selected: string | undefined;
  /** What the user filters by: the list goes to its top when that changes. */
  filter: string;
  blockedOf(move: MoveEntry): string | undefined;
  onSelect(id: string): void;
  onPick(move: MoveEntry): void;
  /** The pointer has moved onto this one, or has left the list. */
  onPoint(id: string | undefined): void;
};

export function optionId(list: string, move: string): string {
  return `${list}-${encodeURIComponent(move)}`;
}

/** The moves to choose from. The focus stays in the field that searches them. */
export function MoveList({
  id,
  moves,
  byKind,
  kindShown,
  selected,
  filter,
  blockedOf,
  onSelect,
  onPick,
  onPoint,
}: MoveListProps) {
  const list = useRef<HTMLDivElement>(null);
  const [seen, setSeen] = useState({ from: 0, to: 800 });
  const isOpen = useRef(false);
  const pointer = useRef("");
  const groups = groupsOf(moves, byKind);

  function look(): void {
    const { scrollTop = 0, clientHeight = 0 } = list.current ?? {};
    const from = Math.floor(scrollTop / SPARE) * SPARE - SPARE;
    const to = from + Math.ceil(clientHeight / SPARE) * SPARE + 3 * SPARE;
    setSeen((before) => (before.from === from && before.to === to ? before : { from, to }));
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever the filter changes
  useLayoutEffect(() => {
    list.current?.scrollTo({ top: 0 });
  }, [filter]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only when another one is selected, not at every scrolling
  useLayoutEffect(() => {
    const area = list.current;
    const group = groups.find((one) => one.moves.some((move) => move.id === selected));
    if (!area || !group) return;
    const top = group.first + group.moves.findIndex((move) => move.id === selected) * LINE;
    const room = area.clientHeight;
    if (!isOpen.current) area.scrollTop = top - (room - LINE) / 2;
    // The heading lies over the first line in sight.
    else if (top < area.scrollTop + LINE) area.scrollTop = top - LINE;
    else if (top + LINE > area.scrollTop + room) area.scrollTop = top + LINE - room;
    isOpen.current = true;
    look();
  }, [selected]);

  useLayoutEffect(() => {
    if (!list.current) return;
    const sizes = new ResizeObserver(look);
    sizes.observe(list.current);
    return () => sizes.disconnect();
  });

  return (
    <div
      ref={list}
      id={id}
      role="listbox"
      tabIndex={-1} // or the browser would stop here on the Tab key's way
      aria-label="Animations"
      className={styles.list}
      onScroll={look}
      onMouseDown={(event) => event.preventDefault()}
      onPointerMove={({ clientX, clientY, target }) => {
        // Only when it is the pointer that has moved, and not the list under it.
        const place = `${clientX} ${clientY}`;
        if (place === pointer.current) return;
        pointer.current = place;
        onPoint((target as Element).closest<HTMLElement>("[data-move]")?.dataset.move);
      }}
      onPointerLeave={() => onPoint(undefined)}
    >
      {moves.length === 0 && <p className={styles.none}>Nothing matches. Try other words, or another kind.</p>}
      {groups.map((group) => (
        // biome-ignore lint/a11y/useSemanticElements: a part of a list, not of a form
        <div
          key={group.kind ?? ""}
          role="group"
          aria-label={group.kind && MOTION_KINDS[group.kind]}
          className={styles.group}
          style={{ height: group.first - group.top + group.moves.length * LINE }}
        >
          {group.kind && (
            <div className={styles.heading}>
              {MOTION_KINDS[group.kind]} <span>· {figures(group.moves.length)}</span>
            </div>
          )}
          {group.moves.map((move, index) => {
            const top = group.first + index * LINE;
            const isSelected = move.id === selected;
            if ((top < seen.from || top > seen.to) && !isSelected) return null;
            return (
              <MoveRow
                key={move.id}
                id={optionId(id, move.id)}
                move={move}
                top={top - group.top}
                kindShown={kindShown}
                selected={isSelected}
                blocked={blockedOf(move)}
                onSelect={onSelect}
                onPick={onPick}
              />
            );
          })}
        </div>
      ))}
    </div>
  );
}

type MoveRowProps = Pick<MoveListProps, "id" | "kindShown" | "onSelect" | "onPick"> & {
  move: MoveEntry;
  top: number;
  selected: boolean;
  blocked: string | undefined;
};

function MoveRow({ id, move, top, kindShown, selected, blocked, onSelect, onPick }: MoveRowProps) {
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the field that searches the list has the focus
    // biome-ignore lint/a11y/useKeyWithClickEvents: and hears the keys
    <div
      id={id}
      role="option"
      aria-selected={selected}
      aria-disabled={blocked !== undefined}
      data-move={move.id}
      title={blocked}
      className={styles.row}
      style={{ top }}
      onClick={() => onSelect(move.id)}
      onDoubleClick={() => onPick(move)}
    >
      <Words className={styles.label}>{move.label}</Words>
      <Words className={styles.detail}>{move.detail}</Words>
      {kindShown && <span className={styles.kind}>{MOTION_KINDS[move.kind]}</span>}
      {move.loop && <Repeat role="img" aria-label="loops" />}
      <span className={styles.seconds}>{move.seconds.toFixed(1)} s</span>
    </div>
  );
}
