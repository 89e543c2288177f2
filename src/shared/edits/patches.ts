import { z } from "zod";
import { type Fields, isRecord } from "../record.ts";

/** The schema kinds that wrap another, and whether the wrapped field may be left out. */
const WRAPPERS: ReadonlyMap<string, { optional: boolean }> = new Map([
  ["optional", { optional: true }],
  ["default", { optional: true }],
  ["prefault", { optional: true }],
  ["nullable", { optional: true }],
  ["readonly", { optional: false }],
  ["catch", { optional: false }],
  ["nonoptional", { optional: false }],
]);

type Unwrapped = { schema: z.ZodType; description?: string; optional: boolean };

/** What a schema is below its wrappers, with the outermost description. */
function unwrapSchema(schema: z.ZodType): Unwrapped {
  const { type, innerType } = schema.def as { type: string; innerType?: z.ZodType };
  const wrapper = WRAPPERS.get(type);
  if (!wrapper || !innerType) return { schema, description: schema.description, optional: false };
  const inner = unwrapSchema(innerType);
  return {
    schema: inner.schema,
    description: schema.description || inner.description,
    optional: wrapper.optional || inner.optional,
  };
}

function described<T extends z.ZodType>(schema: T, description: string | undefined): T {
  return description ? schema.describe(description) : schema;
}

type PatchOptions = {
  /** Paths of the fields to leave out: "name", or "bend.tip" in a nested record. */
  omit?: readonly string[];
  /** Whether a patch may name fields to clear. */
  unsettable?: boolean;
};

/**
 * The schema of a record's patches: every field optional and without its default, so that a field left out stays as it
 * is stored. Nested records are patched field by field, lists replaced whole.
 */
export function patchOf(record: z.ZodObject, options: PatchOptions = {}, path = ""): z.ZodObject {
  const fields: Record<string, z.ZodType> = {};
  const clearable: string[] = [];
  for (const [name, field] of Object.entries(record.shape as Record<string, z.ZodType>)) {
    if (options.omit?.includes(path + name)) continue;
    const { schema, description, optional } = unwrapSchema(field);
    if (optional) clearable.push(name);
    const patch = schema instanceof z.ZodObject ? patchOf(schema, options, `${path}${name}.`) : schema;
    fields[name] = described(patch.optional(), description);
  }
  if (options.unsettable && clearable.length > 0)
    fields.unset = z
      .array(z.enum(clearable))
      .max(clearable.length)
      .optional()
      .describe("Fields to clear, so they go back to their defaults");
  return described(z.object(fields), record.description);
}

/** A patched copy. A field both cleared and given ends with the value given. */
export function applyPatch<T extends object>(value: T, patch: Fields): T {
  const copy = structuredClone(value);
  patchFields(copy as Fields, patch);
  return copy;
}

function patchFields(target: Fields, { unset, ...fields }: Fields): void {
  if (Array.isArray(unset)) for (const name of unset) delete target[name];
  for (const [name, given] of Object.entries(fields)) {
    if (given === undefined) continue;
    const stored = Object.hasOwn(target, name) ? target[name] : undefined; // an inherited one belongs to every object
    if (given === null) delete target[name];
    else if (isRecord(given) && isRecord(stored)) patchFields(stored, given);
    else target[name] = structuredClone(given);
  }
}
