/**
 * Bodies seen from the front or from behind. Limbs swing toward the viewer and away, so they are shortened and turned a
 * little in place of bending.
 */
import type { RigAnim } from "../../design/records/rig.ts";
import { round4 } from "../../numbers.ts";
import { anim, cos, cycle, hit, keys, type Poses, sin, steps } from "../clips.ts";
import type { Builder, BuiltRig, Fit, Gait } from "./fit-measures.ts";
import type { ViewFacing } from "./plans.ts";

/**
 * The shape of one walk or run, read by gaitFB. `lift`, `dip`, `flight` and `sway` are lengths in
 * the figure's own measure, so callers give them as shares of the leg length or torso width.
 * `swing` is in degrees and `bent` is a share from 0 to 1.
 */
type StepOptions = {
  /**
   * How far a foot comes off the ground at the top of its step. legAt splits it in two: with a leg
   * of 100 and a lift of 16, the leg moves up 8 and is 8% shorter, so the foot ends 16 higher.
   */
  lift: number;
  /**
   * How far the hips sink while both feet are down.
   */
  dip: number;
  /**
   * How far the whole figure rises above standing height in the middle of a step; 0 keeps a foot
   * on the ground.
   */
  flight: number;
  /**
   * The widest angle of the arms toward the viewer or away, seen mostly as a shorter arm.
   */
  swing: number;
  /**
   * The share of the arm's length that a bent elbow takes away; it also turns the two arms in
   * opposite directions.
   */
  bent: number;
  /**
   * How far the torso shifts sideways over the leg that stands.
   */
  sway: number;
  /**
   * How far the torso turns with that shift; the head turns back by 0.6 of it, so it stays nearer
   * to upright.
   */
  tilt: number;
};

/**
 * For armAt, whose angles are in degrees while Math.cos takes radians. The imported `sin` and
 * `cos` are given a clip's phase instead, so this factor must not be used with them.
 */
const RADIANS = Math.PI / 180;

/** Computed poses to four decimals, before a clip keeps three: the same numbers on every machine. */
function settled(pose: (phase: number) => Poses): (phase: number) => Poses {
  // Treats each channel as a number. The parameter is a plain `object`, so the compiler won't
  // object if a pose passed here gets a channel that isn't one.
  const channels = (values: object) =>
    Object.fromEntries(Object.entries(values).map(([name, value]) => [name, round4(value)]));
  // A part that is present but undefined becomes one with no channels, so the inner Object.entries
  // doesn't throw.
  return (phase) =>
    Object.fromEntries(Object.entries(pose(phase)).map(([part, values = {}]) => [part, channels(values)]));
}

/** People from the front ("down") or from behind ("up"), where a hand that works is hidden by the body. */
export function frontBack(facing: ViewFacing): Builder {
  // Without a gait, both walk and run fall back to the lengths and strides worked out from the
  // figure's size. The facing changes only the arm's layer in "punch" and "use"; all other poses
  // are the same for both views.
  return (fit, gait = {}) => buildFrontBack(fit, gait, facing === "up");
}

/**
 * Takes its measures first, then builds the parts and clips from them, so a figure of another size
 * gets the same motion in proportion. The ground is at y 0 and up is negative. Part names here
 * have to match those of the biped's views in the plans, which also say what each part hangs from.
 */
