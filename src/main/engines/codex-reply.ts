/** How Codex tells of its reply. */
import type { ReplyChunk } from "../../shared/chats.ts";
import { type Fields, recordOf } from "../../shared/record.ts";
import { eventOf, type ReplyReader, textOf, toolText } from "./run.ts";

/**
 * Turns the JSON lines of one turn into reply chunks. line() sorts each event, #item() handles the
 * items, and #call() reports tool calls. The public fields hold what the turn came to, for whoever
 * reads them once it ends.
 */
export class CodexStream implements ReplyReader {
  sessionId: string | undefined;
  error: string | undefined;
  done = false;
  last: string | undefined;
  trouble: string | undefined;
  readonly #emit: (chunk: ReplyChunk) => void;
  /** Its ids begin anew in every turn. */
  readonly #prefix = crypto.randomUUID().slice(0, 8);
  /**
   * Ids of the calls whose input was already emitted, so that "started" and "completed" together
   * announce a call once.
   */
  readonly #called = new Set<string>();
  /** The latest problem on the way, for a failure that gives no reason. */
  #problem: string | undefined;

  constructor(emit: (chunk: ReplyChunk) => void) {
    this.#emit = emit;
  }

  line(raw: string): void {
    const event = eventOf(raw);
    if (!event) return;
    // Set anew by each event, so anything but an error clears it; #problem outlasts later events.
    this.trouble = event.type === "error" ? messageOf(event) : undefined;
    if (event.type === "thread.started") this.sessionId = textOf(event.thread_id) ?? this.sessionId;
    else if (event.type === "item.started") this.#item(recordOf(event.item), false);
    else if (event.type === "item.completed") this.#item(recordOf(event.item), true);
    else if (event.type === "error") this.#problem = messageOf(event) ?? this.#problem;
    else if (event.type === "turn.completed") this.done = true;
    else if (event.type === "turn.failed") {
      this.done = true;
      // The turn's own reason comes first, then the latest problem, then a fixed text, so a failed
      // turn is never left without an error.
      this.error = messageOf(event.error) ?? this.#problem ?? "ChatGPT stopped before answering.";
    }
  }

  #item(item: Fields, isComplete: boolean): void {
    // The same item gets the same id when it starts and when it completes, which ties a tool's
    // output to its input.
    const id = `${this.#prefix}-${item.id ?? ""}`;
    if (item.type === "agent_message" && isComplete && typeof item.text === "string" && item.text !== "") {
      this.last = item.text;
      this.#emit({ type: "text-start", id });
      this.#emit({ type: "text-delta", id, delta: item.text });
      this.#emit({ type: "text-end", id });
    } else if (item.type === "mcp_tool_call") {
      this.#call(id, item, isComplete);
    } else if (item.type === "error" && isComplete) {
      this.#problem = messageOf(item) ?? this.#problem;
    }
  }

  #call(toolCallId: string, { tool, arguments: input, status, error, result }: Fields, isComplete: boolean): void {
    // A call can show up first as completed; its input still goes out before its output.
    if (!this.#called.has(toolCallId)) {
      this.#called.add(toolCallId);
      const toolName = textOf(tool) ?? "tool";
      this.#emit({ type: "tool-input-available", toolCallId, toolName, input: recordOf(input) });
    }
    if (!isComplete) return;
    const text = toolText(recordOf(result).content);
    if (status === "failed" || error) {
      // "||" and not "??", because a tool's text can be empty.
      const errorText = (messageOf(error) ?? text) || "The tool failed.";
      this.#emit({ type: "tool-output-error", toolCallId, errorText });
    } else {
      this.#emit({ type: "tool-output-available", toolCallId, output: { ok: true, text } });
    }
  }
}

/** Codex gives its problems as texts, or as records that hold one; its server's as the whole answer, which is JSON. */
function messageOf(value: unknown): string | undefined {
  const message = textOf(value) ?? textOf(recordOf(value).message);
  // A message that is JSON itself is opened: {"detail":"Busy"} gives "Busy", while plain text
  // stays as it is.
  const { error, detail } = eventOf(message ?? "") ?? {};
  return textOf(recordOf(error).message) ?? textOf(detail) ?? message;
}
