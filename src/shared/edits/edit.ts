import type { z } from "zod";
import type { Design } from "../design/design.ts";
import { newId } from "../design/keys.ts";
import { byId } from "../design/lookup.ts";
import { type Fields, isRecord } from "../record.ts";
import type { EDIT_HANDLERS } from "./apply.ts";

type Handlers = typeof EDIT_HANDLERS;

/** One change of a design: the type, and the fields that its handler asks for. */
export type Edit =
  | { [Type in keyof Handlers]: { type: Type } & Asked<Parameters<Handlers[Type]>[1]> }[keyof Handlers]
  | { type: "batch"; edits: readonly Edit[] };

declare const asked: unique symbol;

/**
 * An edit as its handler gets it. Code that makes one is held to these fields, but edits also come as plain records, from
 * the page, the account and the history: a handler knows nothing of a field before it has looked.
 */
export type Given<EditFields extends object> = Fields & { [asked]?: EditFields };

type Asked<Edit> = Edit extends { [asked]?: infer EditFields } ? EditFields : never;

/** What a patch may say of a record: a value sets its field, null clears it, a field left out stays as it is. */
export type Patch<Fields> = { [Field in keyof Fields]?: Fields[Field] | null };

export type Failure = { ok: false; error: string };

export type EditResult = { ok: true; design: Design; id?: string; warnings?: string[] } | Failure;

/** Gives the changed design, which is validated afterwards, and leaves the one it is given as it was. */
export type EditHandler<EditFields extends object = never> = (design: Design, edit: Given<EditFields>) => EditResult;

export type HandlerTable = Record<string, EditHandler>;

export function fail(error: string): Failure {
  return { ok: false, error };
}

/** Validation issues as one text: "patch.cells: Too big: expected number to be <=24; …". */
export function issues(list: readonly z.core.$ZodIssue[], ...prefix: string[]): string {
  return list.map((issue) => `${[...prefix, ...issue.path].join(".")}: ${issue.message}`).join("; ");
}

/** A text that an edit can't do without. */
export function text(from: Fields, field: string): string {
  const value = from[field];
  if (typeof value !== "string") throw new TypeError(`${field} must be text`);
  return value;
}

/** A record that an edit can't do without. */
export function record(from: Fields, field: string): Fields {
  const value = from[field];
  if (!isRecord(value)) throw new TypeError(`${field} must be a record`);
  return value;
}

/** A list that an edit can't do without. */
export function list(from: Fields, field: string): unknown[] {
  const value = from[field];
  if (!Array.isArray(value)) throw new TypeError(`${field} must be a list`);
  return value;
}

/** The named fields that are given. Null is a value: it clears a field, where `undefined` leaves it alone. */
export function pick(from: Fields, fields: readonly string[]): Fields {
  return Object.fromEntries(fields.flatMap((field) => (from[field] === undefined ? [] : [[field, from[field]]])));
}

export function sameName(a: string, b: string): boolean {
  return a.trim().toLowerCase() === b.trim().toLowerCase();
}

/** A new id that no entity of the list has. */
export function freshId(prefix: string, entities: readonly { id: string }[]): string {
  let id = newId(prefix);
  while (byId(entities).has(id)) id = newId(prefix);
  return id;
}
