/** People: built in seven parts, with steps in which a planted foot stays where it stands. */
import { clamp, round4 } from "../../numbers.ts";
import type { Point } from "../../pictures/raster.ts";
import { anim, cos, cycle, hit, keys, type Poses, sin, steps, turnAbout } from "../clips.ts";
import { solveLimb } from "../limbs.ts";
import type { BuiltRig, Fit } from "./fit-measures.ts";

/** Where the foot and the shin turn, as shares of the way from the hip to the foot's tip. */
const ANKLE = 0.87;
/**
 * Holds for an ankle at 0.87. For a higher ankle the knee moves up in proportion, so it stays
 * about 60% of the way from hip to ankle.
 */
const KNEE = 0.52;
/** The ankle of the largest foot. */
const HIGHEST_ANKLE = 0.5;

type Leg = "leg_front" | "leg_back";

/**
 * What tells one way of walking from another. Distances come in as multiples of the leg's length
 * `L`, so the same gait suits short and long legs; angles are in degrees.
 */
type GaitOptions = {
  /** Game px a cycle. */
  stride: number;
  /** The share of a cycle that a foot is on the ground. */
  duty: number;
  /**
   * The most that a foot rises during its swing, in game px.
   */
  lift: number;
  /** The hips' height and their drop in mid-step, in lengths of the leg. */
  hipH: number;
  /**
   * Taken off once for each foot on the ground, by a sine that is 0 when the foot lands and when
   * it leaves.
   */
  dip: number;
  /**
   * The forward tilt of the whole figure about the waist; the head turns back by half of it.
   */
  lean: number;
  /**
   * How far an arm turns to either side of hanging down.
   */
  swing: number;
  /**
   * The least bend of the elbow; within a cycle it grows to 1.6 times this.
   */
  elbow: number;
  /** The share of a swing before the foot starts forward. */
  kick: number;
};

/**
 * Measures the drawn parts, derives the leg's joints and lengths from them, and returns parts,
 * sockets, motion and clips that all rest on these measures. The ground is at y = 0 and y grows
 * downwards, so the hips have a negative y and a raised foot has one too; forward is +x. Clips
 * with planted feet get their leg angles from `legTo`, the others have them written out.
 */