function buildFrontBack(fit: Fit, { walk, run }: Gait, behind: boolean): BuiltRig {
  const H = fit.h;
  // Only the right limbs are measured, since the left ones are their mirror images.
  const [leg, torso, arm] = [fit.box("leg_right"), fit.box("torso"), fit.box("arm_right")];
  const legPivot = fit.joint("leg_right", "top", 0.5, 0.03);
  const armPivot = fit.joint("arm_right", "top", 0.5, 0.06);
  const torsoPivot = fit.pivot("torso", 0.5, 0.9);
  // Three percent of the leg lies above its pivot, to match the 0.03 asked for in legPivot: a leg
  // 100 high puts the hip at -97, and the foot then reaches the ground at 0.
  const hipY = -0.97 * leg.h;
  // The distance from hip to ground as a positive number, the unit for lifts, dips and strides.
  const L = -hipY;
  const hipX = 0.2 * torso.w;
  // Sets the arm in from the torso's edge so that the two overlap and no gap opens when it turns.
  // For a torso 80 wide and an arm 24 wide, x is 40 - 8.4 = 31.6.
  const shoulder = { x: torso.w / 2 - 0.35 * arm.w, y: fit.from("torso", torsoPivot, 0.5, 0.17).y };
  // Used for both the item's place and the "hand" socket, so that the two stay at the same point.
  const hand = fit.from("arm_right", armPivot, 0.5, 0.94);
  /** The working arm's place in the drawing order: behind the body while it works, seen from there. */
  const layer = (z: number) => (behind ? { z } : {});

  /** A leg takes up the sunk hips and half of its lift by getting shorter. */
  const legAt = (sink: number, lift: number) => ({
    y: -lift / 2,
    sy: Math.min(1, (L - Math.max(0, sink) - lift / 2) / L),
  });
  // An arm that swings to or from the viewer is drawn shorter by the cosine of its angle, which is
  // the same both ways; only the small turn tells them apart. At the run's 34 degrees and 0.22
  // bent, `sy` is 0.829 * 0.78 = 0.647 and `r` is 4.08 + 2.64 = 6.72. The left arm gets both the
  // negated angle and side -1, so the swing turns both arms the same way while the bend turns them
  // apart.
  const armAt = (degrees: number, side: 1 | -1, bent: number) => ({
    r: side * (0.12 * degrees + 12 * bent),
    sy: Math.cos(degrees * RADIANS) * (1 - bent),
  });

  // One cycle holds two steps, one for each leg, so the second step event comes half a length
  // after the first. `settled` wraps the pose because its numbers come from sines and cosines.
  const gaitFB = (name: string, length: number, stride: number, o: StepOptions): RigAnim => {
    const poseAt = (u: number): Poses => {
      // The right foot is in the air in the first half of the cycle and the left in the second, so
      // one of the two is always 0.
      const right = u < 0.5 ? sin(u) : 0;
      const left = u < 0.5 ? 0 : -sin(u);
      // 0 when both feet are down, 1 when the lifted foot is at its highest.
      const pass = Math.abs(sin(u));
      // Positive is down. With L = 100 a walk goes from 2 at the footfall to 0 in mid-step, a run
      // from 5 to -5.
      const sink = o.dip * (1 - pass) - o.flight * pass;
      // Negative while the right foot is lifted, which moves the torso toward the left leg, the
      // one that stands.
      const weight = left - right;
      // A cosine against the feet's sine: the arms are furthest out at the footfall and pass the
      // body in mid-step.
      const swing = o.swing * cos(u);
      // The root carries the whole figure down by `sink`, and legAt shortens both legs by the same
      // amount, so the feet don't go through the ground. When `sink` is negative the legs keep
      // their length and the feet leave the ground with the body.
      return {
        "": { y: sink },
        leg_right: legAt(sink, o.lift * right),
        leg_left: legAt(sink, o.lift * left),
        torso: { x: o.sway * weight, r: o.tilt * weight },
        head: { r: -0.6 * o.tilt * weight },
        arm_right: armAt(swing, 1, o.bent),
        arm_left: armAt(-swing, -1, o.bent),
      };
    };
    return anim(name, length, true, cycle(length, 24, settled(poseAt)), { events: steps(0.01, length / 2), stride });
  };

  // Legs and torso are placed from the ground, arms and head from the torso's pivot, and the item
  // from the arm's. Left limbs reuse the right picture flipped, so their pivots are mirrored too,
  // as 1 - x.
  return {
    parts: [
      { name: "leg_left", at: { x: -hipX, y: hipY }, pivot: { x: 1 - legPivot.x, y: legPivot.y } },
      { name: "leg_right", at: { x: hipX, y: hipY }, pivot: legPivot },
      { name: "torso", at: { x: 0, y: hipY }, pivot: torsoPivot },
      { name: "arm_left", at: { x: -shoulder.x, y: shoulder.y }, pivot: { x: 1 - armPivot.x, y: armPivot.y } },
      { name: "arm_right", at: shoulder, pivot: armPivot },
      { name: "head", at: fit.from("torso", torsoPivot, 0.5, 0.06), pivot: fit.joint("head", "bottom", 0.5, 0.95) },
      { name: "item", at: hand, pivot: fit.joint("item", "top", 0.5, 0.06) },
    ],
    sockets: [{ name: "hand", part: "arm_right", ...hand }],
    motion: { lean: 0, pivot: { x: 0, y: hipY } },
    anims: [
      anim(
        "idle",
        2.4,
        true,
        cycle(2.4, 12, (u) => {
          // Runs from 0 up to 1 and back without going below 0, so the chest only swells from its
          // drawn size.
          const breath = (1 - cos(u)) / 2;
          return {
            torso: { sy: 1 + 0.02 * breath },
            head: { y: -0.003 * H * breath, r: sin(u) },
            arm_right: { r: -1.5 * breath },
            arm_left: { r: 1.5 * breath },
          };
        }),
      ),
      gaitFB("walk", walk?.length ?? 0.9, walk?.stride ?? 1.3 * L, {
        lift: 0.16 * L,
        dip: 0.02 * L,
        flight: 0,
        swing: 22,
        bent: 0,
        sway: 0.04 * torso.w,
        tilt: 1.5,
      }),
      gaitFB("run", run?.length ?? 0.6, run?.stride ?? 2.2 * L, {
        lift: 0.32 * L,
        dip: 0.05 * L,
        flight: 0.05 * L,
        swing: 34,
        bent: 0.22,
        sway: 0.05 * torso.w,
        tilt: 2.5,
      }),
      anim(
        "jump",
        0.32,
        false,
        keys([
          [
            0,
            {
              "": { sx: 1.04, sy: 0.94 },
              leg_right: { sy: 0.92 },
              leg_left: { sy: 0.92 },
              arm_right: { r: -25 },
              arm_left: { r: 25 },
            },
          ],
          [
            0.14,
            {
              "": { sx: 0.97, sy: 1.04 },
              leg_right: { sy: 1, y: 0 },
              leg_left: { sy: 1, y: 0 },
              arm_right: { r: -150 },
              arm_left: { r: 150 },
            },
            "out",
          ],
          [
            0.32,
            {
              "": { sx: 1, sy: 1 },
              leg_right: { sy: 0.8, y: -0.12 * L },
              leg_left: { sy: 0.85, y: -0.08 * L },
              arm_right: { r: -120 },
              arm_left: { r: 120 },
            },
          ],
        ]),
      ),
      anim(
        "fall",
        0.5,
        true,
        cycle(0.5, 6, (u) => ({
          leg_right: { sy: 0.9, r: -5 },
          leg_left: { sy: 0.92, r: 5 },
          arm_right: { r: -70 + 8 * sin(u) },
          arm_left: { r: 70 - 8 * sin(u) },
        })),
      ),
      anim(
        "dash",
        0.25,
        true,
        keys([
          [
            0,
            {
              "": { sx: 1.04, sy: 0.94 },
              leg_right: legAt(0, 0.25 * L),
              arm_right: { r: 20, sy: 0.8 },
              arm_left: { r: -20, sy: 0.8 },
            },
          ],
        ]),
      ),
      anim(
        "attack",
        0.42,
        false,
        keys([
          [0, { arm_right: { r: -140, sy: 0.9 }, torso: { r: -4 } }, "out"],
          [0.12, { arm_right: { r: -155, sy: 0.85 } }, "linear"],
          [0.2, { arm_right: { r: 35, sy: 0.75 }, torso: { r: 6 } }, "in"],
          [0.28, { arm_right: { r: 30, sy: 0.75 } }, "linear"],
          [0.42, { arm_right: { r: 0, sy: 1 }, torso: { r: 0 } }],
        ]),
        { events: hit(0.14, 0.28), over: true },
      ),
      anim(
        "punch",
        0.42,
        false,
        keys([
          [0, { arm_right: { r: 0, sy: 1, ...layer(1) }, torso: { r: 0, sx: 1 } }],
          [0.09, { arm_right: { r: -12, sy: 0.82 }, torso: { r: -3, sx: 0.97 } }, "out"],
          [0.16, { arm_right: { r: 18, sy: 0.5, ...layer(-1) }, torso: { r: 4, sx: 1.02 } }, "in"],
          [0.25, { arm_right: { r: 16, sy: 0.52 } }, "linear"],
          [0.42, { arm_right: { r: 0, sy: 1, ...layer(1) }, torso: { r: 0, sx: 1 } }],
        ]),
        { events: hit(0.16, 0.25), over: true },
      ),
      anim(
        "cast",
        0.4,
        false,
        keys([
          [0, { arm_right: { r: 0, sy: 1 }, arm_left: { r: 0, sy: 1 } }],
          [0.12, { arm_right: { r: -100, sy: 0.9 }, arm_left: { r: 100, sy: 0.9 } }, "out"],
          [0.4, { arm_right: { r: 0, sy: 1 }, arm_left: { r: 0, sy: 1 } }],
        ]),
        { events: [{ t: 0.12, type: "release" }], over: true },
      ),
      anim(
        "use",
        0.9,
        true,
        keys([
          [0, { arm_right: { r: 0, sy: 1, ...layer(1) }, head: { y: 0 }, torso: { r: 0 } }],
          [0.2, { arm_right: { r: 14, sy: 0.62, ...layer(-1) }, head: { y: 0.006 * H }, torso: { r: 2 } }, "out"],
          [0.38, { arm_right: { r: 18, sy: 0.58 } }],
          [0.52, { arm_right: { r: 10, sy: 0.64 } }],
          [0.66, { arm_right: { r: 18, sy: 0.58 } }],
          [0.9, { arm_right: { r: 0, sy: 1, ...layer(1) }, head: { y: 0 }, torso: { r: 0 } }],
        ]),
      ),
      anim(
        "talk",
        1.6,
        true,
        cycle(1.6, 8, (u) => ({
          head: { r: 3 * sin(2 * u) },
          arm_right: { r: -12 + 8 * sin(u), sy: 0.93 + 0.04 * sin(2 * u) },
          torso: { r: 0.8 * sin(u) },
        })),
      ),
      anim(
        "hurt",
        0.3,
        false,
        keys([
          [0, { torso: { sx: 1.06, sy: 0.93 }, head: { r: -8 }, arm_right: { r: -22 }, arm_left: { r: 22 } }, "step"],
          [0.3, { torso: { sx: 1, sy: 1 }, head: { r: 0 }, arm_right: { r: 0 }, arm_left: { r: 0 } }],
        ]),
        { over: true },
      ),
      anim(
        "death",
        1,
        false,
        keys([
          [
            0,
            {
              "": { r: 0, y: 0 },
              leg_right: legAt(0, 0),
              leg_left: legAt(0, 0),
              head: { r: 0 },
              arm_right: { r: 0 },
              arm_left: { r: 0 },
            },
          ],
          [
            0.35,
            {
              "": { y: 0.3 * L },
              leg_right: legAt(0.3 * L, 0),
              leg_left: legAt(0.3 * L, 0),
              head: { r: 12 },
              arm_right: { r: -15 },
              arm_left: { r: 15 },
            },
          ],
          [
            1,
            {
              "": { r: 90 },
              leg_right: { y: 0, sy: 1 },
              leg_left: { y: 0, sy: 1 },
              head: { r: 6 },
              arm_right: { r: 0 },
              arm_left: { r: 10 },
            },
            "in",
          ],
        ]),
      ),
    ],
  };
}

