import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { LibraryAnswer, LibraryHit } from "../../../shared/art.ts";
import type { PicturePool } from "../../imaging/pool.ts";
import { type Entry, type Library, library, titleOf } from "./library.ts";
import { FRAMES_SHOWN, type Hit, searchLibrary } from "./search.ts";

const THUMB_SIDE = 240;

/** The first frame, the last and others evenly between them. */
export function framesShown({ files }: Entry, count: number): string[] {
  if (files.length <= count) return [...files];
  if (count <= 1) return files.slice(0, 1);
  return Array.from({ length: count }, (_, k) => files[Math.round((k * (files.length - 1)) / (count - 1))] as string);
}

/** The files of the frames shown; unreadable ones are left out. */
async function readFrames({ dir }: Library, entry: Entry, count: number): Promise<Uint8Array[]> {
  const paths = framesShown(entry, count).map((file) => join(dir, entry.game, file));
  const files = await Promise.all(paths.map((path) => readFile(path).catch(() => null)));
  return files.filter((file) => file !== null);
}

/** An entry's frames side by side; null when none can be read. */
export async function entryPicture(
  pictures: PicturePool,
  found: Library,
  entry: Entry,
  frames = FRAMES_SHOWN,
): Promise<Uint8Array | null> {
  return pictures.run("libraryPicture", await readFrames(found, entry, frames));
}

/** The hits on one numbered sheet, for an AI to look at. */
export async function librarySheet(
  pictures: PicturePool,
  found: Library,
  hits: readonly Hit[],
  cell?: number,
): Promise<Uint8Array> {
  const entries = await Promise.all(hits.map(({ entry }) => readFrames(found, entry, FRAMES_SHOWN)));
  return pictures.run("librarySheet", entries, cell);
}

export type ReferencePicture = { entry: Entry; png: Uint8Array };

/** An entry as an image model is shown it: some frames of an animation, and small pixel art large enough to see. */
export async function referencePicture(
  pictures: PicturePool,
  found: Library,
  id: string,
): Promise<ReferencePicture | null> {
  const entry = found.entries.find((one) => one.id === id);
  if (!entry) return null;
  const frames = await readFrames(found, entry, entry.files.length > 2 ? FRAMES_SHOWN : 1);
  const png = await pictures.run("libraryPicture", frames, true);
  return png && { entry, png };
}

/** What the window shows when the user looks for art in the library. */
export async function searchForWindow(
  pictures: PicturePool,
  query: string,
  { game, limit = 24 }: { game?: string; limit?: number },
): Promise<LibraryAnswer> {
  const found = await library();
  if (!found) return { available: false, games: [], hits: [] };
  const hits = searchLibrary(found, query, { limit, ...(game !== undefined && { game }) });
  const shown = hits.map(async ({ entry }): Promise<LibraryHit> => {
    const { id, game: from, category, name } = entry;
    return {
      id,
      game: from,
      gameTitle: titleOf(found, from),
      category,
      name,
      thumb: await thumbOf(pictures, found, entry),
    };
  });
  return {
    available: true,
    games: found.games.map(({ id, title }) => ({ id, title })),
    hits: await Promise.all(shown),
  };
}

/** One that can't be read shows no picture, and the others are there. */
async function thumbOf(pictures: PicturePool, found: Library, entry: Entry): Promise<string> {
  const png = await entryPicture(pictures, found, entry, 1).catch(() => null);
  const small = png && (await pictures.run("thumbnail", png, THUMB_SIDE));
  return small ? `data:image/png;base64,${Buffer.from(small).toString("base64")}` : "";
}
