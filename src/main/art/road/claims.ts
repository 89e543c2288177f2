/** What is being made now, by its key: nobody else makes it, the window shows it as busy. */
import { generatingName } from "../../../shared/planning/generating.ts";
import type { ArtHost } from "./art-host.ts";

const AT_ONCE = 4;

export type Job<Result> = { keys: readonly string[]; run(): Promise<Result> };

/**
 * Makes all of a request that isn't being made already. Its keys are claimed here and now, also those of jobs that begin much
 * later, or someone would pay for these meanwhile; each job's are free again when it ends, however it ends.
 */
export function makeAll<Result>(
  host: ArtHost,
  keys: readonly string[],
  plan: (free: ReadonlySet<string>) => readonly Job<Result>[],
  atOnce = AT_ONCE,
): Promise<Result[]> {
  return claiming<Result, Result[]>(host, keys, (free, run) => batch(plan(free), run, atOnce));
}

/** The same for work in several steps, which runs its jobs itself. What none of them has freed is free at the end. */
export async function claiming<Result, All>(
  host: ArtHost,
  keys: readonly string[],
  work: (free: ReadonlySet<string>, run: (job: Job<Result>) => Promise<Result>) => Promise<All>,
): Promise<All> {
  const { session } = host;
  const claimed = new Set(keys.filter((key) => !session.generating.has(key)));
  for (const key of claimed) session.generating.add(key);
  // What was cut short and is being made again needs no mention any more.
  const names = new Set([...claimed].map((key) => generatingName(session.design, key)));
  session.interrupted.splice(0, Infinity, ...session.interrupted.filter(({ name }) => !names.has(name)));
  session.changedSoon();
  const release = async (ended: Iterable<string>) => {
    await host.othersHaveClaimed(); // who asked while it was being made must find it busy, or it is paid for again
    for (const key of [...ended]) if (claimed.delete(key)) session.generating.delete(key);
    session.changedSoon();
  };
  try {
    const runAndRelease = async ({ keys: own, run }: Job<Result>) => {
      try {
        return await run();
      } finally {
        await release(own);
      }
    };
    return await work(new Set(claimed), runAndRelease);
  } finally {
    await release(claimed);
  }
}

/** One thing, or `busy` when it is being made already. */
export async function makeOne<Result>(
  host: ArtHost,
  key: string,
  busy: Result,
  run: () => Promise<Result>,
): Promise<Result> {
  const made = await makeAll(host, [key], (free) => (free.has(key) ? [{ keys: [key], run }] : []));
  return made.length > 0 ? (made[0] as Result) : busy;
}

/** A few at a time, the next ones once all of those are done; the results in the order of the items. */
export async function batch<Item, Result>(
  items: readonly Item[],
  job: (item: Item) => Promise<Result>,
  atOnce = AT_ONCE,
): Promise<Result[]> {
  const results: Result[] = [];
  for (let at = 0; at < items.length; at += atOnce) {
    const group = await Promise.allSettled(items.slice(at, at + atOnce).map(job));
    const failure = group.find((one) => one.status === "rejected");
    if (failure) throw failure.reason;
    results.push(...group.flatMap((one) => (one.status === "fulfilled" ? [one.value] : [])));
  }
  return results;
}
