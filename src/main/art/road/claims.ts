/** What is being made now, by its key: nobody else makes it, the window shows it as busy. */
import type { Design } from "../../../shared/design/design.ts";
import { type Edit, type Failure, fail } from "../../../shared/edits/edit.ts";
import { generatingName } from "../../../shared/planning/generating.ts";
import { inPlainWords } from "../../games/files.ts";
import { currentCharges, withCharges } from "../../session/charges.ts";
import type { ArtHost } from "./art-host.ts";
import type { Made } from "./receipts.ts";

const AT_ONCE = 4;
const NOT_SIGNED_IN = "not signed in to a Plumora account";

export type Job<Result> = { keys: readonly string[]; run(): Promise<Result> };
type Answers = ReadonlyMap<string, Made>;

/** One thing that somebody wants to pay for. */
export type Asked = {
  /** Under which it is made: nobody else can make it meanwhile. */
  key: string;
  /** What speaks against it, in its pipeline's words. */
  refusal?: string | null;
  /** What will bring it into the design, with any picture: what wouldn't be taken isn't paid for. */
  edit?: Edit;
};

type Wish<Many> = {
  /** What to say of something that is being made already. Without it, two of the same can be made at once. */
  busy?: string;
  signedOut?: string;
  /** It goes beside the design: a read-only game gets it, too. */
  beside?: boolean;
  /** What is asked for, or why none of it is made. It can't wait for anything, so nobody comes in before the claim. */
  asked(design: Design): Many | Failure;
};

/** By game, those who have asked and claimed nothing yet. */
const asking = new WeakMap<ArtHost, Set<Promise<unknown>>>();

/** Runs a job whose keys are claimed, and frees them. */
export type Run = <Result>(job: Job<Result>) => Promise<Result>;

/** Makes what nothing speaks against, and frees its keys by `run`; or says why none of it could be made. */
type Work = (free: ReadonlySet<string>, run: Run) => Promise<Answers | Failure>;

/**
 * The one way in for whatever costs something: asks whether anything can be paid for here, checks what is asked for, and
 * claims it, with nobody else in between. What can't be made has its refusal among the answers, before the others; where
 * nothing can be, that is the one answer.
 */
export async function makePaid(
  host: ArtHost,
  { busy, signedOut = NOT_SIGNED_IN, beside = false, asked }: Wish<readonly Asked[]>,
  work: Work,
): Promise<Answers | Failure> {
  const refusal = beside ? host.session.refusalBeside : host.session.refusal;
  if (refusal !== null) return fail(refusal);
  const others = asking.get(host) ?? new Set();
  asking.set(host, others);
  let hasClaimed = () => {};
  const claimed = new Promise<void>((resolve) => {
    hasClaimed = resolve;
  });
  others.add(claimed);
  const { design } = host;
  try {
    const paying = await host.paying().catch(inPlainWords);
    if (!paying || typeof paying === "string") return fail(paying ?? signedOut);
    const wanted = asked(host.design);
    if ("error" in wanted) return wanted;
    const charges = currentCharges() ?? { usd: 0, models: paying.models };
    charges.design ??= design; // whoever asks has agreed to what it costs as it is there
    return withCharges(charges, () => makeUnrefused(host, wanted, busy, work));
  } finally {
    others.delete(claimed);
    hasClaimed();
  }
}

/** It claims before it waits for anything. */
async function makeUnrefused(
  host: ArtHost,
  wanted: readonly Asked[],
  busy: string | undefined,
  work: Work,
): Promise<Answers | Failure> {
  const answers = new Map<string, Made>();
  for (const { key, refusal } of wanted) if (refusal) answers.set(key, fail(refusal));
  for (const { key, edit } of wanted) {
    const error = edit && !answers.has(key) && host.refusalOf(edit);
    if (error) answers.set(key, fail(error));
  }
  const keys = wanted.map(({ key }) => key).filter((key) => !answers.has(key));
  const made = await claiming(host, keys, (claimed, run) => {
    if (busy === undefined) return work(new Set(keys), run);
    for (const key of keys) if (!claimed.has(key)) answers.set(key, fail(busy));
    return work(claimed, run);
  });
  return "error" in made ? made : new Map([...answers, ...made]);
}

/** The same for one thing. */
export async function makeOnePaid(
  host: ArtHost,
  { asked, ...wish }: Wish<Asked>,
  make: (key: string) => Promise<Made>,
): Promise<Made> {
  const one = (design: Design) => {
    const wanted = asked(design);
    return "error" in wanted ? wanted : [wanted];
  };
  const made = await makePaid(host, { ...wish, asked: one }, async (free, run) => {
    const [key] = free;
    return key === undefined ? new Map() : new Map([[key, await run({ keys: [key], run: () => make(key) })]]);
  });
  return "error" in made ? made : ([...made.values()][0] as Made);
}

/** Runs jobs a few at a time, and puts their answers together. */
export async function runAll(jobs: readonly Job<Answers>[], run: Run, atOnce = AT_ONCE): Promise<Answers> {
  const made = await batch(jobs, (job) => run(job), atOnce);
  return new Map(made.flatMap((answers) => [...answers]));
}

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
  return claiming(host, keys, (free, run) => batch(plan(free), (job) => run(job), atOnce));
}

/** The same for work in several steps, which runs its jobs itself. What none of them has freed is free at the end. */
async function claiming<All>(
  host: ArtHost,
  keys: readonly string[],
  work: (free: ReadonlySet<string>, run: Run) => Promise<All>,
): Promise<All> {
  const { session } = host;
  const claimed = new Set(keys.filter((key) => !session.generating.has(key)));
  for (const key of claimed) session.generating.add(key);
  // What was cut short and is being made again needs no mention any more.
  const names = new Set([...claimed].map((key) => generatingName(session.design, key)));
  session.interrupted.splice(0, Infinity, ...session.interrupted.filter(({ name }) => !names.has(name)));
  session.changedSoon();
  const release = async (ended: Iterable<string>) => {
    // Who asked while it was being made must find it busy, or it is paid for again.
    for (let others = asking.get(host); others?.size; ) await Promise.all(others);
    for (const key of [...ended]) if (claimed.delete(key)) session.generating.delete(key);
    session.changedSoon();
  };
  try {
    const runAndRelease = async <Result>({ keys: own, run }: Job<Result>) => {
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
