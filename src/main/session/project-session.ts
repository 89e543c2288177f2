import { AsyncLocalStorage } from "node:async_hooks";
import type { Design } from "../../shared/design/design.ts";
import { emptyDesign } from "../../shared/design/load.ts";
import { applyEdit } from "../../shared/edits/apply.ts";
import { type Edit, type EditResult, type Failure, fail } from "../../shared/edits/edit.ts";
import type { ChatContext } from "../../shared/entities/chat-context.ts";
import type { BuildState, InterruptedJob, ProjectState } from "../../shared/games.ts";
import { type EditOrigin, USER_ORIGIN } from "../../shared/history.ts";
import { asLive } from "../../shared/wire/message.ts";
import { ThreadStore } from "../chats/thread-store.ts";
import { loadDesign, writeDesign } from "../games/design-file.ts";
import { exists, readJson, writeJson } from "../games/files.ts";
import { dataPath, type ProjectFile, projectFileOf, webBuildPage } from "../games/project-file.ts";
import { ChangeStore } from "../history/change-store.ts";
import { type JobRow, JobSet } from "./job-set.ts";
import { composeState, registerStateSlice } from "./state-slices.ts";

const COST_SAVE_MS = 500;
const SAVE_AGAIN_MS = 5000;

const READ_ONLY =
  "This game was made by a newer version of Plumora Engine, so it's open read-only: update the app to change it.";
const GONE = "This game was deleted: it's in the Trash.";
const CLOSED = "This game was closed: open it again to change it.";

export type SessionDeps = {
  /** Tells the window, at most once per turn of the event loop for edits. */
  onChange(state: ProjectState): void;
};

registerStateSlice("history", (session) => session.changes.state());

/**
 * One open game, and the only way anything changes it. Edits apply one at a time, are recorded under their author
 * and leave for the disk in the order they were made.
 */
export class ProjectSession {
  readonly id: string;
  readonly dir: string;
  readonly readOnly: boolean;
  readonly generating: JobSet;
  readonly interrupted: InterruptedJob[];
  readonly changes: ChangeStore;
  readonly threads: ThreadStore;
  /** What the user looks at in this game. */
  context: ChatContext = { tab: "blueprints", selection: [] };
  build: BuildState;

  readonly #deps: SessionDeps;
  readonly #origins = new AsyncLocalStorage<EditOrigin>();
  readonly #file: ProjectFile;
  #design: Design;
  /** The tail of the edits; it never fails. */
  #lock: Promise<unknown> = Promise.resolve();
  /** The latest save of the game, with what went wrong. */
  #saved: Promise<string | null> = Promise.resolve(null);
  /** The latest write of the project file; those before it are over when it is. */
  #fileWritten: Promise<void> = Promise.resolve();
  #state: "open" | "closed" | "gone" = "open";
  #pushQueued = false;
  #saveAgainTimer: NodeJS.Timeout | undefined;
  #costTimer: NodeJS.Timeout | undefined;

  private constructor(
    id: string,
    dir: string,
    deps: SessionDeps,
    parts: {
      design: Design;
      readOnly: boolean;
      file: ProjectFile;
      build: BuildState;
      changes: ChangeStore;
      leftJobs: JobRow[];
    },
  ) {
    this.id = id;
    this.dir = dir;
    this.#deps = deps;
    this.#design = parts.design;
    this.readOnly = parts.readOnly;
    this.#file = parts.file;
    this.build = parts.build;
    this.changes = parts.changes;
    this.threads = new ThreadStore(dataPath(dir));
    this.generating = new JobSet(parts.readOnly ? null : dataPath(dir, "jobs.json"));
    this.interrupted = parts.leftJobs.map(({ key, startedAt }) => ({ name: jobName(parts.design, key), startedAt }));
  }

