import type { Design } from "../../../shared/design/design.ts";
import type { BuildState } from "../../../shared/games.ts";
import type { PicturePool } from "../../imaging/pool.ts";
import type { ProjectSession } from "../../session/project-session.ts";
import type { GodotInstall } from "../engine/godot-install.ts";
import { type Letters, lettersOf } from "../export/letters.ts";
import { type Preparation, prepareProject } from "../project/prepare.ts";
import { GameWorkspace } from "../workspace.ts";

/** What building and playing needs of the studio. */
export type BuildDeps = {
  /** The engine, installed if need be. */
  godot(): Promise<GodotInstall>;
  runtimeDir: string;
  /** The studio's own version. */
  version: string;
  pictures: Pick<PicturePool, "run">;
};

/** An open game's Godot project. What writes it and what needs it whole take turns. */
export class OpenProject {
  readonly session: ProjectSession;
  readonly deps: BuildDeps;
  readonly #closing = new AbortController();
  /** The design that the project follows, and when that was: other programs, git above all, write in there as well. */
  #prepared: { design: Design; refreshed: number; letters: readonly Letters[] } | null = null;
  /** The tail of the turns; it never fails. */
  #turns: Promise<unknown> = Promise.resolve();

  constructor(session: ProjectSession, deps: BuildDeps) {
    this.session = session;
    this.deps = deps;
  }

  /** Changes what the window shows of the build. The record is replaced: pages are sent what isn't the same any more. */
  tell(changes: Partial<BuildState>): void {
    this.session.build = { ...this.session.build, ...changes };
    this.session.changed();
  }

  /** What the engine does in it ends with the game, and with the signal of whoever wants it done. */
  async workspace(wanted?: AbortSignal): Promise<GameWorkspace> {
    const { dir } = this.session;
    const { signal } = this.#closing;
    return new GameWorkspace(dir, await this.deps.godot(), this.deps.runtimeDir, {
      design: () => this.session.design,
      signal: wanted ? AbortSignal.any([signal, wanted]) : signal,
    });
  }

  /** Brings the project up to date with the design. */
  async prepare(): Promise<Preparation> {
    if (this.session.readOnly)
      throw new Error("This game was made by a newer version of Plumora Engine: update the app to build it.");
    const workspace = await this.workspace();
    return this.exclusive(async () => {
      const { design, refreshed } = this.session;
      this.#prepared = null; // what fails half-way leaves neither the old state nor the new one
      const project = await prepareProject(workspace, design, {
        pictures: this.deps.pictures,
        signal: this.#closing.signal,
      });
      this.#prepared = { design, refreshed, letters: project.letters };
      const { keptCopies = [] } = this.session.build;
      if (project.kept.length > 0) this.tell({ keptCopies: [...keptCopies, ...project.kept] });
      return project;
    });
  }

  /** The project's workspace, prepared unless nothing has changed since and nobody has left the studio meanwhile. */
  async ready(wanted?: AbortSignal): Promise<GameWorkspace> {
    const { design, refreshed } = this.session;
    if (this.#prepared?.design !== design || this.#prepared.refreshed !== refreshed) await this.prepare();
    return this.workspace(wanted);
  }

  /** A text was written into the game. If it has letters that no font there has, the next `ready` brings one. */
  noteText(text: string): void {
    const letters = this.#prepared?.letters ?? [];
    if (lettersOf(text).some((name) => !letters.includes(name))) this.#prepared = null;
  }

  /** Runs a job while nothing else writes the project. */
  exclusive<T>(job: () => Promise<T>): Promise<T> {
    const done = this.#turns.then(() => {
      this.#closing.signal.throwIfAborted();
      return job();
    });
    this.#turns = done.catch(() => {}); // whoever asked for it is told
    return done;
  }

  /** Ends what the engine does with the game. Nothing is written from then on. */
  async close(): Promise<void> {
    this.#closing.abort(new Error("The game was closed."));
    await this.#turns;
  }
}
