/*
 * Checks the home store against requests that are plain functions, with no window and no disk.
 * Most of the tests build a store that has already listed its games, call its methods and read its
 * state. Where the order of answers matters, a request is held back and answered or failed by
 * hand. Some tests change the very array that the list request returns, because the store lists
 * again after a deletion, an archiving or a failed opening.
 */
import { expect, test } from "vitest";
import type { GameListing } from "../../shared/games.ts";
import { notices } from "../window/telling.ts";
import { createHomeStore, type HomeRequests } from "./home-store.ts";

/**
 * The day goes behind a fixed zero, so it must be a single digit. A later day makes a more recent
 * game, which decides the order under the default sort.
 */
function game(id: string, day: number, more: Partial<GameListing> = {}): GameListing {
  return { id, title: `Game ${id}`, updatedAt: `2026-03-0${day}T10:00:00.000Z`, hasGame: false, ...more };
}

/** A request that is answered when the test says so. */
function held<Value>() {
  // One entry for each request, in the order they were made, so a test can answer the second
  // before the first.
  const calls: { answer(value: Value): void; fail(reason: string): void }[] = [];
  const request = () =>
    new Promise<Value>((resolve, reject) =>
      calls.push({ answer: resolve, fail: (reason) => reject(new Error(reason)) }),
    );
  return { calls, request };
}

/**
 * A timer runs after the promise callbacks that are already queued, so the store has dealt with an
 * answer by then. It is needed wherever a call was started with void and can't be awaited.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

async function homeOf(games: GameListing[], requests: Partial<HomeRequests & HomeRequests["projects"]> = {}) {
  // The three requests that aren't about projects are taken out by name; what remains replaces the
  // defaults below, one by one.
  const { open = async () => {}, create = async () => {}, play = async () => ({ ok: true }), ...projects } = requests;
  const home = createHomeStore({
    open,
    create,
    play,
    projects: {
      list: async () => games,
      archive: async () => ({ ok: true }),
      delete: async () => ({ ok: true }),
      reveal: async () => {},
      ...projects,
    } as HomeRequests["projects"],
  });
  // The first list has come before a test gets the store, so games are shown and one is selected
  // from the start.
  await home.list();
  return home;
}

/**
 * Days 4 to 1 put them in the order a, b, c, with the archived one in its own list.
 */
const [a, b, c, old] = [game("a", 4), game("b", 3), game("c", 2), game("old", 1, { archived: true })];

test("only the newest list of games counts, and a failed one leaves the games on screen", async () => {
  const lists = held<GameListing[]>();
  // Built by hand because homeOf waits for its first list, which here stays unanswered until the
  // test says so.
  const home = createHomeStore({
    open: async () => {},
    create: async () => {},
    play: async () => ({ ok: true }),
    projects: { list: lists.request } as never,
  });
  void home.list();
  void home.list();
  // The second request is answered first and counts, as its number is still the latest. The answer
  // to the first then comes with number 1 against 2 and is dropped, so b never shows up.
  lists.calls[1]?.answer([a]);
  await settled();
  lists.calls[0]?.answer([a, b]);
  await settled();
  expect(home.getState().shown).toEqual([a]);

  void home.list();
  lists.calls[2]?.fail("the folder is gone.");
  await settled();
  expect(home.getState()).toMatchObject({ shown: [a], listError: "Couldn't read your games: the folder is gone." });
});

test("a selected game is always there, and a found one stays selected after the search", async () => {
  const home = await homeOf([a, b, c, old]);
  const selected = () => home.getState().selected;
  expect(selected()).toBe("a");
  home.search("game c");
  expect(selected()).toBe("c");
  home.search("no such game");
  expect(selected()).toBe("c");
  home.search("");
  expect(selected()).toBe("c");
  // An archived game is listed only while its section is open. Closing the section takes "old" out
  // of the list, and the selection falls back to the first game.
  home.showArchived(true);
  home.select("old");
  home.showArchived(false);
  expect(selected()).toBe("a");
});

test("a game that leaves its list hands the selection to its neighbour, unless the user has gone on", async () => {
  const games = [a, b, c, old];
  const archiving = held<{ ok: true }>();
  const home = await homeOf(games, {
    archive: archiving.request,
    // The array behind the list request has to lose the game too, or the list that follows a
    // deletion would bring it back.
    delete: async (id) => {
      games.splice(
        games.findIndex((one) => one.id === id),
        1,
      );
      return { ok: true };
    },
  });
  home.select("b");
  await home.delete("b");
  expect(home.getState()).toMatchObject({ selected: "c", shown: [a, c] });

  // Not awaited: the user selects another game while the request is under way. When the answer
  // comes, c is no longer selected, so no neighbour is chosen and a stays.
  const archived = home.archive("c", true);
  home.select("a");
  // With b deleted the array is a, c, old, so index 1 is c. The list after archiving then agrees
  // with what the store has already shown.
  games[1] = { ...c, archived: true };
  archiving.calls[0]?.answer({ ok: true });
  await archived;
  expect(home.getState()).toMatchObject({ selected: "a", shown: [a] });

  // This empties the list of shown games. The selection then goes to an archived game, although
  // that section is closed.
  await home.delete("a");
  expect(home.getState().selected).toBe("c");
});

