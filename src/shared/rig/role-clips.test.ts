/*
 * Builds the standard moves for many kinds of body and checks which ones each gets, which parts
 * they move, and where the posed parts end up. The first tests read the keys of the clips
 * themselves. The later ones add the clips to a rig, sample them through time, and measure the
 * drawn points against the ground, which is at y 0. The bodies in the table go through both ground
 * tests at the end, except one that the second leaves out.
 */
import { expect, test } from "vitest";
import { Rig, type RigAnim } from "../design/records/rig.ts";
import type { RigPart } from "../design/records/rig-part.ts";
import { shapeOf } from "./ground.ts";
import { apply, bendPoint, limbOf, partCorners } from "./limbs.ts";
import { rigHeight, sampleRig } from "./pose.ts";
import { ROLE_CLIPS, roleClips, withRoleClips } from "./role-clips.ts";
import { rigProblems } from "./validate.ts";

const at = { x: 0, y: 0 };
/**
 * Parts are given by name, and each one's fields override the defaults. The order of the entries
 * is the order of the rig's parts.
 */
const rigOf = (parts: object, anims: object[] = []) => {
  const list = Object.entries(parts).map(([name, fields]) => ({ name, at, pivot: at, height: 10, ...fields }));
  return Rig.parse({ parts: list, anims });
};
/**
 * At a height of 64 the distances in the clips come out unscaled, so a stride can be compared with
 * the number in its gait.
 */
const clip = (rig: Rig, name: string, height = 64) => roleClips(rig, height, [name])[0];
/**
 * The names of the parts that some key moves, with "" for the whole body.
 */
const posed = (rig: Rig, name: string) =>
  new Set(clip(rig, name)?.keys.flatMap(({ poses }) => poses.map(({ part }) => part)));

test("a rig gets the moves that it lacks, valid ones, behind its own", () => {
  const rig = rigOf({ body: {}, leg_front: {}, leg_back: {}, arm: {}, head: {} }, [{ name: "walk", length: 2 }]);
  const full = withRoleClips(rig, 64);
  // The rig's own walk comes first and isn't made again, and a body without wings gets no `fly`.
  expect(full.anims.map(({ name }) => name)).toEqual(["walk", ...ROLE_CLIPS.filter((name) => !/walk|fly/.test(name))]);
  expect(full.anims[0]?.length).toBe(2);
  // Parsing changes nothing, so the made clips must already hold every field that the schema would
  // fill in.
  expect(Rig.parse(full)).toEqual(full);
  expect(rigProblems(full)).toEqual([]);
  // A rig without parts is handed back as the same object, not as a copy.
  const bare = rigOf({});
  expect(withRoleClips(bare, 64)).toBe(bare);
});

test("what a body has decides how it moves", () => {
  const [blob, bat] = [rigOf({ body: {} }), rigOf({ body: {}, wing_left: {}, wing_right: {} })];
  const fighter = rigOf({ leg: {}, arm: { z: 1 }, other_arm: {}, sword: { hidden: true } });
  // Without legs or wings a body hops: the run lasts 0.62 * 1.2 = 0.744 s, and the walk has no
  // footsteps.
  expect([clip(blob, "fly"), clip(blob, "run")?.length, clip(blob, "walk")?.events]).toEqual([undefined, 0.744, []]);
  expect(posed(bat, "fly")).toEqual(new Set(["", "wing_left", "wing_right"]));
  expect(clip(blob, "attack")).not.toHaveProperty("layer");
  // A weapon is preferred to an arm even when it is hidden at rest. The "" is the lean that goes
  // with the blow.
  expect(posed(fighter, "attack")).toEqual(new Set(["sword", ""]));
  expect(clip(fighter, "attack")).toMatchObject({ layer: "over", length: 0.32 });
  // The hidden sword is shown for the blow alone, so the last key has to hide it again.
  expect(clip(fighter, "attack")?.keys.at(-1)).toEqual({
    t: 0.32,
    ease: "step",
    poses: [{ part: "sword", show: false }],
  });
  expect([clip(fighter, "walk")?.stride, clip(fighter, "walk", 128)?.stride]).toEqual([40, 80]);
});

