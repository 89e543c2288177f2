import { randomBytes } from "node:crypto";
import { readdir, rename, stat } from "node:fs/promises";
import { join } from "node:path";
import { type AgentId, type ChatMessage, isAgentId, isThreadId, type ThreadMeta } from "../../shared/chats.ts";
import { sameJson } from "../../shared/entities/canonical.ts";
import { latestFirst } from "../../shared/latest-first.ts";
import { recordOf } from "../../shared/record.ts";
import { inPlainWords, markDamaged, readJson, readText, writeJson } from "../games/files.ts";
import { SharedFile } from "../games/shared-file.ts";
import { readMessages, ThreadFile } from "./thread-file.ts";

const TITLE_LENGTH = 80;
/** To write a longer thread after each reply takes time. It can wait, but not for long: other computers read it. */
const LONG_BYTES = 1024 * 1024;
const LONG_WAIT_MS = 50_000;
const SAVE_AGAIN_MS = 5000;

/** The threads that every game has, in the order shown. */
const PINNED_THREADS = [
  { id: "main", agent: "partner", title: "Design partner" },
  { id: "levels", agent: "level", title: "Level assistant" },
] as const satisfies Pick<ThreadMeta, "id" | "agent" | "title">[];

/** Other computers write the index too: a name counts by when it was given, whatever was said in the thread since. */
type StoredThread = ThreadMeta & { renamedAt?: string };

/** A game's chat threads: an index of them, and a file with the messages of each. */
export class ThreadStore {
  /** Also where each AI agent's own record of a thread is kept. */
  readonly dir: string;
  readonly #oldestChat: string;
  readonly #now: () => number;
  readonly #onChange: () => void;
  readonly #index: SharedFile;
  readonly #files = new Map<string, ThreadFile>();
  /** Each saves what a thread's file lacks of what was said in it. */
  readonly #savers = new Set<() => Promise<unknown>>();
  #soon: NodeJS.Timeout | undefined;
  /** Why not all that was said is on the disk, as a sentence; null when it is. */
  notSaved: string | null = null;
  /** By id, in the order made. */
  #threads = new Map<string, StoredThread>();
  #loaded: Promise<void> | null = null;
  /** Settles when everything asked for so far is on the disk, or has failed. */
  #settled: Promise<void> = Promise.resolve();
  /** The tail of the changes; it never fails. */
  #changes: Promise<unknown> = Promise.resolve();
  /** The index on the disk is another computer's, and lacks something that is known here. */
  #isBehind = false;
  #closed = false;

  /** `onChange` hears of another `notSaved`. */
  constructor(dataFolder: string, now: () => number = Date.now, onChange = () => {}) {
    this.dir = join(dataFolder, "threads");
    this.#oldestChat = join(dataFolder, "chat.json");
    this.#now = now;
    this.#onChange = onChange;
    this.#index = new SharedFile(this.#path("index"), () => this.#takeIn());
  }

