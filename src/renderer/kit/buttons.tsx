import { type ComponentProps, useRef, useState } from "react";
import { isDearer } from "../../shared/planning/prices.ts";
import { settled } from "../window/saving.ts";
import { say, sayWhy } from "../window/telling.ts";
import styles from "./buttons.module.css";
import { classes } from "./classes.ts";
import { type Icon, Spinner } from "./labels.tsx";
import { useReadOnly } from "./read-only.ts";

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
  disabled = false,
  className,
  children,
  ...button
}: ButtonProps) {
  /** Pressed by key, and not left yet: a button that is disabled would lose the focus. */
  const [isHeld, setHeld] = useState(false);
  return (
    <button
      type="button"
      aria-busy={busy || undefined}
      aria-disabled={(disabled && isHeld) || undefined}
      data-variant={variant}
      data-size={size}
      {...button}
      disabled={disabled && !isHeld}
      className={classes(styles.button, className)}
      onClickCapture={(event) => {
        if (disabled) event.stopPropagation();
        else setHeld(event.detail === 0);
      }}
      onBlurCapture={({ currentTarget }) => {
        if (document.activeElement !== currentTarget) setHeld(false); // when only the window is left, it keeps the focus
      }}
    >
      {busy ? <Spinner className={styles.spinner} /> : ButtonIcon && <ButtonIcon className={styles.icon} />}
      {children}
    </button>
  );
}

type PaidButtonProps = Omit<ButtonProps, "children" | "onClick" | "disabled"> & {
  label: string;
  /** What pressing it costs, as the studio writes prices: "free" or, say, "~4¢". */
  price: string;
  /** Starts what is paid for. It is over when the button may be pressed again; to throw says why nothing started. */
  onPay(): unknown;
  /** A text says why it can't be pressed. */
  disabled?: boolean | string;
};

/**
 * A button that says what it costs: "Draw concept · ~4¢". What was typed just before the press is saved first, or the
 * money would go into the old words; when that is refused, nothing starts. One press pays once, and no more than the button
 * said: where that makes it dearer, it shows the new price and waits for another press.
 */
export function PaidButton({ label, price, onPay, size = "sm", busy, disabled, title, ...button }: PaidButtonProps) {
  const readOnly = useReadOnly();
  const reason = readOnly ? "This game can only be read here" : disabled;
  const paying = useRef(false);
  const shown = useRef(price);
  shown.current = price;
  const [starting, setStarting] = useState(false);

  async function pay(): Promise<void> {
    if (reason || paying.current) return;
    paying.current = true;
    setStarting(true);
    try {
      const refused = await settled();
      if (refused.length > 0) throw new Error(refused.join(" "));
      await new Promise((drawn) => setTimeout(drawn)); // with what was saved
      if (isDearer(shown.current, price)) say(`It costs ${shown.current} now: press “${label}” again to pay that.`);
      else await onPay();
    } catch (error) {
      sayWhy(`“${label}” didn't start`, error);
    }
    paying.current = false;
    setStarting(false);
  }

  return (
    <Button
      size={size}
      busy={busy || starting}
      disabled={Boolean(reason)}
      title={typeof reason === "string" && reason ? reason : title}
      {...button}
      onClick={pay}
    >
      {label}
      <Price price={price} />
    </Button>
  );
}

/** What follows the words of a button that says what it costs. */
export function Price({ price }: { price: string }) {
  return (
    <span className={styles.price} data-free={price === "free" || undefined}>
      · {price}
    </span>
  );
}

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
      className={classes(styles.iconButton, className)}
    >
      <ButtonIcon className={styles.icon} />
    </button>
  );
}

type SegmentedProps<Value extends string> = {
  value: Value;
  options: readonly { value: NoInfer<Value>; label: string; title?: string }[];
  /** Hears every click, also one on the chosen option. */
  onChange(value: NoInfer<Value>): void;
  size?: "sm" | "md";
  /** What is chosen here, for who can't see what stands beside it. */
  name?: string;
  disabled?: boolean;
};

/** A row of buttons of which one is chosen. */
export function Segmented<Value extends string>({
  value,
  options,
  onChange,
  size = "md",
  name,
  disabled,
}: SegmentedProps<Value>) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a look of its own
    <div role="group" aria-label={name} className={styles.segmented} data-size={size}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === value}
          title={option.title}
          disabled={disabled}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </div>
  );
}
