type Lookup = Map<unknown, unknown>;

const lookups = new WeakMap<readonly object[], Map<string, Lookup>>();

/**
 * A list's entries by one of their fields; of several with the same value, the first. A design's lists are frozen and
 * keep their identity while nothing in them changes, so each is gone through once, not once a question.
 */
function lookup<Entry extends object>(list: readonly Entry[], field: keyof Entry & string): Lookup {
  const known = lookups.get(list)?.get(field);
  if (known) return known;
  const made: Lookup = new Map();
  for (const entry of list) if (!made.has(entry[field])) made.set(entry[field], entry);
  if (Object.isFrozen(list)) {
    const ofList = lookups.get(list) ?? new Map<string, Lookup>();
    lookups.set(list, ofList.set(field, made));
  }
  return made;
}

export function byId<Entry extends { id: string }>(list: readonly Entry[]): ReadonlyMap<string, Entry> {
  return lookup(list, "id") as ReadonlyMap<string, Entry>;
}

export function byKey<Entry extends { key: string }>(list: readonly Entry[]): ReadonlyMap<string, Entry> {
  return lookup(list, "key") as ReadonlyMap<string, Entry>;
}
