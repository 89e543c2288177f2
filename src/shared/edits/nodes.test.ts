/*
 * These tests send add, update and remove edits for board objects through the proving helpers,
 * starting from one small game, and compare the resulting design or the refusal. They pin down
 * what an edit fills in by itself, what it refuses, and what it must leave alone. Several checks
 * use toBe, so an untouched object or character has to remain the very same reference and not just
 * an equal copy.
 */
import { expect, test } from "vitest";
import type { BoardNode } from "../design/records/node.ts";
import { proveOk, proveRefused } from "./testing/prove-edit.ts";
import { frameSheet, picture, smallGame } from "./testing/small-game.ts";

function add(node: Record<string, unknown>): BoardNode {
  const { design, id } = proveOk(smallGame, { type: "node.add", node });
  // The answered id has to be that of the last object on the board, because an add appends.
  expect(design.board.at(-1)?.id).toBe(id);
  return design.board.at(-1) as BoardNode;
}

test("no new object's files have a name that Windows refuses", () => {
  const { design } = proveOk(smallGame, { type: "node.add", node: { name: "Con" } });
  // The slug "con" counts as taken although no object uses it, so the key gets the suffix 2.
  expect(design.board.at(-1)?.key).toBe("con_2");
});

test("a new object gets an id, a free key and its defaults", () => {
  expect(add({ name: "Red Vial" })).toMatchObject({
    id: expect.stringMatching(/^n_/),
    key: "red_vial_2",
    kind: "other",
  });
  expect(add({ name: "Red Vial", id: "n_mine", key: "vial" })).toMatchObject({ id: "n_mine", key: "vial" });
});

test("a new object's animations come as words, without another object's pictures", () => {
  // Everything tied to the source object comes along here: its id, its sheet and a version. The
  // null fps must end as the default of 8.
  const copied = { id: "a_run", name: " run ", frames: 8, fps: null, sheet: frameSheet("img_run"), versions: [{}] };
  const [animation] = add({ name: "Guard", animations: [copied] }).animations;
  expect(animation).toMatchObject({ name: "run", frames: 8, fps: 8, versions: [] });
  expect(animation?.id).not.toBe("a_run");
  expect(animation?.sheet).toBeUndefined();
});

// The small game has three objects, so a fourth with a repeated key is reported at index 3. The
// handler doesn't compare a given key with the others; that message names the place in the whole
// design.
test.each([
  [{ name: "X", id: "n_vial" }, "the id n_vial is taken or isn't an object id (n_…)"],
  [{ name: "X", id: "ch_1" }, "the id ch_1 is taken or isn't an object id (n_…)"],
  [{ name: "X", key: "red_vial" }, 'board.3.key: key "red_vial" is used twice'],
  [{ name: "X", animations: [{ name: "run", frames: 1 }] }, /^animations\.0\.frames: /],
  [
    { name: "X", animations: [{ name: "Run" }, { name: " run" }] },
    'its animations need names of their own: "run" is there twice',
  ],
  [{ description: "nameless" }, /^name: /],
])("a new object is refused: %j", (node, error) => {
  proveRefused(smallGame, { type: "node.add", node }, error);
});

test("an update changes what it gives, clears what is null, and leaves id and key alone", () => {
  // Null clears the size, undefined leaves the kind alone, and the id and key in the patch are
  // ignored.
  const patch = { id: "n_other", key: "other", name: "Blue Vial", size: null, cells: 2, kind: undefined };
  const { design, id } = proveOk(smallGame, { type: "node.update", id: "n_vial", patch });
  const { size, ...vial } = smallGame.board[1] as BoardNode;
  expect(design.board[1]).toEqual({ ...vial, name: "Blue Vial", cells: 2 });
  expect(id).toBe("n_vial");
  expect(design.board[0]).toBe(smallGame.board[0]);

  proveRefused(smallGame, { type: "node.update", id: "n_none", patch }, "no object with id n_none");
  // Clearing goes through for a field that may be empty, but an object without a name is no valid
  // design.
  proveRefused(smallGame, { type: "node.update", id: "n_vial", patch: { name: null } }, /^board\.1\.name: /);
});

test("a new concept sheet becomes the concept art of the character that the object plays", () => {
  const update = (sheet: unknown) =>
    proveOk(smallGame, { type: "node.update", id: "n_keeper", patch: { sheet, sheetVersions: null } }).design
      .characters[0];
  expect(update(picture("img_new"))).toMatchObject({ concept: { id: "img_new" }, concepts: [{ id: "img_sheet" }] });
  // The picture's id decides whether a sheet is new: with the same id, another prompt leaves the
  // character untouched.
  expect(update({ ...picture("img_sheet"), prompt: "same picture" })).toBe(smallGame.characters[0]);
});

test("a removed object leaves what names it as it was", () => {
  const { design } = proveOk(smallGame, { type: "node.remove", id: "n_keeper" });
  expect(design.board.map((node) => node.id)).toEqual(["n_vial", "n_button"]);
  expect(design.characters).toBe(smallGame.characters);
  // Removing an unknown id succeeds and changes nothing.
  expect(proveOk(smallGame, { type: "node.remove", id: "n_none" }).design).toEqual(smallGame);
});
