/** How the mannequin's bones stand in a motion, which only says where its joints are. */
import { type LibraryMove, MOTION_JOINTS, type MotionJoint } from "../../moves/library.ts";
import type { MANNEQUIN_BONES } from "./motion-clip.ts";
import {
  add,
  compose,
  cross,
  dot,
  type Matrix,
  multiply,
  quaternionOf,
  sub,
  times,
  unit,
  type Vector,
} from "./space.ts";

export type BoneJoint = keyof typeof MANNEQUIN_BONES;

/** The joint whose bone each bone hangs from. */
export const BONE_PARENTS: Readonly<Record<BoneJoint, BoneJoint | null>> = {
  pelvis: null,
  chest: "pelvis",
  neck: "chest",
  head: "neck",
  shoulder_l: "chest",
  elbow_l: "shoulder_l",
  wrist_l: "elbow_l",
  hand_l: "wrist_l",
  shoulder_r: "chest",
  elbow_r: "shoulder_r",
  wrist_r: "elbow_r",
  hand_r: "wrist_r",
  hip_l: "pelvis",
  knee_l: "hip_l",
  ankle_l: "knee_l",
  toe_l: "ankle_l",
  hip_r: "pelvis",
  knee_r: "hip_r",
  ankle_r: "knee_r",
  toe_r: "ankle_r",
};

const JOINTS = Object.keys(BONE_PARENTS) as BoneJoint[];

export type BoneMotion = {
  joint: BoneJoint;
  /** For each frame, where the bone lies in its parent and how it is turned there, as [x, y, z, w]. */
  places: Vector[];
  turns: Vector[];
};

/** Three unit vectors: the bone's left (the hinge of a limb), the way to its end, and what is square to both. */
type Axes = readonly [x: Vector, y: Vector, z: Vector];

type Joints = Readonly<Record<MotionJoint, Vector>>;

/**
 * Every joint comes to lie where the motion has it, whatever the proportions of the figure it was made with. A limb is
 * turned by its hinge. By the shortest turn it would twist where it folds, and leave its way between two frames.
 */
export function boneMotion({ frames, face, loop }: Pick<LibraryMove, "frames" | "face" | "loop">): BoneMotion[] {
  const poses = frames.map((row, frame) => ({ joints: jointsOf(row), face: face[frame] as Vector }));
  const hinges: Partial<Record<string, Vector>> = {};
  // A hinge that is hard to tell goes on from the frame before it, and in a loop the last one comes before the first.
  if (loop) for (const { joints, face } of poses) axesOf(joints, face, hinges);

  const bones = JOINTS.map((joint): BoneMotion => ({ joint, places: [], turns: [] }));
  for (const { joints, face } of poses) {
    const axes = axesOf(joints, face, hinges);
    for (const { joint, places, turns } of bones) {
      const parent = BONE_PARENTS[joint];
      const own = axes[joint];
      const base = parent ? axes[parent] : UPRIGHT;
      const gap = parent ? sub(joints[joint], joints[parent]) : joints[joint];
      const turn = quaternionOf(own.map((axis) => base.map((to) => dot(axis, to))));
      const last = turns.at(-1);
      places.push(base.map((to) => dot(gap, to)));
      turns.push(
        last && turn.reduce((sum, value, i) => sum + value * (last[i] as number), 0) < 0 ? flipped(turn) : turn,
      );
    }
  }
  return bones;
}

/** Where each bone stands in a frame, as a matrix in the world. */
export function bonePlaces(bones: readonly BoneMotion[], frame: number): Record<BoneJoint, Matrix> {
  const world = {} as Record<BoneJoint, Matrix>;
  for (const { joint, places, turns } of bones) {
    const own = compose(places[frame] as Vector, turns[frame] as Vector, [1, 1, 1]);
    const parent = BONE_PARENTS[joint];
    world[joint] = parent ? multiply(world[parent], own) : own;
  }
  return world;
}

const UPRIGHT: Axes = [
  [1, 0, 0],
  [0, 1, 0],
  [0, 0, 1],
];

function jointsOf(row: readonly number[]): Joints {
  const points = MOTION_JOINTS.map((joint, i): [MotionJoint, Vector] => [joint, row.slice(i * 3, i * 3 + 3)]);
  return Object.fromEntries(points) as Joints;
}

