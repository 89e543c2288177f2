/*
 * Serves home: it lists, creates, opens, archives and deletes games, and matches them with those
 * kept in the user's account. Opening, creating and fetching all end in show, which records the
 * window's game that deleteGame later checks. Listing joins the store's folders with open sessions
 * whose changes couldn't be saved, so a game on a missing drive doesn't vanish. Expected failures
 * mostly come back as answers in plain words.
 */
import { execFile } from "node:child_process";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import type { AccountGames } from "../../shared/account.ts";
import type { Done } from "../../shared/bridge.ts";
import type { GameListing } from "../../shared/games.ts";
import { latestFirst } from "../../shared/latest-first.ts";
import { fetchAccountGame } from "../account/game-sync.ts";
import { gamesApi, signInFirst } from "../account/games-api.ts";
import { readSyncState } from "../account/ledger.ts";
import { watchOf } from "../account/sync-watch.ts";
import type { Deps } from "../app/deps.ts";
import { moveToTrash, showInFolder } from "../desktop/system.ts";
import { claimedTitle } from "../games/design-file.ts";
import { exists, inPlainWords } from "../games/files.ts";
import type { ProjectStore } from "../games/project-store.ts";
import { gameAppHome } from "../godot/builds/mac-app.ts";
import { atWorkOn, stopChatFirst } from "../partner/at-work.ts";
import { boolean, flags, gameId } from "./arguments.ts";

/** The games as a whole: what home shows and does. */
export function registerProjects(deps: Deps): void {
  const { bridge, settings, store, sessions, games, chatRuns } = deps;

  bridge.handle("projects:list", [flags("includeDamaged")], async (options) => {
    // Damaged and misnamed games are shown only on request; otherwise the listings that carry an
    // error are left out.
    if (options?.includeDamaged) return allGames(deps);
    return (await store.list()).filter((game) => game.error === undefined);
  });

  // Sets the window's game before closing unused chat runs, so both go by the game now shown. The
  // id is taken from the session, not from the argument.
  const show = async (id: string) => {
    const session = await sessions.refreshed(id);
    games.window = session.id;
    chatRuns.closeUnused(session.dir);
    return session.state();
  };
  bridge.handle("projects:create", [], async () => show(await store.create()));
  bridge.handle("projects:open", [gameId], show);

  bridge.handle("projects:close", [], () => {
    games.window = null;
    chatRuns.closeUnused();
  });

  bridge.handle("projects:unsaved", [], () => sessions.unsaved());

  bridge.handle("projects:reveal", [gameId], async (id) => showInFolder(await store.folderOf(id)));

  bridge.handle("projects:archive", [gameId, boolean("archived")], async (id, archived) => {
    try {
      const session = await sessions.session(id);
      // False is saved as undefined, so a game taken out of the archive has no flag instead of a
      // false one. touch is off because archiving isn't work on the game.
      await session.saveFile({ touch: false, archived: archived || undefined });
      return { ok: true };
    } catch (error) {
      return { ok: false, error: inPlainWords(error) };
    }
  });

  bridge.handle("projects:delete", [gameId], (id) => deleteGame(deps, id));

  bridge.handle("projects:accountGames", [], () => accountGames(deps));

  const fetching = new Map<string, Promise<string>>(); // who asks twice gets one
  bridge.handle("projects:fetchFromAccount", [accountGame], async (game) => {
    const account = await settings.account();
    if (!account) throw signInFirst();
    // A game that is already on this computer is just opened; nothing is fetched again.
    let id = (await gamesHere(store)).get(game);
    if (id === undefined) {
      // The entry is removed on success and on failure, so a failed fetch can be tried again. The
      // removal runs later than the set below, even if the fetch settles at once.
      const fetched = fetching.get(game) ?? fetchAccountGame(store, account, game).finally(() => fetching.delete(game));
      fetching.set(game, fetched);
      id = await fetched;
    }
    return show(id);
  });

  bridge.handle("projects:keepInAccount", [gameId], async (id) => {
    try {
      await watchOf(await sessions.session(id)).keep();
      return { ok: true };
    } catch (error) {
      return { ok: false, error: inPlainWords(error) };
    }
  });
}

/**
 * Accepts "g_" followed by 4 to 40 letters, digits, underscores or hyphens: "g_ab12" passes,
 * "g_ab" is too short. Anything else throws before the account is asked.
 */
function accountGame(id: unknown): string {
  if (typeof id !== "string" || !/^g_[A-Za-z0-9_-]{4,40}$/.test(id)) throw new Error("invalid account game id");
  return id;
}

/** What the account keeps, and which of it is on this computer. */
async function accountGames({ settings, store }: Deps): Promise<AccountGames> {
  try {
    const account = await settings.account();
    if (!account) return { signedIn: false, games: [] };
    // The account and the disk are read side by side; here then becomes the local id, or null for
    // a game that is only in the account.
    const [games, here] = await Promise.all([gamesApi(account).list(), gamesHere(store)]);
    return { signedIn: true, games: games.map((game) => ({ ...game, here: here.get(game.id) ?? null })) };
  } catch (error) {
    // Reached only by a failure, not by being signed out, so the window can show the error rather
    // than ask for a sign-in.
    return { signedIn: true, games: [], error: inPlainWords(error) };
  }
}

