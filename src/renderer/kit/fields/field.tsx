import type { ReactNode } from "react";
import { SectionLabel } from "../labels.tsx";
import styles from "./field.module.css";

/** A control with its label above it and, below it, a hint. */
export function Field({ label, hint, children }: { label: string; hint?: ReactNode; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is the child
    <label className={styles.field}>
      <span className={styles.label}>{label}</span>
      {children}
      {hint && <span className={styles.hint}>{hint}</span>}
    </label>
  );
}

/** A titled block of a page. `right` holds the actions at the end of its title row. */
export function Section({ title, right, children }: { title: string; right?: ReactNode; children: ReactNode }) {
  return (
    <section aria-label={title}>
      <div className={styles.title}>
        <SectionLabel>{title}</SectionLabel>
        {right}
      </div>
      {children}
    </section>
  );
}
