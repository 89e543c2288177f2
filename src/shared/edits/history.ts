import type { Design } from "../design/design.ts";
import { slugKey, tuningKeys } from "../design/keys.ts";
import { byKey } from "../design/lookup.ts";
import { type Collection, collectionOf, type Keyed, keyNote } from "../entities/collections.ts";
import { applySyncEntities } from "../entities/sync.ts";
import { type Fields, isRecord } from "../record.ts";
import { fail, type Given, type HandlerTable } from "./edit.ts";

/** Undo, redo and the account's changes: edits that carry whole entities. */
export const historyHandlers = {
  "entity.restore"(design, edit: Given<{ kind: string; id: string; value: unknown; index?: number }>) {
    const { id, value, index } = edit;
    const collection = collectionOf(edit.kind as string);
    if (!collection) return fail(`unknown entity kind "${edit.kind}"`);
    if (typeof id !== "string" || id === "") return fail("entity.restore needs an id");
    const { label, singleton } = collection;
    if (singleton && value == null) return fail(`${label} can't be removed`);
    if (!singleton && isRecord(value) && value.id !== id)
      return fail(`the ${label.toLowerCase()} to restore has id ${value.id}, not ${id}`);

    const place = Number.isInteger(index) && (index as number) >= 0 ? (index as number) : undefined;
    const back = (entity: unknown) => collection.put(design, id, entity, place);
    const clash = isRecord(value) ? clashOf(collection, value, design, back(value)) : undefined;
    // The user has given the key to something else meanwhile: refused, nothing of the whole step would come back.
    if (!clash) return { ok: true, design: back(value), id };
    const renamed = { ...(value as Keyed), key: slugKey(clash.key, clash.taken, collection.keys ?? "key") };
    return { ok: true, design: back(renamed), id, warnings: [keyNote(collection, renamed, clash.key)] };
  },

  "sync.apply"(design, { entities }: Given<{ entities: Fields }>) {
    if (!isRecord(entities)) return fail("sync.apply needs its things");
    return { ok: true, ...applySyncEntities(design, entities) };
  },
} satisfies HandlerTable;

/** The key of what comes back, and all that are taken, when something else has that key by now. */
function clashOf({ keys, field }: Collection, value: Fields, before: Design, after: Design) {
  if (keys) {
    const list = before[field] as Keyed[];
    const owner = byKey(list).get(value.key);
    return owner && owner.id !== value.id && { key: owner.key, taken: new Set(list.map((entity) => entity.key)) };
  }
  if (field !== "mechanics" || typeof value.name !== "string") return undefined;
  // The game's code reads a mechanic's numbers under a key that can follow from its name, and from those above it.
  const key = tuningKeys(after.mechanics).get(value.id as string) as string;
  const taken = new Set([...tuningKeys(before.mechanics)].flatMap(([id, key]) => (id === value.id ? [] : [key])));
  return taken.has(key) ? { key, taken } : undefined;
}
