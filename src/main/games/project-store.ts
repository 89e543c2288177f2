import { randomInt } from "node:crypto";
import { mkdir, readdir, rename, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { emptyDesign } from "../../shared/design/load.ts";
import { type GameListing, isProjectId } from "../../shared/games.ts";
import { latestFirst } from "../../shared/latest-first.ts";
import { DesignFile } from "./design-file.ts";
import { exists, whileScanned, writeJson } from "./files.ts";
import { dataPath } from "./game-folder.ts";
import { GameListings } from "./game-listings.ts";
import { misnamedAmong, misnamedListing, standInId } from "./misnamed.ts";
import { moveClaudeConversations, upgradeGameFolder } from "./upgrade.ts";

/** The folder in which every game has a folder of its own. */
export class ProjectStore {
  readonly #root: () => string;
  /** Per game folder, its upgrade from the product's former name: once a run, before anything else touches it. */
  readonly #upgrades = new Map<string, Promise<void>>();
  readonly #listings: GameListings;

  /** `notes` is the file in which the listings are kept from one start to the next. */
  constructor(root: () => string, notes: string | null = null) {
    this.#root = root;
    this.#listings = new GameListings(notes);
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

  /** Games that can't be opened, since their folders have names that are no ids. */
  async misnamed(): Promise<GameListing[]> {
    const names = await readdir(this.root);
    const games = misnamedAmong(names).map(async (name) => {
      const dir = join(this.root, name);
      // A system's own folder, which nobody may read, would else count as a damaged game.
      if (!(await exists(dataPath(dir, "design.json")))) return [];
      const found = await this.#listings.of(standInId(name), dir);
      return found ? [misnamedListing(found, name, names)] : [];
    });
    return (await Promise.all(games)).flat();
  }

  /** The folder of a game that is listed, be it misnamed. */
  async folderOf(id: string): Promise<string> {
    const names = await readdir(this.root).catch(() => []);
    const misnamed = misnamedAmong(names).find((name) => standInId(name) === id);
    return misnamed === undefined ? this.dir(id) : join(this.root, misnamed);
  }

  /** Makes a new game and gives its id. */
  async create(): Promise<string> {
    await mkdir(this.root, { recursive: true });
    const id = newId();
    const dir = this.dir(id);
    await mkdir(dir);
    try {
      const now = new Date().toISOString();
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
  async adopt(folder: string): Promise<string> {
    const id = newId();
    await whileScanned(() => rename(folder, this.dir(id)));
    return id;
  }
}

/**
 * The day, and a number that is left to chance: where a cloud drive brings together what two computers have made on one day,
 * two folders of one name would become one game, and the other would be lost. So no game ever gets another's id.
 */
function newId(): string {
  return `game-${new Date().toISOString().slice(0, 10)}-${randomInt(100_000_000, 1_000_000_000)}`;
}
