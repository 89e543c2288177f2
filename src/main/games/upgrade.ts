import { readdir, readFile, rename, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { isMissing, writeText } from "./files.ts";
import { moveInto } from "./move-folder.ts";
import { DATA_FOLDER, webBuildPage } from "./project-file.ts";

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

  await rewriteNames(gameFolder);
  await rewriteFile(webBuildPage(gameFolder), PREVIEW_MESSAGES);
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
