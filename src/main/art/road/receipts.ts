/**
 * What was paid for and isn't in the game yet: one record a job, in memory and in the game's "paid" folder. It knows what it
 * is for, and what the account has sent or is making for it. Somebody is at work on it, or it waits for whoever asks for the
 * same. It goes once all of it is in the game, or has proved to be of no use.
 */
import { createHash, randomBytes } from "node:crypto";
import { mkdir, readdir, readFile, statfs } from "node:fs/promises";
import { dirname, join } from "node:path";
import { z } from "zod";
import type { Done } from "../../../shared/bridge.ts";
import type { ImageRef } from "../../../shared/design/records/image.ts";
import type { Failure } from "../../../shared/edits/edit.ts";
import { Author } from "../../../shared/history.ts";
import { PLAYER_ENDED } from "../../desktop/video.ts";
import { exists, inPlainWords, isMissing, readJson, removeData, writeJson, writeText } from "../../games/files.ts";
import { dataPath } from "../../games/game-folder.ts";
import { whyTooDear } from "../../session/charges.ts";
import type { ArtHost } from "./art-host.ts";

/** With less room on the disk, nothing is paid for. */
const LEAST_ROOM = 64 * 1024 * 1024;
/** What fails so often, and not for want of a disk or a connection, is no good: the next request pays anew. */
const MOST_TRIES = 2;
/** What is so old and still fails by itself has nobody who waits for it. */
const KEPT_MS = 30 * 24 * 3_600_000;
const SAVE_AGAIN_MS = 5000;
/** A clip that ends its player for so long does so by itself. */
const UNPLAYED_MS = 24 * 3_600_000;

/** What became of one thing. A failure keeps what was paid for, to be tried again, unless it is `spent`. */
export type Made = (Done & { isSpent?: undefined; image?: ImageRef; warnings?: string[] }) | Spent;
type Spent = Failure & { isSpent: true };

/** There is nothing more to be had from what was paid for. That the thing was removed is no reason: an undo brings it back. */
export function spent(error: string): Spent {
  return { ok: false, error, isSpent: true };
}

/** How what was paid for comes into the game. */
export type Pipeline<Data> = {
  /** Stands in files: it never changes. */
  name: string;
  /**
   * Brings in those things of the job that are among its `keys`, and says of each, or of all together, what became of it. It
   * may run a second time, after a studio was killed in the middle of it, and must do nothing twice.
   */
  finish(host: ArtHost, data: Data, job: PaidJob): Promise<Made | ReadonlyMap<string, Made>>;
};

const StoredReceipt = z.object({
  pipeline: z.string(),
  author: Author,
  startedAt: z.string(),
  /** The things that it is for, as long as they aren't in the game. */
  keys: z.array(z.string()),
  /** What each was to be like, as a hash: once somebody wants another, this would be a wrong picture. */
  asked: z.record(z.string(), z.string()).default({}),
  /** The ids of these things: something else can get their keys. */
  ids: z.record(z.string(), z.string()).default({}),
  /** All that was asked of the account, in order; null where nothing came of it. */
  made: z.array(
    z
      .object({
        /** What is known of the answer besides its bytes. Without it and an order, nothing is known to have come. */
        facts: z.record(z.string(), z.unknown()).optional(),
        /** What fetches it, while it is ordered and not there. */
        order: z.unknown().optional(),
        /** What finishing needs if this is the last that came. */
        data: z.unknown().optional(),
      })
      .nullable(),
  ),
  /** What finishing needs; absent while more is to be paid for. */
  data: z.unknown().optional(),
  tries: z.number().default(0),
  /** The game has something newer: it waits for whoever asks for this again. */
  isOutdone: z.boolean().optional(),
  /** The things that have got something newer since. An undo may have taken that back: the design doesn't tell. */
  overtaken: z.array(z.string()).default([]),
  /** The same of all its things, as earlier studios noted it. */
  isOvertaken: z.boolean().optional(),
  /** Since when whatever plays its clip ends over it. */
  unplayedSince: z.string().optional(),
});
const Receipt = StoredReceipt.transform(({ isOvertaken, ...receipt }) =>
  isOvertaken ? { ...receipt, overtaken: receipt.keys } : receipt,
);
export type Receipt = z.infer<typeof Receipt>;

