/**
 * The road that every paid job takes:
 *
 *     makeAll(host, keys, (free) => jobs)        // claims at once what nobody makes yet (`claims.ts`)
 *       payFor(host, PIPELINE, keys, async (job) => {
 *         const made = await job.pay(request, ask);  // on the disk before anything else is done with it
 *         return { picture: made.at, … };            // what finishing needs, also on the disk
 *       })                                       // then PIPELINE.finish brings it into the game as it is by then
 *
 * What was paid for stays in the game's folder until it is in the game. A studio that is killed goes on there when the game
 * is opened again (`finishLeft`), and where a job failed after paying, the next one with the same request gets what is there.
 */
import { createHash, randomBytes } from "node:crypto";
import { mkdir, readdir, readFile, rm, statfs } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { Author } from "../../../shared/history.ts";
import { exists, inPlainWords, readJson, writeJson, writeText } from "../../games/files.ts";
import { dataPath } from "../../games/game-folder.ts";
import type { ArtHost } from "./art-host.ts";
import { type Job, makeAll } from "./claims.ts";

/** With less room on the disk, nothing is paid for. */
const LEAST_ROOM = 64 * 1024 * 1024;
/** What can't be finished so often is at fault itself: the next request pays anew. */
const MOST_TRIES = 2;
const KEPT_MS = 30 * 24 * 3_600_000;

/** How what was paid for comes into the game. */
export type Pipeline<Data, Result> = {
  /** Stands in files: it never changes. */
  name: string;
  /**
   * It may run a second time, after a studio was killed in the middle of it, and must do nothing twice. Whoever can't bring
   * it all in now throws: it is kept then.
   */
  finish(host: ArtHost, data: Data, job: PaidJob): Promise<Result>;
};

/** Some of it couldn't be brought into the game. What was paid for is kept, and the caller gets these results. */
export class Unfinished<Result> extends Error {
  readonly results: Result;

  constructor(results: Result) {
    super("not all of it is in the game");
    this.results = results;
  }
}

const Receipt = z.object({
  pipeline: z.string(),
  keys: z.array(z.string()),
  author: Author,
  startedAt: z.string(),
  /** Each thing paid for; null where nothing came of it, and once another job has it. */
  made: z.array(
    z
      .object({
        /** The request's hash. */
        request: z.string(),
        /** What is known of the answer besides its bytes. Without it and an order, nothing is known to have come. */
        facts: z.record(z.string(), z.unknown()).optional(),
        /** What fetches it, while it is ordered and not there. */
        order: z.unknown().optional(),
        /** What finishing needs if this is the last that came. */
        data: z.unknown().optional(),
        tries: z.number(),
      })
      .nullable(),
  ),
  /** What finishing needs; absent while more is to be paid for. */
  data: z.unknown().optional(),
});
type Receipt = z.infer<typeof Receipt>;
type Entry = NonNullable<Receipt["made"][number]>;

type Made = { data: Uint8Array; costUsd: number };

/** The receipts of jobs that are on their way in this studio, by file. */
const underWay = new Set<string>();
/** By game folder, the jobs that have paid for something that isn't in the game. */
const unfinished = new Map<string, Set<PaidJob>>();

function folderOf({ session }: ArtHost): string {
  return dataPath(session.dir, "paid");
}

/** A job on its way, and its receipt on the disk. */
export class PaidJob {
  /** The studio was ended since the job began: the game may have gone on without it. */
  readonly isLate: boolean;
  readonly receipt: Receipt;
  readonly #host: ArtHost;
  readonly file: string;
  #isOver = false;
  /** What a full disk didn't take. */
  readonly #held = new Map<number, Uint8Array>();

  constructor(host: ArtHost, receipt: Receipt, leftAs?: string) {
    this.#host = host;
    this.receipt = receipt;
    this.isLate = leftAs !== undefined;
    this.file = join(folderOf(host), leftAs ?? `${Date.now().toString(36)}${randomBytes(4).toString("hex")}`);
    underWay.add(this.file);
  }

