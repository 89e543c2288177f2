import { GUIDE_FPS } from "../../../shared/moves/guided.ts";
import { type LibraryMove, MOTION_JOINTS, type MotionJoint } from "../../../shared/moves/library.ts";
import { blank, type Point, type Raster } from "../../../shared/pictures/raster.ts";

/** A flat figure that performs the library's moves, so that clips can be cut whose every pose is known. */

export type View = "right" | "front" | "back";

type Pose = readonly number[];

/** A limb from joint to joint: how thick it is in metres, and its colour. */
type Limb = { from: MotionJoint; to: MotionJoint; thick: number; colour: readonly [number, number, number] };

const SKIN = [240, 190, 140] as const;

const BODY: readonly Limb[] = [
  ...(["l", "r"] as const).flatMap((side): Limb[] => {
    const far = side === "l" ? 1 : 0.75; // so that the two sides can be told apart, as a drawn figure's can
    const trousers = [60 * far, 90 * far, 140 * far] as const;
    const sleeves = [200 * far, 70 * far, 60 * far] as const;
    return [
      { from: `hip_${side}`, to: `knee_${side}`, thick: 0.17, colour: trousers },
      { from: `knee_${side}`, to: `ankle_${side}`, thick: 0.13, colour: trousers },
      { from: `ankle_${side}`, to: `toe_${side}`, thick: 0.1, colour: [70 * far, 45 * far, 30 * far] },
      { from: `shoulder_${side}`, to: `elbow_${side}`, thick: 0.12, colour: sleeves },
      { from: `elbow_${side}`, to: `wrist_${side}`, thick: 0.1, colour: sleeves },
      { from: `wrist_${side}`, to: `hand_${side}`, thick: 0.11, colour: SKIN },
    ];
  }),
  { from: "pelvis", to: "chest", thick: 0.28, colour: [190, 60, 50] },
  { from: "chest", to: "neck", thick: 0.26, colour: [200, 70, 60] },
  { from: "neck", to: "head", thick: 0.12, colour: SKIN },
  { from: "head", to: "head_top", thick: 0.24, colour: [120, 80, 40] },
];

const PLACES = new Map(MOTION_JOINTS.map((joint, i) => [joint, i * 3]));

/** Where the ground is, as a share of a frame's height, and how tall a standing figure is: that, and in metres. */
const GROUND = 0.88;
const STANDING = 0.62;
const METRES = 1.75;

/** Where a joint is in a frame, and how near to the viewer. */
export function jointAt(
  pose: Pose,
  joint: MotionJoint,
  view: View,
  width: number,
  height: number,
): Point & { near: number } {
  const at = PLACES.get(joint)!;
  const [x, y, z] = [pose[at]!, pose[at + 1]!, pose[at + 2]!];
  const metre = (STANDING * height) / METRES;
  const [across, near] = view === "right" ? [z, x] : view === "front" ? [x, z] : [-x, -z];
  return { x: width / 2 + across * metre, y: GROUND * height - y * metre, near };
}

/** One frame of a film: the figure on nothing, or on a ground of one colour. */
export function performed(pose: Pose, view: View = "right", width = 320, height = 180, drift = 0): Raster {
  const metre = (STANDING * height) / METRES;
  const limbs = BODY.map((limb) => {
    const [a, b] = [jointAt(pose, limb.from, view, width, height), jointAt(pose, limb.to, view, width, height)];
    return { ...limb, a, b, near: a.near + b.near };
  }).sort((one, other) => one.near - other.near);
  const out = blank(width, height);
  for (const { a, b, thick, colour } of limbs) {
    capsule(out, { x: a.x + drift, y: a.y }, { x: b.x + drift, y: b.y }, (thick * metre) / 2, colour);
  }
  return out;
}

function capsule(out: Raster, a: Point, b: Point, radius: number, colour: readonly number[]): void {
  const [dx, dy] = [b.x - a.x, b.y - a.y];
  const length2 = Math.max(1e-6, dx * dx + dy * dy);
  const [left, right] = [Math.floor(Math.min(a.x, b.x) - radius - 1), Math.ceil(Math.max(a.x, b.x) + radius + 1)];
  const [top, bottom] = [Math.floor(Math.min(a.y, b.y) - radius - 1), Math.ceil(Math.max(a.y, b.y) + radius + 1)];
  for (let y = Math.max(0, top); y <= Math.min(out.height - 1, bottom); y++) {
    for (let x = Math.max(0, left); x <= Math.min(out.width - 1, right); x++) {
      const along = Math.min(1, Math.max(0, ((x + 0.5 - a.x) * dx + (y + 0.5 - a.y) * dy) / length2));
      const away = Math.hypot(x + 0.5 - a.x - along * dx, y + 0.5 - a.y - along * dy);
      const cover = Math.min(1, Math.max(0, radius - away + 0.5));
      if (cover === 0) continue;
      const at = (y * out.width + x) * 4;
      const before = out.data[at + 3]! / 255;
      const after = cover + before * (1 - cover);
      for (let c = 0; c < 3; c++) {
        out.data[at + c] = Math.round((colour[c]! * cover + out.data[at + c]! * before * (1 - cover)) / after);
      }
      out.data[at + 3] = Math.round(255 * after);
    }
  }
}

function between(from: Pose, to: Pose, share: number): Pose {
  return from.map((value, i) => value + (to[i]! - value) * share);
}

/**
 * A move as a guided clip shows it: the figure stands, gets into the move, performs it, and stands again. Short loops are
 * performed twice. `start` and `end` are the frames of the move itself.
 */
export function guidedTake(move: LibraryMove, stance: Pose): { poses: Pose[]; start: number; end: number } {
  const hold = (count: number) => Array.from({ length: count }, () => stance);
  const way = (from: Pose, to: Pose, count: number) =>
    Array.from({ length: count }, (_, i) => between(from, to, (i + 1) / (count + 1)));
  const [first, last] = [move.frames[0]!, move.frames.at(-1)!];
  const isShort = move.loop && move.frames.length < 1.5 * GUIDE_FPS;
  const body = isShort ? [...move.frames, ...move.frames] : move.frames;
  const opening = [...hold(12), ...way(stance, first, 7)];
  return {
    poses: [...opening, ...body, ...way(last, stance, 7), ...hold(12)],
    start: opening.length,
    end: opening.length + body.length,
  };
}