function causesOf(error: unknown): Error[] {
  return error instanceof Error ? [error, ...causesOf(error.cause)] : [];
}

function isOver(since: string | undefined, ms: number): boolean {
  return since !== undefined && Date.now() - Date.parse(since) > ms;
}

/**
 * Whether something is wrong with what was made, and not with the computer: a full disk, a file that another program holds, a
 * browser that can't start. These have a code. Where the player ends over a clip, it may be either: that is noted.
 */
export function isOwnFault(error: unknown, noted: { unplayedSince?: string | undefined }): boolean {
  const codes = causesOf(error).flatMap((one) => (one as NodeJS.ErrnoException).code ?? []);
  if (!codes.includes(PLAYER_ENDED)) return codes.length === 0;
  noted.unplayedSince ??= new Date().toISOString();
  return isOver(noted.unplayedSince, UNPLAYED_MS);
}

type Answer = { data: Uint8Array; costUsd: number };
/** Hears what was ordered as soon as that is so, and null once nothing will come of it. */
type Ordered<Order> = (order: Order | null) => Promise<void>;

/** All records that this studio knows of, by file. */
const jobs = new Map<string, PaidJob>();

function folderOf({ session }: ArtHost): string {
  return dataPath(session.dir, "paid");
}

export function hashOf(asked: unknown): string {
  return createHash("sha1")
    .update(JSON.stringify(asked) ?? "")
    .digest("hex");
}

function newName(): string {
  return `${Date.now().toString(36)}${randomBytes(4).toString("hex")}`;
}

export class PaidJob {
  readonly pipeline: Pipeline<never>;
  readonly receipt: Receipt;
  readonly file: string;
  /** Which of its things somebody is making now; all of them while nobody is. */
  keys: readonly string[] = [];
  /** The studio was ended since the job began, or what it is for was gone: the game may have gone on without it. */
  isLate = false;
  /** It was paid for before, and somebody wants it now: whatever the thing has got since is what they want replaced. */
  isWantedAnew = false;
  /** Resolves when nobody is at work on it any more; null when that is so. */
  atWork: Promise<void> | null = null;
  #host: ArtHost;
  #stopWork = () => {};
  #next = 0;
  /** What would be lost if the studio ended now: it is being made, or the disk is full. */
  readonly #coming = new Set<number>();
  readonly #unwritten = new Map<number, Uint8Array>();
  #saved: Promise<void> = Promise.resolve();
  /** Why the disk hasn't got all that has come, as a sentence; it is tried again. */
  notSaved: string | null = null;
  /** The record on the disk is an older one. The next edit writes it, as it does what has come. */
  isStale = false;
  #again: NodeJS.Timeout | undefined;
  #isGone = false;
  /** What went wrong on the account's side, or on the way there. */
  #outside: unknown;

  constructor(host: ArtHost, pipeline: Pipeline<never>, receipt: Receipt, name = newName()) {
    this.#host = host;
    this.pipeline = pipeline;
    this.receipt = receipt;
    this.keys = receipt.keys;
    this.file = join(folderOf(host), name);
    jobs.set(this.file, this);
  }

  /** The game may be open anew: what isn't on the disk yet is its concern from now on. */
  adopt(host: ArtHost): void {
    this.#host.session.awaited.delete(this);
    this.#host = host;
    if (!this.hasCome) host.session.awaited.add(this);
  }

  /** From now on nobody else works on it. */
  take(host: ArtHost, keys: readonly string[], how: { isLate?: boolean; isWantedAnew?: boolean } = {}): void {
    this.adopt(host);
    this.#next = 0;
    this.keys = keys;
    this.isLate = how.isLate ?? false;
    this.isWantedAnew = how.isWantedAnew ?? false;
    const { receipt } = this;
    if (!this.isLate) receipt.overtaken = receipt.overtaken.filter((key) => !keys.includes(key)); // wanted again
    this.atWork = new Promise((stop) => {
      this.#stopWork = stop;
    });
  }

