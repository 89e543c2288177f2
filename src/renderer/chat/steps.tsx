/** What the partner does between its words: a line a step, and many of them folded into one. */
import {
  ChevronRight,
  Clapperboard,
  Eye,
  FileText,
  FlaskConical,
  Gamepad2,
  Hand,
  History,
  Image,
  Map as MapIcon,
  Paintbrush,
  Palette,
  Shapes,
  Workflow,
} from "lucide-react";
import { Fragment, type ReactNode, useEffect, useState } from "react";
import type { ChatPart } from "../../shared/chats.ts";
import { recordOf } from "../../shared/record.ts";
import { specByName } from "../../shared/tools/catalog.ts";
import type { ActivityIcon } from "../../shared/tools/tool.ts";
import { useWayTo } from "../changes/change-card.tsx";
import { type Icon, Spinner, Words } from "../kit/labels.tsx";
import { failuresIn, foldOf, labelOf, runningLabel, stepState, toolOf } from "./reply-parts.ts";
import styles from "./steps.module.css";

const ICONS: Readonly<Record<ActivityIcon, Icon>> = {
  file: FileText,
  palette: Palette,
  shapes: Shapes,
  image: Image,
  clapper: Clapperboard,
  workflow: Workflow,
  map: MapIcon,
  paint: Paintbrush,
  gamepad: Gamepad2,
  eye: Eye,
  history: History,
  flask: FlaskConical,
};

const ASKING = "Waiting for your OK below";

type StepProps = {
  /** The reply is still being given. */
  live: boolean;
  /** Art waits for the user's yes or no. */
  waiting: boolean;
};

function ActivityChip({ part, live, waiting }: StepProps & { part: ChatPart }) {
  const activity = specByName(toolOf(part))?.activity;
  const state = stepState(part, live);
  const asking = state === "running" && waiting;
  const ChipIcon = asking ? Hand : state === "running" ? Spinner : activity ? ICONS[activity.icon] : Gamepad2;
  const way = useWayTo(activity?.tab);
  const problem = state === "failed" ? String(part.errorText ?? recordOf(part.output).error ?? "") : undefined;
  const text = textOf(part, asking ? "asking" : state);
  const content = (
    <>
      <ChipIcon className={styles.icon} />
      <Words className={styles.words}>{text}</Words>
    </>
  );
  const chip = { className: styles.chip, "data-state": asking ? "asking" : state };
  if (way) {
    return (
      <button type="button" title={problem ?? way.title} onClick={way.go} {...chip}>
        {content}
      </button>
    );
  }
  return (
    // Why a step failed can be read by keyboard, too.
    <span title={problem ?? text} tabIndex={problem ? 0 : undefined} {...chip}>
      {content}
    </span>
  );
}

function textOf(part: ChatPart, state: ReturnType<typeof stepState> | "asking"): string {
  switch (state) {
    case "asking":
      return ASKING;
    case "running":
      return runningLabel(part);
    case "stopped":
      return `${runningLabel(part).replace(/…$/, "")} (stopped)`;
    case "failed":
      return `${labelOf(part)} (didn't work)`;
    case "done":
      return labelOf(part);
  }
}

const FOLDED_FROM = 3;

/** Steps that follow one another. They fold when there are many, but not while the pointer is on one of them. */
export function ToolSteps({ parts, ...step }: StepProps & { parts: readonly ChatPart[] }) {
  const [pointed, setPointed] = useState(false);
  const [folded, setFolded] = useState(false);
  if (!folded && !pointed && parts.length >= FOLDED_FROM) setFolded(true);
  const steps = () =>
    parts.map((part) => (
      <Fragment key={String(part.toolCallId)}>
        <ActivityChip part={part} {...step} />
        <Failures parts={[part]} />
      </Fragment>
    ));
  if (!folded) {
    return (
      <div className={styles.steps} onPointerEnter={() => setPointed(true)} onPointerLeave={() => setPointed(false)}>
        {steps()}
      </div>
    );
  }
  return (
    <FoldedSteps parts={parts} {...step}>
      {steps}
    </FoldedSteps>
  );
}

function Failures({ parts }: { parts: readonly ChatPart[] }) {
  return failuresIn(parts).map((failure) => (
    <Words key={failure} className={styles.failure}>
      {failure}
    </Words>
  ));
}

function FoldedSteps({
  parts,
  live,
  waiting,
  children,
}: StepProps & { parts: readonly ChatPart[]; children(): ReactNode }) {
  const [open, setOpen] = useState(false);
  const { current, summary, failed, stopped } = foldOf(parts, live);
  return (
    <div className={styles.steps}>
      {summary && (
        <button
          type="button"
          aria-expanded={open}
          title={open ? "Hide the steps" : "Show every step"}
          className={styles.fold}
          onClick={() => setOpen(!open)}
        >
          <ChevronRight className={styles.chevron} />
          <Words className={styles.words}>{summary}</Words>
          {failed > 0 && <span className={styles.failed}>· {failed} didn't work</span>}
          {stopped > 0 && <span>· {stopped} stopped</span>}
        </button>
      )}
      {summary && open ? <div className={styles.inside}>{children()}</div> : <Failures parts={parts} />}
      {current && !(summary && open) && (
        <span
          title={waiting ? undefined : runningLabel(current)}
          className={styles.chip}
          data-state={waiting ? "asking" : "running"}
        >
          {waiting ? <Hand className={styles.icon} /> : <Spinner className={styles.icon} />}
          <Words className={styles.words}>{waiting ? ASKING : runningLabel(current)}</Words>
        </span>
      )}
    </div>
  );
}

const TOLD_FROM_S = 3;

/** The partner is at work, and there is nothing to see of it yet. */
export function Thinking() {
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    const since = Date.now();
    const timer = setInterval(() => setSeconds(Math.floor((Date.now() - since) / 1000)), 1000);
    return () => clearInterval(timer);
  }, []);
  return (
    <div role="img" aria-label="Thinking" className={styles.thinking}>
      <span className={styles.dots}>
        <i>•</i>
        <i>•</i>
        <i>•</i>
      </span>
      {seconds >= TOLD_FROM_S && `Thinking · ${seconds}s`}
    </div>
  );
}
