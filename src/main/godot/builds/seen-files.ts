import { join } from "node:path";
import { type Agent, agentKey } from "../../chats/agent-runs.ts";
import { stampOf } from "../../games/files.ts";
import { projectPath } from "../project/files.ts";

/** How each AI knows the files of a game, so that none takes away what the user or another AI has written since. */
export class SeenFiles {
  readonly #dir: string;
  readonly #seen = new Map<string, string>();

  constructor(dir: string) {
    this.#dir = dir;
  }

  /** Runs what shows a file to an AI. */
  async read<T>(agent: Agent, path: string, read: () => Promise<T>): Promise<T> {
    const stamp = await this.#stamp(path); // before it is read: what changes meanwhile hasn't been seen
    const result = await read();
    this.#seen.set(this.#key(agent, path), stamp);
    return result;
  }

  /** Runs what replaces a whole file. It is refused when something is in there that the AI can't know of. */
  async replace(agent: Agent, path: string, write: () => Promise<void>): Promise<void> {
    if (!(await this.#isKnown(agent, path))) throw changed(path);
    await write();
    await this.#note(agent, path);
  }

  /** Runs what changes a piece of a file. Who didn't know the rest doesn't know it afterwards. */
  async edit(agent: Agent, path: string, edit: () => Promise<void>): Promise<void> {
    const isKnown = await this.#isKnown(agent, path);
    await edit();
    if (isKnown) await this.#note(agent, path);
  }

  /** Runs what deletes a file. Some can't be read, such as pictures: those that the AI never saw may go. */
  async remove(agent: Agent, path: string, remove: () => Promise<void>): Promise<void> {
    const isSeen = this.#seen.has(this.#key(agent, path));
    if (isSeen && !(await this.#isKnown(agent, path))) throw changed(path);
    await remove();
  }

  async #isKnown(agent: Agent, path: string): Promise<boolean> {
    const stamp = await this.#stamp(path);
    return stamp === "" || stamp === this.#seen.get(this.#key(agent, path));
  }

  async #note(agent: Agent, path: string): Promise<void> {
    this.#seen.set(this.#key(agent, path), await this.#stamp(path));
  }

  #stamp(path: string): Promise<string> {
    return stampOf(join(this.#dir, projectPath(path)));
  }

  #key(agent: Agent, path: string): string {
    return `${agentKey(agent)}\0${projectPath(path)}`;
  }
}

function changed(path: string): Error {
  return new Error(
    `${path}: it has been changed since you last saw it, or you never did. Read it first: what is in there now may be wanted.`,
  );
}
