/**
 * The bodies that aren't people's: a brute, a beetle, a flyer, a blob and a wolf. Distances given in px are for a figure of
 * the kind's reference height. Each foot is on the ground while it moves back.
 */
import type { RigAnim } from "../../design/records/rig.ts";
import { anim, cos, cycle, held, hit, jolt, keys, type Poses, sin, steps } from "../clips.ts";
import type { BuiltRig, Fit } from "./fit-measures.ts";

/**
 * The heights for which the px distances of the brute, the crawler and the flyer are written.
 * Changing one rescales every such distance of its builder, but not the positions taken as shares
 * of a measured box.
 */
const HUSK_H = 109;
const CRAWLER_H = 35;
const DRIFTER_H = 42;

/**
 * The brute's arm rests at this angle in degrees. Clips that move the arm and then hand over to
 * another must end here, or a whole turn further on, or the arm would jump.
 */
const REST_ARM = -14;

/**
 * Stacks the brute from its feet: the leg's height gives the hip, the body sits down over the hip,
 * and the arm hangs on the body. The whole turns about the ground point between its feet, which is
 * why the death can tip it over by 90 degrees.
 */
export function buildBrute(fit: Fit): BuiltRig {
  const s = (px: number) => fit.s(px, HUSK_H);
  const [leg, body] = [fit.box("leg_front"), fit.box("body")];
  // One pivot serves both legs, 3% below the top of the leg's picture.
  const legPivot = fit.joint("leg_front", "top", 0.5, 0.03);
  // The share matches the pivot's 3%: the remaining 97% of the leg reach from the hip down to y 0.
  // If one is changed alone, the feet leave the ground.
  const hipY = -0.97 * leg.h;
  // The body's foot comes 37% of a leg below the hip and hides where the legs join. For a leg of
  // 30 the hip is at -29.1 and the body's pivot at -18.
  const bodyY = hipY + 0.37 * leg.h;
  // The arm's place is counted from the body's pivot, so it follows each tilt of the body. In the
  // walk a leg is lifted just while its angle falls, which is its way forward: at u 0.5 the back
  // leg is 3 px up and the front one planted. In the attack the arm goes 150, 292 and on to 346,
  // the same pose as -14; writing -14 there would swing it all the way back.
  return {
    parts: [
      { name: "leg_back", at: { x: s(-9), y: hipY }, pivot: legPivot },
      { name: "leg_front", at: { x: s(7), y: hipY }, pivot: legPivot },
      { name: "body", at: { x: s(-2), y: bodyY }, pivot: fit.pivot("body", 0.5, 0.97) },
      { name: "arm", at: { x: s(-2), y: -0.47 * body.h }, pivot: fit.joint("arm", "top", 0.62, 0.06) },
    ],
    sockets: [{ name: "hand", part: "arm", x: 0, y: 0.55 * fit.box("arm").h }],
    motion: {
      lean: 3,
      pivot: { x: 0, y: 0 },
      follow: [{ part: "arm", channel: "r", amount: 8, speed: s(180), lift: 0, stiffness: 30, damping: 6 }],
    },
    anims: [
      anim(
        "idle",
        3,
        true,
        cycle(3, 8, (u) => ({
          body: { sx: 1 - 0.01 * sin(u), sy: 1 + 0.02 * sin(u) },
          arm: { r: REST_ARM + 2 * sin(u + 0.3) },
        })),
      ),
      anim(
        "walk",
        1.05,
        true,
        cycle(1.05, 12, (u) => ({
          leg_back: { r: 24 * sin(u), y: -s(3) * Math.max(0, -cos(u)) },
          leg_front: { r: -24 * sin(u), y: -s(3) * Math.max(0, cos(u)) },
          body: { r: 2 + 1.5 * sin(u), y: -s(3.5) * Math.abs(cos(u)) },
          arm: { r: REST_ARM + 10 * sin(u) },
        })),
        { events: steps(0.01, 0.525), stride: s(60) },
      ),
      // The whole body throws itself into the blow, so nothing goes on under it.
      anim(
        "attack",
        1.6,
        false,
        keys([
          [0, { body: { r: 0, sx: 1, sy: 1 }, arm: { r: REST_ARM } }],
          [0.7, { body: { r: -9, sx: 0.95, sy: 1.07 }, arm: { r: 150 } }, "out"],
          [0.78, { body: { r: 14, sx: 1.08, sy: 0.93 }, arm: { r: 292 } }, "in"],
          [0.96, { body: { r: 14 }, arm: { r: 292 } }, "linear"],
          [1.56, { body: { r: 0, sx: 1, sy: 1 }, arm: { r: 360 + REST_ARM } }],
          [1.6, { arm: { r: 360 + REST_ARM } }, "linear"],
        ]),
        { events: hit(0.76, 0.96) },
      ),
      anim(
        "charge",
        0.6,
        true,
        cycle(0.6, 12, (u) => ({
          leg_back: { r: 24 * sin(u) },
          leg_front: { r: -24 * sin(u) },
          body: { r: 16, y: -s(3.5) * Math.abs(cos(u)) },
          arm: { r: 70 + 6 * sin(2 * u) },
        })),
        { events: steps(0.01, 0.3) },
      ),
      jolt(
        "hurt",
        0.3,
        { body: { r: -6, sx: 1.1, sy: 0.9 }, arm: { r: 10 } },
        { body: { r: 0, sx: 1, sy: 1 }, arm: { r: REST_ARM } },
      ),
      // It drops to its knees and throws its arm forward, clear of the ground; then it falls on its face.
      anim(
        "death",
        1.1,
        false,
        keys([
          [0, { "": { r: 0, y: 0 }, leg_back: { r: 0 }, leg_front: { r: 0 }, arm: { r: REST_ARM } }],
          [0.44, { "": { r: 0 }, leg_back: { r: 70 }, leg_front: { r: 80 }, arm: { r: -66 } }],
          [1.1, { "": { r: 90 }, leg_back: { r: -45 }, leg_front: { r: -25 }, arm: { r: -172 } }, "in"],
        ]),
      ),
    ],
  };
}

