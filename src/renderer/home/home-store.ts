import { createStore } from "zustand/vanilla";
import type { AccountGame, AccountGames } from "../../shared/account.ts";
import type { Bridge, Done } from "../../shared/bridge.ts";
import type { GameListing } from "../../shared/games.ts";
import { readStored, writeStored } from "../window/stored.ts";
import { say } from "../window/telling.ts";
import { because, plainError, quoted } from "../window/words.ts";
import { afterRemoving, keepSelection, type Library, libraryOf, type Sort, titleOf } from "./library.ts";

const SORT = "plumora.home.sort";
const SELECTED = "plumora.home.selected";
const ARCHIVED = "plumora.home.archived";

export const NEW_GAME = Symbol("a new game");

export type HomeState = Library & {
  /** Nothing until the first list has come. */
  games: GameListing[] | null;
  listError?: string;
  query: string;
  sort: Sort;
  archivedOpen: boolean;
  selected: string | null;
  /** The game that was asked for last and isn't on screen yet. */
  going?: string | typeof NEW_GAME;
  newGameError?: string;
  /** The games that are being started, each in a window of its own. */
  starting: ReadonlySet<string>;
  /** The games on their way to the trash. */
  deleting: ReadonlySet<string>;
  /** The games on their way to the account. */
  sending: ReadonlySet<string>;
  /** What the account keeps; nothing while nobody is signed in. */
  account?: AccountGames;
  /** The account's game that is being brought here. */
  fetching?: string;
  /** What went wrong last with a game, by its id. */
  errors: Readonly<Record<string, string | undefined>>;
  /** Why the latest changes of an open game aren't on the disk yet, by its id. */
  notSaved: Readonly<Record<string, string | undefined>>;
};

export type HomeRequests = {
  projects: Pick<
    Bridge["projects"],
    "list" | "unsaved" | "archive" | "delete" | "reveal" | "accountGames" | "keepInAccount" | "fetchFromAccount"
  >;
  /** Both are over when the studio can show the game, and fail with the reason why it can't. */
  open(id: string): Promise<unknown>;
  create(): Promise<unknown>;
  play(id: string): Promise<Done>;
};

export type HomeStore = ReturnType<typeof createHomeStore>;

