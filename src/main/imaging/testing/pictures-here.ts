import { pictureJobs } from "../jobs.ts";
import type { PicturePool } from "../pool.ts";

/** Picture work as the threads do it, but here: those would need the built program. */
export const picturesHere = {
  async run(job: keyof typeof pictureJobs, ...args: unknown[]) {
    return (pictureJobs[job] as (...given: unknown[]) => unknown)(...structuredClone(args));
  },
} as Pick<PicturePool, "run">;
