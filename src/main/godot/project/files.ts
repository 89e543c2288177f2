import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join, posix } from "node:path";
import { isMissing } from "../../games/files.ts";

/** What the studio writes in a game's project, as paths in it. Whoever writes the game's code leaves it alone. */
const OWNED = /^(project\.godot|export_presets\.cfg|icon\.png|(plumora|\.plumora|\.godot|build|\.git|data|assets)\/)/i;

export function isOwned(path: string): boolean {
  return OWNED.test(path);
}

/** Whether a path in the project is code or data that the game's author wrote. */
export function isGameCode(path: string): boolean {
  return !isOwned(path) && !/^\.git/i.test(path);
}

/** A path in the project, "/" between its names, from what an author calls it: `res://…`, or the same without. */
export function projectPath(given: string): string {
  const path = posix.normalize(
    given
      .replace(/^res:\/\//, "")
      .replaceAll("\\", "/")
      .replace(/^\/+/, "") || ".",
  );
  // "C:" is another disk, and "user:" another place of the engine's.
  if (path.startsWith("..") || path.includes("/../") || /^[^/]*:/.test(path)) {
    throw new Error(`${given}: outside the project`);
  }
  return path === "." ? "" : path;
}

/** Every file below a folder, as sorted paths with "/" between their names; none for a folder that isn't there. */
export async function filesUnder(folder: string, skips: (path: string) => boolean = () => false): Promise<string[]> {
  const files: string[] = [];
  const walk = async (path: string): Promise<void> => {
    const entries = await readdir(join(folder, path), { withFileTypes: true }).catch((error) => {
      if (isMissing(error)) return [];
      throw error;
    });
    for (const entry of entries) {
      const found = path + entry.name;
      if (entry.isFile()) files.push(found);
      else if (entry.isDirectory() && !skips(found)) await walk(`${found}/`);
    }
  };
  await walk("");
  return files.sort();
}

/**
 * Writes a file that can be made anew, with the folders around it. One that is the same already isn't touched: by its time
 * the engine tells what it has to import again.
 */
export async function writeIfChanged(path: string, content: string | Uint8Array): Promise<void> {
  const bytes = typeof content === "string" ? Buffer.from(content) : content;
  const before = await readFile(path).catch(() => null);
  if (before?.equals(bytes)) return;
  if (!before) await mkdir(dirname(path), { recursive: true });
  await writeFile(path, bytes);
}

/** Whether a folder at the top of a project holds nothing that its author wrote. */
export function isLeftOut(folder: string): boolean {
  return /^(\.godot|\.git|\.plumora|build)$/i.test(folder);
}

/** The names that a project's scripts give to classes, sorted. */
export async function declaredClasses(dir: string, counts: (path: string) => boolean = () => true): Promise<string[]> {
  const scripts = (await filesUnder(dir, isLeftOut)).filter((path) => path.endsWith(".gd") && counts(path));
  const texts = await Promise.all(scripts.map((path) => readFile(join(dir, path), "utf8").catch(() => "")));
  const names = texts.flatMap((text) => [...text.matchAll(/^\s*class_name\s+([A-Za-z_]\w*)/gm)]);
  return [...new Set(names.map(([, name]) => name as string))].sort();
}

/** Whether somebody has begun to write a game in a project: a script or a scene of its own. */
export async function hasGameCode(dir: string): Promise<boolean> {
  const files = await filesUnder(dir, (folder) => isLeftOut(folder) || isOwned(`${folder}/`));
  return files.some((path) => /\.(gd|tscn)$/.test(path) && isGameCode(path));
}