/** `hinges` remembers each limb's hinge from one frame to the next. */
function axesOf(at: Joints, face: Vector, hinges: Partial<Record<string, Vector>>): Record<BoneJoint, Axes> {
  const hips = sub(at.hip_l, at.hip_r);
  const shoulders = sub(at.shoulder_l, at.shoulder_r);
  const [forward, up] = [face.slice(0, 3), face.slice(3, 6)];
  const left = unit(cross(up, forward));
  const pelvis = aimed(sub(at.chest, at.pelvis), hips);
  const chest = aimed(sub(at.neck, at.chest), shoulders);
  const neck = aimed(sub(at.head, at.neck), add(unit(shoulders), left));
  const limbs = (["l", "r"] as const).map((side) => {
    const of = <Name extends string>(name: Name) => at[`${name}_${side}` as keyof Joints];
    const hinge = (name: string, first: Vector, second: Vector, start: Vector) => {
      const found = add(cross(unit(first), unit(second)), times(hinges[name + side] ?? unit(start), MEMORY));
      const square = unit(sub(found, times(unit(first), dot(found, unit(first)))));
      hinges[name + side] = square;
      return square;
    };
    const [upper, fore, hand] = [
      sub(of("elbow"), of("shoulder")),
      sub(of("wrist"), of("elbow")),
      sub(of("hand"), of("wrist")),
    ];
    const [thigh, shin, foot] = [sub(of("knee"), of("hip")), sub(of("ankle"), of("knee")), sub(of("toe"), of("ankle"))];
    const elbow = hinge("elbow", fore, upper, shoulders);
    const knee = hinge("knee", thigh, shin, hips);
    return {
      [`shoulder_${side}`]: aimed(upper, elbow),
      [`elbow_${side}`]: aimed(fore, elbow),
      [`wrist_${side}`]: aimed(hand, elbow),
      [`hand_${side}`]: aimed(hand, elbow),
      [`hip_${side}`]: aimed(thigh, knee),
      [`knee_${side}`]: aimed(shin, knee),
      ...feet(side, foot, shin, knee, of("toe")),
    };
  });
  const head: Axes = [left, unit(cross(forward, left)), unit(forward)];
  return Object.assign({ pelvis, chest, neck, head }, ...limbs);
}

/** How much a hinge follows the frame before it, beside the sine of its joint's bend. */
const MEMORY = 0.25;

/**
 * Up to the first height a foot bears on the ground: its sole lies flat, and its toes too when the heel rises. Above it the
 * sole soon turns with the shin, and the toes stretch slowly, or they would snap as they leave.
 */
const BORNE = 0.02;
const STEP = 0.1;
const STRETCHED = 0.24;

function feet(side: string, foot: Vector, shin: Vector, knee: Vector, [, height = 0]: Vector) {
  const from = (top: number) => Math.min(1, Math.max(0, (top - height) / (top - BORNE)));
  const borne = from(STEP);
  const [x = 0, y = 0, z = 0] = unit(foot);
  // A foot on its tip has no way over the ground of its own, and past it the wrong one: the knee tells.
  const front = unit(cross(knee, UP));
  const own = times([x, 0, z], dot([x, 0, z], front) < 0 ? -1 : 1);
  const ahead = unit(add(own, times(front, 0.3 * (1 - Math.hypot(x, z)))));
  const acrossGround = times(cross(UP, ahead), borne);
  const acrossShin = times(cross(unit(times(shin, -1)), [x, y, z]), 1 - borne);
  const left = add(add(acrossGround, acrossShin), times(knee, 0.1));
  const down = Math.atan2(-y, dot([x, 0, z], ahead)) * (1 - from(STRETCHED));
  const toes = y < 0 ? add(times(ahead, Math.cos(down)), times(UP, -Math.sin(down))) : [x, y, z];
  return { [`ankle_${side}`]: aimed(foot, left), [`toe_${side}`]: aimed(toes, left) };
}

const UP: Vector = [0, 1, 0];

/** The axes of a bone that points this way, its left as near as can be to the one given. */
function aimed(way: Vector, left: Vector): Axes {
  const y = unit(way);
  const z = unit(cross(left, y));
  return [cross(y, z), y, z];
}

function flipped(turn: Vector): Vector {
  return turn.map((value) => -value);
}
