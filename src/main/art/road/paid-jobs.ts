/**
 * The road that every paid job takes:
 *
 *     makePaid(host, { asked }, () =>            // asks, checks and claims at once (`claims.ts`)
 *       payFor(host, PIPELINE, { [key]: what it is to be like }, async (job) => {
 *         const made = await job.pay(ask);       // on the disk before anything else is done with it
 *         return { picture: made.at, … };        // what finishing needs, also on the disk
 *       }))                                      // then PIPELINE.finish brings it into the game as it is by then
 *
 * What was paid for stays in the game's folder until it is in the game (`receipts.ts`). A studio that is killed goes on there
 * when the game is opened again (`finishLeft`), what was removed while it was made gets it when an undo brings it back
 * (`finishReturned`), and where a job failed after paying, whoever asks for the same gets what is there.
 */
import { setTimeout as wait } from "node:timers/promises";
import type { Design } from "../../../shared/design/design.ts";
import { type Failure, fail } from "../../../shared/edits/edit.ts";
import { jobKey, subjectOf } from "../../../shared/planning/generating.ts";
import { inPlainWords } from "../../games/files.ts";
import type { ArtHost } from "./art-host.ts";
import { type Job, makeAll } from "./claims.ts";
import { hashOf, type Made, PaidJob, type Pipeline, paidIn, type Receipt, readLeft } from "./receipts.ts";

const BUSY_MS = 100;

type Dated = { id: string; createdAt: string };

/** How art comes into the game: by itself, long after it was asked for, or as whatever is asked for now. */
export type Coming = ReturnType<PaidJob["coming"]>;
export const ASKED_NOW: Coming = { isLate: false, isOvertaken: false };

/**
 * Whether art comes so late that the thing has got something newer since. `there` is all that it has, what it shows first,
 * since the user may have gone back to something older. An undo can have taken the newer one away again: then only the job
 * tells. What is outdone was paid for, too: it joins the earlier ones. Where there is nothing, it replaces nothing.
 */
export function isOutdone(
  made: Dated,
  there: readonly (Dated | undefined)[],
  { isLate, isOvertaken }: Coming,
): boolean {
  if (!isLate || !there[0]) return false;
  return isOvertaken || there.some((one) => one && one.id !== made.id && one.createdAt > made.createdAt);
}

/** For things that keep no earlier ones: what is outdone waits, however long, for whoever has the same made anew. */
export const OUTDONE = fail(
  "it has got something newer meanwhile; what was paid for is kept for when you ask for it again",
);

/**
 * Has things made and brought into the game, and says of each what became of it. `asked` has, by key, all that tells one
 * wish from another: while that is the same, what was paid for and couldn't be brought in is used, whatever else has changed.
 * `make` pays for the others. It never fails: errors are sentences for the user.
 */
export async function payFor<Data>(
  host: ArtHost,
  pipeline: Pipeline<Data>,
  asked: Readonly<Record<string, unknown>>,
  make: (job: PaidJob, keys: readonly string[]) => Promise<Data>,
): Promise<ReadonlyMap<string, Made>> {
  const hashes = new Map(Object.entries(asked).map(([key, like]) => [key, hashOf(like)]));
  const answers = new Map<string, Made>();
  let begun: PaidJob | undefined; // of which only a part is paid for: `make` goes on with it
  for (const job of paidIn(host)) {
    const wanted = () => job.sameAs(hashes).filter((key) => !answers.has(key));
    while (job.atWork && wanted().length > 0) await job.atWork;
    const keys = wanted();
    if (keys.length === 0 || begun) continue;
    if (job.isWhole) {
      job.take(host, keys, { isWantedAnew: true });
      const made = await bringIn(host, job);
      // Where its files are gone by now, it is paid for below.
      if (!job.cameToNothing) for (const [key, one] of made) answers.set(key, one);
    } else if (keys.length === hashes.size) {
      job.take(host, keys);
      begun = job;
    }
  }
  const keys = [...hashes.keys()].filter((key) => !answers.has(key));
  if (keys.length === 0) return answers;
  const job = begun ?? newJob(host, pipeline, keys, hashes);
  const made = await ended(host, job, async () => {
    await job.keep(await make(job, keys));
    return finish(host, job);
  });
  return new Map([...answers, ...made]);
}

