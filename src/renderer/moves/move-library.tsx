/*
 * Draws the dialog in which a move is searched, watched and chosen. The query and the kind narrow
 * one sorted list of entries, which feeds the kinds with their counts, the list and the keys.
 * Selecting and pointing are kept apart: the preview prefers the move under the pointer, while
 * Enter and the main button take the selected one. Typing, arrows and Enter are handled on the
 * panel around the search field, so the focus can stay in that field.
 */
import { PersonStanding, Search, X } from "lucide-react";
import { type KeyboardEvent, useEffect, useId, useMemo, useRef, useState } from "react";
import { motionMove } from "../../shared/moves/library.ts";
import { MOTION_KINDS, type MotionKind } from "../../shared/moves/names.ts";
import { clamp } from "../../shared/numbers.ts";
import { Button, IconButton } from "../kit/buttons.tsx";
import { classes } from "../kit/classes.ts";
import { fieldCls } from "../kit/fields/text-fields.tsx";
import { Words } from "../kit/labels.tsx";
import { Modal } from "../kit/overlays/panels.tsx";
import { figures } from "../window/words.ts";
import { MannequinPreview } from "./mannequin-preview.tsx";
import { useMotionLibrary } from "./motion-library.ts";
import { browserMoves, countKinds, filterMoves, type MoveEntry, type MoveFilter, searchTerms } from "./move-entries.ts";
import styles from "./move-library.module.css";
import { MoveList, optionId } from "./move-list.tsx";

/** So long the pointer rests on a move before the mannequin plays it: on its way over the list it doesn't start each. */
const REST_MS = 110;

type MoveLibraryProps = {
  title: string;
  /** Moves that the object has already. */
  taken: ReadonlySet<string>;
  /** The one that is followed now. */
  current?: string | undefined;
  actionLabel(move: MoveEntry): string;
  /**
   * Gets moves that aren't blocked, and the dialog doesn't close itself afterwards: that is left
   * to the owner.
   */
  onPick(id: string): void;
  onClose(): void;
};

