/** The first hash lane starts at the 32-bit FNV offset basis; the second runs the same steps from another value. */
const OFFSET_A = 0x811c9dc5;
const OFFSET_B = 0x9e3779b9;
const PRIME = 0x01000193;

const encoder = new TextEncoder();

/** One JSON text for equal values: sorted field names, no white space. Field order and absent fields don't count. */
export function canonicalJson(value: unknown): string {
  return write(value) ?? "null";
}

/** Whether two values are the same as JSON, whatever the order of their fields. */
export function sameJson(a: unknown, b: unknown): boolean {
  return a === b || canonicalJson(a) === canonicalJson(b);
}

/** 16 hex digits that tell two values apart. */
export function canonicalHash(value: unknown): string {
  return hashText(canonicalJson(value));
}

const hashes = new WeakMap<object, string>();

/** The canonical hash of a value out of a design, worked out once: a frozen entity can't change any more. */
export function frozenHash(value: unknown): string {
  if (typeof value !== "object" || value === null || !Object.isFrozen(value)) return canonicalHash(value);
  const known = hashes.get(value);
  if (known !== undefined) return known;
  const hash = canonicalHash(value);
  hashes.set(value, hash);
  return hash;
}

/** The canonical hash of a text that is canonical JSON already. */
export function hashText(text: string): string {
  let a = OFFSET_A;
  let b = OFFSET_B;
  for (const byte of utf8(text)) {
    a = Math.imul(a ^ byte, PRIME);
    b = Math.imul(b ^ byte, PRIME);
  }
  return hex8(a) + hex8(b);
}

/** The standard 32-bit FNV-1a hash. */
export function fnv1a(text: string): number {
  let a = OFFSET_A;
  for (const byte of utf8(text)) a = Math.imul(a ^ byte, PRIME);
  return a >>> 0;
}

function utf8(text: string): Uint8Array {
  return encoder.encode(text);
}

/** Eight lowercase hex digits of an integer modulo 2^32. */
function hex8(n: number): string {
  return (n >>> 0).toString(16).padStart(8, "0");
}

/** Undefined for what JSON doesn't carry: a record leaves it out, a list writes null in its place. */
function write(value: unknown): string | undefined {
  if (value === null) return "null";
  switch (typeof value) {
    case "string":
      return JSON.stringify(value);
    case "number":
      return Number.isFinite(value) ? String(value) : "null";
    case "boolean":
      return String(value);
    case "bigint":
      return `"${value}"`;
    case "object":
      return writeObject(value);
    default:
      return undefined;
  }
}

function writeObject(value: object): string | undefined {
  const { toJSON } = value as { toJSON?: unknown };
  if (typeof toJSON === "function") return write(toJSON.call(value));
  if (Array.isArray(value)) return `[${Array.from(value, (item) => write(item) ?? "null").join(",")}]`;
  if (ArrayBuffer.isView(value) && !(value instanceof DataView))
    return `[${Array.from(value as Uint8Array, write).join(",")}]`;
  const fields: string[] = [];
  for (const name of Object.keys(value).sort()) {
    const text = write(value[name as keyof object]);
    if (text !== undefined) fields.push(`${JSON.stringify(name)}:${text}`);
  }
  return `{${fields.join(",")}}`;
}
