/** Claude Code stays at work from message to message, and takes one also while it answers another. */
import type { ReplyChunk } from "../../shared/chats.ts";
import { type Fields, recordOf } from "../../shared/record.ts";
import { RUN_HEADER, type RunOptions } from "../chats/agent-runs.ts";
import { type CliEnd, cliCommand, lastLines, type Program, startProgram } from "./command.ts";
import {
  type EngineRun,
  eventOf,
  Listener,
  type ReplyReader,
  SERVER,
  TOKEN_ENV,
  TOOL_TIMEOUT_MS,
  type TurnMessage,
  type TurnResult,
  textOf,
  toolText,
} from "./run.ts";

const MCP_TOOL_PREFIX = `mcp__${SERVER}__`;

/** Nothing but the studio's tools: no files, no shell, no other server, none of the user's own settings. */
function claudeArgs({ systemFile, mcp, model, effort, resume }: RunOptions): string[] {
  const headers = {
    Authorization: `Bearer \${${TOKEN_ENV}}`, // Claude Code fills it in
    ...(mcp.run && { [RUN_HEADER]: mcp.run }),
  };
  return [
    "-p",
    ...["--input-format", "stream-json"],
    ...["--output-format", "stream-json"],
    "--verbose",
    "--include-partial-messages",
    "--replay-user-messages",
    ...["--mcp-config", JSON.stringify({ mcpServers: { [SERVER]: { type: "http", url: mcp.url, headers } } })],
    "--strict-mcp-config",
    ...["--tools", ""],
    ...["--allowedTools", `mcp__${SERVER}`],
    ...["--permission-mode", "dontAsk"],
    ...["--setting-sources", ""],
    ...["--append-system-prompt-file", systemFile],
    ...(model ? ["--model", model] : []),
    ...(effort ? ["--effort", effort] : []),
    ...(resume ? ["--resume", resume] : []),
  ];
}

function claudeEnv(token: string): NodeJS.ProcessEnv {
  return {
    [TOKEN_ENV]: token,
    MAX_MCP_OUTPUT_TOKENS: "200000",
    MCP_TOOL_TIMEOUT: `${TOOL_TIMEOUT_MS}`,
    CLAUDE_CODE_MCP_TOOL_IDLE_TIMEOUT: `${TOOL_TIMEOUT_MS}`,
  };
}

export type ClaudeContent =
  { type: "text"; text: string } | { type: "image"; source: { type: "base64"; media_type: string; data: string } };

/** A message as Claude Code reads it. */
export function userLine(content: ClaudeContent[]): string {
  return `${JSON.stringify({ type: "user", message: { role: "user", content } })}\n`;
}

type Turn = { reply: ClaudeStream; listener: Listener; settle(result: TurnResult): void };

export class ClaudeProcess implements EngineRun {
  readonly options: RunOptions;
  sessionId: string | undefined;
  dead = false;
  lastUsed = Date.now();
  readonly #program: Program;
  #turn: Turn | null = null;

  constructor(options: RunOptions) {
    this.options = options;
    this.sessionId = options.resume;
    const { exe, cwd, mcp } = options;
    this.#program = startProgram(cliCommand(exe, claudeArgs(options), claudeEnv(mcp.token)), {
      cwd,
      onLine: (line) => this.#line(line),
    });
    void this.#program.ended.then((end) => {
      this.dead = true;
      this.#settle(whyEnded(end));
    });
  }

  get busy(): boolean {
    return this.#turn !== null;
  }

  get ended(): Promise<unknown> {
    return this.#program.ended;
  }

  turn(message: TurnMessage, onChunk: (chunk: ReplyChunk) => void, abortSignal?: AbortSignal): Promise<TurnResult> {
    const refusal = abortSignal?.aborted
      ? "Stopped."
      : this.dead
        ? "Claude Code isn't running."
        : this.busy && "Claude is still answering the last message.";
    if (refusal) return Promise.resolve({ costUsd: 0, error: refusal });
    const stop = () => this.close();
    abortSignal?.addEventListener("abort", stop);
    this.lastUsed = Date.now();
    return new Promise((resolve) => {
      const listener = new Listener(onChunk);
      this.#turn = {
        listener,
        reply: new ClaudeStream(listener.hear),
        settle: (result) => {
          abortSignal?.removeEventListener("abort", stop);
          this.lastUsed = Date.now();
          resolve(result);
        },
      };
      this.#write(message);
    });
  }

  steer(message: TurnMessage): boolean {
    if (this.dead || !this.#turn) return false;
    this.lastUsed = Date.now();
    this.#turn.reply.note(message.text);
    this.#write({ ...message, text: `(Sent while you were working on my last message.)\n\n${message.text}` });
    return true;
  }

  /** The conversation stays with Claude Code: a new process can carry it on. */
  close(): void {
    this.dead = true;
    this.#program.stop();
    this.#settle("Stopped.");
  }

  #write({ text, pictures = [] }: TurnMessage): void {
    const images = pictures.map(
      (data) => ({ type: "image", source: { type: "base64", media_type: "image/png", data } }) as const,
    );
    this.#program.write(userLine([{ type: "text", text }, ...images]));
  }

  #line(line: string): void {
    const reply = this.#turn?.reply;
    if (!reply) return; // between two messages it says nothing that matters
    reply.line(line);
    this.sessionId = reply.sessionId ?? this.sessionId;
    if (reply.done) this.#settle(reply.error);
  }

  #settle(error: string | undefined): void {
    if (!this.#turn) return;
    const { reply, listener, settle } = this.#turn;
    this.#turn = null;
    const { sessionId } = this;
    const result = listener.result("claude", { sessionId, costUsd: reply.costUsd, error });
    if (result.lost) this.sessionId = undefined;
    settle(error !== undefined && reply.unread.length > 0 ? { ...result, unread: reply.unread } : result);
  }
}

