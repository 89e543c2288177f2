import type { ReplyChunk } from "../../shared/chats.ts";
import { ENGINES } from "../../shared/engines.ts";
import type { RunOptions } from "../chats/agent-runs.ts";
import { inPlainWords } from "../games/files.ts";
import { hearOut, problemIn, type Talker } from "./agent.ts";
import type { CliCommand } from "./command.ts";
import {
  type EngineRun,
  type ReplyReader,
  removePictures,
  type TurnMessage,
  type TurnResult,
  writePictures,
} from "./run.ts";

/** What an agent that starts anew for every message does in its own way. */
export type TurnAgent = Talker & {
  /** The program for one message, which carries on the conversation `resume`. Pictures are paths from its folder. */
  command(options: RunOptions & { pictures: readonly string[] }): CliCommand | Promise<CliCommand>;
  /** The message as it reads it. */
  input(text: string, pictures: readonly string[]): string;
  reader(emit: (chunk: ReplyChunk) => void): ReplyReader;
};

/** Codex and Gemini CLI end after every reply; the next message carries the conversation on. */
export class TurnRun implements EngineRun {
  readonly options: RunOptions;
  sessionId: string | undefined;
  dead = false;
  busy = false;
  lastUsed = Date.now();
  readonly #agent: TurnAgent;
  readonly #closed = new AbortController();

  constructor(agent: TurnAgent, options: RunOptions) {
    this.#agent = agent;
    this.options = options;
    this.sessionId = options.resume;
  }

  async turn(
    message: TurnMessage,
    onChunk: (chunk: ReplyChunk) => void,
    abortSignal?: AbortSignal,
  ): Promise<TurnResult> {
    const { app, name } = ENGINES[this.#agent.engine];
    if (abortSignal?.aborted) return { costUsd: 0, error: "Stopped." };
    if (this.dead) return { costUsd: 0, error: `${app} isn't running.` };
    if (this.busy) return { costUsd: 0, error: `${name} is still answering the last message.` };
    this.busy = true;
    this.lastUsed = Date.now();
    const { cwd } = this.options;
    let pictures: string[] = [];
    try {
      pictures = await writePictures(
        cwd,
        (message.pictures ?? []).map((data) => ({ data })),
      );
      const signals = [this.#closed.signal, ...(abortSignal ? [abortSignal] : [])];
      return await this.#answer(message.text, pictures, onChunk, AbortSignal.any(signals));
    } catch (error) {
      return { costUsd: 0, error: inPlainWords(error) };
    } finally {
      await removePictures(cwd, pictures);
      this.busy = false;
      this.lastUsed = Date.now();
    }
  }

  async #answer(
    text: string,
    pictures: readonly string[],
    onChunk: (chunk: ReplyChunk) => void,
    abortSignal: AbortSignal,
  ): Promise<TurnResult> {
    const { cwd } = this.options;
    let hasSpoken = false;
    const reply = this.#agent.reader((chunk) => {
      hasSpoken = true;
      this.sessionId = reply.sessionId ?? this.sessionId;
      onChunk(chunk);
    });
    const command = await this.#agent.command({ ...this.options, resume: this.sessionId, pictures });
    const input = this.#agent.input(text, pictures);
    const { error, reasons } = await hearOut(this.#agent, reply, command, { cwd, input, abortSignal });
    this.sessionId = reply.sessionId ?? this.sessionId;
    if (error === undefined) return { sessionId: this.sessionId, costUsd: 0 };
    if (hasSpoken) return { sessionId: this.sessionId, costUsd: 0, error };
    if (problemIn(this.#agent, reasons) !== "lost") return { costUsd: 0, error };
    this.sessionId = undefined;
    return { costUsd: 0, error, lost: true };
  }

  /** The conversation stays with the agent: another run can carry it on. */
  close(): void {
    this.dead = true;
    this.#closed.abort();
  }

  steer(): boolean {
    return false;
  }
}
