/** What an object is to the game: the one who is played, someone, something, or a part of the world. */
import { playerNode } from "../design/cast.ts";
import type { Design, Mechanic } from "../design/design.ts";
import { grouped, keptUnder } from "../design/lookup.ts";
import type { BoardNode } from "../design/records/node.ts";
import type { Character } from "../design/records/story.ts";

const ROLES = [
  { id: "player", label: "Player", group: "who", hint: "The one you control" },
  { id: "character", label: "Character", group: "who", hint: "Someone in the game: a Story character, a person" },
  { id: "creature", label: "Creature", group: "who", hint: "An animal, a monster, an enemy" },
  { id: "item", label: "Item", group: "things", hint: "Picked up, carried or used" },
  {
    id: "scenery",
    label: "Scenery",
    group: "scenery",
    hint: "Part of the world: props, tiles, backgrounds, effects",
  },
] as const;
export type Role = (typeof ROLES)[number];
export type RoleId = Role["id"];

const SCENERY = ROLES[4];

export function objectRole(design: Design, object: BoardNode): RoleId {
  if (isPlayer(design, object)) return "player";
  const { kind } = object;
  return kind === "character" || kind === "creature" || kind === "item" ? kind : "scenery";
}

export function roleInfo(id: string): Role {
  return ROLES.find((role) => role.id === id) ?? SCENERY;
}

export function isPlayer(design: Design, { id }: BoardNode): boolean {
  return playerNode(design)?.id === id;
}

/** Whether an object is the player only because nobody has picked one. */
export function isDefaultPlayer(design: Design, object: BoardNode): boolean {
  return isPlayer(design, object) && design.style.scale.player.object !== object.id;
}

const byObject = keptUnder((characters: readonly Character[]) =>
  grouped(characters.flatMap((character) => (character.object ? [[character.object, character] as const] : []))),
);

/** The characters that name an object as the one that plays them. */
export function charactersOf({ characters }: Design, objectId: string): readonly Character[] {
  return byObject(characters).get(objectId) ?? [];
}

export function characterOf(design: Design, objectId: string): Character | undefined {
  return charactersOf(design, objectId)[0];
}

/** The mechanic that holds an object's own tuning numbers. */
export function numbersOf({ mechanics }: Design, objectId: string): Mechanic | undefined {
  return mechanics.find(({ object }) => object === objectId);
}
