/** How Claude Code tells of its reply. */
import type { ReplyChunk } from "../../shared/chats.ts";
import { type Fields, recordOf } from "../../shared/record.ts";
import { eventOf, type ReplyReader, SERVER, textOf, toolText } from "./run.ts";

const MCP_TOOL_PREFIX = `mcp__${SERVER}__`;

/** Why a "result" event tells of a failure, or nothing when it doesn't. */
function resultError({ is_error, subtype, result, errors }: Fields): string | undefined {
  if (is_error !== true && (subtype === undefined || subtype === "success")) return undefined;
  const why = textOf(result) ?? textOf(Array.isArray(errors) ? errors.join(" ") : undefined);
  return why ?? `Claude stopped (${subtype ?? "error"}).`;
}

/** Reads the reply to one message, and to those that the user sent meanwhile. */
export class ClaudeStream implements ReplyReader {
  sessionId: string | undefined;
  costUsd = 0;
  error: string | undefined;
  done = false;
  trouble: string | undefined;
  /** Of Claude Code itself. */
  version: string | undefined;
  /** In the form that was asked for, where one was. */
  answer: unknown;
  last: string | undefined;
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
    this.trouble =
      event.subtype === "api_retry" ? `${event.error_status ?? "no connection"}: ${event.error}` : undefined;
    if (event.type === "system" && event.subtype === "init") {
      this.#reach(event.session_id);
      this.version = textOf(event.claude_code_version);
    } else if (event.type === "stream_event") this.#partial(recordOf(event.event));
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
    this.answer = event.structured_output;
    this.last = textOf(event.result);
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
