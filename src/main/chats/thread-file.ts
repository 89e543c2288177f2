import type { ChatMessage } from "../../shared/chats.ts";
import { isChatMessage } from "../../shared/chats.ts";
import { recordOf } from "../../shared/record.ts";
import { STOPPED } from "../../shared/reply.ts";
import { markDamaged, readJson } from "../games/files.ts";
import { SharedFile } from "../games/shared-file.ts";

/** The file with a thread's messages. What another computer has said there since it was last read stays in it. */
export class ThreadFile {
  readonly #file: SharedFile;
  /** What was found there by a write. The next one brings it along too when this one fails. */
  #found: readonly ChatMessage[] | null = null;

  constructor(path: string) {
    this.#file = new SharedFile(path, async () => {
      this.#found = joinedMessages(await readMessages(path), this.#found ?? []);
    });
  }

  isChanged(): Promise<boolean> {
    return this.#file.isChanged();
  }

  read(): Promise<ChatMessage[]> {
    return this.#file.read(readMessages);
  }

  /** Gives the messages as the file has them then. */
  async write(messages: readonly ChatMessage[]): Promise<readonly ChatMessage[]> {
    let written = messages;
    await this.#file.write(() => {
      if (this.#found) written = joinedMessages(this.#found, messages);
      return `${JSON.stringify(written, null, 2)}\n`;
    });
    this.#found = null;
    return written;
  }
}

/** The messages in a file; none when there is no such file. One that holds something else is kept before it is written over. */
export async function readMessages(path: string): Promise<ChatMessage[]> {
  const stored = await readJson(path);
  const messages = Array.isArray(stored) ? stored.filter(isChatMessage) : [];
  if (stored !== null && !(Array.isArray(stored) && messages.length === stored.length)) markDamaged(path);
  return messages;
}

/** A thread's stored messages in their order, and behind them what was said here: the latest reply stays the last. */
export function joinedMessages(stored: readonly ChatMessage[], said: readonly ChatMessage[]): ChatMessage[] {
  const here = new Map(said.map((message) => [idOf(message), message]));
  const known = stored.map((message) => {
    const same = here.get(idOf(message));
    here.delete(idOf(message));
    return same ? fuller(message, same) : message;
  });
  return [...known, ...here.values()];
}

/** The oldest messages have no ids. */
function idOf({ id, parts }: ChatMessage): string {
  return id ?? JSON.stringify(parts);
}

/** Another computer may have found a reply that was still being given, and taken it for one that was cut short. */
function fuller(stored: ChatMessage, here: ChatMessage): ChatMessage {
  if (isCut(stored) !== isCut(here)) return isCut(stored) ? here : stored;
  return isCut(stored) && here.parts.length > stored.parts.length ? here : stored;
}

function isCut({ parts }: ChatMessage): boolean {
  return recordOf(parts.at(-1)?.data).text === STOPPED;
}
