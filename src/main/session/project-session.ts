import { AsyncLocalStorage } from "node:async_hooks";
import { readdir } from "node:fs/promises";
import type { Design } from "../../shared/design/design.ts";
import { emptyDesign } from "../../shared/design/load.ts";
import { applyEdit } from "../../shared/edits/apply.ts";
import { type Edit, type EditResult, type Failure, fail } from "../../shared/edits/edit.ts";
import type { ChatContext } from "../../shared/entities/chat-context.ts";
import type { BuildState, InterruptedJob, ProjectState } from "../../shared/games.ts";
import { type EditOrigin, USER_ORIGIN } from "../../shared/history.ts";
import type { ModelRole } from "../../shared/paid-models.ts";
import { generatingName } from "../../shared/planning/generating.ts";
import { asLive } from "../../shared/wire/message.ts";
import { ThreadStore } from "../chats/thread-store.ts";
import { DesignFile } from "../games/design-file.ts";
import { exists } from "../games/files.ts";
import { dataPath, type ProjectFile, refuseLinksOut, webBuildPage } from "../games/game-folder.ts";
import { lockGame } from "../games/game-lock.ts";
import { OpenProjectFile } from "../games/project-file.ts";
import { hasGameCode } from "../godot/project/files.ts";
import { ChangeStore } from "../history/change-store.ts";
import { diffEntities } from "../history/diff.ts";
import type { PicturePool } from "../imaging/pool.ts";
import type { TextModel } from "../models/planner.ts";
import type { ModelAccount } from "../models/sending.ts";
import { charge } from "./charges.ts";
import { GameSaver } from "./game-saver.ts";
import { type JobRow, JobSet } from "./job-set.ts";

const READ_ONLY =
  "This game was made by a newer version of Plumora Engine, so it's open read-only: update the app to change it.";
const GONE = "This game was deleted: it's in the Trash.";
const CLOSED = "This game was closed: open it again to change it.";

/** Who changed what another program wrote into the game's files. */
const OUTSIDE: EditOrigin["author"] = { kind: "system", reason: "Changed outside Plumora Engine" };

export type SessionDeps = {
  /** Tells the window, at most once per turn of the event loop for edits. */
  onChange(state: ProjectState): void;
  /** What goes along with every open game, such as its exchange with the account. */
  accompany?(session: ProjectSession): Companion;
  /** The same for a game that is open read-only. */
  accompanyReadOnly?(session: ProjectSession): Companion;
  /** What art and sounds are made with; a session without it makes none. */
  workshop?: Workshop;
};

/** What plays the clips that are paid for. */
export type Clips = {
  /** Asked before one is paid for: not every browser plays them. */
  canDecode(): Promise<boolean>;
  /** A clip's frames as PNG files. */
  decode(mp4: Uint8Array, framesPerSecond: number): Promise<Uint8Array[]>;
};

export type Workshop = {
  pictures: PicturePool;
  /** The signed-in account, which pays, and the models that the user has chosen; null when nobody is signed in. */
  paying(): Promise<{ account: ModelAccount; models: Record<ModelRole, string> } | null>;
  clips: Clips;
  /** The user's own AI, for single questions; null when it isn't installed. */
  textModel(): TextModel | null;
};

/** What one step did to a design. It has no edits when another program made it. */
export type Change = { before: Design; after: Design; edits: readonly Edit[] };

export type Companion = {
  /** Nobody gets the game before. */
  ready?: Promise<unknown>;
  /** The game's design was changed. */
  changed(origin: EditOrigin, change: Change): void;
  /** Writes what it keeps in memory because the disk was full. */
  save?(): Promise<void>;
  /** The game is about to close: all of it is on the disk, and it can still be changed. */
  leave(): Promise<void>;
};

/** Several companions as one. */
export function together(...each: ((session: ProjectSession) => Companion)[]): (session: ProjectSession) => Companion {
  return (session) => {
    const companions = each.map((accompany) => accompany(session));
    return {
      ready: Promise.all(companions.map((companion) => companion.ready)),
      changed(origin, change) {
        for (const companion of companions) companion.changed(origin, change);
      },
      async save() {
        await Promise.all(companions.map((companion) => companion.save?.()));
      },
      async leave() {
        await Promise.all(companions.map((companion) => companion.leave()));
      },
    };
  };
}

/** What other rooms add to the state that the window gets of an open game, in the order they registered. */
const slices = new Map<string, (session: ProjectSession) => object>();

/** Gives the function that takes the slice away again, unless another has taken its name since. */
export function registerStateSlice(name: string, slice: (session: ProjectSession) => object): () => void {
  slices.set(name, slice);
  return () => {
    if (slices.get(name) === slice) slices.delete(name);
  };
}

