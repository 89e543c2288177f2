/** The object that an AI means. What changes or removes one wants its id; tools that only use one take names too. */
import type { Design } from "../../../shared/design/design.ts";
import { byId, byKey } from "../../../shared/design/lookup.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { byName } from "../../../shared/tools/tool.ts";

export function noObject(id: string): string {
  return `No object with id ${id}. get_design lists every object with its id.`;
}

/** By its id, or by a name that only one object can mean: "dark_knight" is "Dark Knight (boss)". */
export function objectOf({ board }: Design, reference: string): BoardNode {
  const object = byId(board).get(reference) ?? objectByName(board, reference);
  if (!object) throw new Error(noObject(reference));
  return object;
}

function objectByName(board: readonly BoardNode[], reference: string): BoardNode | undefined {
  const wanted = nameKey(reference);
  const matching = wanted ? board.filter(({ name }) => nameKeys(name).includes(wanted)) : [];
  return matching.length === 1 ? matching[0] : undefined;
}

/** A name itself, without what stands in brackets, and what stands in them. */
function nameKeys(name: string): string[] {
  const inBrackets = [...name.matchAll(/\(([^()]*)\)/g)].map(([, text = ""]) => text);
  return [name, name.replace(/\([^()]*\)/g, ""), ...inBrackets].map(nameKey);
}

function nameKey(text: string): string {
  return text
    .toLowerCase()
    .replace(/[_\-\s]+/g, " ")
    .trim();
}

/** The object that something is to belong to, by its id, key or name; null for an empty text, which takes the tie away. */
export function ownerOf({ board }: Design, reference: string): BoardNode | null {
  if (reference.trim() === "") return null;
  const object = byId(board).get(reference) ?? byKey(board).get(reference) ?? byName(board, reference);
  if (!object) throw new Error(`no object called "${reference}"`);
  return object;
}
