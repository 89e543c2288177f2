import { ChevronDown, ChevronRight } from "lucide-react";
import { useState } from "react";
import { round4 } from "../../shared/numbers.ts";
import { Checkbox } from "../kit/fields/choices.tsx";
import { ListField } from "../kit/fields/list-field.tsx";
import type { SaveAnswer } from "../kit/fields/use-draft.ts";
import { FieldInput } from "./field-input.tsx";
import { defaultsOf, type FormLevel, type FormRecord, isComplete, setIn } from "./field-values.ts";
import styles from "./form-fields.module.css";
import type { FieldSpec } from "./schema-fields.ts";

/** What a form changes, to be done to the record as it is when its turn comes: what else was changed there stays. */
export type FormChange = (live: FormRecord) => FormRecord;

type FormFieldsProps = {
  fields: readonly FieldSpec[];
  value: FormRecord;
  onChange(change: FormChange, key: string): SaveAnswer;
  /** What holds for a property that is absent, in place of its default. */
  inherited?: FormRecord;
  /** Labels stand beside the inputs, not above them. */
  inline?: boolean;
  /** Two fields beside each other, as in a row. */
  columns?: boolean;
  /** The keys of fields that aren't shown: for a page that has an editor of its own for them. */
  hide?: readonly string[];
  /** The level that the record belongs to, if any: it has the exits that a field can name. */
  level?: FormLevel | undefined;
};

/** The fields of a record. What is changed goes to whoever shows them, which saves it. */
export function FormFields({
  fields,
  value,
  onChange,
  inherited = {},
  inline,
  columns,
  hide = [],
  level,
}: FormFieldsProps) {
  return (
    <div className={styles.fields} data-inline={(inline && !columns) || undefined} data-columns={columns || undefined}>
      {fields
        .filter(({ key }) => !hide.includes(key))
        .map((field) => {
          const { key, kind } = field;
          const change = (next: (live: unknown) => unknown) =>
            onChange((live) => setIn(live, key, next(live[key])), key);
          const nested = { field, level, onChange: change };
          if (kind === "object") return <ObjectField key={key} {...nested} value={value[key] as FormRecord} />;
          if (kind === "rows") return <RowsField key={key} {...nested} value={value[key] as readonly FormRecord[]} />;
          return (
            <FieldInput
              key={key}
              field={field}
              value={value[key]}
              inherited={inherited[key]}
              level={level}
              onSet={(next) => change(() => next)}
            />
          );
        })}
    </div>
  );
}

type NestedProps<Value> = {
  field: FieldSpec;
  value: Value | undefined;
  onChange(change: (live: unknown) => unknown): SaveAnswer;
  level: FormLevel | undefined;
};

function ObjectField({ field, value, onChange, level }: NestedProps<FormRecord>) {
  const { label, help, optional, fields = [] } = field;
  /** It stays here until it has all that it can't be without, since the design would refuse it. */
  const [begun, setBegun] = useState<FormRecord>();
  if (value && begun) setBegun(undefined);
  const record = value ?? begun;

  function change(next: FormChange): SaveAnswer {
    if (value) return onChange((live) => next((live ?? value) as FormRecord));
    const started = next(begun ?? {});
    setBegun(started);
    return isComplete(fields, started) ? onChange(() => started) : undefined;
  }
  function toggle(isOn: boolean): SaveAnswer {
    if (isOn) return change(() => defaultsOf(fields));
    setBegun(undefined);
    return value && onChange(() => undefined);
  }
  return (
    <div className={styles.box}>
      {optional ? (
        <Checkbox label={label} title={help} checked={record !== undefined} onChange={toggle} />
      ) : (
        <h4 title={help}>{label}</h4>
      )}
      {(record || !optional) && fields.length > 0 && (
        <FormFields inline fields={fields} value={record ?? {}} level={level} onChange={change} />
      )}
    </div>
  );
}

const NO_ROWS: readonly FormRecord[] = [];

function RowsField({ field, value = NO_ROWS, onChange, level }: NestedProps<readonly FormRecord[]>) {
  const { label, help, optional, fields = [] } = field;
  return (
    <div className={styles.box}>
      <ListField<FormRecord>
        label={label}
        help={help}
        items={value}
        onChange={(change) =>
          onChange((live) => {
            const rows = change((live ?? NO_ROWS) as readonly FormRecord[]);
            return rows.length === 0 && optional ? undefined : rows;
          })
        }
        create={() => defaultsOf(fields)}
        isComplete={(row) => isComplete(fields, row)}
      >
        {(row, set) => <Row fields={fields} value={row} level={level} onChange={set} />}
      </ListField>
    </div>
  );
}

/** A row tells what is in it, and has its fields only while it is open: a move has hundreds of them. */
function Row({ fields, value, ...form }: Pick<FormFieldsProps, "fields" | "value" | "level" | "onChange">) {
  const [isOpen, setOpen] = useState(!isComplete(fields, value));
  const Arrow = isOpen ? ChevronDown : ChevronRight;
  const text = summaryOf(fields, value);
  return (
    <div className={styles.row}>
      <button
        type="button"
        className={styles.summary}
        aria-expanded={isOpen}
        title={text}
        onClick={() => setOpen(!isOpen)}
      >
        <Arrow />
        <span>{text || "New"}</span>
      </button>
      {isOpen && <FormFields columns fields={fields} value={value} {...form} />}
    </div>
  );
}

function summaryOf(fields: readonly FieldSpec[], record: FormRecord): string {
  const told = fields.flatMap(({ key, kind, label }) => {
    const value = record[key];
    if (value === undefined || kind === "object") return [];
    if (kind === "rows") return [`${(value as unknown[]).length} ${label.toLowerCase()}`];
    if (kind === "enum" || kind === "text") return [String(value).replaceAll("_", " ") || "none"];
    return [`${label.toLowerCase()} ${typeof value === "number" ? round4(value) : value}`];
  });
  return told.join(" · ");
}
