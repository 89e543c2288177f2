import { beforeEach, describe, expect, test } from "vitest";
import {
  hasFrames,
  type LibraryMove,
  MOTION_JOINTS,
  MOTION_LIBRARY,
  type MotionJoint,
  motionMove,
  type OwnMoveInfo,
  ownMove,
  ownMoveInfo,
  registerOwnMoves,
  setOwnMoveFrames,
} from "./library.ts";
import { MOTION_MOVES } from "./names.ts";

type Point = [number, number, number];

function joint(row: readonly number[], name: MotionJoint): Point {
  const at = MOTION_JOINTS.indexOf(name) * 3;
  return row.slice(at, at + 3) as Point;
}

const distance = (a: Point, b: Point) => Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);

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
  expect(joint(idle?.frames[0] ?? [], "head_top")[1]).toBeCloseTo(1.65, 1);
});

test.each(named(moves))("%s is a body that keeps its shape and stays above the ground", (_, move) => {
  expect(move.face).toHaveLength(move.frames.length);
  expect(move.frames.length).toBeLessThanOrEqual(322); // what fits into the longest clip
  const [first = []] = move.frames;
  for (const [i, row] of move.frames.entries()) {
    expect(row).toHaveLength(63);
    expect(move.face[i]).toHaveLength(6);
    for (const [from, to] of BONES) {
      const change = distance(joint(row, from), joint(row, to)) - distance(joint(first, from), joint(first, to));
      expect(Math.abs(change), `${from} to ${to} at frame ${i}`).toBeLessThan(0.003);
    }
    for (const part of MOTION_JOINTS) expect(joint(row, part)[1], `${part} at frame ${i}`).toBeGreaterThan(0);
  }
});

test.each(named(moves.filter((move) => move.loop)))("%s goes on from its last frame to its first", (_, move) => {
  for (const part of MOTION_JOINTS) {
    const path = move.frames.map((row) => joint(row, part));
    const [seam = 0, ...steps] = path.map((point, i) => distance(point, path.at(i - 1) ?? point));
    expect(seam, part).toBeLessThan(Math.max(...steps) * 1.2 + 0.002);
  }
});

test.each(named(moves.filter((move) => !STEPPING.includes(move.name))))("%s has feet that don't slide", (_, move) => {
  for (const toe of ["toe_l", "toe_r"] as const) {
    const path = move.frames.map((row) => joint(row, toe));
    for (const [i, point] of path.entries()) {
      const before = path[i - 1];
      if (!before || before[1] > 0.0155 || point[1] > 0.0155) continue;
      expect(distance(before, point), `${toe} at frame ${i}`).toBeLessThan(0.012);
    }
  }
});

describe("own moves", () => {
  const kick: OwnMoveInfo = {
    id: "my-pack:fighting/spin_kick",
    pack: "My pack",
    label: "Spin kick",
    about: "kicks, spinning",
    kind: "attack",
    loop: false,
    fps: 24,
    frames: 30,
    seconds: 1.25,
  };
  const motion: LibraryMove = { name: kick.id, about: "", loop: false, fps: 24, frames: [[1]], face: [[1]] };

  beforeEach(() => registerOwnMoves([]));

  test("a listed move has its length at once and its motion when loaded, for as long as it is listed", () => {
    registerOwnMoves([kick, { ...kick, id: "my-pack:empty", frames: 0 }]);
    const outline = ownMove(kick.id);
    expect(outline).toMatchObject({ name: kick.id, about: "kicks, spinning", loop: false, fps: 24 });
    expect(outline?.frames).toHaveLength(30);
    expect(outline && hasFrames(outline)).toBe(false);
    expect(ownMove(kick.id)).toBe(outline);
    expect(ownMove("my-pack:empty")?.frames).toHaveLength(1);

    setOwnMoveFrames(motion);
    expect(motionMove(kick.id)).toBe(motion);
    registerOwnMoves([{ ...kick, label: "Kick" }]);
    expect(ownMove(kick.id)).toBe(motion);
    expect(ownMoveInfo(kick.id)?.label).toBe("Kick");

    registerOwnMoves([]);
    expect(ownMove(kick.id)).toBeUndefined();
    registerOwnMoves([kick]);
    expect(ownMove(kick.id)?.frames).toHaveLength(30);
  });

  test.each(["Pack:move", "-pack:move", "pack:", "pack: move", "pack:a:b", `${"p".repeat(33)}:move`, "walk"])(
    "%s is no own move's id",
    (id) => {
      registerOwnMoves([{ ...kick, id }]);
      setOwnMoveFrames({ ...motion, name: id });
      expect(ownMove(id)).toBeUndefined();
    },
  );
});
