import { newId } from "../design/keys.ts";
import { type Fields, isRecord } from "../record.ts";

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

/** Writes each given field over the old value as a whole; null removes the field. */
export function assignFields(target: object, fields: Fields): void {
  for (const [field, value] of Object.entries(fields)) {
    if (value === undefined) continue;
    if (value === null) delete (target as Fields)[field];
    else (target as Fields)[field] = value;
  }
}

/** The same record without its null fields: in a new entity there is nothing to clear. */
export function definedFields(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null));
}

const ANIMATION_FIELDS = ["description", "frames", "fps", "loop", "holds", "events", "use", "move"];

/** What an edit may say about an animation beside its name. Its pictures have edits of their own. */
export function animationFields(from: Fields): Fields {
  return pick(from, ANIMATION_FIELDS);
}

export function sameName(a: string, b: string): boolean {
  return a.trim().toLowerCase() === b.trim().toLowerCase();
}

/** A new id that no entity of the list has. */
export function freshId(prefix: string, entities: readonly { id: string }[]): string {
  let id = newId(prefix);
  while (entities.some((entity) => entity.id === id)) id = newId(prefix);
  return id;
}

/** The list without what `gone` names. It stays the very same when that is nothing. */
export function without<T>(items: T[], gone: (item: T) => boolean): T[] {
  const kept = items.filter((item) => !gone(item));
  return kept.length === items.length ? items : kept;
}
