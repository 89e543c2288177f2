/** The inputs for single values. Each shows what is stored and hands on what is meant, once it is. */
import { X } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { IconButton } from "../kit/buttons.tsx";
import { Checkbox, Select, useChoice } from "../kit/fields/choices.tsx";
import { stepped } from "../kit/fields/number-field.tsx";
import { areaCls, FieldNote, fieldCls } from "../kit/fields/text-fields.tsx";
import { type SaveAnswer, useDraft } from "../kit/fields/use-draft.ts";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprintState } from "../state/blueprint.ts";
import { type FormLevel, fieldError, parseFieldText, refOptions, SIDES, valueText } from "./field-values.ts";
import styles from "./form-fields.module.css";
import type { FieldSpec } from "./schema-fields.ts";

type FieldInputProps = {
  field: FieldSpec;
  value: unknown;
  /** Nothing takes the property away. */
  onSet(value: unknown): SaveAnswer;
  /** What holds while the property is absent, in place of the field's default. */
  inherited?: unknown;
  /** Several records are edited at once, and they differ here. */
  mixed?: boolean | undefined;
  /** Whose exits a field can name. */
  level?: FormLevel | undefined;
};

export function FieldInput(props: FieldInputProps) {
  const { field, value, onSet, inherited, mixed } = props;
  const { kind, label, help, optional } = field;
  const fallback = inherited ?? field.default;
  if (kind === "bool" && (!optional || fallback !== undefined || mixed)) {
    return (
      <IndeterminateBox
        label={label}
        title={help}
        {...(value !== undefined && optional && value === fallback && { note: "default" })}
        indeterminate={mixed}
        checked={Boolean(value ?? fallback)}
        onChange={onSet}
      />
    );
  }
  return (
    <Labelled field={field}>
      {kind === "bool" ? (
        <Choice
          {...props}
          value={value === undefined ? undefined : String(value)}
          options={YES_NO}
          onSet={(next) => onSet(next === undefined ? undefined : next === "true")}
        />
      ) : kind === "enum" || kind === "side" ? (
        <Choice {...props} options={optionsOf(field)} />
      ) : kind === "ref" ? (
        <RefInput {...props} />
      ) : kind === "color" ? (
        <ColourInput {...props} />
      ) : (
        <DraftInput {...props} placeholder={placeholderOf(props)} />
      )}
    </Labelled>
  );
}

/** A field's label, beside or above its input. */
function Labelled({ field: { label, help, kind }, children }: { field: FieldSpec; children: ReactNode }) {
  const Frame = kind === "color" ? "div" : "label"; // it has several inputs, and a click on its label would open one
  const isTall = kind === "longtext" || kind === "cond" || kind === "effects";
  return (
    <Frame className={styles.field} data-tall={isTall || undefined} data-wide={isTall || kind === "list" || undefined}>
      <span title={help} className={styles.label}>
        {label}
      </span>
      <span>{children}</span>
    </Frame>
  );
}

function placeholderOf({ field, inherited, mixed }: FieldInputProps): string {
  const { kind, optional } = field;
  const fallback = inherited ?? field.default;
  if (mixed) return "mixed";
  if (fallback === undefined && kind === "cond") return "always";
  if (fallback === undefined && kind === "effects") return 'give("key"); $door_open = true';
  const text = valueText(fallback);
  if (text) return `${text} (${inherited === undefined ? "default" : "inherited"})`;
  return optional ? "" : "required";
}

const FIXED = ["cond", "effects", "list"];

/** A value that is typed. What it can't be is said at once, and stays until it is put right. */
function DraftInput({ field, value, onSet, mixed, placeholder }: FieldInputProps & { placeholder: string }) {
  const { kind, optional, min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY } = field;
  const isArea = kind === "effects" || kind === "longtext";
  const stored = mixed ? "" : valueText(value);
  const { bind, type, problem, other } = useDraft({
    value: stored,
    accept(text) {
      const read = parseFieldText(field, text);
      if (!read.ok) return { problem: read.error };
      return read.value === undefined && !optional ? undefined : valueText(read.value);
    },
    onSave(text) {
      const read = parseFieldText(field, text);
      return read.ok ? onSet(read.value) : read.error;
    },
    ...(!isArea && { leaveKey: "enter", holdsKeys: true }),
  });
  const typed = bind.value !== stored && parseFieldText(field, bind.value);
  const wrong = problem ?? (typed && !typed.ok && bind.value.trim() ? typed.error : undefined);
  const look = {
    placeholder,
    ...bind,
    "aria-invalid": wrong !== undefined,
    spellCheck: !FIXED.includes(kind),
    "data-fixed": FIXED.includes(kind) || kind === "ref" || undefined,
  };
  return (
    <>
      {isArea ? (
        <textarea rows={2} {...look} className={areaCls} />
      ) : (
        <input
          type="text"
          {...look}
          className={fieldCls}
          onKeyDown={(event) => {
            const isNumber = (kind === "int" || kind === "number") && !bind.readOnly;
            const step = kind === "int" ? 1 : max - min <= 2 ? 0.05 : 0.5;
            const next = isNumber ? stepped(event, bind.value || placeholder, { min, max, step }) : undefined;
            if (next === undefined) bind.onKeyDown(event);
            else type(next);
          }}
        />
      )}
      <FieldNote problem={wrong} other={other} />
    </>
  );
}

