import type { Node } from "@tiptap/pm/model";
import { type Editor, useEditorState } from "@tiptap/react";
import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { Words } from "../kit/labels.tsx";
import styles from "./contents.module.css";

type Heading = { level: number; text: string };

const DEEPEST = 3;

/** The document's headings, without the empty ones and the smallest. */
function headingsOf({ state }: Editor): Heading[] {
  return state.doc.children.flatMap(headingsIn);
}

const known = new WeakMap<Node, Heading[]>();

function headingsIn(part: Node): Heading[] {
  const headings =
    known.get(part) ??
    part.children.flatMap((block) => {
      const level = levelOf(block);
      const text = level ? block.textContent.trim() : "";
      return text ? [{ level, text }] : [];
    });
  known.set(part, headings);
  return headings;
}

function levelOf({ type, attrs }: Node): number {
  if (type.name === "title") return 1;
  return type.name === "heading" && (attrs.level as number) <= DEEPEST ? (attrs.level as number) : 0;
}

/** The elements that show them, in the same order. */
function elementsOf({ view }: Editor): Element[] {
  const headings = view.dom.querySelectorAll(":scope > section > :is(h1, h2, h3)");
  return [...headings].filter((element) => element.textContent.trim());
}

/** The reader's eye rests this far below the toolbar. */
const READ_LINE = 48;
/** A heading that was jumped to stands this far below it. */
const GAP = 20;

/**
 * The heading that the reader is in, by how far each is from the top of the page: the last one above the reading line. At
 * the end of the page the last ones never come up to it: there it is the last that can be seen.
 */
export function currentHeading(distances: readonly number[], line: number, height: number, atBottom: boolean): number {
  return Math.max(
    0,
    distances.findLastIndex((distance) => distance <= (atBottom ? height : line)),
  );
}

type ContentsProps = {
  editor: Editor;
  page: RefObject<HTMLElement | null>;
  /** What stands below them. */
  children: ReactNode;
};

export function Contents({ editor, page, children }: ContentsProps) {
  const headings = useEditorState({ editor, selector: ({ editor }) => headingsOf(editor) });
  const [current, setCurrent] = useState(0);
  const list = useRef<HTMLElement>(null);
  const bar = useRef<HTMLSpanElement>(null);

  const toolbarHeight = () => page.current?.querySelector("[role=toolbar]")?.parentElement?.clientHeight ?? 40;

  // biome-ignore lint/correctness/useExhaustiveDependencies: measured anew for other headings
  useEffect(() => {
    const area = page.current;
    if (!area) return;
    const measure = () => {
      const { top } = area.getBoundingClientRect();
      const distances = elementsOf(editor).map((element) => {
        // To ask for the place of something that the browser has left out would have it drawn after all.
        const isThere = element.checkVisibility({ contentVisibilityAuto: true });
        return (isThere ? element : (element.parentElement ?? element)).getBoundingClientRect().top - top;
      });
      // A page that shows everything is at its top as well: there the reader begins.
      const atBottom = area.scrollTop > 0 && area.scrollTop + area.clientHeight >= area.scrollHeight - 4;
      setCurrent(currentHeading(distances, toolbarHeight() + READ_LINE, area.clientHeight, atBottom));
    };
    let asked = 0;
    const later = () => {
      asked ||= requestAnimationFrame(() => {
        asked = 0;
        measure();
      });
    };
    const sizes = new ResizeObserver(later);
    sizes.observe(area);
    sizes.observe(editor.view.dom);
    area.addEventListener("scroll", later, { passive: true });
    return () => {
      cancelAnimationFrame(asked);
      sizes.disconnect();
      area.removeEventListener("scroll", later);
    };
  }, [editor, page, headings]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the bar stands beside the current heading
  useLayoutEffect(() => {
    const column = list.current;
    const item = column?.querySelector<HTMLElement>("[aria-current]");
    if (!column || !item || !bar.current) return;
    bar.current.style.translate = `0 ${item.offsetTop}px`;
    bar.current.style.height = `${item.offsetHeight}px`;
    const above = item.offsetTop < column.scrollTop;
    const below = item.offsetTop + item.offsetHeight > column.scrollTop + column.clientHeight;
    if (above || below) column.scrollTop = item.offsetTop - column.clientHeight / 3;
  }, [current, headings]);

  function goTo(index: number): void {
    const heading = elementsOf(editor)[index];
    if (page.current && heading) scrollPage(page.current, heading, toolbarHeight() + GAP);
  }

  // Its place stays free: the document doesn't move when its first heading is written.
  if (headings.length === 0) return <div className={styles.contents}>{children}</div>;
  return (
    <nav ref={list} aria-label="Contents" className={styles.contents}>
      <h2>Contents</h2>
      <span ref={bar} className={styles.bar} />
      {headings.map(({ level, text }, index) => (
        <button
          // biome-ignore lint/suspicious/noArrayIndexKey: headings can read the same
          key={index}
          type="button"
          data-level={level}
          aria-current={index === current ? "location" : undefined}
          title={text}
          onClick={() => goTo(index)}
        >
          <Words>{text}</Words>
        </button>
      ))}
      {children}
    </nav>
  );
}

/** How far an element, or else the page's own beginning, is below the top of the page. */
export const placeOn = (page: Element, of: Element | undefined): number =>
  of ? of.getBoundingClientRect().top - page.getBoundingClientRect().top : -page.scrollTop;

/** Brings an element, or else the page's own beginning, to a place below the top of the page. */
export function scrollPage(page: Element, to: Element | undefined, below = 0, atOnce = false): void {
  const distance = () => placeOn(page, to) - below;
  if (Math.abs(distance()) < 1) return;
  const isCalm = atOnce || matchMedia("(prefers-reduced-motion: reduce)").matches;
  // What lies between is measured only on the way there, and may turn out higher than it seemed. Whoever scrolls on
  // meanwhile goes where they want.
  const going = new AbortController();
  const { signal } = going;
  const stop = () => going.abort();
  for (const sign of ["wheel", "pointerdown", "keydown"]) page.addEventListener(sign, stop, { signal, passive: true });
  const arrive = (frames: number) => {
    if (signal.aborted || frames === 0) return stop();
    page.scrollBy({ top: distance(), behavior: "instant" });
    requestAnimationFrame(() => arrive(frames - 1));
  };
  page.addEventListener("scrollend", () => arrive(10), { signal, once: true });
  page.scrollBy({ top: distance(), behavior: isCalm ? "instant" : "smooth" });
}