  /** When its result counts as made. The newest is shown. */
  dateOf(createdAt: string): string {
    return this.isWantedAnew ? new Date().toISOString() : createdAt;
  }

  /** Those of its things that are asked for as they were before. */
  sameAs(asked: ReadonlyMap<string, string>): string[] {
    const { receipt } = this;
    return receipt.keys.filter((key) => asked.has(key) && asked.get(key) === receipt.asked[key]);
  }

  /** How one of its things comes into the game. Most jobs have just one. */
  coming(key = this.keys[0] as string) {
    return { isLate: this.isLate, isOvertaken: this.isLate && this.receipt.overtaken.includes(key) };
  }

  /** All is paid for that finishing needs. */
  get isWhole(): boolean {
    return this.receipt.data !== undefined;
  }

  /** Some of it is still being made. */
  get isWaiting(): boolean {
    return this.receipt.made.some((one) => one?.order !== undefined);
  }

  get cameToNothing(): boolean {
    return this.receipt.made.every((one) => one === null);
  }

  /** For the session, which tells the user of what hasn't come. */
  get hasCome(): boolean {
    return this.#coming.size === 0;
  }

  /**
   * Has the account pay for one thing; `at` finds its bytes later on. A job that goes on with an earlier one gets, in the same
   * order, what that has paid for.
   *
   * What is made while one waits can be fetched later, too: `ask` tells `ordered` what that takes. Where `keep` was told
   * beforehand what to make of it, it is fetched when it is wanted again (`made`).
   *
   * `dataOf` tells what finishing will need. From the moment the bytes are on the disk, a studio that is killed goes on with
   * them: a request made anew would show other pictures of the game by then, and be paid again.
   */
  async pay<Paid extends Answer, Order = unknown>(
    ask: (ordered: Ordered<Order>) => Promise<Paid>,
    dataOf?: (at: number) => unknown,
  ): Promise<Paid & { at: number }> {
    const { session } = this.#host;
    const { made, keys } = this.receipt;
    const at = this.#next++;
    const before = made[at]?.facts && (await this.bytes(at).catch(() => null));
    if (before) return { ...made[at]?.facts, data: before, at } as Paid & { at: number };
    const refusal = session.refusalBeside ?? (at === 0 ? whyTooDear(session.design, keys) : null);
    if (refusal !== null) throw new Error(refusal);
    made[at] = { data: dataOf?.(at) };
    await this.#checkRoom();
    if (session.isLeaving) {
      if (at === 0) session.generating.cutShort(keys);
      throw new Error("the game is being closed");
    }
    this.#coming.add(at);
    session.awaited.add(this);
    try {
      const answer = await ask(this.#ordered(at));
      await this.#receive(at, answer);
      return { ...answer, at };
    } catch (error) {
      if (!this.#unnoted.includes(at)) this.#coming.delete(at);
      this.#outside = error;
      throw error;
    }
  }

  #ordered(at: number): Ordered<unknown> {
    return async (order) => {
      this.receipt.made[at] = order === null ? null : { ...this.receipt.made[at], order };
      await this.save();
    };
  }

  /** What is ordered, and not on the disk as such: nobody could fetch it later. */
  get #unnoted(): number[] {
    return [...this.#coming].filter((at) => this.receipt.made[at]?.order !== undefined);
  }

  /** What was paid for. `fetch` gets what was ordered and isn't there yet. */
  async made<Paid extends Answer, Order>(
    at: number,
    fetch: (order: Order, ordered: Ordered<Order>) => Promise<Paid>,
  ): Promise<Paid> {
    const order = this.receipt.made[at]?.order;
    if (order !== undefined) {
      const answer = await fetch(order as Order, this.#ordered(at)).catch((error) => {
        this.#outside = error;
        throw error;
      });
      await this.#receive(at, answer);
    }
    return { ...this.receipt.made[at]?.facts, data: await this.bytes(at) } as Paid;
  }

