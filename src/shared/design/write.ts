/**
 * How a design changes. It is frozen, with every list and record in it: a change gives new ones and shares the rest, by
 * plain copies and what stands here, as in `{ ...design, board: put(design.board, node) }`. Whatever stays the same
 * keeps its identity, and history, validation and the window look no further at it.
 */
import type { Fields } from "../record.ts";
import { byId } from "./lookup.ts";

type Entity = { id: string };

/** The list with an entity in the place of the one with its id, or last. With an index it moves there. */
export function put<T extends Entity>(list: readonly T[], entity: T, index?: number): T[] {
  const copy = [...list]; // of a frozen list, `with` and `toSpliced` take a hundred times as long
  const old = byId(list).get(entity.id);
  const place = old ? list.indexOf(old) : list.length;
  if (index === undefined) copy[place] = entity;
  else {
    copy.splice(place, 1);
    copy.splice(Math.max(0, index), 0, entity);
  }
  return copy;
}

/** The list without what `gone` names; the very same when that is nothing. */
export function without<T>(list: T[], gone: (item: T) => boolean): T[] {
  const left = [...list].filter((item) => !gone(item));
  return left.length === list.length ? list : left;
}

/** The list with every entry as `change` gives it; the very same when it gives them all back as they were. */
export function each<T>(list: T[], change: (item: T) => T): T[] {
  const changed = list.map(change);
  return changed.some((item, index) => item !== list[index]) ? changed : list;
}

/** The record with fields laid over it, each as a whole: null removes one, `undefined` leaves it alone. */
export function patched<T extends object>(base: T, fields: Fields): T {
  const result = { ...base } as Fields;
  for (const [field, value] of Object.entries(fields)) {
    if (value === null) delete result[field];
    else if (value !== undefined) result[field] = value;
  }
  return result as T; // what the fields hold is for validation to judge
}
