/** A game's world is held twice, as objects and in the Story. This tells which belong together, and which are alone. */
import { objectsOf, playing } from "../design/cast.ts";
import type { Design } from "../design/design.ts";
import { grouped, keptUnder } from "../design/lookup.ts";
import type { BoardNode } from "../design/records/node.ts";
import type { NodeKind } from "../design/records/primitives.ts";
import type { Character, ElementRef, LoreEntry } from "../design/records/story.ts";
import { formOf } from "../design/story-modules.ts";
import { elementOf } from "../design/story-refs.ts";

/** One Story entry, as seen from an object. */
export type StoryLink = ElementRef & { name: string };

/** The kinds of object that belong in the Story. */
export const WORLD_KINDS: readonly NodeKind[] = ["character", "creature", "vehicle", "item"];

const VIEW_ENDING = /[\s(-]+(?:front|rear|back|side|left|right|top)(?:\s*view)?\)?\s*$/i;
/** It says itself that it is one. */
const SAID_VIEW = /\([^()]*\)\s*$|view\s*$/i;

/** The Story entry that an object stands for. */
export function storyOf(design: Design, object: BoardNode): StoryLink | undefined {
  const { from } = object;
  const origin = from && elementOf(design, from);
  if (origin) return { kind: from.kind, key: origin.key, name: origin.name };
  const character = playing(design, object)[0];
  return character && { kind: "character", key: character.key, name: character.name };
}

/** The objects that stand for a Story entry. */
export function objectsOfStory(design: Design, link: ElementRef): readonly BoardNode[] {
  return objectsOf(design, link);
}

export function isCharacter(entry: Character | LoreEntry): entry is Character {
  return !("kind" in entry);
}

/** Whether the game should have an object for a Story entry. */
export function belongsInGame(entry: Character | LoreEntry): boolean {
  if (entry.storyOnly) return false;
  const form = isCharacter(entry) ? "character" : formOf(entry.kind);
  return form === "character" || form === "creature" || form === "thing";
}

export type WorldGaps = { notInStory: BoardNode[]; notInGame: StoryLink[] };

export const worldGaps: (design: Design) => WorldGaps = keptUnder((design: Design) => ({
  notInStory: design.board.filter((object) => WORLD_KINDS.includes(object.kind) && !storyOf(design, object)),
  notInGame: [...design.characters, ...design.lore].filter(belongsInGame).flatMap((entry) => {
    const link: StoryLink = { kind: isCharacter(entry) ? "character" : "lore", key: entry.key, name: entry.name };
    return objectsOf(design, link).length === 0 ? [link] : [];
  }),
}));

type Named = { name: string };

const withoutView = (name: string) => name.replace(VIEW_ENDING, "").trim() || name;

/** By what is left of them without such an ending, the objects' names. */
const namesByThing = keptUnder((objects: readonly Named[]) =>
  grouped(objects.map(({ name }) => [norm(withoutView(name)), norm(name)])),
);

/**
 * The name of the thing that an object shows: "Red car (side view)" is the "Red car", and so is "Red car - front" where the
 * game has another view of it. A "Full-Back" is no view.
 */
export function thingName(name: string, objects: readonly Named[]): string {
  const thing = withoutView(name);
  const isShared = () =>
    namesByThing(objects)
      .get(norm(thing))
      ?.some((other) => other !== norm(name));
  return thing === name || SAID_VIEW.test(name) || isShared() ? thing : name;
}

/** A name as names are compared. */
export function norm(name: string): string {
  return name.trim().toLowerCase();
}
