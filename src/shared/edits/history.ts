import { collectionOf } from "../entities/collections.ts";
import { applySyncEntities, withOwnLists } from "../entities/sync-entities.ts";
import { isRecord } from "../record.ts";
import { fail, type HandlerTable } from "./edit.ts";

/** Undo, redo and the account's changes: edits that carry whole entities. */
export const historyHandlers: HandlerTable = {
  "entity.restore"(draft, edit) {
    const { id, value, index } = edit;
    const collection = collectionOf(edit.kind as string);
    if (!collection) return fail(`unknown entity kind "${edit.kind}"`);
    if (typeof id !== "string" || id === "") return fail("entity.restore needs an id");
    const { label, singleton } = collection;
    if (singleton && value == null) return fail(`${label} can't be removed`);
    if (!singleton && isRecord(value) && value.id !== id)
      return fail(`the ${label.toLowerCase()} to restore has id ${value.id}, not ${id}`);
    const place = Number.isInteger(index) && (index as number) >= 0 ? (index as number) : undefined;
    collection.put(draft, id, value, place);
    return { ok: true, id };
  },

  // Thousands of pieces can arrive at once: on plain lists each costs next to nothing, in a draft it would not.
  "sync.apply"(_draft, { entities }, { before }) {
    if (!isRecord(entities)) return fail("sync.apply needs its things");
    const design = withOwnLists(before);
    applySyncEntities(design, entities);
    return { ok: true, design };
  },
};
