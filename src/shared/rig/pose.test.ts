/*
 * Works out poses by hand on tiny rigs and compares them with what the sampler, the limb solver,
 * the scaler and the composer give. Clips and rigs are parsed through their schemas, so the tests
 * run on complete records with the defaults filled in. A clip is sampled into channels, the
 * channels are composed into one matrix for each part, and a point sent through such a matrix is
 * compared with plain coordinates. Most parts are 10 px squares hung at the origin, which keeps
 * the sums short.
 */
import { describe, expect, test } from "vitest";
import { Rig, RigAnim } from "../design/records/rig.ts";
import { blendChannels, channelsAt, keyedChannels, overlayChannels, resolveAnim, wrapTime } from "./channels.ts";
import { apply, bendMesh, bentPoints, limbOf, partWidth, solveLimb } from "./limbs.ts";
import { composeRig, type PartState, rigHeight, sampleRig, socketPoint } from "./pose.ts";
import { rigFacings, rigFor, scaleRig, withFacing } from "./views.ts";

/**
 * A key poses the arm unless its pose names another part: the spread comes last, so `part: ""`
 * moves the whole rig instead.
 */
const clip = (keys: [t: number, pose: object, ease?: string][], more: object = {}) =>
  RigAnim.parse({
    name: "idle",
    keys: keys.map(([t, pose, ease]) => ({ t, ease, poses: [{ part: "arm", ...pose }] })),
    ...more,
  });

const part = (name: string, more: object = {}) => ({
  name,
  at: { x: 0, y: 0 },
  pivot: { x: 0.5, y: 0 },
  height: 10,
  width: 10,
  ...more,
});
/**
 * The pivot is set at the feet, or whole-rig turns would go round a point a third of the way up
 * and every expected position would shift.
 */
const rigOf = (parts: object[], more: object = {}) => Rig.parse({ parts, motion: { pivot: { x: 0, y: 0 } }, ...more });
const ARM = rigOf([part("arm")]);

describe("a key shapes the way into it, and a loop closes", () => {
  const step = clip([
    [0, { r: 5 }],
    [1, { r: 9 }, "step"],
  ]);
  // The gap over the loop's end runs from 0.6 to 1.2, which is 0.6 s. At 0.1 it is 0.5 s into that
  // gap, so r is 30 - 20 * 0.5 / 0.6, about 13.3.
  const loop = clip([
    [0.2, { r: 10 }, "linear"],
    [0.6, { r: 30 }, "linear"],
  ]);
  // The middle key leaves r out, so r runs straight from 0 to 8 and is 6 at 0.75. A channel with a
  // single key, as x here, holds that value throughout.
  const skips = clip([
    [0, { r: 0 }, "linear"],
    [0.5, { x: 7 }, "linear"],
    [1, { r: 8 }, "linear"],
  ]);
  // Without the loop nothing joins the ends: the first value holds before the first key and the
  // last one after the last.
  const once = { ...loop, loop: false };
  const shown = clip([[0.1, { show: true }]]);
  test.each([
    [step, 0.99, "r", 5],
    [{ ...step, loop: false }, 1, "r", 9],
    [loop, 0.1, "r", 30 - 20 * (0.5 / 0.6)],
    [loop, 0.8, "r", 30 - 20 * (0.2 / 0.6)],
    [once, 0.1, "r", 10],
    [once, 0.9, "r", 30],
    [skips, 0.75, "r", 6],
    [skips, 0.1, "x", 7],
    [shown, 0, "show", true],
  ] as const)("%#", (anim, t, channel, value) => {
    const hidden = rigOf([part("arm", { hidden: true })]);
    const found = channelsAt(hidden, anim, t).get("arm")?.[channel];
    if (typeof value === "number") expect(found).toBeCloseTo(value, 6);
    else expect(found).toBe(value);
  });
});

