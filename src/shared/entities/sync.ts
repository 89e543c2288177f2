import { z } from "zod";
import { Design } from "../design/design.ts";
import { revalidate, settleDesign } from "../design/frozen.ts";
import { type KeyKind, slugKey } from "../design/keys.ts";
import { emptyDesign } from "../design/load.ts";
import { grouped } from "../design/lookup.ts";
import { isRecord } from "../record.ts";
import { canonicalJson, frozenHash, hashText, sameJson } from "./canonical.ts";
import { type Collection, collections, type Keyed, keyNote, parseTargetKey, targetKey } from "./collections.ts";
import { isWritten, joinPieces } from "./join-pieces.ts";

/**
 * A design cut into the pieces that the account exchanges: "node:<id>" for an entity, "order:node" for the ids of a
 * list in their order. Every field that counts has a collection, so the pieces are the whole design.
 */
export type SyncEntities = Map<string, unknown>;

/** What both sides last agreed on: the hash of each piece. */
export type SyncBase = Record<string, string>;

/**
 * The pieces that people write texts in, as both sides last agreed on them. They are canonical JSON, and one counts only while
 * its hash is the one in the base.
 */
export type SyncTexts = Record<string, string>;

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

export function syncTexts(entities: SyncEntities, base: SyncBase): SyncTexts {
  const written = [...entities].filter(([key, value]) => isWritten(key) && base[key] === frozenHash(value));
  return Object.fromEntries(written.map(([key, value]) => [key, canonicalJson(value)]));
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

/**
 * The design with received pieces in it, not yet validated, and what the user has to know of it. Pieces of kinds that
 * this version doesn't know are left out.
 */
export function applySyncEntities(
  design: Design,
  received: Record<string, unknown>,
): { design: Design; warnings: string[] } {
  const pieces = grouped(
    Object.entries(received).flatMap(([key, value]) => {
      const ref = parseTargetKey(key);
      return ref ? [[ref.kind, [ref.id, value] as const] as const] : [];
    }),
  );
  const orders = new Map(pieces.get("order"));

  let changed = design;
  const warnings: string[] = [];
  for (const collection of collections()) {
    const { kind, field, singleton, put } = collection;
    const ofKind = pieces.get(kind) ?? [];
    if (singleton) {
      for (const [id, value] of ofKind) changed = put(changed, id, value);
    } else if (ofKind.length > 0 || orders.has(kind)) {
      const old = design[field] as Entity[];
      const entities = new Map(old.map((entity) => [entity.id, entity]));
      for (const [id, value] of ofKind) {
        if (value == null) entities.delete(id);
        else entities.set(id, { ...value, id } as Entity);
      }
      const list = arranged([...entities.values()], orders.get(kind));
      const now = collection.keys ? withOwnKeys(list as Keyed[], collection.keys) : list;
      if (collection.keys) warnings.push(...lostKeys(collection, old as Keyed[], now as Keyed[]));
      changed = { ...changed, [field]: now };
    }
  }
  return { design: changed, warnings };
}

type Entity = { id: string };

/** The listed entities in the listed order, then the others as they stood. */
function arranged(list: Entity[], order: unknown): Entity[] {
  if (!Array.isArray(order)) return list;
  const places = new Map(order.map((id, index) => [id, index]));
  const placeOf = ({ id }: Entity) => places.get(id) ?? order.length;
  return list.sort((a, b) => placeOf(a) - placeOf(b));
}

/**
 * Two computers can each add a "Door" and give it the same key. The smallest id keeps it, so that both computers come
 * to the same; refused, the game could never be exchanged again. What names the key then means the one that kept it:
 * nothing is left pointing nowhere, and no third computer could tell which of the two was meant.
 */
function withOwnKeys(list: Keyed[], keys: KeyKind): Keyed[] {
  const taken = new Set(list.map((entity) => entity.key));
  if (taken.size === list.length) return list;
  const kept = new Set<string>();
  const renamed = new Map<Keyed, Keyed>();
  for (const entity of list.toSorted((a, b) => (a.id < b.id ? -1 : 1))) {
    const key = kept.has(entity.key) ? slugKey(String(entity.key), taken, keys) : entity.key;
    if (key !== entity.key) renamed.set(entity, { ...entity, key });
    kept.add(key);
    taken.add(key);
  }
  return list.map((entity) => renamed.get(entity) ?? entity);
}

/** Notes on every entity of this computer whose key another one has now. */
function lostKeys(collection: Collection, before: readonly Keyed[], after: readonly Keyed[]): string[] {
  const owners = new Map(after.map((entity) => [entity.key, entity.id]));
  const now = new Map(after.map((entity) => [entity.id, entity]));
  return before.flatMap(({ id, key }) => {
    const entity = now.get(id);
    return entity && entity.key !== key && owners.has(key) ? [keyNote(collection, entity, key)] : [];
  });
}

const SyncAnswer = z.looseObject({
  rev: z.number(),
  changes: z.array(z.object({ key: z.string(), json: z.string().nullable() })),
});

export type SyncExchange = {
  /** The open game's design at the moment of the call. */
  design: () => Design;
  /** What both sides agreed on last, and the number that the account gave it; empty and 0 for a first exchange. */
  base: SyncBase;
  rev: number;
  send: (body: { base: number; changes: (SyncChange & { at: number })[] }) => Promise<unknown>;
  /** Hears what both sides will have agreed on once the received values are applied. It can note that down first. */
  beforeApply?: (agreed: { rev: number; base: SyncBase; texts: SyncTexts }) => Promise<void>;
  /** Makes the edit for the design that it finds when its turn comes, so that no change of the user's is lost to it. */
  apply: (edit: (live: Design) => SyncEdit) => Promise<{ ok: boolean; error?: string }>;
};

type SyncEdit = { type: "sync.apply"; entities: Record<string, unknown> };

/** The whole design out of the account's pieces. Throws the validation's error when they make no valid design. */
export function designFromEntities(entities: Record<string, unknown>): Design {
  return settleDesign(Design.parse(applySyncEntities(emptyDesign(), entities).design));
}

/** What a computer that has just made its design of these pieces agrees on with the account. */
export function baseFromEntities(design: Design, entities: Record<string, unknown>): SyncBase {
  const settled = syncEntities(design);
  const others = Object.entries(entities).filter(([, value]) => value !== null && !isRecord(value));
  const lists = others.map(([key, value]) => [key, frozenHash(value)]);
  const received = new Map(Object.entries(entities));
  return { ...syncBase(settled), ...Object.fromEntries(lists), ...asReceived(received, settled) };
}

/**
 * One exchange with the account's copy: sends what changed here, and applies what changed there as one edit. What the
 * user changed while the request was under way stays, and is sent by the next exchange. Throws when any of it fails;
 * the caller then keeps its old base. When it succeeds, the new base and number belong on the disk at once, before the
 * pictures are fetched, say: with the old ones, this computer would send received values as changes of its own.
 */
export async function syncStep({ design, base, rev, send, beforeApply, apply }: SyncExchange) {
  const sentDesign = design();
  const sent = syncEntities(sentDesign);
  const changes = syncChanges(sent, base);
  const at = Date.now();
  const answer = SyncAnswer.parse(await send({ base: rev, changes: changes.map((change) => ({ ...change, at })) }));

  const received = new Map<string, unknown>();
  const nextBase = syncBase(sent);
  for (const { key, json } of answer.changes) {
    received.set(key, json === null ? null : JSON.parse(json));
    if (json === null) delete nextBase[key];
    else nextBase[key] = hashText(json);
  }
  const result = { rev: answer.rev, base: nextBase, sent: changes.length, received: 0, answer, lost: [] as string[] };
  if (received.size === 0) return { ...result, texts: syncTexts(sent, nextBase) };

  // Another version may have fields that this one leaves out or adds: that is no change to be sent back.
  const agreed = revalidate(applySyncEntities(sentDesign, Object.fromEntries(received)).design, sentDesign);
  const settled = agreed.ok ? syncEntities(agreed.design) : sent;
  if (agreed.ok) Object.assign(nextBase, asReceived(received, settled));
  const texts = syncTexts(settled, nextBase);
  await beforeApply?.({ rev: answer.rev, base: nextBase, texts });

  const applied = await apply((live) => {
    const now = syncEntities(live);
    const taken = [...received].flatMap(([key, value]) => {
      if (sameJson(now.get(key), sent.get(key))) return [[key, value]];
      const both = bothWrote(key, sent.get(key), now.get(key), value);
      result.lost.push(...(both?.lost ?? []));
      return both ? [[key, both.value]] : [];
    });
    result.received = taken.length;
    return { type: "sync.apply", entities: Object.fromEntries(taken) };
  });
  if (!applied.ok) throw new Error(applied.error || "the account's copy couldn't be opened");
  return { ...result, texts };
}

/**
 * What two computers have written in one piece since they `agreed` on it, with the words of theirs that gave way to mine.
 * Nothing where that can't be: one of them has removed it, or the texts are too long for one.
 */
export function bothWrote(
  key: string,
  agreed: unknown,
  mine: unknown,
  theirs: unknown,
): { value: unknown; lost: string[] } | undefined {
  if (!isWritten(key) || mine === undefined || theirs === null) return undefined;
  const lost: string[] = [];
  const value = joinPieces(agreed, mine, theirs, lost);
  const empty = emptyDesign(); // alone it is tried at once, also when all objects of a large game were changed
  const { design } = applySyncEntities(empty, { [key]: value });
  return revalidate(design, empty).ok ? { value, lost } : undefined;
}

/**
 * The hashes of received entities as they stand in a design now, but with the keys that they were received with: one given
 * here instead is a change that the others must learn.
 */
function asReceived(received: ReadonlyMap<string, unknown>, settled: SyncEntities): SyncBase {
  const hashes: SyncBase = {};
  for (const [key, value] of received) {
    const entity = settled.get(key);
    if (!isRecord(value) || !isRecord(entity)) continue;
    hashes[key] = frozenHash(value.key === entity.key ? entity : { ...entity, key: value.key });
  }
  return hashes;
}
