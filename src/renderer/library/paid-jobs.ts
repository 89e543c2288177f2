import { createStore } from "zustand/vanilla";
import { MOST_ANIMATIONS, MOST_OBJECTS, type Outcome } from "../../shared/art.ts";
import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import type { EstimateJob } from "../../shared/planning/estimate.ts";
import { madeMeanwhile } from "../../shared/planning/made-meanwhile.ts";
import { capital } from "../../shared/words.ts";
import { useBlueprint } from "../state/blueprint.ts";
import { openSettings } from "../window/dialogs.ts";
import { useSettings } from "../window/settings.ts";
import { failureTeller, type NoticeTone, say } from "../window/telling.ts";
import { because, counted, listed, plainError } from "../window/words.ts";

/** Art that the user is to agree to, with its price, before it starts. */
export type CostAsk = {
  title: string;
  jobs: readonly EstimateJob[];
  /** The game as it was when the question came up. */
  design: Design;
  /** `alone` draws each concept on a picture of its own. */
  answer(chosen: readonly EstimateJob[], alone: boolean): void;
};

/** The one question about costs on screen. */
export const costs = createStore<CostAsk | null>(() => null);

type Report = { text: string; tone: NoticeTone };

function nameOf(design: Design, id: string): string {
  return byId(design.board).get(id)?.name ?? id;
}

export function jobLabel(design: Design, job: EstimateJob): string {
  switch (job.kind) {
    case "concepts": {
      const [id = ""] = job.ids;
      return job.ids.length === 1 ? `${nameOf(design, id)} · concept` : counted(job.ids.length, "concept");
    }
    case "parts":
      return `${nameOf(design, job.id)} · rig parts`;
    case "autotile":
      return `${nameOf(design, job.id)} · edges and corners`;
    case "sheet":
      return `${nameOf(design, job.id)} · concept sheet`;
    case "frames": {
      const [name] = animationNames(design, job.id, job.animations);
      const one = job.animations.length === 1 && name;
      return `${nameOf(design, job.id)} · ${one || counted(job.animations.length, "state")}`;
    }
    case "breakdown":
      return "Break down the game";
  }
}

function animationNames(design: Design, id: string, animations: readonly string[]): string[] {
  const own = byId(design.board).get(id)?.animations ?? [];
  return own.filter((animation) => animations.includes(animation.id)).map(({ name }) => name);
}

/** What to tell of a job that is over: what couldn't be made, and why. */
export function jobReport(design: Design, job: EstimateJob, outcomes: readonly Outcome[]): string | undefined {
  const failed = outcomes.flatMap((outcome) => (outcome.ok ? [] : [outcome]));
  const [first] = failed;
  if (!first) return undefined;
  const why = plainError(first.error || "unknown error");
  if (job.kind === "concepts") {
    if (failed.length === 1) return `${nameOf(design, first.id)} · concept: ${why}`;
    const names = listed(failed.map(({ id }) => nameOf(design, id)));
    return `${counted(failed.length, "concept")} couldn't be drawn: ${names}. ${capital(why).replace(/\.$/, "")}.`;
  }
  if (job.kind === "frames") {
    const ids = failed.map(({ id }) => id);
    const names = animationNames(design, job.id, ids);
    if (names.length > 0) return `${nameOf(design, job.id)} · ${listed(names)}: ${why}`;
  }
  return `${jobLabel(design, job)}: ${why}`;
}

/** Starts a job that was agreed to for the game as it is in `before`. */
export function start(
  gameId: string,
  job: Exclude<EstimateJob, { kind: "breakdown" }>,
  before: Design,
): Promise<Outcome[]> {
  switch (job.kind) {
    case "concepts": {
      const make = (ids: string[]) => plumora.project.generateImages(gameId, ids, job.alone ? { alone: true } : {});
      return inPortions(job.ids, MOST_OBJECTS, make, async () => {
        const { design, generating } = await plumora.project.refresh(gameId);
        return (id) => !generating.includes(id) && !madeMeanwhile({ ...job, ids: [id] }, before, design);
      });
    }
    case "sheet":
      return plumora.sheets.draw(gameId, job.id);
    case "autotile":
      return plumora.project.generateTerrain(gameId, [job.id]);
    case "parts":
      return plumora.project.generateRig(gameId, job.id, undefined, { noConcept: true });
    case "frames": {
      const options = { noConcept: true, ...(job.missingOnly && { missingOnly: true }) };
      const make = (ids: string[]) => plumora.project.generateAnimations(gameId, job.id, ids, options);
      return inPortions(job.animations, MOST_ANIMATIONS, make, async () => {
        const { design, generating } = await plumora.project.refresh(gameId);
        const isBusy = (id: string) => generating.some((key) => key.startsWith(`${job.id}:${id}:`));
        return (id) => !isBusy(id) && !madeMeanwhile({ ...job, animations: [id] }, before, design);
      });
    }
  }
}

