import { Check } from "lucide-react";
import { type ComponentProps, createContext, type KeyboardEvent, type ReactNode, useContext } from "react";
import { classes } from "../classes.ts";
import { type Icon, SectionLabel } from "../labels.tsx";
import styles from "./menu.module.css";

/** Whether the rows stand in a menu proper, where assistive technology wants other roles than for buttons in a panel. */
export const InMenu = createContext(false);

type MenuItemProps = Omit<ComponentProps<"button">, "disabled"> & {
  icon?: Icon;
  label: string;
  hint?: string;
  /** What stands at the row's end: a price, a shortcut. */
  right?: ReactNode;
  active?: boolean;
  /** A text says why the row can't be chosen. */
  disabled?: boolean | string;
  danger?: boolean;
};

export function MenuItem({
  icon: ItemIcon,
  label,
  hint,
  right,
  active,
  disabled,
  danger,
  className,
  title,
  ...button
}: MenuItemProps) {
  const roles = !useContext(InMenu)
    ? { "aria-pressed": active }
    : active === undefined
      ? { role: "menuitem" }
      : { role: "menuitemcheckbox", "aria-checked": active };
  return (
    <button
      type="button"
      data-menu-item
      data-danger={danger || undefined}
      {...roles}
      {...button}
      disabled={Boolean(disabled)}
      title={typeof disabled === "string" && disabled ? disabled : title}
      className={classes(styles.item, className)}
    >
      {ItemIcon && <ItemIcon className={styles.icon} />}
      <span className={styles.words}>
        <span className={styles.label}>{label}</span>
        {hint && <span className={styles.hint}>{hint}</span>}
      </span>
      {active && <Check className={styles.check} />}
      {right}
    </button>
  );
}

export function MenuLabel({ children }: { children: ReactNode }) {
  return (
    <div className={styles.heading}>
      <SectionLabel>{children}</SectionLabel>
    </div>
  );
}

export function MenuDivider() {
  return <hr className={styles.divider} />;
}

/** The up and down keys go round the rows that can be chosen. */
export function moveInMenu(event: KeyboardEvent<HTMLElement>): void {
  const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : 0;
  if (!step || (event.target as Element).matches("input, textarea, select")) return;
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>("[data-menu-item]:not(:disabled)")];
  const current = rows.indexOf(document.activeElement as HTMLElement);
  const next = current < 0 && step < 0 ? -1 : (current + step) % rows.length;
  rows.at(next)?.focus();
  event.preventDefault();
}
