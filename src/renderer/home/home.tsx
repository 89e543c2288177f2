import { useEffect, useMemo, useRef, useState } from "react";
import { useStore } from "zustand";
import type { GameListing } from "../../shared/games.ts";
import { Button } from "../kit/button.tsx";
import { Logo } from "../kit/logo.tsx";
import { PointMenu } from "../kit/overlays/point-menu.tsx";
import { TRASH } from "../kit/platform.ts";
import { confirm } from "../state/questions.ts";
import { Banner } from "./banner.tsx";
import { doingOf } from "./game-list.tsx";
import { GameMenuItems } from "./game-menu.tsx";
import styles from "./home.module.css";
import { createHomeStore, findGame, type HomeState, type HomeStore, NEW_GAME } from "./home-store.ts";
import { Shelf } from "./shelf.tsx";
import { Sidebar } from "./sidebar.tsx";
import { focusGame, useHomeKeys } from "./use-home-keys.ts";
import { titleOf } from "./words.ts";

type HomeProps = {
  /** The folder that the games are in. */
  projectsDir: string;
  /** Both are over when the studio can show the game, and fail with the reason why it can't. */
  onOpen(id: string): Promise<unknown>;
  onNew(): Promise<unknown>;
};

/** What the window shows while no game is open: the user's games. */
export function Home({ projectsDir, onOpen, onNew }: HomeProps) {
  const [home] = useState(() => createHomeStore({ projects: plumora.projects, open: onOpen, create: onNew }));
  const state = useStore(home);
  const [menu, setMenu] = useState<{ id: string; x: number; y: number }>();
  const search = useRef<HTMLInputElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another folder holds other games
  useEffect(() => {
    void home.list();
    window.addEventListener("focus", home.list);
    return () => window.removeEventListener("focus", home.list);
  }, [home, projectsDir]);

  const { selected, query, games } = state;
  const here = games !== null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: these are what can put the selected game out of sight
  useEffect(() => {
    if (!here) return;
    for (const card of document.querySelectorAll(`[data-game="${selected}"]`))
      card.scrollIntoView({ block: "nearest" });
  }, [selected, query, here]);

  async function askToDelete(id: string): Promise<void> {
    const game = findGame(home.getState(), id);
    if (!game) return;
    keepFocus(); // a closing dialog gives the focus back, and to the search field when nothing had it
    const yes = await confirm({
      title: `Move “${titleOf(game)}” to the ${TRASH}?`,
      lines: ["its design, art, levels and builds go with it"],
      note: `You can put it back from the ${TRASH}.`,
      confirm: `Move to ${TRASH}`,
      danger: true,
    });
    if (yes) await home.delete(id).then(keepFocus);
  }

  /** Gives the selected game the keyboard focus when nothing has it: a card that leaves takes it along. */
  function keepFocus(): void {
    const { selected } = home.getState();
    if (selected && document.activeElement === document.body) focusGame("tiles", selected);
  }

  useHomeKeys({ home, goToSearch: () => search.current?.select(), askToDelete });

  const actions = useMemo(
    () => ({
      select: home.select,
      open: home.open,
      openMenu(id: string, x: number, y: number) {
        home.select(id);
        setMenu({ id, x, y });
      },
    }),
    [home],
  );

  const game = findGame(state, selected);
  const inMenu = findGame(state, menu?.id ?? null);
  const toggleArchive = ({ id, archived }: GameListing) => void home.archive(id, !archived).then(keepFocus);

  return (
    <div className={styles.home}>
      <Sidebar home={home} state={state} actions={actions} search={search} />
      <main className={styles.main}>
        {state.listError && (
          <div role="alert" className={styles.failure} data-alone={!games}>
            <p>{state.listError}</p>
            <Button size="sm" onClick={home.list}>
              Try again
            </Button>
          </div>
        )}
        {!games && !state.listError && <Loading />}
        {games?.length === 0 && <FirstGame home={home} state={state} />}
        {game && (
          <Banner
            game={game}
            doing={doingOf(state, game.id)}
            error={state.errors[game.id]}
            onOpen={() => home.open(game.id)}
            onUnarchive={() => toggleArchive(game)}
            onReveal={() => home.reveal(game.id)}
            onMenu={(x, y) => actions.openMenu(game.id, x, y)}
          />
        )}
        {games && games.length > 0 && <Shelf home={home} state={state} actions={actions} />}
      </main>
      {menu && inMenu && (
        <PointMenu point={menu} onClose={() => setMenu(undefined)}>
          <GameMenuItems
            game={inMenu}
            close={() => setMenu(undefined)}
            onOpen={() => home.open(inMenu.id)}
            onReveal={() => home.reveal(inMenu.id)}
            onArchive={() => toggleArchive(inMenu)}
            onDelete={() => askToDelete(inMenu.id)}
          />
        </PointMenu>
      )}
    </div>
  );
}

function Loading() {
  return (
    <div aria-busy className={styles.loading}>
      <div className={styles.loadingBanner} />
      <div className={styles.loadingTiles}>
        {[1, 2, 3, 4, 5].map((tile) => (
          <div key={tile} />
        ))}
      </div>
    </div>
  );
}

function FirstGame({ home, state }: { home: HomeStore; state: HomeState }) {
  return (
    <div className={styles.first}>
      <Logo className={styles.logo} />
      <h1>Make your first game</h1>
      <p>
        Tell your AI what you'd like to play. It designs the game with you, its art is drawn, and it's built into a game
        that shows up here, ready to play.
      </p>
      <Button size="lg" variant="primary" busy={state.going === NEW_GAME} onClick={home.create}>
        New game
      </Button>
      {state.newGameError && (
        <p role="alert" className={styles.error}>
          {state.newGameError}
        </p>
      )}
    </div>
  );
}
