import styles from "./segmented.module.css";

type SegmentedProps<Value extends string> = {
  value: Value;
  options: readonly { value: NoInfer<Value>; label: string; title?: string }[];
  /** Hears every click, also one on the chosen option. */
  onChange(value: NoInfer<Value>): void;
  size?: "sm" | "md";
};

/** A row of buttons of which one is chosen. */
export function Segmented<Value extends string>({ value, options, onChange, size = "md" }: SegmentedProps<Value>) {
  return (
    <div className={styles.row} data-size={size}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          className={styles.option}
          aria-pressed={option.value === value}
          title={option.title}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </div>
  );
}
