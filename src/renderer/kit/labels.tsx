import type { ReactNode } from "react";
import styles from "./labels.module.css";

/** A small heading in capitals, in faint text. */
export function SectionLabel({ children }: { children: ReactNode }) {
  return <div className={styles.section}>{children}</div>;
}

/** A key cap: "Ctrl+K". */
export function Kbd({ children }: { children: ReactNode }) {
  return <kbd className={styles.key}>{children}</kbd>;
}
