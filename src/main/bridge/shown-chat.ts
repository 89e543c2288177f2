import type { ChatEvent, ChatMessage, ChatPart } from "../../shared/chats.ts";
import { cutText } from "../../shared/cut-text.ts";
import { isRecord } from "../../shared/record.ts";
import { answeredIn, failedIn } from "../../shared/reply.ts";

/** No question to the user is longer, and the window says in fewer letters what a step did. */
const MOST_CHARS = 300;

/**
 * Messages as the window shows them. A thread holds every file that its steps have written or read, dozens of megabytes in
 * a few months, and nobody sees those in the chat.
 */
export function shownMessages(messages: readonly ChatMessage[]): ChatMessage[] {
  return messages.map((message) => ({ ...message, parts: message.parts.map(withoutLongTexts) }));
}

export function shownEvent(event: ChatEvent): ChatEvent {
  return event.type === "chunk" ? { ...event, chunk: withoutLongTexts(event.chunk) } : event;
}

/** A part of a message, or the piece of a reply that makes one. Only steps have an input and an output. */
function withoutLongTexts<Piece extends ChatPart | { type: string }>(piece: Piece): Piece {
  const { input, output } = piece as { input?: unknown; output?: unknown };
  if (input === undefined && output === undefined) return piece;
  return {
    ...piece,
    ...(input !== undefined && { input: shortened(input) }),
    ...(output !== undefined && { output: shortened(output) }),
  };
}

function shortened(value: unknown): unknown {
  if (typeof value === "string") return value.length > MOST_CHARS ? shortText(value) : value;
  if (Array.isArray(value)) return value.map(shortened);
  if (!isRecord(value)) return value;
  // Why a step didn't work is its tooltip.
  return Object.fromEntries(
    Object.entries(value).map(([name, field]) => [name, name === "error" ? field : shortened(field)]),
  );
}

/** Of a report its beginning and what failed are told; the user's own words stay whole. */
function shortText(text: string): string {
  if (answeredIn({ text }) !== undefined) return text;
  const [first = "", ...lines] = text.split("\n");
  return [
    cutText(first, MOST_CHARS),
    ...lines.filter((line) => line.includes(" failed: ") || failedIn(line).length > 0),
  ].join("\n");
}
