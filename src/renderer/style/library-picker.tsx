/*
 * Shows a modal in which the user searches a library of game art and ticks pictures up to a given
 * number. The typed words and the game filter go into useSearch, which hands back the newest
 * answer, a loading flag and a problem text, and the dialog draws one of those states. The ticked
 * hits are kept apart from the answer, so they outlast a new search. Nothing reaches the caller
 * until the primary button is pressed, which calls onPick and then onClose.
 */
import { Check, Library, Search, X } from "lucide-react";
import { useEffect, useState } from "react";
import type { LibraryAnswer, LibraryHit } from "../../shared/art.ts";
import { Button, IconButton } from "../kit/buttons.tsx";
import { fieldCls } from "../kit/fields/text-fields.tsx";
import { Spinner } from "../kit/labels.tsx";
import { Modal } from "../kit/overlays/panels.tsx";
import { plainError } from "../window/words.ts";
import styles from "./library-picker.module.css";

/**
 * The wait starts again with each key, so a word typed quickly causes one search and not one for
 * each letter.
 */
const PAUSE_MS = 250;
const MOST_HITS = 36;
/** A smaller picture was drawn by the pixel, and is enlarged by the pixel. */
const PIXEL_ART = 64;

/**
 * The caller mounts and unmounts the dialog. It holds its search and its ticks in its own state,
 * so a new mount starts empty.
 */
type LibraryPickerProps = {
  title: string;
  hint: string;
  /** How many there is room for. */
  max: number;
  /**
   * Called with at least one hit, as the button is disabled without any, and followed at once by
   * onClose.
   */
  onPick(hits: LibraryHit[]): void;
  onClose(): void;
};

/** Chooses pictures from the user's own library of game art. */
export function LibraryPicker({ title, hint, max, onPick, onClose }: LibraryPickerProps) {
  const [query, setQuery] = useState("");
  // Undefined stands for all games, which is also the id of the first filter button.
  const [game, setGame] = useState<string>();
  // Whole hits are kept, not just ids: a hit that was ticked under one search may be absent from
  // the next answer, yet still has to be handed to onPick.
  const [chosen, setChosen] = useState<readonly LibraryHit[]>([]);
  const { result, loading, problem } = useSearch(query, game);
  // With "at least" instead of "equal", the dialog also counts as full when max is 0 or drops
  // below what is already ticked.
  const isFull = chosen.length >= max;

  // Takes the hit out if it is ticked, and otherwise adds it at the end while there is room. A
  // shorter list after the filter shows that it was ticked, so unticking works in a full dialog
  // too.
  function toggle(hit: LibraryHit): void {
    const without = chosen.filter(({ id }) => id !== hit.id);
    if (without.length < chosen.length) setChosen(without);
    else if (!isFull) setChosen([...chosen, hit]);
  }

  return (
    <Modal label="Pick from the library" width={980} className={styles.dialog} onClose={onClose}>
      <header className={styles.header}>
        <Library />
        <h2>{title}</h2>
        <span>{hint}</span>
        <IconButton icon={X} label="Close (Esc)" onClick={onClose} />
      </header>
      <div className={styles.search}>
        <Search />
        <input
          // biome-ignore lint/a11y/noAutofocus: the dialog is there to search
          autoFocus
          type="text"
          spellCheck={false}
          className={fieldCls}
          placeholder="What to find: a menu, a boss, a background, a card…"
          aria-label="What to find"
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
      </div>
      {result && result.games.length > 0 && (
        <div className={styles.games}>
          {[{ id: undefined, title: "All games" }, ...result.games].map((each) => (
            <button key={each.id ?? ""} type="button" aria-pressed={each.id === game} onClick={() => setGame(each.id)}>
              {each.title}
            </button>
          ))}
        </div>
      )}
      <div className={styles.results} aria-busy={loading}>
        {problem !== undefined ? (
          <p role="alert">The library can't be searched: {problem}</p>
        ) : !result ? (
          <Spinner className={styles.spinner} />
        ) : !result.available ? (
          <p className={styles.none}>
            <Library />
            There's no game art library on this computer (Plumora looks for it in your plumora-refs folder).
          </p>
        ) : result.hits.length === 0 ? (
          <p>Nothing matches. Try other words, or another game.</p>
        ) : (
          result.hits.map((hit) => {
            // Compared by id, because another search may bring the same picture as a new object.
            const isChosen = chosen.some(({ id }) => id === hit.id);
            return (
              <button
                key={hit.id}
                type="button"
                className={styles.hit}
                aria-pressed={isChosen}
                disabled={isFull && !isChosen}
                title={`${hit.gameTitle} · ${hit.category} · ${hit.name}`}
                onClick={() => toggle(hit)}
              >
                <span className={styles.thumb}>
                  {hit.thumb && (
                    <img
                      src={hit.thumb}
                      alt=""
                      draggable={false}
                      onLoad={({ currentTarget: picture }) => {
                        // The real size is known only once the picture has loaded. The longer side
                        // decides: 48 by 64 gets the attribute, 48 by 65 does not.
                        const { naturalWidth, naturalHeight } = picture;
                        picture.toggleAttribute("data-crisp", Math.max(naturalWidth, naturalHeight) <= PIXEL_ART);
                      }}
                    />
                  )}
                </span>
                <small>{hit.gameTitle}</small>
                <span>{hit.name}</span>
                {isChosen && <Check />}
              </button>
            );
          })
        )}
      </div>
      <footer className={styles.footer}>
        <span>
          {chosen.length > 0 ? `${chosen.length} picked` : "Pick a few that show the look"} ·{" "}
          {Math.max(0, max - chosen.length)} more fit
        </span>
        <Button onClick={onClose}>Cancel</Button>
        <Button
          variant="primary"
          disabled={chosen.length === 0}
          onClick={() => {
            // The copy turns the readonly list into the plain array that onPick takes.
            onPick([...chosen]);
            onClose();
          }}
        >
          Use {chosen.length || ""}
        </Button>
      </footer>
    </Modal>
  );
}

/** Searches in each pause of the typing. Only the newest search is heard. */
function useSearch(query: string, game: string | undefined) {
  // An older answer stays in place while the next search runs, so the pictures don't give way to
  // the spinner at each key.
  const [result, setResult] = useState<LibraryAnswer>();
  const [loading, setLoading] = useState(true);
  const [problem, setProblem] = useState<string>();
  useEffect(() => {
    let isNewest = true;
    setLoading(true);
    const search = async () => {
      try {
        // Without a game the spread adds nothing, so the key is left out of the options.
        const answer = await plumora.looks.searchLibrary(query, { ...(game && { game }), limit: MOST_HITS });
        // An answer to an older search can arrive after a newer one has begun, and would put the
        // wrong pictures under the words.
        if (!isNewest) return;
        setResult(answer);
        // An earlier problem is cleared by an answer and not by the start of a search, so the
        // message stays until one succeeds.
        setProblem(undefined);
      } catch (error) {
        if (isNewest) setProblem(plainError(error));
      }
      if (isNewest) setLoading(false);
    };
    // With an empty query there is no typing to wait for, so the first list and the one after
    // clearing the field come without the pause.
    const timer = setTimeout(search, query ? PAUSE_MS : 0);
    return () => {
      // Runs before the next search and when the dialog closes. The flag silences a search that is
      // already under way, and clearing the timer stops one that has not begun.
      isNewest = false;
      clearTimeout(timer);
    };
  }, [query, game]);
  return { result, loading, problem };
}
