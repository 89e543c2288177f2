/** Finds the entries of one list by one of their fields; of several with the same value, the first. */
export type Lookup<Entry> = {
  get: (value: unknown) => Entry | undefined;
  has: (value: unknown) => boolean;
};

export function byId<Entry extends { id: string }>(list: readonly Entry[]): Lookup<Entry> {
  return lookup(list, "id");
}

export function byKey<Entry extends { key: string }>(list: readonly Entry[]): Lookup<Entry> {
  return lookup(list, "key");
}

/**
 * What follows from a part of a design, worked out when it is first asked for and kept under that part. For a value
 * that can still change it is worked out each time.
 */
export function keptUnder<Part extends object, Found>(workOut: (part: Part) => Found): (part: Part) => Found {
  const kept = new WeakMap<Part, Found>();
  return (part) => {
    if (kept.has(part)) return kept.get(part) as Found;
    const found = workOut(part);
    if (Object.isFrozen(part)) kept.set(part, found);
    return found;
  };
}

/** What belongs to each name, in the order given. */
export function grouped<Entry>(pairs: Iterable<readonly [name: string, entry: Entry]>): Map<string, Entry[]> {
  const groups = new Map<string, Entry[]>();
  for (const [name, entry] of pairs) {
    const group = groups.get(name);
    if (group) group.push(entry);
    else groups.set(name, [entry]);
  }
  return groups;
}

type Index = ReadonlyMap<unknown, object>;

/** An edit asks once or twice of a list that then is replaced: up to here, a walk costs less than the index. */
const WALKS = 10;

/** How often each list was walked, then its index. A design's lists are frozen: another one has other entries. */
const known = {
  id: new WeakMap<readonly object[], number | Index>(),
  key: new WeakMap<readonly object[], number | Index>(),
};

function lookup<Field extends keyof typeof known, Entry extends { [F in Field]: string }>(
  list: readonly Entry[],
  field: Field,
): Lookup<Entry> {
  const get = (value: unknown) => {
    const index = indexOf(list, field);
    if (index) return index.get(value) as Entry | undefined;
    for (const entry of list) if (entry[field] === value) return entry; // `find` is slow on a frozen list
    return undefined;
  };
  return { get, has: (value) => get(value) !== undefined };
}

function indexOf<Field extends keyof typeof known>(
  list: readonly { [F in Field]: string }[],
  field: Field,
): Index | undefined {
  const walks = known[field].get(list) ?? 0;
  if (typeof walks === "object") return walks;
  if (walks < WALKS || !Object.isFrozen(list)) {
    known[field].set(list, walks + 1);
    return undefined;
  }
  const index = new Map<unknown, object>();
  for (const entry of list) if (!index.has(entry[field])) index.set(entry[field], entry);
  known[field].set(list, index);
  return index;
}
