import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Agent } from "../../chats/agent-runs.ts";
import { isMissing, whileBusy } from "../../games/files.ts";
import { knownTo, learn } from "../../session/known-to-agents.ts";
import type { ProjectSession } from "../../session/project-session.ts";
import { projectPath } from "../project/files.ts";

/** How each AI knows the files of a game, so that none takes away what the user or another AI has written since. */
export class SeenFiles {
  readonly #game: ProjectSession;

  constructor(game: ProjectSession) {
    this.#game = game;
  }

  /** Runs what shows a file to an AI. */
  async read<T>(agent: Agent, path: string, read: () => Promise<T>): Promise<T> {
    const state = await this.#stateOf(path); // before it is read: what changes meanwhile hasn't been seen
    const result = await read();
    await this.#note(agent, path, state);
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
    const isSeen = (await knownTo(this.#game, agent))(keyOf(path)) !== undefined;
    if (isSeen && !(await this.#isKnown(agent, path))) throw changed(path);
    await remove();
  }

  async #isKnown(agent: Agent, path: string): Promise<boolean> {
    const state = await this.#stateOf(path);
    return state === "" || state === (await knownTo(this.#game, agent))(keyOf(path));
  }

  async #note(agent: Agent, path: string, state?: string): Promise<void> {
    await learn(this.#game, agent, { [keyOf(path)]: state ?? (await this.#stateOf(path)) });
  }

  /** Changes with the file's content alone: cloud drives and git give it other times. Empty when there is none. */
  async #stateOf(path: string): Promise<string> {
    try {
      const bytes = await whileBusy(() => readFile(join(this.#game.dir, projectPath(path))));
      return createHash("sha1").update(bytes).digest("hex");
    } catch (error) {
      if (isMissing(error)) return "";
      throw error;
    }
  }
}

const keyOf = (path: string) => `file:${projectPath(path)}`;

function changed(path: string): Error {
  return new Error(
    `${path}: it has been changed since you last saw it, or you never did. Read it first: what is in there now may be wanted.`,
  );
}