/** All moves, to search, to watch and to choose one. */
export function MoveLibrary({ title, taken, current, actionLabel, onPick, onClose }: MoveLibraryProps) {
  const { moves: own } = useMotionLibrary();
  // The store hands out the same listing until its stamp or availability changes, so the entries
  // aren't built and sorted again at each key.
  const moves = useMemo(() => browserMoves(own), [own]);
  const [filter, setFilter] = useState<MoveFilter>({ query: "" });
  const { query, kind } = filter;
  // Leaves the kind out, so the counts tell what each kind would show for this query. Counted from
  // `visible`, the other kinds would vanish as soon as one is chosen.
  const searched = useMemo(() => filterMoves(moves, { query }), [moves, query]);
  const visible = useMemo(() => filterMoves(moves, { query, kind }), [moves, query, kind]);
  const counts = useMemo(() => countKinds(searched), [searched]);
  const isSearching = searchTerms(query).length > 0;

  // Worked out at the first drawing only: own moves that arrive later don't shift the selection.
  // It stays undefined if every move is taken or too long.
  const [selected, setSelected] = useState(
    () => current ?? moves.find((move) => !taken.has(move.id) && !move.tooLong)?.id,
  );
  const { hovered, point } = usePointed();
  // Looked up among all moves, not the visible ones, and undefined once the selected id is no
  // longer listed.
  const picked = moves.find((move) => move.id === selected);
  const shown = moves.find((move) => move.id === hovered) ?? picked;
  const listId = useId();

  // Gives the reason why a move can't be picked, or undefined if it can. The current move is asked
  // about first, because it may be among the taken ones too and has its own wording.
  function blockedOf(move: MoveEntry): string | undefined {
    if (move.id === current) return "It's this animation's move";
    if (taken.has(move.id)) return "The character has this move already";
    return move.tooLong ? "Too long to animate: a guided clip holds 13 s at most" : undefined;
  }

  /** What Enter would choose is always in the list: what fits a search best, or what was selected while it is shown. */
  function narrow(next: MoveFilter): void {
    // Filtered here from `next`, as `visible` still belongs to the old filter until the next
    // drawing.
    const left = filterMoves(moves, next);
    setFilter(next);
    point(undefined); // another move lies under a resting pointer now
    // Going from "pun" to "punch" selects the best match anew, even if the selected move still
    // fits. Changing the kind or emptying the field keeps the selection as long as it is still
    // listed.
    const isSearched = next.query !== query && searchTerms(next.query).length > 0;
    if (!isSearched && left.some((move) => move.id === selected)) return;
    // If all that is left is blocked, the first one is selected anyway, so its reason can be seen;
    // if nothing is left, so is nothing selected.
    setSelected((left.find((move) => !blockedOf(move)) ?? left[0])?.id);
  }

  // Double click, Enter and the button all come through here, so a blocked move never reaches
  // `onPick`.
  function pick(move: MoveEntry | undefined): void {
    if (move && !blockedOf(move)) onPick(move.id);
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return; // the key belongs to the input method
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (step) {
      // Otherwise the arrow would also move the caret in the search field.
      event.preventDefault();
      const at = visible.findIndex((move) => move.id === selected);
      // A selection that isn't visible starts at the first line with either arrow. At the ends it
      // stays put: with 5 moves, 4 + 1 is held at 4. An empty list gives undefined, hence the
      // check below.
      const next = visible[at < 0 ? 0 : clamp(at + step, 0, visible.length - 1)];
      // Else a move under the resting pointer would hide from the preview the one just stepped to.
      point(undefined);
      if (next) setSelected(next.id);
    } else if (event.key === "Enter" && !(event.target instanceof HTMLButtonElement)) {
      // Reached when no button has the focus: a focused one, such as Cancel, keeps Enter for
      // itself.
      event.preventDefault();
      // Held down, it would open what is under the dialog again, and choose the next one there.
      if (!event.repeat) pick(picked);
    }
  }

  // Undefined both for a free move and for no move at all, so the button below has to ask for
  // `picked` as well.
  const why = picked && blockedOf(picked);
  return (
    <Modal label={title} onClose={onClose} width={1080} className={styles.dialog}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its keys are those of the search field, wherever one is */}
      <div className={styles.panel} onKeyDown={onKeyDown}>
        <header className={styles.header}>
          <PersonStanding />
          <h2>{title}</h2>
          <IconButton icon={X} label="Close (Esc)" onClick={onClose} />
        </header>
        <div className={styles.search}>
          <Search />
          <input
            // biome-ignore lint/a11y/noAutofocus: it is what the dialog begins with
            autoFocus
            type="text"
            role="combobox"
            aria-expanded
            aria-controls={listId}
            aria-activedescendant={selected && optionId(listId, selected)}
            aria-label="Search animations"
            spellCheck={false}
            className={fieldCls}
            placeholder={`Search ${figures(moves.length)} animations: punch, get up, turn around, shrug…`}
            value={query}
            onChange={({ target }) => narrow({ query: target.value, kind })}
          />
          <span>{figures(visible.length)} shown</span>
        </div>
        <div className={styles.body}>
          <Kinds
            total={searched.length}
            counts={counts}
            chosen={kind}
            onChoose={(next) => narrow({ query, kind: next })}
          />
          <MoveList
            id={listId}
            moves={visible}
            byKind={!isSearching && !kind}
            kindShown={isSearching && !kind}
            selected={selected}
            filter={`${kind} ${query}`}
            blockedOf={blockedOf}
            onSelect={setSelected}
            onPick={pick}
            onPoint={point}
          />
          <Watched move={shown} blocked={shown && blockedOf(shown)} />
        </div>
        <footer className={styles.footer}>
          <Words className={styles.picked}>
            {picked ? [picked.label, picked.detail].filter(Boolean).join(" · ") : "Pick an animation"}
          </Words>
          <span className={styles.hint}>↑ ↓ to step through, Enter to pick</span>
          <Button variant="ghost" onClick={onClose}>
            Cancel
          </Button>
          <Button variant="primary" disabled={!picked || why !== undefined} title={why} onClick={() => pick(picked)}>
            {picked ? actionLabel(picked) : "Add"}
          </Button>
        </footer>
      </div>
    </Modal>
  );
}