/** The games of this computer by the ids that the account keeps them under; of two that are one there, the older. */
async function gamesHere(store: ProjectStore): Promise<Map<string, string>> {
  const kept = (await store.list()).filter((game) => game.kept);
  // A state that can't be read becomes null and drops just that game. The results keep the order
  // of kept, which the index below relies on.
  const states = await Promise.all(kept.map(({ id }) => readSyncState(store.dir(id)).catch(() => null)));
  // A later pair replaces an earlier one with the same account id, so the order of store.list()
  // decides which of two copies is found.
  return new Map(kept.flatMap(({ id }, i) => (states[i] ? [[states[i].game, id] as const] : [])));
}

/** Every game that home has something to tell of: also those that can't be opened, or whose latest changes are only here. */
export async function allGames({ store, sessions }: Pick<Deps, "store" | "sessions">): Promise<GameListing[]> {
  const games = [...(await store.list()), ...(await store.misnamed())];
  const listed = new Set(games.map(({ id }) => id));
  // Open games with unsaved changes that no folder accounts for; the ids already listed are left
  // out so that no game shows twice.
  const away = (await sessions.all()).filter(({ id, notSaved }) => notSaved !== null && !listed.has(id));
  // Built from the session's memory, as the folder can't be read. The current time as updatedAt
  // brings such a game to the top.
  const shown = away.map(({ id, design: { title, board } }) => {
    return { id, title, updatedAt: new Date().toISOString(), hasGame: false, objects: board.length };
  });
  return [...games, ...shown].sort(latestFirst);
}

const AWAY = "The game's folder can't be reached. Connect the drive that it is on, then delete the game.";

/**
 * Checks come first, from cheap to costly: folder, open window, work in progress, running engine.
 * Only then is the folder moved, so a refusal leaves the game untouched.
 */
export async function deleteGame(deps: Deps, id: string): Promise<Done> {
  const { store, sessions, games, paths } = deps;
  const dir = await store.folderOf(id);
  const session = await sessions.find(id);
  if (!(await exists(dir))) {
    // Removed by hand, unless the drive that it is on is away: then the game comes back with it.
    const isAway = !(await exists(store.root)) || (session && (await session.unsaved()) !== null);
    // A game whose folder is already gone counts as deleted, so asking again does no harm.
    return isAway ? { ok: false, error: AWAY } : { ok: true };
  }
  if (games.window === id) return { ok: false, error: "Close the game first." };

  // A game without a session still gets a name for the messages: the title claimed in its folder,
  // or else "The game".
  const title = session?.design.title ?? (await claimedTitle(dir)) ?? "The game";
  const working = session && atWorkOn(deps, session);
  if (working === "chat") return { ok: false, error: stopChatFirst(title) };
  if (working === "art") return { ok: false, error: `${title} is having art made. Delete it once that's done.` };
  if (await isPlayed(dir)) return { ok: false, error: `${title} is running. Quit it first.` };

  try {
    // The move runs inside whileDeleting, so the sessions know of it for as long as it takes.
    await sessions.whileDeleting(id, () => moveToTrash(dir));
    const app = gameAppHome(join(paths.userData, "play"), id);
    await rm(app, { recursive: true, force: true }).catch(() => {}); // a copy of the engine, and nothing of the game's
    return { ok: true };
  } catch (error) {
    const onWindows = process.platform === "win32";
    // There a program moves things and doesn't say why it failed, and nobody has looked whether the game is running.
    const isSilent = onWindows && (error as Error).message.startsWith("Command failed");
    const reason = isSilent
      ? "another program may have it open. If the game is running, quit it first."
      : inPlainWords(error);
    return { ok: false, error: `Couldn't move ${title} to the ${onWindows ? "Recycle Bin" : "Trash"}: ${reason}` };
  }
}

/** Whether an engine plays the game now: not one that only waits for work, nor one that tests it unseen. */
async function isPlayed(dir: string): Promise<boolean> {
  // Windows has no ps; there a running game shows itself when the move fails, and the message then
  // says to quit it.
  if (process.platform === "win32") return false;
  // The ww keeps ps from cutting long lines, which could hide the path. The large buffer matters
  // because too much output makes execFile fail, and a failure counts as no processes.
  const processes = await promisify(execFile)("ps", ["-axww", "-o", "args="], { maxBuffer: 64 * 1024 * 1024 }).then(
    ({ stdout }) => stdout.split("\n"),
    () => [],
  );
  return processes.some((line) => playsGame(line, dir));
}

/**
 * Looks at the character right after the path: for /games/fox it is "" at the line's end, " "
 * before another option or "/" after a trailing slash, and these count. In /games/fox-2 it is "-",
 * so that is another game.
 */
export function playsGame(commandLine: string, dir: string): boolean {
  if (/--wait-for-args|--headless|--plumora-/.test(commandLine)) return false;
  const option = `--path ${dir}`;
  const at = commandLine.indexOf(option);
  return at >= 0 && ["", " ", "/"].includes(commandLine.charAt(at + option.length));
}
