import { classes } from "../classes.ts";
import styles from "./not-saved.module.css";

/** Says under a field why its text wasn't saved. `floating` keeps the field's surroundings where they are. */
export function NotSaved({ problem, floating }: { problem: string | undefined; floating?: boolean }) {
  if (problem === undefined) return null;
  return (
    <span role="alert" className={classes(styles.problem, floating && styles.floating)}>
      Not saved: {problem}
    </span>
  );
}
