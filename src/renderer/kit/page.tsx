/**
 * How a page is built:
 *
 *     export function WolfPage() {
 *       const { save } = useBlueprint();
 *       const wolf = useBlueprintState(({ project }) => project.design.board.find(isWolf));
 *       return (
 *         <Page>
 *           <Section title="Size">
 *             <NumberField value={wolf.cells} min={0.25} max={24} onSave={(cells) => save(changeWolf({ cells }))} />
 *
 * - A change goes through `save` in a field, which then shows why it is refused, or through `apply`, which says so itself. Give
 *   a function: it gets the newest design when its turn comes. In a game that can only be read, `useReadOnly` hides what changes it.
 * - Fields keep what is typed until it is saved or given up (`fields/draft.ts`). Give one a `key` when what it edits can change.
 * - What costs money is a `PaidButton`, or for an object a `RunButton`, which knows the price.
 * - A press counts once (`presses.ts`); what is pressed again and again says `data-repeats`.
 * - What opens over a page is a `Modal`, `Popover` or `PointMenu`, and gives the focus back. Keys are heard by `useKeys`. The
 *   things of a list carry `data-item`, for arrows and for the focus once one is deleted; any other button that goes once it
 *   has done its work hands the focus on by `takeOver`.
 * - Users' words stand in `Words`, pictures of the game in `Picture`, rows by the thousand in a `LongList`.
 * - `say`, `sayWhy` and `confirm` talk to the user, `openSettings` and its like open what lies over every page (`window/`).
 *
 * `LocalGame` (`state/testing`) gives a page a game that nobody keeps, to try it in before a road leads there.
 */
import { Bug } from "lucide-react";
import { Component, type ComponentProps, createContext, type ReactNode, useContext, useEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { say, sayWhy, withdrawQuestion } from "../window/telling.ts";
import { plainError } from "../window/words.ts";
import { Button, type ButtonSize } from "./buttons.tsx";
import { classes } from "./classes.ts";
import { useOneStop } from "./items.ts";
import { Empty, type Icon, SectionLabel } from "./labels.tsx";
import styles from "./page.module.css";

/**
 * A page of the window: what stands beside the navigation, and scrolls. A question that it asked goes with it, and what
 * breaks in it leaves the rest of the window alone.
 */
export function Page({ className, children, ...main }: ComponentProps<"main">) {
  useEffect(() => withdrawQuestion, []);
  return (
    <main {...main} className={classes(styles.page, className)}>
      <Boundary what="page">{children}</Boundary>
    </main>
  );
}

type SectionProps = {
  title: string;
  /** The actions at the end of the title row. */
  right?: ReactNode;
  children: ReactNode;
};

/** A titled block of a page. What breaks in it leaves the rest of the page alone. */
export function Section({ title, right, children }: SectionProps) {
  return (
    <section aria-label={title}>
      <div className={styles.sectionTitle}>
        <SectionLabel>{title}</SectionLabel>
        {right}
      </div>
      <Boundary what="section">{children}</Boundary>
    </section>
  );
}

/** The end of the heading above a page. */
export const HeadingEnd = createContext<HTMLElement | null>(null);

/** What concerns a page as a whole. It stands in the heading above it and takes no room from its content. */
export function PageActions({ children }: { children: ReactNode }) {
  const end = useContext(HeadingEnd);
  return end && createPortal(children, end);
}

type SegmentsProps<Id extends string> = {
  title: string;
  /** What the tabs are, together. */
  label: string;
  segments: readonly { id: Id; label: string; icon: Icon; title?: string; after?: ReactNode }[];
  value: Id;
  onChange(id: Id): void;
  /** What stands at the row's end. */
  right?: ReactNode;
};

/** The heading of several pages that belong together, with a tab for each. */
export function Segments<Id extends string>({ title, label, segments, value, onChange, right }: SegmentsProps<Id>) {
  const tabs = useRef<HTMLDivElement>(null);
  const onKeyDown = useOneStop(tabs);
  return (
    <section aria-label={title} className={styles.top}>
      <header className={styles.heading}>
        <h1>{title}</h1>
        <div ref={tabs} role="tablist" aria-label={label} className={styles.segments} onKeyDown={onKeyDown}>
          {segments.map(({ id, label, icon: SegmentIcon, title, after }) => (
            <button
              key={id}
              type="button"
              role="tab"
              aria-selected={id === value}
              title={title}
              className={styles.segment}
              onClick={() => id !== value && onChange(id)}
            >
              <SegmentIcon />
              {label}
              {after}
            </button>
          ))}
        </div>
        {right}
      </header>
    </section>
  );
}

type BoundaryProps = {
  /** What the user reads that it was, and how much room there is to say so. */
  what: "window" | "page" | "section";
  children: ReactNode;
};

/** Catches an error while its content is drawn, and shows in its place what happened and the way on. */
export class Boundary extends Component<BoundaryProps, { caught: { problem: unknown } | null }> {
  override state: { caught: { problem: unknown } | null } = { caught: null };

  static getDerivedStateFromError(problem: unknown) {
    return { caught: { problem } };
  }

  override render(): ReactNode {
    const { caught } = this.state;
    if (!caught) return this.props.children;
    return <Broken what={this.props.what} problem={caught.problem} onRetry={() => this.setState({ caught: null })} />;
  }
}

type BrokenProps = Pick<BoundaryProps, "what"> & { problem: unknown; onRetry(): void };

function Broken({ what, problem, onRetry }: BrokenProps) {
  const ways = (
    <div className={styles.ways}>
      {what === "window" ? (
        <Button size="sm" onClick={() => location.reload()}>
          Load the window anew
        </Button>
      ) : (
        <Button size="sm" onClick={onRetry}>
          Try again
        </Button>
      )}
      <CopyButton text={problem instanceof Error ? (problem.stack ?? problem.message) : String(problem)} />
    </div>
  );
  if (what === "section") {
    return (
      <div role="alert" className={styles.broken}>
        <p>This section can't be shown: {plainError(problem)}</p>
        {ways}
      </div>
    );
  }
  return (
    <Empty icon={Bug} title={`This ${what} can't be shown`}>
      <p role="alert">{plainError(problem)}</p>
      <p>What was saved is safe{what === "page" && ", and the other pages work as before"}.</p>
      {ways}
    </Empty>
  );
}

/** Copies what is too long or too technical to be shown, for whoever helps. */
export function CopyButton({ text, size = "sm" }: { text: string; size?: ButtonSize }) {
  return (
    <Button
      size={size}
      variant="ghost"
      onClick={() =>
        navigator.clipboard.writeText(text).then(
          () => say("Copied."),
          (error) => sayWhy("Couldn't copy it", error),
        )
      }
    >
      Copy details
    </Button>
  );
}
