/** What the game is, in words and numbers: its title, its concept document and its mechanics. */
import { z } from "zod";
import { type ConceptSection, type Mechanic, MechanicNumber } from "../design/design.ts";
import { storedTuningKey, tuningKey, tuningKeys } from "../design/keys.ts";
import { byId } from "../design/lookup.ts";
import { each, patched, put, without } from "../design/write.ts";
import { type Fields, isRecord } from "../record.ts";
import { fail, freshId, type Given, type HandlerTable, issues, list, sameName, text } from "./edit.ts";

/**
 * A missing list parses to `undefined`, which leaves a mechanic's numbers as they are, whereas an
 * empty list replaces them with none.
 */
const Numbers = z.array(MechanicNumber).optional();

type MechanicFields = {
  id?: string;
  name: string;
  description?: string;
  numbers?: z.input<typeof Numbers>;
  object?: string | null;
};

export const documentHandlers = {
  rename(design, edit: Given<{ title: string }>) {
    return { ok: true, design: { ...design, title: text(edit, "title").trim() || design.title } };
  },

  "section.upsert"(design, edit: Given<{ id?: string; title: string; body?: string; after?: string }>) {
    const { concept } = design;
    const title = text(edit, "title");
    const body = bodyOf(edit);
    // An id that no section has doesn't fall back to the title: a new section is added, under a
    // fresh id rather than the given one.
    const found = edit.id ? byId(concept).get(edit.id) : titled(concept, title);
    if (found) {
      // Found by title, a section keeps its own spelling; found by id, it takes the new one. Its
      // body is replaced either way, by an empty one if none is given.
      const section = { ...found, title: edit.id ? title.trim() : found.title, body };
      return { ok: true, design: { ...design, concept: put(concept, section) }, id: found.id };
    }
    const { after } = edit;
    const before = concept.findIndex(
      (section) => typeof after === "string" && (section.id === after || sameName(section.title, after)),
    );
    const section = { id: freshId("s_", concept), title: title.trim(), body };
    // With `after` missing or matching nothing, the search gives -1 and the section goes last; a
    // match at 1 puts it at 2.
    const index = before < 0 ? concept.length : before + 1;
    return { ok: true, design: { ...design, concept: put(concept, section, index) }, id: section.id };
  },

  "section.remove"(design, edit: Given<{ id: string }>) {
    return { ok: true, design: { ...design, concept: without(design.concept, ({ id }) => id === edit.id) } };
  },

  "section.move"(design, edit: Given<{ id: string; index: number }>) {
    const section = byId(design.concept).get(edit.id);
    if (!section) return fail(`no section ${edit.id}`);
    if (!Number.isInteger(edit.index)) return fail("index must be a whole number");
    return { ok: true, design: { ...design, concept: put(design.concept, section, edit.index as number) } };
  },

  /**
   * A writer who says which sections they `known` leaves alone what others have done since then: a section that is given
   * without a title stays as it is by now, and one that they don't know stays where it is. A new one keeps the id that they
   * gave it: they go on writing in it under that id.
   */
  "concept.set"(design, edit: Given<{ sections: readonly Partial<ConceptSection>[]; known?: readonly string[] }>) {
    // Without `known` the list replaces the whole concept. An empty `known` is different: the
    // writer knows of no section, so `withAdded` brings back each one that the list lacks.
    const known = edit.known === undefined ? undefined : new Set(list(edit, "known"));
    // Each section of the design can be claimed once: it leaves this pool when matched, so two
    // wanted sections with the same title can't end up with the same id.
    const unmatched = [...design.concept];
    const concept: ConceptSection[] = [];
    for (const wanted of list(edit, "sections")) {
      if (!isRecord(wanted)) return fail("a concept section is a record of title and body");
      const named = byId(unmatched).get(wanted.id);
      if (known && wanted.title === undefined) {
        if (named) concept.push(...unmatched.splice(unmatched.indexOf(named), 1));
        continue;
      }
      const title = text(wanted, "title").trim();
      if (!title) return fail("a concept section needs a heading");
      // With `known`, an equal title isn't enough: the match could be somebody else's section, and
      // taking it would overwrite their text.
      const match = named ?? (known ? undefined : titled(unmatched, title));
      if (match) unmatched.splice(unmatched.indexOf(match), 1);
      const taken = [...design.concept, ...concept];
      const isFree = known && typeof wanted.id === "string" && wanted.id !== "" && !byId(taken).has(wanted.id);
      const id = match?.id ?? (isFree ? (wanted.id as string) : freshId("s_", taken));
      concept.push({ id, title, body: bodyOf(wanted) });
    }
    return { ok: true, design: { ...design, concept: known ? withAdded(concept, design.concept, known) : concept } };
  },

  "mechanic.upsert"(design, edit: Given<MechanicFields>) {
    const { mechanics } = design;
    const name = text(edit, "name");
    const description = edit.description === undefined ? "" : text(edit, "description");
    const numbers = Numbers.safeParse(edit.numbers);
    if (!numbers.success) return fail(issues(numbers.error.issues, "numbers"));

    const found = edit.id ? byId(mechanics).get(edit.id) : mechanics.find((mechanic) => sameName(mechanic.name, name));
    const old = found ?? { id: freshId("m_", mechanics), name: name.trim(), description: "", numbers: [] };
    const newName = edit.id ? name.trim() : old.name;
    const taken = new Set([...tuningKeys(mechanics)].flatMap(([id, key]) => (id === old.id ? [] : [key])));
    // In a patch, undefined leaves a field alone and null clears it. So an existing mechanic keeps
    // its object when none is given, a new one stores none, and the key is worked out only for a
    // new mechanic or a changed name.
    const mechanic = patched(old, {
      name: newName,
      description,
      numbers: numbers.data,
      object: found ? edit.object : edit.object || null,
      key: found?.name === newName ? undefined : storedTuningKey(newName, tuningKey(newName, taken)),
    });
    const changed = withKeysOf(mechanics, put(mechanics, mechanic), old.id);
    return { ok: true, design: { ...design, mechanics: changed }, id: old.id };
  },

  "mechanic.remove"(design, edit: Given<{ id: string }>) {
    // A key can depend on the mechanics above it, so taking one out could shift the keys of those
    // below; `withKeysOf` holds them.
    const left = without(design.mechanics, ({ id }) => id === edit.id);
    return { ok: true, design: { ...design, mechanics: withKeysOf(design.mechanics, left) } };
  },
} satisfies HandlerTable;

