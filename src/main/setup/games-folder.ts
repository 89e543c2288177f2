import { access, constants, cp, lstat, mkdir, readdir, realpath, rename, rm, writeFile } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { basename, join, resolve } from "node:path";
import { recordOf } from "../../shared/record.ts";
import type { MoveAnswer } from "../../shared/setup.ts";
import type { Deps } from "../app/deps.ts";
import { projectsDirOverride } from "../app/environment.ts";
import { APP_NAME } from "../app/paths.ts";
import { DATA_FOLDER, exists, inPlainWords, isInside, readJson, realPlace, whileScanned } from "../games/files.ts";
import { dataPath } from "../games/game-folder.ts";
import { assertNotOpenElsewhere } from "../games/game-lock.ts";
import { moveClaudeConversations } from "../games/upgrade.ts";
import { atWorkOn, stopChatFirst } from "../partner/at-work.ts";

/** Where games are safe. */
export function suggestedFolder(): string {
  return join(homedir(), `${APP_NAME} Projects`);
}

/** Whether the system or a clean-up tool may empty the folder without asking. */
export async function isTempFolder(folder: string): Promise<boolean> {
  const place = resolve(folder);
  if (place.split(/[\\/]/).some((name) => /^te?mp$/i.test(name))) return true;
  const real = (await realPlace(place)).toLowerCase();
  const temporary = (await realPlace(tmpdir())).toLowerCase();
  return real === temporary || isInside(temporary, real);
}

/** Whether games can be kept in the folder. Makes it when it is missing. */
export async function isWritable(folder: string): Promise<boolean> {
  const probe = join(folder, ".plumora-write-check");
  try {
    await mkdir(folder, { recursive: true });
    await access(folder, constants.W_OK);
    await writeFile(probe, "");
    return true;
  } catch {
    return false;
  } finally {
    await rm(probe, { force: true }).catch(() => {}); // an empty file harms nobody
  }
}

/**
 * Uses the folder for the games from now on, once the job has made it ready. No game is open meanwhile, and the window
 * shows none: another folder may hold other games of the same ids.
 */
export async function useGamesFolder<T>(deps: Deps, job: () => Promise<T>): Promise<T> {
  const { sessions, replies, chatRuns, leaveGame, games } = deps;
  for (const session of await sessions.all()) {
    const { title } = session.design;
    const working = atWorkOn(deps, session);
    if (working === "chat") throw new Error(stopChatFirst(title));
    if (working === "art") throw new Error(`${title} is having art made. Try again once that's done.`);
  }
  const unsaved = await leaveGame();
  if (unsaved.length > 0)
    throw new Error(`Not everything could be saved, so the games stay open. ${unsaved.join(" ")}`);
  games.window = null;
  await replies.stopIn(); // the agents work in the games' folders
  chatRuns.closeAll();
  const [lost] = await sessions.unsaved(); // a page that hangs couldn't say so, and agents write until they are stopped
  if (lost) throw new Error(`The latest changes of ${lost.title} aren't saved, so the games stay open. ${lost.reason}`);
  return sessions.whileClosed(job);
}

/** Fails when it can't be stored; then the old folder stays, as the new one would hold until the next start only. */
export async function keepGamesIn(settings: Deps["settings"], folder: string): Promise<void> {
  const before = settings.projectsDir;
  await settings.setProjectsDir(folder).catch(async (error) => {
    await settings.setProjectsDir(before).catch(() => {}); // it holds all the same, and is what the file says
    throw error;
  });
}

/**
 * Copies every game to another folder and uses that one from then on; the old copies stay. Each copy is checked, and
 * becomes a game there only once all are: whatever goes wrong before leaves the games where they were.
 */
export async function moveGames(deps: Deps, target: string): Promise<MoveAnswer> {
  const { store, settings } = deps;
  const to = resolve(target);
  const refusal = await whyNot(store.root, to);
  if (refusal) return { ok: false, error: refusal };

  const made: string[] = [];
  try {
    return await useGamesFolder(deps, async () => {
      const from = store.root;
      const listed = [...(await store.list()), ...(await store.misnamed())]; // also copies that still need a name
      const games = await Promise.all(
        listed.map(async ({ id, title }) => ({ id: basename(await store.folderOf(id)), title })),
      );
      const there = await Promise.all(games.map(({ id }) => exists(join(to, id))));
      const skipped = games.filter((_, i) => there[i]);
      for (const { id, title } of skipped) {
        if (await isOlder(join(to, id), join(from, id)))
          throw new Error(`${to} holds an older copy of ${title}. Take that away first, or pick another folder.`);
      }
      const moving = games.filter((_, i) => !there[i]);
      for (const { id } of moving) {
        await assertNotOpenElsewhere(join(from, id));
        const copy = join(to, `.${id}.part`); // no game's id: one cut short is never taken for a game
        await rm(copy, { recursive: true, force: true });
        made.push(copy);
        await copyWhole(join(from, id), copy, id);
      }
      for (const { id } of moving) {
        await whileScanned(() => rename(join(to, `.${id}.part`), join(to, id)));
        made.push(join(to, id));
      }
      await keepGamesIn(settings, to);
      const restartNeeded = projectsDirOverride() !== null;
      if (!restartNeeded) {
        const talks = (folder: string, id: string) => join(folder, id, DATA_FOLDER, "claude");
        for (const { id } of moving) await moveClaudeConversations(talks(from, id), talks(to, id));
      }
      return {
        ok: true,
        moved: moving.length,
        skipped: skipped.map(({ id }) => id),
        skippedTitles: skipped.map(({ title }) => title.trim() || "Untitled game"),
        to,
        restartNeeded,
      };
    });
  } catch (error) {
    for (const folder of made) await rm(folder, { recursive: true, force: true }).catch(() => {}); // the next move does
    return { ok: false, error: made.length > 0 ? `${inPlainWords(error)} ${NOTHING_MOVED}` : inPlainWords(error) };
  }
}

/** Whether a game is another as it was before, such as a former move leaves behind: in its place, later work would seem lost. */
async function isOlder(game: string, than: string): Promise<boolean> {
  const files = [game, than].map((folder) => readJson(dataPath(folder, "project.json")).catch(() => null));
  const [old, now] = (await Promise.all(files)).map(recordOf);
  return (
    old?.createdAt !== undefined && old.createdAt === now?.createdAt && String(old.updatedAt) < String(now.updatedAt)
  );
}

const NOTHING_MOVED = "Nothing was moved: your games are still where they were.";

async function whyNot(from: string, to: string): Promise<string | null> {
  const current = await realPlace(from);
  const wanted = await realPlace(to);
  if (wanted === current) return "That's the folder they're in already.";
  if (isInside(current, wanted)) return "Pick a folder outside the one they're in now.";
  if (await isTempFolder(to)) return "That's a temporary folder too. Pick a permanent one, like one in Documents.";
  return (await isWritable(to)) ? null : `Games can't be saved in ${to}.`;
}

async function copyWhole(game: string, to: string, id: string): Promise<void> {
  const from = await realpath(game); // of a link to a game, only the link would be copied
  await cp(from, to, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true });
  const [original, copy] = await Promise.all([from, to].map(contentsOf));
  if (original !== copy) throw new Error(`The copy of ${id} came out incomplete.`);
}

/** How many files a folder holds at any depth, and their size together. */
async function contentsOf(folder: string): Promise<string> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  let [files, size] = [0, 0];
  for (const entry of entries) {
    if (entry.isDirectory()) continue;
    files++;
    size += (await lstat(join(entry.parentPath, entry.name))).size;
  }
  return `${files}:${size}`;
}
