import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Raster } from "../../../shared/pictures/raster.ts";
import { writeText } from "../../games/files.ts";
import { dataPath } from "../../games/game-folder.ts";
import { decodePng, encodePng } from "../../imaging/files.ts";
import { LIGHT_CACHE, type TracedFiles } from "./remembered.ts";

/** The pictures of a game as the work on one object needs them. */
export class Pictures {
  readonly #files: TracedFiles;
  readonly #cache: string;
  /** The names of the kept pictures that were needed. */
  readonly used = new Set<string>();

  constructor(game: string, files: TracedFiles) {
    this.#files = files;
    this.#cache = dataPath(game, ...LIGHT_CACHE);
  }

  /** Null when there is none. */
  stored(id: string, variant?: string): Promise<Uint8Array | null> {
    return this.#files.picture(id, variant);
  }

  async decoded(id: string, variant?: string): Promise<Raster | null> {
    const png = await this.stored(id, variant);
    return png && decodePng(png);
  }

  /**
   * A picture without its painted light, in the colours of the game's look, or turned into a normal map: seconds of work. It
   * is kept, and found again by all that it was made from.
   */
  async derived(from: readonly (string | Uint8Array)[], make: () => Raster): Promise<Uint8Array> {
    const hash = createHash("sha1");
    for (const input of from) hash.update(input);
    const name = `${hash.digest("hex")}.png`;
    this.used.add(name);
    const path = join(this.#cache, name);
    const kept = await readFile(path).catch(() => null); // what can't be read is made again
    if (kept) return kept;
    const png = await encodePng(make());
    await writeText(path, png); // whole or not at all: half a picture would be found too
    return png;
  }
}
