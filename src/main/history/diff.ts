import type { Design } from "../../shared/design/design.ts";
import { frozenHash, sameJson } from "../../shared/entities/canonical.ts";
import { type Collection, collections, type EntityRef } from "../../shared/entities/collections.ts";
import type { ChangeItem } from "../../shared/history.ts";
import { isRecord } from "../../shared/record.ts";

export type EntityDiff = {
  ref: EntityRef;
  op: ChangeItem["op"];
  /** The entity in each design; undefined where it doesn't exist. */
  before: unknown;
  after: unknown;
  beforeIndex: number | null;
  afterIndex: number | null;
  /** Its position among the others changed. */
  moved?: true;
};

/** The hash of an entity that doesn't exist. */
export const ABSENT = "-";

export function entityHash(collection: Collection, value: unknown): string {
  if (value == null) return ABSENT;
  return frozenHash(isRecord(value) && collection.hashable ? collection.hashable(value) : value);
}

/** Every entity that differs, kind by kind: removals and changes in their old order, then additions. */
export function diffEntities(before: Design, after: Design): EntityDiff[] {
  return collections().flatMap((collection) => {
    const [old, now] = [before[collection.field], after[collection.field]];
    if (old === now) return [];
    if (!collection.singleton) return diffLists(collection, old as Entity[], now as Entity[]);
    const ref = { kind: collection.kind, id: collection.kind };
    if (sameEntity(collection, old, now)) return [];
    return [{ ref, op: "change", before: old, after: now, beforeIndex: 0, afterIndex: 0 }];
  });
}

type Entity = { id: string };

function diffLists(collection: Collection, before: readonly Entity[], after: readonly Entity[]): EntityDiff[] {
  // Designs share what didn't change, so all but the middle is settled at a glance.
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++;
  const middle = (list: readonly Entity[]) =>
    new Map(list.slice(start, list.length - end).map((entity, index) => [entity.id, { entity, index: start + index }]));
  const old = middle(before);
  const now = middle(after);
  const common = [...old.keys()].filter((id) => now.has(id));
  const inOrder = longestIncreasing(common.map((id) => now.get(id)?.index as number));
  const moved = new Set(common.filter((_, position) => !inOrder.has(position)));

  const diffs: EntityDiff[] = [];
  for (const [id, was] of old) {
    const is = now.get(id);
    if (is && !moved.has(id) && sameEntity(collection, was.entity, is.entity)) continue;
    diffs.push({
      ref: { kind: collection.kind, id },
      op: is ? "change" : "remove",
      before: was.entity,
      after: is?.entity,
      beforeIndex: was.index,
      afterIndex: is?.index ?? null,
      ...(moved.has(id) && { moved: true }),
    });
  }
  for (const [id, { entity, index }] of now) {
    if (old.has(id)) continue;
    const ref = { kind: collection.kind, id };
    diffs.push({ ref, op: "add", before: undefined, after: entity, beforeIndex: null, afterIndex: index });
  }
  return diffs;
}

function sameEntity(collection: Collection, a: unknown, b: unknown): boolean {
  return a === b || entityHash(collection, a) === entityHash(collection, b);
}

/** For each number, the length of the longest run of ever larger numbers that ends with it. */
function runLengths(numbers: readonly number[]): number[] {
  const smallest: number[] = []; // for each length, the smallest number that ends a run of that length
  return numbers.map((number) => {
    let low = 0;
    let high = smallest.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((smallest[middle] as number) < number) low = middle + 1;
      else high = middle;
    }
    smallest[low] = number;
    return low + 1;
  });
}

/** The positions of one longest run of ever larger numbers: what stays when as few as possible move. */
export function longestIncreasing(numbers: readonly number[]): Set<number> {
  const lengths = runLengths(numbers);
  const run = new Set<number>();
  let length = lengths.reduce((most, each) => Math.max(most, each), 0);
  let next = Infinity;
  for (let position = numbers.length - 1; length > 0; position--) {
    if (lengths[position] !== length || (numbers[position] as number) >= next) continue;
    next = numbers[position] as number;
    run.add(position);
    length--;
  }
  return run;
}

/** The positions that are in every longest run of ever larger numbers: what has certainly stayed when others moved. */
export function certainlyInOrder(numbers: readonly number[]): Set<number> {
  const ending = runLengths(numbers);
  const starting = runLengths(numbers.map((number) => -number).reverse()).reverse();
  const longest = ending.reduce((most, length) => Math.max(most, length), 0);
  const inSomeRun = [...numbers.keys()].filter(
    (position) => (ending[position] as number) + (starting[position] as number) - 1 === longest,
  );
  const rivals = new Map<number, number>();
  for (const position of inSomeRun) {
    const length = ending[position] as number;
    rivals.set(length, (rivals.get(length) ?? 0) + 1);
  }
  return new Set(inSomeRun.filter((position) => rivals.get(ending[position] as number) === 1));
}

const MAX_FIELDS = 64;

/**
 * The sorted names of the top-level fields that differ between two records; undefined when there are none. Not the
 * function behind an entity's summary: here the order of the fields within one doesn't count, as in the hashes.
 */
export function changedFields(before: unknown, after: unknown): string[] | undefined {
  if (!isRecord(before) || !isRecord(after)) return undefined;
  const names = new Set([...Object.keys(before), ...Object.keys(after)]);
  const changed = [...names].filter((name) => !sameJson(before[name], after[name])).sort();
  return changed.length > 0 ? changed.slice(0, MAX_FIELDS) : undefined;
}
