import { randomBytes } from "node:crypto";
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import type { ChatMessage } from "../../shared/chats.ts";
import { shownMessages } from "../bridge/shown-chat.ts";
import { removeData, writeText } from "../games/files.ts";
import { readMessages } from "./thread-file.ts";

const MARK = ".said-";
/** By then a cloud drive has long brought the thread itself everywhere. */
const KEEP_MS = 7 * 24 * 3_600_000;

/**
 * What was said on this computer since a thread was opened, in a file that no other computer writes. Of two threads that were
 * changed at once a cloud drive keeps the newer one, and once the game is closed here, nobody joins them.
 */
export class SaidHere {
  readonly #path: string;
  readonly #messages: ChatMessage[] = [];

  constructor(folder: string, threadId: string) {
    const opened = `${Date.now().toString(36)}${randomBytes(3).toString("hex")}`;
    this.#path = join(folder, `${threadId}${MARK}${opened}.json`);
  }

  add(...messages: ChatMessage[]): void {
    this.#messages.push(...messages);
  }

  /** As the chat shows them: the files that steps have written are in the game. */
  async save(): Promise<void> {
    await writeText(this.#path, JSON.stringify(shownMessages(this.#messages))).catch(() => {}); // the thread has them, too
  }
}

/** What any computer has kept so of a thread, the oldest first. A file goes in time, once the stored thread has all of it. */
export async function saidLately(
  folder: string,
  threadId: string,
  stored: readonly ChatMessage[],
): Promise<ChatMessage[]> {
  const known = new Set(stored.map(({ id }) => id));
  const read = async (path: string) => {
    const messages = await readMessages(path);
    const isOld = Date.now() - (await stat(path)).mtimeMs > KEEP_MS;
    if (isOld && messages.every(({ id }) => known.has(id))) await removeData(path);
    return messages;
  };
  const names = (await readdir(folder).catch(() => [])).filter((name) => name.startsWith(`${threadId}${MARK}`));
  const kept = names.sort().map((name) => read(join(folder, name)).catch(() => [])); // the next opening reads it
  return (await Promise.all(kept)).flat();
}
