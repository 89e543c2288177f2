import type { ComponentProps } from "react";
import { classes } from "../classes.ts";
import { fieldCls } from "./look.ts";
import { NotSaved } from "./not-saved.tsx";
import { type SaveAnswer, useDraft } from "./use-draft.ts";

type TextInputProps = Omit<ComponentProps<"input">, "value" | "onChange"> & {
  value: string;
  onSave(text: string): SaveAnswer;
};

/** A one-line field. It saves its trimmed text when it is left, and Enter leaves it. */
export function TextInput({ value, onSave, required, className, ...input }: TextInputProps) {
  const { bind, problem } = useDraft({
    value,
    onSave,
    accept: (text) => (required ? text.trim() || undefined : text.trim()),
    leaveKey: "enter",
    holdsKeys: true,
  });
  return (
    <>
      <input type="text" {...input} {...bind} className={classes(fieldCls, className)} />
      <NotSaved problem={problem} />
    </>
  );
}