/**
 * Row "b" is the far one: it is set 7% of the shell's width further forward and steps a tenth of a
 * cycle apart from row "f".
 */
const ROWS = ["b", "f"] as const;
/**
 * These indexes name the legs from leg_b0 to leg_f2 and must stay as many as the shares in
 * `columns`, which place them.
 */
const COLUMNS = [0, 1, 2] as const;

/**
 * Places six equal legs in two rows under one shell. All leg poses are made by helpers that go
 * through ROWS and COLUMNS, so part names and pose names can't drift apart.
 */
export function buildCrawler(fit: Fit): BuiltRig {
  const s = (px: number) => fit.s(px, CRAWLER_H);
  // leg_f0 is measured for all six legs.
  const [shell, leg] = [fit.box("shell"), fit.box("leg_f0")];
  const legPivot = fit.joint("leg_f0", "top", 0.5, 0.02);
  // The hip is lowered by up to 3% of the leg so that the tip sinks in a little, with a cap for
  // long legs. For a leg of 13.65 this is -13.377 + 0.4095 = -12.9675.
  const hipY = -0.98 * leg.h + Math.min(0.03 * leg.h, s(0.41)); // a leg's tip is thin
  // The shell's underside hangs 45% of a leg below the hips and so covers the joints: -12.9675 +
  // 6.1425 = -6.825 in the same example.
  const shellBottom = hipY + 0.45 * leg.h;
  // The columns aren't centred, since the far row is moved forward by 0.07. For a shell 41.251
  // wide, leg_b0 comes to (-0.29 + 0.07) * 41.251 = -9.0752. The swing below is 32 degrees for a
  // leg of 13.65 and about 15 for one twice as long.
  const columns = [-0.29, -0.05, 0.2].map((share) => share * shell.w);
  /** A long leg swings less: its foot goes as far over the ground. */
  const swing = Math.min(32, (Math.asin(Math.min(1, s(7.24) / leg.h)) * 180) / Math.PI);
  /** The outer legs step together, the middle ones against them, the far row a little later. */
  const legs = (u: number, angle: number, lift: number): Poses => {
    const pose = (row: "b" | "f", column: number) => {
      // Phases are in whole turns, so 0.5 puts the middle legs exactly opposite. At u 0 the near
      // outer legs are at 0, the near middle one at 0.5, the far outer ones at 0.1 and the far
      // middle one at 0.6.
      const phase = u + (column === 1 ? 0.5 : 0) + (row === "b" ? 0.1 : 0);
      // A leg rises only while the cosine is negative. That is the half of the cycle in which its
      // angle falls and the foot goes forward; on the way back y is 0 and the foot stays planted.
      return { r: angle * sin(phase), y: -lift * Math.max(0, -cos(phase)) };
    };
    return Object.fromEntries(ROWS.flatMap((row) => COLUMNS.map((i) => [`leg_${row}${i}`, pose(row, i)])));
  };
  const curled = (r: number): Poses =>
    Object.fromEntries(ROWS.flatMap((row) => COLUMNS.map((i) => [`leg_${row}${i}`, { r: i === 1 ? -r : r }])));
  // The shell is pivoted at its underside, so it squashes towards its legs, but the whole body
  // turns about the shell's middle, which lets it roll over in the death. The last key of that
  // clip is at 0.35 of 0.6 s; for the rest it lies still. curled(0) in the first key gives the
  // legs a pose to curl from.
  return {
    parts: [
      ...ROWS.flatMap((row) =>
        columns.map((x, i) => ({
          name: `leg_${row}${i}`,
          at: { x: x + (row === "b" ? 0.07 * shell.w : 0), y: hipY },
          pivot: legPivot,
        })),
      ),
      { name: "shell", at: { x: 0, y: shellBottom }, pivot: fit.pivot("shell", 0.5, 1) },
    ],
    sockets: [{ name: "mouth", part: "shell", x: 0.45 * shell.w, y: -0.35 * shell.h }],
    motion: {
      pivot: { x: 0, y: shellBottom - shell.h / 2 },
      follow: [{ part: "shell", channel: "r", amount: 4, speed: s(120), lift: 0, stiffness: 60, damping: 8 }],
    },
    anims: [
      anim(
        "idle",
        1.6,
        true,
        cycle(1.6, 8, (u) => ({
          ...legs(u, 5, s(0.3)),
          shell: { y: -s(0.4) * Math.abs(sin(u)), r: 0.6 * sin(2 * u) },
        })),
      ),
      anim(
        "walk",
        0.35,
        true,
        cycle(0.35, 8, (u) => ({
          ...legs(u, swing, s(2)),
          shell: { y: -s(1.2) * Math.abs(sin(u)), r: 2 * sin(2 * u) },
        })),
        { stride: s(22) },
      ),
      jolt("hurt", 0.25, { shell: { sx: 1.15, sy: 0.85 } }, { shell: { sx: 1, sy: 1 } }),
      // A hop, as high as its body allows, and half a turn onto its back.
      anim(
        "death",
        0.6,
        false,
        keys([
          [0, { "": { r: 0, y: 0 }, ...curled(0) }],
          [0.18, { "": { r: 90, y: -0.383 * shell.h } }, "out"],
          [0.35, { "": { r: 180 }, ...curled(40) }, "in"],
        ]),
      ),
    ],
  };
}

