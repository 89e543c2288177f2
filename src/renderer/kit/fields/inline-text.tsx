import type { ComponentProps } from "react";
import { classes } from "../classes.ts";
import styles from "./inline-text.module.css";
import { NotSaved } from "./not-saved.tsx";
import { type SaveAnswer, useDraft } from "./use-draft.ts";

type InlineTextProps = Omit<ComponentProps<"input">, "value" | "onChange"> & {
  value: string;
  onSave(text: string): SaveAnswer;
};

/** One line that reads as plain text and is edited in place. It is never left empty. */
export function InlineText({ value, onSave, className, ...input }: InlineTextProps) {
  const { bind, problem } = useDraft({
    value,
    onSave,
    accept: (text) => text.trim() || undefined,
    leaveKey: "enter",
  });
  return (
    <span className={styles.frame}>
      <input type="text" {...input} {...bind} className={classes(styles.input, className)} />
      <NotSaved problem={problem} floating />
    </span>
  );
}
