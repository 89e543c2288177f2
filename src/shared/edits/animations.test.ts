/*
 * Proves the edits that add, change, redraw, keep, restore and remove an object's animations, and
 * the helpers that build such edits from presets and moves. Edits run through `proveOk` or
 * `proveRefused` against the shared small game, and expectations are mostly written as the
 * difference from its Run animation. Where a test needs a history, the design one edit returns is
 * the start of the next. The last tests parse a node of their own and look only at the edit that
 * is built, without applying it.
 */
import { expect, test } from "vitest";
import type { Design } from "../design/design.ts";
import type { Animation } from "../design/records/animation.ts";
import { BoardNode } from "../design/records/node.ts";
import { registerOwnMoves } from "../moves/library.ts";
import { presetFor } from "../moves/presets.ts";
import { moveAnimationEdit, presetAnimationEdit, resampleHolds, rescaleEvents } from "./animations.ts";
import { proveOk, proveRefused } from "./testing/prove-edit.ts";
import { frameSheet, smallGame } from "./testing/small-game.ts";

const run = smallGame.board[0]?.animations[0] as Animation;

/**
 * Gives id and name together, so an upsert finds Run by id and takes the name as its new one. The
 * fields are laid over last: `id: undefined` makes the upsert search by name instead.
 */
function edit(type: string, fields: object = {}): object {
  return { type, nodeId: "n_keeper", id: "a_run", name: "Run", ...fields };
}

/**
 * Reads the first animation because `put` replaces an entry in its place, so Run stays first
 * however it is changed.
 */
function runAfter(given: object, start: Design = smallGame): Animation {
  const { design, id } = proveOk(start, given);
  expect(id).toBe("a_run");
  return design.board[0]?.animations[0] as Animation;
}

// Only `sheet` goes; the side frames stay. The holds are picked by position: from six frames to
// four, index 1 reads round(1 * 5 / 3) = 2 and index 2 reads round(3.33) = 3.
test("another frame count drops the frames drawn for the old one, and events and holds follow", () => {
  const { sheet, ...kept } = run;
  expect(runAfter(edit("animation.upsert", { frames: 4 }))).toEqual({
    ...kept,
    frames: 4,
    holds: [1, 2, 1, 3],
    events: [
      { frame: 0, type: "step" },
      { frame: 2, type: "sound", name: "jump" },
      { frame: 3, type: "custom", name: "jump" },
    ],
  });
  // What the edit itself says is laid over what follows from the count: these events stay on frame
  // 5 without being moved, and null removes the holds in place of resampling them.
  const given = { frames: 4, events: [{ frame: 5, type: "hit" }], holds: null };
  const { holds, ...without } = kept;
  expect(runAfter(edit("animation.upsert", given))).toEqual({ ...without, frames: 4, events: given.events });
});

// Six is the count Run has already, so nothing is put in step, although the sheet holds 16 frames.
// The animation's count and the sheet's count are independent.
test("made frames stay when their speed and events are written, whatever their own count is", () => {
  const made = proveOk(smallGame, edit("animation.sheet", { sheet: frameSheet("img_clip", 16) })).design;
  const after = runAfter(edit("animation.upsert", { frames: 6, fps: 24, events: [] }), made);
  expect(after).toMatchObject({ sheet: { id: "img_clip", frames: 16 }, fps: 24, events: [], holds: run.holds });
});

// Here the count does change, but a sheet marked as video stops the whole step: neither the frames
// are dropped nor the events moved.
test("frames cut from a clip stay whatever the frame count says, and so do the events on their steps", () => {
  const sheet = { ...frameSheet("img_clip", 16), video: true };
  const cut = proveOk(smallGame, edit("animation.sheet", { sheet })).design;
  expect(runAfter(edit("animation.upsert", { frames: 14 }), cut)).toMatchObject({ sheet, events: run.events });
});

// Choosing another move writes the old loop into every sheet that has none of its own, kept
// versions included. Saying `loop` alone takes it off the current sheets again, so they follow the
// animation.
test("frames go on looping as they did when another move is chosen over them, until somebody says how they play", () => {
  const kept = proveOk(smallGame, edit("animation.keep")).design;
  const chosen = proveOk(kept, edit("animation.upsert", { move: "slash", loop: false })).design;
  const ended = proveOk(kept, edit("animation.upsert", { loop: false })).design;
  const again = proveOk(ended, edit("animation.upsert", { move: "guard", loop: true })).design;
  // The animation's own loop first, then that of its front sheet, its side sheet and its newest
  // version's sheet.
  const loops = ({ loop, sheet, side, versions }: Animation) => [
    loop,
    ...[sheet, side, versions[0]?.sheet].map((one) => one?.loop),
  ];
  // An edit of the speed names neither move nor loop, so the flags left by the earlier edits show
  // unchanged: `chosen` looped before the slash, `again` had been ended before the guard.
  expect(loops(runAfter(edit("animation.upsert", { fps: 12 }), chosen))).toEqual([false, true, true, true]);
  expect(loops(runAfter(edit("animation.upsert", { fps: 12 }), again))).toEqual([true, false, false, false]);
  // The versions keep their flag when the current sheets lose theirs, since they show how those
  // older frames played.
  expect(loops(runAfter(edit("animation.upsert", { loop: true }), again))).toEqual([true, undefined, undefined, false]);
  expect(loops(runAfter(edit("animation.upsert", { loop: true }), chosen))).toEqual([true, undefined, undefined, true]);
});

