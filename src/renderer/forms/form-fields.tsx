import { ChevronDown, ChevronRight, Plus, X } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { Button, IconButton } from "../kit/buttons.tsx";
import { Checkbox, NativeSelect } from "../kit/fields/choices.tsx";
import { NumberField } from "../kit/fields/number-field.tsx";
import { TextArea, TextInput } from "../kit/fields/text-fields.tsx";
import type { SaveAnswer } from "../kit/fields/use-draft.ts";
import { useReadOnly } from "../kit/read-only.ts";
import styles from "./form-fields.module.css";
import { defaultsOf, type FieldSpec, type FormRecord, isComplete, setIn } from "./schema-fields.ts";

type FormFieldsProps = {
  fields: readonly FieldSpec[];
  value: FormRecord;
  /** Gets the whole record, with one property changed. */
  onChange(value: FormRecord): SaveAnswer;
  /** Two beside each other, as in a row. */
  columns?: boolean;
};

/** The fields of a record. What is changed goes to whoever shows them, which saves it. */
export function FormFields({ fields, value, onChange, columns }: FormFieldsProps) {
  return (
    <div className={styles.fields} data-columns={columns || undefined}>
      {fields.map((field) => (
        <FieldInput
          key={field.key}
          field={field}
          value={value[field.key]}
          onChange={(next) => onChange(setIn(value, field.key, next))}
        />
      ))}
    </div>
  );
}

type FieldInputProps = {
  field: FieldSpec;
  value: unknown;
  /** Nothing takes the property away. */
  onChange(value: unknown): SaveAnswer;
};

function FieldInput({ field, value, onChange }: FieldInputProps) {
  const { kind, label, help, optional, min, max, maxLength, empty = "none" } = field;
  const preset = field.default;
  const placeholder = preset === undefined || preset === "" ? (optional ? "" : "required") : `${preset} (default)`;
  switch (kind) {
    case "object":
      return <ObjectField field={field} value={value} onChange={onChange} />;
    case "rows":
      return <RowsField field={field} value={value} onChange={onChange} />;
    case "bool":
      if (optional && preset === undefined) {
        return (
          <Labelled field={field}>
            <NativeSelect
              value={value === undefined ? "" : String(value)}
              onChange={({ target }) => void onChange(target.value === "" ? undefined : target.value === "true")}
            >
              <option value="">unset</option>
              <option value="true">yes</option>
              <option value="false">no</option>
            </NativeSelect>
          </Labelled>
        );
      }
      return <Checkbox label={label} title={help} checked={Boolean(value ?? preset)} onChange={onChange} />;
    case "enum": {
      const unset = preset === undefined ? "unset" : `${preset} (default)`;
      const isNone = (option: string) => option === "";
      return (
        <Labelled field={field}>
          <NativeSelect
            value={value === undefined ? UNSET : String(value)}
            onChange={({ target }) => void onChange(target.value === UNSET ? undefined : target.value)}
          >
            {(optional || value === undefined) && <option value={UNSET}>{unset}</option>}
            {field.options
              ?.filter((option) => !optional || !isNone(option))
              .map((option) => (
                <option key={option} value={option}>
                  {isNone(option) ? empty : option.replaceAll("_", " ")}
                </option>
              ))}
          </NativeSelect>
        </Labelled>
      );
    }
    case "color":
      return <ColourField field={field} value={value} onChange={onChange} />;
    case "int":
    case "number":
      return (
        <Labelled field={field}>
          <NumberField
            value={value as number | undefined}
            step={kind === "int" ? 1 : (max ?? 10) - (min ?? 0) <= 2 ? 0.05 : 0.5}
            required={!optional}
            placeholder={placeholder}
            onSave={onChange}
            {...{ min, max }}
          />
        </Labelled>
      );
    case "longtext":
      return (
        <Labelled field={field}>
          <TextArea
            rows={2}
            value={String(value ?? "")}
            placeholder={placeholder}
            maxLength={maxLength}
            onSave={(text) => onChange(text || undefined)}
          />
        </Labelled>
      );
    default:
      return (
        <Labelled field={field}>
          <TextInput
            value={String(value ?? "")}
            placeholder={placeholder}
            maxLength={maxLength}
            savesWhole
            required={!optional}
            onSave={(text) => onChange(text || undefined)}
          />
        </Labelled>
      );
  }
}

/** No option is called so. */
const UNSET = "\u0000";

function Labelled({ field: { label, help }, children }: { field: FieldSpec; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is the child
    <label className={styles.field}>
      <span title={help} className={styles.label}>
        {label}
      </span>
      <span>{children}</span>
    </label>
  );
}

const SETTLE_MS = 300;

