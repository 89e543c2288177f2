/** The small things with which the Library and an object's page show how far something is, and do the next step. */
import { Check } from "lucide-react";
import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import type { Edit } from "../../shared/edits/edit.ts";
import { type AttentionAction, attentionOf } from "../../shared/planning/attention.ts";
import type { LibraryCard } from "../../shared/planning/library.ts";
import { objectView } from "../../shared/planning/object-view.ts";
import { formatCents } from "../../shared/planning/prices.ts";
import type { RoleId } from "../../shared/planning/roles.ts";
import type { StageState } from "../../shared/planning/stage-states.ts";
import { STAGE_LABEL, type Stage } from "../../shared/planning/stages.ts";
import { type ButtonProps, PaidButton } from "../kit/buttons.tsx";
import { Badge, Spinner } from "../kit/labels.tsx";
import { useBlueprint } from "../state/blueprint.ts";
import styles from "./actions.module.css";
import { useRunJobs } from "./paid-jobs.ts";

/** Edits that are worked out when their turn comes, so that they never bring back what was replaced since. */
export type LateEdits = (design: Design) => readonly Edit[];

/** The free edits of an object's need, as it is by then. */
export function needEdits(objectId: string, itemId: string, label: string): LateEdits {
  return (design) => {
    const object = byId(design.board).get(objectId);
    const item = object && attentionOf(design, object).find(({ id }) => id === itemId);
    return item?.actions.find((action) => action.label === label)?.edits ?? [];
  };
}

/** The free edits that a stage of an object offers, as it is by then. */
export function stageEdits(objectId: string, stage: Stage, label: string): LateEdits {
  return (design) => {
    const object = byId(design.board).get(objectId);
    const view = object && objectView(design, object).views[stage];
    return [view?.run, view?.alt].find((action) => action?.label === label)?.edits ?? [];
  };
}

type RunButtonProps = Pick<ButtonProps, "variant" | "size" | "icon" | "className"> & {
  action: AttentionAction;
  /** For an action with free edits. */
  edits?: LateEdits;
  hint?: string;
  onDone?(): void;
};

/** Does one step for an object, and says before what it costs. */
export function RunButton({ action, edits, hint, onDone, ...button }: RunButtonProps) {
  const { apply } = useBlueprint();
  const run = useRunJobs();
  const { label, job, cents = 0, disabled } = action;
  if (!job && !edits) return null;
  return (
    <PaidButton
      {...button}
      label={label}
      price={formatCents(cents)}
      title={hint}
      disabled={disabled}
      onPay={async () => {
        if (job) await run([job]);
        else if (edits && (await apply(edits)).ok) onDone?.();
      }}
    />
  );
}

export function StatusChip({ state, text }: { state: StageState; text: string }) {
  return (
    <span className={styles.chip} data-state={state}>
      {state === "busy" && <Spinner />}
      {text === "✓" ? <Check role="img" aria-label="Done" /> : text}
    </span>
  );
}

const STATE_WORD: Readonly<Record<StageState, string>> = {
  made: "done",
  stale: "out of date",
  partial: "partly done",
  busy: "being made",
  empty: "not made",
};

/** One dot for each stage of an object. */
export function Pips({ pips }: Pick<LibraryCard, "pips">) {
  return (
    <span className={styles.pips}>
      {pips.map(({ stage, state }) => (
        <span key={stage} title={`${STAGE_LABEL[stage]}: ${STATE_WORD[state]}`} data-state={state} />
      ))}
    </span>
  );
}

export function RolePill({ role, label }: { role: RoleId; label: string }) {
  return <Badge tone={role === "player" ? "accent" : "default"}>{label}</Badge>;
}
