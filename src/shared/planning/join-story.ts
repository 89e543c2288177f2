/** Joins objects to the Story: to the entry that is waiting for them under their name, else to a new one. */

import { norm, storyOf, thingName, WORLD_KINDS, worldGaps } from "../brief/story-links.ts";
import { cutText } from "../cut-text.ts";
import { playerNode } from "../design/cast.ts";
import type { Design } from "../design/design.ts";
import { slugKey } from "../design/keys.ts";
import { byId, byKey, grouped, keptUnder } from "../design/lookup.ts";
import type { BoardNode } from "../design/records/node.ts";
import type { Character, LoreEntry } from "../design/records/story.ts";
import { formOf } from "../design/story-modules.ts";
import { elementOf } from "../design/story-refs.ts";
import { applyEdit } from "../edits/apply.ts";
import type { Edit } from "../edits/edit.ts";
import { characterKeys, drawnAfter, pickPlayer, withoutKey } from "./character-edits.ts";
import { charactersOf, isDefaultPlayer, isPlayer } from "./roles.ts";

const LOOKS_MAX = 2000;
const TEXT_MAX = 4000;

const byName = keptUnder((characters: readonly Character[]) =>
  grouped(characters.map((character) => [norm(character.name), character])),
);

/** The character whom nobody plays yet and who is meant by an object: the one it was made from, or of its name. */
export function waitingCharacter(
  { board, characters }: Design,
  { name, from }: BoardNode,
  claimed: ReadonlySet<string> = new Set(),
): Character | undefined {
  const origin = from?.kind === "character" ? byKey(characters).get(from.key) : undefined;
  const names = new Set([norm(name), norm(thingName(name, board))]);
  const named = Array.from(names, (one) => byName(characters).get(one) ?? []).flat();
  const candidates = [...(origin ? [origin] : []), ...named];
  return candidates.find(({ key, object }) => !claimed.has(key) && !byId(board).has(object));
}

/** Lets an object play a character who was waiting for it. */
function claimEdits(design: Design, object: BoardNode, character: Character): Edit[] {
  const played = { ...withoutKey(character, "storyOnly"), object: object.id };
  return [{ type: "character.upsert", character: played }, ...drawnAfter(design, object, character)];
}

/**
 * Gives for one object after another the edits that join it to the Story. It remembers whom it has joined, so that the
 * views of one thing share an entry and no name is taken twice.
 */
