import type { Fields } from "../record.ts";
import { applyDelta, type Delta, difference } from "./delta.ts";

/** What crosses between the window's page and the main process. */
export type Message =
  | { kind: "call"; id: number; channel: string; args: unknown[] }
  | { kind: "answer"; id: number; value?: unknown }
  | { kind: "failure"; id: number; error: string }
  | { kind: "push"; channel: string; value?: unknown };

/** The page sends no larger frame. A picture or sound of the user's may have 25 MB, with a few fields beside it. */
export const MAX_FRAME_BYTES = 64 * 1024 * 1024;

type Path = (string | number)[];

/** Byte arrays travel behind the JSON text, live values as what changed in them; both leave null in their place. */
type Envelope = {
  message?: unknown;
  bytes?: { path: Path; length: number }[];
  live?: { path: Path; name: string; delta: Delta }[];
};

/** Entries of a long list that cross in one frame: a few milliseconds of the reader's time. */
const LIST_STEP = 200;

const liveNames = new WeakMap<object, string>();

/**
 * Marks a large frozen-by-agreement value as the newest state of something that is sent again and again. Each page
 * then gets only what changed since the last one it was sent under that name.
 */
export function asLive<T extends object>(name: string, value: T): T {
  liveNames.set(value, name);
  return value;
}

/** One end's memory of the live values that crossed. Both ends see the same messages in the same order, so they agree. */
export class LiveMemory {
  readonly #values = new Map<string, unknown>();

  get(name: string): unknown {
    return this.#values.get(name);
  }

  set(name: string, value: unknown): void {
    this.#values.delete(name);
    this.#values.set(name, value);
    const [oldest] = this.#values.keys();
    if (this.#values.size > 2 && oldest !== undefined) this.#values.delete(oldest);
  }
}

/**
 * The frames to send one behind the other: text, or bytes when the message carries byte arrays. Fields without a value
 * are left out. A large live value grows over several frames, since a single one would hold up the page that reads it.
 */
export function encode(message: Message, memory: LiveMemory): (string | Uint8Array)[] {
  const chunks: Uint8Array[] = [];
  const bytes: NonNullable<Envelope["bytes"]> = [];
  const states: { path: Path; name: string; value: object }[] = [];

  function take(value: unknown, path: Path): unknown {
    if (typeof value === "function" || typeof value === "symbol" || typeof value === "bigint") throw notPlain();
    if (typeof value !== "object" || value === null) return value;
    if (value instanceof Uint8Array) {
      chunks.push(value);
      bytes.push({ path, length: value.length });
      return null;
    }
    const name = liveNames.get(value);
    if (name !== undefined) {
      // The other end would apply the second to what the first has made it remember.
      if (states.length > 0) throw new TypeError("a message can carry one live value only");
      states.push({ path, name, value });
      return null;
    }
    const prototype = Object.getPrototypeOf(value);
    if (!Array.isArray(value) && prototype !== Object.prototype && prototype !== null) throw notPlain();
    let copy: Fields | undefined;
    for (const [field, part] of Object.entries(value)) {
      const kept = take(part, [...path, field]);
      if (Object.is(kept, part)) continue;
      copy ??= (Array.isArray(value) ? [...value] : { ...value }) as Fields;
      copy[field] = kept;
    }
    return copy ?? value;
  }

  const envelope: Envelope = { message: take(withArguments(message), []) };
  if (bytes.length > 0) envelope.bytes = bytes;
  const frames: (string | Uint8Array)[] = [];
  const live = states.map(({ path, name, value }) => {
    let before = memory.get(name);
    for (const part of before === undefined ? growing(value) : []) {
      frames.push(JSON.stringify({ live: [{ path: [], name, delta: difference(before, part) }] }));
      before = part;
    }
    return { path, name, delta: difference(before, value) };
  });
  if (live.length > 0) envelope.live = live;
  const text = JSON.stringify(envelope);
  for (const { name, value } of states) memory.set(name, value); // only once nothing can fail any more
  frames.push(chunks.length === 0 ? text : pack(text, chunks));
  return frames;
}

/** A value in the making: its long lists fill up bit by bit. */
function* growing(value: object): Generator<object> {
  const lengths = new Map<unknown[], number>();
  const grown = (part: unknown): unknown => {
    if (Array.isArray(part)) return lengths.has(part) ? part.slice(0, lengths.get(part)) : part;
    if (typeof part !== "object" || part === null) return part;
    return Object.fromEntries(Object.entries(part).map(([field, inner]) => [field, grown(inner)]));
  };
  const long = longLists(value);
  for (const list of long) lengths.set(list, 0);
  for (const list of long) {
    for (let length = LIST_STEP; length < list.length; length += LIST_STEP) {
      lengths.set(list, length);
      yield grown(value) as object;
    }
    lengths.delete(list);
  }
}

function longLists(value: unknown): unknown[][] {
  if (Array.isArray(value)) return value.length > LIST_STEP ? [value] : [];
  return typeof value === "object" && value !== null ? Object.values(value).flatMap(longLists) : [];
}

/** The message, or null while a value that it carries is still growing. */
export function decode(data: string | Uint8Array, memory: LiveMemory): Message | null {
  const { text, rest } = typeof data === "string" ? { text: data, rest: new Uint8Array() } : unpack(data);
  const envelope = JSON.parse(text) as Envelope;
  let start = 0;
  for (const { path, length } of envelope.bytes ?? []) {
    put(envelope.message, path, rest.slice(start, start + length));
    start += length;
  }
  for (const { path, name, delta } of envelope.live ?? []) {
    const value = applyDelta(memory.get(name), delta);
    memory.set(name, value);
    if (envelope.message) put(envelope.message, path, value);
  }
  if (!envelope.message) return null;
  const message = envelope.message as Message;
  if (message.kind !== "call") return message;
  const args: unknown[] = [];
  for (const [place, value] of Object.entries(message.args)) args[Number(place)] = value;
  return { ...message, args };
}

/** As a record by position: an argument that isn't given must not arrive as null. */
function withArguments(message: Message): unknown {
  return message.kind === "call" ? { ...message, args: { ...message.args } } : message;
}

/** Only where the message itself has a place for it: "__proto__" would lead out of it, into every record there is. */
function put(root: unknown, path: Path, value: unknown): void {
  let owner = root as Fields;
  for (const [i, field] of path.entries()) {
    if (!Object.hasOwn(owner, field)) throw new TypeError("a message without a place for what it carries");
    if (i === path.length - 1) owner[field] = value;
    else owner = owner[field] as Fields;
  }
}

function notPlain(): TypeError {
  return new TypeError("only plain data and byte arrays can cross between the window and the main process");
}

/** The text's length in four bytes, the text, the byte arrays. */
function pack(text: string, chunks: Uint8Array[]): Uint8Array {
  const head = new TextEncoder().encode(text);
  const packed = new Uint8Array(4 + head.length + chunks.reduce((sum, chunk) => sum + chunk.length, 0));
  new DataView(packed.buffer).setUint32(0, head.length);
  packed.set(head, 4);
  let at = 4 + head.length;
  for (const chunk of chunks) {
    packed.set(chunk, at);
    at += chunk.length;
  }
  return packed;
}

function unpack(data: Uint8Array): { text: string; rest: Uint8Array } {
  const length = new DataView(data.buffer, data.byteOffset).getUint32(0);
  return { text: new TextDecoder().decode(data.subarray(4, 4 + length)), rest: data.subarray(4 + length) };
}