/** A part that hangs down from its joint, or another way with the pivot given. */
const part = (x: number, y: number, width: number, height: number, more = {}) => ({
  at: { x, y },
  pivot: { x: 0.5, y: 0 },
  width,
  height,
  ...more,
});
/**
 * The joint is at the bottom edge, so the part rises from it.
 */
const above = { pivot: { x: 0.5, y: 1 } };
/**
 * The joint is at the right edge, so the part reaches back from it, as a rig faces right.
 */
const behind = { pivot: { x: 1, y: 0.5 } };

test("a leg in pieces is one leg: people with knees walk and die as others do", () => {
  const leg = (side: string) => ({
    [`leg_${side}`]: part(0, -44, 10, 22),
    [`shin_${side}`]: part(0, 20, 9, 18, { parent: `leg_${side}` }),
    [`foot_${side}`]: part(0, 17, 14, 6, { parent: `shin_${side}` }),
  });
  const person = rigOf({ torso: part(0, -42, 24, 50, above), ...leg("left"), ...leg("right") });
  const [walk, death] = roleClips(person, 100, ["walk", "death"]);
  // The fourth of twelve keys is a quarter into the cycle, where the swing is at its full 24
  // degrees. The shins and feet have no poses of their own: they ride on the legs.
  const poses = walk?.keys[3]?.poses ?? [];
  expect(poses.map(({ part, r }) => [part, r])).toEqual([
    ["", 4],
    ["leg_left", -24],
    ["leg_right", 24],
  ]);
  expect(death?.keys.at(-1)?.poses[0]).toMatchObject({ part: "", r: -84 });
});

test("each leg steps against the one on the body's other side", () => {
  const row = (side: string, z: number, xs: number[]) =>
    Object.fromEntries(xs.map((x, i) => [`leg_${side}_${i}`, part(x, -40, 8, 40, { z })]));
  for (const xs of [
    [-30, 30],
    [-20, 0, 20],
    [-30, -10, 10, 30],
  ]) {
    // The z tells the near row from the far one, and legs with the same number stand at the same
    // x.
    const rig = rigOf({ body: part(0, -36, 90, 30, above), ...row("near", 1, xs), ...row("far", -1, xs) });
    const swings = new Map(clip(rig, "walk")?.keys[3]?.poses.map((pose) => [pose.part, pose.r ?? 0]));
    for (const i of xs.keys()) expect(swings.get(`leg_far_${i}`)).toBe(-(swings.get(`leg_near_${i}`) ?? 0));
  }
});

test("a blow lands in front, whichever way the striker points at rest", () => {
  const legs = { leg_left: part(-5, -42, 12, 42), leg_right: part(5, -42, 12, 42) };
  const bare = { torso: part(0, -40, 24, 45, above), ...legs, arm: part(0, -80, 9, 32) };
  const armed = { ...bare, sword: part(4, -50, 40, 6, { pivot: { x: 0, y: 0.5 } }) };
  for (const [name, parts] of Object.entries({ arm: bare, sword: armed })) {
    const rig = withRoleClips(rigOf(parts), 100);
    // The arm hangs along its own y axis and the blade lies along its x axis, so each is read from
    // another column of the matrix.
    const wayAt = (t: number) => {
      const m = sampleRig(rig, "attack", t).find((state) => state.name === name)?.m ?? [0, 0, 0, 0];
      return name === "arm" ? [m[2], m[3]] : [m[0], m[1]]; // along the arm, or the blade
    };
    // Raised, the striker points about 100 degrees up and back from forward, and the sine of that
    // is close to -1 as y runs down.
    expect(wayAt(0.03)[1]).toBeLessThan(-0.9);
    // The blow is held at 30 degrees below forward, whose cosine is about 0.87.
    for (const t of [0.14, 0.17, 0.2]) expect(wayAt(t)[0]).toBeGreaterThan(0.8);
  }
});

