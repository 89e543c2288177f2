import { createHash } from "node:crypto";
import { serialize } from "node:v8";
import { pictureJobs } from "../jobs.ts";
import type { PicturePool } from "../pool.ts";

type Job = keyof typeof pictureJobs;

/** What these give doesn't follow from what they are given. */
const READS_FILES = new Set<Job>(["examineRun", "exportObject", "exportIcon", "exportSound"]);

const done = new Map<string, Promise<unknown>>();

/**
 * Picture work as the threads do it, but here: those would need the built program. The same work on the same
 * pictures is done once, however many tests ask for it.
 */
export const picturesHere = {
  async run(job: Job, ...args: unknown[]) {
    if (READS_FILES.has(job)) return work(job, args);
    const asked = createHash("sha256")
      .update(serialize([job, args]))
      .digest("hex");
    if (!done.has(asked)) done.set(asked, work(job, args));
    return structuredClone(await done.get(asked));
  },
} as PicturePool;

async function work(job: Job, args: unknown[]): Promise<unknown> {
  return (pictureJobs[job] as (...given: unknown[]) => unknown)(...structuredClone(args));
}