/** The same for one thing. */
export async function payForOne<Data>(
  host: ArtHost,
  pipeline: Pipeline<Data>,
  key: string,
  like: unknown,
  make: (job: PaidJob) => Promise<Data>,
): Promise<Made> {
  return (await payFor(host, pipeline, { [key]: like }, make)).get(key) as Made;
}

function idsOf(design: Design, keys: readonly string[]): Receipt["ids"] {
  const ids = keys.map((key) => [key, subjectOf(design, key)?.id]);
  return Object.fromEntries(ids.filter(([, id]) => id !== undefined));
}

function newJob(
  host: ArtHost,
  pipeline: Pipeline<never>,
  keys: readonly string[],
  hashes: ReadonlyMap<string, string>,
): PaidJob {
  const job = new PaidJob(host, pipeline, {
    pipeline: pipeline.name,
    author: host.session.currentOrigin().author,
    startedAt: new Date().toISOString(),
    keys: [...keys],
    asked: Object.fromEntries(keys.map((key) => [key, hashes.get(key) as string])),
    ids: idsOf(host.design, keys),
    made: [],
    tries: 0,
    overtaken: [],
  });
  job.take(host, keys);
  return job;
}

function bringIn(host: ArtHost, job: PaidJob): Promise<ReadonlyMap<string, Made>> {
  return ended(host, job, () => finish(host, job));
}

function finish(host: ArtHost, job: PaidJob): Promise<Made | ReadonlyMap<string, Made>> {
  const { session } = host;
  const origin = session.currentOrigin();
  const work = () => job.pipeline.finish(host, job.receipt.data as never, job);
  // A step of its own: undoing what the user typed just before or after it leaves in the game what was paid for.
  return origin.author.kind === "user" ? session.runAs({ ...origin, batch: job.file }, work) : work();
}

/** Each moment that is painted has a key of its own, and all of them are the game's screenshot. */
function thingOf(key: string): string {
  const frame = jobKey.styleFrame("");
  return key.startsWith(frame) ? frame : key;
}

/** Notes with whatever was asked for before that, and still waits, that these things have got something newer. */
export async function overtake(host: ArtHost, come: readonly string[], by?: PaidJob): Promise<void> {
  const ids = by?.receipt.ids ?? idsOf(host.design, come);
  for (const other of paidIn(host)) {
    const { receipt, atWork, isLate } = other;
    if (other === by || (by?.isLate && receipt.startedAt > by.receipt.startedAt)) continue;
    // What is asked for now isn't late, and only what is chosen by hand meanwhile is newer, should the studio be killed. A clip
    // that an earlier studio ordered is late, and can take hours.
    const waiting = by && atWork && !isLate ? receipt.keys.filter((key) => !other.keys.includes(key)) : receipt.keys;
    const overtaken = waiting.filter((key) =>
      come.some((one) => thingOf(one) === thingOf(key) && ids[one] === receipt.ids[key]),
    );
    if (overtaken.length === 0) continue;
    receipt.overtaken = [...new Set([...receipt.overtaken, ...overtaken])];
    await other.save();
  }
}

