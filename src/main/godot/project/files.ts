import type { Dirent } from "node:fs";
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join, posix } from "node:path";
import { exists, isMissing, refuseWayOut } from "../../games/files.ts";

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

const isFile = (entry: Dirent) => entry.isFile();

/** Every file below a folder, as sorted paths with "/" between their names; none for a folder that isn't there. */
export async function filesUnder(
  folder: string,
  skips: (path: string) => boolean = () => false,
  isWanted = isFile,
): Promise<string[]> {
  const files: string[] = [];
  const walk = async (path: string): Promise<void> => {
    const entries = await readdir(join(folder, path), { withFileTypes: true }).catch((error) => {
      if (isMissing(error)) return [];
      throw error;
    });
    for (const entry of entries) {
      const found = path + entry.name;
      if (isWanted(entry)) files.push(found);
      else if (entry.isDirectory() && !skips(found)) await walk(`${found}/`);
    }
  };
  await walk("");
  return files.sort();
}

/**
 * Writes a file of a game's that can be made anew, with the folders around it. One that is the same already isn't touched: by
 * its time the engine tells what it has to import again.
 */
export async function writeIfChanged(game: string, path: string, content: string | Uint8Array): Promise<void> {
  const bytes = typeof content === "string" ? Buffer.from(content) : content;
  const before = await readFile(join(game, path)).catch(() => null);
  if (!before?.equals(bytes)) await writeAnew(game, path, bytes);
}

export async function writeAnew(game: string, path: string, content: Uint8Array): Promise<void> {
  await refuseWayOut(game, path);
  const file = join(game, path);
  await writeFile(file, content).catch(async (error) => {
    if (!isMissing(error)) throw error;
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, content);
  });
}

/** Removes a file of a game's; of a link, only the link. */
export async function removeFile(game: string, path: string): Promise<void> {
  await refuseWayOut(game, dirname(path));
  await rm(join(game, path), { force: true });
}

/** Whether a folder at the top of a project holds nothing that its author wrote. */
export function isLeftOut(folder: string): boolean {
  return /^(\.godot|\.git|\.plumora|build)$/i.test(folder);
}

/** What keeps the engine out of a folder. */
const UNSEEN = /^(\.gdignore|project\.godot)$/;

/** The files that the engine takes for a project's: none that is hidden, or in a folder that is or that keeps it out. */
export async function engineFiles(dir: string, isWanted = isFile): Promise<string[]> {
  const files = await filesUnder(
    dir,
    (folder) => isLeftOut(folder) || /(^|\/)\./.test(folder),
    (entry) => isWanted(entry) || UNSEEN.test(entry.name),
  );
  const unseen = files.filter((file) => UNSEEN.test(basename(file)) && file.includes("/")).map((file) => dirname(file));
  return files.filter(
    (file) => !/(^|\/)\.[^/]*$/.test(file) && !unseen.some((folder) => file.startsWith(`${folder}/`)),
  );
}

/** A text file of a game's. */
export const TEXT_EXTENSIONS = /\.(gd|tscn|tres|gdshader|json|txt|md|cfg|csv)$/;

/** The files that a text names (`res://…`, or by the ids that the engine's editor gives them) and a project doesn't have. */
export async function missingResources(dir: string, text: string): Promise<Set<string>> {
  const named = new Set(text.match(/\b(res|uid):\/\/[^"]+/g));
  const ids = [...named].some((name) => name.startsWith("uid:")) ? await resourceIds(dir) : new Set<string>();
  const isThere = async (name: string) =>
    name.startsWith("uid:") ? ids.has(name) : exists(join(dir, name.replace("res://", "")));
  const found = await Promise.all([...named].map(async (name) => ((await isThere(name)) ? [] : [name])));
  return new Set(found.flat());
}

/** The texts at a project's top that its code names. The others there are notes, tables and letters of the user's. */
export async function textsInUse(dir: string): Promise<string[]> {
  const entries = await readdir(dir, { withFileTypes: true });
  const texts = entries.flatMap((entry) => (entry.isFile() && PLAIN_TEXT.test(entry.name) ? [entry.name] : []));
  if (texts.every(isOwned)) return [];
  const code = (await engineFiles(dir)).filter((path) => /\.(gd|tscn|tres)$/.test(path) && isGameCode(path));
  const all = (await Promise.all(code.map((path) => readFile(join(dir, path), "utf8").catch(() => "")))).join("\n");
  return texts.filter(
    (name) =>
      !isOwned(name) && [`"${name}"`, `'${name}'`, `/${name}"`, `/${name}'`].some((named) => all.includes(named)),
  );
}

const PLAIN_TEXT = /\.(json|txt|csv|md|cfg)$/;

async function resourceIds(dir: string): Promise<Set<string>> {
  const files = (await engineFiles(dir)).filter((path) => /\.(uid|import|tscn|tres)$/.test(path));
  const texts = files.map(async (path) => {
    const text = await readFile(join(dir, path), "utf8").catch(() => "");
    const isOfFile = !path.endsWith(".uid") || (await exists(join(dir, path.replace(/\.uid$/, "")))); // it may be left over
    return isOfFile ? (/\buid:\/\/\w+/.exec(text)?.[0] ?? "") : "";
  });
  return new Set(await Promise.all(texts));
}

export type DeclaredClass = { name: string; path: string };

/** The classes that a project's scripts give names to. */
export async function declaredClasses(dir: string): Promise<DeclaredClass[]> {
  const scripts = (await filesUnder(dir, isLeftOut)).filter((path) => path.endsWith(".gd"));
  const classes = scripts.map(async (path) => {
    const text = await readFile(join(dir, path), "utf8").catch(() => "");
    return [...text.matchAll(/^[ \t]*class_name\s+([A-Za-z_]\w*)/gm)].map(([, name = ""]) => ({ name, path }));
  });
  return (await Promise.all(classes)).flat();
}

/** Whether somebody has begun to write a game in a project: a script or a scene of its own. */
export async function hasGameCode(dir: string): Promise<boolean> {
  const files = await filesUnder(dir, (folder) => isLeftOut(folder) || isOwned(`${folder}/`));
  return files.some((path) => /\.(gd|tscn)$/.test(path) && isGameCode(path));
}
