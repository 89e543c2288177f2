/** A reply as it grows: the message that its pieces make, in the form that chats are kept in. */
import type { ChatMessage, ChatPart, ReplyChunk } from "./chats.ts";
import { recordOf } from "./record.ts";

/** What a reply says that was ended before its time, and each step that it had begun. */
export const STOPPED = "Stopped before it finished.";

/** Begins the result of the AI's question when the user has answered. */
export const ANSWERED_PREFIX = "The user answered:";
const GO_ON = "\nCarry on with it.";

export function answeredWith(text: string): string {
  return `${ANSWERED_PREFIX} ${text}${GO_ON}`;
}

/** What the user has answered; undefined for any other result. */
export function answeredIn(output: unknown): string | undefined {
  const text = String(recordOf(output).text);
  if (!text.startsWith(ANSWERED_PREFIX)) return undefined;
  return text.slice(ANSWERED_PREFIX.length, text.endsWith(GO_ON) ? -GO_ON.length : undefined).trim();
}

/**
 * What a tool couldn't make, from the "failed" of its answer's data. An agent hands on the answer's text alone, in which the
 * data is a line.
 */
export function failedIn(text: string): { name: string; error: string }[] {
  return text.split("\n").flatMap((line) => {
    if (!/^\{.*"failed":\[/.test(line)) return [];
    try {
      const { failed } = recordOf(JSON.parse(line));
      const things = Array.isArray(failed) ? failed.map(recordOf) : [];
      return things.flatMap(({ id, name = id, error }) =>
        typeof name === "string" && typeof error === "string" ? { name, error: error || "no reason given" } : [],
      );
    } catch {
      return []; // the agent has cut it short
    }
  });
}

export const NO_REPLY: ChatMessage = { role: "assistant", parts: [] };

/** The reply with one more piece. Parts that the piece doesn't touch stay the same values. */
export function grown(reply: ChatMessage, chunk: ReplyChunk): ChatMessage {
  switch (chunk.type) {
    case "start":
    case "finish": {
      const metadata = { ...recordOf(reply.metadata), ...chunk.messageMetadata };
      return { ...reply, ...(chunk.messageId !== undefined && { id: chunk.messageId }), metadata };
    }
    case "text-start":
      return withPart(reply, { type: "text", id: chunk.id, text: "", state: "streaming" });
    case "text-delta":
      return changed(reply, isText(chunk.id), (part) => ({ text: `${part.text}${chunk.delta}` }));
    case "text-end":
      return changed(reply, isText(chunk.id), () => ({ state: "done" }));
    case "tool-input-available": {
      const { toolCallId, toolName, input } = chunk;
      return withPart(reply, { type: `tool-${toolName}`, toolCallId, state: "input-available", input });
    }
    case "tool-output-available":
      return changed(reply, isCall(chunk.toolCallId), () => ({ state: "output-available", output: chunk.output }));
    case "tool-output-error":
      return changed(reply, isCall(chunk.toolCallId), () => ({ state: "output-error", errorText: chunk.errorText }));
    case "data-steer": {
      const isTold = (part: ChatPart) => part.type === "data-steer" && part.id === chunk.id;
      const known = chunk.id !== undefined && reply.parts.some(isTold);
      return known ? changed(reply, isTold, () => ({ data: chunk.data })) : withPart(reply, chunk);
    }
    case "data-continue":
      return withPart(reply, chunk);
  }
}

/** The fewest pieces that make the reply: for whoever begins to listen in the middle of it. */
export function chunksOf({ id, metadata, parts }: ChatMessage): ReplyChunk[] {
  const start = { type: "start", ...(id !== undefined && { messageId: id }), messageMetadata: metadata } as ReplyChunk;
  return [start, ...parts.flatMap(chunksOfPart)];
}

function chunksOfPart(part: ChatPart): ReplyChunk[] {
  if (part.type === "text") {
    const id = String(part.id);
    const text: ReplyChunk[] = [{ type: "text-start", id }];
    if (part.text) text.push({ type: "text-delta", id, delta: String(part.text) });
    if (part.state === "done") text.push({ type: "text-end", id });
    return text;
  }
  if (!part.type.startsWith("tool-")) return [part as ReplyChunk];
  const { toolCallId, state, input, output, errorText } = part;
  const call = { type: "tool-input-available", toolCallId, toolName: part.type.slice("tool-".length), input };
  const end =
    state === "output-available"
      ? [{ type: "tool-output-available", toolCallId, output }]
      : state === "output-error"
        ? [{ type: "tool-output-error", toolCallId, errorText }]
        : [];
  return [call, ...end] as ReplyChunk[];
}

/** The last pieces of a reply: no step stays open, and a reply that was `cut` short says so. */
export function endOf({ parts }: ChatMessage, cut: boolean): ReplyChunk[] {
  const open = parts.filter(({ state }) => state === "input-available");
  const end: ReplyChunk[] = open.map(({ toolCallId }) => ({
    type: "tool-output-error",
    toolCallId: String(toolCallId),
    errorText: STOPPED,
  }));
  if (cut && parts.length > 0) end.push({ type: "data-continue", data: { kind: "stuck", text: STOPPED } });
  return end;
}

function withPart(reply: ChatMessage, part: ChatPart): ChatMessage {
  return { ...reply, parts: [...reply.parts, part] };
}

/** What changes is near the end, however long the reply is. */
function changed(reply: ChatMessage, which: (part: ChatPart) => boolean, to: (part: ChatPart) => object): ChatMessage {
  const index = reply.parts.findLastIndex(which);
  const part = reply.parts[index];
  return part ? { ...reply, parts: reply.parts.with(index, { ...part, ...to(part) }) } : reply;
}

function isText(id: string): (part: ChatPart) => boolean {
  return (part) => part.type === "text" && part.id === id;
}

function isCall(toolCallId: string): (part: ChatPart) => boolean {
  return (part) => part.toolCallId === toolCallId;
}