/**
 * Asks for no more at once than the main process takes. Each portion begins when the one before is done, or it would be drawn
 * after pictures that are about to be replaced. `find` tells what is still wanted by then: what somebody else has made or
 * begun meanwhile would be paid for twice.
 */
async function inPortions(
  ids: readonly string[],
  most: number,
  make: (ids: string[]) => Promise<Outcome[]>,
  find: () => Promise<(id: string) => boolean>,
): Promise<Outcome[]> {
  const outcomes = await make(ids.slice(0, most));
  for (let at = most; at < ids.length; at += most) {
    const wanted = ids.slice(at, at + most).filter(await find());
    if (wanted.length > 0) outcomes.push(...(await make(wanted)));
  }
  return outcomes;
}

async function runJob(gameId: string, job: EstimateJob, latest: () => Design): Promise<Report | undefined> {
  if (job.kind === "breakdown") {
    const made = await plumora.project.breakDownObjects(gameId);
    if (!made.ok) return { text: `Break down the game: ${made.error || "it couldn't be broken down"}`, tone: "warn" };
    const added = made.added ?? [];
    return added.length === 0
      ? { text: "Nothing missing: the Library already has every object the concept needs.", tone: "info" }
      : { text: `Added ${counted(added.length, "object")}: ${listed(added, 6)}.`, tone: "good" };
  }
  const before = latest(); // what is deleted meanwhile still has its name there
  const text = jobReport(before, job, await start(gameId, job, before));
  return text === undefined ? undefined : { text, tone: "warn" };
}

/** All concepts of one run are one job: then they can share sheets. */
export function gathered(jobs: readonly EstimateJob[], alone: boolean): EstimateJob[] {
  const ids = [...new Set(jobs.flatMap((job) => (job.kind === "concepts" ? job.ids : [])))];
  const others = jobs.filter(({ kind }) => kind !== "concepts");
  return ids.length > 0 ? [{ kind: "concepts", ids, ...(alone && { alone }) }, ...others] : others;
}

/**
 * Starts paid jobs, for the `onPay` of a `PaidButton`. Several are agreed to first, with their prices. It is over when
 * they have started; how they end is told then.
 */
export function useRunJobs(): (jobs: readonly EstimateJob[], title?: string) => Promise<void> {
  const { id, latest } = useBlueprint();
  const { canMakeArt } = useSettings();
  return async (jobs, title = "Draw these?") => {
    const [first] = jobs;
    if (!first) return;
    if (!canMakeArt && jobs.some(({ kind }) => kind !== "breakdown")) {
      say("Pictures are paid with credits: sign in to your Plumora account in Settings.", "warn");
      openSettings();
      return;
    }
    const isOne = jobs.length === 1 && !(first.kind === "concepts" && first.ids.length > 1);
    const chosen = isOne
      ? gathered(jobs, first.kind === "concepts" && first.alone === true)
      : await new Promise<EstimateJob[]>((resolve) => {
          costs.getState()?.answer([], false); // a newer question takes its place
          const answer: CostAsk["answer"] = (picked, alone) => {
            costs.setState(null, true);
            resolve(gathered(picked, alone));
          };
          costs.setState({ title, jobs, design: latest(), answer }, true);
        });
    const sayFailure = failureTeller();
    for (const job of chosen) {
      runJob(id, job, latest).then(
        (report) => report && (report.tone === "warn" ? sayFailure(report.text) : say(report.text, report.tone)),
        (error) => sayFailure(because(jobLabel(latest(), job), plainError(error))),
      );
    }
  };
}
