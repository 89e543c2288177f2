import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { focusItem } from "./items.ts";

/** What is drawn above and below the part that can be seen: more than a turn of the wheel. */
const SPARE_PX = 400;

type LongListProps<Item> = {
  items: readonly Item[];
  keyOf(item: Item): string;
  rowHeight: number;
  /** The one that is open: it is brought into view, and the keys begin there. */
  current?: string | null;
  /** Draws a row. `tabIndex` is for its button: all rows together are one stop of the Tab key. */
  children(item: Item, tabIndex: 0 | -1): ReactNode;
};

/** Rows of one height, of which only those in sight are on the page. It can stand anywhere in what scrolls. */
export function LongList<Item>({ items, keyOf, rowHeight, current, children }: LongListProps<Item>) {
  const list = useRef<HTMLDivElement>(null);
  const [shown, setShown] = useState({ first: 0, last: Math.ceil((innerHeight + SPARE_PX) / rowHeight) });
  const [reached, setReached] = useState<string>();

  useLayoutEffect(() => {
    const box = list.current;
    const area = scrollerOf(box);
    if (!box || !area) return;
    const look = () => {
      const above = area.getBoundingClientRect().top - box.getBoundingClientRect().top;
      const first = Math.max(0, Math.floor((above - SPARE_PX) / rowHeight / 5) * 5);
      const last = first + Math.ceil((area.clientHeight + 2 * SPARE_PX) / rowHeight / 5) * 5 + 5;
      setShown((before) => (before.first === first && before.last === last ? before : { first, last }));
    };
    look();
    const sizes = new ResizeObserver(look);
    sizes.observe(area);
    area.addEventListener("scroll", look, { passive: true });
    return () => {
      sizes.disconnect();
      area.removeEventListener("scroll", look);
    };
  }, [rowHeight]);

  const place = (key: string | null | undefined) => (key == null ? -1 : items.findIndex((item) => keyOf(item) === key));
  const at = place(reached);
  const stop = Math.max(0, at >= 0 ? at : place(current));
  const first = Math.min(shown.first, items.length);
  const inSight = items.slice(first, shown.last).map((item, index) => [item, first + index] as const);
  const kept = items[stop];
  // The one with the focus stays on the page, wherever the wheel has gone, and in its place among the others.
  if (kept !== undefined && stop < first) inSight.unshift([kept, stop]);
  else if (kept !== undefined && stop >= shown.last) inSight.push([kept, stop]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only when another one is opened, not at every change of the list
  useLayoutEffect(() => {
    const at = place(current);
    const area = scrollerOf(list.current);
    if (at < 0 || !area || !list.current) return;
    const top = list.current.getBoundingClientRect().top + at * rowHeight - area.getBoundingClientRect().top;
    if (top < 0 || top + rowHeight > area.clientHeight) area.scrollTop += top - area.clientHeight / 2;
  }, [current]);

  function onKeyDown(event: KeyboardEvent): void {
    const next = { ArrowUp: stop - 1, ArrowDown: stop + 1, Home: 0, End: items.length - 1 }[event.key];
    const item = items[next ?? -1];
    if (item === undefined) return; // beyond its ends the key belongs to what is around it
    event.preventDefault();
    flushSync(() => setReached(keyOf(item)));
    const row = list.current?.querySelector<HTMLElement>("[data-stop]");
    if (row) focusItem(row);
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys are those of the buttons in it
    <div ref={list} style={{ position: "relative", height: items.length * rowHeight }} onKeyDown={onKeyDown}>
      {inSight.map(([item, index]) => {
        const key = keyOf(item);
        return (
          // biome-ignore lint/a11y/noStaticElementInteractions: the focus is that of the button in it
          <div
            key={key}
            data-item
            data-stop={index === stop || undefined}
            style={{ position: "absolute", top: index * rowHeight, width: "100%", height: rowHeight }}
            onFocus={() => setReached(key)}
          >
            {children(item, index === stop ? 0 : -1)}
          </div>
        );
      })}
    </div>
  );
}

/** The box that scrolls an element. */
export function scrollerOf(element: Element | null): Element | undefined {
  for (let box = element?.parentElement; box; box = box.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(box).overflowY)) return box;
  }
  return undefined;
}
