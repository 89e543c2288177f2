/** What the steps and panels of an object's page stand in. */
import { ChevronDown, ChevronRight } from "lucide-react";
import { createContext, type ReactNode, useContext, useId } from "react";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { AttentionAction } from "../../shared/planning/attention.ts";
import type { StageView } from "../../shared/planning/object-view.ts";
import { Boundary } from "../kit/page.tsx";
import { RunButton, StatusChip, stageEdits } from "../library/actions.tsx";
import styles from "./frames.module.css";
import type { SectionId } from "./steps.ts";

/** The part of the page that the user is at. */
export const SectionContext = createContext<{ active: SectionId | null; onEnter(section: SectionId): void }>({
  active: null,
  onEnter() {},
});

type FrameProps = {
  id: SectionId;
  title?: string;
  blurb?: string;
  /** The step's number in the making of the object. */
  n?: number;
  view?: StageView;
  /** The controls at the header's end. */
  right?: ReactNode;
  footer?: ReactNode;
  children: ReactNode;
};

export function StepFrame({ id, title, blurb, n, view, right, footer, children }: FrameProps) {
  const { active, onEnter } = useContext(SectionContext);
  const heading = useId();
  return (
    <section
      data-section={id}
      data-active={active === id || undefined}
      aria-labelledby={title ? heading : undefined}
      aria-label={title ? undefined : "Brief"}
      className={styles.frame}
      onPointerDown={() => onEnter(id)}
      onFocus={() => onEnter(id)}
    >
      {title && (
        <header className={styles.head}>
          {n !== undefined && (
            <span className={styles.number} data-made={view?.state === "made" || undefined}>
              {n}
            </span>
          )}
          <h2 id={heading}>{title}</h2>
          <span className={styles.blurb} title={blurb}>
            {blurb}
          </span>
          {right}
          {view && <StatusChip state={view.state} text={view.chip} />}
        </header>
      )}
      <div className={styles.body}>
        <Boundary what="section">{children}</Boundary>
      </div>
      {footer && <footer className={styles.foot}>{footer}</footer>}
    </section>
  );
}

type FoldProps = { title: string; hint: string; open: boolean; onOpen(open: boolean): void; children: ReactNode };

export function Fold({ title, hint, open, onOpen, children }: FoldProps) {
  const Arrow = open ? ChevronDown : ChevronRight;
  return (
    <div className={styles.fold}>
      <button type="button" aria-expanded={open} onClick={() => onOpen(!open)}>
        <Arrow />
        {title}
        <span className={styles.blurb}>{hint}</span>
      </button>
      {open && (
        <div className={styles.inside}>
          <Boundary what="section">{children}</Boundary>
        </div>
      )}
    </div>
  );
}

type RunsProps = {
  object: BoardNode;
  view: StageView | undefined;
  /** A choice that belongs to the run, such as the model. */
  extra?: ReactNode;
  /** What has changed since the step was done. */
  outdated?: string;
};

/**
 * What can be done about a step, with its price. Only the button that is always there stands in its own row: pressing it
 * also saves what was just typed, and what appears by that mustn't push it away from under the press.
 */
export function Runs({ object, view, extra, outdated }: RunsProps) {
  const { run, alt, warning, stage } = view ?? {};
  // A sprite that is drawn can do without a sheet.
  const isDone = view?.state === "made" || (stage === "sheet" && view?.state === "empty" && object.image !== undefined);
  const editsOf = ({ label, edits }: AttentionAction) => edits && stage && stageEdits(object.id, stage, label);
  if (!run && !alt && !extra) return null;
  return (
    <>
      <div className={styles.runs} data-done={isDone || undefined}>
        {run && (
          <RunButton
            action={run}
            edits={editsOf(run)}
            variant="primary"
            size="md"
            hint={warning}
            className={styles.run}
          />
        )}
        {extra && <span className={styles.extra}>{extra}</span>}
      </div>
      <div className={styles.why} data-outdated={outdated !== undefined || undefined}>
        <p title={warning}>{run?.disabled ? `${run.disabled}.` : (outdated ?? warning)}</p>
        {alt && <RunButton action={alt} edits={editsOf(alt)} variant="secondary" />}
      </div>
    </>
  );
}