/** The game's code reads numbers under their mechanic's key: what is done to one mechanic must not give another's key away. */
function withKeysOf(before: readonly Mechanic[], mechanics: Mechanic[], changed?: string): Mechanic[] {
  const [had, has] = [tuningKeys(before), tuningKeys(mechanics)];
  return each(mechanics, (one) => {
    // A key that would come out different now is stored on its mechanic as it was; the other
    // mechanics are returned untouched. `changed` is exempt, since its key has just been chosen.
    const key = had.get(one.id);
    return one.id === changed || key === has.get(one.id) ? one : patched(one, { key });
  });
}

/** What somebody has written, with the sections that they didn't know of: each behind the one that it stands behind now. */
export function withAdded<Section extends { id?: string }>(
  written: readonly Section[],
  now: readonly (Section & { id: string })[],
  known: ReadonlySet<unknown>,
): Section[] {
  // Sections added here serve as neighbours for the next: with A, C written, A, X, Y, C there now,
  // and A and C known, X lands behind A, then Y behind X.
  const sections = [...written];
  const placeOf = (wanted: string) => sections.findIndex(({ id }) => id === wanted);
  for (const [index, section] of now.entries()) {
    // A known section that isn't in `written` was taken out by the writer, so it stays out.
    if (known.has(section.id) || placeOf(section.id) >= 0) continue;
    const before = now[index - 1];
    const place = before ? placeOf(before.id) + 1 : 0;
    // Place 0 has two causes: no section stands before this one, which means the front, or its
    // neighbour isn't in the list (-1 + 1), which means the end.
    sections.splice(before && place === 0 ? sections.length : place, 0, section);
  }
  return sections;
}

function titled(sections: readonly ConceptSection[], title: string): ConceptSection | undefined {
  return sections.find((section) => sameName(section.title, title));
}

function bodyOf(from: Fields): string {
  return from.body === undefined ? "" : text(from, "body");
}
