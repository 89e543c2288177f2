import { type FileHandle, open } from "node:fs/promises";
import { join } from "node:path";
import { type ChatMessage, isChatMessage, type ReplyChunk } from "../../shared/chats.ts";
import { isRecord, recordOf } from "../../shared/record.ts";
import { endOf, grown, NO_REPLY } from "../../shared/reply.ts";
import { inPlainWords, readText, removeData, writeText } from "../games/files.ts";
import { SaidHere, saidLately } from "./said-here.ts";
import { joinedMessages } from "./thread-file.ts";
import type { ThreadStore } from "./thread-store.ts";

/** Words that are still being written go to the disk together. */
const WORDS_MS = 100;
/** A computer that dies takes no more of a reply along than this. */
const SAVE_EVERY_MS = 10_000;

const opened = new WeakMap<ThreadStore, Map<string, Promise<Conversation>>>();

/** A thread of an open game, for whoever talks in it, with what another computer has said there by now. */
export async function conversationIn(threads: ThreadStore, id: string): Promise<Conversation> {
  const conversations = opened.get(threads) ?? new Map<string, Promise<Conversation>>();
  opened.set(threads, conversations);
  let conversation = conversations.get(id);
  if (!conversation) {
    conversation = Conversation.open(threads, id);
    conversations.set(id, conversation);
    conversation.catch(() => conversations.delete(id)); // a file that another program holds can be read later
  }
  await (await conversation).follow().catch(() => {}); // the next save joins it
  return conversation;
}

/**
 * What was said in a thread, and the reply that is being given. The thread's file is written once a reply is whole, or a
 * little later when it is long. Until then a log beside it has, line by line, what the user wrote and what came of it: whatever
 * ends the studio, the next one finds every word and every step that was finished.
 */
export class Conversation {
  /** Also what the disk couldn't take yet. */
  messages: readonly ChatMessage[];
  /** What the reply under way has come to. */
  reply: ChatMessage | null = null;
  readonly #threads: ThreadStore;
  readonly #id: string;
  readonly #logPath: string;
  readonly #saidHere: SaidHere;
  /** A thread that is only looked at stays as it is: another computer's may be on its way. */
  #isSpokenIn = false;
  /** So many of the messages, from the first on, are as the thread's file has them. */
  #stored = 0;
  #log: FileHandle | null = null;
  #lines: string[] = [];
  /** The tail of what is done to the log; it never fails, since the thread's own file is still to come. */
  #logged: Promise<void> = Promise.resolve();
  #soon: NodeJS.Timeout | undefined;
  #flushedAt = 0;

  private constructor(threads: ThreadStore, id: string, stored: ChatMessage[], left: ChatMessage[]) {
    this.#threads = threads;
    this.#id = id;
    this.#logPath = logOf(threads, id);
    this.#saidHere = new SaidHere(threads.dir, id);
    this.messages = left;
    this.#join(stored);
    threads.keepSaved(() => this.#saveRest());
  }

  static async open(threads: ThreadStore, id: string): Promise<Conversation> {
    const stored = await threads.read(id);
    const lately = await saidLately(threads.dir, id, stored);
    return new Conversation(threads, id, stored, [...lately, ...leftIn(await readText(logOf(threads, id)))]);
  }

  #join(stored: readonly ChatMessage[]): void {
    this.messages = joinedMessages(stored, this.messages);
    const differs = this.messages.findIndex((message, i) => message !== stored[i]);
    this.#stored = differs < 0 ? stored.length : differs;
  }

