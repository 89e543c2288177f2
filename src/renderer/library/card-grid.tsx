import {
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import type { LibraryCard, LibraryView } from "../../shared/planning/library.ts";
import styles from "./card-grid.module.css";

const CARD = { width: 180, height: 216 };
const GAP = 12;
const HEAD = 32;
const SECTION_GAP = 20;
/** What is drawn above and below the part that can be seen: more than a turn of the wheel. */
const SPARE = 2 * (CARD.height + GAP);
/** Scrolling by less than this draws nothing anew. */
const STEP = 100;

/** A group with the cards that are shown of it. */
type Group = LibraryView["groups"][number];
type Place = { top: number; left: number };
type Placed = Place & { group: Group } & ({ card: LibraryCard } | { what: "head" | "ghost" });

/** Where every card stands. Thousands of them can be scrolled since only those in sight are on the page. */
export function layOut(groups: readonly Group[], width: number, hasGhosts: boolean) {
  const columns = Math.max(1, Math.floor((width + GAP) / (CARD.width + GAP)));
  const placed: Placed[] = [];
  let top = 0;
  for (const group of groups) {
    placed.push({ what: "head", group, top, left: 0 });
    top += HEAD;
    const count = group.cards.length + (hasGhosts ? 1 : 0);
    for (let at = 0; at < count; at++) {
      const card = group.cards[at];
      const place = {
        group,
        top: top + Math.floor(at / columns) * (CARD.height + GAP),
        left: (at % columns) * (CARD.width + GAP),
      };
      placed.push(card ? { ...place, card } : { ...place, what: "ghost" });
    }
    top += Math.ceil(count / columns) * (CARD.height + GAP) - GAP + SECTION_GAP;
  }
  return { placed, height: Math.max(0, top - SECTION_GAP) };
}

/** The card to which a key leads from another: the next one in its line, or the nearest in the line above or below. */
export function cardAt(key: string, cards: readonly (Place & { card: LibraryCard })[], id: string | undefined) {
  const at = cards.findIndex(({ card }) => card.id === id);
  const from = cards[at];
  if (key === "Home") return cards[0];
  if (key === "End") return cards.at(-1);
  if (!from) return cards[0];
  if (key === "ArrowLeft") return cards[Math.max(0, at - 1)];
  if (key === "ArrowRight") return cards[Math.min(cards.length - 1, at + 1)];
  const isDown = key === "ArrowDown";
  const others = cards.filter(({ top }) => (isDown ? top > from.top : top < from.top));
  const line = isDown ? others[0]?.top : others.at(-1)?.top;
  const inLine = others.filter(({ top }) => top === line);
  return inLine.findLast(({ left }) => left <= from.left) ?? inLine[0] ?? from;
}

const KEYS = ["ArrowLeft", "ArrowRight", "ArrowUp", "ArrowDown", "Home", "End"];

/** With which card one goes on where this one is gone: the next that is left, or else the last before it. */
function cardAfter(id: string, before: readonly string[], left: readonly string[]): string | undefined {
  const at = before.indexOf(id);
  const isLeft = new Set(left);
  return (
    before.slice(at + 1).find((each) => isLeft.has(each)) ?? before.slice(0, at).findLast((each) => isLeft.has(each))
  );
}

type CardGridProps = {
  groups: readonly Group[];
  /** The cards as they were listed before. */
  before: readonly string[];
  /** A card that was open last: the keys go on from there. */
  startsAt?: string;
  head(group: Group): ReactNode;
  /** `tabIndex` is for the card's button: all cards together are one stop of the Tab key. */
  card(card: LibraryCard, tabIndex: 0 | -1): ReactNode;
  /** What ends each group. */
  ghost?(group: Group): ReactNode;
  /** An arrow that is pressed with Shift takes the card along. */
  onReach(id: string): void;
};

function buttonOf(grid: Element | null, id: string): HTMLElement | null | undefined {
  return grid?.querySelector<HTMLElement>(`[data-card="${CSS.escape(id)}"] button`);
}

/** Cards in groups, as many in a line as there is room for. It stands in what scrolls. Arrows lead from one to the next. */
export function CardGrid({ groups, before, startsAt, head, card, ghost, onReach }: CardGridProps) {
  const grid = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(0);
  const [view, setView] = useState({ top: 0, height: 0 });
  const [current, setCurrent] = useState(startsAt);
  const hasGhosts = ghost !== undefined;
  const { placed, height } = useMemo(() => layOut(groups, width, hasGhosts), [groups, width, hasGhosts]);

  useLayoutEffect(() => {
    const area = grid.current?.parentElement;
    if (!area || !grid.current) return;
    const look = () => {
      const top = Math.floor(area.scrollTop / STEP) * STEP;
      setView((before) =>
        before.top === top && before.height === area.clientHeight ? before : { top, height: area.clientHeight },
      );
    };
    const measure = () => {
      setWidth(grid.current?.clientWidth ?? 0);
      look();
    };
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(area);
    area.addEventListener("scroll", look, { passive: true });
    return () => {
      sizes.disconnect();
      area.removeEventListener("scroll", look);
    };
  }, []);

  const cards = placed.flatMap((each) => ("card" in each ? [each] : []));
  const ids = cards.map(({ card }) => card.id);
  const isGone = current !== undefined && !ids.includes(current);
  const next = isGone ? cardAfter(current, before, ids) : current;
  if (next !== current) setCurrent(next);
  const stop = next ?? ids[0];

  const isMeasured = width > 0;
  const start = useEffectEvent(() => {
    // The button that led back here took the focus with it.
    if (!startsAt || document.activeElement !== document.body) return;
    const target = stop && buttonOf(grid.current, stop);
    if (!target) return;
    target.focus({ preventScroll: true });
    target.scrollIntoView({ block: "nearest" }); // it may have been opened from elsewhere
  });
  useEffect(() => {
    if (isMeasured) start();
  }, [isMeasured]);

  const inSight = ({ top }: Place) =>
    top + CARD.height > view.top - SPARE && top < view.top + view.height + STEP + SPARE;

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    if (!KEYS.includes(event.key) || event.ctrlKey || event.metaKey || event.altKey) return;
    const next = cardAt(event.key, cards, stop);
    if (!next) return;
    event.preventDefault();
    const { id } = next.card;
    flushSync(() => setCurrent(id));
    const target = buttonOf(grid.current, id);
    target?.focus({ preventScroll: true });
    target?.scrollIntoView({ block: "nearest" });
    if (event.shiftKey) onReach(id);
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys are those of the buttons in it
    <div ref={grid} className={styles.grid} style={{ height }} onKeyDown={onKeyDown}>
      {width > 0 &&
        placed.map((each) => {
          const { top, left, group } = each;
          const place = { transform: `translate(${left}px, ${top}px)` };
          if ("card" in each) {
            const { id } = each.card;
            // The one with the focus stays on the page, wherever the wheel has gone.
            if (!inSight(each) && id !== stop) return null;
            return (
              // biome-ignore lint/a11y/noStaticElementInteractions: the focus is that of the button in it
              <div
                key={id}
                data-item
                data-card={id}
                className={styles.card}
                style={place}
                onFocus={() => setCurrent(id)}
              >
                {card(each.card, id === stop ? 0 : -1)}
              </div>
            );
          }
          if (!inSight(each)) return null;
          return (
            <div
              key={`${each.what}:${group.id}`}
              className={each.what === "head" ? styles.head : styles.card}
              style={place}
            >
              {each.what === "head" ? head(group) : ghost?.(group)}
            </div>
          );
        })}
    </div>
  );
}
