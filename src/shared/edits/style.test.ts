/*
 * Runs edits of the style, its snapshots, concept sheets and moodboard against the small game and
 * compares the resulting design or the refusal. Every edit goes through proveOk or proveRefused,
 * so each case also checks that the given design and edit stay unchanged and, when the edit is
 * accepted, that undoing it gives the starting design back. Edits that build on each other are
 * chained with `after`, which hands each step the design of the one before.
 */
import { expect, test } from "vitest";
import type { Design } from "../design/design.ts";
import type { Style } from "../design/records/style.ts";
import { proveOk, proveRefused } from "./testing/prove-edit.ts";
import { picture, smallGame } from "./testing/small-game.ts";

/**
 * A refused edit throws with its reason, so callers can read the design straight away.
 */
const set = (fields: Record<string, unknown>, start = smallGame) =>
  proveOk(start, { type: "style.set", ...fields }).design;

// `fit: 0` shows that a falsy value is stored, while null removes the field and undefined leaves
// it as it was. The second check uses toHaveProperty because toEqual would also accept a `fit`
// that is present but undefined.
test("style.set changes what it gives and clears what can be unset", () => {
  const { preset, ...rest } = smallGame.style;
  const fields = { preset: null, reference: "cosy-town", direction: "Fog.", palette: [], fit: 0, quality: undefined };
  expect(set(fields).style).toEqual({ ...rest, reference: "cosy-town", direction: "Fog.", palette: [], fit: 0 });
  expect(set({ fit: null, reference: null }, set(fields)).style).not.toHaveProperty("fit");
});

// A string must be the whole error, a pattern only has to match. NaN fails both range comparisons.
// The bible line is refused because its length counts before trimming: one space and 240 letters
// make 241. The palette and camera errors start with a path because they come from validating the
// design, not from the handler.
test.each([
  [{ direction: "Fog.", fit: 1.5 }, "fit is from 0 to 1"],
  [{ fit: Number.NaN }, "fit is from 0 to 1"],
  [{ bible: { line: ` ${"x".repeat(240)}` } }, "bible line is at most 240 characters"],
  [{ palette: null }, /^style\.palette: /],
  [{ camera: "bird" }, /^style\.camera: /],
])("style.set refuses %j", (fields, error) => {
  proveRefused(smallGame, { type: "style.set", ...fields }, error);
});

test("art bible and UI look are merged, and gone when nothing is left of them", () => {
  const start = set({ bible: { line: " thin " }, ui: { panel: "wood", border: 2 } });
  expect(start.style.bible).toEqual({ line: "thin", shading: "", proportions: "" });

  // Fields that are not given survive the merge: `line` and `border` come from `start`, `panel`
  // goes through its null, and `roundness: 0` counts as a value.
  const { bible, ui } = set({ bible: { shading: "flat" }, ui: { panel: null, roundness: 0 } }, start).style;
  expect(bible).toEqual({ line: "thin", shading: "flat", proportions: "" });
  expect(ui).toEqual({ border: 2, roundness: 0 });

  // Emptying the last parts one by one must end the same as a null for the whole: no empty object
  // may stay behind in the style.
  const gone = [
    set({ bible: { line: " " }, ui: { panel: null, border: null } }, start),
    set({ bible: null, ui: null }, start),
  ];
  for (const { style } of gone) expect(style).toEqual(smallGame.style);
});

test("objects keep their size when the art style or the camera changes the scale", () => {
  // The first object is skipped. Each result has both keys, and toEqual ignores the one that is
  // undefined.
  const sizes = (fields: Partial<Style>) =>
    set(fields)
      .board.slice(1)
      .map(({ size, cells }) => ({ size, cells }));
  // 43 px is one cell of the painted side view; 100 px of 720 become 37.5 of 270.
  expect(sizes({ preset: "pixel-16" })).toEqual([{ cells: 1 }, { size: 38 }]);
  expect(sizes({ camera: "top-down" })).toEqual([{ cells: 1 }, { size: 100 }]);
  // toBe asks for the very same array: a style change that leaves the scale alone must not copy
  // the board.
  expect(set({ preset: "ink", direction: "Fog." }).board).toBe(smallGame.board);
});

test("style references are added last and removed by picture", () => {
  const add = (id: string) => ({ type: "style.addReference", image: picture(id) });
  // The same picture is added twice on purpose: removal goes by id and takes out both, so only
  // img_b is left.
  const { design } = proveOk(smallGame, { type: "batch", edits: [add("img_a"), add("img_b"), add("img_a")] });
  const left = proveOk(design, { type: "style.removeReference", id: "img_a" }).design.style.references;
  expect(left.map((image) => image.id)).toEqual(["img_b"]);
  proveRefused(smallGame, { type: "style.addReference" }, /^style\.references\.0: /);
});

