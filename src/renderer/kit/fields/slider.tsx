import type { ComponentProps } from "react";
import { classes } from "../classes.ts";
import { useReadOnly } from "../read-only.ts";
import { numberText } from "./number-field.tsx";
import styles from "./slider.module.css";
import { FieldNote } from "./text-fields.tsx";
import { type SaveAnswer, useDraft } from "./use-draft.ts";

type SliderProps = Omit<ComponentProps<"input">, "value" | "onChange" | "type"> & {
  label: string;
  value: number;
  onSave(value: number): SaveAnswer;
  /** How the number reads. With it, the label and the number stand over the slider. */
  format?(value: number): string;
};

/** A number that is felt rather than typed. It is saved when it is let go. */
export function Slider({ label, value, onSave, format, className, ...input }: SliderProps) {
  const readOnly = useReadOnly();
  const { bind, ...state } = useDraft({ value: numberText(value), onSave: (text) => onSave(Number(text)) });
  const save = () => bind.onBlur();
  const shown = Number(bind.value);
  return (
    <span className={classes(styles.frame, className)}>
      {format && (
        <span className={styles.words}>
          {label}
          <span>{format(shown)}</span>
        </span>
      )}
      <input
        {...input}
        type="range"
        aria-label={label}
        aria-valuetext={format?.(shown)}
        disabled={readOnly}
        value={bind.value}
        onChange={bind.onChange}
        onFocus={bind.onFocus}
        onPointerUp={save}
        onKeyUp={save}
        onBlur={save}
      />
      <FieldNote {...state} />
    </span>
  );
}
