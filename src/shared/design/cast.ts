/** Who plays whom: the board's objects and the Story's characters, and the picture that the two share. */
import type { Design } from "./design.ts";
import { byId, grouped, keptUnder } from "./lookup.ts";
import type { ImageRef } from "./records/image.ts";
import type { BoardNode } from "./records/node.ts";
import type { Character, ElementRef, LoreEntry } from "./records/story.ts";
import { elementOf, refKey, sameRef } from "./story-refs.ts";
import { difference, each } from "./write.ts";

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
 * two are one picture. Every edit leaves both sides settled, and loading settles what earlier studios and other programs
 * have written. Two that are to differ have the other's picture among their earlier ones.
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
  for (const object of design.board) {
    const tie = sharing.openTie(object);
    const takesIt = (other: BoardNode) => !includes(sharing.now(other).sheetVersions, tie?.entry.concept);
    if (tie) sharing.share(object, tie, objectsOf(design, tie.ref).filter(takesIt));
  }
  return sharing.result();
}

/** Settles the pictures that an edit has changed, and those of the objects that stand for another entry since. */
export function settlePictures(before: Design, after: Design): Design {
  const nodes = changed(before.board, after.board, nodeTies);
  const characters = changed(before.characters, after.characters, entryTies);
  const lore = changed(before.lore, after.lore, entryTies);
  const picked = after.style.scale.player.object;
  const isPicked = picked !== before.style.scale.player.object;
  if (!nodes && !characters && !lore && !isPicked) return after;

  let design = after;
  const refs: ElementRef[] = [];
  for (const [kind, entries] of [
    ["character", characters],
    ["lore", lore],
  ] as const) {
    for (const { key } of entries?.were ?? []) refs.push({ kind, key });
    for (const { key, concept, concepts } of entries?.now ?? []) {
      const ref = { kind, key };
      refs.push(ref);
      if (concept && concept.id !== elementOf(before, ref)?.concept?.id)
        design = conceptToObjects(design, ref, concept, concepts);
    }
  }
  for (const { id } of nodes?.now ?? []) {
    const old = byId(before.board).get(id);
    const node = byId(design.board).get(id);
    if (old && node?.sheet && node.sheet.id !== old.sheet?.id) design = sheetToStory(design, node, node.sheet);
  }

  const recast = design === after ? nodes : changed(before.board, design.board, nodeTies); // new art ties its objects anew
  for (const node of [...(recast?.were ?? []), playerNode(before)]) {
    if (node?.from) refs.push(node.from);
    for (const { key } of node ? playing(before, node) : []) refs.push({ kind: "character", key });
  }

  const family = refs.flatMap((ref) => [...objectsOf(before, ref), ...objectsOf(design, ref)]);
  const touched = [...(nodes?.now ?? []), ...family, playerNode(design)].flatMap((node) => (node ? [node.id] : []));
  const [earlier, sharing] = [new Sharing(before), new Sharing(design)];
  for (const id of new Set(touched)) {
    const object = byId(design.board).get(id);
    const tie = object && tieOf(design, object);
    if (!tie) continue;
    const old = byId(before.board).get(id);
    const oldEntry = elementOf(before, tie.ref);
    const isNamed = object.from ? !isFrom(old, tie.ref) : plays(object, tie.entry) && !plays(object, oldEntry);
    if (isNamed) sharing.join(object, tie);
    // What was open before was written by another program, and is for loading to settle.
    else if (sharing.openTie(object) && !(old && earlier.openTie(old))) {
      // Whoever is the player now, for want of another, must not get the face of the one who was.
      const isMeant = !old || !oldEntry || old.kind !== object.kind || (isPicked && picked === id);
      if (isMeant && !(object.sheet && tie.entry.concept)) sharing.share(object, tie);
      else sharing.part(object, tie);
    }
  }
  return sharing.result();
}

/** What says whose picture an object, or a Story entry, shows. */
function nodeTies({ kind, from, sheet, sheetVersions }: BoardNode): unknown[] {
  return [kind, from?.kind, from?.key, sheet?.id, ...sheetVersions.map(({ id }) => id)];
}

function entryTies(entry: Character | LoreEntry): unknown[] {
  const cast = "object" in entry || "role" in entry ? [entry.object, entry.role] : [];
  return [...cast, entry.concept?.id, ...entry.concepts.map(({ id }) => id)];
}

