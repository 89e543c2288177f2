/**
 * Forms made from the schemas that check a design. A schema says which fields there are, what they take and, in its
 * descriptions, what they mean: so a form has no list of its own that could fall behind.
 */
import { z } from "zod";
import { CondSrc, EffectsSrc, Hex } from "../../shared/design/records/primitives.ts";
import { CAPABILITIES } from "../../shared/rig/capabilities.ts";
import { capital } from "../../shared/words.ts";

type FieldKind =
  | "text"
  | "longtext"
  | "int"
  | "number"
  | "bool"
  | "enum"
  | "color"
  /** An expression of the game's condition language, and what happens then. */
  | "cond"
  | "effects"
  /** Texts, written with commas between them. */
  | "list"
  | "rows"
  | "object"
  /** Names something else of the design. */
  | "ref"
  /** An edge of the screen. */
  | "side";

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
  /** Of an object, or of each row. */
  fields?: readonly FieldSpec[];
  /** What a `ref` names. */
  ref?: "exit" | "character" | "sound" | "node" | "tile";
};

/** What a form says differently from the schema. Its `fields` are hints too, for those of an object or of each row. */
type FieldHint = Partial<Omit<FieldSpec, "fields">> & { fields?: readonly (FieldHint & { key: string })[] };

type Node = z.core.$ZodType;
const LONG_TEXT = 300;

/** Schemas whose texts have fields of their own. One that only has another description shares their definition. */
const OWN_KINDS = new Map<unknown, FieldKind>([
  [Hex._zod.def, "color"],
  [CondSrc._zod.def, "cond"],
  [EffectsSrc._zod.def, "effects"],
]);

type Unwrapped = { node: Node; kind?: FieldKind; optional: boolean; default?: unknown; description?: string };

/** The schema inside the wrappers that only say whether a value may be absent, and what it is then. */
function unwrapped(schema: Node): Unwrapped {
  const found: Unwrapped = { node: schema, optional: false };
  for (;;) {
    const { def } = (found.node as z.ZodType)._zod;
    const description = z.globalRegistry.get(found.node)?.description;
    const kind = OWN_KINDS.get(def);
    if (description) found.description ??= description;
    if (kind) found.kind ??= kind;
    if (!("innerType" in def)) return found;
    if (def.type === "optional" || def.type === "nullable") found.optional = true;
    if ("defaultValue" in def) {
      found.optional = true;
      if (!("default" in found)) found.default = def.defaultValue;
    }
    found.node = def.innerType as Node;
  }
}

const finite = (bound: number | null | undefined) =>
  bound != null && Number.isFinite(bound) && Math.abs(bound) < Number.MAX_SAFE_INTEGER ? bound : undefined;

/** What the type of a value asks for. Nothing for what no form edits. */
function typeOf(node: Node, hints: FieldHint["fields"]): Omit<FieldSpec, "key" | "label" | "optional"> | undefined {
  const fieldsOf = (inner: Node) =>
    schemaFields(inner, { hints: Object.fromEntries((hints ?? []).map((hint) => [hint.key, hint])) });
  if (node instanceof z.ZodString) {
    const maxLength = finite(node.maxLength);
    return (maxLength ?? 0) > LONG_TEXT ? { kind: "longtext" } : { kind: "text", maxLength };
  }
  if (node instanceof z.ZodNumber) {
    const isWhole = node.format?.includes("int") ?? false;
    return { kind: isWhole ? "int" : "number", min: finite(node.minValue), max: finite(node.maxValue) };
  }
  if (node instanceof z.ZodBoolean) return { kind: "bool" };
  if (node instanceof z.ZodEnum) return { kind: "enum", options: node.options.map(String) };
  if (node instanceof z.ZodObject) return { kind: "object", fields: fieldsOf(node) };
  if (node instanceof z.ZodArray) {
    const element = unwrapped(node.element).node;
    if (element instanceof z.ZodString) return { kind: "list" };
    if (element instanceof z.ZodObject) return { kind: "rows", fields: fieldsOf(element) };
  }
  return undefined;
}

/** The field of one property; nothing for one that no form can edit and no hint gives a kind. */
export function schemaField(key: string, schema: Node, { fields, ...hint }: FieldHint = {}): FieldSpec | undefined {
  const { node, kind, description, ...absence } = unwrapped(schema);
  const label = hint.label ?? labelOf(key, description);
  const help = description?.toLowerCase() === label.toLowerCase() ? undefined : description;
  const type = kind ? { kind } : typeOf(node, fields);
  if (type) return { key, label, help, ...absence, ...type, ...hint };
  return hint.kind && { key, label, help, ...absence, ...hint, kind: hint.kind, fields: fields as FieldSpec["fields"] };
}

type FieldsOptions = {
  /** These, in this order. */
  only?: readonly string[];
  omit?: readonly string[];
  hints?: Readonly<Record<string, FieldHint>>;
};

export function schemaFields(schema: Node, { only, omit = [], hints = {} }: FieldsOptions = {}): FieldSpec[] {
  let { node } = unwrapped(schema);
  while (node instanceof z.ZodPipe) node = unwrapped(node.in).node;
  const shape: Record<string, Node> = node instanceof z.ZodObject ? node.shape : {};
  return (only ?? Object.keys(shape)).flatMap((key) => {
    const property = omit.includes(key) ? undefined : shape[key];
    return (property && schemaField(key, property, hints[key])) ?? [];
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
function labelOf(key: string, description?: string): string {
  const head = description?.split(/[,.;:(]/, 1)[0]?.trim() ?? "";
  if (key.length <= 3 && !PLAIN.includes(key) && head.length > 0 && head.length <= 24) return head;
  const words = key
    .replace(/([a-z])([A-Z])/g, "$1 $2")
    .replaceAll("_", " ")
    .toLowerCase();
  return capital(words);
}
