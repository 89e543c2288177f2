import { applyDelta, type Delta, difference } from "./delta.ts";

/** What crosses between the window's page and the main process. */
export type Message =
  | { kind: "call"; id: number; channel: string; args: unknown[] }
  | { kind: "answer"; id: number; value?: unknown }
  | { kind: "failure"; id: number; error: string }
  | { kind: "push"; channel: string; value?: unknown };

type Path = (string | number)[];

/** Byte arrays travel behind the JSON text, live values as what changed in them; both leave null in their place. */
type Envelope = {
  message: unknown;
  bytes?: { path: Path; length: number }[];
  live?: { path: Path; name: string; delta: Delta }[];
};

const liveNames = new WeakMap<object, string>();

/**
 * Marks a large frozen-by-agreement value as the newest state of something that is sent again and again. Each page
 * then gets only what changed since the last one it was sent under that name.
 */
export function live<T extends object>(name: string, value: T): T {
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

/** Text, or bytes when the message carries byte arrays. Fields without a value are left out. */
export function encode(message: Message, memory: LiveMemory): string | Uint8Array {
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
      states.push({ path, name, value });
      return null;
    }
    const prototype = Object.getPrototypeOf(value);
    if (!Array.isArray(value) && prototype !== Object.prototype && prototype !== null) throw notPlain();
    let copy: Record<string, unknown> | undefined;
    for (const [field, part] of Object.entries(value)) {
      const kept = take(part, [...path, field]);
      if (Object.is(kept, part)) continue;
      copy ??= (Array.isArray(value) ? [...value] : { ...value }) as Record<string, unknown>;
      copy[field] = kept;
    }
    return copy ?? value;
  }

  const envelope: Envelope = { message: take(withArguments(message), []) };
  if (bytes.length > 0) envelope.bytes = bytes;
  if (states.length > 0) {
    envelope.live = states.map(({ path, name, value }) => ({ path, name, delta: difference(memory.get(name), value) }));
  }
  const text = JSON.stringify(envelope);
  for (const { name, value } of states) memory.set(name, value); // only once nothing can fail any more
  return chunks.length === 0 ? text : pack(text, chunks);
}

export function decode(data: string | Uint8Array, memory: LiveMemory): Message {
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
    put(envelope.message, path, value);
  }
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

function put(root: unknown, path: Path, value: unknown): void {
  const owner = path.slice(0, -1).reduce((part, field) => (part as Record<string, unknown>)[field], root);
  (owner as Record<string, unknown>)[path.at(-1) as string] = value;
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
