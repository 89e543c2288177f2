import { type Fields, freezeDeep, isRecord } from "../record.ts";

/**
 * What turns one plain value into the next, itself plain JSON. A game's state goes to the window after every edit:
 * only what changed is sent, and what didn't keeps its identity there, so that no page draws it again.
 */
export type Delta =
  | { is: "same" }
  | { is: "value"; value: unknown }
  | { is: "record"; fields: Record<string, Delta>; removed: string[] }
  | { is: "list"; items: ListStep[] };

/** A run of old entries, one old entry changed, or new entries. */
type ListStep = { from: number; count: number } | { from: number; change: Delta } | { values: unknown[] };

const SAME: Delta = { is: "same" };

export function difference(before: unknown, after: unknown): Delta {
  if (Object.is(before, after)) return SAME;
  if (Array.isArray(before) && Array.isArray(after)) return listDifference(before, after);
  if (isRecord(before) && isRecord(after)) return recordDifference(before, after);
  return { is: "value", value: after };
}

/** The next value, frozen: what readers work out of a part of it they keep under that part. */
export function applyDelta(before: unknown, delta: Delta): unknown {
  switch (delta.is) {
    case "same":
      return before;
    case "value":
      return freezeDeep(delta.value);
    case "record": {
      const after: Fields = { ...(before as Fields) };
      for (const field of delta.removed) delete after[field];
      for (const [field, change] of Object.entries(delta.fields))
        define(after, field, applyDelta(after[field], change));
      return Object.freeze(after);
    }
    case "list": {
      const old = before as unknown[];
      const after = delta.items.flatMap((step) => {
        if ("values" in step) return step.values.map(freezeDeep);
        if ("count" in step) return old.slice(step.from, step.from + step.count);
        return [applyDelta(old[step.from], step.change)];
      });
      return Object.freeze(after);
    }
  }
}

function recordDifference(before: Fields, after: Fields): Delta {
  const names = Object.keys(after).filter((field) => after[field] !== undefined);
  const removed = Object.keys(before).filter((field) => before[field] !== undefined && after[field] === undefined);
  // Fields are told apart by their JSON text in places, so the order must come out the same too.
  const kept = Object.keys(before).filter((field) => before[field] !== undefined && after[field] !== undefined);
  if (kept.some((field, i) => field !== names[i])) return { is: "value", value: after };
  const fields: Record<string, Delta> = {};
  for (const field of names) {
    const change = difference(before[field], after[field]);
    if (change.is !== "same") define(fields, field, change);
  }
  return removed.length === 0 && Object.keys(fields).length === 0 ? SAME : { is: "record", fields, removed };
}

function listDifference(before: readonly unknown[], after: readonly unknown[]): Delta {
  const items: ListStep[] = [];
  let places: Map<unknown, number> | undefined;
  let next = 0; // an entry nearly always stands behind the one it stood behind before; the map is for the rest
  for (const [i, entry] of after.entries()) {
    let from = next;
    if (next >= before.length || identity(before[next]) !== identity(entry)) {
      places ??= new Map(before.map((old, at) => [identity(old), at]));
      from = places.get(identity(entry)) ?? (before.length === after.length && !hasId(entry) ? i : -1);
    }
    const change: Delta = from < 0 ? { is: "value", value: entry } : difference(before[from], entry);
    const last = items.at(-1);
    if (change.is === "same") {
      if (last && "count" in last && last.from + last.count === from) last.count++;
      else items.push({ from, count: 1 });
    } else if (change.is === "value") {
      if (last && "values" in last) last.values.push(entry);
      else items.push({ values: [entry] });
    } else {
      items.push({ from, change });
    }
    if (from >= 0) next = from + 1;
  }
  const [first] = items;
  const unchanged = first
    ? items.length === 1 && "count" in first && first.count === before.length
    : before.length === 0;
  return unchanged && before.length === after.length ? SAME : { is: "list", items };
}

function hasId(value: unknown): value is { id: unknown } {
  return isRecord(value) && value.id !== undefined;
}

/** An entity is found again by its id, anything else by being the same thing. */
function identity(value: unknown): unknown {
  return hasId(value) ? value.id : value;
}

/** As an own field under any name, "__proto__" included. */
function define(record: Fields, field: string, value: unknown): void {
  Object.defineProperty(record, field, { value, enumerable: true, configurable: true, writable: true });
}