/** No option is called so. */
const UNSET = "\u0000unset";
const MIXED = "\u0000mixed";

type Option = { value: string; label: string };
const YES_NO: readonly Option[] = [
  { value: "true", label: "yes" },
  { value: "false", label: "no" },
];

function optionsOf({ kind, optional, options = [] }: FieldSpec): Option[] {
  if (kind === "side") return SIDES.map((side) => ({ value: side, label: side || "never" }));
  return options
    .filter((option) => option || !optional)
    .map((option) => ({ value: option, label: option.replaceAll("_", " ") || "none" }));
}

type ChoiceProps = FieldInputProps & { options: readonly Option[]; none?: string };

/** A choice, also of nothing where that will do. What was chosen and is gone stays there to be seen. */
function Choice({ field, value, onSet, inherited, mixed, options, none = "unset" }: ChoiceProps) {
  const fallback = valueText(inherited ?? field.default);
  const unset = fallback ? `${fallback} (default)` : none;
  const isLost = typeof value === "string" && !mixed && !options.some((option) => option.value === value);
  return (
    <Select
      value={mixed ? MIXED : value === undefined ? UNSET : String(value)}
      options={[
        ...(mixed ? [{ value: MIXED, label: "mixed", disabled: true }] : []),
        ...(field.optional || value === undefined ? [{ value: UNSET, label: unset }] : []),
        ...options,
        ...(isLost ? [{ value, label: `${value} (missing)` }] : []),
      ]}
      onChange={(next) => onSet(next === UNSET ? undefined : next)}
    />
  );
}

/** Names something of the design. While there is nothing to choose from, its key can be written. */
function RefInput(props: FieldInputProps) {
  const design = useBlueprintState(({ project }) => project.design);
  const { field, level, mixed } = props;
  const options = refOptions(design, field.ref, level);
  if (options.length > 0 || field.ref === "exit") return <Choice {...props} options={options} none="none" />;
  return <DraftInput {...props} placeholder={mixed ? "mixed" : `a ${field.ref} key`} />;
}

function ColourInput(props: FieldInputProps) {
  const { field, value, onSet, inherited, mixed } = props;
  const readOnly = useReadOnly();
  const [problem, choose] = useChoice(field.label, onSet);
  const shown = valueText(value ?? inherited ?? field.default);
  return (
    <>
      <span className={styles.colour}>
        <ColourPicker
          label={field.label}
          value={fieldError(field, shown) || !shown ? "#000000" : shown}
          onSet={choose}
        />
        <span>
          <DraftInput {...props} placeholder={placeholderOf(props)} />
        </span>
        {field.optional && value !== undefined && !mixed && !readOnly && (
          <IconButton icon={X} label={`Clear ${field.label}`} onClick={() => void choose(undefined)} />
        )}
      </span>
      <FieldNote problem={problem} />
    </>
  );
}

type ColourPickerProps = { label: string; value: string; onSet(value: string): unknown };

/** The system's own colour well. It changes at every step of the pointer; only the colour on which it rests is meant. */
function ColourPicker({ label, value, onSet }: ColourPickerProps) {
  const [shown, set, flush] = useSettled(value, onSet);
  return (
    <input
      type="color"
      aria-label={label}
      disabled={useReadOnly()}
      value={shown}
      onChange={({ target }) => set(target.value)}
      onBlur={flush}
    />
  );
}

const SETTLE_MS = 300;
const RELEASE_MS = 2000;

/** A value that changes quickly under the hand and is handed on once it rests, or when `flush` says so. */
function useSettled<Value>(outside: Value, commit: (value: Value) => unknown) {
  const [draft, setDraft] = useState<{ value: Value }>();
  const base = useRef(outside);
  const unsent = useRef<{ value: Value }>(undefined);
  const timers = useRef<ReturnType<typeof setTimeout>[]>([]);
  const stop = () => timers.current.forEach(clearTimeout);

  const newest = useRef(commit);
  useEffect(() => {
    newest.current = commit;
  });

  function flush(): void {
    const next = unsent.current;
    if (!next) return;
    unsent.current = undefined;
    base.current = next.value;
    void newest.current(next.value);
  }
  function set(value: Value): void {
    stop();
    setDraft({ value });
    unsent.current = value === base.current ? undefined : { value };
    timers.current = [
      setTimeout(flush, SETTLE_MS),
      setTimeout(() => setDraft(undefined), RELEASE_MS), // it was refused, or somebody else has changed it
    ];
  }
  useEffect(() => {
    base.current = outside;
    if (!unsent.current) setDraft(undefined);
  }, [outside]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only once it goes
  useEffect(
    () => () => {
      stop();
      flush();
    },
    [],
  );
  return [draft ? draft.value : outside, set, flush] as const;
}

type IndeterminateBoxProps = Omit<Parameters<typeof Checkbox>[0], "ref"> & { indeterminate?: boolean | undefined };

function IndeterminateBox({ indeterminate = false, checked, ...box }: IndeterminateBoxProps) {
  const input = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (input.current) input.current.indeterminate = indeterminate;
  });
  return <Checkbox {...box} ref={input} checked={Boolean(checked) && !indeterminate} />;
}
