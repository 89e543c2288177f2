import type { ComponentProps } from "react";
import { classes } from "./classes.ts";
import type { Icon } from "./icon.ts";
import styles from "./icon-button.module.css";

type IconButtonProps = ComponentProps<"button"> & {
  icon: Icon;
  /** What the button is called, and its tooltip unless a `title` is given. */
  label: string;
  size?: "xs" | "sm" | "md";
  active?: boolean;
};

/** A square button that holds only an icon. */
export function IconButton({
  icon: ButtonIcon,
  label,
  size = "sm",
  active,
  className,
  title = label,
  ...button
}: IconButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      data-size={size}
      data-active={active || undefined}
      title={title}
      {...button}
      className={classes(styles.button, className)}
    >
      <ButtonIcon className={styles.icon} />
    </button>
  );
}
