/** Who plays whom: the board's objects and the Story's characters, and the picture that the two share. */
import type { Design } from "./design.ts";
import { byId, grouped, keptUnder } from "./lookup.ts";
import type { ImageRef } from "./records/image.ts";
import type { BoardNode } from "./records/node.ts";
import type { Character, ElementRef, LoreEntry } from "./records/story.ts";
import { elementOf, refKey } from "./story-refs.ts";
import { each } from "./write.ts";

/** The object that the scale names, else the player character's, else the first character that plays nobody else. */
export function playerNode(design: Design): BoardNode | undefined {
  return player(design).node;
}

const player = keptUnder(({ board, characters, style }: Design) => {
  const hero = characters.find(({ role, object }) => role === "player" && object);
  const named = byId(board).get(style.scale.player.object) ?? byId(board).get(hero?.object);
  if (named) return { node: named };
  const others = new Set(characters.filter(({ role }) => role !== "player").map(({ object }) => object));
  return { node: board.find(({ id, kind }) => kind === "character" && !others.has(id)) };
});

/** The object that plays a Story character. */
export function objectOfCharacter(
  design: Design,
  character: Pick<Character, "object" | "role">,
): BoardNode | undefined {
  if (character.object) return byId(design.board).get(character.object);
  return character.role === "player" ? playerNode(design) : undefined;
}

/** The characters that an object plays. */
export function playing(design: Design, node: Pick<BoardNode, "id">): readonly Character[] {
  return characters(design).get(node.id) ?? [];
}

const characters = keptUnder((design: Design) => {
  const player = playerNode(design)?.id;
  return grouped(
    design.characters.flatMap((character) => {
      const object = character.object || (character.role === "player" ? player : undefined);
      return object ? [[object, character] as const] : [];
    }),
  );
});

/** The objects made from a Story entry, and for a character the one that plays it too. */
export function objectsOf(design: Design, entry: ElementRef): readonly BoardNode[] {
  return objects(design).get(refKey(entry)) ?? [];
}

const objects = keptUnder((design: Design) => {
  const played = characters(design);
  return grouped(
    design.board.flatMap((node) => {
      const roles = played.get(node.id)?.map(({ key }) => refKey({ kind: "character", key })) ?? [];
      const refs = new Set(node.from ? [refKey(node.from), ...roles] : roles);
      return Array.from(refs, (ref) => [ref, node] as const);
    }),
  );
});

/*
 * A character or creature object that stands for a Story entry has the entry's concept art as its concept sheet: the
 * two are one picture, and a change of either side is carried to the other.
 */

/** The kinds of object that carry a concept sheet. */
const SHEETED: ReadonlySet<BoardNode["kind"]> = new Set(["character", "creature"]);

/** The most earlier pictures that an object or a Story entry holds. */
const VERSIONS = 8;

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
  entry: ElementRef,
  concept: ImageRef,
  earlier: readonly ImageRef[] = [],
): Design {
  const sharing = new Sharing(design);
  for (const node of objectsOf(design, entry)) sharing.drawAfter(node, entry, concept, earlier);
  return sharing.result();
}

/** Gives an object's new concept sheet to the entry that the object was made from and to the characters it plays. */
export function sheetToStory(design: Design, node: BoardNode, sheet: ImageRef): Design {
  const sharing = new Sharing(design);
  sharing.tellStory(node, sheet);
  return sharing.result();
}

/** Settles, for every object of a design being loaded, whether its sheet or its entry's concept art is the picture. */
export function linkConcepts(design: Design): Design {
  const sharing = new Sharing(design);
  const settled = new Set<Character | LoreEntry>();
  for (const object of design.board) {
    const entry = SHEETED.has(object.kind) ? entryOf(design, object) : undefined;
    if (!entry || settled.has(entry)) continue;
    const { sheet, sheetVersions, from } = sharing.now(object);
    const { concept, concepts, key } = sharing.now(entry);
    if (concept?.id === sheet?.id) continue;
    // What the user took off or took back is still among the earlier pictures, and stays there.
    if (includes(sheetVersions, concept) || includes(concepts, sheet)) continue;
    settled.add(entry);
    const ref = { kind: from?.kind ?? "character", key };
    const family = objectsOf(design, ref);
    // Objects of one entry may differ: once one of them shows its concept art, the others are left as they are.
    if (concept && family.some((other) => sharing.now(other).sheet?.id === concept.id)) continue;
    if (concept && (!sheet || concept.createdAt > sheet.createdAt)) {
      for (const other of family)
        if (!includes(other.sheetVersions, concept)) sharing.drawAfter(other, ref, concept, concepts);
    } else if (sheet) {
      sharing.tellStory(object, sheet);
    }
  }
  return sharing.result();
}

function entryOf(design: Design, node: BoardNode): Character | LoreEntry | undefined {
  return node.from ? elementOf(design, node.from) : playing(design, node)[0];
}

function includes(pictures: readonly ImageRef[], picture: ImageRef | undefined): boolean {
  return pictures.some(({ id }) => id === picture?.id);
}

/** Collects what a shared picture changes, so that a game's lists are written once however many pictures move. */
class Sharing {
  readonly #design: Design;
  readonly #changed = new Map<object, object>();

  constructor(design: Design) {
    this.#design = design;
  }

  /** A record of the design, with what was changed of it so far. */
  now<T extends object>(record: T): T {
    return (this.#changed.get(record) as T | undefined) ?? record;
  }

  drawAfter(node: BoardNode, { kind, key }: ElementRef, concept: ImageRef, earlier: readonly ImageRef[]): void {
    const old = this.now(node);
    const linked = { ...old, from: { kind, key, image: concept } };
    const sheetVersions = kept(old.sheet, [...earlier, ...old.sheetVersions], concept);
    const takesIt = SHEETED.has(old.kind) && old.sheet?.id !== concept.id;
    this.#changed.set(node, takesIt ? { ...linked, sheet: concept, sheetVersions } : linked);
  }

  tellStory(node: BoardNode, sheet: ImageRef): void {
    const { from, sheetVersions } = this.now(node);
    const origin = from && entryOf(this.#design, node);
    for (const entry of new Set([...(origin ? [origin] : []), ...playing(this.#design, node)])) {
      const old = this.now(entry);
      if (old.concept?.id === sheet.id) continue;
      const concepts = kept(old.concept, [...sheetVersions, ...old.concepts], sheet);
      this.#changed.set(entry, { ...old, concept: sheet, concepts });
    }
    if (from) this.#changed.set(node, { ...this.now(node), from: { ...from, image: sheet } });
  }

  result(): Design {
    if (this.#changed.size === 0) return this.#design;
    const { board, characters, lore } = this.#design;
    const now = <T extends object>(record: T) => this.now(record);
    return { ...this.#design, board: each(board, now), characters: each(characters, now), lore: each(lore, now) };
  }
}
