import type { Design } from "../../shared/design/design.ts";
import type { Edit } from "../../shared/edits/edit.ts";
import type { PlanAsk } from "../kit/overlays/confirm-dialog.tsx";
import type { NoticeTone } from "../kit/overlays/notice.tsx";
import type { ApplyInput, ApplyResult } from "./edit-queue.ts";

/** What a step would do to a design, and what the user must agree to first. */
export type EditPlan = (design: Design) => { error: string } | { edits: Edit[]; ask?: PlanAsk };

type PlanHost = {
  latest(): Design;
  confirm(ask: PlanAsk): Promise<boolean>;
  apply(input: ApplyInput): Promise<ApplyResult>;
  say(text: string, tone?: NoticeTone): void;
};

/** Asks again only when the design changed under the question so much that it reads differently. */
export async function applyPlan(host: PlanHost, plan: EditPlan): Promise<ApplyResult | undefined> {
  for (let confirmed: string | undefined; ; ) {
    const planned = plan(host.latest());
    if ("error" in planned) {
      host.say(planned.error, "warn");
      return undefined;
    }
    const { edits, ask } = planned;
    if (!ask || questionOf(ask) === confirmed) return host.apply(edits);
    if (!(await host.confirm(ask))) return undefined;
    confirmed = questionOf(ask);
  }
}

function questionOf({ title, lines = [] }: PlanAsk): string {
  return JSON.stringify([title, lines]);
}
