/** The values behind a form's fields: how they read, what a typed text means, and what a new record begins with. */
import type { Design } from "../../shared/design/design.ts";
import { formatOf } from "../../shared/design/node-facts.ts";
import { plainDigits } from "../kit/fields/number-field.tsx";
import type { FieldSpec } from "./schema-fields.ts";

/**
 * Read-only, so a change is made by building a copy, as setIn does. The values stay unknown
 * because only the FieldSpec says what each one should be.
 */
export type FormRecord = Readonly<Record<string, unknown>>;

export const SIDES = ["", "left", "right", "top", "bottom"];

/** Why a field can't take a value. Whether one that is absent is missed is for the design to say. */
export function fieldError(field: FieldSpec, value: unknown): string | undefined {
  const { kind, options = [], min, max, maxLength } = field;
  // An absent or empty value passes for every kind, even an enum that doesn't list it. The cases
  // below can therefore count on having something to check.
  if (value === undefined || value === null || value === "") return undefined;
  switch (kind) {
    case "int":
    case "number":
      // NaN is of type number too, so the finite check is what catches text that didn't parse:
      // "1e" becomes NaN in parseFieldText and gets this message.
      if (typeof value !== "number" || !Number.isFinite(value)) return "should be a number";
      if (kind === "int" && !Number.isInteger(value)) return "should be a whole number";
      if (min !== undefined && value < min) return `at least ${min}`;
      return max !== undefined && value > max ? `at most ${max}` : undefined;
    case "enum":
      // The empty option is valid but has nothing to show, so the message leaves it out: ["",
      // "in", "out"] reads "one of in, out".
      return options.some((option) => option === value) ? undefined : `one of ${options.filter(Boolean).join(", ")}`;
    case "side":
      return SIDES.some((side) => side === value) ? undefined : "left, right, top, bottom or empty";
    case "color":
      return /^#[0-9a-f]{6}$/i.test(String(value)) ? undefined : "a hex colour like #7ac74f";
    case "bool":
      return typeof value === "boolean" ? undefined : "should be true or false";
    case "list":
    case "rows":
      return Array.isArray(value) ? undefined : "should be a list";
    default:
      if (typeof value !== "string") {
        return kind === "cond" ? "should be a condition" : kind === "effects" ? "should be effects" : "should be text";
      }
      return maxLength !== undefined && value.length > maxLength ? `at most ${maxLength} characters` : undefined;
  }
}

/** Without a value the property is taken away. */
type ParsedText = { ok: true; value?: unknown } | { ok: false; error: string };

/**
 * Success with a value sets the property, success without one removes it, and a failure carries
 * the message to show. Lists, booleans, conditions and effects return from their own case; the
 * other kinds go on to fieldError.
 */
export function parseFieldText(field: FieldSpec, typed: string): ParsedText {
  const text = typed.trim();
  let value: unknown;
  switch (field.kind) {
    case "int":
    case "number": {
      const number = Number(plainDigits(text));
      // Number("") is 0, so empty text is caught first, or clearing a field would store a zero. An
      // int is rounded, "2.5" to 3, while NaN stays NaN through Math.round and is refused below.
      value = text === "" ? undefined : field.kind === "int" ? Math.round(number) : number;
      break;
    }
    case "list": {
      // An item that is blank after trimming becomes an empty array, which flatMap drops: " a,
      // ,b," gives ["a", "b"].
      const items = typed.split(",").flatMap((item) => item.trim() || []);
      return items.length > 0 ? { ok: true, value: items } : { ok: true };
    }
    case "bool":
      return text === "true" || text === "false"
        ? { ok: true, value: text === "true" }
        : { ok: false, error: "true or false" };
    case "cond":
    case "effects":
      // Kept exactly as typed, spaces included, and without a look at its syntax.
      return typed ? { ok: true, value: typed } : { ok: true };
    case "longtext":
      // Text of nothing but white space counts as empty; otherwise the untrimmed text is kept,
      // with its line breaks.
      value = text && typed;
      break;
    default:
      value = text;
  }
  const error = fieldError(field, value);
  if (error) return { ok: false, error };
  // Compared with undefined and "" rather than tested for truth, so that a typed 0 is still a
  // value.
  return value === undefined || value === "" ? { ok: true } : { ok: true, value };
}

/**
 * Lists are written the way parseFieldText reads them, and null or undefined becomes empty text.
 */
export function valueText(value: unknown): string {
  return Array.isArray(value) ? value.join(", ") : String(value ?? "");
}

/** What a new row, or an object that is switched on, begins with. */
export function defaultsOf(fields: readonly FieldSpec[]): FormRecord {
  return Object.fromEntries(
    fields.flatMap((field): [string, unknown][] => {
      // Cloned, so that two records never share one default array or object and a change in one
      // can't reach the other.
      if (field.default !== undefined) return [[field.key, structuredClone(field.default)]];
      // A required object is built from its own fields, an optional one stays absent. Any other
      // field without a default is left out too, and isComplete then finds it missing if it is
      // required.
      return field.kind === "object" && !field.optional ? [[field.key, defaultsOf(field.fields ?? [])]] : [];
    }),
  );
}

/** Whether everything is there that a record can't be without. */
export function isComplete(fields: readonly FieldSpec[], record: FormRecord): boolean {
  return fields.every(({ key, optional, kind, fields: inner }) => {
    const value = record[key];
    if (value === undefined) return optional;
    // An optional object may be absent, but once it is there it needs its own required fields.
    // Only presence is checked, not whether a value is valid.
    return kind !== "object" || isComplete(inner ?? [], value as FormRecord);
  });
}

/** A copy with a value set, or taken away. */
export function setIn(record: FormRecord, key: string, value: unknown): FormRecord {
  // The key itself goes, rather than staying with undefined in it, so the property is really
  // absent from the copy.
  const { [key]: _, ...others } = record;
  return value === undefined ? others : { ...record, [key]: value };
}

/** What a form has to know of a level to offer its exits. */
export type FormLevel = { exits: readonly { id: string; label?: string; kind: string }[] };

/** What a `ref` can name. */
export function refOptions(
  design: Pick<Design, "board" | "characters" | "sounds">,
  ref: FieldSpec["ref"],
  level?: FormLevel,
): { value: string; label: string }[] {
  // The key is added when the name differs from it, which tells apart two entries of the same
  // name.
  const named = ({ key, name }: { key: string; name?: string }) => ({
    value: key,
    label: name && name !== key ? `${name} (${key})` : key,
  });
  switch (ref) {
    case "exit":
      return (level?.exits ?? []).map(({ id, label, kind }) => ({
        value: id,
        label: label ? `${id} · ${label}` : `${id} (${kind})`,
      }));
    case "character":
      return design.characters.map(named);
    case "sound":
      return design.sounds.map(named);
    case "node":
      return design.board.map(({ id, name }) => ({ value: id, label: name }));
    case "tile":
      return design.board
        .filter((node) => formatOf(node) === "tile")
        .map(({ id, name, terrain }) => ({ value: id, label: terrain ? `${name} (terrain sheet)` : name }));
    default:
      return [];
  }
}
