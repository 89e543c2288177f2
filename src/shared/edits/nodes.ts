import { sheetToStory } from "../design/concept-links.ts";
import { newId, slugKey } from "../design/keys.ts";
import { BoardNode } from "../design/records/node.ts";
import { isRecord } from "../record.ts";
import { byId, fail, type HandlerTable, issues } from "./edit.ts";
import { animationFields, assignFields, definedFields, freshId, record, without } from "./fields.ts";

/** The objects on the board. */
export const nodeHandlers: HandlerTable = {
  "node.add"(draft, edit, { before }) {
    const given = record(edit, "node");
    const { id = freshId("n_", before.board), name } = given;
    if (typeof id !== "string" || !/^n_[A-Za-z0-9_-]{1,40}$/.test(id) || before.board.some((node) => node.id === id))
      return fail(`the id ${id} is taken or isn't an object id (n_…)`);
    const key = given.key || slugKey(String(name), new Set(before.board.map((node) => node.key)), "file");
    const node = BoardNode.safeParse({ ...given, id, key, animations: newAnimations(given.animations) });
    if (!node.success) return fail(issues(node.error.issues));
    draft.board.push(node.data);
    return { ok: true, id };
  },

  "node.update"(draft, edit) {
    const node = byId(draft.board, edit.id);
    if (!node) return fail(`no object with id ${edit.id}`);
    const { id, key, ...fields } = record(edit, "patch");
    const oldSheet = node.sheet?.id;
    assignFields(node, fields);
    node.sheetVersions ??= []; // the patch may have cleared it, and the Story's concept art is made from it
    if (node.sheet && node.sheet.id !== oldSheet) sheetToStory(draft, node, node.sheet);
    return { ok: true, id: node.id };
  },

  "node.remove"(draft, edit, { before }) {
    draft.board = without(before.board, (node) => node.id === edit.id);
    return { ok: true };
  },
};

/** A new object's animations start without pictures: those that came along belong to another object. */
function newAnimations(given: unknown): unknown {
  if (!Array.isArray(given)) return given;
  return given.map((animation) => {
    if (!isRecord(animation)) return animation;
    const { name } = animation;
    const trimmed = typeof name === "string" ? name.trim() : name;
    return { ...definedFields(animationFields(animation)), id: newId("a_"), name: trimmed };
  });
}