  /** A design file that is there and can't be read fails the opening: nothing ever takes its place. */
  static async open(id: string, dir: string, deps: SessionDeps): Promise<ProjectSession> {
    const { design, readOnly } = (await loadDesign(dir)) ?? { design: emptyDesign(), readOnly: false };
    const file = projectFileOf(await readJson(dataPath(dir, "project.json")));
    const hasWebBuild = await exists(webBuildPage(dir));
    const build: BuildState = {
      state: "idle",
      version: hasWebBuild ? 1 : 0,
      hasWebBuild,
      hasCode: await exists(dataPath(dir, "game.json")),
      log: [],
      ...(file.build?.summary === undefined ? {} : { summary: file.build.summary }),
      ...(file.build?.controls === undefined ? {} : { controls: file.build.controls }),
    };
    // The history asks for the game only once something was changed in it, and then the session is there.
    let session: ProjectSession;
    const changes = await ChangeStore.load(dataPath(dir, "history"), {
      apply: (edits, origin) => session.applyEdits(edits, origin),
      onChange: () => session.changedSoon(),
    });
    const leftJobs = readOnly ? [] : await JobSet.leftIn(dataPath(dir, "jobs.json"));
    session = new ProjectSession(id, dir, deps, { design, readOnly, file, build, changes, leftJobs });
    return session;
  }

  get design(): Design {
    return this.#design;
  }

  get file(): Readonly<ProjectFile> {
    return this.#file;
  }

  state(): ProjectState {
    const core = {
      id: this.id,
      dir: this.dir,
      design: this.#design,
      costUsd: this.#file.costUsd,
      generating: [...this.generating],
      interrupted: this.interrupted,
      build: this.build,
    };
    return asLive(`project ${this.id}`, composeState(this, core));
  }

