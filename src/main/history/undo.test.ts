import { expect, test } from "vitest";
import type { Design } from "../../shared/design/design.ts";
import { emptyDesign, loadDesignValue } from "../../shared/design/load.ts";
import { applyEdit } from "../../shared/edits/apply.ts";
import type { Edit } from "../../shared/edits/edit.ts";
import type { Changeset } from "../../shared/history.ts";
import { numbers } from "../../shared/testing/random.ts";
import { type ChangesetDraft, foldEdit, newDraft } from "./changeset.ts";
import { diffEntities } from "./diff.ts";
import { put, remove } from "./testing/open-game.ts";
import { undoEdits } from "./undo.ts";

function apply(design: Design, ...edits: Edit[]): Design {
  const result = applyEdit(design, { type: "batch", edits });
  if (!result.ok) throw new Error(result.error);
  return result.design;
}

function fold(draft: ChangesetDraft, before: Design, ...edits: Edit[]): [ChangesetDraft, Design] {
  const after = apply(before, ...edits);
  return [foldEdit(draft, before, after, new Map()), after];
}

const opened = () =>
  newDraft({ id: "cs_1", title: "", author: { kind: "mcp", client: "AI" }, time: "2026-01-01T00:00:00.000Z", rev: 1 });

function marked(meta: Changeset, review: "undone" | "kept"): Changeset {
  return { ...meta, items: meta.items.map((item) => ({ ...item, review })) };
}

test("undo gives back the exact design, and redo what was undone, whatever a changeset did", () => {
  for (let seed = 1; seed <= 300; seed++) {
    const pick = numbers(seed);
    const start = apply(emptyDesign(), ...["a", "b", "c", "d", "e", "f"].map((id) => put(id)));
    let [draft, design]: [ChangesetDraft, Design] = [opened(), start];
    for (let step = 0; step < 12; step++) {
      const id = "abcdefgh"[pick(8)] as string;
      const edit = pick(3) === 0 ? remove(id) : put(id, { description: `${pick(3)}` }, pick(2) ? pick(8) : undefined);
      [draft, design] = fold(draft, design, edit);
    }
    const { meta, snaps } = draft;
    const undo = undoEdits(design, meta, snaps, "all");
    const undone = apply(design, ...undo.edits);
    expect(undone, `undo of seed ${seed}`).toEqual(start);
    const redo = undoEdits(undone, marked(meta, "undone"), snaps, "all", { redo: true });
    expect(apply(undone, ...redo.edits), `redo of seed ${seed}`).toEqual(design);
    expect([...undo.changed, ...undo.missing, ...redo.changed, ...redo.missing]).toEqual([]);

    let [left, live] = [meta, design];
    for (const { key } of meta.items) {
      live = apply(live, ...undoEdits(live, left, snaps, [key]).edits);
      left = { ...left, items: left.items.map((item) => (item.key === key ? { ...item, review: "undone" } : item)) };
    }
    expect(live, `undo of seed ${seed}, one by one`).toEqual(start);
  }
});

test("what comes back stands behind the neighbour that it had", () => {
  const start = apply(emptyDesign(), put("a"), put("b"), put("c"), put("d"));
  const [{ meta, snaps }, after] = fold(opened(), start, remove("a"), remove("c"));
  const since = apply(after, put("new", {}, 0), put("b", {}, 2));
  expect(since.board.map(({ id }) => id)).toEqual(["new", "d", "b"]);
  const undone = apply(since, ...undoEdits(since, meta, snaps, "all").edits);
  expect(undone.board.map(({ id }) => id)).toEqual(["new", "d", "a", "b", "c"]);
});

test("what was removed one by one comes back in its order from an older history, which has only places", () => {
  const start = apply(emptyDesign(), put("a"), put("b"), put("c"));
  const [{ meta, snaps }, after] = fold(...fold(opened(), start, remove("a")), remove("b"));
  const older = { ...snaps, order: { before: {}, after: {} } };
  expect(apply(after, ...undoEdits(after, meta, older, "all").edits)).toEqual(start);
});

test("two objects that swapped their keys swap them back", () => {
  const start = apply(emptyDesign(), put("a"), put("b"), put("c"));
  const edits = [put("b", { key: "x" }), put("a", { key: "b" }), put("b", { key: "a" }), put("c", { key: "d" })];
  const [{ meta, snaps }, after] = fold(opened(), start, ...edits);
  expect(apply(after, ...undoEdits(after, meta, snaps, "all").edits)).toEqual(start);
});

