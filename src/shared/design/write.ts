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

type Difference = { next: readonly unknown[]; before: readonly unknown[]; start: number; end: number; oldEnd: number };

/** Kept for who asks next: a walk through thousands of frozen entries is the dearest part of an edit. */
let latest: Difference | undefined;

/** Where a list differs from what it was: an edit touches one place, and what stands before and behind it stood there. */
export function difference(next: readonly unknown[], before: readonly unknown[]): Difference {
  if (latest?.next === next && latest.before === before) return latest;
  let start = 0;
  while (start < next.length && next[start] === before[start]) start++;
  let [end, oldEnd] = [next.length, before.length];
  for (; end > start && oldEnd > start && next[end - 1] === before[oldEnd - 1]; oldEnd--) end--;
  latest = { next, before, start, end, oldEnd };
  return latest;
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
