/*
 * Lists games as rows or tiles and builds the shelf of all unarchived ones, with its count,
 * sorting and texts for an empty result. Home state comes in from above; a list works out for each
 * game what is being done with it, how long ago it was edited and which error it has, and gives
 * its card these as plain values. Both looks share one button that acts as an option of a listbox
 * and reports clicks, double clicks and context menus by the game's id. Waiting chats and covers
 * being drawn are read from their own stores further down.
 */
import { CircleAlert, Cloud } from "lucide-react";
import { memo, type ReactNode, useEffect, useRef } from "react";
import type { GameListing } from "../../shared/games.ts";
import { useWaits } from "../chat/news.ts";
import { Button, Segmented } from "../kit/buttons.tsx";
import { Words } from "../kit/labels.tsx";
import { TRASH } from "../window/platform.ts";
import { ago } from "../window/words.ts";
import { CoverArt } from "./cover.tsx";
import styles from "./game-list.module.css";
import type { HomeState, HomeStore } from "./home-store.ts";
import { damageOf, titleOf } from "./library.ts";

/**
 * `as const` keeps the values as the literals "recent" and "name" instead of widening them to
 * string.
 */
const SORTS = [
  { value: "recent", label: "Recent", title: "The latest changed first" },
  { value: "name", label: "Name", title: "A to Z" },
] as const;

type ShelfProps = {
  home: HomeStore;
  state: HomeState;
  actions: GameListActions;
  /** The selected game, while its banner is out of sight: the shelf's header stands in for it. */
  chosen: GameListing | undefined;
};

