import type { ReactNode } from "react";
import styles from "./gallery.module.css";

/** One piece of the kit with its name, in the states that matter. */
export function Specimen({ name, wide, children }: { name: string; wide?: boolean; children: ReactNode }) {
  return (
    <section className={styles.specimen} data-wide={wide || undefined} aria-label={name}>
      <h3>{name}</h3>
      <div className={styles.states}>{children}</div>
    </section>
  );
}
