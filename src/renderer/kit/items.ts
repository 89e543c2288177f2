import { type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useRef } from "react";
import { clamp } from "../../shared/numbers.ts";

/** What had the focus last, also after it was left for nothing. */
let last: Element | null = null;

/**
 * The things of a list carry `data-item`. When one leaves the page while it has the focus, the next one takes it, or else
 * the one before: whoever deletes by keyboard goes on from there.
 */
export function watchItems(): () => void {
  let focused: Element | null = null;
  const onFocus = ({ target }: FocusEvent) => {
    focused = last = target as Element;
  };
  const onBlur = () =>
    queueMicrotask(() => {
      // Left for nothing, not taken away.
      if (focused?.isConnected && document.activeElement === document.body) focused = null;
    });
  const changes = new MutationObserver((records) => {
    if (!focused || focused.isConnected || document.activeElement !== document.body) return;
    const lost = focused;
    focused = null; // whoever gets the focus now is the next to be watched
    for (const { removedNodes, nextSibling, previousSibling } of records) {
      const item = [...removedNodes].find((node) => node.contains(lost));
      if (!(item instanceof HTMLElement) || item.dataset.item === undefined) continue;
      const next = itemFrom(nextSibling, "nextSibling") ?? itemFrom(previousSibling, "previousSibling");
      if (next) focusItem(next, positionIn(item, lost));
    }
  });
  document.addEventListener("focusin", onFocus);
  document.addEventListener("focusout", onBlur);
  changes.observe(document, { childList: true, subtree: true });
  return () => {
    document.removeEventListener("focusin", onFocus);
    document.removeEventListener("focusout", onBlur);
    changes.disconnect();
  };
}

/**
 * Gives an element the focus when what had it last is gone or hidden, such as the button that led here. It can be the `ref`
 * of what comes in that button's place. Choose what makes and pays nothing: the same key may be pressed once more.
 */
export function takeOver(target: HTMLElement | null | undefined): void {
  const { activeElement, body } = document;
  const focused = activeElement === body ? last : activeElement; // the browser leaves what is hidden only a frame later
  if (focused?.checkVisibility() === false) target?.focus({ preventScroll: true });
}

/**
 * For an area in which one thing makes way for another, as a list's last row does for the button that adds one: whoever had
 * the focus there goes on from the area's first button, or from the area itself. `content` says which of them it is.
 */
export function useGoOnFrom(area: RefObject<HTMLElement | null>, content: unknown): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is there only then is what one goes on from
  useEffect(() => () => takeOver(area.current?.querySelector("button") ?? area.current), [area, content]);
}

/**
 * Takes the focus from a field, and Tab goes on from there. The browser itself forgets the place of a text area whose text
 * was changed, and would begin at the window's first button.
 */
export function leaveField(field: HTMLElement): void {
  const over = new AbortController();
  const options = { capture: true, signal: over.signal };
  document.addEventListener("focusin", () => over.abort(), options);
  document.addEventListener("pointerdown", () => over.abort(), options);
  document.addEventListener("keydown", ({ key }) => key === "Tab" && field.focus({ preventScroll: true }), options);
  field.blur();
}

function itemFrom(start: Node | null, way: "nextSibling" | "previousSibling"): HTMLElement | undefined {
  for (let node = start; node; node = node[way]) {
    if (node instanceof HTMLElement && node.dataset.item !== undefined) return node;
  }
  return undefined;
}

const CONTROLS = "button, input, select, textarea, a[href], [tabindex]";

function positionIn(item: HTMLElement, control: Element): number {
  return [...item.querySelectorAll(CONTROLS)].indexOf(control);
}

/** An item that can't have the focus itself gives it to the control at this place in it. */
export function focusItem(item: HTMLElement, position = 0): void {
  const controls = [...item.querySelectorAll<HTMLElement>(CONTROLS)];
  const target = item.matches(CONTROLS) ? item : (controls[position] ?? controls.at(-1));
  target?.focus({ preventScroll: true }); // the browser's own scrolling would put it in the middle at every step
  item.scrollIntoView({ block: "nearest" });
}