test("what a rig lacks is played by something near it, one level deep", () => {
  const played = (has: string, name: string) =>
    resolveAnim({ anims: has.split(" ").map((one) => RigAnim.parse({ name: one })) }, name)?.name;
  expect(played("idle fall", "wall_cling")).toBe("fall");
  // A missing `fall` isn't looked up in its turn: the search goes to idle and doesn't try `jump`.
  expect(played("idle jump", "wall_cling")).toBe("idle");
  expect(played("attack idle", "focus")).toBe("idle");
  // Every plain object inherits a `constructor`, so a lookup by name must not take it for an
  // entry.
  expect(played("wave", "constructor")).toBe("wave");
  const one = RigAnim.parse({ name: "one" });
  // A loop takes a negative time round from its end, while a clip that plays once clamps to 0 and
  // its length.
  expect([wrapTime(one, -0.25), wrapTime({ ...one, loop: false }, -1), wrapTime({ ...one, loop: false }, 2)]).toEqual([
    0.75, 0, 1,
  ]);
});

test("a strike moves only what it keys, and a whole turn on is back where it began", () => {
  const rig = rigOf([part("arm"), part("leg")]);
  const run = clip([[0, { part: "leg", r: 40 }]]);
  const strike = clip([[0, { r: 360, b: 10 }]], { layer: "over" });
  const over = channelsAt(rig, strike, 0);
  // At half weight b comes to 5, but r stays 0, because 360 degrees is no distance from 0 when
  // angles blend the short way round.
  const laid = overlayChannels(channelsAt(rig, run, 0), over, keyedChannels(strike), 0.5);
  expect(laid.get("leg")?.r).toBe(40);
  expect(laid.get("arm")).toMatchObject({ r: 0, b: 5 });
  expect(blendChannels(over, channelsAt(rig, undefined, 0), 0.5).get("arm")?.r).toBe(360);
});

const placed = (states: readonly PartState[], name: string, x = 0, y = 0) => {
  const state = states.find((one) => one.name === name);
  // Adding 0 turns -0 into 0, which `toEqual` tells apart. A part that isn't found gives [0, 0]
  // through the zero matrix.
  return apply(state?.m ?? [0, 0, 0, 0, 0, 0], x, y).map((value) => Math.round(value * 1000) / 1000 + 0);
};
const posed = (rig: Rig, pose: object) => sampleRig({ ...rig, anims: [clip([[0, pose]])] }, "idle", 0);

test("a pinned leg keeps to its point on the cloak and stays upright, but leans with the whole rig", () => {
  const rig = rigOf([part("cloak"), part("leg", { parent: "cloak", pin: true, at: { x: 0, y: 10 } })]);
  // A quarter turn clockwise takes the cloak's point (0, 10) to (-10, 0). The leg's own 5 px still
  // run straight down from there, to (-10, 5).
  const swung = posed(rig, { part: "cloak", r: 90 });
  expect([placed(swung, "leg"), placed(swung, "leg", 0, 5)]).toEqual([
    [-10, 0],
    [-10, 5],
  ]);
  // Here the root itself turns, and a pinned part keeps the root's axes, so the leg's 5 px now run
  // left, to -15.
  const leaning = posed(rig, { part: "", r: 90 });
  expect(placed(leaning, "leg", 0, 5)).toEqual([-15, 0]);
  const slanted = posed(rig, { part: "cloak", skew: -45 });
  expect(placed(slanted, "cloak", 0, 10)).toEqual([-10, 10]); // it trails behind a rig that moves right
});

test("what hangs from a bending limb goes along as far as the bend reaches it", () => {
  // The joint is halfway down the 10 px arm, at y 5. A part at 2 doesn't turn, one at 5 gets half
  // of the 90 degrees, and one at 8 gets them all.
  const limb = { bend: { at: 0.5, soft: 0.1, tip: { x: 0.5, y: 1 } } };
  const rig = rigOf([part("arm", limb), ...[2, 5, 8].map((y) => part(`at_${y}`, { parent: "arm", at: { x: 0, y } }))]);
  const states = posed(rig, { b: 90 });
  const turnOf = (name: string) => {
    const [a, b] = states.find((state) => state.name === name)?.m ?? [0, 0];
    return Math.round((Math.atan2(b, a) * 180) / Math.PI);
  };
  expect([turnOf("at_2"), turnOf("at_5"), turnOf("at_8")]).toEqual([0, 45, 90]);
  const hand = Rig.parse({ ...rig, sockets: [{ name: "hand", part: "arm", x: 0, y: 10 }] });
  // The hand is 5 px below the joint, and a quarter turn swings those 5 px to the left: (-5, 5).
  expect(socketPoint(hand, states, "hand")?.map(Math.round)).toEqual([-5, 5]);
  expect(socketPoint(hand, states, "foot")).toBeUndefined();

  const [arm] = rig.parts;
  const bends = arm && limbOf(rig, arm);
  if (!arm || !bends) throw new Error("the arm doesn't bend");
  const mesh = bendMesh(rig, arm, bends);
  // The counts fit a grid of 21 by 5 points: 20 by 4 cells with two triangles each.
  expect([mesh.points.length, mesh.triangles.length]).toEqual([105, 160]);
  expect(bentPoints(mesh, bends, 0)).toEqual(mesh.points);
});