test("a dead knight's sword lies beside him", () => {
  const knight = {
    torso: part(0, -40, 24, 45, above),
    head: part(0, -42, 24, 24, { ...above, parent: "torso" }),
    leg_left: part(-5, -42, 12, 42),
    leg_right: part(5, -42, 12, 42),
    arm: part(0, -38, 9, 32, { parent: "torso" }),
    sword: part(0, 30, 35, 6, { pivot: { x: 0, y: 0.5 }, parent: "arm" }),
  };
  const dead = withRoleClips(rigOf(knight), 100);
  const m = sampleRig(dead, "death", 0.9).find(({ name }) => name === "sword")?.m;
  // The blade's rise is the sine of its angle, so it may be about 23 degrees off the flat. A sword
  // that isn't found counts as 1 and fails.
  expect(Math.abs(m?.[1] ?? 1)).toBeLessThan(0.4); // the blade's rise
});

test("a dead snake keeps its shape, and a dead spider's legs lie to both sides", () => {
  const snake = rigOf({
    body: part(0, 0, 60, 12, above),
    neck: part(26, -6, 9, 24, above),
    head: part(0, -20, 17, 11, { ...behind, parent: "neck" }),
  });
  const last = clip(snake, "death")?.keys.at(-1)?.poses;
  // Scales of 1 show that the snake isn't squashed flat, so its neck has to come down by turning.
  expect(last?.find((pose) => pose.part === "")).toMatchObject({ sx: 1, sy: 1 });
  expect(Math.abs(last?.find((pose) => pose.part === "neck")?.r ?? 0)).toBeGreaterThan(45);

  const legs = Object.fromEntries([-10, -4, 4, 10].map((x, i) => [`leg_${i}`, part(x, -20, 4, 20)]));
  const spider = rigOf({ shell: part(0, -8, 26, 16, above), body: part(-26, -3, 30, 24, above), ...legs });
  // The empty name is the whole body, which is dropped here so that only turns of parts remain.
  const turns = clip(spider, "death")
    ?.keys.at(-1)
    ?.poses.flatMap(({ part, r = 0 }) => (part ? [Math.sign(r)] : []));
  // A hanging leg that turns clockwise swings to the left, so the two left legs go left and the
  // two right ones right.
  expect(turns).toEqual([1, 1, -1, -1]);
});

/** Bodies, and how high the dead may lie, in shares of their height. */
const BODIES: [name: string, parts: object, high: number][] = [
  ["a blob", { body: part(0, 0, 90, 30, above) }, 0.3],
  [
    "a bird",
    { body: part(0, -12, 50, 24, above), wing_left: part(-2, -30, 20, 40, above), claw: part(4, -16, 8, 16) },
    0.5,
  ],
  [
    "a swordsman",
    {
      torso: part(0, -40, 24, 45, above),
      head: part(0, -42, 24, 24, { ...above, parent: "torso" }),
      leg_left: part(-5, -42, 12, 42, { bend: {} }),
      leg_right: part(5, -42, 12, 42, { bend: {} }),
      arm: part(0, -38, 9, 32, { parent: "torso" }),
      sword: part(0, 30, 60, 6, { pivot: { x: 0, y: 0.5 }, parent: "arm" }),
    },
    0.3,
  ],
  [
    "a wolf",
    {
      body: part(0, -38, 100, 34, above),
      tail: part(-48, -60, 50, 9, behind),
      head: part(46, -50, 40, 30, above),
      ...Object.fromEntries([-36, -30, 28, 34].map((x, i) => [`leg_${i}`, part(x, -42, 12, 42)])),
    },
    0.65,
  ],
  [
    "a centaur",
    {
      body: part(0, -36, 70, 26, above),
      torso: part(26, -50, 22, 40, above),
      head: part(0, -38, 20, 20, { ...above, parent: "torso" }),
      ...Object.fromEntries([-28, -22, 22, 28].map((x, i) => [`leg_${i}`, part(x, -42, 10, 42)])),
    },
    0.3,
  ],
  [
    "an ostrich",
    {
      body: part(0, -40, 50, 30, above),
      neck: part(20, -60, 8, 30, above),
      head: part(0, -28, 16, 10, { ...above, parent: "neck" }),
      leg_left: part(-4, -42, 6, 42),
      leg_right: part(4, -42, 6, 42),
    },
    0.35,
  ],
  [
    "a tripod",
    {
      body: part(0, -50, 30, 50, above),
      ...Object.fromEntries([-12, 0, 12].map((x, i) => [`leg_${i}`, part(x, -52, 8, 52)])),
    },
    0.4,
  ],
  [
    "a dragon",
    {
      body: part(0, -30, 60, 70, above),
      tail: part(-28, -40, 110, 18, behind),
      wing: part(-4, -90, 90, 50, behind),
      leg: part(0, -42, 20, 42),
    },
    0.65,
  ],
];

