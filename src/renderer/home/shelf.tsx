import { Segmented } from "../kit/segmented.tsx";
import { GameList, type GameListActions } from "./game-list.tsx";
import type { HomeState, HomeStore } from "./home-store.ts";
import styles from "./shelf.module.css";

const SORTS = [
  { value: "recent", label: "Recent", title: "The latest changed first" },
  { value: "name", label: "Name", title: "A to Z" },
] as const;

/** All games that aren't archived, as boxes on a shelf. */
export function Shelf({ home, state, actions }: { home: HomeStore; state: HomeState; actions: GameListActions }) {
  const { games, shown, archived, archivedOpen, query, sort } = state;
  const searched = query.trim();
  const all = games?.filter((game) => !game.archived).length ?? 0;
  return (
    <div className={styles.shelf}>
      <header className={styles.header}>
        <h2 className={styles.title}>All games</h2>
        <span className={styles.count}>{searched ? `${shown.length} of ${all}` : all}</span>
        <Segmented size="sm" value={sort} options={SORTS} onChange={home.sortBy} />
      </header>
      {shown.length > 0 ? (
        <GameList label="All games" look="tiles" games={shown} state={state} actions={actions} />
      ) : searched ? (
        <p className={styles.nothing}>
          No games match “{searched}”
          {archived.length > 0 &&
            `, but ${archived.length === 1 ? "an archived one does" : `${archived.length} archived ones do`}`}
          .{" "}
          <button type="button" className={styles.link} onClick={() => home.search("")}>
            Clear the search
          </button>
        </p>
      ) : (
        <p className={styles.nothing}>
          Every game is archived.{" "}
          {!archivedOpen && (
            <button type="button" className={styles.link} onClick={() => home.showArchived(true)}>
              Show them
            </button>
          )}
        </p>
      )}
    </div>
  );
}