const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id);
/**
 * The number is part of the id: `pictures("ref", 2)` gives ref0 and ref1, which lets the tests
 * check order and cut-off.
 */
const pictures = (prefix: string, count: number) => Array.from({ length: count }, (_, n) => picture(`${prefix}${n}`));

/**
 * The smallest snapshot that is accepted, without pictures; `fields` adds to it or overrides it.
 */
function look(id: string, fields: Record<string, unknown> = {}) {
  return { type: "snapshot.upsert", snapshot: { id, name: "Candlelit", createdAt: "2025-03-01T10:00:00Z", ...fields } };
}

/**
 * Each edit is proven on its own, undo included, and the first refusal stops the test.
 */
function after(start: Design, ...edits: object[]): Design {
  return edits.reduce<Design>((design, edit) => proveOk(design, edit).design, start);
}

test("a look in use gives the game its style, and its pictures as references", () => {
  const cast = { kind: "cast", image: picture("img_cast") };
  const level = { kind: "level", image: picture("img_level") };
  const references = [picture("img_cast"), picture("img_ref")];
  // The shots are out of rank order, one has no image, and img_cast is also a reference. The
  // expected list therefore starts with the level, drops the empty shot and names img_cast once.
  const night = look("snap_a", {
    preset: "ink",
    direction: "Night.",
    palette: ["#000000"],
    references,
    shots: [cast, { kind: "ui" }, level],
  });
  const { style } = after(smallGame, night, { type: "snapshot.use", id: "snap_a" });
  expect(style).toMatchObject({ preset: "ink", direction: "Night.", palette: ["#000000"], snapshot: "snap_a" });
  expect(ids(style.references)).toEqual(["img_level", "img_cast", "img_ref"]);

  // A blank direction and the missing preset and palette must leave the game's own values. Six
  // shots and eight references make 14 pictures, so the cut at 12 drops the last two references.
  const open = look("snap_a", {
    direction: "  ",
    shots: pictures("shot", 6).map((image) => ({ kind: "title", image })),
    references: pictures("ref", 8),
  });
  const used = after(smallGame, open, { type: "snapshot.use", id: "snap_a" }).style;
  // The three fields that using a look writes are taken out; what remains must match the style
  // from before.
  const { references: _, snapshots, snapshot, ...rest } = used;
  expect(smallGame.style).toMatchObject(rest);
  expect(ids(used.references)).toEqual([...ids(pictures("shot", 6)), ...ids(pictures("ref", 6))]);

  // Written again, also while its pictures are still being drawn, it applies at once.
  expect(after(smallGame, night, { type: "snapshot.use", id: "snap_a" }, look("snap_a")).style.references).toEqual([]);
});

test("a look that changes the scale leaves objects their size", () => {
  const shots = [{ kind: "level", image: picture("img_level") }];
  const pixels = after(smallGame, look("snap_a", { preset: "pixel-16", shots }), {
    type: "snapshot.use",
    id: "snap_a",
  });
  expect(pixels.board.at(-1)).toMatchObject({ kind: "ui", size: 38 }); // 100 of 720 px are 37.5 of 270
});

test("a game keeps twelve looks; the one in use can go and leaves its style", () => {
  // Each look needs a picture, or snapshot.use would refuse it.
  const looks = Array.from({ length: 12 }, (_, n) =>
    look(`snap_${n}`, { shots: [{ kind: "ui", image: picture("img_a") }] }),
  );
  const full = after(smallGame, ...looks, { type: "snapshot.use", id: "snap_3" });
  const error = "a game keeps 12 snapshots at most: remove one first";
  proveRefused(full, look("snap_new"), error);
  // Writing a stored id again is allowed at the limit and keeps its place in the list.
  expect(ids(after(full, look("snap_0")).style.snapshots)).toEqual(ids(full.style.snapshots));

  const { style } = after(full, { type: "snapshot.remove", id: "snap_3" });
  expect(style.snapshot).toBeUndefined();
  expect(style.references).toEqual(full.style.references);
  expect(after(full, { type: "snapshot.remove", id: "snap_4" }).style.snapshot).toBe("snap_3");
});

