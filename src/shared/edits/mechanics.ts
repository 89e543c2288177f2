/*
 * These handlers add, change and remove mechanics by writing straight into the draft they are
 * given. An upsert checks its text and numbers before it touches the draft, so refused numbers
 * leave the draft as it was.
 */
import { z } from "zod";
import { MechanicNumber } from "../design/records/mechanic.ts";
import { byId, fail, type HandlerTable, issues } from "./edit.ts";
import { assignFields, freshId, sameName, text, without } from "./fields.ts";

const Numbers = z.array(MechanicNumber).optional();

export const mechanicHandlers: HandlerTable = {
  "mechanic.upsert"(draft, edit) {
    const name = text(edit, "name");
    const description = edit.description === undefined ? "" : text(edit, "description");
    const numbers = Numbers.safeParse(edit.numbers);
    if (!numbers.success) return fail(issues(numbers.error.issues, "numbers"));

    // Without an id the name decides: an upsert that repeats a stored name edits that mechanic
    // instead of adding a second one.
    const found = edit.id
      ? byId(draft.mechanics, edit.id)
      : draft.mechanics.find((mechanic) => sameName(mechanic.name, name));
    if (found) {
      // A match by name keeps its stored spelling; renaming needs the id.
      if (edit.id) found.name = name.trim();
      assignFields(found, { description, numbers: numbers.data, object: edit.object });
      return { ok: true, id: found.id };
    }

    const mechanic = {
      id: freshId("m_", draft.mechanics),
      name: name.trim(),
      description,
      numbers: numbers.data ?? [],
    };
    assignFields(mechanic, { object: edit.object || null });
    draft.mechanics.push(mechanic);
    return { ok: true, id: mechanic.id };
  },

  "mechanic.remove"(draft, edit) {
    draft.mechanics = without(draft.mechanics, (mechanic) => mechanic.id === edit.id);
    return { ok: true };
  },
};