/**
 * Hangs two wings on a body whose underside is just above the ground line. Both flying clips are
 * made by `beat` and differ only in how far the body bobs, 3 px or 2.
 */
export function buildFlyer(fit: Fit): BuiltRig {
  const s = (px: number) => fit.s(px, DRIFTER_H);
  const body = fit.box("body");
  // The wings share the front one's measures and turn near their lower end, where they join the
  // body.
  const wingPivot = fit.joint("wing_front", "bottom", 0.5, 0.97);
  // The pivot is in the body's middle, so half its height and 0.5 px more keep its underside off
  // the ground: for a height of 28.98 this is -14.99.
  const bodyY = -body.h / 2 - s(0.5);
  // The wings join 24% of the body's height above its middle: -14.99 - 6.9552 = -21.9452.
  const wingY = bodyY - 0.24 * body.h;
  /** Six beats a cycle, the far wing a little behind. */
  const beat = (u: number, bob: number): Poses => {
    // Six whole beats fit into one cycle, so the last pose runs into the first without a jump; a
    // broken number would make the wings jerk at the loop. The 24 passed to `cycle` comes to four
    // for each beat.
    const w = 6 * u;
    // The near wing swings between -63 and 13 degrees and the far one between -49 and 19. Both are
    // at full length in the middle of a stroke and at 0.75 where they turn round.
    const far = w - 0.08;
    return {
      "": { y: bob * sin(u) },
      wing_front: { r: -25 + 38 * sin(w), sy: 0.75 + 0.25 * Math.abs(cos(w)) },
      wing_back: { r: -15 + 34 * sin(far), sy: 0.75 + 0.25 * Math.abs(cos(far)) },
    };
  };
  // The attack poses only the whole figure and plays over another clip, so the wings can keep
  // beating through it. The death starts both wings at the middle of their beat, -25 and -15.
  return {
    parts: [
      { name: "wing_back", at: { x: s(-3), y: wingY }, pivot: wingPivot },
      { name: "body", at: { x: 0, y: bodyY }, pivot: fit.pivot("body", 0.5, 0.5) },
      { name: "wing_front", at: { x: s(1), y: wingY }, pivot: wingPivot },
    ],
    sockets: [{ name: "mouth", part: "body", x: 0.45 * body.w, y: 0 }],
    motion: { lean: 14, leanSpeed: s(180), pivot: { x: 0, y: bodyY } },
    anims: [
      anim(
        "idle",
        0.5,
        true,
        cycle(0.5, 24, (u) => beat(u, s(3))),
      ),
      anim(
        "fly",
        0.5,
        true,
        cycle(0.5, 24, (u) => beat(u, s(2))),
      ),
      anim(
        "attack",
        0.5,
        false,
        keys([
          [0, { "": { r: -12, sx: 0.9, sy: 1.1 } }],
          [0.3, { "": { r: 18, sx: 1.12, sy: 0.9 } }, "in"],
          [0.5, { "": { r: 0, sx: 1, sy: 1 } }],
        ]),
        { events: hit(0.3, 0.45), over: true },
      ),
      jolt("hurt", 0.25, { body: { sx: 1.15, sy: 0.85 } }, { body: { sx: 1, sy: 1 } }),
      anim(
        "death",
        0.8,
        false,
        keys([
          [0, { "": { r: 0, y: 0 }, wing_front: { r: -25 }, wing_back: { r: -15 } }],
          [0.8, { "": { r: 162 }, wing_front: { r: -80 }, wing_back: { r: -60 } }, "out"],
        ]),
      ),
    ],
  };
}

