/** Wanderers in a cloak or robe, on short legs under it, whose weapon only shows in its swings. */
import type { RigAnim } from "../../design/records/rig.ts";
import { anim, cos, cycle, held, hit, jolt, keys, type Poses, sin, steps } from "../clips.ts";
import type { BuiltRig, Fit } from "./fit-measures.ts";

/** Distances given in px are for a figure this tall. */
const WANDERER_H = 64;

/** Degrees to which a weapon is lowered, its tip just above the ground. */
const REST_NAIL = 38;

/**
 * A weapon that only shows while it swings from one angle to another. Between the times of `behind` it is drawn behind the
 * body.
 */
function swing(name: string, from: number, to: number, body: Poses[string], behind?: [number, number]): RigAnim {
  // Without `behind` both times are 0, and the first key then puts the weapon in front, on layer
  // 3.
  const [start, end] = behind ?? [0, 0];
  // The angle is held at `from` until 0.04, reaches `to` at 0.13, stays there until 0.19 and sinks
  // to REST_NAIL by 0.28; a step then hides the weapon at 0.29. For "attack" that is -105, 12, 12
  // and 38. The first key can carry layer -3 itself, so a start of 0 adds no key of its own.
  const list: Parameters<typeof keys>[0] = [
    [0, { weapon: { show: true, r: from, z: behind && start === 0 ? -3 : 3 }, "": body }, "step"],
    [0.04, { weapon: { r: from } }, "linear"],
    ...(start > 0 ? keyOf(start, { weapon: { z: -3 } }) : []),
    [0.13, { weapon: { r: to }, "": { r: 0, sx: 1, sy: 1 } }, "out"],
    [0.19, { weapon: { r: to } }, "linear"],
    ...(behind ? keyOf(end, { weapon: { z: 3 } }) : []),
    [0.28, { weapon: { r: REST_NAIL, show: true } }],
    [0.29, { weapon: { show: false } }, "step"],
  ];
  // The layer keys are written where they read well, not where they belong in time: the end of
  // "attack" at 0.07 stands after the key at 0.19. Without the sort the keys would run backwards.
  const inTime = list.toSorted(([a], [b]) => a - b);
  // The hit lasts from 0.05 to 0.2, about as long as the blade moves and is held out. As the clip
  // plays over another one, the legs can go on walking under it, so it poses only the weapon and
  // the whole figure.
  return anim(name, 0.29, false, keys(inTime), { events: hit(0.05, 0.2), over: true });
}

/**
 * Gives a list of one key, so that a caller can spread either it or an empty list. The written
 * return type keeps "linear" a literal, which the key list requires.
 */
function keyOf(time: number, poses: Poses): [number, Poses, "linear"][] {
  return [[time, poses, "linear"]];
}

/**
 * Builds the figure from the ground up: the leg's height sets the hip, the cloak's height sets the
 * collar above it, and head and hand hang from the collar. All measures come from `fit`, so other
 * proportions still stand on the ground.
 */