  changed(): void {
    if (this.#state === "open") this.#deps.onChange(this.state()); // the game may be open anew, with a newer design
  }

  /** One push for all that happens in this turn of the event loop. */
  changedSoon(): void {
    if (this.#pushQueued) return;
    this.#pushQueued = true;
    setImmediate(() => {
      this.#pushQueued = false;
      this.changed();
    });
  }

  /** Runs a job once every earlier one has ended. A job must not wait for an edit of the same game: it would wait for itself. */
  exclusive<T>(job: () => T | Promise<T>): Promise<T> {
    const run = this.#lock.then(job);
    this.#lock = run.catch(() => {}); // its caller hears of it; the next job runs all the same
    return run;
  }

  /** Edits that the job makes without naming an author are this one's, also from timers and work that it starts. */
  runAs<T>(origin: EditOrigin, job: () => T): T {
    return this.#origins.run(origin, job);
  }

  currentOrigin(): EditOrigin {
    return this.#origins.getStore() ?? USER_ORIGIN;
  }

  async edit(edit: Edit, origin = this.currentOrigin()): Promise<EditResult> {
    return this.#change(origin, (design) => applyEdit(design, edit));
  }

  /** All or none, as one closed step of the history. A function makes the edits for the design that their turn finds. */
  async applyEdits(
    edits: readonly Edit[] | ((live: Design) => readonly Edit[]),
    origin: EditOrigin,
  ): Promise<EditResult> {
    const applyAll = (before: Design): EditResult => {
      let design = before;
      for (const edit of typeof edits === "function" ? edits(before) : edits) {
        const applied = applyEdit(design, edit);
        if (!applied.ok) return applied;
        design = applied.design;
      }
      return { ok: true, design };
    };
    return this.#change(origin, applyAll, () => this.changes.closeFor(origin));
  }

  async #change(
    origin: EditOrigin,
    apply: (design: Design) => EditResult,
    committed?: () => void,
  ): Promise<EditResult> {
    const { result, saved } = await this.exclusive(() => {
      const refused = this.#refusal();
      if (refused) return { result: refused, saved: null };
      const result = apply(this.#design);
      if (!result.ok || result.design === this.#design) return { result, saved: null };
      const saved = this.#commit(result.design, origin);
      committed?.();
      return { result, saved }; // in a record, since a bare promise would keep the next edit waiting for the disk
    });
    const unsaved = await saved;
    return result.ok && unsaved ? { ...result, warnings: [...(result.warnings ?? []), unsaved] } : result;
  }

  #refusal(): Failure | null {
    if (this.#state === "gone") return fail(GONE);
    if (this.#state === "closed") return fail(CLOSED);
    return this.readOnly ? fail(READ_ONLY) : null;
  }

  /** Makes the design the game's and starts its writes. */
  #commit(design: Design, origin: EditOrigin): Promise<string | null> {
    this.changes.record(origin, this.#design, design);
    this.#design = design;
    this.#file.updatedAt = new Date().toISOString();
    this.changedSoon();
    return this.#save();
  }

  /**
   * Writes the game as it is now. Never fails, but resolves with a warning when it couldn't: the change stands, in
   * memory and for everyone who looks, and only the disk is behind.
   */
  #save(): Promise<string | null> {
    const written = [writeDesign(this.dir, this.#design), this.#writeFile(), this.changes.settled()];
    this.#saved = Promise.all(written).then(
      () => null,
      (error: Error) => {
        this.#saveAgainSoon();
        return `This change isn't saved yet (${error.message}). Plumora Engine keeps trying.`;
      },
    );
    return this.#saved;
  }

  #saveAgainSoon(): void {
    clearTimeout(this.#saveAgainTimer);
    if (this.#state === "open") this.#saveAgainTimer = setTimeout(() => this.#save(), SAVE_AGAIN_MS);
  }

  #writeFile(): Promise<void> {
    this.#fileWritten = writeJson(dataPath(this.dir, "project.json"), this.#file);
    return this.#fileWritten;
  }

  /** Saves what is known beside the design. Without `touch` the game doesn't count as changed. */
  async saveFile({ touch = true, ...fields }: { touch?: boolean } & Partial<ProjectFile> = {}): Promise<void> {
    if (this.#state === "gone") return;
    if (this.#state === "closed") throw new Error(CLOSED); // the game may be open anew, with a newer file
    Object.assign(this.#file, fields);
    if (touch) this.#file.updatedAt = new Date().toISOString();
    await this.#writeFile();
  }

  /** What generation for this game cost, in US dollars. */
  addCost(usd: number): void {
    if (!(usd > 0)) return;
    this.#file.costUsd += usd;
    this.#saveCostsIn(COST_SAVE_MS);
    this.changed();
  }

  #saveCostsIn(ms: number): void {
    clearTimeout(this.#costTimer);
    if (this.#state !== "open") return;
    this.#costTimer = setTimeout(() => {
      this.#costTimer = undefined;
      this.#writeFile().catch(() => this.#saveCostsIn(SAVE_AGAIN_MS));
    }, ms);
  }

  /**
   * Writes everything to the disk; from then on the game can't be changed through this session, so that a late job
   * can't write what it knows over something newer. What was asked for before still counts.
   */
  async close(): Promise<void> {
    await this.exclusive(() => {
      if (this.#state === "open") this.#state = "closed";
    });
    clearTimeout(this.#saveAgainTimer);
    clearTimeout(this.#costTimer);
    this.changes.closeAll();
    if (await this.#saved) await this.#save(); // once more: what fails now was told before
    const file = this.#costTimer ? this.#writeFile() : this.#fileWritten;
    await Promise.allSettled([file, this.changes.flush(), this.threads.close(), this.generating.close()]);
    this.changes.dispose();
  }

  /** The game was deleted: no late write may bring its folder back. */
  markGone(): void {
    this.#state = "gone";
  }
}

/** What a running job makes, in words. */
function jobName(design: Design, key: string): string {
  if (key === "cover") return "the cover";
  return design.board.find((node) => key === node.id || key.startsWith(`${node.id}:`))?.name ?? key;
}
