import type { EventEmitter } from "node:events";
import type { Readable, Writable } from "node:stream";

type Source = EventEmitter & { stdin?: Writable | null; stdout?: Readable | null; stderr?: Readable | null };

/**
 * Whoever makes or is given a socket, a server, a stream or a child process hands it to this first. The other side can
 * go away at any moment, and an "error" that nobody listens for ends the studio. For most a "close" or "exit" follows,
 * which says enough; who needs the reason passes a listener. A child process brings its three streams along.
 */
export function handleErrors<T extends Source>(source: T, listener: (error: Error) => void = () => {}): T {
  source.on("error", listener);
  for (const stream of [source.stdin, source.stdout, source.stderr]) stream?.on("error", () => {});
  return source;
}
