import { afterEach, beforeEach, expect, test } from "vitest";
import { AI, OpenGame, put, remove, USER } from "./testing/open-game.ts";

let game: OpenGame;
beforeEach(async () => {
  game = await OpenGame.create(put("a"), put("b"));
});
afterEach(() => game.delete());

const reviews = (id: string) => game.changes.get(id)?.items.map(({ review }) => review);
const latest = () => game.changes.list(1)[0]?.id as string;

test("undo and redo are steps that can be undone, and every step says whether it counts", async () => {
  const first = game.edit(AI, put("c"));
  expect(await game.changes.undo(first)).toEqual({ ok: true, conflicts: [], warnings: [] });
  const undo = latest();
  expect(game.changes.get(undo)).toMatchObject({ title: "Undo “Claude: added c”", undoOf: first, open: false });
  expect([game.ids(), reviews(first), reviews(undo)]).toEqual(["a b", ["undone"], ["n/a"]]);

  await game.changes.undo(undo);
  const undoOfUndo = latest();
  expect([game.ids(), reviews(first), reviews(undo)]).toEqual(["a b c", ["kept"], ["undone"]]);
  await game.changes.undo(undoOfUndo);
  expect([game.ids(), reviews(first), reviews(undo)]).toEqual(["a b", ["undone"], ["n/a"]]);

  expect(await game.changes.redo(first)).toEqual({ ok: true, conflicts: [] });
  const redo = latest();
  expect(game.changes.get(redo)).toMatchObject({ title: "Redo “Claude: added c”", redoOf: first });
  expect([game.ids(), reviews(first)]).toEqual(["a b c", ["kept"]]);
  await game.changes.undo(redo);
  expect([game.ids(), reviews(first)]).toEqual(["a b", ["undone"]]);
});

test("an undo of some things leaves the others, which can follow", async () => {
  const id = game.edit(AI, put("a", { name: "New" }), remove("b"));
  await game.changes.undo(id, ["node:b"]);
  expect([game.ids(), reviews(id)]).toEqual(["a b", ["pending", "undone"]]);
  expect(await game.changes.undo(id)).toMatchObject({ ok: true, conflicts: [] });
  expect(game.design.board[0]?.name).toBe("a");
  expect(await game.changes.undo(id)).toEqual({ ok: true, conflicts: [], warnings: ["Nothing left to undo there."] });
  expect(await game.changes.undo("cs_none")).toMatchObject({ ok: false, warnings: ["There's no change cs_none."] });
  expect(await game.changes.redo("cs_none")).toEqual({ ok: false, conflicts: [] });
});

test("what was changed since stays, unless the step is forced", async () => {
  const id = game.edit(AI, put("a", { name: "AI" }));
  game.edit(USER, put("a", { name: "User" }));
  expect(await game.changes.undo(id)).toEqual({ ok: false, conflicts: ["node:a"], warnings: [] });
  expect(game.design.board[0]?.name).toBe("User");
  expect(await game.changes.undo(id, [], { force: true })).toMatchObject({ ok: true, conflicts: [] });
  expect(game.design.board[0]?.name).toBe("a");
});

test("two undos at once don't work on the same state", async () => {
  const id = game.edit(AI, put("a", { name: "AI" }), put("b", { name: "AI" }));
  const answers = await Promise.all([game.changes.undo(id), game.changes.undo(id), game.changes.redo(id)]);
  expect(answers.map(({ ok }) => ok)).toEqual([true, true, true]);
  expect(answers[1]?.warnings).toEqual(["Nothing left to undo there."]);
  expect(game.design.board.map(({ name }) => name)).toEqual(["AI", "AI"]);
  expect(reviews(id)).toEqual(["kept", "kept"]);
});

test("an undo that leaves a character without its object says so", async () => {
  const added = game.edit(AI, put("c", { name: "Guard" }));
  const guard = { id: "ch_1", key: "guard", name: "Ann", object: "c" };
  game.edit(USER, { type: "entity.restore", kind: "character", id: "ch_1", value: guard });
  const { warnings } = await game.changes.undo(added);
  expect(warnings).toEqual(["Ann is drawn as “Guard”, which isn't on the board"]);
});

test("a refused undo changes nothing and gives the reason", async () => {
  const id = game.edit(AI, remove("a"));
  game.refusal = "The game was closed.";
  expect(await game.changes.undo(id)).toMatchObject({ ok: false, warnings: ["The game was closed."] });
  expect([game.ids(), reviews(id)]).toEqual(["b", ["pending"]]);
});

test("undoing a move leaves alone what was moved again since, and not what others were moved past", async () => {
  for (const id of ["c", "d", "e"]) game.edit(USER, put(id));
  const moved = game.edit(AI, put("a", {}, 4));
  game.edit(USER, put("a", {}, 3));
  expect(game.ids()).toBe("b c d a e");
  expect(await game.changes.undo(moved)).toMatchObject({ ok: false, conflicts: ["node:a"] });
  expect(game.ids()).toBe("b c d a e");

  const again = game.edit(AI, put("a", {}, 0));
  game.edit(USER, put("e", {}, 0));
  expect(await game.changes.undo(again)).toMatchObject({ ok: true, conflicts: [] });
  expect(game.ids()).toBe("e b c d a");
});
