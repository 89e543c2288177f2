import { cp, mkdir, readdir, readFile, rename, rm, rmdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { isProjectId } from "../../shared/games.ts";
import { DATA_FOLDER, exists, inPlainWords, isMissing, placeInside, writeText } from "./files.ts";
import { refuseLinksOut, webBuildPage } from "./game-folder.ts";

// What earlier versions of the studio left under other names and in other places comes along.

const OLD_DATA = ".tessaly";
const OLD_TOOLING = "tessaly";
const TOOLING = "plumora";

type Renames = readonly (readonly [old: RegExp, now: string])[];

/** Games made under the product's former name have it in their scripts, scenes and settings. */
const RENAMES: Renames = [
  [/res:\/\/tessaly\//g, "res://plumora/"],
  [/\bTessaly(?=[A-Z])/g, "Plumora"],
  [/\btessaly_(?=(?:run|run_seed|seed|user_dir)\b)/g, "plumora_"],
  [/--tessaly-/g, "--plumora-"],
  [/\bTESSALY_(?=[A-Z])/g, "PLUMORA_"],
  [/\bTessaly Engine\b/g, "Plumora Engine"],
  [/(?<![A-Za-z0-9_.])\.tessaly\//g, ".plumora/"],
];

/** A web build exported before still has to hear the studio's preview, and be heard. */
const PREVIEW_MESSAGES: Renames = [[/\btessaly:(started|pause|resume)\b/g, "plumora:$1"]];

const GAME_TEXT = /\.(gd|tscn|tres|gdshader|cfg|godot)$/i;
const LEAVE = new Set([OLD_DATA, DATA_FOLDER, ".git", "build", ".godot/imported"]);

export type Upgrade = { upgraded: boolean; movedData?: { from: string; to: string } };

/** Brings a game made under the product's former name to the current ones. Nothing changes in any other. */
export async function upgradeGameFolder(gameFolder: string): Promise<Upgrade> {
  const from = join(gameFolder, OLD_DATA);
  const tooling = join(gameFolder, OLD_TOOLING);
  const hasData = await isFolder(from);
  const hasTooling = await isFile(join(tooling, "harness.gd"));
  if (!hasData && !hasTooling) return { upgraded: false };
  for (const folder of [OLD_DATA, DATA_FOLDER]) await refuseLinksOut(gameFolder, folder);

  await rewriteNames(gameFolder);
  const page = await placeInside(gameFolder, webBuildPage(gameFolder));
  if (page !== null) await rewriteFile(page, PREVIEW_MESSAGES);
  if (hasTooling) {
    if (await isFolder(join(gameFolder, TOOLING))) await rm(tooling, { recursive: true });
    else await rename(tooling, join(gameFolder, TOOLING));
  }
  if (!hasData) return { upgraded: true };
  const to = join(gameFolder, DATA_FOLDER);
  await moveInto(from, to);
  return { upgraded: true, movedData: { from, to } };
}

export function renameOldNames(text: string, renames: Renames = RENAMES): string {
  return renames.reduce((renamed, [old, now]) => renamed.replace(old, now), text);
}

async function rewriteNames(gameFolder: string, folder = ""): Promise<void> {
  const entries = await readdir(join(gameFolder, folder), { withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    const path = folder ? `${folder}/${entry.name}` : entry.name;
    if (LEAVE.has(path)) continue;
    if (entry.isDirectory()) await rewriteNames(gameFolder, path);
    else if (entry.isFile() && (GAME_TEXT.test(path) || path.startsWith(".godot/"))) {
      await rewriteFile(join(gameFolder, path), RENAMES);
    }
  }
}

async function rewriteFile(path: string, renames: Renames): Promise<void> {
  let text: string;
  try {
    text = await readFile(path, "latin1"); // one character a byte, so that every other byte comes back as it was
  } catch (error) {
    if (isMissing(error)) return;
    throw error;
  }
  const renamed = renameOldNames(text, renames);
  if (renamed !== text) await writeText(path, Buffer.from(renamed, "latin1"));
}

async function isFolder(path: string): Promise<boolean> {
  return (await stat(path).catch(() => null))?.isDirectory() ?? false;
}

async function isFile(path: string): Promise<boolean> {
  return (await stat(path).catch(() => null))?.isFile() ?? false;
}

/** Moves a folder's entries into another; what the target has already stays where it is. */
async function moveInto(from: string, to: string): Promise<void> {
  if (!(await exists(to))) {
    await mkdir(dirname(to), { recursive: true });
    return rename(from, to);
  }
  const there = new Set(await readdir(to));
  const entries = await readdir(from);
  for (const name of entries) if (!there.has(name)) await rename(join(from, name), join(to, name));
  if (entries.every((name) => !there.has(name))) await rmdir(from);
}

/** True when it was handled; a failure leaves what already moved where it is. */
async function moveFolder(from: string, to: string): Promise<boolean> {
  if (!(await exists(from))) return false;
  try {
    await moveInto(from, to);
    return true;
  } catch {
    return false; // the studio starts all the same, with what is in the new place
  }
}

/** The product was called Tessaly Engine: its data, and the user's games, come along. */
export function moveOldDataFolder(applicationData: string, userData: string): Promise<boolean> {
  return moveFolder(join(applicationData, "Tessaly Engine"), userData);
}

/** The old games folder when it moved, else null. */
export async function moveOldGamesFolder(home: string, gamesFolder: string): Promise<string | null> {
  const old = join(home, "Tessaly Engine Projects");
  return (await moveFolder(old, gamesFolder)) ? old : null;
}

/**
 * Games once lay inside the studio's own source tree, where cleaning it up deletes them. Each moves out, under a new id
 * where the target has another game of that name. One that can't be moved stays, and is told.
 */
export async function moveGamesOut(from: string, to: string): Promise<void> {
  const entries = await readdir(from, { withFileTypes: true }).catch(() => []);
  const ids = entries.filter((entry) => entry.isDirectory() && isProjectId(entry.name)).map(({ name }) => name);
  for (const id of ids) {
    if (!(await isFolder(join(from, id, DATA_FOLDER))) && !(await isFolder(join(from, id, OLD_DATA)))) continue; // no game
    let target = join(to, id);
    for (let n = 2; await exists(target); n++) target = join(to, `${id}-${n}`);
    try {
      await mkdir(to, { recursive: true });
      await moveGame(join(from, id), target);
    } catch (error) {
      console.warn(`The game in ${join(from, id)} couldn't be moved to ${to}: ${inPlainWords(error)}`);
    }
  }
  await rmdir(from).catch(() => {}); // something else is left in it, or there is none
}

async function moveGame(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    const part = `${to}.part`; // no game's id: a copy cut short is never taken for one
    await rm(part, { recursive: true, force: true });
    await cp(from, part, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true });
    await rename(part, to);
    await rm(from, { recursive: true });
  }
  await moveClaudeConversations(join(from, DATA_FOLDER, "claude"), join(to, DATA_FOLDER, "claude"));
}

/** How Claude Code names the folder in which it keeps the conversations of a working folder. */
function claudeProjectName(workingFolder: string): string {
  return workingFolder.replace(/[^A-Za-z0-9]/g, "-");
}

/** The agent's conversations follow the folder it works in, so that they can be carried on. */
export async function moveClaudeConversations(
  from: string,
  to: string,
  configuration = process.env.CLAUDE_CONFIG_DIR || join(homedir(), ".claude"),
): Promise<void> {
  const folderOf = (workingFolder: string) => join(configuration, "projects", claudeProjectName(workingFolder));
  if (!(await exists(folderOf(from))) || (await exists(folderOf(to)))) return;
  await rename(folderOf(from), folderOf(to)).catch(() => {}); // the conversation then starts afresh
}