function whyEnded({ code, stderr, startError }: CliEnd): string {
  if (startError !== undefined) return `Couldn't start Claude Code: ${startError}`;
  return lastLines(stderr) || `Claude Code exited (${code ?? "stopped"}).`;
}

/** Why a "result" event tells of a failure, or nothing when it doesn't. */
export function resultError({ is_error, subtype, result, errors }: Fields): string | undefined {
  if (is_error !== true && (subtype === undefined || subtype === "success")) return undefined;
  const why = textOf(result) ?? textOf(Array.isArray(errors) ? errors.join(" ") : undefined);
  return why ?? `Claude stopped (${subtype ?? "error"}).`;
}

/** Reads the reply to one message, and to those that the user sent meanwhile. */
class ClaudeStream implements ReplyReader {
  sessionId: string | undefined;
  costUsd = 0;
  error: string | undefined;
  done = false;
  readonly #emit: (chunk: ReplyChunk) => void;
  /** What the user said meanwhile. */
  readonly #notes: string[] = [];
  /** User messages that Claude Code has read, the one that began the reply included, and answers that it has finished. */
  #read = 0;
  #results = 0;
  #message = "";
  /** Messages whose text came in pieces; they come once more as a whole. */
  readonly #streamed = new Set<string>();
  /** By the number of its block, each text that is being written. */
  readonly #open = new Map<unknown, string>();
  #texts = 0;
  /** What Claude Code says in Claude's place, mostly that something failed, which the result says too. */
  #inItsPlace: string[] = [];

  constructor(emit: (chunk: ReplyChunk) => void) {
    this.#emit = emit;
  }

  /** What Claude Code hasn't read of what the user said meanwhile. */
  get unread(): string[] {
    return this.#notes.slice(Math.max(0, this.#read - 1));
  }

  /** The user has sent another message into this reply. */
  note(text: string): void {
    this.#notes.push(text);
    this.#emit({ type: "data-steer", data: { text } });
  }

  line(raw: string): void {
    const event = eventOf(raw);
    if (!event) return;
    if (event.type === "system" && event.subtype === "init") this.#reach(event.session_id);
    else if (event.type === "stream_event") this.#partial(recordOf(event.event));
    else if (event.type === "assistant") this.#whole(recordOf(event.message));
    else if (event.type === "user") this.#user(recordOf(event.message).content, event.isReplay === true);
    else if (event.type === "result") this.#result(event);
  }

  #reach(sessionId: unknown): void {
    if (typeof sessionId === "string") this.sessionId = sessionId;
  }

  #partial({ type, index, message, content_block, delta }: Fields): void {
    if (type === "message_start") {
      this.#message = String(recordOf(message).id);
    } else if (type === "content_block_start" && recordOf(content_block).type === "text") {
      this.#streamed.add(this.#message);
      this.#open.set(index, this.#startText());
    } else if (type === "content_block_delta") {
      const id = this.#open.get(index);
      const { type: kind, text } = recordOf(delta);
      if (id && kind === "text_delta" && typeof text === "string" && text !== "") {
        this.#emit({ type: "text-delta", id, delta: text });
      }
    } else if (type === "content_block_stop") {
      this.#endText(index);
    }
  }

  #startText(): string {
    const id = `t${this.#texts++}`;
    this.#emit({ type: "text-start", id });
    return id;
  }

  #endText(index: unknown): void {
    const id = this.#open.get(index);
    if (id) this.#emit({ type: "text-end", id });
    this.#open.delete(index);
  }

  #wholeText(delta: string): void {
    const id = this.#startText();
    this.#emit({ type: "text-delta", id, delta });
    this.#emit({ type: "text-end", id });
  }

  #whole({ id: message, model, content }: Fields): void {
    for (const { type, text, id, name, input } of listOf(content)) {
      if (type === "text" && typeof text === "string" && text !== "" && !this.#streamed.has(String(message))) {
        if (model === "<synthetic>") this.#inItsPlace.push(text);
        else this.#wholeText(text);
      } else if (type === "tool_use") {
        const toolName = (textOf(name) ?? "tool").replace(MCP_TOOL_PREFIX, "");
        this.#emit({ type: "tool-input-available", toolCallId: String(id), toolName, input: recordOf(input) });
      }
    }
  }

  /** Both the user's own messages, once they are read, and the results of tools come as the user's. */
  #user(content: unknown, isReplay: boolean): void {
    if (isReplay) this.#read += typeof content === "string" ? 1 : listOf(content).filter(isText).length;
    for (const { type, tool_use_id, is_error, content: result } of listOf(content)) {
      if (type !== "tool_result") continue;
      const toolCallId = String(tool_use_id);
      const text = toolText(result);
      if (is_error) this.#emit({ type: "tool-output-error", toolCallId, errorText: text || "The tool failed." });
      else this.#emit({ type: "tool-output-available", toolCallId, output: { ok: true, text } });
    }
  }

  #result(event: Fields): void {
    this.#results++;
    const expected = 1 + this.#notes.length;
    this.done = expected === 1 || this.#read >= expected || this.#results >= expected;
    this.#reach(event.session_id);
    if (typeof event.total_cost_usd === "number") this.costUsd = event.total_cost_usd;
    this.error = resultError(event);
    if (this.error === undefined) for (const note of this.#inItsPlace) this.#wholeText(note);
    this.#inItsPlace = [];
    for (const index of [...this.#open.keys()]) this.#endText(index);
  }
}

function listOf(content: unknown): Fields[] {
  return Array.isArray(content) ? content.map(recordOf) : [];
}

function isText({ type }: Fields): boolean {
  return type === "text";
}