/** All games that aren't archived, as boxes on a shelf. */
export function Shelf({ home, state, actions, chosen }: ShelfProps) {
  // `games` can still be undefined, which counts as 0. A query of nothing but spaces is no search.
  // With 3 hits among 12 unarchived games the header reads "3 of 12", without a search just "12".
  const { games, shown, archived, archivedOpen, query, sort } = state;
  const searched = query.trim();
  const all = games?.filter((game) => !game.archived).length ?? 0;
  // An empty shelf has two explanations: a search that found nothing here, which also tells of
  // archived matches, or, without a search, that every game is archived. The shelf relies on its
  // parent not to show it when there are no games whatsoever.
  return (
    <div className={styles.shelf}>
      <header className={styles.header}>
        <h2 className={styles.heading}>All games</h2>
        <span className={styles.count}>{searched ? `${shown.length} of ${all}` : all}</span>
        {chosen && !chosen.error && (
          <div className={styles.chosen}>
            <Words className={styles.chosenTitle}>{titleOf(chosen)}</Words>
            <Button
              size="sm"
              variant="primary"
              busy={doingOf(state, chosen.id) !== undefined}
              onClick={() => home.open(chosen.id)}
            >
              Open
            </Button>
          </div>
        )}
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

/**
 * Each action takes the game's id, so one object serves all cards and needn't be made anew for
 * each.
 */
export type GameListActions = {
  select(id: string): void;
  open(id: string): void;
  openMenu(id: string, x: number, y: number): void;
};

type GameListProps = {
  label: string;
  look: "rows" | "tiles";
  games: readonly GameListing[];
  state: HomeState;
  actions: GameListActions;
};

/** Games to pick from. */
export function GameList({ label, look, games, state, actions }: GameListProps) {
  const { selected, errors, notSaved } = state;
  // `look` chooses the component here and the list's class below. The tab stop that follows is the
  // selected game if this list holds it, else the first game; an empty list has none.
  const Card = look === "rows" ? Row : Tile;
  // A list that doesn't hold the selected game must be reachable all the same.
  const tabStop = games.some(({ id }) => id === selected) ? selected : games[0]?.id;

  const list = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the search can put the selected game out of sight too
  useEffect(() => {
    // Finds nothing when the selected game is in another list, and then nothing scrolls. "nearest"
    // moves as little as needed, and not at all if the card is in full view.
    list.current?.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest" });
  }, [selected, state.query]);

  return (
    <div ref={list} role="listbox" tabIndex={-1} aria-label={label} data-games={look} className={styles[look]}>
      {games.map((game) => (
        <Card
          key={game.id}
          game={game}
          edited={ago(game.updatedAt)}
          selected={game.id === selected}
          tabStop={game.id === tabStop}
          doing={doingOf(state, game.id)}
          error={errors[game.id] ?? notSaved[game.id]}
          actions={actions}
        />
      ))}
    </div>
  );
}

/**
 * A constant because `Row` compares against it to tell sending from the other things being done.
 */
const SENDING = "Sending…";

/** What is being done with a game just now. */
export function doingOf({ going, starting, deleting, sending }: HomeState, id: string): string | undefined {
  // The order decides when several apply: a game that is both sent and started reads "Sending…",
  // and a deletion goes before everything. Undefined means idle, which callers test for to set
  // their busy state.
  if (deleting.has(id)) return `Moving to the ${TRASH}…`;
  if (sending.has(id)) return SENDING;
  if (starting.has(id)) return "Starting…";
  return going === id ? "Opening…" : undefined;
}

type CardProps = {
  game: GameListing;
  /** How long ago: a card that worked it out itself would go on showing what it was at first. */
  edited: string;
  selected: boolean;
  tabStop: boolean;
  doing: string | undefined;
  /**
   * The error of the last action with the game, else that it isn't saved. Damage to the game
   * itself is in `game.error`.
   */
  error: string | undefined;
  actions: GameListActions;
};

/** What both looks of a game share: one option of its list. */
function Card({
  game,
  selected,
  tabStop,
  doing,
  actions,
  className,
  children,
}: CardProps & { className?: string; children: ReactNode }) {
  // One card per list can be reached with Tab; the others have -1 and are focusable by click or
  // script. A double click sends two clicks first, so a game is selected before it is opened.
  // `data-playable` is left off for an unbuilt game, as React would write false out as "false".
  return (
    <button
      type="button"
      role="option"
      aria-selected={selected}
      aria-busy={doing !== undefined}
      tabIndex={tabStop ? 0 : -1}
      title={titleOf(game)}
      data-item
      data-game={game.id}
      data-archived={game.archived}
      data-playable={game.hasGame || undefined}
      className={className}
      onClick={() => actions.select(game.id)}
      onDoubleClick={() => actions.open(game.id)}
      onContextMenu={(event) => {
        // Keeps the browser's own menu away. The point is measured from the window's edge, and the
        // game isn't selected by this.
        event.preventDefault();
        actions.openMenu(game.id, event.clientX, event.clientY);
      }}
    >
      {children}
    </button>
  );
}

const WAITS = "Waits for you";

/**
 * `memo` compares props one by one, so a card is skipped as long as `game` and `actions` stay the
 * same objects; the other props are strings and booleans. A new `actions` object on each render
 * would draw every card again. `useWaits` still renders the row when its own answer changes.
 */
const Row = memo(function Row(props: CardProps) {
  const { game, doing, error } = props;
  const waits = useWaits(game.id);
  // A row spells out sending alone; anything else being done shows just as `aria-busy`. The cloud
  // needs a game that is kept and not half sent, and gives way to the text during sending. The
  // alert stands for either kind of error without telling which.
  return (
    <Card {...props} className={styles.row}>
      <span className={styles.rowCover}>
        <CoverArt game={game} size="row" />
      </span>
      <Words className={styles.rowTitle}>{titleOf(game)}</Words>
      {waits && <span className={styles.waits}>{WAITS}</span>}
      {doing === SENDING ? (
        <span className={styles.sending}>{doing}</span>
      ) : (
        game.kept && !game.halfSent && <Cloud className={styles.kept} aria-label="Kept in your account" />
      )}
      {(error || game.error) && <CircleAlert className={styles.alert} aria-label="Something is wrong" />}
    </Card>
  );
});

const Tile = memo(function Tile(props: CardProps) {
  // One line of facts has room for one message, so the first that applies wins: what is being
  // done, the last error, a waiting chat, then the plain facts. A game that waits and has an error
  // shows the error.
  const { game, edited, doing, error } = props;
  const waits = useWaits(game.id);
  return (
    <Card {...props} className={styles.tile}>
      <span className={styles.tileCover}>
        <CoverArt game={game} size="tile" />
      </span>
      <Words className={styles.tileTitle}>{titleOf(game)}</Words>
      <span className={styles.facts}>
        {doing ??
          (error ? (
            <span className={styles.bad}>{error}</span>
          ) : waits ? (
            <span className={styles.waits}>{WAITS}</span>
          ) : (
            <Facts game={game} edited={edited} />
          ))}
      </span>
    </Card>
  );
});

function Facts({ game, edited }: Pick<CardProps, "game" | "edited">) {
  // Damage replaces both facts, as whether it can be played and when it was edited matter less
  // than that it can't be read.
  if (game.error) return <span className={styles.bad}>{damageOf(game)}</span>;
  return (
    <>
      {game.hasGame ? <span className={styles.good}>Playable</span> : "Not built yet"} · {edited}
    </>
  );
}