export function buildBiped(fit: Fit): BuiltRig {
  const H = fit.h;
  // Only the front leg and the front arm are measured; their pivots and bends serve the back ones
  // as well.
  const [leg, torso, arm] = [fit.box("leg_front"), fit.box("torso"), fit.box("arm_front")];
  const legPivot = fit.joint("leg_front", "top", 0.5, 0.03);
  const legTip = fit.joint("leg_front", "bottom", 0.5, 0.985);
  const armPivot = fit.joint("arm_front", "top", 0.5, 0.06);
  const armTip = fit.joint("arm_front", "bottom", 0.5, 0.96);
  const torsoPivot = fit.pivot("torso", 0.5, 0.9);
  const neck = fit.from("torso", torsoPivot, 0.55, 0.06);
  const shoulder = fit.from("torso", torsoPivot, 0.5, 0.14);

  // The 0.97 goes with the 0.03 in `legPivot`: what lies below the pivot is the height of the hip
  // above the ground.
  const hipY = -0.97 * leg.h;
  const waist = { x: 0, y: hipY };
  const hips: Record<Leg, Point> = {
    leg_back: { x: -0.12 * torso.w, y: hipY },
    leg_front: { x: 0.12 * torso.w, y: hipY },
  };
  // Turns the ankle from a share of the picture into a share of the way from pivot to tip. With a
  // pivot at 0.03 and a tip at 0.985, an ankle drawn at 0.8 gives 0.77 / 0.955 = 0.806. Without a
  // measured ankle the 1 gives more than 1, which the clamp brings down to `ANKLE`.
  const drawnAnkle = ((leg.m.ankle ?? 1) - legPivot.y) / (legTip.y - legPivot.y);
  const ankle = round4(clamp(drawnAnkle, HIGHEST_ANKLE, ANKLE));
  // An ankle at 0.806 puts the knee at 0.52 × 0.806 / 0.87 = 0.482.
  const knee = round4((KNEE * ankle) / ANKLE);
  // The leg has a second joint at `end`, the ankle, so its poses carry `f` for the foot besides
  // `r` and `b`. The arm bends only at `at`.
  const legBend = { at: knee, tip: legTip, soft: 0.1, end: ankle };
  const armBend = { at: 0.48, tip: armTip, soft: 0.1 };
  // Zero when the arm is drawn straight down. The item and the hand's socket share it, which keeps
  // them in line with each other.
  const handX = (armTip.x - armPivot.x) * arm.width;

  // The leg as two bones with a foot below them.
  const along = { x: (legTip.x - legPivot.x) * leg.width, y: (legTip.y - legPivot.y) * leg.height };
  const L = Math.hypot(along.x, along.y);
  // The direction in which the leg is drawn, 90 for straight down. `legTo` takes it off the solved
  // angle, because a pose turns the leg from how it is drawn.
  const legRest = (Math.atan2(along.y, along.x) * 180) / Math.PI;
  // Thigh, shin and foot add up to `L`: for 100 px with the knee at 0.482 and the ankle at 0.806
  // they are 48.2, 32.4 and 19.4.
  const thigh = knee * L;
  const shin = ankle * L - thigh;
  const footH = L - ankle * L;
  // How far the foot sticks out in front of its tip and, next, behind it. At least 1, since
  // `legTo` divides by them.
  const toes = Math.max(1, leg.x1 - legTip.x * leg.width);
  const heel = Math.max(1, legTip.x * leg.width - leg.x0);
  // The hips stand no higher than just under the leg's full length, which leaves the solver a
  // little slack. With hips at -97 and `L` at 95.5, they stand at 95.3 and the figure sinks by 1.7
  // to bring its feet to the ground.
  const stand = Math.min(-hipY, 0.998 * L);
  const standSink = -hipY - stand;

  /** The leg's pose that puts its foot on a place, the whole figure sunk and leaning so much. */
  const legTo = (name: Leg, foot: Point, sink: number, lean: number, flat = 1) => {
    // The figure's lean carries the hip round the waist, so the leg has to be solved from where
    // the hip ends up. `sink` and `lean` must be those that the same pose gives the whole figure,
    // or the foot misses its place.
    const hip = turnAbout(hips[name], waist, lean);
    // The two bones reach for the ankle, which lies one foot's height above the point on the
    // ground.
    const solved = solveLimb({ x: hip.x, y: hip.y + sink }, { x: foot.x, y: foot.y - footH }, thigh, shin, 1);
    // The figure's lean already turns the leg, so it is taken off here and added again for the
    // shin's full turn.
    const r = solved.upper - legRest - lean;
    const shinTurn = lean + r + solved.bend;
    // It hangs from the shin as far as its toes, or its heel, stay above the ground.
    const room = Math.min(1, Math.max(0, -foot.y / (shinTurn > 0 ? toes : heel)));
    // The steepest tilt at which the foot's edge just touches the ground. On the ground itself
    // `room` is 0, and the foot stays level whatever `flat` says.
    const most = (Math.asin(room) * 180) / Math.PI;
    // The foot keeps a share of the shin's turn, within that limit. With the shin at 40 and `flat`
    // at 0.4 it would keep 24, but 5 px up with toes of 20 px only 14.5 are allowed, so `f` is
    // 14.5 - 40 = -25.5.
    return { r, b: solved.bend, f: round4(clamp(shinTurn * (1 - flat), -most, most) - shinTurn) };
  };

  // Sets each foot right below its hip as the lean has moved it. The caller has to give the figure
  // the same sink and lean, as idle and death do.
  const standingLegs = (sink: number, lean = 0) => {
    const leg = (name: Leg) => legTo(name, { x: turnAbout(hips[name], waist, lean).x, y: 0 }, sink, lean);
    return { leg_front: leg("leg_front"), leg_back: leg("leg_back") };
  };

  /** How high the hips can be over a foot that far from below them. */
  const reach = (dx: number) => Math.sqrt(Math.max(0, (0.995 * (thigh + shin)) ** 2 - dx * dx)) + footH;

  const gait = (name: string, length: number, o: GaitOptions) => {
    // Half the way that a foot travels on the ground. The walk's 0.6 × 1.3 `L` takes it from 0.39
    // `L` before the hip to 0.39 `L` behind it. This is as far as the body advances in that share
    // of the cycle, so the foot doesn't slide.
    const step = (o.duty * o.stride) / 2;
    const footAt = (leg: Leg, phase: number) => {
      const hipX = hips[leg].x;
      // On the ground the foot moves back at an even speed. Only this branch sets `through`, by
      // which `poseAt` knows a planted foot.
      if (phase < o.duty) {
        const through = phase / o.duty;
        return { at: { x: hipX + step - 2 * step * through, y: 0 }, flat: 1, through };
      }
      const q = (phase - o.duty) / (1 - o.duty);
      // Stays at 0 until the kick is over, then runs to 1. With a kick of 0.25, a swing that is
      // 0.625 done gives 0.5.
      const g = Math.min(1, Math.max(0, (q - o.kick) / (1 - o.kick)));
      // Eases from the place where the foot left the ground to the one where it lands, so the two
      // branches meet without a jump.
      const x = hipX - step + 2 * step * g * g * (3 - 2 * g);
      // The power puts the highest point a little before mid-swing, at about 0.44. The foot is
      // level when it leaves and when it lands, and hangs the most halfway.
      return { at: { x, y: -o.lift * Math.sin(Math.PI * q ** 0.85) }, flat: 1 - 0.6 * Math.sin(Math.PI * q) };
    };
    // The order matters: first the feet, then the height that the hips can have over them, and
    // only then the legs, solved for that height.
    const poseAt = (u: number): Poses => {
      const feet = { leg_front: footAt("leg_front", u), leg_back: footAt("leg_back", (u + 0.5) % 1) };
      // The walk has both feet down for a fifth of its cycle, as its `duty` is above a half. The
      // run has moments with none, when the height stays at `hipH`. A foot that has just landed
      // has `through` at 0, hence the test for undefined.
      const planted = (["leg_front", "leg_back"] as const).filter((leg) => feet[leg].through !== undefined);
      let height = o.hipH * L;
      for (const leg of planted) height -= o.dip * L * Math.sin(Math.PI * (feet[leg].through ?? 0));
      // Lowers the hips until each planted foot is within the leg's reach; otherwise a foot far
      // ahead or behind would come off its place.
      for (const leg of planted) height = Math.min(height, reach(feet[leg].at.x - hips[leg].x));
      const sink = -hipY - Math.min(stand, height);
      const legPose = (leg: Leg) => legTo(leg, feet[leg].at, sink, o.lean, feet[leg].flat);
      // Negative like the elbow's bend in the other clips. For the run it goes from -70 to -112.
      const elbow = (k: number) => -(o.elbow + 0.6 * o.elbow * ((1 - cos(k)) / 2));
      // Arms go against the legs: at `u` = 0 the front foot is furthest ahead, while a positive
      // turn takes the front arm back.
      return {
        "": { r: o.lean, y: sink },
        leg_front: legPose("leg_front"),
        leg_back: legPose("leg_back"),
        arm_front: { r: o.swing * cos(u), b: elbow(u + 0.5) },
        arm_back: { r: -o.swing * cos(u), b: elbow(u) },
        head: { r: -0.5 * o.lean },
      };
    };
    // The two steps fall where a foot lands: the front one at the start of the cycle and the back
    // one half a cycle later.
    return anim(name, length, true, cycle(length, 24, poseAt), { events: steps(0.01, length / 2), stride: o.stride });
  };

  // How far the hips drop when the knees give way in the death: 38% of their height, for example
  // 37 px of 97.
  const buckle = 0.38 * -hipY;
  return {
    parts: [
      { name: "arm_back", at: { x: shoulder.x - 0.12 * torso.w, y: shoulder.y }, pivot: armPivot, bend: armBend },
      { name: "leg_back", at: hips.leg_back, pivot: legPivot, bend: legBend },
      { name: "leg_front", at: hips.leg_front, pivot: legPivot, bend: legBend },
      { name: "torso", at: waist, pivot: torsoPivot },
      { name: "head", at: neck, pivot: fit.joint("head", "bottom", 0.5, 0.95) },
      { name: "arm_front", at: shoulder, pivot: armPivot, bend: armBend },
      { name: "item", at: { x: handX, y: 0.9 * arm.h }, pivot: fit.joint("item", "top", 0.5, 0.06) },
    ],
    sockets: [{ name: "hand", part: "arm_front", x: handX, y: 0.88 * arm.h }],
    motion: {
      lean: 4,
      pivot: waist,
      follow: [{ part: "head", channel: "r", amount: 4, speed: 8 * leg.h, lift: 2, stiffness: 70, damping: 9 }],
    },
    anims: [
      anim(
        "idle",
        2.4,
        true,
        cycle(2.4, 12, (u) => {
          // Goes from 0 to 1 and back within one cycle, so the loop closes without a jump.
          const breath = (1 - cos(u)) / 2;
          // The legs below are solved for this same sink, so the breath moves the body by 0.3% of
          // its height at most and the feet stay put.
          const sink = standSink + 0.003 * H * breath;
          return {
            "": { y: sink },
            ...standingLegs(sink),
            torso: { sy: 1 + 0.02 * breath, r: 0.5 * sin(u) },
            head: { r: 1.2 * sin(u) },
            arm_front: { r: 4 + 2 * sin(u), b: -8 - 4 * breath },
            arm_back: { r: -4 - 2 * sin(u), b: -8 - 4 * breath },
          };
        }),
      ),
      gait("walk", 0.9, {
        stride: 1.3 * L,
        duty: 0.6,
        lift: 0.14 * L,
        hipH: 0.997,
        dip: 0.012,
        lean: 3,
        swing: 18,
        elbow: 12,
        kick: 0.05,
      }),
      gait("run", 0.6, {
        stride: 2.2 * L,
        duty: 0.36,
        lift: 0.42 * L,
        hipH: 0.92,
        dip: 0.07,
        lean: 10,
        swing: 42,
        elbow: 70,
        kick: 0.25,
      }),
      anim(
        "jump",
        0.32,
        false,
        keys([
          [
            0,
            {
              "": { sx: 0.96, sy: 1.05 },
              leg_front: { r: 8, b: 4, f: -12 },
              leg_back: { r: 16, b: 6, f: -22 },
              arm_front: { r: -150, b: -20 },
              arm_back: { r: -130, b: -20 },
            },
          ],
          [
            0.16,
            {
              "": { sx: 1, sy: 1 },
              leg_front: { r: -38, b: 76, f: 0 },
              leg_back: { r: -12, b: 64, f: 0 },
              arm_front: { r: -110, b: -40 },
              arm_back: { r: -95, b: -40 },
            },
            "out",
          ],
          [0.32, { leg_front: { r: -32, b: 70 }, leg_back: { r: -8, b: 58 } }],
        ]),
      ),
      anim(
        "fall",
        0.5,
        true,
        cycle(0.5, 6, (u) => ({
          leg_front: { r: -14 + 4 * sin(u), b: 26 },
          leg_back: { r: 10 - 4 * sin(u), b: 18 },
          arm_front: { r: -100 + 8 * sin(u), b: -24 },
          arm_back: { r: -80 - 8 * sin(u), b: -24 },
          head: { r: -6 },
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
              "": { r: 18, sx: 1.1, sy: 0.9 },
              leg_back: { r: 50, b: 10 },
              leg_front: { r: -40, b: 40 },
              arm_front: { r: 60, b: -30 },
              arm_back: { r: 70, b: -30 },
            },
          ],
        ]),
      ),
      anim(
        "attack",
        0.42,
        false,
        // What plays over other moves leaves out the legs, and the whole figure: the feet stay where their move puts them.
        keys([
          [0, { arm_front: { r: 150, b: -40 }, torso: { r: -14 } }, "out"],
          [0.12, { arm_front: { r: 165, b: -50 } }, "linear"],
          [0.2, { arm_front: { r: 280, b: -6 }, torso: { r: 18 } }, "in"],
          [0.28, { arm_front: { r: 290, b: -10 } }, "linear"],
          [0.42, { arm_front: { r: 360, b: 0 }, torso: { r: 0 } }],
        ]),
        { events: hit(0.14, 0.28), over: true },
      ),
      anim(
        "punch",
        0.42,
        false,
        keys([
          [0, { arm_front: { r: 0, b: 0 }, arm_back: { r: 0, b: 0 }, torso: { r: 0 } }],
          [0.09, { arm_front: { r: 28, b: -125 }, arm_back: { r: -24, b: -95 }, torso: { r: -9 } }, "out"],
          [0.16, { arm_front: { r: -86, b: -4 }, torso: { r: 12 } }, "in"],
          [0.25, { arm_front: { r: -82, b: -10 } }, "linear"],
          [0.42, { arm_front: { r: 0, b: 0 }, arm_back: { r: 0, b: 0 }, torso: { r: 0 } }],
        ]),
        { events: hit(0.16, 0.25), over: true },
      ),
      anim(
        "attack_up",
        0.4,
        false,
        keys([
          [0, { arm_front: { r: 20, b: -30 } }, "out"],
          [0.18, { arm_front: { r: -180, b: -6 }, torso: { sy: 1.05 } }, "in"],
          [0.4, { arm_front: { r: 0, b: 0 }, torso: { sy: 1 } }],
        ]),
        { events: hit(0.1, 0.24), over: true },
      ),
      anim(
        "attack_down",
        0.4,
        false,
        keys([
          [0, { arm_front: { r: 180, b: -30 } }, "out"],
          [0.18, { arm_front: { r: 360, b: -4 }, leg_back: { r: 30, b: 30 }, leg_front: { r: -30, b: 40 } }, "in"],
          [0.4, { arm_front: { r: 360, b: 0 }, leg_back: { r: 0, b: 0 }, leg_front: { r: 0, b: 0 } }],
        ]),
        { events: hit(0.1, 0.24), over: true },
      ),
      anim(
        "cast",
        0.4,
        false,
        keys([
          [0, { arm_front: { r: 0, b: 0 } }],
          [0.12, { arm_front: { r: 250, b: -30 }, torso: { r: -4 } }, "out"],
          [0.4, { arm_front: { r: 360, b: 0 }, torso: { r: 0 } }],
        ]),
        { events: [{ t: 0.12, type: "release" }], over: true },
      ),
      anim(
        "use",
        0.9,
        true,
        keys([
          [0, { arm_front: { r: 0, b: 0 }, torso: { r: 0 }, head: { r: 0 } }],
          [0.2, { arm_front: { r: -62, b: -28 }, torso: { r: 4 }, head: { r: 7 } }, "out"],
          [0.38, { arm_front: { r: -70, b: -16 } }],
          [0.52, { arm_front: { r: -60, b: -34 } }],
          [0.66, { arm_front: { r: -70, b: -16 } }],
          [0.9, { arm_front: { r: 0, b: 0 }, torso: { r: 0 }, head: { r: 0 } }],
        ]),
      ),
      anim(
        "talk",
        1.6,
        true,
        cycle(1.6, 8, (u) => ({
          head: { r: 3 * sin(2 * u) },
          arm_front: { r: -20 + 10 * sin(u), b: -60 + 12 * sin(2 * u) },
          torso: { r: sin(u) },
        })),
      ),
      anim(
        "hurt",
        0.3,
        false,
        keys([
          [
            0,
            {
              head: { r: -16 },
              torso: { r: -18 },
              arm_front: { r: -35, b: -70 },
              arm_back: { r: -45, b: -70 },
            },
            "step",
          ],
          [0.3, { head: { r: 0 }, torso: { r: 0 }, arm_front: { r: 0, b: 0 }, arm_back: { r: 0, b: 0 } }],
        ]),
        { over: true },
      ),
      // The knees give way with the feet on the ground; then it topples forward.
      anim(
        "death",
        1,
        false,
        keys([
          [
            0,
            {
              "": { r: 0, y: standSink },
              ...standingLegs(standSink),
              head: { r: 0 },
              torso: { r: 0 },
              arm_front: { r: 0, b: 0 },
              arm_back: { r: 0, b: 0 },
            },
          ],
          [
            0.35,
            {
              "": { r: 6, y: standSink + buckle },
              ...standingLegs(standSink + buckle, 6),
              head: { r: 20 },
              torso: { r: 10 },
              arm_front: { r: 10, b: -30 },
              arm_back: { r: -10, b: -30 },
            },
          ],
          [
            1,
            {
              "": { r: 90 },
              leg_front: { r: -24, b: 4, f: 0 },
              leg_back: { r: -24, b: 2, f: 0 },
              head: { r: 0 },
              torso: { r: 0 },
              arm_front: { r: -172, b: -6 },
              arm_back: { r: -164, b: -6 },
            },
            "in",
          ],
        ]),
      ),
    ],
  };
}