test("an animation is found by id and renamed, found by name and left as spelled, or added", () => {
  expect(runAfter(edit("animation.upsert", { name: " Sprint ", fps: null }))).toEqual({
    ...run,
    name: "Sprint",
    fps: 8,
  });
  // Without an id the name only finds the animation, so " RUN" in capitals doesn't respell it.
  expect(runAfter(edit("animation.upsert", { id: undefined, name: "RUN ", loop: false }))).toEqual({
    ...run,
    loop: false,
  });

  // An id that no animation has is not taken over: the new animation gets a fresh one and comes
  // last, at index 2.
  const { design, id } = proveOk(
    smallGame,
    edit("animation.upsert", { id: "a_none", name: " wave ", fps: null, use: true }),
  );
  expect(id).not.toBe("a_none");
  expect(design.board[0]?.animations[2]).toMatchObject({ id, name: "wave", fps: 8, frames: 4, use: true });
});

test("each facing's frames have their own place", () => {
  const ids = ({ sheet, side, up }: Animation) => [sheet?.id, side?.id, up?.id];
  // Leaving `sheet` out gives the new picture by default, while null passes through and clears the
  // place.
  const set = (facing: unknown, sheet: unknown = frameSheet("img_new")) =>
    ids(runAfter(edit("animation.sheet", { facing, sheet })));
  // Only "side" and "up" have places of their own; "down" and no facing at all both mean the front
  // sheet.
  expect(set(undefined)).toEqual(["img_new", "img_run_side", undefined]);
  expect(set("down")).toEqual(["img_new", "img_run_side", undefined]);
  expect(set("up")).toEqual(["img_run", "img_run_side", "img_new"]);
  expect(set("side", null)).toEqual(["img_run", undefined, undefined]);
});

// Each round keeps twice before it draws anew, so a second keep of the same frames must add
// nothing. After seven rounds img_run has fallen off the end, behind the six newest.
test("frames made again and again can be gone back to: the six newest, none twice", () => {
  let design = smallGame;
  for (let n = 1; n <= 7; n++) {
    const edits = [
      edit("animation.keep"),
      edit("animation.keep"),
      edit("animation.sheet", { sheet: frameSheet(`img_${n}`) }),
    ];
    design = proveOk(design, { type: "batch", edits }).design;
  }
  const shown = (animation: Animation) => [animation, ...animation.versions].map(({ sheet }) => sheet?.id);
  const latest = design.board[0]?.animations[0] as Animation;
  expect(shown(latest)).toEqual(["img_7", "img_6", "img_5", "img_4", "img_3", "img_2", "img_1"]);
  // Version 1 is img_5. It leaves the list and img_7 goes to its front, so going back loses no
  // frames.
  expect(shown(runAfter(edit("animation.restore", { version: 1 }), design))).toEqual([
    "img_5",
    "img_7",
    "img_6",
    "img_4",
    "img_3",
    "img_2",
    "img_1",
  ]);
});

// The old version has no side frames, so Run's are removed rather than left beside a front that
// doesn't match them. What was replaced becomes the only version.
test("going back brings a version's speed and events, and clears the facings it lacks", () => {
  const { sheet, side, fps, events } = run;
  const [old] = run.versions;
  const { side: _, ...rest } = run;
  expect(runAfter(edit("animation.restore", { version: 0 }))).toEqual({
    ...rest,
    ...old,
    versions: [{ sheet, side, fps, events }],
  });
  expect(proveOk(smallGame, edit("animation.keep", { id: "a_idle" })).design).toEqual(smallGame); // no frames to keep
});

// A new animation is parsed by itself, so its error path starts at `frames`; one already there is
// judged within the design, with the full path. The count of 1e10 must be refused before holds are
// made for it. "length" shows that a version is found by comparing indexes, not by reading a
// property of the list.
test.each<[object, string | RegExp]>([
  [edit("animation.upsert", { nodeId: "n_none" }), "no object with id n_none"],
  [edit("animation.remove", { nodeId: "n_none" }), "no object with id n_none"],
  [edit("animation.upsert", { id: undefined, name: "fly", frames: 1 }), /^frames: /],
  [edit("animation.upsert", { name: "Idle" }), "It has idle already"],
  [edit("animation.upsert", { frames: 1e10 }), /^board\.0\.animations\.0\.frames: /],
  [edit("animation.sheet", { id: "a_none" }), "no animation a_none on object n_keeper"],
  [edit("animation.keep", { nodeId: "n_none" }), "no animation a_run on object n_none"],
  [edit("animation.restore", { version: 1 }), "Run has no earlier version 1"],
  [edit("animation.restore", { version: "length" }), "Run has no earlier version length"],
])("refused: %j", (given, error) => {
  proveRefused(smallGame, given, error);
});

