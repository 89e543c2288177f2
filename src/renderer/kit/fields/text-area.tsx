import type { ComponentProps } from "react";
import { classes } from "../classes.ts";
import { areaCls } from "./look.ts";
import { NotSaved } from "./not-saved.tsx";
import styles from "./text-area.module.css";
import { type DraftOptions, type SaveAnswer, useDraft } from "./use-draft.ts";

type TextAreaProps = Omit<ComponentProps<"textarea">, "value" | "onChange"> & {
  value: string;
  onSave(text: string): SaveAnswer;
};

/** Several lines of text, saved when the field is left. It can be made higher. */
export function TextArea(props: TextAreaProps) {
  return <Area {...props} className={classes(styles.resizable, props.className)} />;
}

/** Several lines of text in a fixed place: Ctrl+Enter or Cmd+Enter leaves it, and no key gets out of it. */
export function TextBox(props: TextAreaProps) {
  return <Area {...props} className={classes(styles.fixed, props.className)} leaveKey="mod+enter" holdsKeys />;
}

function Area({
  value,
  onSave,
  leaveKey,
  holdsKeys,
  className,
  rows = 3,
  ...area
}: TextAreaProps & Pick<DraftOptions, "leaveKey" | "holdsKeys">) {
  const { bind, problem } = useDraft({ value, onSave, leaveKey, holdsKeys });
  return (
    <>
      <textarea rows={rows} {...area} {...bind} className={classes(areaCls, className)} />
      <NotSaved problem={problem} />
    </>
  );
}
