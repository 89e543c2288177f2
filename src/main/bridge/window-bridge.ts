import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { type WebSocket, WebSocketServer } from "ws";
import {
  type Answer,
  type Arguments,
  type Payload,
  type PushChannel,
  REQUESTS,
  type RequestChannel,
} from "../../shared/bridge.ts";
import { decode, encode, LiveMemory, MAX_FRAME_BYTES, type Message } from "../../shared/wire/message.ts";
import { inPlainWords } from "../games/files.ts";
import type { ReadBy, Readers } from "./arguments.ts";

/** The page that made a request; a long answer can be streamed to it alone. */
export class Page {
  readonly #socket: WebSocket;
  readonly #memory = { sent: new LiveMemory(), received: new LiveMemory() };

  constructor(socket: WebSocket) {
    this.#socket = socket;
  }

  send(message: Message): void {
    if (this.#socket.readyState !== this.#socket.OPEN) return;
    for (const frame of encode(message, this.#memory.sent)) this.#socket.send(frame);
  }

  read(data: Buffer, isBinary: boolean): Message | null {
    return decode(isBinary ? data : data.toString("utf8"), this.#memory.received);
  }
}

/** Gets the request's arguments as its readers leave them, and the page behind the last. */
type Handler<Channel extends RequestChannel> = (
  ...args: [...ReadBy<Readers<Arguments<Channel>>>, page: Page]
) => Answer<Channel> | Promise<Answer<Channel>>;

/** Answers the window's requests and tells it what changed. */
export class WindowBridge {
  readonly #handlers = new Map<string, (args: unknown[], page: Page) => unknown>();
  readonly #pages = new Set<Page>();
  readonly #server = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES });

  /** One handler a channel: a second one would make the first unreachable without a word. */
  handle<Channel extends RequestChannel>(
    channel: Channel,
    readers: Readers<Arguments<Channel>>,
    handler: Handler<Channel>,
  ): void {
    if (this.#handlers.has(channel)) throw new Error(`${channel} has a handler already`);
    const read = readers as ((value: unknown) => unknown)[];
    const answer = handler as (...args: unknown[]) => unknown;
    this.#handlers.set(channel, (args, page) => answer(...read.map((reader, index) => reader(args[index])), page));
  }

  /** Requests that nobody answers. */
  unanswered(): string[] {
    return Object.keys(REQUESTS).filter((channel) => !this.#handlers.has(channel));
  }

  /** To one page, or to the window's. Without a window it is dropped: the page asks for the current state when it starts. */
  push<Channel extends PushChannel>(channel: Channel, value: Payload<Channel>, page?: Page): void {
    for (const to of page ? [page] : this.#pages) to.send({ kind: "push", channel, value });
  }

  /** Takes over a connection of the studio's page; whoever calls this has checked where it comes from. */
  accept(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    this.#server.handleUpgrade(request, socket, head, (connection) => {
      const page = new Page(connection);
      this.#pages.add(page);
      connection.on("close", () => this.#pages.delete(page));
      connection.on("error", () => connection.terminate()); // "close" follows
      connection.on("message", (data, isBinary) => {
        try {
          const message = page.read(data as Buffer, isBinary);
          if (message?.kind === "call") void this.#answer(message, page);
        } catch {
          connection.terminate(); // not a message of our page's: it connects anew, from a clean start
        }
      });
    });
  }

  async #answer({ id, channel, args }: Extract<Message, { kind: "call" }>, page: Page): Promise<void> {
    try {
      const handler = this.#handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      page.send({ kind: "answer", id, value: await handler(args, page) });
    } catch (error) {
      const reason = inPlainWords(error);
      page.send({ kind: "failure", id, error: `Error invoking remote method '${channel}': Error: ${reason}` });
    }
  }
}
