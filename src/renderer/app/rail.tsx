import { Check, FileText } from "lucide-react";
import { memo } from "react";
import type { Design } from "../../shared/design/design.ts";
import type { Icon } from "../kit/labels.tsx";
import type { RailTab } from "../state/places.ts";
import { MOD } from "../window/platform.ts";
import { designStatus, designStep, PROGRESS_LABEL, type Progress } from "./progress.ts";
import styles from "./rail.module.css";

type RailEntry = {
  id: RailTab;
  label: string;
  /** What the user does there. */
  step: string;
  icon: Icon;
  progress(design: Design): Progress;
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
];

type RailProps = { design: Design; tab: RailTab; onPick(tab: RailTab): void };

export const Rail = memo(function Rail({ design, tab, onPick }: RailProps) {
  return (
    <div role="tablist" aria-orientation="vertical" aria-label="The steps of making the game" className={styles.rail}>
      {RAIL.map(({ id, label, step, icon: StepIcon, progress, status }, index) => {
        const stands = progress(design);
        return (
          <button
            key={id}
            type="button"
            role="tab"
            aria-selected={id === tab}
            title={`${index + 1}. ${label}: ${step}\n${status(design)} · ${PROGRESS_LABEL[stands]} (${MOD}${index + 1})`}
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
      })}
    </div>
  );
});

function Pip({ progress }: { progress: Progress }) {
  return (
    <span role="img" aria-label={PROGRESS_LABEL[progress]} data-progress={progress} className={styles.pip}>
      {progress === "done" && <Check />}
    </span>
  );
}
