import { recordOf } from "../../shared/record.ts";

/** Options come from the page as they are: only a true that is one counts. */
export function flag(options: unknown, name: string): boolean {
  return recordOf(options)[name] === true;
}

export function textList(value: unknown): string[] | undefined {
  return Array.isArray(value) ? value.filter((item): item is string => typeof item === "string") : undefined;
}

/** A required text; without it the call fails with "expected …". */
export function text(value: unknown, what: string): string {
  if (typeof value !== "string" || value === "") throw new Error(`expected ${what}`);
  return value;
}