  async #receive(at: number, { data: bytes, ...facts }: Answer): Promise<void> {
    this.#host.session.addCost(facts.costUsd);
    this.receipt.made[at] = { facts, data: this.receipt.made[at]?.data };
    this.#unwritten.set(at, bytes);
    this.#coming.add(at);
    await this.save();
  }

  async bytes(at: number): Promise<Uint8Array> {
    return (
      this.#unwritten.get(at) ??
      readFile(`${this.file}.${at}`).catch((error) => {
        if (isMissing(error) && !this.isLate) this.giveUp(at); // a drive may bring it to the next opening
        throw error;
      })
    );
  }

  /** What would be finished if the studio ended now. */
  keep(data: unknown): Promise<void> {
    this.receipt.data = data;
    return this.save();
  }

  /** For an answer that is of no use to anyone: the next one who asks pays anew. */
  giveUp(at: number): void {
    this.receipt.made[at] = null;
    this.#unwritten.delete(at);
    this.#coming.delete(at);
  }

  /** Fails before anything is paid for that the disk couldn't take. */
  async #checkRoom(): Promise<void> {
    const folder = dirname(this.file);
    await mkdir(folder).catch(() => {}); // it is there, or the receipt can't be written either
    const disk = await statfs(folder).catch(() => null); // not every disk tells
    if (disk && disk.bavail * disk.bsize < LEAST_ROOM) throw Object.assign(new Error("no room"), { code: "ENOSPC" });
    await writeJson(`${this.file}.json`, this.receipt);
  }

  /** What the disk doesn't take stays in memory, and is written as soon as there is room. */
  save(): Promise<void> {
    this.#saved = this.#saved.then(async () => {
      if (this.#isGone) return;
      let failure: unknown;
      for (const [at, bytes] of this.#unwritten) {
        await writeText(`${this.file}.${at}`, bytes).then(
          () => {
            this.#unwritten.delete(at);
            this.#coming.delete(at);
          },
          (error) => {
            failure = error;
            this.#host.session.awaited.add(this);
          },
        );
      }
      const orders = this.#unnoted;
      await writeJson(`${this.file}.json`, this.receipt).then(
        () => {
          this.isStale = false;
          for (const at of orders) this.#coming.delete(at);
        },
        (error) => {
          this.isStale = true;
          failure = error;
        },
      );
      this.#tell(this.isUnwritten ? inPlainWords(failure) : null);
      if (this.hasCome && (!this.atWork || orders.length > 0)) this.#host.session.awaited.delete(this);
    });
    return this.#saved;
  }

  #tell(reason: string | null): void {
    clearTimeout(this.#again);
    if (reason !== null) this.#again = setTimeout(() => this.save(), SAVE_AGAIN_MS).unref();
    if (this.notSaved === reason) return;
    this.notSaved = reason;
    this.#host.session.changedSoon();
  }

  get isUnwritten(): boolean {
    return this.#unwritten.size > 0 || this.#unnoted.length > 0;
  }

  /**
   * Ends the work on it. What is in the game, or is of no use, is `settled`; the rest waits for the next one who asks for it,
   * unless it has failed too often by itself.
   */
  async leave(
    settled: readonly string[],
    { error, isOutdone = false }: { error?: unknown; isOutdone?: boolean },
  ): Promise<void> {
    const { receipt } = this;
    const { made } = receipt;
    receipt.keys = receipt.keys.filter((key) => !settled.includes(key));
    receipt.isOutdone = isOutdone;
    for (const [at, one] of made.entries()) {
      if (!one?.facts && one?.order === undefined && !this.#coming.has(at)) made[at] = null;
    }
    receipt.data ??= made.findLast((one) => one?.data !== undefined)?.data;
    const isBad = error !== undefined && this.#isOwnFault(error); // what was removed or outdone is as good as ever
    if (isBad && !this.isLate) receipt.tries++;
    const isOld = isBad && this.isLate && isOver(receipt.startedAt, KEPT_MS);
    if (receipt.keys.length === 0 || this.cameToNothing || receipt.tries >= MOST_TRIES || isOld) return this.end();
    await this.save();
    this.#rest();
  }

  /** A lost connection or a closed game say nothing of what was made. */
  #isOwnFault(error: unknown): boolean {
    const isOutside = causesOf(error).some((one) => one === this.#outside);
    return !isOutside && this.#host.session.refusalBeside === null && isOwnFault(error, this.receipt);
  }

  /** Takes the record away. Files that can't be removed do no harm. */
  async end(): Promise<void> {
    this.#isGone = true;
    this.receipt.keys = [];
    this.#coming.clear();
    this.#tell(null);
    await this.#saved;
    // First it says that it is over: a studio that is killed halfway would leave it without its files, to be tried for good.
    await writeJson(`${this.file}.json`, this.receipt).catch(() => {});
    const files = [...this.receipt.made.keys()].map((at) => `${this.file}.${at}`);
    for (const file of [...files, `${this.file}.json`]) await removeData(file).catch(() => {});
    jobs.delete(this.file);
    this.#rest();
  }

  /** The last step, right before the job's keys are free: a game that closes any sooner would call the job interrupted. */
  #rest(): void {
    if (this.hasCome) this.#host.session.awaited.delete(this);
    this.keys = this.receipt.keys;
    this.atWork = null;
    this.#stopWork();
  }
}

