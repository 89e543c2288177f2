import { readFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { recordOf } from "../../../shared/record.ts";
import { isInside, isMissing, readText, refuseWayOut, stampOf, writeText } from "../../games/files.ts";
import { dataPath, imagePath } from "../../games/game-folder.ts";
import { removeFile } from "../project/files.ts";
import { OwnFiles, type Prints, writeOwn } from "../project/written.ts";

/** Where in a game's data folder the pictures are that take long to make. */
export const LIGHT_CACHE = ["cache", "light"] as const;

/** By path in the game's folder, the state of each file; empty for one that isn't there. */
type Stamps = Record<string, string>;

/** What was made, what from, and how that left all files that were read and written for it. */
export type Made<Result> = { from: string; files: Stamps; result: Result };

/** The same as a thread gives it, with what is to be noted of the files that it wrote. */
export type Exported<Result> = Omit<Made<Result>, "from"> & { prints: OwnFiles["prints"] };

/**
 * What earlier exports made, so that what is unchanged isn't even read again. It may be lost or old: whatever isn't as it
 * was left is made anew.
 */
export class Remembered<Result> {
  readonly #game: string;
  readonly #path: string;
  readonly #text: string | null;
  readonly #before: Readonly<Record<string, unknown>>;
  readonly #now = new Map<string, Made<Result>>();

  private constructor(game: string, path: string, text: string | null) {
    this.#game = game;
    this.#path = path;
    this.#text = text;
    this.#before = parsed(text);
  }

  static async open<Result>(game: string, name: string): Promise<Remembered<Result>> {
    const path = dataPath(game, "cache", `${name}.json`);
    return new Remembered<Result>(game, path, await readText(path));
  }

  /** What was made under this key, when neither its source nor any of its files has changed since. */
  async get(key: string, from: string): Promise<Result | null> {
    const made = recordOf(this.#before[key]) as Partial<Made<Result>>;
    if (made.from !== from || !made.files || made.result === undefined) return null;
    const checks = Object.entries(made.files).map(
      async ([path, stamp]) => (await stampOf(join(this.#game, path))) === stamp,
    );
    if ((await Promise.all(checks)).includes(false)) return null;
    this.#now.set(key, made as Made<Result>);
    return made.result;
  }

  keep(key: string, made: Made<Result>): void {
    this.#now.set(key, made);
  }

  /** Forgets what wasn't asked for. */
  async save(): Promise<void> {
    const inOrder = [...this.#now].sort(([a], [b]) => (a < b ? -1 : 1)); // the same text for the same content
    const text = JSON.stringify(Object.fromEntries(inOrder));
    if (text !== this.#text) await writeText(this.#path, text);
  }
}

function parsed(text: string | null): Readonly<Record<string, unknown>> {
  try {
    return recordOf(JSON.parse(text ?? "{}"));
  } catch {
    return {};
  }
}

/** A game's files as one job reads and writes them, by their paths in its folder. It keeps account of their states. */
export class TracedFiles {
  readonly #game: string;
  readonly #own: OwnFiles;
  readonly #read: Stamps = {};
  readonly written: string[] = [];

  /** `last`: what the studio last wrote there, or the part of it that is asked for here. */
  constructor(game: string, last: Prints) {
    this.#game = game;
    this.#own = new OwnFiles(game, last);
  }

  /** What is to be noted of it. */
  get prints(): OwnFiles["prints"] {
    return this.#own.prints;
  }

  /** Null for a file that isn't there. What a link leads to outside isn't for the game's players. */
  async read(path: string): Promise<Uint8Array | null> {
    const file = join(this.#game, path);
    await refuseWayOut(this.#game, path);
    this.#read[path] ??= await stampOf(file); // before it is read: what changes meanwhile is read again next time
    return readFile(file).catch((error) => {
      if (isMissing(error)) return null;
      throw error;
    });
  }

  /** A picture of the game's, as it is stored; null when there is none. */
  async picture(id: string, variant?: string): Promise<Uint8Array | null> {
    let path: string;
    try {
      path = imagePath("", id, variant);
    } catch {
      return null; // no id, no picture
    }
    return this.read(path);
  }

  async write(path: string, content: string | Uint8Array): Promise<void> {
    await this.#own.write(path, content);
    this.written.push(path);
  }

  async remove(path: string): Promise<void> {
    await removeFile(this.#game, path);
    this.#read[path] = "";
  }

  async stamps(): Promise<Stamps> {
    const written = this.written.map(async (path) => [path, await stampOf(join(this.#game, path))]);
    return { ...this.#read, ...Object.fromEntries(await Promise.all(written)) };
  }
}

/** The list of what an export wrote; null when there is none that can be read: those files then stay. */
export async function readLedger(path: string): Promise<unknown> {
  try {
    return JSON.parse((await readText(path)) ?? "null");
  } catch {
    return null;
  }
}

/** Whole or not at all, since the next export removes by it; one that is the same already isn't touched. */
export async function writeLedger(path: string, ledger: unknown): Promise<void> {
  const text = `${JSON.stringify(ledger, null, 2)}\n`;
  if ((await readText(path).catch(() => null)) !== text) await writeText(path, text);
}

/**
 * Removes what an export wrote once and doesn't any more, with the engine's notes on it. Such lists come with a game's folder
 * from anywhere, so that only files inside the export's own folder are taken for its.
 */
export async function removeLeft(game: string, folder: string, files: readonly string[]): Promise<void> {
  const home = resolve(game, folder);
  const left = files.filter((file) => isInside(home, resolve(game, file)));
  if (left.length === 0) return;
  // One that another program has open stays: it does no harm. So does one behind a link that leads out of the game.
  await writeOwn(game, (own) =>
    Promise.all(
      left.flatMap((file) => [
        own.remove(file).catch(() => {}),
        removeFile(game, `${file}.import`).catch(() => {}), // the engine's
      ]),
    ),
  );
}