/** The part of a list in which an edit has changed a tie or a picture, as it is and as it was; undefined when there is none. */
function changed<T extends { id: string }>(
  before: readonly T[],
  after: readonly T[],
  ties: (entry: T) => unknown[],
): { now: readonly T[]; were: readonly T[] } | undefined {
  if (after === before) return undefined;
  const { start, end, oldEnd } = difference(after, before);
  const [now, were] = [after.slice(start, end), before.slice(start, oldEnd)];
  const isSame = (entry: T, index: number) => {
    const old = were[index];
    return entry.id === old?.id && `${ties(entry)}` === `${ties(old)}`;
  };
  return now.length === were.length && now.every(isSame) ? undefined : { now, were };
}

function isFrom(node: BoardNode | undefined, ref: ElementRef): boolean {
  return node?.from !== undefined && sameRef(node.from, ref);
}

function plays({ id }: BoardNode, entry: Character | LoreEntry | undefined): boolean {
  return entry !== undefined && "object" in entry && entry.object === id;
}

function includes(pictures: readonly ImageRef[], picture: ImageRef | undefined): boolean {
  return pictures.some(({ id }) => id === picture?.id);
}

/** Whoever is the player for want of another, and has a character of their own in the Story, isn't the hero. */
function hasNamesake({ characters }: Design, { name }: BoardNode, hero: Character | LoreEntry | undefined): boolean {
  const isCalledSo = (entry: Character | LoreEntry) => entry.name.trim().toLowerCase() === name.trim().toLowerCase();
  return hero !== undefined && !isCalledSo(hero) && characters.some(isCalledSo);
}

type Tie = { ref: ElementRef; entry: Character | LoreEntry };

/** Whose picture an object shows: that of the entry it was made from, else of the first character it plays. */
function tieOf(design: Design, node: BoardNode): Tie | undefined {
  const entry = node.from ? elementOf(design, node.from) : playing(design, node)[0];
  if (!node.from && !plays(node, entry) && hasNamesake(design, node, entry)) return undefined;
  return entry && { entry, ref: { kind: node.from?.kind ?? "character", key: entry.key } };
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

  /** An object's entry, when the two show different pictures and aren't meant to. */
  openTie(node: BoardNode): Tie | undefined {
    const { kind, sheet, sheetVersions } = this.now(node);
    const tie = SHEETED.has(kind) ? tieOf(this.#design, node) : undefined;
    if (!tie) return undefined;
    const { concept, concepts } = this.now(tie.entry);
    // What the user took off or took back is still among the earlier pictures, and stays there.
    const isSettled = concept?.id === sheet?.id || includes(sheetVersions, concept) || includes(concepts, sheet);
    return isSettled || this.#isShown(tie) ? undefined : tie;
  }

  /** Objects of one entry may differ: once one of them shows its concept art, the others are left as they are. */
  #isShown({ ref, entry }: Tie): boolean {
    const { concept } = this.now(entry);
    return concept !== undefined && objectsOf(this.#design, ref).some((one) => this.now(one).sheet?.id === concept.id);
  }

  /** An object begins to stand for an entry, whatever the two have shown before. */
  join(object: BoardNode, tie: Tie): void {
    const { sheet } = this.now(object);
    const isAnother = sheet !== undefined && sheet.id !== this.now(tie.entry).concept?.id;
    if (!isAnother || !this.#isShown(tie)) this.share(object, tie);
  }

  /** The newer of two pictures becomes both sides', an empty side takes the other's. */
  share(object: BoardNode, { ref, entry }: Tie, family: readonly BoardNode[] = [object]): void {
    const { kind, sheet: shown } = this.now(object);
    const { concept, concepts } = this.now(entry);
    const sheet = SHEETED.has(kind) ? shown : undefined;
    if (concept && (!sheet || concept.createdAt > sheet.createdAt)) {
      for (const other of family) this.drawAfter(other, ref, concept, concepts);
    } else if (sheet) {
      this.tellStory(object, sheet);
    }
  }

  /** Each side keeps what it shows: the other's picture counts as one that was taken off. */
  part(object: BoardNode, { entry }: Tie): void {
    const [node, element] = [this.now(object), this.now(entry)];
    const { sheet, sheetVersions } = node;
    const { concept, concepts } = element;
    if (concept) this.#changed.set(object, { ...node, sheetVersions: kept(concept, sheetVersions, sheet) });
    else this.#changed.set(entry, { ...element, concepts: kept(sheet, concepts) });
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
    const origin = from && elementOf(this.#design, from);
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
    const lists = { board: each(board, now), characters: each(characters, now), lore: each(lore, now) };
    for (const list of Object.values(lists)) Object.freeze(list);
    return Object.freeze({ ...this.#design, ...lists }); // frozen, since it may be looked up in often
  }
}
