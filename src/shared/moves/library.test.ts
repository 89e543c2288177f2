/*
 * Checks the built-in motions as bodies, the list of own moves as shared state, and the words that
 * lead from a name to a move. The motion tests walk through MOTION_LIBRARY frame by frame with
 * joint and distance, so a move added there is measured without a new case. The own moves live in
 * maps of the library's module that outlast a test, which is why the list is emptied before each
 * one and filled again where it is needed. The tables at the end feed ids, labels and descriptions
 * to the lookups and state what comes out.
 */
import { beforeEach, expect, test } from "vitest";
import { MOTION_MOVES } from "../design/records/animation.ts";
import {
  hasFrames,
  type LibraryMove,
  MOTION_JOINTS,
  MOTION_LIBRARY,
  type MotionJoint,
  motionMove,
  moveFor,
  moveLabel,
  moveNote,
  type OwnMoveInfo,
  ownMove,
  ownMoveInfo,
  ownMoveRole,
  ownMoveSlug,
  registerOwnMoves,
  setOwnMoveFrames,
} from "./library.ts";

type Point = [number, number, number];

/**
 * A row is flat, three numbers to a joint: neck, at index 2, takes places 6 to 8. The cast hides a
 * row that is too short, which gives an incomplete point.
 */
function joint(row: readonly number[], name: MotionJoint): Point {
  const at = MOTION_JOINTS.indexOf(name) * 3;
  return row.slice(at, at + 3) as Point;
}

const distance = (a: Point, b: Point) => Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);

/**
 * Lengths that must not change as the body moves. Each limb segment is listed on one side only,
 * and nothing between pelvis and neck is, so a bending spine isn't measured.
 */
const BONES: [MotionJoint, MotionJoint][] = [
  ["neck", "head"],
  ["head", "head_top"],
  ["shoulder_l", "elbow_l"],
  ["elbow_r", "wrist_r"],
  ["wrist_l", "hand_l"],
  ["pelvis", "hip_r"],
  ["hip_l", "knee_l"],
  ["knee_r", "ankle_r"],
  ["ankle_l", "toe_l"],
];

/** On these the ground goes by under the feet. */
const STEPPING = ["walk", "jog", "run", "sneak", "push"];

const { moves } = MOTION_LIBRARY;
const named = (list: readonly LibraryMove[]) => list.map((move) => [move.name, move] as const);

test("the library has every built-in move, in order", () => {
  expect(moves.map((move) => move.name)).toEqual([...MOTION_MOVES]);
  const idle = motionMove("idle");
  expect(idle).toMatchObject({ about: "stands and breathes", loop: true, fps: 24 });
  expect(idle?.frames).toHaveLength(60);
  // To one decimal place, so any height within 5 cm of 1.65 m passes.
  expect(joint(idle?.frames[0] ?? [], "head_top")[1]).toBeCloseTo(1.65, 1);
});

test.each(named(moves))("%s is a body that keeps its shape and stays above the ground", (_, move) => {
  expect(move.face).toHaveLength(move.frames.length);
  expect(move.frames.length).toBeLessThanOrEqual(322); // what fits into the longest clip
  const [first = []] = move.frames;
  for (const [i, row] of move.frames.entries()) {
    // 21 joints with three coordinates each; the 6 below are two directions of three.
    expect(row).toHaveLength(63);
    expect(move.face[i]).toHaveLength(6);
    for (const [from, to] of BONES) {
      // Measured against the first frame, not the one before, so that a slow drift can't pass as
      // many tiny changes.
      const change = distance(joint(row, from), joint(row, to)) - distance(joint(first, from), joint(first, to));
      expect(Math.abs(change), `${from} to ${to} at frame ${i}`).toBeLessThan(0.003);
    }
    for (const part of MOTION_JOINTS) expect(joint(row, part)[1], `${part} at frame ${i}`).toBeGreaterThan(0);
  }
});

test.each(named(moves.filter((move) => move.loop)))("%s goes on from its last frame to its first", (_, move) => {
  for (const part of MOTION_JOINTS) {
    const path = move.frames.map((row) => joint(row, part));
    // For i = 0, at(-1) is the last frame, so the first distance is the jump back to the start. It
    // may exceed the joint's longest ordinary step by a fifth plus 2 mm, which leaves room for
    // joints that hardly move.
    const [seam = 0, ...steps] = path.map((point, i) => distance(point, path.at(i - 1) ?? point));
    expect(seam, part).toBeLessThan(Math.max(...steps) * 1.2 + 0.002);
  }
});

test.each(named(moves.filter((move) => !STEPPING.includes(move.name))))("%s has feet that don't slide", (_, move) => {
  for (const toe of ["toe_l", "toe_r"] as const) {
    const path = move.frames.map((row) => joint(row, toe));
    for (const [i, point] of path.entries()) {
      const before = path[i - 1];
      // A toe counts as planted only when it is low in both frames; lifting off or touching down
      // may cover any distance.
      if (!before || before[1] > 0.0155 || point[1] > 0.0155) continue;
      expect(distance(before, point), `${toe} at frame ${i}`).toBeLessThan(0.012);
    }
  }
});

const kick: OwnMoveInfo = {
  id: "my-pack:fighting/spin_kick",
  pack: "My pack",
  label: "Spin Kick (fast)",
  about: "kicks, spinning",
  kind: "attack",
  loop: false,
  fps: 24,
  frames: 30,
  seconds: 1.25,
};
/**
 * One number to a row is enough here: hasFrames asks only that rows aren't empty, and the tests
 * compare the object itself.
 */