function join(design: Design) {
  const { characters, lore } = design;
  const keys = new Set(characterKeys(characters));
  const loreKeys = new Set(lore.map(({ key }) => key));
  const things = new Map<string, string>();
  for (const { name, kind, key } of lore) {
    const form = formOf(kind);
    if ((form === "thing" || form === "creature") && !things.has(norm(name))) things.set(norm(name), key);
  }
  const people = new Map(characters.map(({ name, key }) => [norm(name), key]));
  const claimed = new Set<string>();
  const player = playerNode(design);
  /** Objects that were given to a hero, and whether the player was given to somebody else. */
  const crowned = new Set<string>();
  let recast = false;

  /** The entry that an object already has by its name. */
  function existing(object: BoardNode): Edit[] | undefined {
    const { id, kind, name } = object;
    const character =
      kind === "character" || kind === "creature" ? waitingCharacter(design, object, claimed) : undefined;
    if (character) {
      claimed.add(character.key);
      if (character.role === "player") crowned.add(id);
      else if (object === player) recast = true;
      return claimEdits(design, object, character);
    }
    const thing = thingName(name, design.board);
    if (kind !== "character") {
      const key = things.get(norm(thing));
      return key === undefined ? undefined : [{ type: "node.update", id, patch: { from: { kind: "lore", key } } }];
    }
    // Somebody who is played already keeps their object: this one is a further view of them.
    const key = thing === name ? undefined : people.get(norm(thing));
    return key === undefined ? undefined : [{ type: "node.update", id, patch: { from: { kind: "character", key } } }];
  }

  function edits(object: BoardNode): Edit[] {
    const found = existing(object);
    if (found) return found;
    const { id, kind, name, description } = object;
    const concept = object.sheet ?? object.image;
    const looks = cutText(object.imagePrompt || description, LOOKS_MAX);
    const shown = { looks, ...(concept && { concept }) };
    const thing = thingName(name, design.board);
    if (kind === "character") {
      const key = slugKey(thing, keys, "key", "character");
      keys.add(key);
      people.set(norm(thing), key);
      const role = object === player && crowned.size === 0 ? "player" : "npc";
      const bio = cutText(description, TEXT_MAX);
      const character = { key, name: thing, role, object: id, bio, ...shown } as const;
      return [{ type: "character.upsert", character }];
    }
    const key = slugKey(thing, loreKeys, "key", "thing");
    loreKeys.add(key);
    things.set(norm(thing), key);
    const entry = {
      id: "",
      key,
      name: thing,
      kind: kind === "creature" ? "creature" : "item",
      ...(kind === "vehicle" && { type: "Vehicle" }),
      description: cutText(description, TEXT_MAX),
      ...shown,
    } satisfies Partial<LoreEntry>;
    return [
      { type: "lore.upsert", entry },
      { type: "node.update", id, patch: { from: { kind: "lore", key } } },
    ];
  }

  /** Keeps the player, unless the Story's hero has just been given the object that was meant for them. */
  function keepPlayer(joined: Edit[]): Edit[] {
    const mayChange = player && (recast || crowned.size > 0) && isDefaultPlayer(design, player);
    const after = mayChange ? applyEdit(design, { type: "batch", edits: joined }) : undefined;
    if (!player || !after?.ok || isPlayer(after.design, player)) return joined;
    const wasHero = charactersOf(design, player.id).some(({ role }) => role === "player");
    const next = playerNode(after.design);
    return next && crowned.has(next.id) && !wasHero ? joined : [pickPlayer(player).edit, ...joined];
  }

  return { existing, edits, keepPlayer, claimed, crowned };
}

/** Joins one object to the Story. */
export function addToStory(design: Design, objectId: string): Edit[] {
  const object = byId(design.board).get(objectId);
  if (!object || !WORLD_KINDS.includes(object.kind) || storyOf(design, object)) return [];
  return storyEdits(design, object);
}

/** Joins an object to the Story, whatever it stands for there already. */
export function storyEdits(design: Design, object: BoardNode): Edit[] {
  const { edits, keepPlayer } = join(design);
  return keepPlayer(edits(object));
}

/** Joins an object to the Story entry that was written for it under its name, if there is one. */
export function linkToStory(design: Design, objectId: string): Edit[] {
  const object = byId(design.board).get(objectId);
  if (!object || !WORLD_KINDS.includes(object.kind)) return [];
  const { existing, keepPlayer } = join(design);
  if (!storyOf(design, object)) return keepPlayer(existing(object) ?? []);
  // Whoever only stands for a hero leaves that to the hero's own object once they are known to be someone else.
  return isOnlyStandIn(design, object) ? (existing(object) ?? []) : [];
}

/** Joins every object that has no Story entry, and keeps narrators whom nobody plays to the story. */
export function connectWorld(design: Design): Edit[] {
  const { edits, keepPlayer, claimed, crowned } = join(design);
  const joined = worldGaps(design).notInStory.flatMap(edits);
  // The player's object stood for a hero without one. Now that the hero has one, it needs an entry of its own.
  const player = playerNode(design);
  const standsAlone = player && storyOf(design, player) && isOnlyStandIn(design, player);
  if (crowned.size > 0 && standsAlone) joined.push(...edits(player));
  const narrators = design.characters.filter(({ key, role, storyOnly, object }) => {
    return role === "narrator" && !storyOnly && !claimed.has(key) && !byId(design.board).has(object);
  });
  const setAside = narrators.map(
    (character): Edit => ({
      type: "character.upsert",
      character: { ...character, storyOnly: true },
    }),
  );
  return keepPlayer([...joined, ...setAside]);
}

/** Whether an object is in the Story only as the player, in a hero's place. */
function isOnlyStandIn(design: Design, object: BoardNode): boolean {
  const origin = object.from && elementOf(design, object.from);
  return isPlayer(design, object) && !origin && charactersOf(design, object.id).length === 0;
}
