import type { ComponentProps } from "react";
import styles from "./button.module.css";
import { classes } from "./classes.ts";
import type { Icon } from "./icon.ts";
import { Spinner } from "./spinner.tsx";

export type ButtonSize = "xs" | "sm" | "md" | "lg";

export type ButtonProps = ComponentProps<"button"> & {
  variant?: "primary" | "secondary" | "ghost" | "danger";
  size?: ButtonSize;
  icon?: Icon;
  /** Shows a spinning loader in place of the icon. The button can still be pressed: disable it if it must not be. */
  busy?: boolean;
};

export function Button({
  variant = "secondary",
  size = "md",
  icon: ButtonIcon,
  busy,
  className,
  children,
  ...button
}: ButtonProps) {
  return (
    <button
      type="button"
      aria-busy={busy || undefined}
      data-variant={variant}
      data-size={size}
      {...button}
      className={classes(styles.button, className)}
    >
      {busy ? <Spinner className={styles.spinner} /> : ButtonIcon && <ButtonIcon className={styles.icon} />}
      {children}
    </button>
  );
}
