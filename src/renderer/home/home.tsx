/*
 * Shows the user's games and turns clicks, keys and menu choices into calls of one home store,
 * which lives as long as this component. The store's state is read here and passed down to the
 * sidebar, the banner of the selected game and the shelf. Effects keep it fresh: the games and the
 * account are listed again when the window gets the focus, unsaved changes are looked up on a
 * timer, and news of covers leads to a new list. The open menu, the question about a cover and
 * whether the banner is in sight are kept here, outside the store.
 */
import { useEffect, useMemo, useReducer, useRef, useState } from "react";
import { useStore } from "zustand";
import type { GameListing } from "../../shared/games.ts";
import { followApprovals } from "../chat/news.ts";
import { Button } from "../kit/buttons.tsx";
import { focusItem, itemAt } from "../kit/items.ts";
import { Logo } from "../kit/labels.tsx";
import { keyName, useKeys } from "../kit/layers.tsx";
import { PointMenu } from "../kit/overlays/panels.tsx";
import { Page } from "../kit/page.tsx";
import { TRASH } from "../window/platform.ts";
import { useSettings } from "../window/settings.ts";
import { confirm } from "../window/telling.ts";
import { Banner } from "./banner.tsx";
import { covers } from "./covers.ts";
import { doingOf, Shelf } from "./game-list.tsx";
import { GameMenuItems } from "./game-menu.tsx";
import styles from "./home.module.css";
import { createHomeStore, findGame, type HomeState, type HomeStore, NEW_GAME } from "./home-store.ts";
import { titleOf } from "./library.ts";
import { Sidebar } from "./sidebar.tsx";

/** How late "5 min ago" may come, and that a game is saved. */
const LOOK_MS = 10_000;

type HomeProps = {
  /** The folder that the games are in. */
  projectsDir: string;
  /** Both are over when the studio can show the game, and fail with the reason why it can't. */
  onOpen(id: string): Promise<unknown>;
  onNew(): Promise<unknown>;
};

