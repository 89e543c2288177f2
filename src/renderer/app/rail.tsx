/*
 * Draws the rail as a vertical tab list: a tab for each entry of RAIL, then one for the game
 * itself. An entry brings its own progress and status functions, so Step draws any of them by
 * calling these with the design. Which tab is selected comes in through the props and a pick goes
 * out through the callbacks; the rail keeps no selection itself.
 */
import { Check, FileText, Gamepad2, LibraryBig } from "lucide-react";
import { memo, type ReactNode, useRef } from "react";
import type { Design } from "../../shared/design/design.ts";
import { useOneStop } from "../kit/items.ts";
import { type Icon, Spinner } from "../kit/labels.tsx";
import type { RailTab } from "../state/places.ts";
import { MOD } from "../window/platform.ts";
import { designStatus, designStep, libraryStatus, libraryStep, PROGRESS_LABEL, type Progress } from "./progress.ts";
import styles from "./rail.module.css";

/**
 * An entry holds functions of the design and no results, which lets the list be a constant outside
 * the components.
 */
type RailEntry = {
  /**
   * Serves as the React key and as what onPick is given, so it must be unique in the list.
   */
  id: RailTab;
  label: string;
  /** What the user does there. */
  step: string;
  icon: Icon;
  /**
   * Its answer is both seen, as the pip, and read out, in the tab's label.
   */
  progress(design: Design): Progress;
  /**
   * Runs on each drawing of the step, for the tooltip.
   */
  status(design: Design): string;
};

/** The steps of making a game, in their order. The place in the list is the shortcut's digit. */
export const RAIL: readonly RailEntry[] = [
  {
    id: "design",
    label: "Design",
    step: "Write what the game is, find its look and flesh out its story",
    icon: FileText,
    progress: designStep,
    status: designStatus,
  },
  {
    id: "library",
    label: "Library",
    step: "Build the objects: a concept, then a sprite, then its animations",
    icon: LibraryBig,
    progress: libraryStep,
    status: libraryStatus,
  },
];

type RailProps = {
  design: Design;
  tab: RailTab;
  /**
   * Handed on to the memoized steps as it is: a new function on each render would have them all
   * drawn again.
   */
  onPick(tab: RailTab): void;
  /** The game itself, which opens over every step. */
  play: { open: boolean; building: boolean; ai: string; onOpen(): void };
  /** What stands at the rail's foot. */
  children?: ReactNode;
};

/**
 * Play is no RailTab, so it has a flag of its own that outranks tab. While it is open no step is
 * selected, though tab keeps its value, and so one tab at a time is marked as selected.
 */
export function Rail({ design, tab, onPick, play, children }: RailProps) {
  const steps = useRef<HTMLDivElement>(null);
  const onKeyDown = useOneStop(steps);
  return (
    <nav className={styles.rail}>
      <div
        ref={steps}
        role="tablist"
        aria-orientation="vertical"
        aria-label="The steps of making the game"
        className={styles.steps}
        onKeyDown={onKeyDown}
      >
        {RAIL.map((entry, index) => (
          <Step
            key={entry.id}
            entry={entry}
            position={index + 1}
            design={design}
            selected={entry.id === tab && !play.open}
            onPick={onPick}
          />
        ))}
        <button
          type="button"
          role="tab"
          data-apart
          aria-selected={play.open}
          title={
            play.building
              ? `Play: ${play.ai} is building the game (watch it)`
              : "Play: the game itself (build it, play it, change it, export it)"
          }
          className={styles.step}
          onClick={play.onOpen}
        >
          <span className={styles.icon}>
            <Gamepad2 className={styles.glyph} />
            {play.building && <Spinner className={styles.building} />}
          </span>
          Play
        </button>
      </div>
      {children}
    </nav>
  );
}

type StepProps = {
  entry: RailEntry;
  /**
   * Counts from 1, so the first entry has 1 in its tooltip and in the shortcut named there.
   * Changing the order of RAIL changes both.
   */
  position: number;
  design: Design;
  selected: boolean;
  onPick(tab: RailTab): void;
};

/** Looks through the whole design, so it is drawn only when that has changed. */
const Step = memo(function Step({ entry, position, design, selected, onPick }: StepProps) {
  // The icon gets a capital because JSX takes a lower-case tag for an HTML element.
  const { id, label, step, icon: StepIcon, progress, status } = entry;
  // Worked out once for the label, the tooltip and the pip, so the three agree.
  const stands = progress(design);
  return (
    <button
      type="button"
      role="tab"
      aria-selected={selected}
      aria-label={`${label}, ${PROGRESS_LABEL[stands]}`}
      title={`${position}. ${label}: ${step}\n${status(design)} · ${PROGRESS_LABEL[stands]} (${MOD}${position})`}
      className={styles.step}
      onClick={() => onPick(id)}
    >
      <span className={styles.icon}>
        <StepIcon className={styles.glyph} />
        <Pip progress={stands} />
      </span>
      {label}
    </button>
  );
});

/**
 * The pip has no text of its own: the styles go by the data attribute, only "done" adds a check
 * mark, and the words are in the button's label.
 */
function Pip({ progress }: { progress: Progress }) {
  return (
    <span data-progress={progress} className={styles.pip}>
      {progress === "done" && <Check />}
    </span>
  );
}
