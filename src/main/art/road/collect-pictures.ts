import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { isMissing, readText, removeData, writeJson } from "../../games/files.ts";
import { dataPath } from "../../games/game-folder.ts";
import type { ArtHost } from "./art-host.ts";

/** A picture that came so recently may be about to be named: where a sync program brings the game, its design can be days behind. */
const GRACE_MS = 7 * 24 * 3_600_000;
/** While the game is being changed, what was read of it may be out of date. */
const MOST_PASSES = 3;

const IMAGE_FILE = /^(img_[a-z0-9]+)(\.[a-z0-9]+)*\.png$/;
const IMAGE_REF = /img_[a-z0-9]+/g;
const IMAGE_ID = /^img_[a-z0-9]+$/;
/** A copy that was kept of a file that couldn't be parsed, or that another program may have written only half of. */
const MAY_BE_CUT = /\.(damaged|from-outside)(-\d+)?\.json$/;

export type Collected = { removed: string[]; bytes: number };

/**
 * Deletes the pictures that nothing names: no file of the game, and so neither its design nor its history, which can bring
 * back what was deleted, nor a chat. When one of those can't be read, nothing is deleted.
 */
export async function collectImages(
  host: ArtHost,
  { grace = GRACE_MS, now = Date.now }: { grace?: number; now?: () => number } = {},
): Promise<Collected> {
  const { session } = host;
  for (let pass = 0; pass < MOST_PASSES; pass++) {
    const { design } = session;
    const unnamed = await storedPictures(host);
    const inDesign = JSON.stringify([design, session.file]);
    for (const name of inDesign.match(IMAGE_REF) ?? []) unnamed.delete(name);
    if (unnamed.size === 0) break; // the history can be long
    await Promise.all([session.changes.flush(), session.threads.flush()]);
    if (!(await forEachName(dataPath(session.dir), (name) => unnamed.delete(name)))) continue;
    // No edit comes in between.
    const collected = await session.exclusive(() =>
      session.design === design ? removeOld(unnamed, now() - grace) : null,
    );
    if (collected) return collected;
  }
  return { removed: [], bytes: 0 };
}

/**
 * Names pictures in the game while nothing else in it does: they hang on a message that isn't sent, which only the window
 * knows. A file for each, so that two computers never write the same one.
 */
export async function keepAttached(gameFolder: string, ids: readonly string[], isAttached: boolean): Promise<void> {
  for (const id of ids.filter((id) => IMAGE_ID.test(id))) {
    const path = dataPath(gameFolder, "attached", `${id}.json`);
    await (isAttached ? writeJson(path, id) : removeData(path));
  }
}

/** The files of each picture. */
async function storedPictures({ session }: ArtHost): Promise<Map<string, string[]>> {
  const pictures = new Map<string, string[]>();
  const folder = dataPath(session.dir, "images");
  for (const file of await filesIn(folder)) {
    const id = IMAGE_FILE.exec(file.name)?.[1];
    if (id) pictures.set(id, [...(pictures.get(id) ?? []), join(folder, file.name)]);
  }
  return pictures;
}

async function filesIn(folder: string) {
  return readdir(folder, { withFileTypes: true }).catch((error) => {
    if (isMissing(error)) return [];
    throw error;
  });
}

/**
 * Tells every picture's id that stands in a JSON file of the folder. Fails when one can't be read, or only half of it. False
 * when one went meanwhile: what it named may stand in another by now that was read before, as a reply's log goes once its
 * words are in the thread's file.
 */
async function forEachName(folder: string, tell: (name: string) => void): Promise<boolean> {
  for (const entry of await filesIn(folder)) {
    const path = join(folder, entry.name);
    if (entry.isDirectory() && entry.name !== "images" && !(await forEachName(path, tell))) return false;
    if (!entry.isFile() || !/\.jsonl?$/.test(entry.name)) continue;
    const text = await readText(path);
    if (text === null) return false;
    if (entry.name.endsWith(".json") && !MAY_BE_CUT.test(entry.name)) JSON.parse(text); // a log's last line can be cut
    for (const name of text.match(IMAGE_REF) ?? []) tell(name);
  }
  return true;
}

/** Removes pictures, each with all its files, unless one of these came since. A copy has its original's time, but not its `ctime`. */
async function removeOld(pictures: Map<string, string[]>, since: number): Promise<Collected> {
  const removed: string[] = [];
  let bytes = 0;
  for (const [id, paths] of pictures) {
    const files = await Promise.all(paths.map((path) => stat(path).catch(() => null)));
    if (files.some((file) => !file || Math.max(file.mtimeMs, file.ctimeMs) > since)) continue;
    await Promise.all(paths.map((path) => removeData(path).catch(() => {}))); // one that is in use: the next time
    removed.push(id);
    bytes += files.reduce((sum, file) => sum + (file?.size ?? 0), 0);
  }
  return { removed, bytes };
}
