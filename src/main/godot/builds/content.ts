import { join } from "node:path";
import type { Design } from "../../../shared/design/design.ts";
import type { ContentSlice } from "../../../shared/games.ts";
import { recordOf } from "../../../shared/record.ts";
import { counted } from "../../../shared/words.ts";
import { exists, inPlainWords, readJson } from "../../games/files.ts";
import { webBuildPage } from "../../games/game-folder.ts";
import { codeHash } from "../project/code-hash.ts";
import { contentHash } from "../project/content-hash.ts";
import { hasGameCode, writeIfChanged } from "../project/files.ts";
import { runtimeStamp } from "../project/runtime.ts";
import type { OpenProject } from "./open-project.ts";

/** What the web build says of itself. */
const RECORD = "build/content-export.json";

/** Whether the web build that the user plays is behind the design or the game's code, and the free update that exports it anew. */
export class GameContent {
  readonly #project: OpenProject;
  /** Hashes of the design and the code that the web build was made from: null when that isn't known. */
  #exported: string | null = null;
  #exportedCode: string | null = null;
  /** The hash of the code that was found last. */
  #code: string | null = null;
  /** The session's `refreshed` at that time. */
  #lookedAt = -1;
  #runtime: string | null = null;
  #update: ContentSlice["contentUpdate"] = { state: "idle" };
  /** Whatever reads the game's folder, one after another: the last one counts. It never fails. */
  #reading: Promise<void>;

  constructor(project: OpenProject) {
    this.#project = project;
    this.#reading = this.#load().catch((error) =>
      console.warn(`the web build's age isn't known: ${inPlainWords(error)}`),
    );
  }

  async #load(): Promise<void> {
    const { deps, session } = this.#project;
    const { runtimeDir, version } = deps;
    const { content_hash: exported, code } = recordOf(await readJson(join(session.dir, RECORD)).catch(() => null));
    this.#exported = typeof exported === "string" ? exported : null;
    this.#exportedCode = typeof code === "string" ? code : null;
    this.#runtime = await runtimeStamp(runtimeDir, version);
    this.#project.session.changedSoon();
  }

  get slice(): ContentSlice {
    return { contentChanged: this.changed, contentUpdate: this.#update };
  }

  get updating(): boolean {
    return this.#update.state === "updating";
  }

  get changed(): boolean {
    const { build, design, file } = this.#project.session;
    if (!build.hasWebBuild || this.#runtime === null) return false;
    const stamp = this.#stamp(design);
    this.#exported ??= stamp; // an older build says nothing about itself: it counts as it is found
    if (this.#exported !== stamp) return true;
    if (this.#code === null || file.codeChanged) return false; // what an AI has begun is its to finish
    this.#exportedCode ??= this.#code;
    return this.#exportedCode !== this.#code;
  }

  /** Looks once each time that somebody comes back to the game: they may have changed its code by hand. */
  follow(): void {
    const { refreshed } = this.#project.session;
    if (refreshed === this.#lookedAt) return;
    this.#lookedAt = refreshed;
    void this.look().catch((error) => console.warn(`the game's code can't be read: ${inPlainWords(error)}`));
  }

  /** Finds out what the game's folder holds by now. */
  look(): Promise<void> {
    const looked = this.#reading.then(() => this.#look());
    this.#reading = looked.catch(() => {}); // whoever asked is told
    return looked;
  }

  async #look(): Promise<void> {
    const { session } = this.#project;
    const { dir } = session;
    const code = await codeHash(dir);
    const hasCode = await hasGameCode(dir);
    const hasWebBuild = await exists(webBuildPage(dir));
    const { build } = session;
    const isNews = code !== this.#code;
    this.#code = code;
    if (hasCode !== build.hasCode || hasWebBuild !== build.hasWebBuild) this.#project.tell({ hasCode, hasWebBuild });
    else if (isNews) session.changedSoon();
  }

  #stamp(design: Design): string {
    return `${contentHash(design)}:${this.#runtime}`;
  }

  /** A web build was made from this design and the code with this hash. */
  async markExported(design: Design, code: string): Promise<void> {
    await this.#reading;
    this.#exported = this.#stamp(design);
    this.#exportedCode = code;
    const record = JSON.stringify({ content_hash: this.#exported, code });
    await writeIfChanged(this.#project.session.dir, RECORD, `${record}\n`).catch(() => {}); // once reopened, the game counts as it is then
    this.#project.tell({ version: this.#project.session.build.version + 1, hasWebBuild: true });
    await this.look().catch(() => {}); // somebody may have written meanwhile; the build is made all the same
  }

  /** Exports the web build with the design's new content. Fails with a sentence for the user. */
  async update(): Promise<void> {
    const { session } = this.#project;
    if (session.build.state === "building") {
      throw new Error("The game is being built; update the content when the build is done.");
    }
    if (this.updating) throw new Error("The game is already being updated.");
    this.#tell({ state: "updating" });
    try {
      await this.#export();
      this.#tell({ state: "idle" });
    } catch (error) {
      const reason = inPlainWords(error);
      this.#tell({ state: "failed", error: reason });
      throw new Error(reason);
    }
  }

  async #export(): Promise<void> {
    const { workspace, design } = await this.#project.prepare();
    const { ok, errors } = await workspace.check();
    if (!ok) {
      const count = counted(errors.length, "error");
      throw new Error(`The game doesn't compile with this content (${count}): ${errors.slice(0, 3).join("; ")}`);
    }
    const code = await codeHash(workspace.dir);
    const made = await this.#project.exclusive(() => workspace.exportWeb());
    if (!made.ok) throw new Error(`The web export failed: ${made.issues.slice(0, 3).join("; ") || "unknown error"}`);
    await this.markExported(design, code);
  }

  #tell(update: ContentSlice["contentUpdate"]): void {
    this.#update = update;
    this.#project.session.changed();
  }
}