test("a rig that can't be right is posed all the same", () => {
  const looped = rigOf([
    part("a", { parent: "b" }),
    part("b", { parent: "a" }),
    part("c", { parent: "gone", pin: true }),
  ]);
  expect(composeRig(looped, channelsAt(looped, undefined, 0))).toHaveLength(3);
  // The arm hangs down from the origin, so nothing rises above the feet and the lower limit of 1
  // applies.
  expect(rigHeight(ARM)).toBe(1);
  expect(sampleRig(ARM, "run", 5)).toHaveLength(1);
});

test("a part without a picture keeps the room that it will need", () => {
  // The undefined width replaces the helper's 10, so the width has to follow from the plan and the
  // height.
  const undrawn = { ...part("body"), width: undefined };
  const wolf = rigOf([undrawn], { plan: "quadruped" });
  expect(wolf.parts[0] && partWidth(wolf, wolf.parts[0])).toBe(19);
});

test("a limb reaches its target or as far as it goes, its knee in front", () => {
  const origin = { x: 0, y: 0 };
  // The bones reach 5 px at most, and the tip stops just short of that, so the limb is never quite
  // straight. On a target at the origin it stops just over 3 - 2 = 1 px away.
  const far = solveLimb(origin, { x: 0, y: 10 }, 3, 2, 1);
  expect([far.tip.x, far.tip.y]).toEqual([expect.closeTo(0, 6), expect.closeTo(4.99995, 6)]);
  expect(solveLimb(origin, origin, 3, 2, 1).tip.x).toBeCloseTo(1.000001, 6);
  const { upper, tip } = solveLimb(origin, { x: 0, y: 4 }, 3, 2, 1);
  // A positive cosine means that the upper bone points to the right, the way a rig faces.
  expect(Math.cos((upper * Math.PI) / 180)).toBeGreaterThan(0);
  expect(tip.y).toBeCloseTo(4, 6);
});

test("a rig grows in its lengths alone, from every side", () => {
  const view = { parts: [part("arm", { height: 33 })], motion: { follow: [{ part: "arm", speed: 100, lift: 3 }] } };
  const rig = rigOf([part("arm", { height: 33, turn: 5 })], {
    height: 100,
    sockets: [{ name: "hand", part: "arm", x: -0.0025, y: 4 }],
    anims: [clip([[0, { x: 4, r: 30 }]], { stride: 40 })],
    views: { down: view },
  });
  // The very same object comes back, so whatever is cached for its list of parts still applies.
  expect(scaleRig(rig, 1)).toBe(rig);
  const half = scaleRig(rig, 0.5);
  // Lengths halve, and so do speeds and strides, while angles and the pivot's shares stay. The
  // socket's -0.00125 is rounded to -0.001.
  expect(half).toMatchObject({
    height: 50,
    parts: [{ height: 16.5, width: 5, turn: 5, pivot: { x: 0.5 } }],
    sockets: [{ x: -0.001, y: 2 }],
    anims: [{ stride: 20, keys: [{ poses: [{ x: 2, r: 30 }] }] }],
    views: { down: { parts: [{ height: 16.5 }], motion: { follow: [{ speed: 50, lift: 3 }] } } },
  });
  expect([rigFacings(rig), rigFor(rig, "up")]).toEqual([["side", "down"], rig]);
  const front = rigFor(rig, "down");
  // The side view is the rig's own fields, while another view is written back under `views`.
  expect(withFacing(rig, "down", front)).toEqual(rig);
  expect(withFacing(rig, "side", { ...rigFor(rig, "side"), height: 7 })).toEqual({ ...rig, height: 7 });
});