// Removing an animation that isn't there succeeds and changes nothing, whereas the edits of a
// single animation refuse an unknown id.
test("animation.remove takes out the one animation", () => {
  const left = (id: string) =>
    proveOk(smallGame, edit("animation.remove", { id })).design.board[0]?.animations.map((animation) => animation.id);
  expect(left("a_run")).toEqual(["a_idle"]);
  expect(left("a_none")).toEqual(["a_run", "a_idle"]);
});

test("events and holds spread over more or fewer frames", () => {
  const moved = (frames: number[], from: number, to: number) =>
    rescaleEvents(
      frames.map((frame) => ({ frame, type: "step" })),
      from,
      to,
    ).map(({ frame }) => frame);
  // The ends stay the ends: frame 3 of 4 becomes frame 7 of 8. Frame 9, beyond the old count,
  // lands on the last new frame.
  expect(moved([0, 1, 2, 3], 4, 8)).toEqual([0, 2, 5, 7]);
  expect(moved([0, 9], 4, 2)).toEqual([0, 1]);
  // A single frame has no span to stretch, so its events come back where they were.
  expect(moved([0, 5], 1, 8)).toEqual([0, 5]);

  // Index 1 reads holds[round(1 * 3 / 6)], and as a half rounds up that is the second hold.
  expect(resampleHolds([1, 2, 3, 4], 7)).toEqual([1, 2, 2, 3, 3, 4, 4]);
  expect(resampleHolds([1, 2, 3, 4], 2)).toEqual([1, 4]);
  // One frame takes the first hold, as the divisor is kept at 1 or more; a single hold is repeated
  // for every frame.
  expect(resampleHolds([2, 3], 1)).toEqual([2]);
  expect(resampleHolds([2], 3)).toEqual([2, 2, 2]);
});

// Registered while the file loads, so the move is known before the first test runs.
registerOwnMoves([
  {
    id: "my-pack:sprint",
    pack: "My pack",
    label: "Sprint Loop",
    about: "sprints",
    kind: "move",
    loop: true,
    fps: 24,
    frames: 16,
    seconds: 0.67,
  },
]);

/**
 * Parsing fills in whatever fields the test leaves out. The animations are numbered a_0, a_1 and
 * so on by their order.
 */
function node(fields: Record<string, unknown> = {}, ...animations: string[]): BoardNode {
  return BoardNode.parse({
    id: "n_hero01",
    key: "hero",
    name: "Hero",
    kind: "character",
    animations: animations.map((name, i) => ({ id: `a_${i}`, name })),
    ...fields,
  });
}

// The character with empty hands gets the wording for the body alone, the creature the full
// description. Without a preset the edit carries no settings, which leaves them to the defaults.
test("a preset's animation comes with all it needs, worded for the object's hands", () => {
  const attack = presetFor("attack");
  expect(presetAnimationEdit(node(), attack)).toEqual({
    type: "animation.upsert",
    nodeId: "n_hero01",
    name: "attack",
    description: attack?.bodyOnly,
    frames: 4,
    fps: 12,
    loop: false,
    holds: [2, 1, 2, 1],
    use: true,
  });
  expect(presetAnimationEdit(node({ kind: "creature" }), attack)).toMatchObject({ description: attack?.description });
  expect(presetAnimationEdit(node())).toEqual({
    type: "animation.upsert",
    nodeId: "n_hero01",
    name: "new_animation",
  });
});

// An upsert of a name that is taken, in whatever letter case, would change that animation in place of adding one.
test.each([
  [["idle", "idle_2"], "idle_3"],
  [["Idle"], "idle_2"],
])("idle beside %j is named %s", (taken, name) => {
  expect(presetAnimationEdit(node({}, ...taken), presetFor("idle"))).toMatchObject({ name });
});

// The move's role is the first choice, its own name the second, and only that second one is ever
// numbered: "slash_2", not "attack_2".
test.each([
  ["slash", [], "attack"],
  ["slash", ["attack"], "slash"],
  ["slash", ["attack", "slash"], "slash_2"],
  ["walk", ["Walk"], "walk_2"],
  ["my-pack:sprint", [], "run"],
  ["my-pack:sprint", ["Run"], "sprint_loop"],
])("%s beside %j is named %s", (move, taken, name) => {
  expect(moveAnimationEdit(node({}, ...taken), move)).toMatchObject({ nodeId: "n_hero01", name, move });
});

test("a move's description and loop come from the move, when it is known", () => {
  expect(moveAnimationEdit(node(), "walk")).toMatchObject({ description: "walks", loop: true });
  // The edit leaves the field out altogether, since the move is found neither among the registered
  // ones nor among the built-in ones.
  expect(moveAnimationEdit(node(), "gone:walk")).not.toHaveProperty("description");
});
