/** Who plays whom: the board's objects and the Story's characters. */
import type { Design } from "./design.ts";
import { byId, grouped, keptUnder } from "./lookup.ts";
import type { BoardNode } from "./records/node.ts";
import type { Character, ElementRef } from "./records/story.ts";
import { refKey } from "./story-refs.ts";

/** The object that the scale names, else the player character's, else the first character that plays nobody else. */
export const playerNode = keptUnder(({ board, characters, style }: Design): BoardNode | undefined => {
  const hero = characters.find(({ role, object }) => role === "player" && object);
  const named = [style.scale.player.object, hero?.object].flatMap((id) => (id && byId(board).get(id)) || [])[0];
  if (named) return named;
  const others = new Set(characters.filter(({ role }) => role !== "player").map(({ object }) => object));
  return board.find(({ id, kind }) => kind === "character" && !others.has(id));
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

function playedIn(characters: readonly Character[], hero?: string) {
  return grouped(
    characters.flatMap((character) => {
      const object = character.object || (character.role === "player" ? hero : undefined);
      return object ? [[object, character] as const] : [];
    }),
  );
}

/** Kept under their list where it alone tells: an object more or less changes nothing then. */
const inList = keptUnder((characters: readonly Character[]) => playedIn(characters));
const inDesign = keptUnder((design: Design) => playedIn(design.characters, playerNode(design)?.id));

function characters(design: Design) {
  const isTold = design.characters.every(({ role, object }) => object || role !== "player");
  return isTold ? inList(design.characters) : inDesign(design);
}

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
