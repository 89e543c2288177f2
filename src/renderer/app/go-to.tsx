/*
 * Shows a modal search box whose text is run through goTo on the current design, and lists the
 * results as options of a combobox. The query and a chosen index are the only state; the
 * highlighted row is worked out from them on each render. Keys are heard on the wrapper and
 * pointer moves on the rows, and both change the same index. Enter and a click share one way out,
 * which closes the modal and then goes to the result's route.
 */
import { CornerDownLeft, Search } from "lucide-react";
import { type KeyboardEvent, useEffect, useId, useMemo, useRef, useState } from "react";
import { byId } from "../../shared/design/lookup.ts";
import { type GoToResult, goTo } from "../../shared/planning/pages.ts";
import { Kbd, Words } from "../kit/labels.tsx";
import { keyName } from "../kit/layers.tsx";
import { Modal } from "../kit/overlays/panels.tsx";
import { Thumb } from "../kit/pictures/sprite-preview.tsx";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import type { BlueprintRoute } from "../state/places.ts";
import styles from "./go-to.module.css";
import { PAGE_ICON } from "./pages.tsx";

/** Goes to an object or a page by a part of its name. */
export function GoTo() {
  const { go, showGoTo } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const [query, setQuery] = useState("");
  const [index, setIndex] = useState(0);
  // The list and its rows build their ids from this one, and aria-activedescendant must name a
  // row's id exactly for the highlight to be announced.
  const list = useId();
  // Moving the highlight renders this again without a new search, as neither the design nor the
  // query has changed then.
  const results = useMemo(() => goTo(design, query), [design, query]);
  // The index can outlast the list it was set for, when the design changes under it. With index 5
  // and 3 results this gives 2; with no results the inner minimum is -1, which the outer maximum
  // lifts to 0.
  const active = Math.max(0, Math.min(index, results.length - 1));
  const close = () => showGoTo(false);

  function open(result: GoToResult): void {
    close();
    go(routeTo(result));
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return; // the key belongs to the input method
    // Undefined for a key that is no arrow, which is how the branches below tell a move from the
    // rest. The move wraps at both ends because the length is added before the remainder: of 4
    // results, up from the first gives (0 - 1 + 4) % 4 = 3, and down from the last gives 0.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // Undefined when nothing was found. Arrows and Enter then do nothing, but they are still
    // swallowed at the end.
    const result = results[active];
    if (keyName(event) === "k" && (event.ctrlKey || event.metaKey)) {
      if (!event.repeat) close(); // held, it has just opened this
    } else if (step && result) setIndex((active + step + results.length) % results.length);
    else if (event.key === "Enter" && result) open(result);
    else if (!step && event.key !== "Enter") return; // every other key is the search's
    // Keeps the arrows from moving the caret in the search, and handlers further out from acting
    // on the same key.
    event.preventDefault();
    event.stopPropagation();
  }

  return (
    <Modal label="Go to" width={580} className={styles.panel} onClose={close}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it hears the keys of the search and of the results */}
      <div onKeyDown={onKeyDown}>
        <div className={styles.search}>
          <Search />
          <input
            role="combobox"
            aria-expanded
            aria-controls={list}
            aria-activedescendant={results.length > 0 ? `${list}-${active}` : undefined}
            aria-label="Go to"
            placeholder="Go to an object or a page…"
            spellCheck={false}
            dir="auto"
            value={query}
            onChange={({ target }) => {
              setQuery(target.value);
              // A row picked under the old query would point at something unrelated in the new
              // results.
              setIndex(0);
            }}
          />
          <Kbd>Esc</Kbd>
        </div>
        {results.length > 0 ? (
          <div role="listbox" id={list} aria-label="Results" className={styles.results}>
            {results.map((result, at) => (
              <Result
                key={result.kind === "page" ? result.page : result.id}
                id={`${list}-${at}`}
                result={result}
                query={query}
                active={at === active}
                onHover={() => setIndex(at)}
                onOpen={() => open(result)}
              />
            ))}
          </div>
        ) : (
          <p className={styles.none}>Nothing called “{query.trim()}”.</p>
        )}
        <footer className={styles.hints}>
          <span>↑ ↓ to move</span>
          <span>Enter to open</span>
          <span>Esc to close</span>
        </footer>
      </div>
    </Modal>
  );
}

function routeTo(result: GoToResult): BlueprintRoute {
  // An object opens as a whole, with no part chosen and its details off.
  return result.kind === "page"
    ? { view: "page", page: result.page }
    : { view: "object", id: result.id, part: null, details: false };
}

type ResultProps = {
  id: string;
  result: GoToResult;
  query: string;
  active: boolean;
  onHover(): void;
  onOpen(): void;
};

/**
 * A pointer move counts only on a row that isn't active yet, so moving about within the
 * highlighted row sets no state.
 */
function Result({ id, result, query, active, onHover, onOpen }: ResultProps) {
  const row = useRef<HTMLButtonElement>(null);
  const project = useBlueprintState((state) => state.project);
  // Stays undefined for a page, and the row then leaves out the thumbnail.
  const object = result.kind === "object" ? byId(project.design.board).get(result.id) : undefined;
  const Icon = result.kind === "page" ? PAGE_ICON[result.page] : undefined;
  const [before, match, after] = matchParts(result.name, query);

  useEffect(() => {
    // With "nearest" the list scrolls just as far as the row needs, and a row in full view stays
    // where it is.
    if (active) row.current?.scrollIntoView({ block: "nearest" });
  }, [active]);

  return (
    <button
      ref={row}
      type="button"
      role="option"
      id={id}
      tabIndex={-1}
      aria-selected={active}
      className={styles.result}
      onPointerMove={() => !active && onHover()}
      onMouseDown={(event) => event.preventDefault()} // the focus stays in the search
      onClick={onOpen}
    >
      {object && <Thumb project={project} node={object} size={32} />}
      {Icon && (
        <span className={styles.tile}>
          <Icon />
        </span>
      )}
      <span className={styles.words}>
        <bdi className={styles.name}>
          {before}
          <mark>{match}</mark>
          {after}
        </bdi>
        <Words className={styles.detail}>{result.kind === "page" ? `Page · ${result.detail}` : result.detail}</Words>
      </span>
      {active && <CornerDownLeft className={styles.enter} />}
    </button>
  );
}

/** A text in three: what stands before the words that were typed, those as the text has them, and the rest. */
function matchParts(text: string, query: string): [string, string, string] {
  // For "Red Fox" and the query " fo " this is "fo", found at 4, and the parts are "Red ", "Fo"
  // and "x": the capitals come from the text, not from the query.
  const typed = query.trim().toLowerCase();
  // An empty string would be found at 0, so it is treated as no match. The whole text then stands
  // in the first part and the mark is empty.
  const at = typed ? text.toLowerCase().indexOf(typed) : -1;
  return at < 0
    ? [text, "", ""]
    : [text.slice(0, at), text.slice(at, at + typed.length), text.slice(at + typed.length)];
}
