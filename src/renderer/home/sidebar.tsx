import { ChevronRight, Plus, Search, X } from "lucide-react";
import { type KeyboardEvent, type RefObject, useRef } from "react";
import { Button, IconButton } from "../kit/buttons.tsx";
import { fieldCls } from "../kit/fields/text-fields.tsx";
import { focusItem, itemAt } from "../kit/items.ts";
import { Kbd, Logo, SectionLabel } from "../kit/labels.tsx";
import { MOD } from "../window/platform.ts";
import { GameList, type GameListActions } from "./game-list.tsx";
import { type HomeState, type HomeStore, NEW_GAME } from "./home-store.ts";
import styles from "./sidebar.module.css";

type SidebarProps = {
  home: HomeStore;
  state: HomeState;
  actions: GameListActions;
  search: RefObject<HTMLInputElement | null>;
};

export function Sidebar({ home, state, actions, search }: SidebarProps) {
  const { games, shown, archived, archivedOpen, query, going, newGameError } = state;
  const searching = query.trim() !== "";
  const lists = useRef<HTMLDivElement>(null);

  function onSearchKey(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return; // Enter and Escape belong to the input method
    const first = lists.current && itemAt("Home", lists.current);
    if (event.key === "Escape" && query) home.search("");
    else if ((event.key === "Enter" || event.key === "ArrowDown") && first?.dataset.game) {
      home.select(first.dataset.game);
      focusItem(first);
    } else return;
    event.preventDefault();
  }

  return (
    <nav aria-label="Your games" className={styles.sidebar}>
      <div className={styles.brand}>
        <Logo className={styles.logo} />
        Plumora Engine
      </div>
      <div className={styles.search}>
        <Search />
        <input
          ref={search}
          className={fieldCls}
          placeholder="Search games"
          aria-label="Search games"
          spellCheck={false}
          value={query}
          onChange={(event) => home.search(event.target.value)}
          onKeyDown={onSearchKey}
        />
        {query && (
          <IconButton
            icon={X}
            size="xs"
            label="Clear the search"
            onClick={() => {
              home.search("");
              search.current?.focus();
            }}
          />
        )}
      </div>
      <div ref={lists} className={styles.lists}>
        <div className={styles.heading}>
          <SectionLabel>Games</SectionLabel>
          {games && <span className={styles.count}>{games.filter((game) => !game.archived).length}</span>}
        </div>
        <GameList label="Games" look="rows" games={shown} state={state} actions={actions} />
        {games && games.length > 0 && searching && shown.length + archived.length === 0 && (
          <p className={styles.nothing}>No game is called that.</p>
        )}
        {archived.length > 0 && (
          <>
            <button
              type="button"
              className={styles.toggle}
              aria-expanded={archivedOpen}
              onClick={() => home.showArchived(!archivedOpen)}
            >
              <ChevronRight className={styles.chevron} />
              <SectionLabel>Archived</SectionLabel>
              <span className={styles.count}>{archived.length}</span>
            </button>
            {archivedOpen && (
              <GameList label="Archived games" look="rows" games={archived} state={state} actions={actions} />
            )}
          </>
        )}
      </div>
      <div className={styles.foot}>
        {newGameError && games?.length !== 0 && (
          <p role="alert" className={styles.error}>
            {newGameError}
          </p>
        )}
        <Button icon={Plus} busy={going === NEW_GAME} className={styles.newGame} onClick={home.create}>
          New game
          <Kbd>{MOD}N</Kbd>
        </Button>
      </div>
    </nav>
  );
}
