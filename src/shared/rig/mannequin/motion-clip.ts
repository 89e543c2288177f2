/** Moves on the mannequin's skeleton, read from glTF files into the studio's motion format. */
import { MOTION_JOINTS, type MotionJoint, type OwnMoveMotion } from "../../moves/library.ts";
import { round3 } from "../../numbers.ts";
import { type Gltf, type GltfAnimation, tracksOf, worldAt } from "./glb.ts";
import { axis, dot, type Matrix, position, sub, type Vector } from "./space.ts";

/** The skeleton's bone for each joint of a motion. The top of the head follows from the head. */
export const MANNEQUIN_BONES: Readonly<Record<Exclude<MotionJoint, "head_top">, string>> = {
  pelvis: "DEF-hips",
  chest: "DEF-spine.003",
  neck: "DEF-neck",
  head: "DEF-head",
  shoulder_l: "DEF-upper_arm.L",
  elbow_l: "DEF-forearm.L",
  wrist_l: "DEF-hand.L",
  hand_l: "DEF-f_middle.02.L",
  shoulder_r: "DEF-upper_arm.R",
  elbow_r: "DEF-forearm.R",
  wrist_r: "DEF-hand.R",
  hand_r: "DEF-f_middle.02.R",
  hip_l: "DEF-thigh.L",
  knee_l: "DEF-shin.L",
  ankle_l: "DEF-foot.L",
  toe_l: "DEF-toe.L",
  hip_r: "DEF-thigh.R",
  knee_r: "DEF-shin.R",
  ankle_r: "DEF-foot.R",
  toe_r: "DEF-toe.R",
};

export const MOTION_FPS = 24;

/** A file that claims to play for longer is damaged, and its frames would fill the memory. */
const LONGEST_SECONDS = 600;

/** From the head to its top, in lengths of the neck. */
const HEAD_TOP = 1.6;

type Move = Pick<OwnMoveMotion, "name" | "about" | "loop"> & { fps?: number };

export function motionFromGltf(gltf: Gltf, bin: Uint8Array, animation: GltfAnimation, move: Move): OwnMoveMotion {
  const { name, about, loop, fps = MOTION_FPS } = move;
  const byName = new Map(gltf.nodes.map((node, index) => [node.name, index]));
  const boneOf = (bone: string) => {
    const index = byName.get(bone);
    if (index === undefined) throw new Error(`the mannequin's rig has no ${bone}`);
    return index;
  };
  const head = boneOf(MANNEQUIN_BONES.head);
  const neck = boneOf(MANNEQUIN_BONES.neck);
  const bones = MOTION_JOINTS.map((joint) => (joint === "head_top" ? null : boneOf(MANNEQUIN_BONES[joint])));
  const placeOf = (world: readonly (Matrix | undefined)[], bone: number) => {
    const matrix = world[bone];
    if (!matrix) throw new Error(`the mannequin's ${gltf.nodes[bone]?.name} isn't in the scene`);
    return matrix;
  };

  const rest = placeOf(worldAt(gltf, new Map(), 0), head);
  const forward = axisToward(rest, [0, 0, 1]);
  const up = axisToward(rest, [0, 1, 0]);

  const tracks = tracksOf(gltf, bin, animation);
  const ends = [...tracks.values()].flatMap((paths) => Object.values(paths).map(({ times }) => times.at(-1) ?? 0));
  const seconds = Math.max(0, ...ends);
  if (!(seconds <= LONGEST_SECONDS)) throw new Error(`a move of ${seconds} s is too long`);
  const count = Math.max(1, Math.round(seconds * fps) + (loop ? 0 : 1));

  const frames: number[][] = [];
  const face: number[][] = [];
  for (let frame = 0; frame < count; frame++) {
    const world = worldAt(gltf, tracks, frame / fps);
    const [headPlace, neckPlace] = [placeOf(world, head), placeOf(world, neck)];
    const headUp = up(headPlace);
    const reach = HEAD_TOP * Math.hypot(...sub(position(headPlace), position(neckPlace)));
    const top = position(headPlace).map((value, i) => value + (headUp[i] as number) * reach);
    frames.push(bones.flatMap((bone) => (bone === null ? top : position(placeOf(world, bone)))).map(round3));
    face.push([...forward(headPlace), ...headUp].map(round3));
  }
  return { name, about, loop, fps, frames, face };
}

/** The way that an axis of a bone points, for the axis and sign that at rest come closest to the direction wanted. */
function axisToward(rest: Matrix, wanted: Vector): (place: Matrix) => Vector {
  const along = [0, 1, 2].map((k) => dot(axis(rest, k), wanted));
  const most = Math.max(...along.map(Math.abs));
  const k = along.findIndex((value) => Math.abs(value) === most);
  const sign = (along[k] as number) < 0 ? -1 : 1;
  return (place) => axis(place, k).map((value) => value * sign);
}