/** What is paid for in a game and isn't in it, in the order in which it was asked for. */
export function paidIn(host: ArtHost): PaidJob[] {
  const folder = folderOf(host);
  return [...jobs.values()].filter(({ file }) => dirname(file) === folder);
}

/** Tries once more to write what is in memory only. */
export async function savePaid(host: ArtHost): Promise<void> {
  await Promise.all(paidIn(host).map((job) => (job.isUnwritten || job.isStale) && job.save()));
}

/** Reads what was left in a game that has just been opened. What somebody is still at work on isn't among it. */
export async function readLeft(host: ArtHost, pipelines: readonly Pipeline<never>[]): Promise<PaidJob[]> {
  const folder = folderOf(host);
  const files = (await readdir(folder).catch(() => [])).toSorted();
  const names = files.flatMap((file) => /^([a-z0-9]+)\.json$/.exec(file)?.[1] ?? []);
  for (const job of paidIn(host)) {
    const isThere = names.some((name) => join(folder, name) === job.file); // or it was another game's, deleted since
    if (!job.atWork && !(isThere && job.isUnwritten)) jobs.delete(job.file); // it is read anew
  }
  const left: PaidJob[] = [];
  for (const name of names) {
    const known = jobs.get(join(folder, name));
    if (known?.atWork) continue;
    const stored = known ? null : await readJson(join(folder, `${name}.json`)).catch(() => null);
    const receipt = known?.receipt ?? Receipt.safeParse(stored).data;
    const pipeline = known?.pipeline ?? pipelines.find((one) => one.name === receipt?.pipeline);
    if (!receipt || !pipeline) continue;
    const job = known ?? new PaidJob(host, pipeline, receipt, name);
    job.adopt(host);
    for (const [at, one] of receipt.made.entries()) {
      if (!one || one.facts || one.order !== undefined) continue;
      const isThere = await exists(`${job.file}.${at}`); // the studio ended before it could note that
      receipt.made[at] = isThere ? { ...one, facts: {} } : null;
    }
    receipt.data ??= receipt.made.findLast((one) => one?.data !== undefined)?.data;
    if (job.cameToNothing || receipt.keys.length === 0) await job.end();
    else left.push(job);
  }
  return left;
}

/** Whether a game that isn't open has something left of a pipeline that its opening brings in. */
export async function hasLeft(gameFolder: string, { name }: { name: string }): Promise<boolean> {
  const folder = dataPath(gameFolder, "paid");
  const files = (await readdir(folder).catch(() => [])).filter((file) => file.endsWith(".json"));
  const stored = await Promise.all(files.map((file) => readJson(join(folder, file)).catch(() => null)));
  const receipts = stored.map((one) => Receipt.safeParse(one).data);
  return receipts.some((receipt) => receipt?.pipeline === name && !receipt.isOutdone);
}
