import type { Design } from "../design/design.ts";
import { byId } from "../design/lookup.ts";
import type { EstimateJob } from "./estimate.ts";

/** The pictures that a job puts in their place. What is only to be filled in isn't paid for twice anyway. */
function replacedBy(job: EstimateJob, { board }: Design): (string | undefined)[] {
  const objects = byId(board);
  switch (job.kind) {
    case "concepts":
      return job.ids.map((id) => objects.get(id)?.image?.id);
    case "sheet":
      return [objects.get(job.id)?.sheet?.id];
    case "autotile":
      return [objects.get(job.id)?.terrain?.sheet?.id];
    case "parts":
      return [objects.get(job.id)?.rig?.sheet?.id];
    case "frames": {
      const asked = (objects.get(job.id)?.animations ?? []).filter(({ id }) => job.animations.includes(id));
      return job.missingOnly ? [] : asked.flatMap(({ sheet, side, up }) => [sheet?.id, side?.id, up?.id]);
    }
    case "breakdown":
      return [];
  }
}

/** Whether somebody has made what a job is for since the user was asked whether to pay for it: the AI, say, or they themselves. */
export function madeMeanwhile(job: EstimateJob, asked: Design, now: Design): boolean {
  const before = new Set(replacedBy(job, asked));
  return replacedBy(job, now).some((id) => id !== undefined && !before.has(id));
}
