import { mkdir, mkdtemp, rename, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { ProjectStore } from "../../src/main/games/project-store.ts";
import { OpenSessions } from "../../src/main/session/open-sessions.ts";

const GAMES = 3;
const STEPS = 25;
const STUCK_MS = 60_000;

type Outcome = { orders: number; edits: number; stuck: number; lost: number };

/**
 * Games are opened, edited, closed, moved and deleted in any order and at once, while the drive that they are on goes away and
 * comes back. All of it must come to an end, and whatever edit was answered must be in its game.
 */
export async function tortureFolders(orders: number): Promise<Outcome> {
  const outcome: Outcome = { orders: 0, edits: 0, stuck: 0, lost: 0 };
  for (; outcome.orders < orders; outcome.orders++) {
    const drive = await mkdtemp(join(tmpdir(), "torture-"));
    const studio = await Studio.open(drive);
    const work = Promise.all(Array.from({ length: STEPS }, () => studio.doSomething()));
    const isOver = await Promise.race([work.then(() => studio.leave()), wait(STUCK_MS, false, { ref: false })]);
    if (!isOver) {
      outcome.stuck++;
      console.log(`stuck: ${studio.steps.join(", ")}`);
      continue; // its folder stays, since it may go on after all
    }
    const lost = await studio.missing();
    if (lost.length > 0) console.log(`${lost.join(" and ")} lost by: ${studio.steps.join(", ")}`);
    outcome.edits += studio.answered.size;
    outcome.lost += lost.length;
    await rm(drive, { recursive: true, force: true });
  }
  return outcome;
}

class Studio {
  readonly steps: string[] = [];
  /** The edits that were answered, each with its game. */
  readonly answered = new Map<string, string>();
  readonly #drive: string;
  readonly #store: ProjectStore;
  readonly #sessions: OpenSessions;
  readonly #deleted = new Set<string>();
  /** Those whose deletion wasn't refused. */
  readonly #removed = new Set<string>();
  readonly #ids: string[] = [];
  #folder = "games";
  #work: Promise<void> = Promise.resolve();
  /** Over when the drive is there. */
  #away: Promise<unknown> = Promise.resolve();
  /** The user is asked before something unsaved is closed, so nothing is while the drive is away. */
  readonly #closings = new Set<Promise<unknown>>();

  private constructor(drive: string) {
    this.#drive = join(drive, "drive");
    this.#store = new ProjectStore(() => join(this.#drive, this.#folder));
    this.#sessions = new OpenSessions(this.#store, { onChange() {} });
  }

  static async open(drive: string): Promise<Studio> {
    const studio = new Studio(drive);
    for (const folder of ["games", "other"]) await mkdir(join(studio.#drive, folder), { recursive: true });
    for (let n = 0; n < GAMES; n++) studio.#ids.push(await studio.#store.create());
    return studio;
  }

  async doSomething(): Promise<void> {
    await wait(Math.random() * 150);
    const id = this.#ids[Math.floor(Math.random() * this.#ids.length)] as string;
    const step = Math.floor(Math.random() * 12);
    if (step < 6) await this.#edit(id, step < 3);
    else if (step < 8) await this.#closing(`close ${id}`, () => this.#sessions.close(id));
    else if (step < 10) await this.#closing("move", () => this.#move());
    else if (step < 11) await this.#leaveAndComeBack();
    else if (this.#deleted.size === 0) await this.#closing(`delete ${id}`, () => this.#delete(id));
  }

  async #edit(id: string, anew: boolean): Promise<void> {
    const word = `n_${this.steps.length}`;
    this.steps.push(`${anew ? "open and edit" : "edit"} ${id} (${word})`);
    const opening = anew ? this.#sessions.refreshed(id) : this.#sessions.session(id);
    const session = await opening.catch(() => null); // it was deleted, or its drive is away
    const result = await session?.edit({ type: "node.add", node: { id: word, name: word } });
    if (result?.ok) this.answered.set(word, id);
  }

  async #closing(name: string, job: () => Promise<unknown>): Promise<void> {
    const closing = this.#away.then(() => {
      this.steps.push(name);
      return job();
    });
    this.#closings.add(closing);
    await closing.finally(() => this.#closings.delete(closing));
  }

  #move(): Promise<void> {
    return this.#sessions.whileClosed(() =>
      this.#inTurn(async () => {
        const from = this.#store.root;
        const ids = (await this.#store.list()).map(({ id }) => id);
        this.#folder = this.#folder === "games" ? "other" : "games";
        for (const id of ids) await rename(join(from, id), join(this.#store.root, id));
      }),
    );
  }

  async #delete(id: string): Promise<void> {
    this.#deleted.add(id);
    const remove = () => {
      this.#removed.add(id);
      return rm(this.#store.dir(id), { recursive: true, force: true });
    };
    await this.#sessions
      .whileDeleting(id, () => this.#inTurn(remove))
      .catch((error: Error) => {
        if (!error.message.includes("in another folder by now")) throw error; // they were moved just then: it stays
      });
  }

  /** No folder is moved while it is being removed. */
  #inTurn(job: () => Promise<void>): Promise<void> {
    this.#work = this.#work.then(job);
    return this.#work;
  }

  async #leaveAndComeBack(): Promise<void> {
    const closings = [...this.#closings];
    this.#away = this.#away.then(async () => {
      await Promise.allSettled(closings);
      this.steps.push("the drive leaves");
      await rename(this.#drive, `${this.#drive} away`);
      await wait(Math.random() * 100);
      await rm(this.#drive, { recursive: true, force: true }); // what was written in its place can't be seen any more
      await rename(`${this.#drive} away`, this.#drive);
      this.steps.push("it is back");
    });
    await this.#away;
  }

  async leave(): Promise<true> {
    while ((await this.#sessions.unsaved()).length > 0) await wait(100);
    await this.#sessions.closeAll();
    return true;
  }

  /** The answered edits that another studio doesn't find. */
  async missing(): Promise<string[]> {
    const next = new OpenSessions(this.#store, { onChange() {} });
    const lost: string[] = [];
    for (const id of this.#ids.filter((id) => !this.#removed.has(id))) {
      const board = await next.session(id).then(
        ({ design }) => design.board,
        ({ message }: Error) => {
          console.log(`${id} doesn't open: ${message}`);
          return [];
        },
      );
      const there = new Set(board.map((node) => node.id));
      for (const [word, game] of this.answered) if (game === id && !there.has(word)) lost.push(word);
    }
    await next.closeAll();
    return lost;
  }
}
