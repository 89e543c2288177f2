import { availableParallelism } from "node:os";
import { setImmediate as turn } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import { clamp } from "../../shared/numbers.ts";
import type { PictureJobs } from "./jobs.ts";

/** What a thread is told to do, and what it answers. Its first word, `ready`, says that it could start. */
export type PictureRequest = { job: keyof PictureJobs; args: unknown[] };
export type PictureReply = "ready" | { ok: true; value: unknown } | { ok: false; error: string };

type Result<Name extends keyof PictureJobs> = Awaited<ReturnType<PictureJobs[Name]>>;

type Task = PictureRequest & { tries: number; resolve(value: unknown): void; reject(error: Error): void };

type Options = {
  /** The built program of `src/worker`. */
  script: string;
  threads?: number;
  /** A job that takes longer hangs. */
  limitMs?: number;
  /** A thread without work is ended after this time, and its memory is free again. */
  idleMs?: number;
};

/** Fewer bytes are copied along with the message. */
const SHARED_FROM = 65_536;

/** After so many copied bytes, whoever else waits for this thread has a turn. */
const COPIED_AT_ONCE = 4_000_000;

/**
 * The threads that all picture work runs on, so that the window and the chats never wait for it. `run` takes a job's name
 * from `jobs.ts` and its arguments, and gives what the job gives. Bytes travel without holding this thread up; a job can't
 * change what its caller holds.
 */
export class PicturePool {
  readonly #script: string;
  readonly #threads: number;
  readonly #limitMs: number;
  readonly #idleMs: number;
  readonly #waiting: Task[] = [];
  readonly #idle = new Map<Worker, NodeJS.Timeout>();
  readonly #busy = new Set<Worker>();
  readonly #copied = { bytes: 0 };
  #copying: Promise<unknown> = Promise.resolve();
  #closed = false;

  constructor({ script, threads, limitMs = 300_000, idleMs = 30_000 }: Options) {
    this.#script = script;
    this.#threads = threads ?? clamp(availableParallelism() - 1, 1, 4); // one is left for the studio
    this.#limitMs = limitMs;
    this.#idleMs = idleMs;
  }

  async run<Name extends keyof PictureJobs>(job: Name, ...args: Parameters<PictureJobs[Name]>): Promise<Result<Name>> {
    // One after the other: the copies of many calls together would hold this thread up too.
    const copying = this.#copying.then(() => shareBytes(args, this.#copied));
    const done = () => {}; // whoever called has the bytes, or the error: kept here, a film would stay in memory
    this.#copying = copying.then(done, done);
    const shared = (await copying) as unknown[];
    return new Promise<Result<Name>>((resolve, reject) => {
      if (this.#closed) return reject(new Error("the studio is closing"));
      this.#waiting.push({ job, args: shared, tries: 0, resolve: resolve as (value: unknown) => void, reject });
      this.#next();
    });
  }

  /** Ends the threads; what they were at fails. */
  async close(): Promise<void> {
    this.#closed = true;
    for (const { reject } of this.#waiting.splice(0)) reject(new Error("the studio is closing"));
    const workers = [...this.#busy, ...this.#idle.keys()];
    for (const timer of this.#idle.values()) clearTimeout(timer);
    this.#idle.clear();
    await Promise.all(workers.map((worker) => worker.terminate()));
  }

  #next(): void {
    if (this.#waiting.length === 0 || this.#busy.size === this.#threads) return;
    const task = this.#waiting.shift() as Task;
    const [free] = this.#idle.keys();
    if (free) {
      clearTimeout(this.#idle.get(free));
      this.#idle.delete(free);
      this.#give(free, task, true);
    } else {
      this.#give(new Worker(this.#script, { name: "pictures" }), task, false);
    }
  }

  #give(worker: Worker, task: Task, started: boolean): void {
    this.#busy.add(worker);
    worker.removeAllListeners(); // those of its rest
    worker.ref();
    let isStarted = started;

    const leave = () => {
      clearTimeout(limit);
      worker.removeAllListeners();
      this.#busy.delete(worker);
    };
    const lose = (reason: string) => {
      leave();
      worker.on("error", () => {}); // what else it says while it ends is of no use
      void worker.terminate();
      if (this.#closed) task.reject(new Error("the studio is closing"));
      else if (!isStarted) void runHere(task);
      else if (++task.tries < 2) this.#waiting.unshift(task);
      else task.reject(new Error(`the picture work ${reason}`));
      this.#next();
    };

    // A computer that slept is over the limit too, so a second try is worth it. On this thread it never is: what ended or
    // held up a thread twice would do the same to the studio.
    const limit = setTimeout(() => lose("took too long"), this.#limitMs);
    worker.on("error", (error) => lose(`failed: ${error.message}`));
    worker.on("exit", () => lose("ended early"));
    worker.on("message", (reply: PictureReply) => {
      if (reply === "ready") {
        isStarted = true;
        return;
      }
      leave();
      this.#rest(worker);
      if (reply.ok) task.resolve(reply.value);
      else task.reject(new Error(reply.error));
      this.#next();
    });
    worker.postMessage({ job: task.job, args: task.args } satisfies PictureRequest);
  }

  #rest(worker: Worker): void {
    const end = () => {
      clearTimeout(this.#idle.get(worker));
      this.#idle.delete(worker);
      void worker.terminate();
    };
    this.#idle.set(worker, setTimeout(end, this.#idleMs).unref());
    worker.on("error", end);
    worker.on("exit", end);
    worker.unref(); // nobody waits for it
  }
}

/** Where no thread can be had, the work is done all the same, and the studio is slow meanwhile. */
async function runHere({ job, args, resolve, reject }: Task): Promise<void> {
  try {
    const { pictureJobs } = await import("./jobs.ts");
    resolve(await (pictureJobs[job] as (...args: unknown[]) => unknown)(...args));
  } catch (error) {
    reject(error as Error);
  }
}

/**
 * The same value with its bytes in memory that threads share: they get there without being copied again, and are still here
 * for a second try. Done in pieces, since a film's frames together would hold everyone up.
 */
async function shareBytes(value: unknown, copied: { bytes: number }): Promise<unknown> {
  if (ArrayBuffer.isView(value)) {
    const view = value as Uint8Array;
    const Kind = view.constructor === Buffer ? Uint8Array : (view.constructor as Uint8ArrayConstructor);
    if (view.byteLength < SHARED_FROM) return new Kind(view); // as it is, it would bring all the bytes that it is cut from
    const shared = new Kind(new SharedArrayBuffer(view.byteLength));
    shared.set(view);
    copied.bytes += view.byteLength;
    if (copied.bytes > COPIED_AT_ONCE) {
      copied.bytes = 0;
      await turn();
    }
    return shared;
  }
  if (Array.isArray(value)) {
    const list: unknown[] = [];
    for (const item of value) list.push(await shareBytes(item, copied));
    return list;
  }
  if (value !== null && typeof value === "object" && Object.getPrototypeOf(value) === Object.prototype) {
    const record: Record<string, unknown> = {};
    for (const [key, field] of Object.entries(value)) record[key] = await shareBytes(field, copied);
    return record;
  }
  return value;
}
