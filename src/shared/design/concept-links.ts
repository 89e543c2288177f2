import { withoutDrafts } from "../drafts.ts";
import { objectOfCharacter } from "../scale/sizes.ts";
import type { Design } from "./design.ts";
import type { ImageRef } from "./records/image.ts";
import type { BoardNode } from "./records/node.ts";
import type { Character, ElementRef, LoreEntry } from "./records/story.ts";

/*
 * A character or creature object that stands for a Story entry has the entry's concept art as its concept sheet: the
 * two are one picture, and a change of either side is carried to the other. The design given may be the draft of an
 * edit; the records that come back can then be written to.
 */

/** The kinds of object that carry a concept sheet. */
const SHEETED: ReadonlySet<BoardNode["kind"]> = new Set(["character", "creature"]);

/** The most earlier pictures that an object or a Story entry holds. */
const VERSIONS = 8;

/** The id of the object that plays a character. */
export function playedBy(design: Design, character: Character): string | undefined {
  return objectOfCharacter(withoutDrafts(design), character)?.id;
}

/** The characters that an object plays. */
function playing(design: Design, node: BoardNode): Character[] {
  const plain = withoutDrafts(design);
  return select(design.characters, (character) => playerOf(plain, character) === node.id);
}

/** As playedBy, without a walk over the board to see that the object is there: cheap enough to ask of everyone. */
function playerOf(design: Design, character: Character): string | undefined {
  return character.object || playedBy(design, character);
}

/** The objects made from a Story entry, and for a character the one that plays it too. */
function objectsOf(design: Design, kind: ElementRef["kind"], key: string): BoardNode[] {
  const characters = kind === "character" ? select(design.characters, (character) => character.key === key) : [];
  const players = characters.map((character) => playedBy(design, character));
  return select(design.board, ({ id, from }) => (from?.kind === kind && from.key === key) || players.includes(id));
}

/** The earlier pictures, newest first, once `next` or nothing takes the place of `replaced`. */
export function kept(replaced: ImageRef | undefined, earlier: readonly ImageRef[], next?: ImageRef): ImageRef[] {
  const versions = new Map<string, ImageRef>();
  for (const picture of replaced ? [replaced, ...earlier] : earlier) {
    if (picture.id !== next?.id && !versions.has(picture.id)) versions.set(picture.id, picture);
  }
  return [...versions.values()].slice(0, VERSIONS);
}

/** Gives a Story entry's new concept art to its objects. */
export function conceptToObjects(
  design: Design,
  kind: ElementRef["kind"],
  key: string,
  concept: ImageRef,
  earlier: readonly ImageRef[] = [],
): void {
  for (const node of objectsOf(design, kind, key)) {
    node.from = { kind, key, image: concept };
    if (!SHEETED.has(node.kind) || node.sheet?.id === concept.id) continue;
    node.sheetVersions = kept(node.sheet, [...earlier, ...node.sheetVersions], concept);
    node.sheet = concept;
  }
}

/** Gives an object's new concept sheet to the entry that the object was made from and to the characters it plays. */
export function sheetToStory(design: Design, node: BoardNode, sheet: ImageRef): void {
  const { from } = node;
  const list: (Character | LoreEntry)[] = from?.kind === "lore" ? design.lore : design.characters;
  const origin = from ? select(list, (entry) => entry.key === from.key) : [];
  for (const entry of new Set([...origin, ...playing(design, node)])) {
    if (entry.concept?.id === sheet.id) continue;
    entry.concepts = kept(entry.concept, [...node.sheetVersions, ...entry.concepts], sheet);
    entry.concept = sheet;
  }
  if (from) node.from = { ...from, image: sheet };
}

/** Settles, for every object of a design being loaded, whether its sheet or its entry's concept art is the picture. */
export function linkConcepts(design: Design): void {
  const characters = new Map(design.characters.map((character) => [character.key, character]));
  const lore = new Map(design.lore.map((entry) => [entry.key, entry]));
  const cast = new Map<string, Character>(); // by the object that plays them
  for (const character of design.characters) {
    const object = playerOf(design, character);
    if (object && !cast.has(object)) cast.set(object, character);
  }

  const settled = new Set<Character | LoreEntry>();
  for (const node of design.board) {
    if (!SHEETED.has(node.kind)) continue;
    const { from, sheet } = node;
    const entry = from ? (from.kind === "lore" ? lore : characters).get(from.key) : cast.get(node.id);
    if (!entry || entry.concept?.id === sheet?.id || settled.has(entry)) continue;
    settled.add(entry);
    const { concept, concepts, key } = entry;
    const kind = from?.kind ?? "character";
    // Objects of one entry may differ: once one of them shows its concept art, the others are left as they are.
    if (concept && objectsOf(design, kind, key).some((other) => other.sheet?.id === concept.id)) continue;
    if (concept && (!sheet || concept.createdAt > sheet.createdAt)) {
      conceptToObjects(design, kind, key, concept, concepts);
    } else if (sheet) {
      sheetToStory(design, node, sheet);
    }
  }
}

/** As `filter`, but of a list in a draft only the entries that pass become drafts: for thousands, that is dear. */
function select<T>(list: T[], test: (entry: T) => boolean): T[] {
  return withoutDrafts(list).flatMap((entry, index) => (test(entry) ? [list[index] as T] : []));
}
