import { randomUUID } from "node:crypto";
import { type ToolResult, toolFailure } from "./tool-result.ts";

/** In bytes: AI agents' programs cut what is longer out of an answer's middle, and count in bytes too. */
export const PART_BYTES = 30_000;
const KEEP_MS = 3_600_000;
const NEWLINE = 10;

type Kept = { parts: string[]; next: number; at: number };

/** Answers that are too long to be sent at once: the first part is, and `read_more` gives the others. */
export class LongReplies {
  readonly #kept = new Map<string, Kept>();

  /** The answer as it is sent. */
  split(result: ToolResult): ToolResult {
    const index = result.content.findIndex(({ type }) => type === "text");
    const item = result.content[index];
    if (result.isError || item?.type !== "text") return result;
    const parts = partsOf(item.text);
    if (parts.length === 1) return result;
    const now = Date.now();
    for (const [id, { at }] of this.#kept) if (now - at > KEEP_MS) this.#kept.delete(id);
    const id = randomUUID().slice(0, 8);
    this.#kept.set(id, { parts, next: 1, at: now });
    const note = `[This reply is long, so it comes in ${parts.length} parts. This was part 1. Call read_more with id "${id}" for part 2.]`;
    return { ...result, content: result.content.with(index, { type: "text", text: `${parts[0]}\n\n${note}` }) };
  }

  /** Part 1 is the first; without a number, the one after the part that was read last. */
  more(id: string, part?: number): ToolResult {
    const kept = this.#kept.get(id);
    if (!kept) return toolFailure("That long reply isn't kept any more: call its tool again.");
    const { parts } = kept;
    const index = part === undefined ? kept.next : part - 1;
    const text = parts[index];
    if (text === undefined) return toolFailure(`That reply has ${parts.length} parts.`);
    kept.next = index + 1;
    const rest =
      kept.next < parts.length ? `Call read_more with id "${id}" for part ${kept.next + 1}.` : "That's the end.";
    const note = `[Part ${kept.next} of ${parts.length}. ${rest}]`;
    return { content: [{ type: "text", text: `${text}\n\n${note}` }] };
  }
}

/** Cut between lines where a part stays at least half full, and never inside a character. */
export function partsOf(text: string, max = PART_BYTES): string[] {
  const bytes = Buffer.from(text);
  const parts: string[] = [];
  let start = 0;
  while (bytes.length - start > max) {
    let end = bytes.lastIndexOf(NEWLINE, start + max);
    if (end < start + max / 2) {
      end = start + max;
      while (isInsideCharacter(bytes[end])) end--;
    }
    parts.push(bytes.toString("utf8", start, end));
    start = bytes[end] === NEWLINE ? end + 1 : end;
  }
  parts.push(bytes.toString("utf8", start));
  return parts;
}

function isInsideCharacter(byte = 0): boolean {
  return (byte & 0xc0) === 0x80;
}