const motion: LibraryMove = { name: kick.id, about: "", loop: false, fps: 24, frames: [[1]], face: [[1]] };

// An empty list also drops the loaded motions, since those stay only with ids that are still
// listed.
beforeEach(() => registerOwnMoves([]));

test("a listed move has its length at once and its motion when loaded, for as long as it is listed", () => {
  registerOwnMoves([kick, { ...kick, id: "my-pack:empty", frames: 0 }]);
  const outline = ownMove(kick.id);
  expect(outline).toMatchObject({ name: kick.id, about: "kicks, spinning", loop: false, fps: 24 });
  expect(outline?.frames).toHaveLength(30);
  expect(outline && hasFrames(outline)).toBe(false);
  expect(ownMove(kick.id)).toBe(outline);
  // An outline has at least one row, even for a listed length of 0.
  expect(ownMove("my-pack:empty")?.frames).toHaveLength(1);

  setOwnMoveFrames(motion);
  expect(motionMove(kick.id)).toBe(motion);
  // The same id with a new label: the motion stays, while the info is replaced.
  registerOwnMoves([{ ...kick, label: "Kick" }]);
  expect(ownMove(kick.id)).toBe(motion);
  expect(ownMoveInfo(kick.id)?.label).toBe("Kick");

  registerOwnMoves([]);
  expect(ownMove(kick.id)).toBeUndefined();
  // Listing the move again doesn't bring its motion back; the 30 rows are those of a new outline.
  registerOwnMoves([kick]);
  expect(ownMove(kick.id)?.frames).toHaveLength(30);
});

// Registering skips such an id, and setting frames then finds nothing listed to attach them to.
// "walk" is a built-in move, but ownMove doesn't look in the library.
test.each(["Pack:move", "-pack:move", "pack:", "pack: move", "pack:a:b", `${"p".repeat(33)}:move`, "walk"])(
  "%s is no own move's id",
  (id) => {
    registerOwnMoves([{ ...kick, id }]);
    setOwnMoveFrames({ ...motion, name: id });
    expect(ownMove(id)).toBeUndefined();
  },
);

// The "other" pack isn't listed, so its labels come from the id: what follows the last slash, or
// the colon where there is no slash, with no capital added.
test.each([
  ["pick_up", "Pick up", "bends down, grasps and stands up"],
  ["hurt_head", "Hurt (head)", "reels back, its head snapping aside"],
  ["my-pack:fighting/spin_kick", "Spin Kick (fast)", "two turns"],
  ["other:fighting/high_kick", "high kick", ""],
  ["other:high_kick", "high kick", ""],
])("%s is called %s", (move, label, note) => {
  registerOwnMoves([{ ...kick, detail: "two turns" }]);
  expect([moveLabel(move), moveNote(move)]).toEqual([label, note]);
});

// The last label is cut at 32 characters, right after the underscore that replaces its space, and
// that underscore must go too.
test.each([
  ["Spin Kick (fast)", "spin_kick_fast"],
  ["Café", "cafe"],
  ["!?", "move"],
  [`${"a".repeat(31)} bcd`, "a".repeat(31)],
])("an animation made from %s is named %s", (label, slug) => {
  expect(ownMoveSlug({ ...kick, label })).toBe(slug);
});

// "Trunk" contains "run" but not as a whole word, and a gesture's label isn't read at all.
test.each([
  ["move", "Sprint Loop", "run"],
  ["move", "Trunk carry", "walk"],
  ["hurt", "Ouch", "hurt"],
  ["gesture", "Run hands through hair", undefined],
] as const)("a %s called %s becomes %s", (kind, label, role) => {
  expect(ownMoveRole({ ...kick, kind, label })).toBe(role);
});

// A known word in the name settles it, even if no library move fits: "climb" gives nothing
// although its description says "Runs". In "jump_attack" a strike meets a jump, which no library
// move shows. Descriptions keep their underscores, so "walk_cycle" isn't the word "walk", whereas
// "in_air" is listed in that spelling.
test.each([
  ["walk_up", "", "walk"],
  ["Big_Attack", "", "slash"],
  ["hurt_run", "", "hurt"],
  ["KO", "", "death"],
  ["kos", "", "death"],
  ["punches", "", "punch"],
  ["in_air", "", "fall"],
  ["in-air", "", "fall"],
  ["breathes", "", "idle"],
  ["spin", "spins and falls over", "fall"],
  ["spin", "is in_air for a moment", "fall"],
  ["walk", "jumps", "walk"],
  ["kick", "", undefined],
  ["hitting", "", undefined],
  ["sword_idle", "", "idle"],
  ["run_gun", "", "run"],
  ["jump_attack", "", undefined],
  ["grunt", "", undefined],
  ["rerun", "", undefined],
  ["spin", "a walk_cycle", undefined],
  ["climb", "Runs up the ladder", undefined],
  ["build", "Puts a block on another", undefined],
  ["wave", "stands still, waving", undefined],
  ["crouch_attack", "", undefined],
])("%s, described as %j, follows the move %s", (name, description, move) => {
  expect(moveFor({ name, description })?.name).toBe(move);
});

// An unlisted id gives undefined instead of falling back to the name's "walk".
test("a chosen move counts, and its words no more, even when it can't be reached", () => {
  expect(moveFor({ name: "walk", move: "jab" })?.name).toBe("jab");
  expect(moveFor({ name: "walk", move: "my-pack:gone" })).toBeUndefined();
});