  /** Takes in what another computer has said in the thread. */
  async follow(): Promise<void> {
    if (await this.#threads.hasNews(this.#id)) this.#join(await this.#threads.read(this.#id));
  }

  /** Settles once the disk has whatever was finished so far, if it can take it. */
  get saved(): Promise<void> {
    return this.#logged;
  }

  /** Everything, with what there is of a reply under way. */
  get soFar(): ChatMessage[] {
    return [...this.messages, ...(this.reply?.parts.length ? [ended(this.reply, false)] : [])];
  }

  /**
   * Begins the reply to what the user has written. Resolves once their words are on the disk; when it can't take them, the
   * reply goes on all the same, and its end tells.
   */
  begin(written: readonly ChatMessage[]): Promise<void> {
    this.#isSpokenIn = true;
    const news = notIn(this.messages, written);
    this.messages = [...this.messages, ...news];
    this.#saidHere.add(...news);
    this.reply = NO_REPLY;
    const unsaved = lineOf({ messages: this.messages.slice(this.#stored) });
    this.#logged = this.#logged.then(async () => {
      try {
        await writeText(this.#logPath, unsaved);
        this.#log = await open(this.#logPath, "a");
        this.#flushedAt = Date.now();
      } catch {
        this.#log = null;
      }
    });
    return this.#logged;
  }

  push(chunk: ReplyChunk): void {
    this.reply = grown(this.reply ?? NO_REPLY, chunk);
    this.#lines.push(lineOf(chunk));
    if (chunk.type === "data-steer") this.#flushedAt = 0; // the user's own words
    if (chunk.type === "text-delta") this.#soon ??= setTimeout(() => this.#write(), WORDS_MS);
    else this.#write();
  }

  /** What the reply has changed in the game so far. It tells so itself at its end: this is for whoever finds it cut short. */
  noteChanges(changesetIds: readonly string[]): void {
    this.#lines.push(lineOf({ type: "start", messageMetadata: { changesetIds } }));
    this.#write();
  }

  /** The reply is over, and becomes a part of the thread. Fails when it can't be saved; that is tried again until it is. */
  async end(): Promise<void> {
    const { reply } = this;
    this.reply = null;
    if (reply && reply.parts.length > 0) {
      this.messages = [...this.messages, reply];
      this.#saidHere.add(reply);
    }
    this.#write();
    let isLogged = false;
    this.#logged = this.#logged.then(async () => {
      isLogged = await this.#closeLog();
    });
    await this.#logged;
    if (isLogged && (await this.#threads.saveLater(this.#id, this.messages))) return;
    await this.#save().catch((error) => {
      this.#threads.tellUnsaved(inPlainWords(error));
      throw error;
    });
  }

  async #save(): Promise<void> {
    this.#join(await this.#threads.save(this.#id, this.messages));
    await this.#saidHere.save();
    this.#logged = this.#logged.then(async () => {
      if (this.reply !== null) return; // the log is its by now
      if (this.#stored < this.messages.length) return; // it alone has what was said meanwhile
      await removeData(this.#logPath).catch(() => {}); // nothing in it is new to whoever finds it
    });
    await this.#logged;
  }

  /** Saves what the thread's file lacks: it was to wait, or couldn't be written, or another computer's file took its place. */
  async #saveRest(): Promise<void> {
    if (!this.#isSpokenIn) return;
    await this.follow();
    if (this.#stored < this.messages.length) await this.#save();
  }

  #write(): void {
    clearTimeout(this.#soon);
    this.#soon = undefined;
    this.#logged = this.#logged.then(() => this.#writeWaiting());
  }

  async #writeWaiting(): Promise<void> {
    const lines = this.#lines.splice(0);
    if (!this.#log || lines.length === 0) return;
    try {
      await this.#log.appendFile(lines.join(""));
      if (Date.now() - this.#flushedAt < SAVE_EVERY_MS) return;
      this.#flushedAt = Date.now();
      await this.#log.datasync();
    } catch {
      await this.#closeLog();
    }
  }

  /** Gives whether the disk has all of it. */
  async #closeLog(): Promise<boolean> {
    const log = this.#log;
    this.#log = null;
    const isWhole = await log?.datasync().then(
      () => true,
      () => false,
    );
    await log?.close().catch(() => {}); // it has what the disk could take
    return isWhole === true;
  }
}

function logOf(threads: ThreadStore, id: string): string {
  return join(threads.dir, `${id}.reply.jsonl`);
}

function lineOf(value: object): string {
  return `${JSON.stringify(value)}\n`;
}

/** What the log of a reply tells that was never finished. Its last line may have been cut. */
function leftIn(log: string | null): ChatMessage[] {
  const [first, ...chunks] = (log ?? "").split("\n").flatMap((line) => {
    try {
      return [JSON.parse(line) as unknown].filter(isRecord);
    } catch {
      return [];
    }
  });
  const { messages } = recordOf(first);
  if (!Array.isArray(messages)) return [];
  const isWhole = chunks.some(({ type }) => type === "finish");
  const reply = ended((chunks as ReplyChunk[]).reduce(grown, NO_REPLY), !isWhole);
  return [...messages.filter(isChatMessage), ...(reply.parts.length > 0 ? [reply] : [])];
}

/** The reply as it stands once nothing more comes of it. */
function ended(reply: ChatMessage, cut: boolean): ChatMessage {
  return endOf(reply, cut).reduce(grown, reply);
}

function notIn(known: readonly ChatMessage[], messages: readonly ChatMessage[]): ChatMessage[] {
  const ids = new Set(known.map(({ id }) => id));
  return messages.filter(({ id }) => !ids.has(id));
}
