/*
 * These handlers add, update and remove objects on the board, and each returns a new design or a
 * failure without writing to the design it got. An add settles the id and key first, then rebuilds
 * the animations, and lets the schema judge the result before looking for repeated animation
 * names. An update merges its fields into the stored object without parsing it here.
 */
import type { z } from "zod";
import { newId, slugKey } from "../design/keys.ts";
import { byId } from "../design/lookup.ts";
import { BoardNode } from "../design/records/node.ts";
import { patched, put, without } from "../design/write.ts";
import { isRecord } from "../record.ts";
import { type AnimationFields, animationFields } from "./animations.ts";
import { fail, freshId, type Given, type HandlerTable, issues, type Patch, record, sameName } from "./edit.ts";

type NodeFields = Omit<z.input<typeof BoardNode>, "id" | "key" | "animations">;
export type NodePatch = Patch<NodeFields & Pick<BoardNode, "animations">>;
export type NewNode = NodeFields & { id?: string; key?: string; animations?: ({ name: string } & AnimationFields)[] };

/** Windows refuses files of these names, whatever their ending, and games move between systems. */
const NOT_ON_WINDOWS = [
  "con",
  "prn",
  "aux",
  "nul",
  ...Array.from({ length: 10 }, (_, n) => [`com${n}`, `lpt${n}`]).flat(),
];

/** The objects on the board. */
export const nodeHandlers = {
  "node.add"(design, edit: Given<{ node: NewNode }>) {
    const { board } = design;
    const given = record(edit, "node");
    // The default id is drawn for undefined alone; a null id reaches the check below and is
    // refused.
    const { id = freshId("n_", board), name } = given;
    if (typeof id !== "string" || !/^n_[A-Za-z0-9_-]{1,40}$/.test(id) || byId(board).has(id))
      return fail(`the id ${id} is taken or isn't an object id (n_…)`);
    // Reserved names count as taken, so an object named "Con" gets the key "con_2".
    const taken = new Set([...NOT_ON_WINDOWS, ...board.map((node) => node.key)]);
    // An empty key is replaced like a missing one. A missing name becomes the word "undefined"
    // here, which does no harm because the schema then refuses the object.
    const key = given.key || slugKey(String(name), taken, "file");
    const node = BoardNode.safeParse({ ...given, id, key, animations: newAnimations(given.animations) });
    if (!node.success) return fail(issues(node.error.issues));
    const twice = twiceNamed(node.data.animations);
    if (twice) return fail(`its animations need names of their own: "${twice.name}" is there twice`);
    return { ok: true, design: { ...design, board: [...board, node.data] }, id };
  },

  "node.update"(design, edit: Given<{ id: string; patch: NodePatch }>) {
    const old = byId(design.board).get(edit.id);
    if (!old) return fail(`no object with id ${edit.id}`);
    // The id and key are taken out so that a patch can't change them.
    const { id, key, ...fields } = record(edit, "patch");
    return { ok: true, design: { ...design, board: put(design.board, patched(old, fields)) }, id: old.id };
  },

  "node.remove"(design, edit: Given<{ id: string }>) {
    return { ok: true, design: { ...design, board: without(design.board, ({ id }) => id === edit.id) } };
  },
} satisfies HandlerTable;

/** A new object's animations start without pictures: those that came along belong to another object. */
function newAnimations(given: unknown): unknown {
  // What isn't a list, or isn't a record within it, passes unchanged so that the schema can report
  // it.
  if (!Array.isArray(given)) return given;
  return given.map((animation) => {
    if (!isRecord(animation)) return animation;
    const { name } = animation;
    const trimmed = typeof name === "string" ? name.trim() : name;
    // The new id and the trimmed name come after the spread, so they win over fields of the same
    // name.
    return { ...patched({}, animationFields(animation)), id: newId("a_"), name: trimmed };
  });
}

/** Of two with one name, the game could play only the first, and both would be paid for. */
function twiceNamed(animations: BoardNode["animations"]) {
  // The later of two is returned: for "Run" and then " run", already trimmed, the message names
  // "run".
  return animations.find(({ name }, at) => animations.slice(0, at).some((before) => sameName(before.name, name)));
}