  /**
   * Has the account pay for one thing. `request` is all that its result depends on: what another job paid for with the same
   * one, and couldn't bring into the game, isn't paid for again. `at` finds the bytes later on.
   *
   * What is made while one waits can be fetched later, too: `ask` tells `ordered` what that takes as soon as it knows, or
   * null once it has come to nothing, and gets what an earlier job had told when it was cut short. Where `keep` was told
   * beforehand what to make of it, it is fetched when the game is opened again (`made`).
   *
   * `dataOf` tells what finishing will need. From the moment the bytes are on the disk, a studio that is killed goes on with
   * them: a request made anew would show other pictures of the game by then, and be paid again.
   */
  async pay<Answer extends Made, Order = unknown>(
    request: unknown,
    ask: (ordered: (order: Order | null) => Promise<void>, earlier?: Order) => Promise<Answer>,
    dataOf?: (at: number) => unknown,
  ): Promise<Answer & { at: number }> {
    const { session } = this.#host;
    const { made } = this.receipt;
    if (session.refusalBeside !== null) throw new Error(session.refusalBeside);
    if (session.isLeaving) {
      if (made.length === 0) session.generating.cutShort(this.receipt.keys);
      throw new Error("the game is being closed");
    }
    const hash = createHash("sha1").update(JSON.stringify(request)).digest("hex");
    const data = dataOf?.(made.length);
    const at = made.push({ request: hash, data, tries: 0 }) - 1;
    await this.#checkRoom();
    const unused = await takeUnused(session.dir, hash);
    const tries = unused?.tries ?? 0;
    const coming = { keys: this.receipt.keys, hasCome: false };
    const ordered = async (order: Order | null) => {
      session.awaited.delete(coming); // it can be fetched later
      made[at] = order === null ? null : { request: hash, order, data, tries };
      await this.#save();
    };
    const earlier = unused?.order as Order | undefined;
    if (earlier !== undefined) await ordered(earlier); // it is this job's now
    if (!unused) session.awaited.add(coming);
    try {
      const answer = (unused?.answer as Answer | undefined) ?? (await ask(ordered, earlier));
      if (!unused?.answer) session.addCost(answer.costUsd);
      await this.#receive(at, { request: hash, data, tries }, answer);
      coming.hasCome = true;
      await unused?.forget();
      return { ...answer, at };
    } finally {
      if (!coming.hasCome || this.#isOver) session.awaited.delete(coming);
    }
  }

  async #receive(at: number, known: Omit<Entry, "facts" | "order">, { data: bytes, ...facts }: Made): Promise<void> {
    this.receipt.made[at] = { ...known, facts };
    if (this.#isOver) this.offer(); // another part of the job has failed meanwhile
    await writeText(`${this.file}.${at}`, bytes).catch(() => this.#held.set(at, bytes)); // finishing tells of a full disk
    await this.#save();
  }

  /** Whether anything is left to go on with, now that the studio which began the job is gone. */
  async isWorthFinishing(): Promise<boolean> {
    const { receipt, file } = this;
    for (const [at, one] of receipt.made.entries()) {
      if (!one || one.facts || one.order !== undefined) continue;
      const isThere = await exists(`${file}.${at}`); // the studio ended before it could note that
      receipt.made[at] = isThere ? { ...one, facts: {} } : null;
    }
    receipt.data ??= receipt.made.findLast((one) => one?.data !== undefined)?.data;
    return receipt.made.some((one) => one !== null);
  }

  /** What was paid for. `fetch` gets what was ordered, and wasn't there yet when the studio ended. */
  async made<Answer extends Made, Order>(at: number, fetch: (order: Order) => Promise<Answer>): Promise<Answer> {
    const one = this.receipt.made[at];
    if (one?.order !== undefined) {
      const answer = await fetch(one.order as Order);
      this.#host.session.addCost(answer.costUsd);
      await this.#receive(at, { request: one.request, tries: one.tries }, answer);
    }
    return { ...this.receipt.made[at]?.facts, data: await this.bytes(at) } as Answer;
  }

  /** Some of it is still being made. */
  get isWaiting(): boolean {
    return this.receipt.made.some((one) => one?.order !== undefined);
  }

  /** Fails before anything is paid for that the disk couldn't take. */
  async #checkRoom(): Promise<void> {
    const folder = folderOf(this.#host);
    await mkdir(folder).catch(() => {}); // it is there, or the receipt can't be written either
    const disk = await statfs(folder).catch(() => null); // not every disk tells
    if (disk && disk.bavail * disk.bsize < LEAST_ROOM) throw Object.assign(new Error("no room"), { code: "ENOSPC" });
    await writeJson(`${this.file}.json`, this.receipt);
  }

  async #save(): Promise<void> {
    await writeJson(`${this.file}.json`, this.receipt).catch(() => {}); // it is in memory, and finishing tells of a full disk
  }

  /** For an answer that is of no use to anyone: the next job with its request asks anew. */
  giveUp(at: number): void {
    this.receipt.made[at] = null;
  }

  /** What would be finished if the studio ended now. */
  keep(data: unknown): Promise<void> {
    this.receipt.data = data;
    return this.#save();
  }

  async bytes(at: number): Promise<Uint8Array> {
    return this.#held.get(at) ?? readFile(`${this.file}.${at}`);
  }

  /** Hands out what was paid for with this request, once. Until `forget`, it is still on the disk. */
  take(hash: string) {
    const { made } = this.receipt;
    const at = made.findIndex((one) => one?.request === hash && (one.facts || one.order !== undefined));
    const found = made[at];
    if (!found) return null;
    made[at] = null;
    for (const one of [this.receipt, ...made]) delete one?.data; // finished by its new owner alone
    const forget = () => (made.every((one) => one === null) ? this.end() : this.#save());
    return { ...found, at, forget };
  }

  /** Takes the receipt away, once all of it is in the game or nothing was paid for. Left there, it would do no harm. */
  async end(): Promise<void> {
    this.#isOver = true;
    this.withdraw();
    const files = [...this.receipt.made.keys()].map((at) => `${this.file}.${at}`);
    for (const file of [...files, `${this.file}.json`]) await rm(file, { force: true }).catch(() => {});
    underWay.delete(this.file);
    this.#awaitNoMore();
  }

  /** Keeps what is paid for and not in the game. What has failed often enough is given up. */
  async leave(): Promise<void> {
    this.#isOver = true;
    const { made } = this.receipt;
    for (const [at, one] of made.entries()) {
      const tries = (one?.tries ?? 0) + (this.isLate ? 0 : 1);
      const hasCome = one?.facts !== undefined || one?.order !== undefined;
      made[at] = one && hasCome && tries < MOST_TRIES ? { ...one, tries } : null;
    }
    if (made.every((one) => one === null)) return this.end();
    this.offer();
    await this.#save();
    if (this.#held.size === 0) underWay.delete(this.file); // the next opening reads it from the disk
    this.#awaitNoMore();
  }

  /** The last step, right before the job's keys are free: a game that closes any sooner would call the job interrupted. */
  #awaitNoMore(): void {
    const { awaited } = this.#host.session;
    for (const one of awaited) if (one.hasCome && one.keys === this.receipt.keys) awaited.delete(one);
  }

  withdraw(): void {
    unfinished.get(this.#host.session.dir)?.delete(this);
  }

  /** Whoever asks for the same thing from now on gets it. */
  offer(): void {
    const { dir } = this.#host.session;
    unfinished.set(dir, (unfinished.get(dir) ?? new Set()).add(this));
  }
}

/** What some job paid for, or ordered, with the same request and couldn't use. */
async function takeUnused(dir: string, hash: string) {
  for (const job of unfinished.get(dir) ?? []) {
    const made = job.take(hash);
    if (!made) continue;
    const { at, facts, order, tries, forget } = made;
    const data = order === undefined ? await job.bytes(at).catch(() => null) : null;
    if (data || order !== undefined) return { ...(data && { answer: { ...facts, data } }), order, tries, forget };
  }
  return null;
}

/** Has a job pay for what `make` asks for, and its result brought into the game. Fails with a sentence for the user. */
export async function payFor<Data, Result>(
  host: ArtHost,
  pipeline: Pipeline<Data, Result>,
  keys: readonly string[],
  make: (job: PaidJob) => Promise<Data>,
): Promise<Result> {
  const origin = host.session.currentOrigin();
  const { author } = origin;
  const startedAt = new Date().toISOString();
  const job = new PaidJob(host, { pipeline: pipeline.name, keys: [...keys], author, startedAt, made: [] });
  return finished(job, async () => {
    const data = await make(job);
    await job.keep(data);
    const finish = () => pipeline.finish(host, data, job);
    // A step of its own: undoing what the user typed just before or after it leaves in the game what was paid for.
    return author.kind === "user" ? host.session.runAs({ ...origin, batch: job.file }, finish) : finish();
  });
}

async function finished<Result>(job: PaidJob, work: () => Promise<Result>): Promise<Result> {
  try {
    const result = await work();
    await job.end();
    return result;
  } catch (error) {
    await job.leave();
    if (error instanceof Unfinished) return error.results;
    throw new Error(inPlainWords(error), { cause: error });
  }
}

/**
 * Brings into the game what earlier studios have paid for and not finished. Resolves as soon as all of it is claimed: before
 * that, nobody may ask for the same things, and pay for them again. It never fails.
 */
export async function finishLeft(
  host: ArtHost,
  pipelines: readonly Pipeline<never, unknown>[],
): Promise<{ finished: Promise<void> }> {
  const jobs = await readLeft(host);
  const ready = jobs.filter(({ isWaiting }) => !isWaiting);
  for (const job of jobs) if (job.isWaiting) void finishAll(host, [job], pipelines); // a clip can take hours
  return { finished: finishAll(host, ready, pipelines) };
}

/** Whether a game that isn't open has something left of a pipeline. */
export async function hasLeft(gameFolder: string, { name }: { name: string }): Promise<boolean> {
  const folder = dataPath(gameFolder, "paid");
  const files = (await readdir(folder).catch(() => [])).filter((file) => file.endsWith(".json"));
  const receipts = await Promise.all(files.map((file) => readJson(join(folder, file)).catch(() => null)));
  return receipts.some((receipt) => Receipt.safeParse(receipt).data?.pipeline === name);
}

/** What was left is offered at once to whoever asks for the same. */
async function readLeft(host: ArtHost): Promise<PaidJob[]> {
  const folder = folderOf(host);
  const offered = unfinished.get(host.session.dir) ?? new Set();
  for (const job of offered) if (!underWay.has(job.file)) offered.delete(job); // it is read anew
  const jobs: PaidJob[] = [];
  for (const file of (await readdir(folder).catch(() => [])).toSorted()) {
    const name = /^([a-z0-9]+)\.json$/.exec(file)?.[1];
    if (name === undefined || underWay.has(join(folder, name))) continue;
    const receipt = Receipt.safeParse(await readJson(join(folder, file)).catch(() => null)).data;
    if (!receipt) continue;
    const job = new PaidJob(host, receipt, name);
    const isOld = Date.now() - Date.parse(receipt.startedAt) > KEPT_MS;
    if (isOld || !(await job.isWorthFinishing())) await job.end();
    else {
      job.offer();
      jobs.push(job);
    }
  }
  return jobs;
}

/** One after another, in the order in which they were asked for: the later one of two that made the same thing counts. */
async function finishAll(
  host: ArtHost,
  left: readonly PaidJob[],
  pipelines: readonly Pipeline<never, unknown>[],
): Promise<void> {
  // Without data more was to be paid for: it waits for who asks for the same.
  const jobs = left.filter(({ receipt }) => receipt.data !== undefined);
  if (jobs.length === 0) return;
  const keysOf = (some: readonly PaidJob[]) => some.flatMap(({ receipt }) => receipt.keys);
  await makeAll(
    host,
    keysOf(jobs),
    () =>
      jobs.map((job, at): Job<void> => {
        const later = new Set(keysOf(jobs.slice(at + 1)));
        const keys = job.receipt.keys.filter((key) => !later.has(key));
        return { keys, run: () => finishLate(host, job, pipelines).catch(() => {}) }; // kept for the next opening
      }),
    1,
  );
}

async function finishLate(host: ArtHost, job: PaidJob, pipelines: readonly Pipeline<never, unknown>[]): Promise<void> {
  const { author, data, pipeline: name } = job.receipt;
  const pipeline = pipelines.find((one) => one.name === name);
  if (!pipeline || data === undefined) return; // someone has taken it by now
  job.withdraw();
  await host.session.runAs({ author }, () => finished(job, () => pipeline.finish(host, data as never, job)));
}
