import { randomInt } from "node:crypto";
import { mkdir, readdir, rename, rm, rmdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { emptyDesign } from "../../shared/design/load.ts";
import { type GameListing, isProjectId } from "../../shared/games.ts";
import { latestFirst } from "../../shared/latest-first.ts";
import { DesignFile } from "./design-file.ts";
import { whileScanned, writeJson } from "./files.ts";
import { dataPath } from "./game-folder.ts";
import { GameListings } from "./game-listings.ts";
import { moveClaudeConversations, upgradeGameFolder } from "./upgrade.ts";

/** The ids of one day's games differ in a number of nine digits. */
const NUMBERS = 100_000_000;

/** The folder in which every game has a folder of its own. */
export class ProjectStore {
  readonly #root: () => string;
  /** Per game folder, its upgrade from the product's former name: once a run, before anything else touches it. */
  readonly #upgrades = new Map<string, Promise<void>>();
  readonly #listings: GameListings;
  readonly #forget: (id: string) => Promise<void>;

  /**
   * `notes` is the file in which the listings are kept from one start to the next. `forget` drops what is kept elsewhere
   * under an id. It is called when a new game gets the id, not when the old one is deleted: the trash can give that back.
   */
  constructor(root: () => string, notes: string | null = null, forget: (id: string) => Promise<void> = async () => {}) {
    this.#root = root;
    this.#listings = new GameListings(notes);
    this.#forget = forget;
  }

  /** Asked at each use: the user can choose another folder while the studio runs. */
  get root(): string {
    return this.#root();
  }

  dir(id: string): string {
    if (!isProjectId(id)) throw new Error(`invalid project id "${id}"`);
    return join(this.root, id);
  }

  upgrade(gameFolder: string): Promise<void> {
    let run = this.#upgrades.get(gameFolder);
    if (!run) {
      run = upgradeGameFolder(gameFolder).then(
        async ({ movedData }) => {
          if (movedData) await moveClaudeConversations(join(movedData.from, "claude"), join(movedData.to, "claude"));
        },
        (error: Error) => console.warn(`couldn't upgrade ${gameFolder}: ${error.message}`),
      );
      this.#upgrades.set(gameFolder, run);
    }
    return run;
  }

  /** Every game, the one changed last first. */
  async list(): Promise<GameListing[]> {
    await mkdir(this.root, { recursive: true });
    const ids = (await readdir(this.root)).filter(isProjectId);
    const games = await Promise.all(ids.map((id) => this.#listing(id)));
    return games.filter((game) => game !== null).sort(latestFirst);
  }

  async #listing(id: string): Promise<GameListing | null> {
    const dir = this.dir(id);
    if (!(await stat(dir).catch(() => null))?.isDirectory()) return null; // a link to a folder counts as one
    await this.upgrade(dir);
    return this.#listings.of(id, dir);
  }

  /** Makes a new game and gives its id. The folder is claimed by making it, so two at once get two. */
  async create(): Promise<string> {
    await mkdir(this.root, { recursive: true });
    const now = new Date().toISOString();
    const id = await this.#claim();
    const dir = this.dir(id);
    try {
      await mkdir(dataPath(dir));
      await writeJson(dataPath(dir, "project.json"), { version: 2, createdAt: now, updatedAt: now, costUsd: 0 });
      await new DesignFile(dir).write(emptyDesign());
    } catch (error) {
      await rm(dir, { recursive: true, force: true }).catch(() => {}); // what went wrong first is told
      throw error;
    }
    return id;
  }

  /** Makes a game of a folder that holds a whole one, and gives its id. The folder moves; it is in this store's root. */
  adopt(folder: string): Promise<string> {
    return whileScanned(async () => {
      const id = await this.#claim();
      await rmdir(this.dir(id)); // not every system moves a folder onto an empty one
      await rename(folder, this.dir(id));
      return id;
    });
  }

  /**
   * Makes a folder of its own for a new game. Its number is left to chance: where a cloud drive brings together what two
   * computers have made on one day, two folders of one name would become one game, and the other would be lost.
   */
  async #claim(): Promise<string> {
    const day = new Date().toISOString().slice(0, 10);
    for (;;) {
      const id = `game-${day}-${randomInt(NUMBERS, 10 * NUMBERS)}`;
      try {
        await mkdir(this.dir(id));
        await this.#forget(id);
        return id;
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
      }
    }
  }
}
