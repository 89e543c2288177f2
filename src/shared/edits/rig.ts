import type { BoardNode } from "../design/records/node.ts";
import { Rig, RigAnim, type RigView } from "../design/records/rig.ts";
import { RigPart } from "../design/records/rig-part.ts";
import { animProblems, rigProblems } from "../rig/validate.ts";
import { byId, type Edit, type EditHandler, type Failure, fail, type HandlerTable, issues } from "./edit.ts";
import { pick, record, without } from "./fields.ts";

export const rigHandlers: HandlerTable = {
  "rig.set": onObject((node, { rig: given }) => {
    if (given === null) {
      delete node.rig;
      return undefined;
    }
    const rig = Rig.safeParse(given);
    if (!rig.success) return fail(issues(rig.error.issues, "rig"));
    node.rig = rig.data;
    return refusal("rig", rigProblems(rig.data));
  }),

  "rig.anim": onSide((side, edit) => {
    const anim = RigAnim.safeParse(edit.anim);
    if (!anim.success) return fail(issues(anim.error.issues, "anim"));
    anim.data.keys.sort((a, b) => a.t - b.t);
    putByName(side.anims, anim.data);
    return refusal("anim", animProblems(side, anim.data));
  }),

  "rig.anim.remove": onObject((node, edit) => {
    const side = node.rig && sideOf(node.rig, edit.facing);
    if (!side?.anims.some((anim) => anim.name === edit.name)) return noneNamed("animation", node, edit);
    side.anims = without(side.anims, (anim) => anim.name === edit.name);
    return undefined;
  }),

  "rig.part": onSide((side, edit, rig) => {
    const given = record(edit, "part");
    const old = side.parts.find((part) => part.name === given.name);
    const part = RigPart.safeParse({ ...old, ...pick(given, Object.keys(given)) });
    if (!part.success) return fail(issues(part.error.issues, "part"));
    putByName(side.parts, part.data);
    return refusal("rig", rigProblems(rig));
  }),

  "rig.part.remove": onObject((node, edit) => {
    const { name } = edit;
    const side = node.rig && sideOf(node.rig, edit.facing);
    if (!side?.parts.some((part) => part.name === name)) return noneNamed("part", node, edit);
    const users = side.parts.filter((part) => part.name !== name && (part.parent === name || part.of === name));
    if (users.length > 0)
      return fail(`${users.map((part) => part.name).join(", ")} hang from or copy "${name}"; change them first`);
    side.parts = without(side.parts, (part) => part.name === name);
    side.sockets = without(side.sockets, (socket) => socket.part === name);
    side.motion.follow = without(side.motion.follow, (follow) => follow.part === name);
    for (const { keys } of side.anims)
      for (const key of keys) key.poses = without(key.poses, (pose) => pose.part === name);
    return undefined;
  }),
};

/** The side that an edit means: the rig itself (its side view), or its front or back view. */
function sideOf(rig: Rig, facing: unknown): Rig | RigView | undefined {
  if (!facing) return rig;
  return facing === "down" || facing === "up" ? rig.views?.[facing] : undefined;
}

function facingWords(facing: unknown): string {
  if (facing === "down") return "front (facing down)";
  return facing === "up" ? "back (facing up)" : "side";
}

/** An edit of one object, answered with its id unless `change` refuses. */
function onObject(change: (node: BoardNode, edit: Edit) => Failure | undefined): EditHandler {
  return (draft, edit) => {
    const node = byId(draft.board, edit.nodeId);
    if (!node) return fail(`no object with id ${edit.nodeId}`);
    return change(node, edit) ?? { ok: true, id: node.id };
  };
}

function onSide(change: (side: Rig | RigView, edit: Edit, rig: Rig) => Failure | undefined): EditHandler {
  return onObject((node, edit) => {
    if (!node.rig) return fail(`${node.name} has no rig (set one first)`);
    const side = sideOf(node.rig, edit.facing);
    return side ? change(side, edit, node.rig) : fail(`${node.name}'s rig has no ${facingWords(edit.facing)}`);
  });
}

function putByName<T extends { name: string }>(list: T[], entry: T): void {
  const index = list.findIndex(({ name }) => name === entry.name);
  if (index < 0) list.push(entry);
  else list[index] = entry;
}

function refusal(path: string, problems: readonly string[]): Failure | undefined {
  return problems.length > 0 ? fail(problems.map((problem) => `${path}.${problem}`).join("; ")) : undefined;
}

function noneNamed(what: "animation" | "part", node: BoardNode, { name, facing }: Edit): Failure {
  return fail(`${node.name} has no rig ${what} "${name}"${facing ? ` ${facingWords(facing)}` : ""}`);
}
