import { createHash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { dirname, extname, join } from "node:path";
import { isRecord, recordOf } from "../../../shared/record.ts";
import {
  DATA_FOLDER,
  exists,
  isMissing,
  makeDataFolder,
  readText,
  refuseWayOut,
  stampOf,
  writeText,
} from "../../games/files.ts";
import { dataPath } from "../../games/game-folder.ts";
import { filesUnder, removeFile, writeAnew } from "./files.ts";

// People open their game in other programs as well: they repaint a picture, put in another sound, tune a file. So the studio
// notes what it writes in a game's project, and what isn't as it left it is the user's. It goes by contents: git, cloud drives
// and copied folders change the times of files.

/** By path in the game's folder, what tells a file's content from any other; null for a file that was removed. */
export type Prints = Readonly<Record<string, string | null>>;
type Settings = Readonly<Record<string, string>>;
type Written = { files: Prints; settings: Settings };

/** What a design makes of sizes and speeds. It lies among what the studio ships, and people tune it. */
const SCALE = "plumora/scale.gd";

/** Where copies of the user's files are kept: in there no build takes them along. */
const KEPT = "kept";

/** Per game folder, the tail of what is noted: two at once would lose the notes of one. */
const notes = new Map<string, Promise<unknown>>();

/** Per game folder whose steps note together what they write, all that is known so far, and when it was last stored. */
const gathered = new Map<string, Written & { storedAt: number }>();
/** What a killed studio has written since then passes for the user's. */
const STORED_EVERY_MS = 2000;

function recordPath(game: string): string {
  return dataPath(game, "written.json");
}

export function printOf(content: string | Uint8Array): string {
  return createHash("sha1").update(content).digest("hex").slice(0, 16);
}

/** What the studio last wrote in a game's project. */
export async function lastWritten(game: string): Promise<Prints> {
  await notes.get(game);
  return (gathered.get(game) ?? (await readRecord(game)))?.files ?? found(game);
}

/** Settings files, which belong to both, as the studio alone would have them. */
export async function lastSettings(game: string): Promise<Settings> {
  await notes.get(game);
  return (gathered.get(game) ?? (await readRecord(game)))?.settings ?? {};
}

/** For steps that follow one another: the list is long and goes to the disk whole, so that is done now and then, and at the end. */
export async function notedTogether<T>(game: string, steps: () => Promise<T>): Promise<T> {
  await noteWritten(game, {}); // what is found in an earlier studio's game has to be found before they begin
  const [files, settings] = [{ ...(await lastWritten(game)) }, { ...(await lastSettings(game)) }];
  if (gathered.has(game)) return steps(); // whoever began notes it
  gathered.set(game, { files, settings, storedAt: Date.now() });
  try {
    return await steps();
  } finally {
    gathered.delete(game);
    if (await exists(dataPath(game))) await store(game, { files, settings }); // the game may be gone
  }
}

/** The record that was read last: each step of a preparation asks for it, and a large game's takes a while to read. */
let latest: { game: string; stamp: string; record: Written } | null = null;

async function readRecord(game: string): Promise<Written | null> {
  const stamp = await stampOf(recordPath(game));
  if (stamp === "") return null;
  if (latest?.game === game && latest.stamp === stamp) return latest.record;
  const text = await readText(recordPath(game));
  try {
    const { files, settings } = recordOf(JSON.parse(text ?? ""));
    if (!isRecord(files)) return null;
    const record = { files: texts(files), settings: texts(recordOf(settings)) };
    latest = { game, stamp, record };
    return record;
  } catch {
    return null; // a merge has left it unfinished
  }
}

function texts(record: object): Record<string, string> {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => typeof value === "string"));
}

/**
 * Earlier studios noted only when they had written a file. What has that time still is theirs, as is what is no newer than the
 * data's list, which they wrote last. Of anything else, such as art in a copied folder, a copy is kept once.
 */
async function found(game: string): Promise<Prints> {
  const made = await Promise.all(
    ["art", "sounds", "icon"].map((name) => stored(dataPath(game, "cache", `${name}.json`))),
  );
  const stamps = made.flatMap((jobs) =>
    Object.values(jobs).flatMap((job) => Object.entries(recordOf(recordOf(job).files))),
  );
  const asLeft = stamps.map(async ([path, stamp]) =>
    /^(assets\/|icon\.png$)/.test(path) && (await stampOf(join(game, path))) === stamp ? [path] : [],
  );
  const timeOf = async (path: string) => (await stat(join(game, path)).catch(() => null))?.mtimeMs ?? 0;
  const listedAt = await timeOf("data/manifest.json");
  const designed = [...(await filesIn(game, "data")), SCALE];
  const dated = designed.map(async (path) => ((await timeOf(path)) <= listedAt ? [path] : []));
  const shipped = [...(await filesIn(game, "plumora")), ...(await filesIn(game, "assets/fonts"))];
  const others = shipped.filter((path) => path !== SCALE);
  const prints: Record<string, string> = {};
  for (const path of [...others, ...(await Promise.all([...asLeft, ...dated])).flat()]) {
    const content = await readFile(await refuseWayOut(game, path)).catch(() => null);
    if (content) prints[path] = printOf(content);
  }
  return prints;
}

