import type { z } from "zod";
import { isProjectId } from "../../shared/games.ts";
import { recordOf } from "../../shared/record.ts";

/** Makes of one argument, which may be anything, what its request declares, or throws "expected …". */
export type Reader<T> = (value: unknown) => T;

/** A reader for each argument of a request, in the request's own order. */
export type Readers<Arguments extends unknown[]> = {
  [Index in keyof Arguments]-?: Reader<Arguments[Index]>;
};

export type ReadBy<All extends Reader<unknown>[]> = { [Index in keyof All]: ReturnType<All[Index]> };

export function gameId(value: unknown): string {
  if (!isProjectId(value)) throw new Error("invalid project id");
  return value;
}

/** A text that the request can't do without. */
export function text(what: string): Reader<string> {
  return (value) => {
    if (typeof value !== "string" || value === "") throw new Error(`expected ${what}`);
    return value;
  };
}

export function boolean(what: string): Reader<boolean> {
  return (value) => {
    if (typeof value !== "boolean") throw new Error(`expected ${what} to be true or false`);
    return value;
  };
}

/** The texts of a list; undefined when it is none. */
export function texts(value: unknown): string[] | undefined {
  return Array.isArray(value) ? value.filter((item): item is string => typeof item === "string") : undefined;
}

/** Options that are on or off: only a true that is one counts. */
export function flags<const Name extends string>(...names: Name[]): Reader<Record<Name, boolean>> {
  return (options) => {
    const given = recordOf(options);
    return Object.fromEntries(names.map((name) => [name, given[name] === true])) as Record<Name, boolean>;
  };
}

export function matching<T>(schema: z.ZodType<T>, what: string): Reader<T> {
  return (value) => {
    const result = schema.safeParse(value);
    if (!result.success) throw new Error(`expected ${what}`);
    return result.data;
  };
}

/** A record of which each field is checked where it is used; an empty one for anything else. */
export function fields<T extends object>(value: unknown): T {
  return recordOf(value) as T;
}
