/**
 * Forms made from the schemas that check a design. A schema says which fields there are, what they take and, in its
 * descriptions, what they mean: so a form has no list of its own that could fall behind.
 */
import { z } from "zod";
import { Hex } from "../../shared/design/records/primitives.ts";
import { CAPABILITIES } from "../../shared/rig/capabilities.ts";

export type FieldKind = "text" | "longtext" | "int" | "number" | "bool" | "enum" | "color" | "rows" | "object";

/** One field of a form. */
export type FieldSpec = {
  /** The property of the record that it shows and sets. */
  key: string;
  kind: FieldKind;
  label: string;
  help?: string | undefined;
  /** The property may be absent. */
  optional: boolean;
  /** What holds when it is. */
  default?: unknown;
  maxLength?: number | undefined;
  min?: number | undefined;
  max?: number | undefined;
  /** Of an enum. */
  options?: readonly string[];
  /** What its empty text stands for. */
  empty?: string;
  /** Of an object, or of each row. */
  fields?: readonly FieldSpec[];
};

/** What a form says differently from the schema. */
export type FieldHint = Partial<FieldSpec>;

export type FormRecord = Readonly<Record<string, unknown>>;

type Node = z.core.$ZodType;
const LONG_TEXT = 300;

/** The schema inside the wrappers that only say whether a value may be absent, and what it is then. */
function unwrapped(schema: Node): { node: Node; optional: boolean; default?: unknown; description?: string } {
  let node = schema;
  let optional = false;
  let preset: { default?: unknown } = {};
  let description = z.globalRegistry.get(node)?.description;
  for (;;) {
    const { def } = (node as z.ZodType)._zod;
    if (!("innerType" in def)) return { node, optional, ...preset, ...(description && { description }) };
    if (def.type === "optional" || def.type === "nullable") optional = true;
    if ("defaultValue" in def) {
      optional = true;
      if (!("default" in preset)) preset = { default: def.defaultValue };
    }
    node = def.innerType as Node;
    description ??= z.globalRegistry.get(node)?.description;
  }
}

const finite = (bound: number | null | undefined) =>
  bound != null && Number.isFinite(bound) && Math.abs(bound) < Number.MAX_SAFE_INTEGER ? bound : undefined;

/** What the type of a value asks for. Nothing for what no form edits. */
function typeOf(node: Node): Omit<FieldSpec, "key" | "label" | "optional"> | undefined {
  // One that only has another description is still the same schema underneath.
  if (node._zod.def === Hex._zod.def) return { kind: "color" };
  if (node instanceof z.ZodString) {
    const maxLength = finite(node.maxLength);
    return { kind: (maxLength ?? 0) > LONG_TEXT ? "longtext" : "text", maxLength };
  }
  if (node instanceof z.ZodNumber) {
    const isWhole = node.format?.includes("int") ?? false;
    return { kind: isWhole ? "int" : "number", min: finite(node.minValue), max: finite(node.maxValue) };
  }
  if (node instanceof z.ZodBoolean) return { kind: "bool" };
  if (node instanceof z.ZodEnum) return { kind: "enum", options: node.options.map(String) };
  if (node instanceof z.ZodObject) return { kind: "object", fields: schemaFields(node) };
  if (node instanceof z.ZodArray) {
    const element = unwrapped(node.element).node;
    if (element instanceof z.ZodObject) return { kind: "rows", fields: schemaFields(element) };
  }
  return undefined;
}

type FieldsOptions = { omit?: readonly string[]; hints?: Readonly<Record<string, FieldHint>> };

export function schemaFields(schema: z.ZodObject, { omit = [], hints = {} }: FieldsOptions = {}): FieldSpec[] {
  return Object.entries(schema.shape).flatMap(([key, node]) => {
    if (omit.includes(key)) return [];
    const { node: inner, description, ...rest } = unwrapped(node as Node);
    const type = typeOf(inner);
    if (!type) return [];
    const label = labelOf(key, description);
    const help = description?.toLowerCase() === label.toLowerCase() ? undefined : description;
    return [{ key, label, help, ...rest, ...type, ...hints[key] }];
  });
}

/** The fields of one of the records that the rig's editors have forms for. */
export function capabilityFields(id: string, hints?: FieldsOptions["hints"]): FieldSpec[] {
  const found = CAPABILITIES.find((one) => one.id === id);
  if (!found) throw new Error(`no capability "${id}"`);
  return schemaFields(found.schema, { omit: [...found.derived, ...found.custom], ...(hints && { hints }) });
}

const PLAIN = ["x", "y", "z", "w", "h"];

/** A short key says little, so the start of its description stands in for it. */
export function labelOf(key: string, description?: string): string {
  const head = description?.split(/[,.;:(]/, 1)[0]?.trim() ?? "";
  if (key.length <= 3 && !PLAIN.includes(key) && head.length > 0 && head.length <= 24) return head;
  const words = key
    .replace(/([a-z])([A-Z])/g, "$1 $2")
    .replaceAll("_", " ")
    .toLowerCase();
  return words.charAt(0).toUpperCase() + words.slice(1);
}

/** What a new row, or an object that is switched on, begins with. */
export function defaultsOf(fields: readonly FieldSpec[]): FormRecord {
  return Object.fromEntries(
    fields.flatMap((field): [string, unknown][] => {
      if (field.default !== undefined) return [[field.key, structuredClone(field.default)]];
      return field.kind === "object" && !field.optional ? [[field.key, defaultsOf(field.fields ?? [])]] : [];
    }),
  );
}

/** Whether everything is there that a record can't be without. */
export function isComplete(fields: readonly FieldSpec[], record: FormRecord): boolean {
  return fields.every(({ key, optional, kind, fields: inner }) => {
    const value = record[key];
    if (value === undefined) return optional;
    return kind !== "object" || isComplete(inner ?? [], value as FormRecord);
  });
}

/** A copy with a value set, or taken away. */
export function setIn(record: FormRecord, key: string, value: unknown): FormRecord {
  const { [key]: _, ...others } = record;
  return value === undefined ? others : { ...record, [key]: value };
}

/** What a form changed in a record, done to the record as it is by now: whatever else was changed meanwhile stays. */
export function withChanges<Fields extends object>(live: Fields, before: Fields, after: Fields): Fields {
  let next = live as FormRecord;
  const [from, to] = [before as FormRecord, after as FormRecord];
  for (const key of Object.keys({ ...from, ...to })) if (from[key] !== to[key]) next = setIn(next, key, to[key]);
  return next as Fields;
}
