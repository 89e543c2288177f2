import { slugKey } from "../design/keys.ts";
import { byKey } from "../design/lookup.ts";
import { collectionOf, type Keyed, keyNote } from "../entities/collections.ts";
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
    const { label, singleton, field, keys } = collection;
    if (singleton && value == null) return fail(`${label} can't be removed`);
    if (!singleton && isRecord(value) && value.id !== id)
      return fail(`the ${label.toLowerCase()} to restore has id ${value.id}, not ${id}`);

    const place = Number.isInteger(index) && (index as number) >= 0 ? (index as number) : undefined;
    const list = design[field] as Keyed[];
    const owner = keys && isRecord(value) ? byKey(list).get(value.key) : undefined;
    if (!keys || !owner || owner.id === id) return { ok: true, design: collection.put(design, id, value, place), id };
    // The user has given the key to something else meanwhile: refused, nothing of the whole step would come back.
    const taken = new Set(list.map((entity) => entity.key));
    const renamed = { ...(value as Keyed), key: slugKey(owner.key, taken, keys) };
    const warnings = [keyNote(collection, renamed, owner.key)];
    return { ok: true, design: collection.put(design, id, renamed, place), id, warnings };
  },

  "sync.apply"(design, { entities }: Given<{ entities: Fields }>) {
    if (!isRecord(entities)) return fail("sync.apply needs its things");
    return { ok: true, ...applySyncEntities(design, entities) };
  },
} satisfies HandlerTable;
