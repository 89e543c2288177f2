/** The form in which an AI answers a single question, and what it makes of it. */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Fields, isRecord, recordOf } from "../../shared/record.ts";

/** A JSON Schema, or a part of one. */
export type Schema = Fields;

/** A folder that no other user of the computer can look into, for as long as the work takes. */
export async function inNewFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), "plumora-job-"));
  try {
    return await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {}); // the system clears it up some day
  }
}

/** The JSON value in an answer, which may have words or a code fence around it. */
export function jsonIn(text: string): unknown {
  const whole = text.trim();
  const fenced = /```(?:json)?\s*\n([\s\S]*?)\n?```/i.exec(whole)?.[1];
  const braced = whole.slice(whole.indexOf("{"), whole.lastIndexOf("}") + 1);
  for (const candidate of [whole, fenced, braced]) {
    if (!candidate) continue;
    try {
      return JSON.parse(candidate);
    } catch {
      // The next one may be JSON.
    }
  }
  throw new Error(`The AI's answer wasn't the JSON the job asked for: ${whole.slice(0, 160)}`);
}

/**
 * The schema as Codex takes it: every field required and no others allowed. What may be left out may be null instead,
 * and `looseAnswer` leaves it out again.
 */
export function strictSchema(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(strictSchema);
  if (!isRecord(schema)) return schema;
  const strict = Object.fromEntries(
    Object.entries(schema).map(([key, value]) => [
      key,
      key === "properties" ? mapFields(recordOf(value), strictSchema) : strictSchema(value),
    ]),
  );
  if (!isRecord(strict.properties)) return strict;
  const properties = mapFields(strict.properties, (field, name) =>
    isRequired(schema, name) || allowsNull(field) ? field : { anyOf: [field, { type: "null" }] },
  );
  return { ...strict, properties, required: Object.keys(properties), additionalProperties: false };
}

export function looseAnswer(value: unknown, schema: unknown): unknown {
  if (!isRecord(schema)) return value;
  if (Array.isArray(value)) return value.map((item) => looseAnswer(item, schema.items));
  if (!isRecord(value)) return value;
  const owners = [schema, ...alternatives(schema)].filter(({ properties }) => isRecord(properties));
  return Object.fromEntries(
    Object.entries(value).flatMap(([name, field]) => {
      const owner = owners.find(({ properties }) => name in recordOf(properties));
      if (!owner) return [[name, field]];
      const of = recordOf(owner.properties)[name];
      const isLeftOut = field === null && !isRequired(owner, name) && !allowsNull(of);
      return isLeftOut ? [] : [[name, looseAnswer(field, of)]];
    }),
  );
}

function mapFields(fields: Fields, change: (value: unknown, name: string) => unknown): Fields {
  return Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, change(value, name)]));
}

function isRequired({ required }: Schema, name: string): boolean {
  return Array.isArray(required) && required.includes(name);
}

function alternatives({ anyOf, oneOf }: Schema): Schema[] {
  const schemas = anyOf ?? oneOf;
  return Array.isArray(schemas) ? schemas.filter(isRecord) : [];
}

function allowsNull(schema: unknown): boolean {
  if (!isRecord(schema)) return true; // it allows anything
  const { type, nullable } = schema;
  if (type === "null" || (Array.isArray(type) && type.includes("null")) || nullable === true) return true;
  return alternatives(schema).some(allowsNull);
}