test("what fails is said at its game", async () => {
  const home = await homeOf([a, b, c, game("broken", 1, { error: "not JSON" })], {
    archive: async () => ({ ok: false, error: "the disk is full." }),
    delete: async () => ({ ok: false, error: "Close the game first." }),
    reveal: () => Promise.reject(new Error("")),
    open: () => Promise.reject(new Error("someone else has it open")),
    // An empty reason counts as none, so the store says a whole sentence of its own.
    play: async () => ({ ok: false, error: "" }),
    create: () => Promise.reject(new Error("the disk is full")),
  });
  const errorOf = (id: string) => home.getState().errors[id];
  await home.archive("b", true);
  // The selection started at a; showing the error moves it to b, where the reason can be read.
  expect([errorOf("b"), home.getState().selected]).toEqual(["Couldn't archive it: the disk is full.", "b"]);
  await home.delete("c");
  expect([errorOf("c"), home.getState().selected]).toEqual(["Close the game first.", "c"]);
  await home.reveal("c");
  expect(errorOf("c")).toBe("Couldn't show its folder: something went wrong.");
  await home.open("a");
  expect(errorOf("a")).toBe("Couldn't open it: someone else has it open.");
  await home.play("a");
  expect(errorOf("a")).toBe("The game didn't start.");
  await home.create();
  expect(home.getState().newGameError).toBe("Couldn't make a new game: the disk is full.");
});

test("a game that was left before it could be saved says so until it is; one that only waits for art doesn't", async () => {
  const unsaved = [
    { id: "a", title: "Game a", reason: "The disk is full." },
    { id: "b", title: "Game b", reason: "Still being made: Lamp.", isComing: true as const },
  ];
  const home = await homeOf([a, b], { unsaved: async () => unsaved });
  await home.listUnsaved();
  expect(home.getState().notSaved).toEqual({ a: "Not saved yet: The disk is full." });
  // Only the game that waits for art is left, and it is filtered out. The store replaces the whole
  // record each time, so the entry for a goes away with it.
  unsaved.shift();
  await home.listUnsaved();
  expect(home.getState().notSaved).toEqual({});
});

test("a game that turns out to be gone leaves the list, and the user reads why", async () => {
  const games = [a, b];
  const home = await homeOf(games, {
    // The game disappears before the failure is thrown, so the list that the store asks for next
    // no longer has it. The title in the notice comes from the listing found before opening.
    async open() {
      games.shift();
      throw new Error("no such folder");
    },
  });
  await home.open("a");
  expect(home.getState().shown).toEqual([b]);
  expect(notices.getState()?.text).toBe("“Game a” isn't there any more: it was deleted or moved.");
});

test("a held key or a double click makes one game, and opens one once", async () => {
  const creating = held<void>();
  const opening = held<void>();
  const home = await homeOf([a, b], { create: creating.request, open: opening.request });
  // The first call marks the new game as under way before it waits for anything, so the second
  // one, in the same tick, returns at once.
  void home.create();
  void home.create();
  expect(creating.calls).toHaveLength(1);

  // The second call for a is refused, but b is another game and takes over as the one being gone
  // to: three calls, two requests.
  void home.open("a");
  void home.open("a");
  void home.open("b");
  expect(opening.calls).toHaveLength(2);
  // The failure of a comes when b is already awaited. It is noted at a, and b stays the one under
  // way.
  opening.calls[0]?.fail("gone");
  await settled();
  expect(home.getState()).toMatchObject({ going: "b", errors: { a: "Couldn't open it: gone." } });
  // Now the failed game is the awaited one, so the mark is cleared and b can be asked for again,
  // as the third request.
  opening.calls[1]?.fail("gone");
  await settled();
  void home.open("b");
  expect(opening.calls).toHaveLength(3);
});

test("an account's game is fetched once and opened, and one that can't be stays in the list with the reason", async () => {
  const inAccount = { id: "g_one", name: "Tides", updatedAt: "2026-03-01T10:00:00.000Z", here: null };
  const fetching = held<{ id: string }>();
  const opened: string[] = [];
  const home = await homeOf([a, b], {
    accountGames: async () => ({ signedIn: true, games: [inAccount] }),
    fetchFromAccount: fetching.request as never,
    open: async (id) => void opened.push(id),
  });
  // The reason for a failed fetch is kept within the account's state, so the account has to be
  // known first.
  await home.listAccount();
  void home.fetch(inAccount);
  void home.fetch(inAccount);
  expect(fetching.calls).toHaveLength(1);
  fetching.calls[0]?.fail("the disk is full.");
  await settled();
  const account = { games: [inAccount], error: "Couldn't bring Tides here: the disk is full." };
  expect(home.getState()).toMatchObject({ account, fetching: undefined });

  void home.fetch(inAccount);
  // The fetched game has an id of its own here, and that one is opened, not the account's "g_one".
  fetching.calls[1]?.answer({ id: "b" });
  await settled();
  expect(opened).toEqual(["b"]);
});

test("a game that is fetched while the user goes on to another one doesn't take that one's place", async () => {
  const inAccount = { id: "g_one", name: "Tides", updatedAt: "2026-03-01T10:00:00.000Z", here: null };
  const fetching = held<{ id: string }>();
  const opened: string[] = [];
  const requests = {
    accountGames: async () => ({ signedIn: true, games: [inAccount] }),
    fetchFromAccount: fetching.request as never,
    open: async (id: string) => void opened.push(id),
  };
  const pressed = await homeOf([a, b], requests);
  void pressed.fetch(inAccount);
  // An opening that succeeds leaves the game marked as the one being gone to, and this mark keeps
  // the fetched game from opening over it.
  await pressed.open("a");
  const left = await homeOf([a, b], requests); // an AI app has opened a game, say
  void left.fetch(inAccount);
  left.leave();
  // Both homes share the held request, so there is one call from each, and neither may open b: one
  // has gone on to a, the other was left.
  for (const { answer } of fetching.calls) answer({ id: "b" });
  await settled();
  expect(opened).toEqual(["a"]);
});
