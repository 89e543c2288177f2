import { Button, type ButtonProps } from "./button.tsx";
import styles from "./priced-button.module.css";

type PricedButtonProps = Omit<ButtonProps, "children"> & {
  label: string;
  /** What pressing it costs, as the studio writes prices: "free" or, say, "~4¢". */
  price: string;
};

/** A button that says what it costs: "Draw concept · ~4¢". */
export function PricedButton({ label, price, size = "sm", ...button }: PricedButtonProps) {
  return (
    <Button size={size} {...button}>
      {label}
      <span className={styles.price} data-free={price === "free" || undefined}>
        · {price}
      </span>
    </Button>
  );
}