/** What home shows and does, for as long as it is on screen. */
export function createHomeStore({ projects, open, create, play }: HomeRequests) {
  const store = createStore<HomeState>(() => ({
    games: null,
    shown: [],
    archived: [],
    query: "",
    sort: readStored(SORT) === "name" ? "name" : "recent",
    archivedOpen: readStored(ARCHIVED) === "open",
    selected: readStored(SELECTED),
    starting: new Set(),
    deleting: new Set(),
    sending: new Set(),
    errors: {},
    notSaved: {},
  }));
  const { getState: get, setState: set } = store;
  let isLeft = false;
  let listsAsked = 0;
  let accountAsked = 0;

  /** Every change to the games or to what is listed goes through here, so that a selected game is always there. */
  function change(changes: Partial<HomeState>): void {
    const next = { ...get(), ...changes };
    if (next.games) {
      Object.assign(next, libraryOf(next.games, next.query, next.sort));
      next.selected = keepSelection(next.selected, next.games, listed(next), next.query);
    }
    if (next.selected && next.selected !== get().selected) writeStored(SELECTED, next.selected);
    set(next);
  }

  function select(id: string): void {
    if (id !== get().selected) change({ selected: id });
  }

  function setError(id: string, error: string | undefined): void {
    set({ errors: { ...get().errors, [id]: error } });
  }

  /** The errors of a game are read beside its buttons, so it is selected again if the user has gone on. */
  function showError(id: string, error: string): void {
    setError(id, error);
    select(id);
  }

  async function list(): Promise<void> {
    const number = ++listsAsked;
    try {
      const games = await projects.list({ includeDamaged: true });
      if (number === listsAsked) change({ games, listError: undefined });
    } catch (error) {
      if (number === listsAsked) set({ listError: because("Couldn't read your games", plainError(error)) });
    }
  }

  /** A game that was left stays open until its changes are on the disk, and home is where the user would miss them. */
  async function listUnsaved(): Promise<void> {
    const games = await projects.unsaved().catch(() => undefined); // what is known stays
    const behind = games?.filter(({ isComing }) => !isComing);
    if (behind) set({ notSaved: Object.fromEntries(behind.map(({ id, reason }) => [id, `Not saved yet: ${reason}`])) });
  }

  /** What the account keeps besides. A failed request leaves what is known. */
  async function listAccount(): Promise<void> {
    const number = ++accountAsked;
    const account = await projects.accountGames().catch(() => get().account);
    if (number === accountAsked) set({ account: account?.signedIn ? account : undefined });
  }

  async function openGame(id: string): Promise<void> {
    if (get().going === id || get().deleting.has(id)) return;
    select(id);
    const game = findGame(get(), id);
    if (game?.error) return; // its banner says why it can't be opened
    setError(id, undefined);
    set({ going: id });
    try {
      await open(id);
    } catch (error) {
      if (get().going === id) set({ going: undefined });
      setError(id, because("Couldn't open it", plainError(error)));
      await list(); // it may be damaged, or gone, and with it the place where the reason stands
      if (game && !findGame(get(), id))
        say(`${quoted(titleOf(game))} isn't there any more: it was deleted or moved.`, "warn");
    }
  }

  return {
    ...store,
    /** Home is off the screen: what it has begun goes on, but leads the user nowhere any more. */
    leave(): void {
      isLeft = true;
    },

    list,
    listUnsaved,
    listAccount,
    select,

    search(query: string): void {
      change({ query });
    },

    sortBy(sort: Sort): void {
      writeStored(SORT, sort);
      change({ sort });
    },

    showArchived(archivedOpen: boolean): void {
      writeStored(ARCHIVED, archivedOpen ? "open" : "closed");
      change({ archivedOpen });
    },

    open: openGame,

    async play(id: string): Promise<void> {
      if (get().starting.has(id)) return;
      setError(id, undefined);
      set({ starting: new Set([...get().starting, id]) });
      const failed = await failureOf(() => play(id));
      set({ starting: new Set([...get().starting].filter((other) => other !== id)) });
      if (failed) showError(id, failed.reason || "The game didn't start.");
    },

    /** Something is tried anew that tells of its own errors. */
    forgetError: (id: string) => setError(id, undefined),

    async create(): Promise<void> {
      if (get().going === NEW_GAME) return;
      set({ going: NEW_GAME, newGameError: undefined });
      try {
        await create();
        // Coming back then selects what changed last: the new game.
        if (get().going === NEW_GAME) writeStored(SELECTED, "");
      } catch (error) {
        if (get().going === NEW_GAME) set({ going: undefined });
        set({ newGameError: because("Couldn't make a new game", plainError(error)) });
      }
    },

    async archive(id: string, archived: boolean): Promise<void> {
      setError(id, undefined);
      const failed = await failureOf(() => projects.archive(id, archived));
      if (failed) return showError(id, because(`Couldn't ${archived ? "archive" : "unarchive"} it`, failed.reason));
      const { games, shown, selected } = get();
      const next = archived && selected === id ? afterRemoving(shown, id)?.id : undefined;
      change({
        games: games?.map((game) => (game.id === id ? { ...game, archived: archived || undefined } : game)) ?? null,
        selected: next ?? selected,
      });
      await list();
    },

    async delete(id: string): Promise<void> {
      if (get().deleting.has(id)) return;
      setError(id, undefined);
      set({ deleting: new Set([...get().deleting, id]) });
      const failed = await failureOf(() => projects.delete(id));
      set({ deleting: new Set([...get().deleting].filter((other) => other !== id)) });
      if (failed) return showError(id, failed.reason || "Couldn't delete it.");
      const { games, selected } = get();
      const next = selected === id ? (afterRemoving(listed(get()), id)?.id ?? null) : selected;
      change({ games: games?.filter((game) => game.id !== id) ?? null, selected: next });
      await list();
    },

    /** From then on the account has a copy, which is kept in step. */
    async keep(id: string): Promise<void> {
      if (get().sending.has(id)) return;
      setError(id, undefined);
      set({ sending: new Set([...get().sending, id]) });
      const failed = await failureOf(() => projects.keepInAccount(id));
      set({ sending: new Set([...get().sending].filter((other) => other !== id)) });
      if (failed) showError(id, because("Couldn't keep it in your account", failed.reason));
      await Promise.all([list(), listAccount()]);
    },

    /** Brings a game of the account to this computer, and opens it unless the user has gone on meanwhile. */
    async fetch({ id, name }: AccountGame): Promise<void> {
      if (get().fetching !== undefined) return;
      set({ fetching: id });
      try {
        const game = await projects.fetchFromAccount(id);
        await list();
        void listAccount();
        set({ fetching: undefined });
        if (!isLeft && get().going === undefined) await openGame(game.id);
      } catch (error) {
        const { account } = get();
        const problem = `Couldn't bring ${name} here: ${plainError(error)}`;
        set({ fetching: undefined, account: account && { ...account, error: problem } });
      }
    },

    async reveal(id: string): Promise<void> {
      setError(id, undefined);
      try {
        await projects.reveal(id);
      } catch (error) {
        showError(id, because("Couldn't show its folder", plainError(error)));
      }
    },
  };
}

/** The games that the sidebar lists, from top to bottom. */
function listed({ shown, archived, archivedOpen }: HomeState): GameListing[] {
  return archivedOpen ? [...shown, ...archived] : shown;
}

export function findGame({ games }: HomeState, id: string | null): GameListing | undefined {
  return games?.find((game) => game.id === id);
}

/** Why a request came to nothing, or nothing when it was carried out. */
async function failureOf(request: () => Promise<Done>): Promise<{ reason: string } | undefined> {
  try {
    const answer = await request();
    return answer.ok ? undefined : { reason: answer.error };
  } catch (error) {
    return { reason: plainError(error) };
  }
}
