import { existsSync } from "node:fs";
import type { GodotStatus } from "../../../shared/games.ts";
import { inPlainWords } from "../../games/files.ts";
import { findGodot, GODOT_VERSION, type GodotInstall, WEB_TEMPLATES } from "./godot-install.ts";
import { editorDownload, type InstallProgress, installGodot } from "./install.ts";
import { hideFromDock } from "./mac.ts";

const TELL_MS = 100;

type Options = {
  baseDir: string;
  /** The library that keeps the engine's windows in the background of a Mac, where there is one. */
  background: string | null;
  onStatus(status: GodotStatus): void;
};

/** The one way to the game engine: it is installed the first time that something needs it. */
export class GodotEngine {
  readonly #options: Options;
  #status: GodotStatus = { ready: false, installing: false };
  /** The tail of the installs: two at once would write the same files. It never fails. */
  #queue: Promise<unknown> = Promise.resolve();

  constructor(options: Options) {
    this.#options = options;
  }

  /** The engine with these templates, installed if need be. Fails with a sentence for the user. */
  ensure(templates: readonly string[] = WEB_TEMPLATES): Promise<GodotInstall> {
    const engine = this.#queue.then(() => this.#findOrInstall(templates));
    this.#queue = engine.catch(() => {}); // whoever asked is told
    return engine;
  }

  async status(): Promise<GodotStatus> {
    if (this.#status.installing) return this.#status;
    const { baseDir } = this.#options;
    const { build } = editorDownload(GODOT_VERSION);
    const ready = (await findGodot(baseDir, { build })) !== null;
    const older = !ready && (await findGodot(baseDir, { templates: [] })) !== null;
    const { error } = this.#status;
    this.#status = { ready, installing: false, ...(older && { updating: true }), ...(!ready && error && { error }) };
    return this.#status;
  }

  /** At start-up: an engine of an earlier build is replaced before somebody waits for it. */
  async update(): Promise<void> {
    const found = await findGodot(this.#options.baseDir, { templates: [] });
    if (found && found.build !== editorDownload(GODOT_VERSION).build) await this.ensure().catch(() => {}); // the status says why
  }

  async #findOrInstall(templates: readonly string[]): Promise<GodotInstall> {
    const { baseDir, background } = this.#options;
    const { build } = editorDownload(GODOT_VERSION);
    let install = await findGodot(baseDir, { templates, build });
    if (!install) {
      const updating = (await findGodot(baseDir, { templates: [] })) !== null;
      const working = { ready: false, installing: true, ...(updating && { updating }) };
      this.#tell(working);
      try {
        let told = 0;
        const onProgress = (progress: InstallProgress) => {
          if (Date.now() - told < TELL_MS && progress.written < progress.total) return;
          told = Date.now();
          this.#tell({ ...working, progress });
        };
        install = await installGodot({ baseDir, templates, onProgress });
      } catch (error) {
        const reason = `The game engine couldn't be installed. ${inPlainWords(error)}`;
        const isThere = (await findGodot(baseDir, { build })) !== null; // one export lacks its template, and says so
        this.#tell({ ready: isThere, installing: false, ...(!isThere && { error: reason }) });
        throw new Error(reason);
      }
      this.#tell({ ready: true, installing: false });
    }
    await hideFromDock(install);
    return { ...install, ...(background && existsSync(background) && { background }) };
  }

  #tell(status: GodotStatus): void {
    this.#status = status;
    this.#options.onStatus(status);
  }
}
