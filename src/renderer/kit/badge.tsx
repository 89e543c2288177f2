import type { ReactNode } from "react";
import styles from "./badge.module.css";

export type BadgeTone = "default" | "accent" | "good" | "bad" | "warn";

/** A small inline label. */
export function Badge({
  tone = "default",
  title,
  children,
}: {
  tone?: BadgeTone;
  title?: string;
  children: ReactNode;
}) {
  return (
    <span className={styles.badge} data-tone={tone} title={title}>
      {children}
    </span>
  );
}
