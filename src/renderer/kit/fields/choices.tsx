import { ChevronDown } from "lucide-react";
import { type ComponentProps, useState } from "react";
import { grouped } from "../../../shared/design/lookup.ts";
import { classes } from "../classes.ts";
import { useReadOnly } from "../read-only.ts";
import styles from "./choices.module.css";
import { FieldNote, fieldCls } from "./text-fields.tsx";
import { answerOf, type SaveAnswer } from "./use-draft.ts";

/** A native drop-down that fills its place. Its children are its options. */
export function NativeSelect({ className, disabled, ...select }: ComponentProps<"select">) {
  const readOnly = useReadOnly();
  return (
    <span className={styles.frame}>
      <select {...select} disabled={disabled || readOnly} className={classes(fieldCls, styles.select, className)} />
      <ChevronDown className={styles.chevron} />
    </span>
  );
}

type SelectOption = {
  value: string;
  label: string;
  group?: string;
  disabled?: boolean;
};

type SelectProps = {
  value: string;
  options: readonly SelectOption[];
  onChange(value: string): SaveAnswer;
  title?: string;
  /** What it is, where no label says so. */
  "aria-label"?: string;
};

/** A choice has no draft that could keep it: when it is refused, the old one stands there again, with the reason. */
export function useChoice<Value>(label: string | undefined, onChange: (value: Value) => SaveAnswer) {
  const [problem, setProblem] = useState<string>();
  async function choose(value: Value): Promise<void> {
    setProblem(undefined);
    setProblem(await answerOf(label ?? String(value), () => onChange(value)));
  }
  return [problem, choose] as const;
}

/** A drop-down over a list of options, which can stand in named groups. */
export function Select({ options, onChange, ...select }: SelectProps) {
  const [problem, choose] = useChoice(select.title, onChange);
  const groups = grouped(options.map((option) => [option.group ?? "", option] as const));
  return (
    <>
      <NativeSelect {...select} onChange={(event) => void choose(event.target.value)}>
        {[...groups].map(([group, members]) => {
          const items = members.map((option) => (
            <option key={option.value} value={option.value} disabled={option.disabled}>
              {option.label}
            </option>
          ));
          return group ? (
            <optgroup key={group} label={group}>
              {items}
            </optgroup>
          ) : (
            items
          );
        })}
      </NativeSelect>
      <FieldNote problem={problem} />
    </>
  );
}

type CheckboxProps = Omit<ComponentProps<"input">, "type" | "onChange"> & {
  label: string;
  /** What is said beside it in a fainter tone. */
  note?: string;
  onChange(checked: boolean): SaveAnswer;
};

/** It stands for something of the game: one that only changes what is seen is never disabled, and says so. */
export function Checkbox({ label, note, title, onChange, ...input }: CheckboxProps) {
  const [problem, choose] = useChoice(label, onChange);
  const readOnly = useReadOnly();
  return (
    <>
      <label className={styles.check} title={title}>
        <input disabled={readOnly} {...input} type="checkbox" onChange={({ target }) => void choose(target.checked)} />
        <span>
          {label}
          {note && <span className={styles.note}> {note}</span>}
        </span>
      </label>
      <FieldNote problem={problem} />
    </>
  );
}
