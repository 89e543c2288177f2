import type { z } from "zod";
import { conceptToObjects } from "../design/concept-links.ts";
import type { Design } from "../design/design.ts";
import { Character, type ElementRef, LoreEntry } from "../design/records/story.ts";
import { hasElement, missingRef, refsOf, sameRef } from "../design/story-refs.ts";
import { isRecord } from "../record.ts";
import { type Failure, fail, type HandlerTable, issues } from "./edit.ts";
import { freshId, without } from "./fields.ts";

/**
 * Characters and world entries. Undoing can leave links, pins and parents that point at nothing. An element may keep
 * those it has, or its page could not be edited any more; only new ones are refused.
 */
export const contentHandlers: HandlerTable = {
  "character.upsert"(draft, edit, { before }) {
    const read = readElement(Character, before.characters, edit.character, "character");
    if (!read.ok) return read;
    const { element: character, index } = read;
    const stored = before.characters[index];
    const missing = missingRef(before, character.panels, [], refsOf(stored));
    if (missing) return fail(missing);

    const id = upsert(draft.characters, character, index, "ch_");
    const { key, concept, concepts } = character;
    if (concept && concept.id !== stored?.concept?.id) conceptToObjects(draft, "character", key, concept, concepts);
    return { ok: true, id };
  },

  "character.remove"(draft, edit, { before }) {
    const { key } = edit;
    draft.characters = without(draft.characters, (character) => character.key === key);
    if (draft.characters.length === before.characters.length) return fail(`no character "${key}"`);
    dropRefs(draft, { kind: "character", key: key as string });
    return { ok: true };
  },

  "lore.upsert"(draft, edit, { before }) {
    const read = readElement(LoreEntry, before.lore, edit.entry, "world entry");
    if (!read.ok) return read;
    const { element: entry, index } = read;
    const stored = before.lore[index];
    const { key, name, parent, concept, concepts } = entry;
    if (parent && parent !== stored?.parent) {
      if (!hasElement(before, { kind: "lore", key: parent })) return fail(`no world entry "${parent}" to be part of`);
      if (isInside(before.lore, parent, key))
        return fail(`"${name}" can't be part of itself or of something inside it`);
    }
    const missing = missingRef(before, entry.panels, entry.pins, [{ kind: "lore", key }, ...refsOf(stored)]);
    if (missing) return fail(missing);

    const id = upsert(draft.lore, entry, index, "lo_");
    if (concept && concept.id !== stored?.concept?.id) conceptToObjects(draft, "lore", key, concept, concepts);
    return { ok: true, id };
  },

  "lore.remove"(draft, edit, { before }) {
    const removed = before.lore.find((entry) => entry.key === edit.key);
    if (!removed) return fail(`no world entry "${edit.key}"`);
    const { key, parent } = removed;
    draft.lore = without(draft.lore, (entry) => entry.key === key);
    for (const character of draft.characters) if (character.parent === key) moveTo(character, parent);
    for (const entry of draft.lore) {
      const holdsItself = parent === entry.key; // two entries can be stored that hold each other
      if (entry.parent === key) moveTo(entry, holdsItself ? undefined : parent);
    }
    dropRefs(draft, { kind: "lore", key });
    return { ok: true };
  },
};

/** Removes every link and map pin that names the element. */
function dropRefs(design: Design, ref: ElementRef): void {
  for (const { panels } of [...design.characters, ...design.lore]) {
    for (const panel of panels)
      if (panel.kind === "links") panel.links = without(panel.links, ({ to }) => sameRef(to, ref));
  }
  for (const entry of design.lore) entry.pins = without(entry.pins, ({ to }) => sameRef(to, ref));
}

function moveTo(element: Character | LoreEntry, parent: string | undefined): void {
  if (parent) element.parent = parent;
  else delete element.parent;
}

/** Whether `key` is the place `start` or lies around it. Entries can be stored that hold each other. */
function isInside(lore: readonly LoreEntry[], start: string, key: string): boolean {
  const parents = new Map(lore.map((entry) => [entry.key, entry.parent]));
  let place: string | undefined = start;
  for (let steps = 0; place && steps <= lore.length; steps++) {
    if (place === key) return true;
    place = parents.get(place);
  }
  return false;
}

type Read<T> = { ok: true; element: T; index: number } | Failure;

/** The element that an upsert gives, and its place in the list: -1 for a new one. */
function readElement<T extends { id: string; key: string }>(
  schema: z.ZodType<T>,
  list: readonly T[],
  input: unknown,
  noun: string,
): Read<T> {
  const given = isRecord(input) ? { ...input, id: typeof input.id === "string" ? input.id : "" } : input;
  const { id, key } = isRecord(given) ? given : {};
  const index = list.findIndex((element) => element.key === key);
  const renamed = index < 0 && id ? list.find((element) => element.id === id) : undefined;
  if (renamed) return fail(`the ${noun} ${id} has the key "${renamed.key}"; a key can't be changed`);
  const valid = schema.safeParse(given);
  return valid.success ? { ok: true, element: valid.data, index } : fail(issues(valid.error.issues, noun));
}

/** Puts the element in its place, or last. Its id is never changed. */
function upsert<T extends { id: string }>(list: T[], element: T, index: number, prefix: string): string {
  const id = list[index]?.id ?? (element.id || freshId(prefix, list));
  list[index < 0 ? list.length : index] = { ...element, id };
  return id;
}