test("the sizes that a change of style carried along go back with it", () => {
  const painted: Edit = { type: "style.set", preset: "painted", camera: "side" };
  const hero = put("hero", { kind: "character", size: 195 });
  const start = apply(
    emptyDesign(),
    painted,
    hero,
    put("button", { kind: "ui", size: 100 }),
    put("tree", { cells: 2 }),
  );
  const edits: Edit[] = [
    { type: "style.set", preset: "pixel-8" },
    { type: "style.scale", patch: { view: "vast" } }, // the player's own height is the style's now
    { type: "node.update", id: "hero", patch: { description: "Brave" } },
    { type: "node.update", id: "tree", patch: { description: "Old" } },
  ];
  const [{ meta, snaps }, after] = fold(opened(), start, ...edits);
  const plan = undoEdits(after, meta, snaps, ["style:style"]);
  const { style, board } = apply(after, ...plan.edits);
  expect(style).toEqual(start.style);
  expect(board.map(({ size, cells, description }) => [size, cells, description])).toEqual([
    [195, undefined, "Brave"],
    [100, undefined, ""],
    [undefined, 2, "Old"],
  ]);
  expect(plan.restored.sort()).toEqual(["node:button", "style:style"]); // the hero's description is still to be judged

  const since = apply(after, remove("hero"));
  expect(apply(since, ...undoEdits(since, meta, snaps, ["style:style"]).edits).style).toEqual(start.style);
});

test("an object that is undone alone keeps its size under the style that stays", () => {
  const start = apply(
    emptyDesign(),
    { type: "style.set", preset: "painted", camera: "side" },
    put("hero", { kind: "creature", size: 195 }),
  );
  const edits: Edit[] = [
    { type: "style.set", preset: "pixel-16" },
    { type: "node.update", id: "hero", patch: { description: "Brave" } },
  ];
  const [{ meta, snaps }, after] = fold(opened(), start, ...edits);
  const { cells } = after.board[0] ?? {};
  const undone = apply(after, ...undoEdits(after, meta, snaps, ["node:hero"]).edits);
  expect(undone.board[0]).toMatchObject({ cells, description: "" });
  expect(undone.board[0]?.size).toBeUndefined();

  const rest = {
    ...meta,
    items: meta.items.map((item) => (item.kind === "node" ? { ...item, review: "undone" } : item)),
  };
  expect(apply(undone, ...undoEdits(undone, rest as Changeset, snaps, "all").edits)).toEqual(start);
  expect(apply(undone, ...undoEdits(undone, rest as Changeset, snaps, "all", { redo: true }).edits)).toEqual(after);
});

test.each(["node:n_hero", "character:ch_hero"])("a first picture that is undone of %s alone stays away", (key) => {
  const start = apply(
    emptyDesign(),
    { type: "node.add", node: { id: "n_hero", name: "Hero", kind: "character" } },
    { type: "character.upsert", character: { id: "ch_hero", key: "hero", name: "Hero", object: "n_hero" } },
  );
  const sheet = { id: "img_1", source: "generated", createdAt: "2026-01-01T00:00:00.000Z" } as const;
  const [{ meta, snaps }, after] = fold(opened(), start, { type: "node.sheet", id: "n_hero", sheet });
  const undone = apply(after, ...undoEdits(after, meta, snaps, [key]).edits);
  const pictures = ({ board, characters }: Design) => [board[0]?.sheet?.id, characters[0]?.concept?.id];
  const expected = key === "node:n_hero" ? [undefined, "img_1"] : ["img_1", undefined];
  const reopened = loadDesignValue(JSON.parse(JSON.stringify(undone)), { path: "" }).design;
  expect([pictures(undone), pictures(reopened)]).toEqual([expected, expected]);

  const reviewed = {
    ...meta,
    items: meta.items.map((item) => (item.key === key ? { ...item, review: "undone" } : item)),
  };
  const redone = apply(reopened, ...undoEdits(reopened, reviewed as Changeset, snaps, "all", { redo: true }).edits);
  expect(redone).toEqual(after);
});

test("moving one object is one change", () => {
  const start = apply(emptyDesign(), ...["a", "b", "c", "d", "e"].map((id) => put(id)));
  const moved = apply(start, put("a", {}, 4));
  const change = { ref: { kind: "node", id: "a" }, op: "change", beforeIndex: 0, afterIndex: 4, moved: true };
  expect(diffEntities(start, moved)).toEqual([{ ...change, before: start.board[0], after: start.board[0] }]);
  const copy = structuredClone(start);
  expect(diffEntities(start, copy)).toEqual([]);
});

test("a value that isn't the one listed is never put back", () => {
  const start = apply(emptyDesign(), put("a"));
  const [{ meta, snaps }, after] = fold(opened(), start, put("a", { name: "New" }));
  const stale = { ...snaps, before: new Map([["node:a", { ...start.board[0], name: "Older" }]]) };
  for (const saved of [stale, { ...snaps, before: new Map() }])
    expect(undoEdits(after, meta, saved, "all", { force: true })).toMatchObject({ edits: [], missing: ["node:a"] });
});

test("what somebody has put back by hand is undone without a question", () => {
  const start = apply(emptyDesign(), put("a"), put("b"));
  const edits = [put("a", { name: "New" }), put("boat"), put("b", { name: "Newer" })];
  const [{ meta, snaps }, after] = fold(opened(), start, ...edits);
  const since = apply(after, put("a"), remove("boat"), put("b", { name: "Mine" }));
  const { edits: undo, restored, changed } = undoEdits(since, meta, snaps, "all");
  expect([restored.toSorted(), changed]).toEqual([["node:a", "node:boat"], ["node:b"]]);
  expect(apply(since, ...undo)).toEqual(since);
});