  load(): Promise<void> {
    this.#loaded ??= this.#track(() =>
      this.#load().catch((error: Error) => {
        this.#loaded = null; // a file that another program holds can be read at the next call
        throw error;
      }),
    );
    return this.#loaded;
  }

  /** The pinned threads, then the others, the one used last first. */
  async list({ archived = false } = {}): Promise<ThreadMeta[]> {
    await this.load();
    await this.#changes; // whoever has just named a thread finds it under that name
    if (await this.#index.isChanged()) await this.#index.read(() => this.#takeIn()).catch(() => {}); // the next change does
    const shown = [...this.#threads.values()].filter((thread) => archived || !thread.archived);
    const pinned = PINNED_THREADS.flatMap(({ id }) => shown.find((thread) => thread.id === id) ?? []);
    const others = shown.filter(({ id }) => !isPinned(id)).sort(latestFirst);
    return [...pinned, ...others].map((thread) => ({ ...thread }));
  }

  async get(id: string): Promise<ThreadMeta | null> {
    await this.load();
    const thread = this.#threads.get(id);
    return thread ? { ...thread } : null;
  }

  create(agent: AgentId, title = ""): Promise<ThreadMeta> {
    return this.#inTurn(async () => {
      await this.load();
      const now = this.#now();
      const id = `t_${now.toString(36)}${randomBytes(3).toString("hex")}`;
      const partner = PINNED_THREADS.find((pinned) => pinned.agent === agent)?.title ?? agent;
      const thread = newThread({ id, agent, title: titleOf(title) || `New chat with the ${partner}` }, now);
      await this.#writeIndex(thread);
      return { ...thread };
    });
  }

  async history(id: string): Promise<ChatMessage[]> {
    if (!isThreadId(id)) return [];
    await this.load();
    return readMessages(this.#path(id));
  }

  /** The same for the one who saves the thread: only what is new to them is joined with what they save. */
  async read(id: string): Promise<ChatMessage[]> {
    if (!isThreadId(id)) return [];
    await this.load();
    return this.#file(id).read();
  }

  /** Whether another computer has said something in the thread since it was last read or saved. */
  hasNews(id: string): Promise<boolean> {
    return this.#file(id).isChanged();
  }

  /** Replaces the thread's messages. Gives them with what another computer has said there since they were read. */
  async save(id: string, messages: readonly ChatMessage[], costUsd = 0): Promise<readonly ChatMessage[]> {
    let saved = messages;
    await this.#change(id, async (thread) => {
      saved = await this.#file(id).write(messages);
      this.#count(thread, saved);
      if (costUsd > 0) thread.costUsd += costUsd;
    });
    return saved;
  }

  #count(thread: ThreadMeta, messages: readonly ChatMessage[]): void {
    thread.updatedAt = new Date(this.#now()).toISOString();
    thread.messageCount = messages.length;
  }

  /** `save` writes what a thread's file lacks. It is called when the game closes, and after a failure until all is saved. */
  keepSaved(save: () => Promise<unknown>): void {
    this.#savers.add(save);
  }

  /** For messages that are safe beside the thread's file: a long one is written later. False when it isn't long. */
  async saveLater(id: string, messages: readonly ChatMessage[]): Promise<boolean> {
    const file = await stat(this.#path(id)).catch(() => null);
    if (!file || file.size < LONG_BYTES) return false;
    this.#soon ??= setTimeout(() => this.saveAll(), LONG_WAIT_MS).unref();
    await this.#change(id, (thread) => this.#count(thread, messages)).catch(() => {}); // it is written again with the thread
    return true;
  }

  /** Saves whatever isn't saved yet. What fails is tried again soon; gives `notSaved`. */
  async saveAll(): Promise<string | null> {
    clearTimeout(this.#soon);
    this.#soon = undefined;
    const outcomes = await Promise.allSettled([...this.#savers].map((save) => save()));
    const failed = outcomes.find((outcome) => outcome.status === "rejected");
    this.tellUnsaved(failed ? inPlainWords(failed.reason) : null);
    return this.notSaved;
  }

  tellUnsaved(reason: string | null): void {
    if (reason !== null && !this.#closed) {
      clearTimeout(this.#soon);
      this.#soon = setTimeout(() => this.saveAll(), SAVE_AGAIN_MS).unref();
    }
    if (this.notSaved === reason) return;
    this.notSaved = reason;
    this.#onChange();
  }

  rename(id: string, title: string): Promise<void> {
    return this.#change(id, (thread) => {
      const given = titleOf(title);
      if (!given) throw new Error("A thread needs a title.");
      thread.title = given;
      thread.renamedAt = new Date(this.#now()).toISOString();
    });
  }

  archive(id: string): Promise<void> {
    return this.#change(id, (thread) => {
      if (isPinned(id)) throw new Error("The pinned threads can't be archived.");
      thread.archived = true;
    });
  }

  /** Waits for everything asked for so far; who asked has been told of failures. */
  flush(): Promise<void> {
    return this.#settled;
  }

  /** Writes everything; from then on nothing: the game may be gone, or open anew with threads that this store doesn't know. */
  async close(): Promise<void> {
    await this.saveAll();
    await this.list().catch(() => {}); // another computer's index may have taken the place of this one's
    if (this.#isBehind) await this.#inTurn(() => this.#writeIndex()).catch(() => {}); // who named a chat was told if it failed
    this.#closed = true;
    clearTimeout(this.#soon);
    await this.flush();
  }

  /** A change counts once it is on the disk: on a full one, who asked is told, and the thread is as it was. */
  #change(id: string, change: (thread: StoredThread) => void | Promise<void>): Promise<void> {
    return this.#inTurn(async () => {
      const thread = await this.get(id);
      if (!thread) throw new Error(`No chat thread ${id}.`);
      await change(thread);
      await this.#writeIndex(thread);
    });
  }

  /** One change after the other: each writes the whole index. */
  #inTurn<T>(work: () => Promise<T>): Promise<T> {
    return this.#track(() => {
      const run = this.#changes.then(work);
      this.#changes = run.catch(() => {}); // its caller hears of it; the next change is made all the same
      return run;
    });
  }

  #track<T>(work: () => Promise<T>): Promise<T> {
    if (this.#closed) return Promise.reject(new Error("This game was closed: its chats can't be changed any more."));
    const running = work();
    this.#settled = Promise.allSettled([this.#settled, running]).then(() => {});
    return running;
  }

  async #load(): Promise<void> {
    const now = this.#now();
    await this.#index.read(() => this.#takeIn());
    const threads = this.#threads;
    const moved = await this.#moveOldestChat();
    const pinned = PINNED_THREADS.filter(({ id }) => moved || !threads.has(id));
    const found = [...pinned, ...(await this.#strays(threads))];
    for (const about of found) {
      const thread = threads.get(about.id) ?? newThread(about, now);
      thread.messageCount = (await readMessages(this.#path(about.id))).length;
      threads.set(about.id, thread);
    }
    if (found.length === 0) return; // a sync program may be about to bring a newer index: one that is only looked at stays as it is
    await this.#writeIndex().catch(() => {}); // on a full disk the chats can still be read; the next change writes it
  }

  async #takeIn(): Promise<void> {
    for (const [id, thread] of await this.#readIndex()) {
      const now = joined(this.#threads.get(id), thread);
      this.#threads.set(id, now);
      if (!sameJson(now, thread)) this.#isBehind = true;
    }
  }

  /** Chats that the index doesn't know: it was lost, or another computer's has taken its place. */
  async #strays(known: ReadonlyMap<string, ThreadMeta>): Promise<Pick<ThreadMeta, "id" | "agent" | "title">[]> {
    const names = await readdir(this.dir).catch(() => []); // there is none yet
    const ids = names.filter((name) => name.endsWith(".json")).map((name) => name.slice(0, -".json".length));
    const strays = ids.filter((id) => isThreadId(id) && !isPinned(id) && !known.has(id)).sort();
    const found = strays.map(async (id) => {
      const messages = await readMessages(this.#path(id));
      const text = messages[0]?.parts.find(({ type }) => type === "text")?.text;
      const { agent } = recordOf(messages.find(({ role }) => role === "assistant")?.metadata);
      const title = titleOf(typeof text === "string" ? text : "") || id;
      return messages.length > 0 ? [{ id, agent: isAgentId(agent) ? agent : "partner", title }] : [];
    });
    return (await Promise.all(found)).flat();
  }

  async #readIndex(): Promise<Map<string, StoredThread>> {
    const path = this.#path("index");
    const { threads: stored } = recordOf(await readJson(path));
    const rows = Array.isArray(stored) ? stored : [];
    const threads = new Map(rows.flatMap((row) => threadOf(row) ?? []).map((thread) => [thread.id, thread]));
    if (!Array.isArray(stored) || threads.size < rows.length) markDamaged(path);
    return threads;
  }

  /** The oldest games had a single chat: it becomes the design partner's. Says whether there was one to move. */
  async #moveOldestChat(): Promise<boolean> {
    const main = this.#path("main");
    if ((await readText(this.#oldestChat)) === null || (await readText(main)) !== null) return false;
    await writeJson(main, await readMessages(this.#oldestChat));
    await rename(this.#oldestChat, `${this.#oldestChat}.bak`).catch(() => {}); // left where it is, it is never moved again
    return true;
  }

  async #writeIndex(changed?: StoredThread): Promise<void> {
    const threads = () =>
      changed ? new Map(this.#threads).set(changed.id, joined(this.#threads.get(changed.id), changed)) : this.#threads;
    await this.#index.write(() => `${JSON.stringify({ version: 1, threads: [...threads().values()] }, null, 2)}\n`);
    this.#threads = threads();
    this.#isBehind = false;
  }

  #file(id: string): ThreadFile {
    const file = this.#files.get(id) ?? new ThreadFile(this.#path(id));
    this.#files.set(id, file);
    return file;
  }

  #path(name: string): string {
    return join(this.dir, `${name}.json`);
  }
}

/**
 * Two states of one thread: the later one counts, with the name that was given last. Of two from the same moment it is the
 * second. What is archived stays so.
 */
function joined(first: StoredThread | undefined, second: StoredThread): StoredThread {
  if (!first) return second;
  const later = first.updatedAt > second.updatedAt ? first : second;
  const [one = "", other = ""] = [first.renamedAt, second.renamedAt];
  const { title, renamedAt } = one === other ? later : one > other ? first : second;
  return { ...later, title, ...(renamedAt && { renamedAt }), archived: first.archived || second.archived };
}

function isPinned(id: string): boolean {
  return PINNED_THREADS.some((pinned) => pinned.id === id);
}

function titleOf(text: string): string {
  return text.trim().slice(0, TITLE_LENGTH);
}

function newThread({ id, agent, title }: Pick<ThreadMeta, "id" | "agent" | "title">, now: number): ThreadMeta {
  const at = new Date(now).toISOString();
  return { id, agent, title, createdAt: at, updatedAt: at, costUsd: 0, messageCount: 0, archived: false };
}

/** A thread as the index has it, or null for one that can't be told apart or has no agent to talk to. */
function threadOf(row: unknown): StoredThread | null {
  const { id, agent, title, renamedAt, createdAt, updatedAt, costUsd, messageCount, archived } = recordOf(row);
  if (!isThreadId(id) || !isAgentId(agent)) return null;
  const made = typeof createdAt === "string" ? createdAt : new Date(0).toISOString();
  return {
    id,
    agent,
    title: typeof title === "string" ? title.slice(0, TITLE_LENGTH) : id,
    ...(typeof renamedAt === "string" && { renamedAt }),
    createdAt: made,
    updatedAt: typeof updatedAt === "string" ? updatedAt : made,
    costUsd: typeof costUsd === "number" && Number.isFinite(costUsd) ? costUsd : 0,
    messageCount: typeof messageCount === "number" ? messageCount : 0,
    archived: archived === true,
  };
}
