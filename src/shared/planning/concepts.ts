/** What an object's picture is drawn from, when it no longer matches that, and which pictures are drawn together. */
import type { Design } from "../design/design.ts";
import { keptUnder } from "../design/lookup.ts";
import { formatOf, isDirectional } from "../design/node-facts.ts";
import { type ImageRef, kept } from "../design/records/image.ts";
import type { BoardNode } from "../design/records/node.ts";
import type { Style } from "../design/records/style.ts";
import type { Edit } from "../edits/edit.ts";
import { fnv1a } from "../entities/canonical.ts";
import {
  framePinned,
  hasOwnStyle,
  lookFrame,
  lookInUse,
  SHOT_RANK,
  STYLE_REFERENCE_COUNT,
  styleFor,
} from "../look/look-in-use.ts";
import { boardOf } from "../references/references.ts";
import { capital } from "../words.ts";

/** The most objects that are drawn on one sheet. */
export const SHEET_PIECES = 8;

const INPUT_WORDS = { brief: "what it looks like", style: "the style" } as const;
export type ConceptInput = keyof typeof INPUT_WORDS;

export type ConceptInputs = NonNullable<ImageRef["inputs"]>;

/**
 * Pictures drawn years ago carry these hashes: another field, another order or a missing value in place of null would
 * mark every picture of every game as out of date.
 */
export function conceptInputs(design: Design, object: BoardNode): ConceptInputs {
  const { style } = design;
  const isPlain = !object.style && !drawnWithoutReferences(style, object);
  return {
    v: 2,
    brief: looksHash(object),
    style: isPlain ? gameStyleHash(style) : styleHash(style, object),
  };
}

const looksHash = keptUnder((object: BoardNode) => {
  const { name, kind, imagePrompt, description, hands, held, backdrop } = object;
  const looks = imagePrompt.trim() || description.trim();
  const list = [name.trim(), kind, formatOf(object), looks, hands ?? null, held ?? null, backdrop?.depth ?? null];
  return inputHash(list);
});

/** The same for every object that is drawn in the game's style and with its references. */
const gameStyleHash = keptUnder((style: Style) => styleHash(style, {}));

function styleHash(game: Style, object: Partial<BoardNode>): string {
  const { preset, direction, palette, references } = styleFor(game, object);
  const sent = chosenReferences(game, object, references).map(({ id }) => id);
  const frame = !hasOwnStyle(object.style) && framePinned(game) ? lookFrame(game) : null;
  const list = [preset ?? null, direction.trim(), palette, sent, game.camera ?? null];
  return inputHash(frame ? [...list, frame.id] : list);
}

export function inputHash(list: readonly unknown[]): string {
  return fnv1a(JSON.stringify(list)).toString(16).padStart(8, "0");
}

/** Of the style references given, those that go with the request for an object's picture. */
export function sentReferences(design: Design, object: BoardNode, references: readonly ImageRef[]): ImageRef[] {
  return chosenReferences(design.style, object, references);
}

/** Those of the look in use first, then the newest. */
function chosenReferences(game: Style, object: Partial<BoardNode>, references: readonly ImageRef[]): ImageRef[] {
  if (drawnWithoutReferences(game, object)) return [];
  const shots = lookInUse(game)?.shots ?? [];
  const ranks = new Map(shots.flatMap(({ kind, image }) => (image ? [[image.id, SHOT_RANK[kind]]] : [])));
  const rank = ({ id }: ImageRef) => ranks.get(id) ?? Number.MAX_SAFE_INTEGER;
  return references
    .filter(({ prompt }) => !boardOf(prompt))
    .toReversed()
    .toSorted((a, b) => rank(a) - rank(b))
    .slice(0, STYLE_REFERENCE_COUNT);
}

function drawnWithoutReferences(game: Style, { kind, format, backdrop }: Partial<BoardNode>): boolean {
  return !!backdrop && !!kind && !game.backdropReferences && formatOf({ kind, format }) === "background";
}

export type ConceptBatches = { alone: BoardNode[]; sheets: BoardNode[][] };

/** How objects are spread over pictures: each on one of its own, or several on a sheet. */
export function conceptBatches(
  design: Design,
  objects: readonly BoardNode[],
  { alone = false, fromConcept = false }: { alone?: boolean; fromConcept?: boolean } = {},
): ConceptBatches {
  // A tile is cut out of a sheet even when it's the only one there.
  const isOnlyPiece = (count: number, object: BoardNode) => !fromConcept && count === 1 && formatOf(object) !== "tile";
  const singles: BoardNode[] = [];
  const groups = new Map<string, BoardNode[]>();
  for (const object of objects) {
    if (alone || drawsAlone(design, object) || isOnlyPiece(objects.length, object)) {
      singles.push(object);
      continue;
    }
    const sent = sentReferences(design, object, design.style.references);
    const key = sent.map(({ id }) => id).join(",");
    groups.set(key, [...(groups.get(key) ?? []), object]);
  }
  const sheets: BoardNode[][] = [];
  for (const group of groups.values()) {
    if (isOnlyPiece(group.length, group[0] as BoardNode)) singles.push(...group);
    else for (let at = 0; at < group.length; at += SHEET_PIECES) sheets.push(group.slice(at, at + SHEET_PIECES));
  }
  return { alone: singles, sheets };
}

function drawsAlone({ style }: Design, object: BoardNode): boolean {
  const { kind } = object;
  if (kind === "character" || kind === "creature" || formatOf(object) === "background") return true;
  return hasOwnStyle(object.style) || isDirectional(style, object);
}

/** What changed since the object's picture was drawn. */
export function conceptChanges(design: Design, object: BoardNode): ConceptInput[] {
  const drawn = object.image?.inputs;
  const changes = changesSince(design, object, drawn);
  return drawn?.v === 2 ? changes : changes.filter((input) => input === "style"); // older looks were hashed another way
}

/** What changed since the object's concept sheet was drawn. */
export function sheetChanges(design: Design, object: BoardNode): ConceptInput[] {
  return changesSince(design, object, object.sheet?.inputs);
}

function changesSince(design: Design, object: BoardNode, drawn: ConceptInputs | undefined): ConceptInput[] {
  if (!drawn) return [];
  const now = conceptInputs(design, object);
  return (["brief", "style"] as const).filter((input) => drawn[input] !== now[input]);
}

export function conceptReason(changes: readonly ConceptInput[]): string {
  const words = changes.map((input) => INPUT_WORDS[input]).join(" and ");
  return words && `${capital(words)} changed since it was drawn.`;
}

/** Takes the picture as it is for one of the object and style of today. */
export function keepConceptEdit(design: Design, object: BoardNode): Edit | null {
  if (!object.image) return null;
  const image = { ...object.image, inputs: conceptInputs(design, object) };
  return { type: "node.update", id: object.id, patch: { image } };
}

export function earlierConcepts({ image, versions }: BoardNode): ImageRef[] {
  return versions.filter(({ id }) => id !== image?.id);
}

export function restoreConceptEdit(object: BoardNode, imageId: string): Edit | null {
  const image = object.versions.find(({ id }) => id === imageId);
  if (!image) return null;
  const versions = kept(object.image, object.versions, image);
  // A grip belongs to the picture it was placed on; that of the earlier one is found when it is cut again.
  return { type: "node.update", id: object.id, patch: { image, versions, ...(object.grip && { grip: null }) } };
}