/** A view drawn in one piece, which bobs, tilts and squashes. */
export function buildPiece(fit: Fit, { walk, run }: Gait = {}): BuiltRig {
  const H = fit.h;
  /** It leans by a slant, which leaves its foot on the ground, however wide that is. */
  const body = (lean: number, sy: number, sx = 1) => ({ body: { skew: -lean, sy, sx } });
  // The bob peaks twice in a cycle, once for each step, while the tilt goes once to each side, so
  // the piece rocks from foot to foot. At a footfall it is also squashed by 2.5%.
  const gait = (name: string, length: number, stride: number, bob: number, tilt: number): RigAnim => {
    const poseAt = (u: number): Poses => {
      const up = Math.abs(sin(u));
      return { body: { y: -bob * up, r: tilt * sin(u), sy: 1 - 0.025 * (1 - up) } };
    };
    return anim(name, length, true, cycle(length, 12, settled(poseAt)), { events: steps(0.01, length / 2), stride });
  };
  // The pivot at the middle of the bottom edge keeps the base in place while the piece squashes or
  // turns. There are no sockets, so nothing can be attached to a hand.
  return {
    parts: [{ name: "body", at: { x: 0, y: 0 }, pivot: fit.pivot("body", 0.5, 1) }],
    sockets: [],
    motion: { lean: 0, pivot: { x: 0, y: -H / 3 } },
    anims: [
      anim(
        "idle",
        2.4,
        true,
        cycle(2.4, 8, (u) => ({ body: { sx: 1 - 0.008 * sin(u), sy: 1 + 0.016 * sin(u) } })),
      ),
      gait("walk", walk?.length ?? 0.9, walk?.stride ?? 0.55 * H, 0.02 * H, 2.5),
      gait("run", run?.length ?? 0.6, run?.stride ?? 0.95 * H, 0.05 * H, 3.5),
      anim(
        "jump",
        0.3,
        false,
        keys([
          [0, { body: { sx: 1.1, sy: 0.9 } }],
          [0.12, { body: { sx: 0.94, sy: 1.08 } }],
          [0.3, { body: { sx: 1, sy: 1 } }],
        ]),
      ),
      anim("fall", 0.4, true, keys([[0, { body: { sx: 0.96, sy: 1.05 } }]])),
      anim(
        "attack",
        0.42,
        false,
        keys([
          [0, body(-4, 0.93, 1.06)],
          [0.2, body(5, 1.07, 0.94), "in"],
          [0.42, body(0, 1)],
        ]),
        { events: hit(0.2, 0.32), over: true },
      ),
      anim(
        "use",
        0.9,
        true,
        keys([
          [0, body(0, 1)],
          [0.25, body(2, 0.96), "out"],
          [0.45, body(1, 0.97)],
          [0.65, body(2, 0.96)],
          [0.9, body(0, 1)],
        ]),
      ),
      anim(
        "talk",
        1.6,
        true,
        cycle(1.6, 8, (u) => ({ body: { r: 1.5 * sin(2 * u), sy: 1 + 0.01 * sin(2 * u) } })),
      ),
      anim(
        "hurt",
        0.25,
        false,
        keys([
          [0, { body: { sx: 1.12, sy: 0.88 } }, "step"],
          [0.25, { body: { sx: 1, sy: 1 } }],
        ]),
        { over: true },
      ),
      anim(
        "death",
        0.8,
        false,
        keys([
          [0, { "": { r: 0, y: 0 }, body: { r: 0, sy: 1 } }],
          [0.25, { "": { r: 0 }, body: { r: 0, sy: 0.9 } }],
          [0.8, { "": { r: 0 }, body: { r: 90, sy: 1 } }, "in"],
        ]),
      ),
    ],
  };
}