/**
 * A body in one piece, for which each clip squashes, stretches, slants or lifts the same picture.
 * Its pivot is the middle of its lower edge, placed at the origin, so a change of height leaves
 * the foot on the ground.
 */
export function buildSolid(fit: Fit): BuiltRig {
  const H = fit.h;
  const b = fit.box("body");
  /** It leans by a slant, which leaves its foot on the ground, however wide that is. */
  const body = (sx: number, sy: number, lean?: number) => {
    // Without a lean no slant is written at all, while a lean of 0 writes one. The attack needs
    // that in its last key to bring the body back upright from a lean of 10.
    return { body: { sx, sy, ...(lean !== undefined && { skew: -lean }) } };
  };
  // The walk is two hops a cycle. At u 0 the body is on the ground, 1.06 wide and 0.94 high; at u
  // 0.25 it is 8% of its height up, 0.94 wide and 1.06 high.
  return {
    parts: [{ name: "body", at: { x: 0, y: 0 }, pivot: fit.pivot("body", 0.5, 1) }],
    sockets: [{ name: "mouth", part: "body", x: 0.4 * b.w, y: -0.5 * b.h }],
    motion: { pivot: { x: 0, y: -H / 3 } },
    anims: [
      anim(
        "idle",
        1.8,
        true,
        cycle(1.8, 8, (u) => body(1 - 0.03 * sin(u), 1 + 0.05 * sin(u))),
      ),
      anim(
        "walk",
        0.5,
        true,
        cycle(0.5, 8, (u) => ({
          body: {
            y: -0.08 * H * Math.abs(sin(u)),
            sx: 1 + 0.06 * cos(2 * u),
            sy: 1 - 0.06 * cos(2 * u),
            r: 4 * sin(u),
          },
        })),
        { stride: 0.8 * b.w },
      ),
      anim(
        "jump",
        0.3,
        false,
        keys([
          [0, body(1.15, 0.85)],
          [0.12, body(0.88, 1.14)],
          [0.3, body(1, 1)],
        ]),
      ),
      held("fall", 0.4, body(0.94, 1.08)),
      anim(
        "attack",
        0.5,
        false,
        keys([
          [0, body(1.1, 0.88, -6)],
          [0.25, body(0.9, 1.1, 10), "in"],
          [0.5, body(1, 1, 0)],
        ]),
        {
          events: hit(0.25, 0.4),
          over: true,
        },
      ),
      jolt("hurt", 0.25, body(1.2, 0.82), body(1, 1)),
      anim(
        "death",
        0.6,
        false,
        keys([
          [0, body(1, 1)],
          [0.6, body(1.5, 0.15), "out"],
        ]),
      ),
    ],
  };
}