export function buildCloaked(fit: Fit): BuiltRig {
  const s = (px: number) => fit.s(px, WANDERER_H);
  const [leg, cloak] = [fit.box("leg_front"), fit.box("cloak")];
  // Both legs share the front leg's measures and pivot. The pivot lies 2% below the leg's top,
  // which leaves 98% of its height down to the sole.
  const legPivot = fit.joint("leg_front", "top", 0.5, 0.02);
  // The hip sits 74% of the way down the cloak, so the cloak covers the top of the legs. For a
  // cloak of 35.2 that is 26.048.
  const hipDown = 0.74 * cloak.h;
  // Collar, hip and leg must add up to 0 at the sole. With a leg of 14.08 this gives -(13.7984 +
  // 26.048) = -39.8464; changing the leg pivot's 2% without the 0.98 here would lift or sink the
  // figure.
  const collarY = -(0.98 * leg.h + hipDown);
  // For a figure 64 px high the hand is at y -39.8464 + 19.36 = -20.4864. The weapon turns about
  // this point, and the "hand" socket uses it too.
  const hand = { x: s(7), y: collarY + 0.55 * cloak.h };
  const trail = { lift: 0, stiffness: 45, damping: 7 };
  // With an amount of 0 only `lift` has an effect. The two uses below give it opposite signs, 0.28
  // for the width and -0.16 for the height, so the cloak widens as it shortens.
  const flare = { part: "cloak", amount: 0, speed: s(700), stiffness: 36, damping: 7 };
  // The legs' y is counted from the cloak's pivot, so it is hipDown, whereas head and weapon count
  // from the ground and start from collarY. In the walk and run the legs follow sin(u) and the
  // body rises with the absolute value of cos(u), so it is highest as the legs pass under it and
  // lowest when they are spread, twice a cycle. Phases are counted in whole turns.
  return {
    parts: [
      { name: "cloak", at: { x: s(-1), y: collarY }, pivot: fit.pivot("cloak", 0.5, 0.02) },
      { name: "leg_back", at: { x: s(-3), y: hipDown }, pivot: legPivot },
      { name: "leg_front", at: { x: s(3), y: hipDown }, pivot: legPivot },
      { name: "head", at: { x: s(1), y: collarY + 0.16 * cloak.h }, pivot: fit.joint("head", "bottom", 0.5, 0.94) },
      { name: "weapon", at: hand, pivot: fit.joint("weapon", "left", 0.16, 0.5) },
    ],
    sockets: [{ name: "hand", part: "weapon", x: 0, y: 0 }],
    motion: {
      lean: 0,
      pivot: { x: 0, y: collarY + hipDown },
      // The cloak trails behind, flares wide and short in a fall and narrows in a leap; the head lags.
      follow: [
        { part: "cloak", channel: "skew", amount: 16, speed: s(288), ...trail },
        { ...flare, channel: "sx", lift: 0.28 },
        { ...flare, channel: "sy", lift: -0.16 },
        { part: "head", channel: "r", amount: 5, speed: s(288), lift: 3, stiffness: 70, damping: 9 },
      ],
    },
    anims: [
      anim(
        "idle",
        2.6,
        true,
        cycle(2.6, 8, (u) => {
          // One breath drives body, head and cloak so that they stay together. At its peak the
          // body is 0.988 wide and 1.025 high. The cloak's slant is a quarter turn ahead and is
          // therefore strongest halfway through the breath.
          const b = sin(u);
          // The legs keep a fixed stance, 4 degrees to either side, so the feet stay still while
          // the body breathes.
          return {
            "": { sx: 1 - 0.012 * b, sy: 1 + 0.025 * b },
            head: { y: s(0.9) * b, r: 1.2 * b },
            cloak: { sy: 1 + 0.03 * b, skew: 1.7 * sin(u + 0.25) },
            leg_back: { r: -4 },
            leg_front: { r: 4 },
          };
        }),
      ),
      anim(
        "walk",
        0.9,
        true,
        cycle(0.9, 12, (u) => ({
          "": { r: 5, y: -s(1.6) * Math.abs(cos(u)) },
          leg_back: { r: 24 * sin(u) },
          leg_front: { r: -24 * sin(u) },
          cloak: { skew: 2.292 * sin(2 * u) },
          head: { r: 1.2 * sin(2 * u) },
        })),
        { events: steps(0.01, 0.45), stride: s(40) },
      ),
      anim(
        "run",
        0.62,
        true,
        cycle(0.62, 12, (u) => ({
          "": { r: 13, y: -s(3.2) * Math.abs(cos(u)), sy: 1 + 0.03 * cos(2 * u) },
          leg_back: { r: 38 * sin(u) },
          leg_front: { r: -38 * sin(u) },
          cloak: { skew: 3.438 * sin(2 * u), sx: 1.04 + 0.03 * sin(2 * u + 0.25) },
          head: { r: -2 + 2 * sin(2 * u), y: -s(0.8) * Math.abs(cos(u)) },
        })),
        { events: steps(0.01, 0.32), stride: s(62) },
      ),
      anim(
        "jump",
        0.3,
        false,
        keys([
          [0, { "": { sx: 1.06, sy: 0.92 }, leg_back: { r: -10 }, leg_front: { r: 5 } }],
          [
            0.12,
            {
              "": { sx: 0.95, sy: 1.06 },
              leg_back: { r: -34 },
              leg_front: { r: -12 },
              cloak: { skew: 6.9, sy: 1.05, sx: 0.92 },
              head: { r: -4 },
            },
          ],
          [0.3, { "": { sx: 1, sy: 1 } }],
        ]),
      ),
      anim(
        "fall",
        0.4,
        true,
        cycle(0.4, 4, (u) => ({
          leg_back: { r: 8 },
          leg_front: { r: -6 },
          cloak: { skew: 2.865 * sin(u) },
          head: { r: -6, y: -s(1) },
        })),
      ),
      held("dash", 0.25, {
        "": { r: 14, sx: 1.14, sy: 0.86 },
        leg_back: { r: -32 },
        leg_front: { r: -18 },
        cloak: { skew: -43, sx: 1.2, sy: 0.9 },
        head: { r: 6 },
      }),
      held("wall_slide", 0.4, {
        "": { r: -6 },
        leg_back: { r: 28 },
        leg_front: { r: 48 },
        cloak: { skew: 11.5, sy: 0.92, sx: 1.1 },
        head: { r: -5 },
      }),
      anim(
        "land",
        0.18,
        false,
        keys([
          [0, { "": { sx: 1.1, sy: 0.9 }, leg_back: { r: 20 }, leg_front: { r: -20 } }],
          [0.18, { "": { sx: 1, sy: 1 }, leg_back: { r: 0 }, leg_front: { r: 0 } }],
        ]),
      ),
      swing("attack", -105, 12, { r: 10, sx: 1, sy: 1 }, [0, 0.07]),
      swing("attack2", REST_NAIL, -75, { r: 6, sx: 1.03, sy: 0.97 }),
      swing("attack_up", 40, -215, { sx: 0.95, sy: 1.07 }, [0.07, 0.23]),
      swing("attack_down", -40, 215, { sx: 1.04, sy: 0.96 }, [0.1, 0.22]),
      anim(
        "cast",
        0.28,
        false,
        keys([
          [0, { "": { r: -10, sx: 1.08, sy: 0.94 }, cloak: { skew: 17 } }],
          [0.28, { "": { r: 0, sx: 1, sy: 1 }, cloak: { skew: 0 } }],
        ]),
        { events: [{ t: 0.02, type: "release" }], over: true },
      ),
      anim(
        "focus",
        0.5,
        true,
        cycle(0.5, 8, (u) => ({
          "": { r: 0.6 * sin(10 * u), sx: 1.04, sy: 0.92 },
          head: { r: 14, y: s(3) },
          cloak: { sy: 0.9 },
        })),
      ),
      jolt(
        "hurt",
        0.28,
        { "": { r: -20, sx: 0.9, sy: 1.08 }, head: { r: -18 }, cloak: { skew: 20 } },
        { "": { r: 0, sx: 1, sy: 1 }, head: { r: 0 }, cloak: { skew: 0 } },
      ),
      anim(
        "death",
        0.9,
        false,
        keys([
          [0, { "": { r: 0, y: 0, sy: 1 }, head: { r: 0 }, leg_back: { r: 0 }, leg_front: { r: 0 } }],
          [0.3, { "": { r: -12, sy: 0.9 }, head: { r: -20 }, leg_back: { r: 30 }, leg_front: { r: -30 } }],
          [
            0.9,
            {
              "": { r: -88, sy: 1 },
              head: { r: -4 },
              leg_back: { r: 6 },
              leg_front: { r: -6 },
            },
            "in",
          ],
        ]),
      ),
    ],
  };
}