registerStateSlice("history", (session) => session.changes.state());

/** Counted for all games together, so that one that is opened anew repeats none. */
let versions = 0;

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
  /** What is being paid for and could not be fetched later. Once it has come, it is about to be in the game. */
  readonly awaited = new Set<{ keys: readonly string[]; hasCome: boolean; notSaved: string | null }>();
  /** The game is about to close: what is being made now has a moment to come, and nothing more is paid for. */
  isLeaving = false;
  readonly changes: ChangeStore;
  readonly threads: ThreadStore;
  /** How often somebody has begun to look at the game anew. */
  refreshed = 0;
  /** What the user looks at in this game. */
  context: ChatContext = { tab: "blueprints", selection: [] };
  build: BuildState;

  readonly #deps: SessionDeps;
  readonly #origins = new AsyncLocalStorage<EditOrigin>();
  readonly #projectFile: OpenProjectFile;
  readonly #designFile: DesignFile;
  readonly #saver: GameSaver;
  readonly #unlock: () => Promise<void>;
  readonly #companion: Companion | undefined;
  #design: Design;
  #designVersion = ++versions;
  /** The tail of the edits; it never fails. */
  #lock: Promise<unknown> = Promise.resolve();
  #state: "open" | "closed" | "gone" = "open";
  #pushQueued = false;

  private constructor(
    id: string,
    dir: string,
    deps: SessionDeps,
    parts: {
      designFile: DesignFile;
      unlock: () => Promise<void>;
      design: Design;
      readOnly: boolean;
      projectFile: OpenProjectFile;
      build: BuildState;
      changes: ChangeStore;
      leftJobs: JobRow[];
    },
  ) {
    this.id = id;
    this.dir = dir;
    this.#deps = deps;
    this.#designFile = parts.designFile;
    this.#unlock = parts.unlock;
    this.#design = parts.design;
    this.readOnly = parts.readOnly;
    this.#projectFile = parts.projectFile;
    this.build = parts.build;
    this.changes = parts.changes;
    this.#saver = new GameSaver({
      projectFile: parts.projectFile,
      designFile: parts.designFile,
      design: () => this.#design,
      historySaved: () => this.changes.settled(),
      onChange: () => this.changedSoon(),
    });
    this.threads = new ThreadStore(dataPath(dir), Date.now, () => this.changedSoon());
    this.generating = new JobSet(parts.readOnly ? null : dataPath(dir, "jobs.json"));
    this.interrupted = parts.leftJobs.map(({ key, startedAt }) => ({
      name: generatingName(parts.design, key),
      startedAt,
    }));
    this.#companion = parts.readOnly ? deps.accompanyReadOnly?.(this) : deps.accompany?.(this);
  }

  /** A design file that is there and can't be read fails the opening: nothing ever takes its place. */
  static async open(id: string, dir: string, deps: SessionDeps): Promise<ProjectSession> {
    await refuseLinksOut(dir);
    const unlock = await lockGame(dir);
    try {
      return await ProjectSession.#load(id, dir, deps, unlock);
    } catch (error) {
      await unlock();
      throw error;
    }
  }

  static async #load(id: string, dir: string, deps: SessionDeps, unlock: () => Promise<void>): Promise<ProjectSession> {
    const designFile = new DesignFile(dir);
    let found = await designFile.load();
    if (!found) {
      // A drive that goes away just now leaves no design either: taken for an empty game, it would be written over. It can
      // come and go between any two looks, so one look at the folder has to tell.
      const names = await readdir(dataPath(dir)).catch(() => null);
      const hasDesign = names?.includes("design.json");
      if (hasDesign) found = await designFile.load();
      if (!names || (hasDesign && !found)) throw new Error(`The folder of this game is gone: ${dir}.`);
    }
    const { design, readOnly } = found ?? { design: emptyDesign(), readOnly: false };
    const projectFile = await OpenProjectFile.load(dir);
    const { build: lastBuild } = projectFile.now;
    const hasWebBuild = await exists(webBuildPage(dir));
    const build: BuildState = {
      state: "idle",
      version: hasWebBuild ? 1 : 0,
      hasWebBuild,
      hasCode: await hasGameCode(dir),
      log: [],
      ...(lastBuild?.summary === undefined ? {} : { summary: lastBuild.summary }),
      ...(lastBuild?.controls === undefined ? {} : { controls: lastBuild.controls }),
    };
    // The history asks for the game only once something was changed in it, and then the session is there.
    let session: ProjectSession;
    const changes = await ChangeStore.load(
      dataPath(dir, "history"),
      {
        apply: (edits, origin, committed) => session.applyEdits(edits, origin, committed),
        onChange: () => session.changedSoon(),
      },
      { designWritten: () => designFile.written, readOnly, onJoined: () => session.changedSoon() },
    );
    if (readOnly) await unlock(); // it writes nothing
    const leftJobs = readOnly ? [] : await JobSet.leftIn(dataPath(dir, "jobs.json"));
    session = new ProjectSession(id, dir, deps, {
      designFile,
      unlock,
      design,
      readOnly,
      projectFile,
      build,
      changes,
      leftJobs,
    });
    await session.#companion?.ready;
    return session;
  }

  get design(): Design {
    return this.#design;
  }

  get designVersion(): number {
    return this.#designVersion;
  }

  get workshop(): Workshop {
    if (!this.#deps.workshop) throw new Error("this session has nothing to make art with");
    return this.#deps.workshop;
  }

  /** Why the game can't be changed, as a sentence; null when it can. */
  get refusal(): string | null {
    return this.refusalBeside ?? (this.readOnly ? READ_ONLY : null);
  }

  /** The same for what stands beside the design: a read-only game takes a new cover, too. */
  get refusalBeside(): string | null {
    if (this.#state === "gone") return GONE;
    return this.#state === "closed" ? CLOSED : null;
  }

  get file(): Readonly<ProjectFile> {
    return this.#projectFile.now;
  }

  /** Why the latest changes, what was said last or what was paid for isn't on the disk yet, as a sentence; null when it is. */
  get notSaved(): string | null {
    const paid = [...this.awaited].find(({ notSaved }) => notSaved !== null);
    return this.#saver.notSaved ?? this.threads.notSaved ?? paid?.notSaved ?? null;
  }

  state(): ProjectState {
    const core = {
      id: this.id,
      dir: this.dir,
      design: this.#design,
      designVersion: this.#designVersion,
      costUsd: this.file.costUsd,
      generating: [...this.generating],
      interrupted: this.interrupted,
      build: this.build,
      readOnly: this.readOnly,
      notSaved: this.notSaved,
    };
    const added = [...slices.values()].map((slice) => slice(this));
    return asLive(`project ${this.id}`, Object.assign({}, core, ...added) as ProjectState);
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

  /** A function makes the edit from the design that its turn finds, or says why there is none any more. */
  async edit(edit: Edit | ((live: Design) => Edit | Failure), origin = this.currentOrigin()): Promise<EditResult> {
    const done: Edit[] = [];
    return this.#change(origin, done, (design) => {
      const made = typeof edit === "function" ? edit(design) : edit;
      if (!("type" in made)) return made as Failure;
      done.push(made as Edit);
      return applyEdit(design, made as Edit);
    });
  }

  /**
   * All or none, as one closed step of the history. A function makes the edits for the design that their turn finds;
   * `committed` is called the moment they are recorded.
   */
  async applyEdits(
    edits: readonly Edit[] | ((live: Design) => readonly Edit[]),
    origin: EditOrigin,
    committed?: (before: Design, after: Design) => void,
  ): Promise<EditResult> {
    const done: Edit[] = [];
    const applyAll = (before: Design): EditResult => {
      let design = before;
      const warnings: string[] = [];
      for (const edit of typeof edits === "function" ? edits(before) : edits) {
        done.push(edit);
        const applied = applyEdit(design, edit);
        if (!applied.ok) return applied;
        design = applied.design;
        warnings.push(...(applied.warnings ?? []));
      }
      return { ok: true, design, ...(warnings.length > 0 && { warnings }) };
    };
    return this.#change(origin, done, applyAll, (before, after) => {
      committed?.(before, after);
      this.changes.closeFor(origin);
    });
  }

  async #change(
    origin: EditOrigin,
    edits: readonly Edit[],
    apply: (design: Design) => EditResult,
    committed?: (before: Design, after: Design) => void,
  ): Promise<EditResult> {
    const { result, saved } = await this.exclusive(async () => {
      await this.#followDisk();
      const { refusal } = this;
      if (refusal !== null) return { result: fail(refusal), saved: null };
      const before = this.#design;
      const result = apply(before);
      if (!result.ok || result.design === before) return { result, saved: null };
      const saved = this.#commit(result.design, origin, edits);
      committed?.(before, result.design);
      return { result, saved }; // in a record, since a bare promise would keep the next edit waiting for the disk
    });
    await saved;
    const kept = result.ok ? this.#designFile.keptCopies() : [];
    if (!result.ok || kept.length === 0) return result;
    const warning = `Another program had changed the game's file. What it wrote is kept beside it: ${kept.join(", ")}.`;
    return { ...result, warnings: [...(result.warnings ?? []), warning] };
  }

  /** What another program has written into the design's file counts from now on, as a step that can be undone. */
  async #followDisk(): Promise<void> {
    if (this.#state !== "open" || this.readOnly || this.#saver.notSaved !== null) return;
    if (!(await this.#designFile.isChanged())) return;
    const found = await this.#designFile.load().catch(() => null); // half-written or damaged: the next save keeps a copy
    if (found?.readOnly) this.#state = "closed"; // a newer studio has it now; opened again, it is read-only
    if (!found || found.readOnly || diffEntities(this.#design, found.design).length === 0) return;
    const origin = { author: OUTSIDE, batch: `outside-${Date.now()}` };
    this.#commit(found.design, origin, []);
    this.changes.closeFor(origin);
  }

  /** Looks whether another program has changed the game. False when it must be opened anew, or is gone. */
  async refresh(): Promise<boolean> {
    this.refreshed++;
    await this.exclusive(() => this.#followDisk());
    await this.#projectFile.follow().catch(() => {}); // it is read again at the next save
    return this.#state === "open" && (await exists(dataPath(this.dir)));
  }

  /** Makes the design the game's and starts its writes. */
  #commit(design: Design, origin: EditOrigin, edits: readonly Edit[]): Promise<void> {
    const before = this.#design;
    this.changes.record(origin, before, design);
    this.#design = design;
    this.#designVersion = ++versions;
    this.#projectFile.now.updatedAt = new Date().toISOString();
    this.changedSoon();
    const saved = this.#saver.save();
    this.#companion?.changed(origin, { before, after: design, edits });
    return saved;
  }

  /** As `notSaved`, after one more try to save them. */
  async unsaved(): Promise<string | null> {
    await this.#companion?.save?.();
    return (await this.#saver.unsaved()) ?? (this.threads.notSaved && this.threads.saveAll());
  }

  /** What is paid for and would be lost if the studio ended now, as a sentence; null when there is nothing. */
  get stillComing(): string | null {
    const keys = [...this.awaited].flatMap((one) => (one.hasCome ? [] : one.keys));
    const names = [...new Set(keys.map((key) => generatingName(this.#design, key)))];
    if (names.length === 0) return null;
    const [first, ...others] = names;
    const more = others.length > 0 ? ` and ${others.length} more` : "";
    return `Still being made, and already paid for: ${first}${more}.`;
  }

  /** Saves what is known beside the design, or fails and leaves it. Without `touch` the game doesn't count as changed. */
  async saveFile({ touch = true, ...fields }: { touch?: boolean } & Partial<ProjectFile> = {}): Promise<void> {
    if (this.#state === "gone") return;
    if (this.#state === "closed") throw new Error(CLOSED); // the game may be open anew, with a newer file
    const file = this.#projectFile.now;
    const before = { ...file };
    Object.assign(file, fields);
    if (touch) file.updatedAt = new Date().toISOString();
    try {
      await this.#saver.saveFile();
    } catch (error) {
      for (const name of Object.keys(fields)) Object.assign(file, { [name]: before[name as keyof ProjectFile] });
      throw error;
    }
  }

  /** What generation for this game cost, in US dollars. */
  addCost(usd: number): void {
    if (!(usd > 0)) return;
    charge(usd);
    this.#projectFile.now.costUsd += usd;
    this.#saver.saveFileSoon();
    this.changed();
  }

  /**
   * Writes everything to the disk; from then on the game can't be changed through this session, so that a late job
   * can't write what it knows over something newer. What was asked for before still counts.
   */
  async close(): Promise<void> {
    if (this.#companion) {
      this.changes.closeAll();
      await Promise.allSettled([this.#saver.flush(), this.changes.flush(), this.threads.flush()]);
      await this.#companion.leave();
    }
    await this.exclusive(() => {
      if (this.#state === "open") this.#state = "closed";
    });
    this.changes.closeAll();
    await this.#saver.close();
    await Promise.allSettled([this.changes.close(), this.threads.close(), this.generating.close()]);
    await this.#unlock();
  }

  /** Takes no more edits, if all of it is on the disk: what is answered now could have its folder gone before it is saved. */
  async letGo(): Promise<boolean> {
    if (this.#state === "open" && (await this.unsaved()) !== null) return false;
    return this.exclusive(async () => {
      if (this.#state === "open" && (await this.#saver.unsaved()) !== null) return false; // an edit has come meanwhile
      this.#state = (await exists(dataPath(this.dir))) ? "closed" : "gone";
      return true;
    });
  }

  /** The game was deleted: no late write may bring its folder back. */
  markGone(): void {
    this.#state = "gone";
  }
}