/** What the window shows while no game is open: the user's games. */
export function Home({ projectsDir, onOpen, onNew }: HomeProps) {
  // Created once, on the first render, so the store goes on using the onOpen and onNew it was
  // given then.
  const [home] = useState(() =>
    createHomeStore({
      projects: plumora.projects,
      open: onOpen,
      create: onNew,
      play: plumora.project.playNative,
    }),
  );
  const state = useStore(home);
  // Holds the id and not the game, which is looked up on each render. The menu thus shows the game
  // as it is now, and isn't drawn once the game has left the list.
  const [menu, setMenu] = useState<{ id: string; x: number; y: number }>();
  const search = useRef<HTMLInputElement>(null);
  const page = useRef<HTMLElement>(null);
  const [bannerInSight, setBannerInSight] = useState(true);

  // The game whose banner asks what a new cover is to show. As an id it belongs to one game, so
  // the banner of another doesn't ask.
  const [asking, setAsking] = useState<string>();

  useEffect(
    () =>
      covers.subscribe(({ last }, before) => {
        // Other changes of the covers arrive here too; only a new last event matters. The
        // unsubscribing function that subscribe returns is the effect's cleanup.
        if (!last || last === before.last) return;
        if (last.isOver) void home.list();
        else home.forgetError(last.id); // or it would hide what becomes of the cover
      }),
    [home],
  );

  // Calls nothing now: leave is returned as the cleanup, so it runs when home goes off the screen.
  // Without it a fetch that ends later would still open its game.
  useEffect(() => home.leave, [home]);

  // The count itself is never read; raising it makes home render again, so that times told
  // relative to now move on.
  const [, drawAgain] = useReducer((times: number) => times + 1, 0);
  useEffect(() => {
    // The interval's first turn comes only after LOOK_MS, so the first look is taken at once.
    void home.listUnsaved();
    const timer = setInterval(() => {
      drawAgain();
      void home.listUnsaved();
    }, LOOK_MS);
    return () => clearInterval(timer);
  }, [home]);

  const isSignedIn = useSettings().account !== null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another account holds other games
  useEffect(() => {
    // The effect doesn't read isSignedIn but depends on it, so signing in or out asks anew.
    // Requests may overlap, since the store takes the answer to the latest one.
    void home.listAccount();
    window.addEventListener("focus", home.listAccount);
    return () => window.removeEventListener("focus", home.listAccount);
  }, [home, isSignedIn]);

  useEffect(followApprovals, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another folder holds other games
  useEffect(() => {
    void home.list();
    // The store's function is passed as it is: it ignores the event, needs no "this", and being
    // the same reference can be removed again.
    window.addEventListener("focus", home.list);
    return () => window.removeEventListener("focus", home.list);
  }, [home, projectsDir]);

  async function askToDelete(id: string): Promise<void> {
    const game = findGame(home.getState(), id);
    if (!game) return;
    const yes = await confirm({
      title: `Move “${titleOf(game)}” to the ${TRASH}?`,
      lines: ["its design, art, levels and builds go with it"],
      note: `${inAccount(game)}You can put it back from the ${TRASH}.`,
      confirm: `Move to ${TRASH}`,
      danger: true,
    });
    // Nothing is deleted before the answer. Whether it worked is the store's business, which puts
    // a failure at the game.
    if (yes) await home.delete(id);
  }

  // Finding the action and running it are separate, so the browser's own handling is stopped only
  // for keys that do something here.
  useKeys((event) => {
    const act = actionOf(event);
    if (!act) return;
    event.preventDefault();
    act();
  });

  /** What a key does, wherever the focus is on home. */
  function actionOf(event: KeyboardEvent): (() => void) | undefined {
    const { key } = event;
    const target = event.target as Element;
    const isHeld = event.metaKey || event.ctrlKey;
    if (isHeld && !event.shiftKey && !event.altKey) {
      // These two come before the check for text fields below, so they also work while the user
      // types in the search field.
      if (keyName(event) === "n") return home.create;
      if (keyName(event) === "f") return () => search.current?.select();
    }
    // A list that doesn't hold the selected game can have the focus on another one.
    const game = target.closest<HTMLElement>("[data-game]")?.dataset.game;
    // The game with the focus goes before the selected one: with a selected and the focus on b,
    // Enter opens b.
    const current = game ?? home.getState().selected;
    // In a field the keys belong to the text; otherwise Delete while searching would ask to delete
    // a game.
    if (!current || target.closest("input, textarea, select, [contenteditable]")) return undefined;

    // Enter or the space bar on a focused button or link presses that one, unless it is part of a
    // game's own element.
    if ((key === "Enter" || key === " ") && !game && target.closest("button, a")) return undefined;
    if (key === "Enter") return () => home.open(current);
    // Has to stand before the next check, which turns away held keys and would swallow Backspace
    // with the meta key.
    if (key === "Delete" || (key === "Backspace" && event.metaKey)) return () => askToDelete(current);
    if (isHeld || event.altKey) return undefined;

    // Moves within the list that has the focus, or else within the first one on the page, so the
    // keys also work when nothing in a list is focused.
    const list = target.closest("[data-games]") ?? page.current?.querySelector("[data-games]");
    const next = list && itemAt(key, list);
    if (!next?.dataset.game) return undefined;
    const { game: id } = next.dataset;
    // Selection and focus move together. If only the selection did, the next key would start from
    // the old game, as the focused one is looked at first.
    return () => {
      home.select(id);
      focusItem(next);
    };
  }

  // Stays the same object while the store does, also across the renders that the timer causes.
  const actions = useMemo(
    () => ({
      select: home.select,
      open: home.open,
      // The selection comes along, so the banner shows the game that the menu is about.
      openMenu(id: string, x: number, y: number) {
        home.select(id);
        setMenu({ id, x, y });
      },
    }),
    [home],
  );

  // Null and empty differ: null means that no list has come yet and shows the placeholder or the
  // failure, while an empty list invites the user to make a first game.
  const { games } = state;
  const game = findGame(state, state.selected);
  const inMenu = findGame(state, menu?.id ?? null);
  // An unarchived game may have no value here at all: undefined becomes true and archives it, true
  // becomes false and brings it back.
  const toggleArchive = ({ id, archived }: GameListing) => void home.archive(id, !archived);

  return (
    <div className={styles.home}>
      <Sidebar home={home} state={state} actions={actions} search={search} />
      <Page ref={page} className={styles.main}>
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
            notSaved={state.notSaved[game.id]}
            asking={asking === game.id}
            onAsk={(open) => setAsking(open ? game.id : undefined)}
            onPlay={() => home.play(game.id)}
            onOpen={() => home.open(game.id)}
            onUnarchive={() => toggleArchive(game)}
            onReveal={() => home.reveal(game.id)}
            onMenu={(x, y) => actions.openMenu(game.id, x, y)}
            onSight={setBannerInSight}
          />
        )}
        {games && games.length > 0 && (
          <Shelf home={home} state={state} actions={actions} chosen={bannerInSight ? undefined : game} />
        )}
      </Page>
      {menu && inMenu && (
        <PointMenu point={menu} width={280} onClose={() => setMenu(undefined)}>
          <GameMenuItems
            game={inMenu}
            close={() => setMenu(undefined)}
            onPlay={() => home.play(inMenu.id)}
            onOpen={() => home.open(inMenu.id)}
            onCover={() => requestAnimationFrame(() => setAsking(inMenu.id))} // the menu gives the focus back first
            onKeep={isSignedIn && !inMenu.kept ? () => home.keep(inMenu.id) : undefined}
            onReveal={() => home.reveal(inMenu.id)}
            onArchive={() => toggleArchive(inMenu)}
            onDelete={() => askToDelete(inMenu.id)}
          />
        </PointMenu>
      )}
    </div>
  );
}

/** What is left of a game that is deleted here. */
function inAccount({ kept, halfSent }: GameListing): string {
  // Checked before kept, so a copy that isn't complete is never described as one the account has.
  // Both texts end in a space because another sentence follows in the note.
  if (halfSent) return "It's still being sent to your account, which doesn't have all of it yet. ";
  return kept ? "Your account keeps its design and pictures, not its code, sounds and chats. " : "";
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

/**
 * While a new game is being made the button is busy, and the store ignores further presses until
 * that has failed.
 */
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