test("a new concept sheet puts the old one first among eight earlier ones, and reaches the Story", () => {
  // Ten sheets are one more than fits: the current one and eight earlier ones stay, so sheet0
  // falls off the end.
  const sheets = pictures("sheet", 10).map((sheet) => ({ type: "node.sheet", id: "n_keeper", sheet }));
  // The current sheet comes first, then the earlier ones, newest first.
  const keeper = (design: Design) => [design.board[0]?.sheet?.id, ...ids(design.board[0]?.sheetVersions ?? [])];
  const drawn = after(smallGame, ...sheets);
  expect(keeper(drawn)).toEqual([
    "sheet9",
    "sheet8",
    "sheet7",
    "sheet6",
    "sheet5",
    "sheet4",
    "sheet3",
    "sheet2",
    "sheet1",
  ]);
  expect(drawn.characters[0]?.concept?.id).toBe("sheet9");

  // sheet5 is taken up again, so it leaves the earlier ones and sheet9 moves in at their front.
  // The total stays nine and nothing is lost.
  const back = after(drawn, sheets[5] as object);
  expect(keeper(back)).toEqual([
    "sheet5",
    "sheet9",
    "sheet8",
    "sheet7",
    "sheet6",
    "sheet4",
    "sheet3",
    "sheet2",
    "sheet1",
  ]);

  // Without a current sheet, sheet9 becomes the first of the eight earlier ones and pushes out
  // sheet1. The characters must stay the same array, so the Story keeps its concept picture.
  const off = after(drawn, { type: "node.sheet", id: "n_keeper", sheet: null });
  expect(keeper(off)).toEqual([
    undefined,
    "sheet9",
    "sheet8",
    "sheet7",
    "sheet6",
    "sheet5",
    "sheet4",
    "sheet3",
    "sheet2",
  ]);
  expect(off.characters).toBe(drawn.characters);
});

test("pictures are pinned, moved in their place and unpinned; the moodboard holds 200", () => {
  // Ids run on from `from`, so overlapping ranges write the same pins again.
  const pin = (from: number, count: number, fields = {}) => ({
    type: "mood.pin",
    pins: Array.from({ length: count }, (_, n) => ({ id: `pin_${from + n}`, image: picture("img_a"), ...fields })),
  });
  const board = after(smallGame, pin(0, 198));
  const moved = after(board, pin(1, 1, { x: 40 })).style.moodboard;
  expect(moved).toEqual(board.style.moodboard.map((old) => (old.id === "pin_1" ? { ...old, x: 40 } : old)));
  // 198 of these 200 pins replace stored ones and two are new, which lands exactly on the limit.
  // Three new ones below would make 201.
  expect(after(board, pin(0, 200)).style.moodboard).toHaveLength(200);
  const error = "the moodboard holds 200 pictures at most: unpin some first";
  proveRefused(board, pin(198, 3), error);

  // The unknown pin_9 is ignored because pin_1 does match; an unpin that matches nothing is
  // refused.
  const few = after(smallGame, pin(0, 3), { type: "mood.unpin", ids: ["pin_1", "pin_9"] });
  expect(ids(few.style.moodboard)).toEqual(["pin_0", "pin_2"]);
});

// A message that starts with a colon has an empty path, as the whole value is missing. Inside a
// batch the reason is prefixed with the type of the edit that failed. Pins are parsed one at a
// time, so the path is `image` without the pin's index, and the good first pin is not stored
// either.
test.each<[object, string | RegExp]>([
  [{ type: "snapshot.upsert" }, /^: /],
  [look("snap_a", { palette: ["red"] }), "palette.0: a hex colour like #7ac74f"],
  [{ type: "snapshot.use", id: "snap_none" }, "no snapshot snap_none"],
  [{ type: "snapshot.remove", id: "snap_none" }, "no snapshot snap_none"],
  [
    { type: "batch", edits: [look("snap_a", { shots: [{ kind: "ui" }] }), { type: "snapshot.use", id: "snap_a" }] },
    'snapshot.use: "Candlelit" has no pictures yet: draw them first',
  ],
  [{ type: "node.sheet", id: "n_none", sheet: null }, "no object with id n_none"],
  [{ type: "node.sheet", id: "n_vial", sheet: null }, "Red Vial has no concept sheet"],
  [{ type: "node.sheet", id: "n_vial" }, /^: /],
  [{ type: "mood.pin", pins: [{ id: "pin_a", image: picture("img_a") }, { id: "pin_b" }] }, /^image: /],
  [{ type: "mood.pin" }, "pins must be a list"],
  [{ type: "mood.unpin" }, "none of those are on the moodboard"],
])("refused: %j", (edit, error) => {
  proveRefused(smallGame, edit, error);
});
