/*
 * These handlers edit the rig of one board object and answer with a new design or a failure.
 * onObject finds the object, runs the change and puts the result back on the board; onSide builds
 * on it by also picking the view that the facing means and placing the changed view back into the
 * rig. Handlers that set a rig, clip or part first parse their input and then check it against the
 * rules that span several parts. Stored lists are replaced by copies, so the old design remains
 * usable.
 */
import type { z } from "zod";
import { byId } from "../design/lookup.ts";
import type { BoardNode } from "../design/records/node.ts";
import { Rig, RigAnim, type RigView } from "../design/records/rig.ts";
import { RigPart } from "../design/records/rig-part.ts";
import { patched, put, without } from "../design/write.ts";
import type { Fields } from "../record.ts";
import { animProblems, rigProblems } from "../rig/validate.ts";
import { type EditHandler, type Failure, fail, type Given, type HandlerTable, issues, pick, record } from "./edit.ts";

/** A rig's side view is the rig itself; its front and back views have parts and clips of their own. */
type Side = Rig | RigView;
type ViewFacing = keyof NonNullable<Rig["views"]>;

/**
 * onObject and onSide run while this table is being built, which works because function
 * declarations are hoisted; as constants declared below they would throw here.
 */
export const rigHandlers = {
  "rig.set": onObject<{ rig: z.input<typeof Rig> | null }>((node, { rig: given }) => {
    // Null means removal, and it has to be caught before the schema gets to refuse it.
    if (given === null) return patched(node, { rig: null });
    const rig = Rig.safeParse(given);
    if (!rig.success) return fail(issues(rig.error.issues, "rig"));
    return refusal("rig", rigProblems(rig.data)) ?? { ...node, rig: rig.data };
  }),

  "rig.anim": onSide<{ anim: z.input<typeof RigAnim> }>((side, edit) => {
    const anim = RigAnim.safeParse(edit.anim);
    if (!anim.success) return fail(issues(anim.error.issues, "anim"));
    // The parsed copy is sorted, not the list in the edit, so keys may arrive in any order and are
    // stored by time.
    anim.data.keys.sort((a, b) => a.t - b.t);
    return refusal("anim", animProblems(side, anim.data)) ?? { ...side, anims: putByName(side.anims, anim.data) };
  }),

  "rig.anim.remove": onObject<{ name: string; facing?: ViewFacing }>((node, edit) => {
    // An object without a rig, or a rig without that view, leaves side undefined and gets the same
    // answer as an unknown clip.
    const side = node.rig && sideOf(node.rig, edit.facing);
    if (!side?.anims.some((anim) => anim.name === edit.name)) return noneNamed("animation", node, edit);
    return withSide(node, edit, { ...side, anims: without(side.anims, (anim) => anim.name === edit.name) });
  }),

  "rig.part": onSide<{ part: { name: string } & Partial<z.input<typeof RigPart>> }>((side, edit, node) => {
    const given = record(edit, "part");
    const old = side.parts.find((part) => part.name === given.name);
    // The stored part is the base, so a known part may be given in a few fields. For a new name
    // there is no base, and the schema then asks for the required ones.
    const part = RigPart.safeParse({ ...old, ...pick(given, Object.keys(given)) });
    if (!part.success) return fail(issues(part.error.issues, "part"));
    const changed = { ...side, parts: putByName(side.parts, part.data) };
    // The check needs a whole rig, so the changed side is first placed into one. Hanging the body
    // on the arm that already hangs on the body is caught here, though the part alone is valid.
    return refusal("rig", rigProblems(withSide(node, edit, changed).rig as Rig)) ?? changed;
  }),

  "rig.part.remove": onObject<{ name: string; facing?: ViewFacing }>((node, edit) => {
    const { name } = edit;
    const side = node.rig && sideOf(node.rig, edit.facing);
    if (!side?.parts.some((part) => part.name === name)) return noneNamed("part", node, edit);
    // A part that hangs from this one or copies it would be left pointing at nothing, so the
    // removal is refused and names them.
    const users = side.parts.filter((part) => part.name !== name && (part.parent === name || part.of === name));
    if (users.length > 0)
      return fail(`${users.map((part) => part.name).join(", ")} hang from or copy "${name}"; change them first`);
    // Sockets, follow entries and poses each name their part in the same field, so one test serves
    // all three. They are dropped along with the part.
    const isOfIt = ({ part }: { part: string }) => part === name;
    return withSide(node, edit, {
      ...side,
      parts: without(side.parts, (part) => part.name === name),
      sockets: without(side.sockets, isOfIt),
      motion: { ...side.motion, follow: without(side.motion.follow, isOfIt) },
      anims: side.anims.map((anim) => ({
        ...anim,
        keys: anim.keys.map((key) => ({ ...key, poses: without(key.poses, isOfIt) })),
      })),
    });
  }),
} satisfies HandlerTable;

