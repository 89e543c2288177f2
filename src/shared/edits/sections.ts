/*
 * Changes the title and the concept sections of a draft in place and reports success, with an id
 * for an upsert, or a refusal. Sections are found by id or by heading, and one that is found stays
 * the same record, so its id survives a new heading or body. `titled` and `bodyOf` give the upsert
 * and the full rewrite the same rules for headings and for bodies left out.
 */
import type { ConceptSection } from "../design/records/concept.ts";
import { type Fields, isRecord } from "../record.ts";
import { byId, fail, type HandlerTable } from "./edit.ts";
import { freshId, list, sameName, text, without } from "./fields.ts";

/** The game's title and its concept document. */
export const sectionHandlers: HandlerTable = {
  rename(draft, edit) {
    draft.title = text(edit, "title").trim() || draft.title;
    return { ok: true };
  },

  "section.upsert"(draft, edit) {
    const title = text(edit, "title");
    const body = bodyOf(edit);
    // A given id decides alone: if it matches nothing, a new section is added even when the
    // heading is already in use.
    const found = edit.id ? byId(draft.concept, edit.id) : titled(draft.concept, title);
    if (found) {
      // Found by heading, a section keeps its spelling: "pitch " finds "Pitch" and leaves it so.
      if (edit.id) found.title = title.trim();
      found.body = body;
      return { ok: true, id: found.id };
    }
    const { after } = edit;
    // Stays -1 when `after` is missing, isn't text or matches nothing, and the new section then
    // goes last.
    const before = draft.concept.findIndex(
      (section) => typeof after === "string" && (section.id === after || sameName(section.title, after)),
    );
    const section = { id: freshId("s_", draft.concept), title: title.trim(), body };
    draft.concept.splice(before < 0 ? draft.concept.length : before + 1, 0, section);
    return { ok: true, id: section.id };
  },

  "section.remove"(draft, edit) {
    draft.concept = without(draft.concept, (section) => section.id === edit.id);
    return { ok: true };
  },

  "section.move"(draft, edit) {
    const from = draft.concept.findIndex((section) => section.id === edit.id);
    if (from < 0) return fail(`no section ${edit.id}`);
    if (!Number.isInteger(edit.index)) return fail("index must be a whole number");
    const [section] = draft.concept.splice(from, 1) as [ConceptSection];
    // The section is already out, so the index counts among the others. A negative start would
    // make `splice` count from the end, hence the lower bound; one past the end simply appends.
    draft.concept.splice(Math.max(0, edit.index as number), 0, section);
    return { ok: true };
  },

  "concept.set"(draft, edit) {
    // A copy to strike matches from, so no stored section is used twice, while `draft.concept`
    // keeps the full list for `freshId`.
    const unmatched = [...draft.concept];
    const sections: ConceptSection[] = [];
    for (const wanted of list(edit, "sections")) {
      if (!isRecord(wanted)) return fail("a concept section is a record of title and body");
      const title = text(wanted, "title").trim();
      if (!title) return fail("a concept section needs a heading");
      const match = byId(unmatched, wanted.id) ?? titled(unmatched, title);
      if (match) unmatched.splice(unmatched.indexOf(match), 1);
      // Ids of the old document and of sections added in this loop are both taken, so a new
      // section can't pass for a dropped one.
      const section = match ?? { id: freshId("s_", [...draft.concept, ...sections]), title, body: "" };
      section.title = title;
      section.body = bodyOf(wanted);
      sections.push(section);
    }
    draft.concept = sections;
    return { ok: true };
  },
};

function titled(sections: ConceptSection[], title: string): ConceptSection | undefined {
  return sections.find((section) => sameName(section.title, title));
}

function bodyOf(from: Fields): string {
  return from.body === undefined ? "" : text(from, "body");
}