/**
 * Goes on from the part of the window that has the focus to the next one, or back: to what is marked there with
 * `data-start`, or else to its first control.
 */
export function goToNextPart(window: Element, step: 1 | -1): void {
  const parts = [...window.children];
  const from = parts.findIndex((part) => part.contains(document.activeElement));
  for (let n = 1; n <= parts.length; n++) {
    const part = parts.at((from + n * step) % parts.length);
    const controls = ["[data-start]", CONTROLS].flatMap((which) => [
      ...(part?.querySelectorAll<HTMLElement>(which) ?? []),
    ]);
    for (const control of controls) {
      control.focus(); // does nothing on what is hidden, disabled or out of reach
      if (document.activeElement === control) return;
    }
  }
}

/**
 * The item of a list or a grid to which a key leads: an arrow from the one with the focus, or else from the selected one;
 * Home and End to the ends. Nothing for any other key.
 */
export function itemAt(key: string, list: Element): HTMLElement | undefined {
  const items = [...list.querySelectorAll<HTMLElement>("[data-item]")];
  const inLine = items.findIndex((item) => item.offsetTop !== items[0]?.offsetTop);
  const line = inLine < 0 ? items.length : inLine;
  const step = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -line, ArrowDown: line }[key];
  if (step === undefined) return key === "Home" ? items[0] : key === "End" ? items.at(-1) : undefined;
  const focused = items.findIndex((item) => item.contains(document.activeElement));
  const from = focused >= 0 ? focused : items.findIndex((item) => item.ariaSelected === "true");
  return items[from < 0 ? 0 : clamp(from + step, 0, items.length - 1)];
}

/**
 * For a button that makes way for what it adds: called when it is pressed, it hands the focus on to the item that comes
 * into the area. With the pointer one goes on wherever one likes.
 */
export function useGoOn(area: RefObject<HTMLElement | null>): () => void {
  const before = useRef<ReadonlySet<Element>>(undefined);
  const items = () => [...(area.current?.querySelectorAll<HTMLElement>("[data-item]") ?? [])];
  useLayoutEffect(() => {
    const made = items().find((item) => before.current?.has(item) === false);
    if (!made) return;
    before.current = undefined;
    if (document.activeElement === document.body) focusItem(made);
  });
  return () => {
    if (document.activeElement?.matches(":focus-visible")) before.current = new Set(items());
  };
}

/**
 * Makes a toolbar one stop on the way of the Tab key: the arrows lead through its buttons. Of tabs the stop is the open one,
 * and only Enter opens another, or one would leave page after page on the way. To be called at every drawing, with what
 * comes back as its `onKeyDown`.
 */
export function useOneStop(toolbar: RefObject<HTMLElement | null>): (event: KeyboardEvent) => void {
  const last = useRef<Element>(null);
  const buttons = () => [...(toolbar.current?.querySelectorAll<HTMLElement>("button:not(:disabled)") ?? [])];
  const settle = () => {
    const all = buttons();
    const isOpen = ({ ariaSelected }: Element) => ariaSelected === "true";
    const stop = all.find(isOpen) ?? all.find((button) => button === last.current) ?? all[0];
    for (const button of all) button.tabIndex = button === stop ? 0 : -1;
  };
  useLayoutEffect(settle);
  return (event) => {
    const { key, target } = event;
    const all = buttons();
    const at = all.indexOf(target as HTMLElement);
    const isUpright = toolbar.current?.ariaOrientation === "vertical";
    const step = { ArrowLeft: -1, ArrowRight: 1, ...(isUpright && { ArrowUp: -1, ArrowDown: 1 }) }[key];
    if (at < 0 || !step) return;
    event.preventDefault();
    last.current = all.at((at + step) % all.length) ?? null;
    settle();
    (last.current as HTMLElement | null)?.focus();
  };
}
