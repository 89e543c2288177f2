/**
 * Edits of one object that reach further: into the Story, and to who the player is. The player is found by rule until
 * somebody picks one, so an edit elsewhere could hand that role on without anybody asking for it.
 */
import { playerNode } from "../design/cast.ts";
import type { Design } from "../design/design.ts";
import { slugKey } from "../design/keys.ts";
import { byId, keptUnder } from "../design/lookup.ts";
import type { BoardNode } from "../design/records/node.ts";
import type { Character } from "../design/records/story.ts";
import { applyEdit } from "../edits/apply.ts";
import { type Edit, fail } from "../edits/edit.ts";
import { charactersOf, isDefaultPlayer, isPlayer } from "./roles.ts";

/** Edits to be applied as one, and in plain words what they change beside what was asked for. */
export type EditPlan = { ok: true; edits: Edit[]; fallout: string[] } | { ok: false; error: string };

export function done(edits: Edit[], fallout: string[] = []): EditPlan {
  return { ok: true, edits, fallout };
}

export function withoutKey<T extends object, Field extends keyof T>(record: T, field: Field): Omit<T, Field> {
  const { [field]: _, ...rest } = record;
  return rest;
}

/** Picks the present player for good, when edits would otherwise make another object the player. */
function keepPlayerEdit(design: Design, edits: Edit[]): { edit: Edit; fallout: string } | undefined {
  const player = playerNode(design);
  if (!player || !isDefaultPlayer(design, player)) return undefined;
  const after = applyEdit(design, { type: "batch", edits });
  if (!after.ok || !byId(after.design.board).has(player.id) || isPlayer(after.design, player)) return undefined;
  return pickPlayer(player);
}

export function pickPlayer({ id, name }: BoardNode): { edit: Edit; fallout: string } {
  return {
    edit: { type: "style.scale", patch: { player: { object: id } } },
    fallout: `${name} stays the player`,
  };
}

function keepingPlayer(design: Design, edits: Edit[], fallout: string[] = []): EditPlan {
  const kept = keepPlayerEdit(design, edits);
  // First, or for a moment another object would stand for the hero.
  return kept ? done([kept.edit, ...edits], [...fallout, kept.fallout]) : done(edits, fallout);
}

/** The keys that a new character can't have. */
export const characterKeys = keptUnder(
  (characters: readonly Character[]): ReadonlySet<string> => new Set(characters.map(({ key }) => key)),
);

/** Makes a Story character that an object plays. */
export function newCharacterEdits(design: Design, object: BoardNode): EditPlan {
  const { id, key, name } = object;
  const former = charactersOf(design, id);
  const character = { id: "", key: slugKey(key || name, characterKeys(design.characters), "key"), name, object: id };
  const edits: Edit[] = [
    ...former.map(unplayed),
    { type: "character.upsert", character },
    ...drawnAfter(design, object, character),
  ];
  const fallout = former.map((other) => `${other.name} stops being played by ${name}`);
  return isDefaultPlayer(design, object) ? keepingPlayer(design, edits, fallout) : done(edits, fallout);
}

export function deleteObjectEdits(design: Design, object: BoardNode): EditPlan {
  const { id } = object;
  const former = charactersOf(design, id);
  const edits = former.map(unplayed);
  const fallout = former.map(({ name }) => `${name} is no longer played by anything`);
  if (design.style.scale.player.object === id) edits.push({ type: "style.scale", patch: { player: { object: null } } });
  edits.push({ type: "node.remove", id });
  if (isPlayer(design, object)) {
    const after = applyEdit(design, { type: "batch", edits });
    const next = after.ok ? playerNode(after.design) : undefined;
    fallout.push(next ? `${next.name} becomes the player` : "the game has no player until one is picked");
  }
  return done(edits, fallout);
}

/** Makes an object play a character, or nobody. */
export function playsEdits(design: Design, object: BoardNode, characterId?: string | null): EditPlan {
  const former = charactersOf(design, object.id);
  const stops = (character: Pick<Character, "name">, { name }: BoardNode) =>
    `${character.name} stops being played by ${name}`;
  if (!characterId) {
    if (former.length === 0) return done([]);
    const edits = [...former.map(unplayed), ...drawnAfter(design, object)];
    return keepingPlayer(
      design,
      edits,
      former.map((character) => stops(character, object)),
    );
  }

  const chosen = byId(design.characters).get(characterId);
  if (!chosen) return fail("that character is gone");
  if (chosen.object === object.id) return done([]);
  const others = former.filter(({ id }) => id !== chosen.id);
  const before = byId(design.board).get(chosen.object);
  const edits: Edit[] = [
    ...others.map(unplayed),
    ...(before && isFrom(before, chosen) ? [setFrom(before, null)] : []),
    { type: "character.upsert", character: { ...chosen, object: object.id } },
    ...drawnAfter(design, object, chosen),
  ];
  const fallout = others.map((character) => stops(character, object));
  return keepingPlayer(design, edits, before ? [...fallout, stops(chosen, before)] : fallout);
}

function unplayed(character: Character): Edit {
  return { type: "character.upsert", character: withoutKey(character, "object") };
}

function isFrom({ from }: BoardNode, { key }: Pick<Character, "key">): boolean {
  return from?.kind === "character" && from.key === key;
}

function setFrom({ id }: BoardNode, from: BoardNode["from"] | null): Edit {
  return { type: "node.update", id, patch: { from } };
}

/**
 * What an object is drawn after follows the character it plays: its art would go on showing the former one. The player's
 * object also stands for a hero whom nobody plays, and has to say when it is someone else.
 */
export function drawnAfter(design: Design, object: BoardNode, character?: Pick<Character, "key">): Edit[] {
  const { characters } = design;
  const isOther = ({ role, key, object: played }: Character) =>
    role === "player" && key !== character?.key && (!played || played === object.id);
  const standsIn = character !== undefined && isPlayer(design, object) && characters.some(isOther);
  if (object.from?.kind !== "character" && !standsIn) return [];
  if (!character) return [setFrom(object, null)];
  if (isFrom(object, character)) return [];
  return [setFrom(object, { kind: "character", key: character.key })];
}
