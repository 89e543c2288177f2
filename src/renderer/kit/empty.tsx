import type { ReactNode } from "react";
import styles from "./empty.module.css";
import type { Icon } from "./icon.ts";

/** What a page shows when it holds nothing yet: an icon, a title, and what to do about it. */
export function Empty({ icon: EmptyIcon, title, children }: { icon: Icon; title: string; children?: ReactNode }) {
  return (
    <div className={styles.empty}>
      <span className={styles.tile}>
        <EmptyIcon className={styles.icon} />
      </span>
      <h2 className={styles.title}>{title}</h2>
      <div className={styles.text}>{children}</div>
    </div>
  );
}
