import { mkdir, readdir, rename, rmdir } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { exists } from "./files.ts";

/** Moves a folder's entries into another; what the target has already stays where it is. */
export async function moveInto(from: string, to: string): Promise<void> {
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
