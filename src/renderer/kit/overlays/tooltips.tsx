import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import styles from "./tooltips.module.css";

const GAP = 6;
const MARGIN = 8;

/** Shows every `title` of the window in the studio's own look. Mounted once, at the root. */
export function Tooltips() {
  const [tip, setTip] = useState<Tip>();
  const box = useRef<HTMLDivElement>(null);

  useEffect(() => watchTitles(setTip), []);

  useLayoutEffect(() => {
    if (!tip || !box.current) return;
    const { offsetWidth: width, offsetHeight: height } = box.current;
    const middle = tip.at.left + tip.at.width / 2 - width / 2;
    const left = Math.max(MARGIN, Math.min(middle, innerWidth - width - MARGIN));
    const below = tip.at.bottom + GAP;
    const top = below + height + MARGIN <= innerHeight ? below : tip.at.top - GAP - height;
    box.current.style.translate = `${Math.round(left)}px ${Math.round(top)}px`;
  }, [tip]);

  if (!tip) return null;
  return createPortal(
    <div ref={box} role="tooltip" className={styles.tooltip}>
      {tip.text}
    </div>,
    document.body,
  );
}

type Tip = {
  text: string;
  /** What it belongs to, in window pixels. */
  at: DOMRect;
};

const FIRST_MS = 500;
/** Whoever goes along a row of buttons sees the next tooltip at once. */
const NEXT_MS = 400;
/** Beside something higher than this a tooltip would be far from where the user looks: it shows at the pointer. */
const HIGH_PX = 64;

/**
 * Tells which `title` wants to be seen: of what the pointer rests on, or of what the keyboard came to. While the pointer
 * is on an element its `title` is empty, so that the browser's own tooltip doesn't come on top.
 */
function watchTitles(show: (tip: Tip | undefined) => void): () => void {
  let held: { element: Element; title: string } | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let shown = false;
  let hiddenAt = 0;
  let pointer = new DOMRect();

  // The page can change or drop the title of an element that is being held.
  const changes = new MutationObserver(() => {
    const title = held?.element.getAttribute("title");
    if (!held || title === "") return;
    held.title = title ?? "";
    if (title) held.element.setAttribute("title", "");
    if (shown) reveal(held.element, held.title);
  });

  function reveal(element: Element, text: string): void {
    const box = element.getBoundingClientRect();
    shown = text !== "" && element.isConnected;
    show(shown ? { text, at: box.height > HIGH_PX && held ? pointer : box } : undefined);
  }

  function reveals(element: Element, read: () => string): void {
    if (canBeRead(element, read())) return;
    const wait = Date.now() - hiddenAt < NEXT_MS ? 0 : FIRST_MS;
    timer = setTimeout(() => reveal(element, read()), wait);
  }

  function hide(): void {
    clearTimeout(timer);
    if (!shown) return;
    shown = false;
    hiddenAt = Date.now();
    show(undefined);
  }

  function release(): void {
    hide();
    changes.disconnect();
    if (held?.title && held.element.getAttribute("title") === "") held.element.setAttribute("title", held.title);
    held = undefined;
  }

  const on: Partial<{ [Name in keyof DocumentEventMap]: (event: DocumentEventMap[Name]) => void }> = {
    pointermove: ({ clientX, clientY }) => {
      pointer = new DOMRect(clientX, clientY, 0, 16);
    },
    pointerover: ({ target, buttons, clientX, clientY }) => {
      const element = target instanceof Element ? target.closest("[title]") : null;
      if (element === held?.element) return;
      release();
      const title = element?.getAttribute("title");
      if (!element || !title || buttons) return;
      const holding = { element, title };
      held = holding;
      element.setAttribute("title", "");
      changes.observe(element, { attributeFilter: ["title"] });
      // When the page moves under a resting pointer, the user is busy elsewhere.
      if (clientX !== pointer.x || clientY !== pointer.y) reveals(element, () => holding.title);
    },
    pointerout: ({ relatedTarget }) => {
      if (!relatedTarget) release(); // the pointer left the window
    },
    focusin: ({ target }) => {
      const element = target as HTMLElement;
      if (!element.matches("[title]:focus-visible:not(input, textarea)") || element === held?.element) return;
      hide();
      reveals(element, () => element.getAttribute("title") ?? "");
    },
    focusout: hide,
    pointerdown: hide,
    keydown: hide,
    scroll: hide,
  };
  const entries = Object.entries(on) as [string, (event: Event) => void][];
  for (const [name, listener] of entries) document.addEventListener(name, listener, { capture: true, passive: true });
  return () => {
    release();
    for (const [name, listener] of entries) document.removeEventListener(name, listener, { capture: true });
  };
}

/** Whether a title only repeats words that the element shows whole already. */
function canBeRead(element: Element, title: string): boolean {
  const words = [element, ...element.querySelectorAll("*")].filter(
    (part) => (part instanceof HTMLInputElement ? part.value : part.textContent) === title,
  );
  return words.some(
    ({ clientWidth, clientHeight, scrollWidth, scrollHeight }) =>
      clientWidth > 0 && scrollWidth <= clientWidth && scrollHeight <= clientHeight,
  );
}
