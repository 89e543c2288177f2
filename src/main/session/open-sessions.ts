import { access, constants } from "node:fs/promises";
import { isProjectId, type UnsavedGame } from "../../shared/games.ts";
import { exists } from "../games/files.ts";
import { dataPath } from "../games/game-folder.ts";
import { assertNotOpenElsewhere } from "../games/game-lock.ts";
import type { ProjectStore } from "../games/project-store.ts";
import { ProjectSession, type SessionDeps } from "./project-session.ts";

/** The games that are open: one session each, opened on first use and kept until something closes it. */
export class OpenSessions {
  readonly #store: ProjectStore;
  readonly #deps: SessionDeps;
  /** Openings under way too: whoever asks meanwhile gets the same session. */
  readonly #sessions = new Map<string, Promise<ProjectSession>>();
  /** A game must be wholly on the disk before it can be read from there again. */
  readonly #closing = new Map<string, Promise<void>>();
  readonly #deleting = new Map<string, Promise<unknown>>();
  /** Over when the games are where they belong: until then none opens. */
  #moving: Promise<unknown> = Promise.resolve();

  constructor(store: ProjectStore, deps: SessionDeps) {
    this.#store = store;
    this.#deps = deps;
  }

  /** The one way to reach a game. */
  session(id: unknown): Promise<ProjectSession> {
    if (!isProjectId(id)) return Promise.reject(new Error("invalid project id"));
    let session = this.#sessions.get(id);
    if (!session) {
      session = this.#open(id);
      this.#sessions.set(id, session);
      session.catch(() => {
        if (this.#sessions.get(id) === session) this.#sessions.delete(id); // the next opening can succeed
      });
    }
    return session;
  }

  async #open(id: string): Promise<ProjectSession> {
    const gone = () => new Error(`No game ${id}: it was deleted, or never made.`);
    if (this.#deleting.has(id)) throw gone(); // a move that waits for that would wait for this opening, too
    await Promise.all([this.#moving, this.#closing.get(id)]); // as they are now: what begins later waits for this opening
    const dir = this.#store.dir(id);
    await this.#store.upgrade(dir);
    if (this.#deleting.has(id) || !(await exists(dataPath(dir)))) throw gone();
    return ProjectSession.open(id, dir, this.#deps);
  }

  /** For whoever looks at a game anew: other programs may have changed or deleted it since it was opened. */
  async refreshed(id: string): Promise<ProjectSession> {
    const session = await this.session(id);
    if (await session.refresh()) return session;
    // The drive that it is on may come back: until then its latest changes are only here.
    if (!(await session.letGo())) return session;
    if ((await this.find(id)) === session) await this.close(id);
    return this.session(id); // fails, unless the folder has come back
  }

  /** The games of which something would be lost if the studio ended now: their latest changes, or what is paid for. */
  async unsaved(): Promise<UnsavedGame[]> {
    const games = (await this.all()).map(async (session) => {
      const game = { id: session.id, title: session.design.title };
      const reason = await session.unsaved();
      if (reason !== null) return [{ ...game, reason }];
      const { stillComing } = session;
      return stillComing === null ? [] : [{ ...game, reason: stillComing, isComing: true as const }];
    });
    return (await Promise.all(games)).flat();
  }

  /** The game's session if it is open, also when it is just being opened. */
  async find(id: string): Promise<ProjectSession | null> {
    return (await this.#sessions.get(id)?.catch(() => null)) ?? null;
  }

  /** All that are open, once those that are being opened are. */
  async all(): Promise<ProjectSession[]> {
    const sessions = await Promise.all([...this.#sessions.keys()].map((id) => this.find(id)));
    return sessions.filter((session) => session !== null);
  }

  /** The studio is about to end: what wouldn't come in time isn't paid for any more. */
  async payNoMore(): Promise<void> {
    for (const session of await this.all()) session.isLeaving = true;
  }

  async close(id: string): Promise<void> {
    const opened = this.#sessions.get(id);
    if (!opened) return this.#closing.get(id);
    this.#sessions.delete(id);
    const closed = opened.then(
      (session) => session.close(),
      () => {}, // it never opened
    );
    this.#closing.set(id, closed);
    await closed.finally(() => {
      if (this.#closing.get(id) === closed) this.#closing.delete(id); // it may be open anew, and closing again
    });
  }

  async closeAll(): Promise<void> {
    await Promise.allSettled([...this.#sessions.keys(), ...this.#closing.keys()].map((id) => this.close(id)));
  }

  /** Closes every game and keeps them closed while the job changes where they are. Who asks for one meanwhile waits. */
  async whileClosed<T>(job: () => Promise<T>): Promise<T> {
    const ready = [this.#moving, this.closeAll(), ...this.#deleting.values()]; // what is half in the trash can't be moved
    const moved = Promise.all(ready).then(job);
    this.#moving = moved.catch(() => {}); // whoever asked for the move hears of it; the games open again all the same
    return moved;
  }

  /** Closes the game for good and keeps it from being opened while the job takes its folder away. */
  async whileDeleting<T>(id: string, job: () => Promise<T>): Promise<T> {
    const dir = this.#store.dir(id);
    const deleted = this.#moving.then(async () => {
      // Another folder can hold another game of this id, or the copy that counts from now on.
      if (this.#store.dir(id) !== dir) throw new Error("the games are in another folder by now. Try again.");
      const session = await this.find(id);
      // A drive that is away or write-protected keeps the game: closed now, it would lose what isn't saved yet.
      if (session) await access(dir, constants.W_OK);
      await this.close(id);
      session?.markGone();
      await assertNotOpenElsewhere(dir);
      return job();
    });
    const over = deleted.catch(() => {}); // whoever deletes it hears of it
    this.#deleting.set(id, over);
    try {
      return await deleted;
    } finally {
      if (this.#deleting.get(id) === over) this.#deleting.delete(id);
    }
  }
}