function ColourField({ field, value, onChange }: FieldInputProps) {
  const readOnly = useReadOnly();
  const sending = useRef<ReturnType<typeof setTimeout>>(undefined);
  const colour = typeof value === "string" ? value : undefined;
  useEffect(() => () => clearTimeout(sending.current), []);
  return (
    <Labelled field={field}>
      <span className={styles.colour}>
        <input
          key={colour}
          type="color"
          aria-label={field.label}
          disabled={readOnly}
          defaultValue={colour ?? "#000000"}
          // It changes at every step of the pointer across the colours; only the one on which it rests is meant.
          onInput={({ currentTarget }) => {
            clearTimeout(sending.current);
            const picked = currentTarget.value;
            sending.current = setTimeout(() => void onChange(picked), SETTLE_MS);
          }}
        />
        <TextInput
          value={colour ?? ""}
          savesWhole
          placeholder="unset"
          onSave={(text) =>
            text && !/^#[0-9a-f]{6}$/i.test(text) ? "a hex colour like #7ac74f" : onChange(text || undefined)
          }
        />
        {field.optional && colour && !readOnly && (
          <IconButton icon={X} label={`Clear ${field.label}`} onClick={() => void onChange(undefined)} />
        )}
      </span>
    </Labelled>
  );
}

/**
 * A record that has only begun: it stays here until it has all that it can't be without, since the design would refuse it.
 */
function useBegun(fields: readonly FieldSpec[], finish: (record: FormRecord) => SaveAnswer) {
  const [begun, setBegun] = useState<FormRecord>();
  function change(record: FormRecord): SaveAnswer {
    if (!isComplete(fields, record)) return setBegun(record);
    setBegun(undefined);
    return finish(record);
  }
  return { begun, change, start: () => change(defaultsOf(fields)), drop: () => setBegun(undefined) };
}

function ObjectField({ field, value, onChange }: FieldInputProps) {
  const { label, help, optional, fields = [] } = field;
  const { begun, change, start, drop } = useBegun(fields, onChange);
  const record = (value ?? begun) as FormRecord | undefined;
  const toggle = (isOn: boolean): SaveAnswer => {
    if (isOn) return start();
    drop();
    return value === undefined ? undefined : onChange(undefined);
  };
  return (
    <div className={styles.box}>
      {optional ? (
        <Checkbox label={label} title={help} checked={record !== undefined} onChange={toggle} />
      ) : (
        <h4 title={help} className={styles.title}>
          {label}
        </h4>
      )}
      {(record || !optional) && <FormFields fields={fields} value={record ?? {}} onChange={change} />}
    </div>
  );
}

function RowsField({ field, value, onChange }: FieldInputProps) {
  const { label, help, optional, fields = [] } = field;
  const rows = (value ?? []) as readonly FormRecord[];
  const { begun, change, start, drop } = useBegun(fields, (row) => onChange([...rows, row]));
  const readOnly = useReadOnly();
  const set = (next: readonly FormRecord[]) => onChange(next.length === 0 && optional ? undefined : next);
  return (
    <div className={styles.box}>
      <header>
        <h4 title={help} className={styles.title}>
          {label} <span>{rows.length}</span>
        </h4>
        {!readOnly && (
          <Button size="xs" variant="ghost" icon={Plus} disabled={begun !== undefined} onClick={() => void start()}>
            Add
          </Button>
        )}
      </header>
      {rows.map((row, index) => (
        <Row
          // biome-ignore lint/suspicious/noArrayIndexKey: rows have no names of their own
          key={index}
          number={index + 1}
          fields={fields}
          value={row}
          onChange={(next) => set(rows.map((one, i) => (i === index ? next : one)))}
          onRemove={() => void set(rows.filter((_, i) => i !== index))}
        />
      ))}
      {begun && <Row isNew number={rows.length + 1} fields={fields} value={begun} onChange={change} onRemove={drop} />}
    </div>
  );
}

type RowProps = Omit<FormFieldsProps, "columns"> & { number: number; isNew?: boolean; onRemove(): void };

/** A row tells what is in it, and has its fields only while it is open: a move has hundreds of them. */
function Row({ number, isNew = false, onRemove, fields, value, onChange }: RowProps) {
  const [isOpen, setOpen] = useState(isNew);
  const readOnly = useReadOnly();
  const Arrow = isOpen ? ChevronDown : ChevronRight;
  const text = summaryOf(fields, value);
  return (
    <div data-item className={styles.row}>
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
      {!readOnly && <IconButton size="xs" icon={X} label={`Remove row ${number}`} onClick={onRemove} />}
      {isOpen && (
        <div className={styles.inside}>
          <FormFields fields={fields} value={value} onChange={onChange} columns />
        </div>
      )}
    </div>
  );
}

function summaryOf(fields: readonly FieldSpec[], record: FormRecord): string {
  const told = fields.flatMap(({ key, kind, label, empty = "none" }) => {
    const value = record[key];
    if (value === undefined || kind === "object") return [];
    if (kind === "rows") return [`${(value as unknown[]).length} ${label.toLowerCase()}`];
    if (kind === "enum" || kind === "text") return [value === "" ? empty : String(value).replaceAll("_", " ")];
    return [`${label.toLowerCase()} ${value}`];
  });
  return told.join(" · ");
}
