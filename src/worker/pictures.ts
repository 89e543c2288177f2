import { type MessagePort, parentPort } from "node:worker_threads";
import { pictureJobs } from "../main/imaging/jobs.ts";
import type { PictureReply, PictureRequest } from "../main/imaging/pool.ts";

/** One thread of the pool: does one picture job after the other, and keeps nothing between them. */
function serve(port: MessagePort): void {
  port.on("message", async ({ job, args }: PictureRequest) => {
    let reply: PictureReply;
    try {
      const value = await (pictureJobs[job] as (...args: unknown[]) => unknown)(...args);
      reply = { ok: true, value };
    } catch (error) {
      reply = { ok: false, error: error instanceof Error ? error.message : String(error) };
    }
    const moved = new Set<ArrayBuffer>();
    port.postMessage(movable(reply, moved), [...moved]);
  });
  port.postMessage("ready" satisfies PictureReply);
}

/**
 * The same value, its bytes in memory of their own, which the other thread takes over without copying them: it must never
 * be held up. Bytes that sharp or Node made can't be handed over, so they are copied here, where there is time.
 */
function movable(value: unknown, moved: Set<ArrayBuffer>): unknown {
  if (ArrayBuffer.isView(value)) {
    const Kind = value.constructor === Buffer ? Uint8Array : (value.constructor as Uint8ArrayConstructor);
    const own = new Kind(value as Uint8Array);
    moved.add(own.buffer as ArrayBuffer);
    return own;
  }
  if (Array.isArray(value)) return value.map((item) => movable(item, moved));
  if (value !== null && typeof value === "object" && Object.getPrototypeOf(value) === Object.prototype) {
    return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, movable(field, moved)]));
  }
  return value;
}

if (parentPort) serve(parentPort);
