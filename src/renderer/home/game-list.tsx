import { CircleAlert } from "lucide-react";
import { memo, type ReactNode } from "react";
import type { GameListing } from "../../shared/games.ts";
import { TRASH } from "../kit/platform.ts";
import { CoverArt } from "./cover.tsx";
import styles from "./game-list.module.css";
import type { HomeState } from "./home-store.ts";
import { editedAgo, titleOf } from "./words.ts";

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
  const { selected, errors } = state;
  const Card = look === "rows" ? Row : Tile;
  // A list that doesn't hold the selected game must be reachable all the same.
  const tabStop = games.some(({ id }) => id === selected) ? selected : games[0]?.id;

  return (
    <div role="listbox" tabIndex={-1} aria-label={label} data-games={look} className={styles[look]}>
      {games.map((game) => (
        <Card
          key={game.id}
          game={game}
          selected={game.id === selected}
          tabStop={game.id === tabStop}
          doing={doingOf(state, game.id)}
          error={errors[game.id]}
          actions={actions}
        />
      ))}
    </div>
  );
}

/** What is being done with a game just now. */
export function doingOf({ going, deleting }: HomeState, id: string): string | undefined {
  if (deleting.has(id)) return `Moving to the ${TRASH}…`;
  return going === id ? "Opening…" : undefined;
}

type CardProps = {
  game: GameListing;
  selected: boolean;
  tabStop: boolean;
  doing: string | undefined;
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
  return (
    <button
      type="button"
      role="option"
      aria-selected={selected}
      aria-busy={doing !== undefined}
      tabIndex={tabStop ? 0 : -1}
      title={titleOf(game)}
      data-game={game.id}
      data-archived={game.archived}
      data-playable={game.hasGame || undefined}
      className={className}
      onClick={() => actions.select(game.id)}
      onDoubleClick={() => actions.open(game.id)}
      onContextMenu={(event) => {
        event.preventDefault();
        actions.openMenu(game.id, event.clientX, event.clientY);
      }}
    >
      {children}
    </button>
  );
}

const Row = memo(function Row(props: CardProps) {
  const { game, error } = props;
  return (
    <Card {...props} className={styles.row}>
      <span className={styles.rowCover}>
        <CoverArt game={game} size="row" />
      </span>
      <span className={styles.rowTitle}>{titleOf(game)}</span>
      {(error || game.error) && <CircleAlert className={styles.alert} aria-label="Something is wrong" />}
    </Card>
  );
});

const Tile = memo(function Tile(props: CardProps) {
  const { game, doing, error } = props;
  return (
    <Card {...props} className={styles.tile}>
      <span className={styles.tileCover}>
        <CoverArt game={game} size="tile" />
      </span>
      <span className={styles.tileTitle}>{titleOf(game)}</span>
      <span className={styles.facts}>
        {doing ?? (error ? <span className={styles.bad}>{error}</span> : <Facts game={game} />)}
      </span>
    </Card>
  );
});

function Facts({ game }: { game: GameListing }) {
  if (game.error) return <span className={styles.bad}>Can't be read</span>;
  return (
    <>
      {game.hasGame ? <span className={styles.good}>Playable</span> : "Not built yet"} · {editedAgo(game.updatedAt)}
    </>
  );
}
