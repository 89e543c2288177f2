import type { ConceptSection, Design } from "../../shared/design/design.ts";
import { type Edit, sameName } from "../../shared/edits/edit.ts";
import type { SelectionRef } from "../../shared/entities/chat-context.ts";
import type { EditPlan } from "../state/blueprint.ts";
import { counted } from "../window/words.ts";

/** What the window does to the concept's sections. Each is worked out on the newest design, when its turn comes. */

export const TITLE_MAX = 80;

export function hasSection({ concept }: Design, title: string): boolean {
  return concept.some((section) => sameName(section.title, title));
}

/** A section of that title would be taken for the new one, and lose its text. */
export const addSection =
  (title: string) =>
  (design: Design): Edit | null =>
    hasSection(design, title) ? null : { type: "section.upsert", title, body: "" };

/**
 * An edit of a section names both its title and its text. Only one of them was typed here: the other is taken as it is
 * now, or an older one would come back. A section that is gone by now returns with what was typed.
 */
export const changeSection =
  (section: ConceptSection, typed: (newest: ConceptSection) => { title: string } | { body: string }) =>
  ({ concept }: Design): Edit => {
    const newest = concept.find(({ id }) => id === section.id) ?? section;
    return { type: "section.upsert", ...newest, ...typed(newest) };
  };

export const moveSection =
  (id: string, step: 1 | -1) =>
  ({ concept }: Design): Edit | null => {
    const index = concept.findIndex((section) => section.id === id) + step;
    return index < 0 || index >= concept.length ? null : { type: "section.move", id, index };
  };

export const removeSection =
  (id: string): EditPlan =>
  ({ concept }) => {
    const section = concept.find((one) => one.id === id);
    if (!section) return { edits: [] };
    const edits: Edit[] = [{ type: "section.remove", id }];
    if (!section.body.trim()) return { edits };
    const title = `Delete the section ${section.title || "Untitled"}?`;
    const words = section.body.trim().split(/\s+/).length;
    const lines = [`its text (${counted(words, "word")})`];
    return { edits, ask: { title, lines, confirm: "Delete", danger: true } };
  };

export function refOf({ id, title }: ConceptSection): SelectionRef {
  return { kind: "section", id, label: title || "Untitled section" };
}