async function stored(path: string): Promise<object> {
  try {
    return recordOf(JSON.parse((await readText(path)) ?? "{}"));
  } catch {
    return {};
  }
}

async function filesIn(game: string, folder: string): Promise<string[]> {
  return (await filesUnder(join(game, folder))).map((file) => `${folder}/${file}`);
}

/** Notes what was written. */
export async function noteWritten(game: string, files: Prints, settings: Settings = {}): Promise<void> {
  const known = gathered.get(game);
  if (!known) return store(game, { files, settings });
  Object.assign(known.files, files);
  Object.assign(known.settings, settings);
  if (Date.now() < known.storedAt + STORED_EVERY_MS) return;
  known.storedAt = Date.now();
  if (await exists(dataPath(game))) await store(game, known);
}

async function store(game: string, { files, settings }: Written): Promise<void> {
  const noted = (notes.get(game) ?? Promise.resolve()).then(async () => {
    const stored = await readRecord(game);
    const before = stored ?? { files: await found(game), settings: {} };
    const isNews = (known: Prints, now: object) =>
      Object.entries(now).some(([path, value]) => (known[path] ?? null) !== value);
    if (stored && !isNews(before.files, files) && !isNews(before.settings, settings)) return;
    const all = Object.entries({ ...before.files, ...files }).filter(([, print]) => print !== null);
    const inOrder = Object.fromEntries(all.sort(([a], [b]) => (a < b ? -1 : 1))); // so that git can join two of them
    const record = { files: inOrder, settings: { ...before.settings, ...settings } };
    await writeText(recordPath(game), `${JSON.stringify(record, null, 1)}\n`);
  });
  const tail = noted.catch(() => {}); // whoever noted it is told
  notes.set(game, tail);
  void tail.then(() => {
    if (notes.get(game) === tail) notes.delete(game);
  });
  await noted;
}

/** By file, the state in which it was found as it is to be. To ask for that takes a fraction of the time of reading it. */
const unchanged = new Map<string, string>();

/** Writes and removes the studio's files in a game's project. What the user has changed there is kept as a copy. */
export class OwnFiles {
  readonly #game: string;
  readonly #last: Prints;
  /** What is to be noted. */
  readonly prints: Record<string, string | null> = {};

  constructor(game: string, last: Prints) {
    this.#game = game;
    this.#last = last;
  }

  async write(path: string, content: string | Uint8Array, print = printOf(content)): Promise<void> {
    const file = join(this.#game, path);
    const stamp = await stampOf(file);
    const state = `${stamp} ${print}`;
    if (unchanged.get(file) !== state) {
      const bytes = typeof content === "string" ? Buffer.from(content) : content;
      const there = stamp === "" ? null : await this.#read(path);
      if (there?.equals(bytes)) unchanged.set(file, state);
      else {
        await this.#keepUsers(path, there);
        await writeAnew(this.#game, path, bytes);
      }
    }
    this.prints[path] = print;
  }

  async remove(path: string): Promise<void> {
    await this.#keepUsers(path, await this.#read(path));
    await removeFile(this.#game, path);
    this.prints[path] = null;
  }

  #read(path: string): Promise<Buffer | null> {
    return readFile(join(this.#game, path)).catch((error) => {
      if (isMissing(error) || error.code === "ENOTDIR") return null;
      throw error;
    });
  }

  async #keepUsers(path: string, there: Buffer | null): Promise<void> {
    if (!there || (this.prints[path] ?? this.#last[path]) === printOf(there)) return;
    await refuseWayOut(this.#game, path); // what a link leads to isn't the game's to copy
    await keepCopy(this.#game, path, there);
  }
}

/** Where no build takes it along, under its own name or the next free one. */
async function keepCopy(game: string, path: string, content: Buffer): Promise<void> {
  const ending = extname(path);
  for (let n = 1; ; n++) {
    const name = n === 1 ? path : `${path.slice(0, path.length - ending.length)}-${n}${ending}`;
    const place = dataPath(game, KEPT, name);
    const kept = await readFile(place).catch(() => null);
    if (kept?.equals(content)) return;
    if (kept) continue;
    await makeDataFolder(dirname(place));
    return writeText(place, content);
  }
}

/** The prints of art and sounds by the key that their names begin with: threads are given those of one thing alone. */
export function printsByKey(files: Prints): Map<string, Prints> {
  const byKey = new Map<string, Record<string, string | null>>();
  for (const [path, print] of Object.entries(files)) {
    const key = /^assets\/(?:sounds\/)?([^./]+?)(?:_rig\/|\.)/.exec(path)?.[1];
    if (key === undefined) continue;
    const prints = byKey.get(key) ?? {};
    prints[path] = print;
    byKey.set(key, prints);
  }
  return byKey;
}

/** For files that are written one after another. They are noted even when a later one fails, or they would pass for the user's. */
export async function writeOwn<T>(game: string, write: (files: OwnFiles) => Promise<T>): Promise<T> {
  const files = new OwnFiles(game, await lastWritten(game));
  try {
    return await write(files);
  } finally {
    await noteWritten(game, files.prints);
  }
}

/** The copies that are kept of the user's files, as paths in the game's folder. */
export async function keptCopies(game: string): Promise<string[]> {
  return (await filesUnder(dataPath(game, KEPT))).map((file) => `${DATA_FOLDER}/${KEPT}/${file}`);
}
