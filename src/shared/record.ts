export type Fields = Record<string, unknown>;

export function isRecord(value: unknown): value is Fields {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** For what came from a file or from the page and may be anything: the record, or an empty one. */
export function recordOf(value: unknown): Fields {
  return isRecord(value) ? value : {};
}