/** Does the last of the work on a job, and tells of those things that it was taken up for. */
async function ended(
  host: ArtHost,
  job: PaidJob,
  work: () => Promise<Made | ReadonlyMap<string, Made>>,
): Promise<ReadonlyMap<string, Made>> {
  const { keys } = job;
  try {
    const made = await work();
    const all =
      made instanceof Map ? (made as ReadonlyMap<string, Made>) : new Map(keys.map((key) => [key, made as Made]));
    const settled = [...all].flatMap(([key, one]) => (one.ok || one.isSpent ? [key] : []));
    const come = settled.filter((key) => all.get(key)?.ok);
    await overtake(host, come, job); // before its own record goes
    await job.leave(settled, { isOutdone: [...all.values()].includes(OUTDONE) });
    const asked = [...all].filter(([key]) => keys.includes(key));
    return new Map(asked.map(([key, { isSpent: _, ...one }]) => [key, one as Made]));
  } catch (error) {
    await job.leave([], { error });
    const failure: Failure = fail(inPlainWords(error));
    return new Map(keys.map((key) => [key, failure]));
  }
}

/**
 * Brings into the game what earlier studios have paid for and not finished. Resolves as soon as all of it is claimed: before
 * that, nobody may ask for the same things, and pay for them again. It never fails.
 */
export async function finishLeft(
  host: ArtHost,
  pipelines: readonly Pipeline<never>[],
): Promise<{ finished: Promise<void> }> {
  const left = await readLeft(host, pipelines);
  const jobs = left.filter(({ isWhole, receipt }) => isWhole && !receipt.isOutdone); // the rest waits for who asks for the same
  const ready = jobs.filter((job) => !job.isWaiting && isAnyThere(host, job));
  for (const job of jobs) if (job.isWaiting) void finishAll(host, [job]); // a clip can take hours
  return { finished: finishAll(host, ready.toReversed()) };
}

/** What was removed may never come back: to cut its clip at each opening would be in vain. */
function isAnyThere({ design }: ArtHost, { receipt: { keys, ids } }: PaidJob): boolean {
  return keys.some((key) => ids[key] === undefined || subjectOf(design, key, ids[key])?.id !== undefined);
}

/** One after another, the newest first: of two that made the same thing, the older one finds itself outdone. */
async function finishAll(host: ArtHost, jobs: readonly PaidJob[]): Promise<void> {
  if (jobs.length === 0) return;
  const keysOf = (some: readonly PaidJob[]) => some.flatMap(({ receipt }) => receipt.keys);
  await makeAll(
    host,
    keysOf(jobs),
    () =>
      jobs.map((job, at): Job<void> => {
        const later = new Set(keysOf(jobs.slice(at + 1)));
        const keys = job.receipt.keys.filter((key) => !later.has(key));
        return { keys, run: () => finishLate(host, job) };
      }),
    1,
  );
}

async function finishLate(host: ArtHost, job: PaidJob, keys: readonly string[] = job.receipt.keys): Promise<void> {
  const { author } = job.receipt;
  job.take(host, keys, { isLate: true });
  await host.session.runAs({ author }, () => bringIn(host, job)); // what fails is kept for the next opening
}

/** Brings into the game what was paid for something that was removed meanwhile, and that a change has brought back. */
export function finishReturned(host: ArtHost, { before, after }: { before: Design; after: Design }): void {
  for (const job of paidIn(host)) {
    const { keys, ids } = job.receipt;
    const isIn = (design: Design, key: string) => subjectOf(design, key, ids[key])?.id !== undefined;
    const back = keys.filter((key) => isIn(after, key) && !isIn(before, key));
    if (back.length > 0) void finishBack(host, job, back);
  }
}

async function finishBack(host: ArtHost, job: PaidJob, back: readonly string[]): Promise<void> {
  const { session } = host;
  const left = () => job.receipt.keys.filter((key) => back.includes(key));
  // Whoever is at work on it may have found it gone, and not be done yet; or it is being made anew.
  while (left().some((key) => job.atWork || session.generating.has(key))) {
    if (session.refusal !== null) return;
    await wait(BUSY_MS);
  }
  const keys = left();
  if (!job.isWhole || keys.length === 0) return;
  await makeAll(host, keys, () => [{ keys, run: () => finishLate(host, job, keys) }]);
}
