import { ChevronRight, CloudDownload, Plus, Search, TriangleAlert, X } from "lucide-react";
import { type KeyboardEvent, type RefObject, useEffect, useRef, useState } from "react";
import { useStore } from "zustand";
import type { GodotStatus } from "../../shared/games.ts";
import { Button, IconButton } from "../kit/buttons.tsx";
import { fieldCls } from "../kit/fields/text-fields.tsx";
import { focusItem, itemAt, takeOver } from "../kit/items.ts";
import { Kbd, Logo, SectionLabel, Spinner, Words } from "../kit/labels.tsx";
import { AccountMenu } from "../settings/account-menu.tsx";
import { setupReport } from "../settings/setup-state.ts";
import { openSettings, openSetup } from "../window/dialogs.ts";
import { MOD, PLATFORM } from "../window/platform.ts";
import { useSettings } from "../window/settings.ts";
import { say } from "../window/telling.ts";
import { plainError } from "../window/words.ts";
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

  /** Where one goes on who comes back from a game, or has archived the last one. */
  const start = games && (shown.length > 0 ? "[aria-selected=true]" : "[aria-expanded]");
  useEffect(() => {
    if (start) takeOver(lists.current?.querySelector<HTMLElement>(start));
  }, [start]);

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
        <AccountGames home={home} state={state} />
      </div>
      <div className={styles.foot}>
        <Notices />
        {newGameError && games?.length !== 0 && (
          <p role="alert" className={styles.error}>
            {newGameError}
          </p>
        )}
        <Button icon={Plus} busy={going === NEW_GAME} className={styles.newGame} onClick={home.create}>
          New game
          <Kbd>{MOD}N</Kbd>
        </Button>
        <hr className={styles.line} />
        <AccountMenu />
      </div>
    </nav>
  );
}

/** What the user's account keeps and this computer hasn't yet. */
function AccountGames({ home, state }: { home: HomeStore; state: HomeState }) {
  const { account, fetching } = state;
  const games = account?.games.filter(({ here }) => here === null) ?? [];
  if (games.length === 0 && !account?.error) return null;
  return (
    <section aria-label="In your account" className={styles.account}>
      <div className={styles.heading}>
        <SectionLabel>In your account</SectionLabel>
      </div>
      {games.map((game) => (
        <button
          key={game.id}
          type="button"
          title={`Bring ${game.name} to this computer and open it`}
          disabled={fetching !== undefined}
          className={styles.away}
          onClick={() => home.fetch(game)}
        >
          {fetching === game.id ? <Spinner /> : <CloudDownload />}
          <Words>{fetching === game.id ? "Bringing it here…" : game.name}</Words>
        </button>
      ))}
      {account?.error && (
        <p role="alert" className={styles.warning}>
          {account.error}
        </p>
      )}
    </section>
  );
}

/** What the studio still needs on this computer. */
function Notices() {
  const problems = useStore(setupReport, (report) => report?.problems ?? 0);
  const isSignedIn = useSettings().account !== null;
  return (
    <>
      {problems > 0 ? (
        <Button size="sm" icon={TriangleAlert} className={styles.notice} onClick={openSetup}>
          Setup: {problems} to fix
        </Button>
      ) : (
        !isSignedIn && (
          <Button size="sm" icon={TriangleAlert} className={styles.notice} onClick={openSettings}>
            Sign in for art
          </Button>
        )
      )}
      <EngineNotice />
    </>
  );
}

/** Where the game engine is, until it is there. */
function EngineNotice() {
  const [engine, setEngine] = useState<GodotStatus>();
  useEffect(() => {
    plumora.godot.status().then(setEngine, () => {}); // its next news comes by itself
    return plumora.onGodotStatus(setEngine);
  }, []);
  if (!engine || engine.ready) return null;
  const { installing, updating, progress, error } = engine;
  const share = installing && progress ? Math.floor((100 * progress.written) / progress.total) : undefined;
  const size = PLATFORM === "darwin" ? 190 : 110;
  return (
    <section aria-label="Game engine" className={styles.engine}>
      {updating ? "Game engine update" : "Game engine"}
      <p>
        {installing
          ? share === undefined
            ? "Preparing download…"
            : `Downloading ${share}%`
          : error
            ? `${updating ? "Update" : "Install"} failed: ${error}`
            : updating
              ? "A new version of the game engine downloads on the next build."
              : `The game engine (${size} MB) downloads on the first build.`}
      </p>
      {share !== undefined && <progress aria-label="Download" max={100} value={share} />}
      {!installing && (
        <Button size="xs" onClick={() => plumora.godot.install().then(setEngine, (e) => say(plainError(e), "warn"))}>
          {updating ? "Update now" : "Install now"}
        </Button>
      )}
    </section>
  );
}
