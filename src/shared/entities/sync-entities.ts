import { type Design, KEYED } from "../design/design.ts";
import { type KeyKind, slugKey } from "../design/keys.ts";
import { canonicalJson, frozenHash } from "./canonical.ts";
import { collectionOf, collections, targetKey } from "./collections.ts";

/**
 * A design cut into the pieces that the account exchanges: "node:<id>" for an entity, "order:node" for the ids of a
 * list in their order. Every field that counts has a collection, so the pieces are the whole design.
 */
export type SyncEntities = Map<string, unknown>;

/** What both sides last agreed on: the hash of each piece. */
export type SyncBase = Record<string, string>;

/** A piece as canonical JSON; null when it is gone. */
export type SyncChange = { key: string; json: string | null };

export function syncEntities(design: Design): SyncEntities {
  const entities: SyncEntities = new Map();
  for (const { kind, singleton, ids, get } of collections()) {
    const order = ids(design);
    for (const id of order) entities.set(targetKey({ kind, id }), get(design, id));
    if (!singleton) entities.set(`order:${kind}`, order);
  }
  return entities;
}

export function syncBase(entities: SyncEntities): SyncBase {
  return Object.fromEntries([...entities].map(([key, value]) => [key, frozenHash(value)]));
}

/** What the other side of `base` has to be told. */
export function syncChanges(entities: SyncEntities, base: SyncBase): SyncChange[] {
  const changed = [...entities].filter(([key, value]) => base[key] !== frozenHash(value));
  const gone = Object.keys(base).filter((key) => !entities.has(key));
  return [
    ...changed.map(([key, value]) => ({ key, json: canonicalJson(value) })),
    ...gone.map((key) => ({ key, json: null })),
  ];
}

/** A copy of a design for `applySyncEntities`: the lists are its own, the entities are shared. */
export function withOwnLists(design: Design): Design {
  const copy = { ...design };
  for (const { field, singleton } of collections())
    if (!singleton) Object.assign(copy, { [field]: [...(design[field] as unknown[])] });
  return copy;
}

/**
 * Puts received pieces into a working copy, which must be validated afterwards. Entities are replaced, never written
 * to. Keys that this version doesn't know are left out.
 */
export function applySyncEntities(design: Design, entities: Record<string, unknown>): void {
  const orders: [kind: string, ids: unknown][] = [];
  for (const [key, value] of Object.entries(entities)) {
    const colon = key.indexOf(":");
    if (colon < 1) continue;
    const [kind, id] = [key.slice(0, colon), key.slice(colon + 1)];
    if (kind === "order") orders.push([id, value]);
    else collectionOf(kind)?.put(design, id, value);
  }
  for (const [kind, ids] of orders) if (Array.isArray(ids)) arrange(design, kind, ids);
  for (const field of KEYED) separateKeys(design, field);
}

/** The listed entities in the listed order, then the others as they stood. */
function arrange(design: Design, kind: string, ids: unknown[]): void {
  const collection = collectionOf(kind);
  if (!collection || collection.singleton) return;
  const places = new Map(ids.map((id, index) => [id, index]));
  const placeOf = ({ id }: { id: string }) => places.get(id) ?? ids.length;
  (design[collection.field] as { id: string }[]).sort((a, b) => placeOf(a) - placeOf(b));
}

const KEY_KIND: Record<(typeof KEYED)[number], KeyKind> = {
  board: "file",
  characters: "key",
  lore: "key",
  sounds: "file",
};

/**
 * Two computers can each add a "Door" and give it the same key. The smallest id keeps it, so that both computers come
 * to the same; refused, the game could never be exchanged again. What names the key then means the one that kept it:
 * nothing is left pointing nowhere, and no third computer could tell which of the two was meant.
 */
function separateKeys(design: Design, field: (typeof KEYED)[number]): void {
  const list = design[field] as { id: string; key: string }[];
  const taken = new Set(list.map((entity) => entity.key));
  if (taken.size === list.length) return;
  const kept = new Set<string>();
  for (const entity of list.toSorted((a, b) => (a.id < b.id ? -1 : 1))) {
    if (!kept.has(entity.key)) {
      kept.add(entity.key);
      continue;
    }
    const key = slugKey(String(entity.key), taken, KEY_KIND[field]);
    taken.add(key);
    list[list.indexOf(entity)] = { ...entity, key };
  }
}
