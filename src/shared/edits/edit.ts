import { isDraft, original } from "immer";
import type { z } from "zod";
import type { Design } from "../design/design.ts";

/** One change of a design: the type, and that type's own fields. Each handler reads and checks the fields it needs. */
export type Edit = { type: string; [field: string]: unknown };

export type Failure = { ok: false; error: string };

export type EditResult = { ok: true; design: Design; id?: string; warnings?: string[] } | Failure;

/** As an EditResult, but `design` is optional; it then replaces the whole draft, and has not been validated. */
export type HandlerResult = { ok: true; design?: Design; id?: string; warnings?: string[] } | Failure;

/** Changes `draft` in place. `before` is the caller's own design: to be read, never written. */
export type EditHandler = (draft: Design, edit: Edit, context: { before: Design }) => HandlerResult;

export type HandlerTable = Record<string, EditHandler>;

export function fail(error: string): Failure {
  return { ok: false, error };
}

/** Validation issues as one text: "patch.cells: Too big: expected number to be <=24; …". */
export function issues(list: readonly z.core.$ZodIssue[], ...prefix: string[]): string {
  return list.map((issue) => `${[...prefix, ...issue.path].join(".")}: ${issue.message}`).join("; ");
}

/**
 * The entity with this id, ready to be written to when `list` is a draft. A plain `find` would make a draft
 * of every entity it passes, which on a large game costs more than the edit.
 */
export function byId<T extends { id: string }>(list: T[], id: unknown): T | undefined {
  const untouched: readonly T[] = isDraft(list) ? (original(list as object) as T[]) : list;
  const index = untouched.findIndex((entity) => entity.id === id);
  const found = index < 0 ? undefined : list[index];
  return found?.id === id ? found : list.find((entity) => entity.id === id);
}
