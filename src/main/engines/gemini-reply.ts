/** How Gemini CLI tells of its reply. */
import type { ReplyChunk } from "../../shared/chats.ts";
import { isRecord, recordOf } from "../../shared/record.ts";
import { eventOf, type ReplyReader, SERVER, textOf } from "./run.ts";

/**
 * The studio's tools arrive with this in front: "mcp_plumora_read_file" is shown as "read_file",
 * while a bare "read_file" is Gemini CLI's own tool.
 */
const MCP_TOOL_PREFIX = `mcp_${SERVER}_`;

export class GeminiStream implements ReplyReader {
  sessionId: string | undefined;
  error: string | undefined;
  done = false;
  readonly #emit: (chunk: ReplyChunk) => void;
  /** Its ids begin anew in every turn. */
  readonly #prefix = crypto.randomUUID().slice(0, 8);
  last = "";
  #texts = 0;
  /** The text that is being written. */
  #open: string | undefined;
  /** Calls that only open the user's pictures: the user knows what they sent. */
  readonly #hidden = new Set<unknown>();
  /**
   * The latest error event's words. They reach the error field only if the turn's result isn't a
   * success and brings no message of its own.
   */
  #trouble: string | undefined;

  constructor(emit: (chunk: ReplyChunk) => void) {
    this.#emit = emit;
  }

  line(raw: string): void {
    const event = eventOf(raw);
    if (!event) return;
    const { type, role, content, delta } = event;
    if (type === "init") this.sessionId = textOf(event.session_id) ?? this.sessionId;
    else if (type === "message" && role === "assistant") this.#text(content, delta === true);
    else if (type === "tool_use") this.#call(event);
    else if (type === "tool_result") this.#answered(event);
    else if (type === "error") this.#trouble = textOf(event.message) ?? this.#trouble;
    else if (type === "result") {
      // The last message may have been a delta, which leaves its text open, so the text-end has to
      // go out before the turn counts as done.
      this.#closeText();
      this.done = true;
      if (event.status === "success") return;
      const message = textOf(recordOf(event.error).message);
      this.error = (message && apiErrorText(message)) ?? this.#trouble ?? "Gemini stopped before answering.";
    }
  }

  #text(delta: unknown, goesOn: boolean): void {
    if (typeof delta !== "string" || delta === "") return;
    if (this.#open === undefined) {
      // The counter goes up with each text: a prefix of 1a2b3c4d gives 1a2b3c4d-t0, then
      // 1a2b3c4d-t1 for the text after a tool call.
      this.#open = `${this.#prefix}-t${this.#texts++}`;
      this.last = "";
      this.#emit({ type: "text-start", id: this.#open });
    }
    this.last += delta;
    this.#emit({ type: "text-delta", id: this.#open, delta });
    if (!goesOn) this.#closeText();
  }

  #closeText(): void {
    if (this.#open !== undefined) this.#emit({ type: "text-end", id: this.#open });
    this.#open = undefined;
  }

  #call({ tool_id, tool_name, parameters }: Record<string, unknown>): void {
    this.#closeText();
    // Compared before the prefix is cut off, so reads through the studio's server still show. The
    // id is kept because the result has to be dropped too: it would answer a call that was never
    // emitted.
    if (tool_name === "read_file") {
      this.#hidden.add(tool_id);
      return;
    }
    const toolName = (textOf(tool_name) ?? "tool").replace(MCP_TOOL_PREFIX, "");
    const toolCallId = `${this.#prefix}-${tool_id}`;
    this.#emit({ type: "tool-input-available", toolCallId, toolName, input: recordOf(parameters) });
  }

  #answered({ tool_id, status, output, error }: Record<string, unknown>): void {
    this.#closeText();
    if (this.#hidden.has(tool_id)) return;
    const toolCallId = `${this.#prefix}-${tool_id}`;
    const text = typeof output === "string" ? output.replace(/^\[Image: image\/\w+\]$/gm, "(1 picture)") : "";
    if (status === "success") {
      this.#emit({ type: "tool-output-available", toolCallId, output: { ok: true, text } });
    } else {
      const why = textOf(recordOf(error).message) ?? (text || "The tool failed.");
      this.#emit({ type: "tool-output-error", toolCallId, errorText: toolErrorText(why) });
    }
  }
}

/** Its server's own words, without its advice for those who sit at its terminal. */
function apiErrorText(message: string): string {
  return /^\[API Error: (.+)\]/s.exec(message)?.[1] ?? message;
}

/** Gemini CLI wraps a tool's own words into a report of the call. */
function toolErrorText(message: string): string {
  // Takes everything from the opening bracket or brace to the end, so words behind the JSON make
  // the parse fail and the whole message is kept.
  const wrapped = /with response:\s*([[{].*)$/s.exec(message)?.[1];
  if (wrapped === undefined) return message;
  try {
    return textsIn(JSON.parse(wrapped)).join("\n") || message;
  } catch {
    return message;
  }
}

/**
 * Walks arrays and objects in order and keeps what text parts say:
 * {"content":[{"type":"text","text":"No such file"}]} gives ["No such file"]. Bare strings and
 * numbers give nothing; if nothing at all is found, toolErrorText falls back to the whole message.
 */
function textsIn(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(textsIn);
  if (!isRecord(value)) return [];
  return value.type === "text" && typeof value.text === "string" ? [value.text] : Object.values(value).flatMap(textsIn);
}