/**
 * Sets the body over four legs of one measure, with the head fixed to the body and the tail
 * separate. Legs and tail are therefore not carried along when the body turns, and the clips that
 * tilt it have to move the tail themselves.
 */
export function buildQuadruped(fit: Fit): BuiltRig {
  const H = fit.h;
  const [body, leg] = [fit.box("body"), fit.box("leg_ff")];
  const legPivot = fit.joint("leg_ff", "top", 0.5, 0.03);
  // The body's pivot is kept in a constant because the head's place is worked out from it as well.
  const bodyPivot = fit.pivot("body", 0.5, 0.7);
  // As the leg's pivot is 3% down, 97% of it reach the ground: a leg of 45 puts the hip at -43.65.
  const hipY = -0.97 * leg.h;
  // The pivot lies 70% down the body and a tenth of its height above the hip, so the belly hangs a
  // fifth of the height below the hip and covers the joints. For a body of 55 the pivot is at
  // -49.15.
  const bodyY = hipY - 0.1 * body.h;
  const [front, back] = [0.3 * body.w, -0.3 * body.w];
  // The far legs stand slightly further back than the near ones, so that they can be seen behind
  // them.
  const far = -0.04 * body.w;
  // Tail and body react to speed in proportion to the body's width, so a small animal streams out
  // at a lower speed than a large one.
  const speed = 3 * body.w;
  /** Legs across from each other move together. */
  const gait = (name: string, length: number, swing: number, bob: number, stride: number): RigAnim => {
    // In a leg's name the first letter tells which end of the body it is at and the second which
    // row. leg_bb with leg_ff, and leg_fb with leg_bf, are the pairs that swing against each
    // other.
    const poseAt = (u: number): Poses => ({
      leg_bb: { r: swing * sin(u) },
      leg_ff: { r: swing * sin(u) },
      leg_fb: { r: -swing * sin(u) },
      leg_bf: { r: -swing * sin(u) },
      body: { y: -bob * Math.abs(cos(u)), r: 1.5 * sin(2 * u) },
      head: { r: 3 * sin(2 * u) },
      tail: { r: 10 * sin(u) },
    });
    // Walk and run share these twelve steps and differ in length, swing, bob and stride, so the
    // order of the legs has to be changed in one place only.
    return anim(name, length, true, cycle(length, 12, poseAt), { stride });
  };
  // Besides placing the tail, this is its distance from the turning body in `reared`. For a body
  // 104.5 wide it is -50.16, and a tilt of -8 degrees, which raises the front, lowers the tail by
  // about 7 px.
  const tailX = back - 0.18 * body.w;
  /** The body turned on its legs, which stay where they stand, with its tail. */
  const reared = (r: number): Poses => ({ body: { r }, tail: { y: tailX * sin(r / 360) } });
  // A positive angle sends a foot backwards, so back and front legs slide apart. A leg that
  // reaches 43.65 px down reaches about 30.9 at 45 degrees and 7.6 at 80, which is how the body
  // gets down.
  const sprawled = (r: number): Poses => ({ leg_bb: { r }, leg_bf: { r }, leg_fb: { r: -r }, leg_ff: { r: -r } });
  // The head's place is counted from the body's pivot: (0.92 - 0.5) * 104.5 = 43.89 across and
  // (0.2 - 0.7) * 55 = -27.5 up. In the attack both front legs reach forward with the bite at
  // 0.22, and the last key sets body, tail, head and front legs back to 0.
  return {
    parts: [
      {
        name: "tail",
        at: { x: tailX, y: bodyY - 0.35 * body.h },
        pivot: fit.joint("tail", "bottom", 0.3, 0.95),
      },
      { name: "leg_bb", at: { x: back + far, y: hipY }, pivot: legPivot },
      { name: "leg_fb", at: { x: front + far, y: hipY }, pivot: legPivot },
      { name: "body", at: { x: 0, y: bodyY }, pivot: bodyPivot },
      { name: "leg_bf", at: { x: back, y: hipY }, pivot: legPivot },
      { name: "leg_ff", at: { x: front, y: hipY }, pivot: legPivot },
      { name: "head", at: fit.from("body", bodyPivot, 0.92, 0.2), pivot: fit.pivot("head", 0.25, 0.75) },
    ],
    sockets: [{ name: "mouth", part: "head", x: 0.6 * fit.box("head").w, y: 0 }],
    motion: {
      lean: 5,
      pivot: { x: 0, y: hipY },
      // The tail streams back, and the body gets longer at speed.
      follow: [
        { part: "tail", channel: "r", amount: 18, speed, lift: 10, stiffness: 40, damping: 7 },
        { part: "body", channel: "sx", amount: -0.06, speed, lift: 0, stiffness: 50, damping: 8 },
      ],
    },
    anims: [
      anim(
        "idle",
        2.2,
        true,
        cycle(2.2, 8, (u) => ({
          body: { sy: 1 + 0.02 * sin(u) },
          head: { r: 2 * sin(u) },
          tail: { r: 8 * sin(2 * u) },
        })),
      ),
      gait("walk", 1, 22, 0.02 * H, 0.9 * body.w),
      gait("run", 0.5, 38, 0.05 * H, 1.6 * body.w),
      anim(
        "attack",
        0.5,
        false,
        keys([
          [0, { ...reared(-8), head: { r: -15 } }, "out"],
          [0.22, { ...reared(10), head: { r: 20 }, leg_ff: { r: -30 }, leg_fb: { r: -30 } }, "in"],
          [0.5, { ...reared(0), head: { r: 0 }, leg_ff: { r: 0 }, leg_fb: { r: 0 } }],
        ]),
        { events: hit(0.2, 0.34), over: true },
      ),
      jolt("hurt", 0.3, { body: { sx: 1.1, sy: 0.9 }, head: { r: -20 } }, { body: { sx: 1, sy: 1 }, head: { r: 0 } }),
      // It sinks down where it stands, its legs sliding away to both sides.
      anim(
        "death",
        0.9,
        false,
        keys([
          [0, { "": { r: 0, y: 0 }, ...sprawled(0), head: { r: 0 } }],
          [0.55, { "": { r: 0 }, ...sprawled(45) }, "in"],
          [0.9, { "": { r: 0 }, ...sprawled(80), head: { r: 30 } }, "linear"],
        ]),
      ),
    ],
  };
}