function sideOf(rig: Rig, facing: unknown): Side | undefined {
  // A missing or empty facing means the side view; a word other than "down" or "up" finds no view.
  if (!facing) return rig;
  return facing === "down" || facing === "up" ? rig.views?.[facing] : undefined;
}

/** The object with another side in the place of the one that the edit means. */
function withSide(node: BoardNode, { facing }: Fields, side: Side): BoardNode {
  // The callers got their side out of this rig, so it is there.
  const rig = node.rig as Rig;
  // Spreading the side view over the rig keeps the other views, while a facing replaces just its
  // own entry.
  return { ...node, rig: facing ? { ...rig, views: { ...rig.views, [facing as string]: side } } : { ...rig, ...side } };
}

function facingWords(facing: unknown): string {
  if (facing === "down") return "front (facing down)";
  return facing === "up" ? "back (facing up)" : "side";
}

/** An edit of one object, answered with its id unless `change` refuses. */
function onObject<EditFields extends object>(
  change: (node: BoardNode, edit: Given<EditFields>) => BoardNode | Failure,
): EditHandler<{ nodeId: string } & EditFields> {
  return (design, edit) => {
    const node = byId(design.board).get(edit.nodeId);
    if (!node) return fail(`no object with id ${edit.nodeId}`);
    const changed = change(node, edit);
    // A failure is told apart by its ok field, so neither a board object nor a side may ever have
    // a field of that name.
    return "ok" in changed
      ? changed
      : { ok: true, design: { ...design, board: put(design.board, changed) }, id: node.id };
  };
}

function onSide<EditFields extends object>(
  change: (side: Side, edit: Given<EditFields>, node: BoardNode) => Side | Failure,
): EditHandler<{ nodeId: string; facing?: ViewFacing } & EditFields> {
  return onObject((node, edit) => {
    if (!node.rig) return fail(`${node.name} has no rig (set one first)`);
    const side = sideOf(node.rig, edit.facing);
    if (!side) return fail(`${node.name}'s rig has no ${facingWords(edit.facing)}`);
    const changed = change(side, edit, node);
    return "ok" in changed ? changed : withSide(node, edit, changed);
  });
}

function putByName<T extends { name: string }>(list: readonly T[], entry: T): T[] {
  // The match is exact, and an entry that replaces another keeps its position in the list.
  const index = list.findIndex(({ name }) => name === entry.name);
  return index < 0 ? [...list, entry] : list.with(index, entry);
}

function refusal(path: string, problems: readonly string[]): Failure | undefined {
  // The problems end up in one message, each with the path in front, and an empty list gives
  // undefined so that callers can go on with ??.
  return problems.length > 0 ? fail(problems.map((problem) => `${path}.${problem}`).join("; ")) : undefined;
}

function noneNamed(what: "animation" | "part", node: BoardNode, { name, facing }: Fields): Failure {
  return fail(`${node.name} has no rig ${what} "${name}"${facing ? ` ${facingWords(facing)}` : ""}`);
}
