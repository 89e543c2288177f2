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

/** The positions of one longest run of ever larger numbers: what stays when as few as possible move. */
function longestIncreasing(numbers: readonly number[]): Set<number> {
  const tails: number[] = []; // for each length, the position of the smallest number that ends a run of that length
  const previous: (number | undefined)[] = [];
  for (const [position, value] of numbers.entries()) {
    let low = 0;
    let high = tails.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((numbers[tails[middle] as number] as number) < value) low = middle + 1;
      else high = middle;
    }
    previous.push(tails[low - 1]);
    tails[low] = position;
  }
  const run = new Set<number>();
  for (let position = tails.at(-1); position !== undefined; position = previous[position]) run.add(position);
  return run;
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
