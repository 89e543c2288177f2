import { type Bridge, PUSHES, REQUESTS } from "../shared/bridge.ts";
import { decode, encode, LiveMemory, MAX_FRAME_BYTES, type Message } from "../shared/wire/message.ts";

declare global {
  /** The way to the main process. It is there before anything is drawn. */
  var plumora: Bridge;
}

const RECONNECT_MS = 250;

type Waiting = { resolve(value: unknown): void; reject(reason: Error): void };
type Listener = (payload: unknown) => void;

/**
 * Makes the object through which the page reaches the main process. It has no logic of its own: each function
 * sends its arguments as they are, each `on…` function attaches a listener and gives back what detaches it. What the main
 * process tells while there is no connection is lost: `onReconnected` says so.
 */
export function connectBridge(address: string, platform: string, onReconnected = () => {}): Bridge {
  const waiting = new Map<number, Waiting>();
  /** Calls made while there is no connection, ready to go. */
  const unsent = new Map<number, ReturnType<typeof encode>>();
  const listeners = new Map<string, Set<{ listener: Listener }>>();
  let socket: WebSocket;
  let received = new LiveMemory();
  let calls = 0;
  let isFirst = true;

  function connect(): void {
    socket = new WebSocket(address);
    socket.binaryType = "arraybuffer";
    received = new LiveMemory();
    socket.onopen = () => {
      if (isFirst) isFirst = false;
      else onReconnected();
      for (const [id, frames] of unsent) send(id, frames);
      unsent.clear();
    };
    socket.onmessage = ({ data }) => {
      const message = decode(typeof data === "string" ? data : new Uint8Array(data), received);
      if (message) receive(message);
    };
    socket.onclose = () => {
      // What was sent may have been carried out: to send it again could do it twice.
      const lost = [...waiting].filter(([id]) => !unsent.has(id));
      for (const [id, { reject }] of lost) {
        waiting.delete(id);
        reject(new Error("The studio stopped answering."));
      }
      setTimeout(connect, RECONNECT_MS);
    };
  }

  function send(id: number, frames: ReturnType<typeof encode>): void {
    if (socket.readyState !== WebSocket.OPEN) {
      unsent.set(id, frames);
      return;
    }
    for (const frame of frames) socket.send(frame as string | Uint8Array<ArrayBuffer>);
  }

  function receive(message: Message): void {
    if (message.kind === "push") {
      for (const { listener } of [...(listeners.get(message.channel) ?? [])]) {
        try {
          listener(message.value);
        } catch (error) {
          reportError(error); // one page's mistake must not keep the news from the others
        }
      }
      return;
    }
    if (message.kind === "call") return;
    const call = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.kind === "answer") call?.resolve(message.value);
    else call?.reject(new Error(message.error));
  }

  function invoke(channel: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++calls;
      waiting.set(id, { resolve, reject });
      try {
        const frames = encode({ kind: "call", id, channel, args }, new LiveMemory()); // the page has no live values
        // The main process would cut the connection, and every other call with it.
        if (frames.some(isTooLarge)) throw new Error("This is too large: the studio takes at most 64 MB at once.");
        send(id, frames);
      } catch (error) {
        waiting.delete(id);
        reject(error);
      }
    });
  }

  function subscribe(channel: string, listener: Listener): () => void {
    const entry = { listener }; // the same function attached twice is two listeners, each detached by its own
    const entries = listeners.get(channel) ?? new Set();
    listeners.set(channel, entries.add(entry));
    return () => void entries.delete(entry);
  }

  connect();
  const bridge: Record<string, unknown> = { platform };
  for (const channel of Object.keys(REQUESTS)) {
    place(bridge, channel.replace(":", "."), (...args: unknown[]) => invoke(channel, args));
  }
  for (const [channel, { listen }] of Object.entries(PUSHES)) {
    place(bridge, listen, (listener: Listener) => subscribe(channel, listener));
  }
  return bridge as Bridge;
}

function isTooLarge(frame: string | Uint8Array): boolean {
  if (frame.length <= MAX_FRAME_BYTES / 3) return false; // no character has more than three bytes
  return (typeof frame === "string" ? new Blob([frame]).size : frame.length) > MAX_FRAME_BYTES;
}

/** "chat.onEvent" becomes the member `onEvent` of the area `chat`. */
function place(bridge: Record<string, unknown>, name: string, value: unknown): void {
  const [first = "", second] = name.split(".");
  if (second === undefined) {
    bridge[first] = value;
    return;
  }
  bridge[first] ??= {};
  (bridge[first] as Record<string, unknown>)[second] = value;
}
