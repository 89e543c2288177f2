import { setTimeout as wait } from "node:timers/promises";
import type { Design } from "../../shared/design/design.ts";
import type { DesignFile } from "../games/design-file.ts";
import { inPlainWords } from "../games/files.ts";
import type { OpenProjectFile } from "../games/project-file.ts";

const COST_SAVE_MS = 500;
const SAVE_AGAIN_MS = 5000;
const SLOW_DISK_MS = 3000;

type Game = {
  projectFile: OpenProjectFile;
  designFile: DesignFile;
  design(): Design;
  /** Resolves when the history is on the disk. */
  historySaved(): Promise<void>;
  /** `notSaved` has changed. */
  onChange(): void;
};

/**
 * Brings an open game to the disk. A change stands whether it could be written or not, in memory and for everyone who
 * looks: `notSaved` says why the disk is behind, and the saver keeps trying.
 */
export class GameSaver {
  notSaved: string | null = null;
  readonly #game: Game;
  /** The latest save. None ever fails. */
  #saved: Promise<unknown> = Promise.resolve();
  /** The latest write of the project file; those before it are over when it is. */
  #fileWritten: Promise<void> = Promise.resolve();
  #again: NodeJS.Timeout | undefined;
  #costs: NodeJS.Timeout | undefined;
  #closed = false;

  constructor(game: Game) {
    this.#game = game;
  }

  /** Writes the game as it is now. */
  save(): Promise<void> {
    const { designFile, design, historySaved } = this.#game;
    const saved = Promise.all([designFile.write(design()), this.saveFile(), historySaved()]).then(
      () => {
        if (this.#saved === saved) this.#tell(null);
      },
      (error) => this.#tell(inPlainWords(error)), // also while a newer save is under way, which may fail too
    );
    this.#saved = saved;
    return saved;
  }

  #tell(reason: string | null): void {
    clearTimeout(this.#again);
    if (reason !== null && !this.#closed) this.#again = setTimeout(() => this.save(), SAVE_AGAIN_MS);
    if (this.notSaved === reason) return;
    this.notSaved = reason;
    this.#game.onChange();
  }

  /** What is known beside the design. */
  saveFile(): Promise<void> {
    this.#fileWritten = this.#game.projectFile.save();
    return this.#fileWritten;
  }

  /** Costs come in quick succession. */
  saveFileSoon(ms = COST_SAVE_MS): void {
    clearTimeout(this.#costs);
    if (this.#closed) return;
    this.#costs = setTimeout(() => {
      this.#costs = undefined;
      this.saveFile().catch(() => this.saveFileSoon(SAVE_AGAIN_MS));
    }, ms);
  }

  /** Writes what waits for a quieter moment, too. */
  async flush(): Promise<void> {
    await this.unsaved();
    if (!this.#costs) return;
    clearTimeout(this.#costs);
    this.#costs = undefined;
    await this.saveFile().catch(() => this.saveFileSoon());
  }

  /** Why the latest changes aren't on the disk, after one more try; null when they are. */
  async unsaved(): Promise<string | null> {
    if (this.notSaved !== null) this.save();
    const slow = wait(SLOW_DISK_MS, "The disk doesn't answer.", { ref: false });
    return Promise.race([this.#saved.then(() => this.notSaved), slow]);
  }

  /** Waits for what is being written, and tries once more to write what isn't. */
  async close(): Promise<void> {
    this.#closed = true;
    clearTimeout(this.#again);
    clearTimeout(this.#costs);
    await this.#saved;
    if (this.notSaved !== null) await this.save();
    await (this.#costs ? this.saveFile() : this.#fileWritten).catch(() => {}); // the state told of it while it could
  }
}
