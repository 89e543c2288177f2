import type { ReactNode } from "react";
import type { Icon } from "./icon.ts";
import styles from "./panel-header.module.css";

/** A slim bar over a panel: its icon and title, and actions (the children) at the right end. */
export function PanelHeader({
  title,
  icon: TitleIcon,
  children,
}: {
  title: string;
  icon?: Icon;
  children?: ReactNode;
}) {
  return (
    <header className={styles.header}>
      {TitleIcon && <TitleIcon className={styles.icon} />}
      <h2 className={styles.title}>{title}</h2>
      {children}
    </header>
  );
}
