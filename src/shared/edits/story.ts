import type { z } from "zod";
import type { Design } from "../design/design.ts";
import { byId, byKey } from "../design/lookup.ts";
import { Character, type ElementRef, LoreEntry } from "../design/records/story.ts";
import { hasElement, missingRef, refsOf, sameRef } from "../design/story-refs.ts";
import { each, patched, put, without } from "../design/write.ts";
import { isRecord } from "../record.ts";
import { type Failure, fail, freshId, type Given, type HandlerTable, issues } from "./edit.ts";

/** An element as an edit gives it: a new one has no id yet. */
type Unnumbered<Schema extends z.ZodType> = Omit<z.input<Schema>, "id"> & { id?: string };

/**
 * Characters and world entries. Undoing can leave links, pins and parents that point at nothing. An element may keep
 * those it has, or its page could not be edited any more; only new ones are refused.
 */
export const storyHandlers = {
  "character.upsert"(design, edit: Given<{ character: Unnumbered<typeof Character> }>) {
    const read = readElement(Character, design.characters, edit.character, "character", "ch_");
    if (!read.ok) return read;
    const { element: character, stored } = read;
    const missing = missingRef(design, character.panels, [], refsOf(stored));
    if (missing) return fail(missing);
    return { ok: true, design: { ...design, characters: put(design.characters, character) }, id: character.id };
  },

  "character.remove"(design, edit: Given<{ key: string }>) {
    const { key } = edit;
    const characters = without(design.characters, (character) => character.key === key);
    if (characters === design.characters) return fail(`no character "${key}"`);
    return { ok: true, design: withoutRefs({ ...design, characters }, { kind: "character", key: key as string }) };
  },

  "lore.upsert"(design, edit: Given<{ entry: Unnumbered<typeof LoreEntry> }>) {
    const read = readElement(LoreEntry, design.lore, edit.entry, "world entry", "lo_");
    if (!read.ok) return read;
    const { element: entry, stored } = read;
    const { key, name, parent } = entry;
    if (parent && parent !== stored?.parent) {
      if (!hasElement(design, { kind: "lore", key: parent })) return fail(`no world entry "${parent}" to be part of`);
      if (isInside(design.lore, parent, key))
        return fail(`"${name}" can't be part of itself or of something inside it`);
    }
    const missing = missingRef(design, entry.panels, entry.pins, [{ kind: "lore", key }, ...refsOf(stored)]);
    if (missing) return fail(missing);
    return { ok: true, design: { ...design, lore: put(design.lore, entry) }, id: entry.id };
  },

  "lore.remove"(design, edit: Given<{ key: string }>) {
    const removed = byKey(design.lore).get(edit.key);
    if (!removed) return fail(`no world entry "${edit.key}"`);
    const { key, parent = null } = removed;
    const moved = <T extends Character | LoreEntry>(element: T, to: string | null) =>
      element.parent === key ? patched(element, { parent: to }) : element;
    const characters = each(design.characters, (character) => moved(character, parent));
    const others = without(design.lore, (entry) => entry.key === key);
    // Two entries can be stored that hold each other: neither may end up inside itself.
    const lore = each(others, (entry) => moved(entry, entry.key === parent ? null : parent));
    return { ok: true, design: withoutRefs({ ...design, characters, lore }, { kind: "lore", key }) };
  },
} satisfies HandlerTable;

/** The design without every link and map pin that names the element. */
function withoutRefs(design: Design, ref: ElementRef): Design {
  const isToIt = ({ to }: { to: ElementRef }) => sameRef(to, ref);
  const unlinked = <T extends Character | LoreEntry>(element: T): T => {
    const panels = each(element.panels, (panel) =>
      panel.kind === "links" && panel.links.some(isToIt) ? { ...panel, links: without(panel.links, isToIt) } : panel,
    );
    return panels === element.panels ? element : { ...element, panels };
  };
  const unpinned = (entry: LoreEntry) =>
    entry.pins.some(isToIt) ? { ...entry, pins: without(entry.pins, isToIt) } : entry;
  const lore = each(design.lore, (entry) => unpinned(unlinked(entry)));
  return { ...design, characters: each(design.characters, unlinked), lore };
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

type Read<T> = { ok: true; element: T; stored: T | undefined } | Failure;

/** The element that an upsert gives, with its id, and the one that it takes the place of. */
function readElement<T extends { id: string; key: string }>(
  schema: z.ZodType<T>,
  list: readonly T[],
  input: unknown,
  noun: string,
  prefix: string,
): Read<T> {
  const given = isRecord(input) ? { ...input, id: typeof input.id === "string" ? input.id : "" } : input;
  const { id, key } = isRecord(given) ? given : {};
  const stored = byKey(list).get(key);
  const renamed = !stored && id ? byId(list).get(id) : undefined;
  if (renamed) return fail(`the ${noun} ${id} has the key "${renamed.key}"; a key can't be changed`);
  const valid = schema.safeParse(given);
  if (!valid.success) return fail(issues(valid.error.issues, noun));
  const element = valid.data;
  return { ok: true, element: { ...element, id: stored?.id ?? (element.id || freshId(prefix, list)) }, stored };
}
