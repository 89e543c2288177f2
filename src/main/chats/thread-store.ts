import { randomBytes } from "node:crypto";
import { readdir, rename } from "node:fs/promises";
import { join } from "node:path";
import {
  type AgentId,
  type ChatMessage,
  isAgentId,
  isChatMessage,
  isThreadId,
  type ThreadMeta,
} from "../../shared/chats.ts";
import { latestFirst } from "../../shared/latest-first.ts";
import { recordOf } from "../../shared/record.ts";
import { markDamaged, readJson, readText, writeJson } from "../games/files.ts";

const TITLE_LENGTH = 80;

/** The threads that every game has, in the order shown. */
const PINNED_THREADS = [
  { id: "main", agent: "partner", title: "Design partner" },
  { id: "levels", agent: "level", title: "Level assistant" },
] as const satisfies Pick<ThreadMeta, "id" | "agent" | "title">[];

/** A game's chat threads: an index of them, and a file with the messages of each. */
export class ThreadStore {
  /** Also where each AI agent's own record of a thread is kept. */
  readonly dir: string;
  readonly #oldestChat: string;
  readonly #now: () => number;
  /** By id, in the order made. */
  #threads = new Map<string, ThreadMeta>();
  #loaded: Promise<void> | null = null;
  /** Settles when everything asked for so far is on the disk, or has failed. */
  #settled: Promise<void> = Promise.resolve();
  /** The tail of the changes; it never fails. */
  #changes: Promise<unknown> = Promise.resolve();
  #closed = false;

