/*
 * Runs the pool against real worker threads whose program is written anew into a temporary folder,
 * with the answer to a job given as source code. Each job also adds one byte to a file there,
 * which tells the tests how many were begun and tells a thread whether its job is the first. The
 * folder and the pool are set per test, and the pool is closed before the folder goes.
 */
import { readFileSync } from "node:fs";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as turn } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { encodePng } from "./files.ts";
import { PicturePool } from "./pool.ts";
import { fromRects } from "./testing/small-pictures.ts";

let folder: string;
let pool: PicturePool | undefined;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "pool-"));
});
afterEach(async () => {
  // The threads append to a file in the folder, so they have to end before it is removed.
  vi.useRealTimers();
  await pool?.close();
  await rm(folder, { recursive: true });
});

/** A thread that answers each job with what `answer` gives. `args` are the job's. */
async function poolOf(answer: string, options: { threads?: number; limitMs?: number; idleMs?: number } = {}) {
  const script = join(folder, "thread.mjs");
  // `answer` is pasted in as code and can use args, isFirst and threadId. The flag is a file
  // because a replacement thread starts with fresh memory. Without "ready", the pool would take a
  // lost thread for one that couldn't start, and do the job on this thread instead of trying
  // again.
  const code = `import { parentPort, threadId } from "node:worker_threads";
    import { appendFileSync, existsSync } from "node:fs";
    const flag = ${JSON.stringify(join(folder, "begun"))};
    parentPort.on("message", async ({ args }) => {
      const isFirst = !existsSync(flag);
      appendFileSync(flag, "x");
      parentPort.postMessage({ ok: true, value: await (${answer}) });
    });
    parentPort.postMessage("ready");`;
  await writeFile(script, code);
  pool = new PicturePool({ script, ...options });
  return pool;
}

/** How many jobs the threads have begun. */
function begun(): number {
  try {
    return readFileSync(join(folder, "begun")).length;
  } catch {
    return 0;
  }
}

/**
 * Above the 65,536 bytes from which the pool uses shared memory, and not a PNG, so the real job
 * fails on it.
 */
const grey = new Uint8Array(200_000).fill(7);
const run = (threads: PicturePool, bytes: Uint8Array = grey) => threads.run("markerColourFor", bytes);

test("work is shared among a few threads, and one that rests works on", async () => {
  const threads = await poolOf("new Promise((done) => setTimeout(() => done(threadId), 50))", { threads: 2 });
  const first = await Promise.all([1, 2, 3, 4].map(() => run(threads)));
  expect(new Set(first).size).toBe(2);
  // The fifth job goes to a resting thread, so its id is one already seen.
  expect(first).toContain(await run(threads));
});

test("bytes arrive as they are, and their owner keeps them", async () => {
  const threads = await poolOf("args[0].length + args[0][199_999]");
  expect(await run(threads, new Uint8Array(grey.buffer))).toBe(200_007);
  expect(await run(threads, Buffer.from(grey))).toBe(200_007);
  // Had the buffer been transferred instead of copied, it would be detached here and this would be
  // undefined.
  expect(grey[199_999]).toBe(7);
});

test("a film doesn't stay in memory once it is cut", async () => {
  setFlagsFromString("--expose-gc");
  // The flag only adds gc to contexts made after it is set, hence the new one.
  const collect: () => void = runInNewContext("gc");
  const held = () => {
    collect();
    return process.memoryUsage().arrayBuffers;
  };
  const before = held();
  await run(await poolOf("args[0].length", { idleMs: 1 }), new Uint8Array(60_000_000));
  // The limit is half the film, so a single copy still held would fail this.
  await expect.poll(held).toBeLessThan(before + 30_000_000);
});

test("a thread that ends is replaced once", async () => {
  // In a worker, process.exit ends only that thread.
  expect(await run(await poolOf("isFirst ? process.exit(1) : 'done'"))).toBe("done");
  await expect(run(await poolOf("process.exit(1)"))).rejects.toThrow("the picture work ended early");
});

test("a thread that hangs is replaced once", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }); // the threads take the time that they need
  const limitMs = 300_000;
  /** Waits until so many jobs were begun, and lets the last one come to its limit. */
  const hang = async (count: number) => {
    while (begun() < count) await turn();
    // The job's byte can show up in the file before "ready" is handled here; at the limit, an
    // unstarted thread's job would run on this thread.
    await turn(); // what the thread has said is heard
    vi.advanceTimersByTime(limitMs);
  };
  const once = run(await poolOf("isFirst ? new Promise(() => {}) : 'done'", { limitMs }));
  await hang(1);
  expect(await once).toBe("done");
  const always = expect(run(await poolOf("new Promise(() => {})", { limitMs }))).rejects.toThrow("took too long");
  // The count goes on from the first pool's two tries, so this pool's are the third and fourth.
  await hang(3);
  await hang(4);
  await always;
});

test("without a thread the work is done all the same", async () => {
  pool = new PicturePool({ script: join(folder, "missing.mjs") });
  expect(await run(pool, await encodePng(fromRects(4, 4, [0, 0, 4, 4, "G"])))).toBe("#00FFFF");
  await expect(run(pool)).rejects.toThrow("this is not a PNG picture");
});

test("closing ends what is under way", async () => {
  const threads = await poolOf("new Promise(() => {})", { threads: 1 });
  // The expectations are attached before closing, so no rejection goes unhandled. With one thread,
  // one job is running and the other waits.
  const jobs = [run(threads), run(threads)].map((job) => expect(job).rejects.toThrow("the studio is closing"));
  await new Promise((later) => setTimeout(later, 50));
  await threads.close();
  await Promise.all(jobs);
  await expect(run(threads)).rejects.toThrow("the studio is closing");
});
