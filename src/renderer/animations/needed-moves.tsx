/*
 * Maps the wanted states to small buttons in the order given, keeping no state of its own; an
 * empty list shows nothing. A click passes on the raw `name`, not the words shown. Names must
 * differ, since they are the keys.
 */
import { Plus } from "lucide-react";
import type { WantedState } from "../../shared/planning/states.ts";
import { Button } from "../kit/buttons.tsx";
import { animationWords } from "./animation-actions.tsx";
import styles from "./needed-moves.module.css";

type NeededMovesProps = { needed: readonly WantedState[]; onAdd(name: string): void };

/** A button for each move that the game plays and an object doesn't have. */
export function NeededMoves({ needed, onAdd }: NeededMovesProps) {
  return needed.map(({ name, why }) => (
    <Button
      key={name}
      size="sm"
      icon={Plus}
      title={`The game plays ${animationWords({ name })} when ${why}: add it (free)`}
      className={styles.move}
      onClick={() => onAdd(name)}
    >
      {animationWords({ name })} <span>· needed</span>
    </Button>
  ));
}