/** How far down what is drawn of a pose is, in shares of the rig's height. */
function depths(rig: Rig, name: string, t: number): number[] {
  const height = rigHeight(rig);
  // y runs down from the feet, so a depth above 0 is under the ground and one below 0 is in the
  // air. Points are bent first and then placed by the part's matrix, since the matrix knows
  // nothing of the bend.
  return sampleRig(rig, name, t).flatMap(({ m, index, bend, foot }) => {
    const one = rig.parts[index] as RigPart;
    const limb = limbOf(rig, one);
    return shapeOf(rig, one, partCorners(rig, one)).map((point) => {
      return apply(m, ...(limb ? bendPoint(limb, ...point, bend, foot) : point))[1] / height;
    });
  });
}

test.each(BODIES)("dying, %s doesn't go into the ground, and lies on it in the end", (_, parts, high) => {
  const dead = withRoleClips(rigOf(parts), 100);
  const reach = (t: number) => depths(dead, "death", t);
  // One sample each hundredth of a second from 0 to 0.9, with the deepest point of each.
  const lowest = Array.from({ length: 91 }, (_, i) => Math.max(...reach(i / 100)));
  expect(Math.max(...lowest)).toBeLessThan(0.02);
  // At 0.9 s something must touch the ground, to within a hundredth of the height, or the body
  // would hang in the air.
  expect(lowest.at(-1)).toBeGreaterThan(-0.01);
  expect(Math.min(...reach(0.9))).toBeGreaterThan(-high);
});

test.each(BODIES.filter(([name]) => name !== "a bird"))("%s stands, walks and is hit on the ground", (_, parts) => {
  const rig = withRoleClips(rigOf(parts), 100);
  const lowest = (name: string) => {
    const { length } = rig.anims.find((one) => one.name === name) as RigAnim;
    // Fifty moments from the start, without the end itself, which in a loop is the start again.
    return Array.from({ length: 50 }, (_, i) => Math.max(...depths(rig, name, (i / 50) * length)));
  };
  for (const name of ["idle", "land"]) {
    // The name is compared along with the result, so that a failure says which move it was.
    for (const depth of lowest(name)) expect([name, Math.abs(depth) < 0.015]).toEqual([name, true]);
  }
  // A stride may leave the ground, so only the deepest moment of the whole cycle has to touch it.
  for (const name of ["walk", "run"]) expect([name, Math.abs(Math.max(...lowest(name))) < 0.01]).toEqual([name, true]);
  for (const name of ["hurt", "dash"]) expect([name, Math.max(...lowest(name)) < 0.05]).toEqual([name, true]);
});
