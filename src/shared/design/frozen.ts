import type { z } from "zod";
import { ConceptSection, Design, KEYED, Mechanic } from "./design.ts";
import { BoardNode } from "./records/node.ts";
import { Sound } from "./records/sound.ts";
import { Character, LoreEntry } from "./records/story.ts";
import { Style } from "./records/style.ts";
import { difference } from "./write.ts";

/**
 * Designs and entities that were validated and frozen here, each with its schema. They can't have changed since, so a
 * change of one object among thousands costs the validation of that one.
 */
const settled = new WeakMap<object, z.ZodType>();

const ENTITIES = {
  concept: ConceptSection,
  board: BoardNode,
  mechanics: Mechanic,
  characters: Character,
  lore: LoreEntry,
  sounds: Sound,
} as const satisfies Partial<Record<keyof Design, z.ZodType>>;

/** The lists of a design. Whatever else it holds is one value. */
export const LISTS = Object.keys(ENTITIES) as (keyof typeof ENTITIES)[];

type Entity = { id: string; key?: string };
export type Checked = { ok: true; design: Design } | { ok: false; issues: z.core.$ZodIssue[] };

/** Freezes a freshly validated value. A field set to undefined is an absent one: stored and sent, it would be gone. */
function settle<T extends object>(value: T): T {
  // Loading walks every record of the game: `for…in` costs half of what Object.entries does.
  for (const field in value) {
    const part = value[field];
    if (part === undefined) delete value[field];
    else if (typeof part === "object" && part !== null) settle(part);
  }
  return Object.freeze(value);
}

/** Makes a freshly validated design a value that nobody can change. */
export function settleDesign(design: Design): Design {
  settle(design);
  for (const list of LISTS) for (const entity of design[list]) settled.set(entity, ENTITIES[list]);
  settled.set(design.style, Style);
  settled.set(design, Design);
  return design;
}

/**
 * Validates a changed design whole, by looking only at what `before` doesn't have in common with it. The lists that are
 * new in it become the valid design's own.
 */
export function revalidate(next: Design, before: Design): Checked {
  if (next === before && settled.has(before)) return { ok: true, design: before };
  const design = settled.has(before) ? changedParts(next, before) : null;
  if (design) return { ok: true, design };
  const full = Design.safeParse(next); // the long way, which words the issues in their order
  return full.success ? { ok: true, design: settleDesign(full.data) } : { ok: false, issues: full.error.issues };
}

/** The valid design, or null when anything is wrong or can't be told from the parts. */
function changedParts(next: Design, before: Design): Design | null {
  if (next.version !== before.version || next.schemaRev !== before.schemaRev || typeof next.title !== "string")
    return null;
  const style = settledOr(Style, next.style);
  if (!style) return null;
  const design = { ...before, title: next.title, style };
  for (const list of LISTS) {
    if (next[list] === before[list]) continue;
    const entities = changedList(list, next[list], before[list]);
    if (!entities) return null;
    Object.assign(design, { [list]: entities });
  }
  settled.set(design, Design);
  return Object.freeze(design);
}

function changedList(
  list: keyof typeof ENTITIES,
  next: readonly Entity[],
  before: readonly Entity[],
): readonly Entity[] | null {
  if (!Array.isArray(next)) return null;
  const { start, end } = difference(next, before);
  const entities: Entity[] = Object.isFrozen(next) ? [...next] : (next as Entity[]);
  for (let i = start; i < end; i++) {
    const valid = settledOr<Entity>(ENTITIES[list], entities[i] as Entity);
    if (!valid) return null;
    entities[i] = valid;
  }
  const changed = entities.slice(start, end);
  const sameKeys = next.length === before.length && changed.every(({ key }, i) => key === before[start + i]?.key);
  if (KEYED.some((keyed) => keyed === list) && !sameKeys) {
    const keys = new Set(changed.map(({ key }) => key));
    const isTaken = ({ key }: Entity, i: number) => (i < start || i >= end) && keys.has(key);
    if (keys.size < changed.length || (keys.size > 0 && entities.some(isTaken))) return null;
  }
  return Object.freeze(entities);
}

function settledOr<T extends object>(schema: z.ZodType<T>, value: T): T | null {
  if (typeof value === "object" && value !== null && settled.get(value) === schema) return value;
  const result = schema.safeParse(value);
  if (!result.success) return null;
  settled.set(settle(result.data), schema);
  return result.data;
}