  constructor(dataFolder: string, now: () => number = Date.now) {
    this.dir = join(dataFolder, "threads");
    this.#oldestChat = join(dataFolder, "chat.json");
    this.#now = now;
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

  /** The entry itself: what is changed in it is written with the next change. */
  async meta(id: string): Promise<ThreadMeta> {
    await this.load();
    const thread = this.#threads.get(id);
    if (!thread) throw new Error(`No chat thread ${id}.`);
    return thread;
  }

  create(agent: AgentId, title = ""): Promise<ThreadMeta> {
    return this.#inTurn(async () => {
      await this.load();
      const now = this.#now();
      const id = `t_${now.toString(36)}${randomBytes(3).toString("hex")}`;
      const partner = PINNED_THREADS.find((pinned) => pinned.agent === agent)?.title ?? agent;
      const thread = newThread({ id, agent, title: titleOf(title) || `New chat with the ${partner}` }, now);
      await this.#writeIndex([...this.#threads.values(), thread]);
      this.#threads.set(id, thread);
      return { ...thread };
    });
  }

  async history(id: string): Promise<ChatMessage[]> {
    if (!isThreadId(id)) return [];
    await this.load();
    return readMessages(this.#file(id));
  }

  /** Replaces the thread's messages. */
  save(id: string, messages: readonly ChatMessage[], costUsd = 0): Promise<void> {
    return this.#change(id, async (thread) => {
      thread.updatedAt = new Date(this.#now()).toISOString();
      thread.messageCount = messages.length;
      if (costUsd > 0) thread.costUsd += costUsd;
      await writeJson(this.#file(id), messages);
    });
  }

  rename(id: string, title: string): Promise<void> {
    return this.#change(id, (thread) => {
      const given = titleOf(title);
      if (!given) throw new Error("A thread needs a title.");
      thread.title = given;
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

  /** From then on nothing is written: the game may be gone, or open anew with threads that this store doesn't know. */
  close(): Promise<void> {
    this.#closed = true;
    return this.flush();
  }

  /** A change counts once it is on the disk: on a full one, who asked is told, and the thread is as it was. */
  #change(id: string, change: (thread: ThreadMeta) => void | Promise<void>): Promise<void> {
    return this.#inTurn(async () => {
      const thread = await this.meta(id);
      const changed = { ...thread };
      await change(changed);
      await this.#writeIndex([...this.#threads.values()].map((each) => (each === thread ? changed : each)));
      Object.assign(thread, changed);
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
    const threads = await this.#readIndex();
    const moved = await this.#moveOldestChat();
    const pinned = PINNED_THREADS.filter(({ id }) => moved || !threads.has(id));
    const found = [...pinned, ...(await this.#strays(threads))];
    for (const about of found) {
      const thread = threads.get(about.id) ?? newThread(about, now);
      thread.messageCount = (await readMessages(this.#file(about.id))).length;
      threads.set(about.id, thread);
    }
    this.#threads = threads;
    if (found.length === 0) return; // a sync program may be about to bring a newer index: one that is only looked at stays as it is
    await this.#writeIndex([...threads.values()]).catch(() => {}); // on a full disk the chats can still be read; the next change writes it
  }

  /** Chats that the index doesn't know: it was lost, or another computer's has taken its place. */
  async #strays(known: ReadonlyMap<string, ThreadMeta>): Promise<Pick<ThreadMeta, "id" | "agent" | "title">[]> {
    const names = await readdir(this.dir).catch(() => []); // there is none yet
    const ids = names.filter((name) => name.endsWith(".json")).map((name) => name.slice(0, -".json".length));
    const strays = ids.filter((id) => isThreadId(id) && !isPinned(id) && !known.has(id)).sort();
    const found = strays.map(async (id) => {
      const messages = await readMessages(this.#file(id));
      const text = messages[0]?.parts.find(({ type }) => type === "text")?.text;
      const { agent } = recordOf(messages.find(({ role }) => role === "assistant")?.metadata);
      const title = titleOf(typeof text === "string" ? text : "") || id;
      return messages.length > 0 ? [{ id, agent: isAgentId(agent) ? agent : "partner", title }] : [];
    });
    return (await Promise.all(found)).flat();
  }

  async #readIndex(): Promise<Map<string, ThreadMeta>> {
    const path = this.#file("index");
    const { threads: stored } = recordOf(await readJson(path));
    const rows = Array.isArray(stored) ? stored : [];
    const threads = new Map(rows.flatMap((row) => threadOf(row) ?? []).map((thread) => [thread.id, thread]));
    if (!Array.isArray(stored) || threads.size < rows.length) markDamaged(path);
    return threads;
  }

  /** The oldest games had a single chat: it becomes the design partner's. Says whether there was one to move. */
  async #moveOldestChat(): Promise<boolean> {
    const main = this.#file("main");
    if ((await readText(this.#oldestChat)) === null || (await readText(main)) !== null) return false;
    await writeJson(main, await readMessages(this.#oldestChat));
    await rename(this.#oldestChat, `${this.#oldestChat}.bak`).catch(() => {}); // left where it is, it is never moved again
    return true;
  }

  #writeIndex(threads: ThreadMeta[]): Promise<void> {
    return writeJson(this.#file("index"), { version: 1, threads });
  }

  #file(name: string): string {
    return join(this.dir, `${name}.json`);
  }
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
function threadOf(row: unknown): ThreadMeta | null {
  const { id, agent, title, createdAt, updatedAt, costUsd, messageCount, archived } = recordOf(row);
  if (!isThreadId(id) || !isAgentId(agent)) return null;
  const made = typeof createdAt === "string" ? createdAt : new Date(0).toISOString();
  return {
    id,
    agent,
    title: typeof title === "string" ? title.slice(0, TITLE_LENGTH) : id,
    createdAt: made,
    updatedAt: typeof updatedAt === "string" ? updatedAt : made,
    costUsd: typeof costUsd === "number" && Number.isFinite(costUsd) ? costUsd : 0,
    messageCount: typeof messageCount === "number" ? messageCount : 0,
    archived: archived === true,
  };
}

/** The messages in a file; none when there is no such file. One that holds something else is kept before it is written over. */
async function readMessages(path: string): Promise<ChatMessage[]> {
  const stored = await readJson(path);
  const messages = Array.isArray(stored) ? stored.filter(isChatMessage) : [];
  if (stored !== null && !(Array.isArray(stored) && messages.length === stored.length)) markDamaged(path);
  return messages;
}
