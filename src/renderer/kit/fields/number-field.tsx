import { type ComponentProps, type KeyboardEvent, useEffect, useEffectEvent } from "react";
import { clamp } from "../../../shared/numbers.ts";
import { classes } from "../classes.ts";
import styles from "./number-field.module.css";
import { FieldNote, fieldCls } from "./text-fields.tsx";
import { type SaveAnswer, useDraft } from "./use-draft.ts";

type NumberFieldProps = Omit<ComponentProps<"input">, "value" | "onChange" | "min" | "max" | "step" | "type"> & {
  /** Nothing when none is set: then the placeholder says which number holds instead. */
  value: number | undefined;
  /** Nothing when the user has emptied the field. */
  onSave(value: number | undefined): SaveAnswer;
  /** Told of the number in the field while it is typed or stepped, before it is saved. */
  onDraft?(value: number | undefined): void;
  min?: number;
  max?: number;
  /** What the up and down keys add; with Shift ten times as much. A whole step allows whole numbers only. */
  step?: number;
  /** Stands behind the number: "cells", "px". */
  unit?: string;
  /** A number has to stand here: an emptied field isn't saved. */
  required?: boolean;
};

/** A number. What can't be taken stays in the field, with the reason. */
export function NumberField({
  value,
  onSave,
  onDraft,
  min = Number.NEGATIVE_INFINITY,
  max = Number.POSITIVE_INFINITY,
  step = 1,
  unit,
  required,
  className,
  ...input
}: NumberFieldProps) {
  const rules = { min, max, step, unit, required };
  const { bind, type, ...state } = useDraft({
    value: numberText(value),
    onSave: (text) => onSave(text === "" ? undefined : Number(text)),
    accept: (text) => readNumber(text, rules),
    leaveKey: "enter",
    holdsKeys: true,
  });

  const text = readNumber(bind.value, rules);
  const number = typeof text === "string" && text ? Number(text) : undefined;
  const tell = useEffectEvent(() => onDraft?.(number));
  // biome-ignore lint/correctness/useExhaustiveDependencies: at every new number
  useEffect(() => tell(), [number]);

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>): void {
    const next = bind.readOnly ? undefined : stepped(event, bind.value || input.placeholder, rules);
    if (next === undefined) bind.onKeyDown(event);
    else type(next);
  }

  return (
    <>
      <span className={styles.frame}>
        <input
          type="text"
          inputMode="decimal"
          spellCheck={false}
          {...input}
          {...bind}
          dir="ltr"
          onKeyDown={onKeyDown}
          className={classes(fieldCls, styles.number, className)}
        />
        {unit && <span className={styles.unit}>{unit}</span>}
      </span>
      <FieldNote {...state} />
    </>
  );
}

/** The number to which an up or down key leads; nothing for other keys. */
export function stepped(
  event: KeyboardEvent,
  text: string | undefined,
  { min, max, step }: { min: number; max: number; step: number },
): string | undefined {
  const way = { ArrowUp: 1, ArrowDown: -1 }[event.key];
  const from = Number(text?.replace(/ .*/, "") || 0); // a placeholder says more than the number
  if (way === undefined || Number.isNaN(from)) return undefined;
  event.preventDefault();
  event.stopPropagation();
  return numberText(clamp(from + way * step * (event.shiftKey ? 10 : 1), min, max));
}

/** A number as people write it: without the crumbs that sums of fractions leave. */
export function numberText(value: number | undefined): string {
  return value === undefined ? "" : String(Number(value.toPrecision(12)));
}

type NumberRules = Required<Pick<NumberFieldProps, "step">> &
  Pick<NumberFieldProps, "unit" | "required"> & { min: number; max: number };

/** A typed text with the digits that programs read: Japanese keyboards type wide ones, Arabic and Persian ones their own. */
export function plainDigits(typed: string): string {
  return typed
    .normalize("NFKC")
    .replace(/[٠-٩۰-۹]/g, (digit) => `${digit.charCodeAt(0) % 16}`)
    .replace("٫", ".")
    .trim();
}

/** What a typed text means as a number, in the form in which it is kept. */
function readNumber(typed: string, { min, max, step, unit, required }: NumberRules): string | { problem: string } {
  const text = plainDigits(typed);
  if (text === "" && !required) return "";
  const number = Number(text);
  if (text === "" || !Number.isFinite(number)) return { problem: "write it like 1.5 or 1000" };
  const value = Number.isInteger(step) ? Math.round(number) : number;
  if (value >= min && value <= max) return numberText(value);
  const ends = Number.isFinite(min)
    ? Number.isFinite(max)
      ? `${numberText(min)} to ${numberText(max)}`
      : `at least ${numberText(min)}`
    : `at most ${numberText(max)}`;
  return { problem: unit ? `${ends} ${unit}` : ends };
}