/** The move on which the pointer rests. */
export function usePointed() {
  // The move whose waiting time is over; it lags behind the id kept in `waiting`.
  const [hovered, setHovered] = useState<string>();
  // The id asked for last, whether still waiting or shown already. It is a ref since a change of
  // it needs no drawing.
  const waiting = useRef<{ id: string | undefined; timer?: ReturnType<typeof setTimeout> }>({ id: undefined });
  // Reads the ref when the dialog goes, and so stops the latest timer, not the one from the first
  // drawing.
  useEffect(() => () => clearTimeout(waiting.current.timer), []);
  function point(id: string | undefined): void {
    // The list reports each movement, within one line too: without this, a slowly moving pointer
    // would start the wait over and over.
    if (id !== undefined && id === waiting.current.id) return;
    clearTimeout(waiting.current.timer);
    waiting.current = { id };
    // Leaving counts at once, arriving after the wait. From A over B for 50 ms to C, B's timer is
    // dropped, and A stays shown until the pointer has been on C for 110 ms.
    if (id === undefined) setHovered(undefined);
    else waiting.current.timer = setTimeout(() => setHovered(id), REST_MS);
  }
  return { hovered, point };
}

type KindsProps = {
  /**
   * Hits of the search over all kinds, whichever kind is chosen.
   */
  total: number;
  counts: ReadonlyMap<MotionKind, number>;
  chosen: MotionKind | undefined;
  onChoose(kind: MotionKind | undefined): void;
};

function Kinds({ total, counts, chosen, onChoose }: KindsProps) {
  // A chosen kind stays even when the search finds none of it, with a count of 0, so that it can
  // be seen what narrows the list.
  const kinds = (Object.keys(MOTION_KINDS) as MotionKind[]).filter((kind) => counts.has(kind) || kind === chosen);
  return (
    <nav aria-label="Kinds" className={styles.kinds}>
      <KindRow label="All animations" count={total} on={!chosen} onClick={() => onChoose(undefined)} />
      {kinds.map((kind) => (
        <KindRow
          key={kind}
          label={MOTION_KINDS[kind]}
          count={counts.get(kind) ?? 0}
          on={kind === chosen}
          onClick={() => onChoose(kind)}
        />
      ))}
    </nav>
  );
}

type KindRowProps = { label: string; count: number; on: boolean; onClick(): void };

function KindRow({ label, count, on, onClick }: KindRowProps) {
  // `|| undefined` leaves the attributes out altogether, where false would be written as the text
  // "false".
  return (
    <button
      type="button"
      aria-current={on || undefined}
      data-none={count === 0 || undefined}
      onMouseDown={(event) => event.preventDefault()} // the keys go on from the field: words, arrows, Enter
      onClick={onClick}
    >
      {label}
      <span>{figures(count)}</span>
    </button>
  );
}

function Watched({ move, blocked }: { move: MoveEntry | undefined; blocked: string | undefined }) {
  // An entry whose move isn't registered still shows its texts, just without the mannequin.
  const played = move && motionMove(move.id);
  if (!move) return <p className={classes(styles.watched, styles.nothing)}>Point at an animation to see it.</p>;
  return (
    <div className={styles.watched}>
      {played && <MannequinPreview move={played} className={styles.mannequin} />}
      <div className={styles.about}>
        <strong>
          <Words>{move.label}</Words>
        </strong>
        {move.detail && <Words>{move.detail}</Words>}
        <span>
          {MOTION_KINDS[move.kind]} · {move.seconds} s · {move.loop ? "loops" : "plays once"}
        </span>
        {blocked && <span className={styles.blocked}>{blocked}</span>}
      </div>
      <p>Drag it to turn it. It's made in your character's look, every way it faces.</p>
    </div>
  );
}
