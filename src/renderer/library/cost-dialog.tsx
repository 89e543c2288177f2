/*
 * Shows the paid jobs of one question as a list, lets the user untick some, and gives back those
 * to start. The question comes from the costs store; CostDialog mounts a Costs for it, and the
 * reply goes through the question's own answer function: the chosen jobs and whether concepts are
 * drawn alone, or an empty list and false on cancel. Prices, count and total are worked out anew
 * at each render from the question, the current design and two pieces of local state, so they
 * follow changes made while the dialog is open.
 */
import { useEffect, useState } from "react";
import { useStore } from "zustand";
import { type EstimateJob, estimate, sheetChoice } from "../../shared/planning/estimate.ts";
import { madeMeanwhile } from "../../shared/planning/made-meanwhile.ts";
import { formatCents, formatSpent } from "../../shared/planning/prices.ts";
import { Button } from "../kit/buttons.tsx";
import { Checkbox } from "../kit/fields/choices.tsx";
import { Modal } from "../kit/overlays/panels.tsx";
import { useBlueprintState } from "../state/blueprint.ts";
import { useSettings } from "../window/settings.ts";
import { figures } from "../window/words.ts";
import styles from "./cost-dialog.module.css";
import { type CostAsk, costs, jobLabel } from "./paid-jobs.ts";

/**
 * Merges the ids of the concept jobs into one list without duplicates, so an object named by two
 * jobs is priced and counted once.
 */
const conceptsOf = (jobs: readonly EstimateJob[]) => [
  ...new Set(jobs.flatMap((job) => (job.kind === "concepts" ? job.ids : []))),
];

/** Asks before several paid jobs start. Mounted once, in the studio. */
export function CostDialog() {
  const ask = useStore(costs);
  // The cleanup reads the store when it runs, not the question of the first render, so whichever
  // one is open at unmount gets the empty answer.
  useEffect(() => () => costs.getState()?.answer([], false), []); // a game that is left takes its question along
  // A question with other jobs has another key and so gets a new Costs, with nothing unticked and
  // sheets chosen again.
  return ask && <Costs key={ask.jobs.map((job) => JSON.stringify(job)).join()} ask={ask} />;
}

function Costs({ ask }: { ask: CostAsk }) {
  const design = useBlueprintState(({ project }) => project.design);
  const spent = useBlueprintState(({ project }) => project.costUsd);
  const model = useSettings().models.image;
  // Holds the unticked jobs by object identity. It starts empty, so whatever isn't made already
  // begins ticked.
  const [left, setLeft] = useState<ReadonlySet<EstimateJob>>(new Set());
  const [isAlone, setAlone] = useState(false);

  const isMade = (job: EstimateJob) => madeMeanwhile(job, ask.design, design);
  const chosen = ask.jobs.filter((job) => !left.has(job) && !isMade(job));
  // The start button counts these ids, not the concept jobs: one job with three ids and one job of
  // another kind read as 4.
  const ids = conceptsOf(chosen);
  const others = chosen.filter(({ kind }) => kind !== "concepts");
  const centsOf = (job: EstimateJob) => estimate(design, job, model).cents;
  // Concepts are priced as one job over all chosen ids, as the price takes in whether they are
  // drawn alone. That is why their rows show no price of their own.
  const concepts = ids.length > 0 ? centsOf({ kind: "concepts", ids, alone: isAlone }) : 0;
  const total = others.reduce((sum, job) => sum + centsOf(job), concepts);
  const choice = sheetChoice(design, ids, model);
  // It keeps its place for as long as it can come back: the rows would move under the pointer that unticks them.
  const ways = choice ?? sheetChoice(ask.design, conceptsOf(ask.jobs), model);
  const cancel = () => ask.answer([], false);

  return (
    <Modal label={ask.title} width={480} onClose={cancel}>
      <h2 className={styles.title}>{ask.title}</h2>
      <ul className={styles.jobs}>
        {ask.jobs.map((job) => (
          <li key={JSON.stringify(job)}>
            <Checkbox
              label={jobLabel(design, job)}
              checked={chosen.includes(job)}
              {...(isMade(job) && { disabled: true, note: "· made meanwhile" })}
              onChange={(checked) => {
                // A copy, since React compares state by identity and would skip the render if the
                // old set were changed in place.
                const next = new Set(left);
                if (checked) next.delete(job);
                else next.add(job);
                setLeft(next);
              }}
            />
            {job.kind !== "concepts" && <span className={styles.price}>{formatCents(centsOf(job))}</span>}
          </li>
        ))}
      </ul>
      {ways && (
        <fieldset className={styles.ways} data-away={!choice || undefined} aria-label="How the concepts are drawn">
          <button type="button" aria-pressed={!isAlone} onClick={() => setAlone(false)}>
            Together on sheets
            <span>{formatCents(ways.together)} · up to eight share an image and match</span>
          </button>
          <button type="button" aria-pressed={isAlone} onClick={() => setAlone(true)}>
            Each on its own
            <span>{formatCents(ways.apart)} · each drawn alone</span>
          </button>
        </fieldset>
      )}
      <footer className={styles.foot}>
        <span>This game: {formatSpent(spent)}</span>
        <Button variant="ghost" onClick={cancel}>
          Cancel
        </Button>
        <Button variant="primary" disabled={chosen.length === 0} onClick={() => ask.answer(chosen, isAlone)}>
          Start {figures(ids.length + others.length)} · {formatCents(total)}
        </Button>
      </footer>
    </Modal>
  );
}
